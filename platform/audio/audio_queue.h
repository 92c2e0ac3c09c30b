#pragma once
#include "platform/audio/audio_format.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// The phone's loudspeaker from the world's side: what it has played, and whether it refuses. May be used on any thread.
class Speaker : public NSObject {
public:
    static Speaker& current() { return shared<Speaker>(); }
    Data played();                              // since the program began
    void fail(OSStatus status, int times = 1);  // the next starts

private:
    friend class AudioQueue;
    void play(const Data& samples);
    OSStatus tryStart();
    Lock lock_;
    std::string played_;
    OSStatus failure_ = noErr;
    int failures_ = 0;
};

/// Plays buffers one after the other, and hands each back to be filled anew. It calls back on the run loop of the thread that made it;
/// starting, pausing and stopping may be asked for on any thread.
class AudioQueue : public NSObject {
public:
    struct Buffer {
        size_t capacity = 0;
        Data samples;
    };
    using BufferRef = std::shared_ptr<Buffer>;
    AudioQueue(const AudioStreamBasicDescription& format, std::function<void(const BufferRef&)> played)
        : format_(format), bufferPlayed_(std::move(played)) {}

    std::function<void()> isRunningDidChange;  // set before the start
    OSStatus enqueue(const BufferRef& buffer);
    OSStatus start();  // from a pause, with the buffer that it broke off
    OSStatus pause();
    OSStatus stop(bool immediately);  // otherwise what is queued plays out, also from a pause
    bool isRunning();                 // a paused one does, too
    static uint64_t currentHostTime() { return uint64_t(Process::current().engine.now().count()); }

private:
    void playNext();
    void didPlay();

    const AudioStreamBasicDescription format_;
    const std::function<void(const BufferRef&)> bufferPlayed_;
    const QueueRef loop_ = RunLoop::current().queue();
    Lock lock_;
    std::deque<BufferRef> buffers_;
    std::shared_ptr<Timer> playing_;
    bool running_ = false, paused_ = false, stopping_ = false;
};

}  // namespace dulm
