#include "watch_link/data/node.h"

#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";

void BXRPersistentNode::start() {
    nodeId_ = loadLinkFile(nodeIdKey).string();
    if (!nodeId_.empty()) return;
    nodeId_ = format("%08x", uint32_t(randomBits()));
    (void)saveLinkFile(nodeId_, nodeIdKey);
}

}  // namespace dulm
