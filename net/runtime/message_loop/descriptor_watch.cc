/*
 * Keeps up to two run loop watches on one descriptor, for reading and for writing, and passes
 * their events to one watcher. Start can be called again to add the other direction. StopWatching
 * ends both and frees the object for another descriptor.
 */
#include "net/runtime/message_loop/descriptor_watch.h"

#include <cerrno>
#include <utility>

#include "platform/dispatch/run_loop.h"

namespace net {

static void Stop(std::shared_ptr<dulm::DescriptorWatch>& watch) {
    if (const auto stopped = std::exchange(watch, nullptr)) stopped->invalidate();
}

bool DescriptorWatch::Start(int descriptor, bool persistent, int mode, Watcher* watcher) {
    // A watch that isn't persistent still holds its descriptor after it has fired, until
    // StopWatching.
    if (descriptor_ != -1 && (descriptor_ != descriptor || persistent_ != persistent)) return false;
    descriptor_ = descriptor;
    persistent_ = persistent;
    watcher_ = watcher;
    // The watcher may destroy this, so it is called last. Writing is watched first: when both can be done, it is told first.
    dulm::RunLoop& loop = dulm::RunLoop::current();
    if ((mode & kWrite) && !writable_) {
        writable_ = loop.whenWritable(descriptor, [this] {
            if (!persistent_) Stop(writable_);
            watcher_->OnWritable(descriptor_);
        });
    }
    if ((mode & kRead) && !readable_) {
        readable_ = loop.whenReadable(descriptor, [this] {
            if (!persistent_) Stop(readable_);
            watcher_->OnReadable(descriptor_);
        });
    }
    for (const auto& watch : {writable_, readable_}) {
        if (!watch || !watch->error()) continue;
        StopWatching();
        // The loop goes over copies of the pointers, so the failed watch outlives StopWatching.
        // Stopping may change errno, so it is set afterwards.
        errno = watch->error();
        return false;
    }
    return true;
}

void DescriptorWatch::StopWatching() {
    Stop(readable_);
    Stop(writable_);
    descriptor_ = -1;
}

}  // namespace net
