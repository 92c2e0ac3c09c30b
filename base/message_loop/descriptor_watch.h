#pragma once
#include <memory>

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
    struct State;
    bool Start(int descriptor, bool persistent, int mode, Watcher* watcher);
    std::shared_ptr<State> state_;  // while it watches
};

}  // namespace net
