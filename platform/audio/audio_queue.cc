/*
 * Plays buffers in real time without a device: a timer waits as long as a buffer lasts, then its
 * samples are added to what Speaker has recorded. Other calls post playNext() to the loop; it sets
 * the timer, and didPlay() removes the buffer and goes on. Callbacks run without the lock, so they
 * can call isRunning().
 */
#include "platform/audio/audio_queue.h"

namespace dulm {

constexpr OSStatus kAudioQueueErr_EnqueueDuringReset = -66632;

Data Speaker::played() {
    std::lock_guard guard(lock_);
    return Data(played_);
}

void Speaker::play(const Data& samples) {
    std::lock_guard guard(lock_);
    played_ += samples.view();
}

void Speaker::fail(OSStatus status, int times) {
    std::lock_guard guard(lock_);
    failure_ = status;
    failures_ = times;
}

// After fail(status, 2), two starts fail and the third works.
OSStatus Speaker::tryStart() {
    std::lock_guard guard(lock_);
    if (failures_ == 0) return noErr;
    --failures_;
    return failure_;
}

OSStatus AudioQueue::enqueue(const BufferRef& buffer) {
    std::lock_guard guard(lock_);
    if (stopping_) return kAudioQueueErr_EnqueueDuringReset;
    buffers_.push_back(buffer);
    if (running_) loop_->async(weakly(this, [this] { playNext(); }));
    return noErr;
}

OSStatus AudioQueue::start() {
    if (const OSStatus status = Speaker::current().tryStart()) return status;
    std::lock_guard guard(lock_);
    paused_ = false;
    // False when resuming after a pause, which therefore isn't reported as a change.
    const bool begins = !std::exchange(running_, true);
    loop_->async(weakly(this, [this, begins] {
        if (begins && isRunningDidChange) isRunningDidChange();
        playNext();
    }));
    return noErr;
}

OSStatus AudioQueue::pause() {
    std::lock_guard guard(lock_);
    paused_ = true;
    // The buffer stays in front, so it is played again from its beginning.
    if (playing_) std::exchange(playing_, nullptr)->invalidate();
    return noErr;
}

OSStatus AudioQueue::stop(bool immediately) {
    std::lock_guard guard(lock_);
    // No method here takes this back, so a stopped queue accepts no more buffers.
    stopping_ = true;
    paused_ = false;
    if (immediately) {
        buffers_.clear();
        if (playing_) std::exchange(playing_, nullptr)->invalidate();
    }
    loop_->async(weakly(this, [this] { playNext(); }));
    return noErr;
}

bool AudioQueue::isRunning() {
    std::lock_guard guard(lock_);
    return running_;
}

void AudioQueue::playNext() {
    {
        std::lock_guard guard(lock_);
        if (!running_ || playing_) return;
        if (!buffers_.empty()) {
            if (paused_) return;
            // 32000 bytes in frames of 2 at 16000 Hz last one second.
            const double length = double(buffers_.front()->samples.size()) / (format_.bytesPerFrame * format_.sampleRate);
            playing_ = loop_->after(durationFromSeconds(length), weakly(this, [this] { didPlay(); }));
            return;
        }
        // Running out of buffers doesn't end a queue; it waits for more until stopped.
        if (!stopping_) return;
        running_ = false;
    }
    if (isRunningDidChange) isRunningDidChange();
}

void AudioQueue::didPlay() {
    BufferRef buffer;
    {
        std::lock_guard guard(lock_);
        if (!playing_ || buffers_.empty()) return;  // paused or stopped meanwhile
        playing_ = nullptr;
        buffer = buffers_.front();
        buffers_.pop_front();
    }
    Speaker::current().play(buffer->samples);
    bufferPlayed_(buffer);
    playNext();
}

}  // namespace dulm
