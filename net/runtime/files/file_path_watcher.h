#pragma once
#include <functional>
#include <memory>

#include "net/runtime/files/file_path.h"

namespace net {

/// Tells when what lies at a path appears, changes or goes, also by a change of the folders on the way to it, none of which has to
/// exist yet. Of a folder it tells when entries come and go.
///
/// It watches on a thread with a loop of the type kLoopIO, calls back there, and ends with that loop at the latest. In a simulated world
/// it notices a change within a tenth of a second.
class FilePathWatcher {
public:
    /// After an error nothing more comes.
    using Callback = std::function<void(const FilePath& path, bool error)>;

    FilePathWatcher() = default;
    ~FilePathWatcher() { Cancel(); }
    FilePathWatcher(const FilePathWatcher&) = delete;

    /// Once. False for an empty path, when the system refuses, and for a whole tree, which it can't watch.
    bool Watch(const FilePath& path, bool recursive, Callback callback);
    /// From any thread, and from the callback. From another thread, a call that has begun goes on.
    void Cancel();

private:
    class Core;
    std::shared_ptr<Core> core_;
};

}  // namespace net
