#include "watch_link/data/node.h"

#include "platform/storage/wait_until_read.h"
#include "watch_link/data/data_item_storage.h"
#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";

/// What it writes for the watch bears its id. Empty for a phone that has never met one.
static Result<std::string> idInOwnItems() {
    const auto item = make<BXRPersistentDataItemStorage>()->fetchCapabilityDataItem(capabilityOfPhones);
    if (!item) return item.error();
    return *item ? (*item)->sourceNodeId() : "";
}

/// Nothing of the link can begin before the id is known: under another one, the watch would show everything twice from then on.
bool BXRPersistentNode::start() {
    Result<Value> kept = Value();
    waitUntilRead([&] { return bool(kept = loadLinkFile(nodeIdKey)); });
    if (!kept) return false;
    nodeId_ = kept->string();
    if (!nodeId_.empty()) return true;
    const auto used = idInOwnItems();  // the file may have been damaged
    if (!used) return false;
    nodeId_ = used->empty() ? newId() : *used;
    save();
    return true;
}

/// A phone that forgot its id would be another node, and the watch would keep the items of both.
void BXRPersistentNode::save() {
    if (!saveLinkFile(nodeId_, nodeIdKey)) saving_.later(mainQueue(), weakly(this, [this] { save(); }));
}

}  // namespace dulm
