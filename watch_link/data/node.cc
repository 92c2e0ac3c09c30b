#include "watch_link/data/node.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/keyed_archive.h"
#include "watch_link/data/link_files.h"

namespace dulm {

constexpr const char* nodeIdKey = "nodeid";

void BXRPersistentNode::start() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRFilePaths::filePaths().tessalinePathWithName(nodeIdKey);
    const auto kept = files.readOrSetAside(path, NSKeyedUnarchiver::unarchivedObject);
    nodeId_ = kept.valueOr({}).string();
    if (!nodeId_.empty()) return;
    nodeId_ = format("%08x", uint32_t(randomBits()));
    if (kept || !files.exists(path)) return save();
    logError("This phone is another node until it starts again: %@", kept.error());
}

/// A phone that forgot its id would be another node, and the watch would keep the items of both.
void BXRPersistentNode::save() {
    if (!saveLinkFile(nodeId_, nodeIdKey)) mainQueue()->after(patienceWithDisk, weakly(this, [this] { save(); }));
}

}  // namespace dulm
