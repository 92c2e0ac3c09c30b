#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Calls `changed` on the main thread a moment after files in a folder have come, gone or been written, for as long as somebody keeps it.
/// The folder itself may come later. Waiting costs nothing; a system that can't watch any more files tells nothing. May be made on any
/// thread.
class FolderWatch : public NSObject {
public:
    FolderWatch(std::string folder, Job changed);
    ~FolderWatch() override;

private:
    void didMake() override;
    void lookAtFolder();
    void hear();

    const std::string folder_;
    const Job changed_;
    const int news_;
    std::shared_ptr<DescriptorWatch> watch_;
    std::shared_ptr<Timer> soon_;
};

}  // namespace dulm
