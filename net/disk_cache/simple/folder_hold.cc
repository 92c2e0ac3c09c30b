#include "net/disk_cache/simple/folder_hold.h"

#include <map>

#include "platform/dispatch/process.h"

namespace net {

struct FolderHold::Registry : dulm::NSObject {
    std::mutex mutex;  // a leaf
    std::map<FilePath, std::weak_ptr<FolderHold>> latest;
};

std::shared_ptr<FolderHold> FolderHold::Take(const FilePath& folder, Closure begin) {
    const auto hold = std::make_shared<FolderHold>();
    std::shared_ptr<FolderHold> previous;
    {
        Registry& registry = dulm::shared<Registry>();
        std::lock_guard guard(registry.mutex);
        auto& latest = registry.latest[folder.StripTrailingSeparators()];
        previous = latest.lock();
        latest = hold;
    }
    // Who waits holds the folder, too: should he give up, the next one must still wait for those before him.
    Closure post = [runner = GetCurrentThreadTaskRunner(), begin = std::move(begin), hold] {
        runner->PostTask([begin, hold] { begin(); });
    };
    if (previous)
        previous->next_ = std::move(post);
    else
        post();
    return hold;
}

}  // namespace net
