#pragma once
#include <memory>

namespace dulm {
class DescriptorWatch;
}

namespace net {

/// Holds a watch over a descriptor that MessageLoop::WatchDescriptor started, and ends it when it dies. Lives on the loop's
/// thread.
class DescriptorWatch {
public:
    enum Mode { kRead = 1, kWrite = 2 };
    class Watcher {
    public:
        virtual ~Watcher() = default;
        virtual void OnReadable(int descriptor) = 0;  // both may end the watch
        virtual void OnWritable(int descriptor) = 0;
    };

    DescriptorWatch() = default;
    ~DescriptorWatch() { StopWatching(); }
    DescriptorWatch(const DescriptorWatch&) = delete;
    void StopWatching();  // before the descriptor is closed

private:
    friend class MessageLoop;
    bool Start(int descriptor, bool persistent, int mode, Watcher* watcher);

    int descriptor_ = -1;  // of the watch, until it is stopped
    bool persistent_ = false;
    Watcher* watcher_ = nullptr;
    std::shared_ptr<dulm::DescriptorWatch> readable_, writable_;
};

}  // namespace net
