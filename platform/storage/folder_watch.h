#pragma once
#include "platform/base/retry.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Where the user's own files are looked at: behind a link there may be a network that is gone, and whoever looks there waits for good.
const QueueRef& queueForUsersFiles();

/// Calls `changed` on the main thread a moment after files in a folder have come, gone, been written or unlocked, for as long as somebody
/// keeps it. While they change without end, it does so ever more rarely. The folder itself may come later. Waiting costs nothing; a system
/// that can't watch any more files tells nothing. May be made on any thread.
class FolderWatch : public NSObject {
public:
    FolderWatch(std::string folder, Job changed);
    ~FolderWatch() override;

private:
    void didMake() override;
    void lookAtFolder();
    void hear();

    static constexpr Retry::Pauses pauses{1s, 1min};  // the first until all is copied
    static constexpr Duration calm = 10s;             // after which it begins with the first again: somebody saves now and then
    const std::string folder_;
    const Job changed_;
    const int news_;
    std::shared_ptr<DescriptorWatch> watch_;
    Retry soon_{pauses};
    Duration heardAt_{};
};

}  // namespace dulm
