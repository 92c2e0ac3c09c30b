#include "watch_link/data/node.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";

void BXRPersistentNode::start() {
    if (auto stored = BXRFileManager::loadFileWithKey(nodeIdKey))
        if (auto value = NSKeyedUnarchiver::unarchivedObject(*stored)) nodeId_ = value->string();
    if (!nodeId_.empty()) return;
    nodeId_ = format("%08x", uint32_t(randomBits()));
    if (auto archived = NSKeyedArchiver::archivedData(nodeId_))
        BXRFileManager::saveFileWithData(*archived, nodeIdKey);
    else
        logError("Could not archive the node id: %@", archived.error());
}

}  // namespace dulm
