#pragma once
#include <mutex>

#include "net/runtime/files/file_path.h"
#include "net/runtime/task_runner.h"

namespace net {

/// Shared by all that still work in a cache's folder: a cache, and the entries that finish their work after it is gone. The next cache in
/// that folder begins when nobody holds it any more.
class FolderHold {
public:
    /// Runs `begin` later, on the calling thread.
    static std::shared_ptr<FolderHold> Take(const FilePath& folder, Closure begin);
    ~FolderHold() {
        if (next_) next_();
    }

private:
    struct Registry;
    Closure next_;
};

}  // namespace net
