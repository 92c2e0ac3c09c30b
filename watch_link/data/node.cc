#include "watch_link/data/node.h"

#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";
constexpr Duration patienceWithDisk = 60s;

void BXRPersistentNode::start() {
    nodeId_ = loadLinkFile(nodeIdKey).string();
    if (!nodeId_.empty()) return;
    nodeId_ = format("%08x", uint32_t(randomBits()));
    save();
}

/// A phone that forgot its id would be another node, and the watch would keep the items of both.
void BXRPersistentNode::save() {
    if (!saveLinkFile(nodeId_, nodeIdKey)) mainQueue()->after(patienceWithDisk, weakly(this, [this] { save(); }));
}

}  // namespace dulm
