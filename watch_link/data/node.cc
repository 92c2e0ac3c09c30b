#include "watch_link/data/node.h"

#include "foundation/logging/log.h"
#include "platform/storage/wait_until_read.h"
#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";

/// Nothing of the link can begin before the id is known: under another one, the watch would show everything twice from then on.
void BXRPersistentNode::start() {
    Result<Value> kept = Value();
    waitUntilRead([&] { return bool(kept = loadLinkFile(nodeIdKey)); });
    nodeId_ = kept.valueOr({}).string();
    if (!nodeId_.empty()) return;
    nodeId_ = format("%08x", uint32_t(randomBits()));
    if (kept) return save();
    logError("This phone is another node until it starts again: %@", kept.error());
}

/// A phone that forgot its id would be another node, and the watch would keep the items of both.
void BXRPersistentNode::save() {
    if (!saveLinkFile(nodeId_, nodeIdKey)) saving_.later(mainQueue(), weakly(this, [this] { save(); }));
}

}  // namespace dulm
