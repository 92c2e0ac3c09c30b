#pragma once
#include "platform/audio/audio_file.h"
#include "platform/audio/audio_queue.h"

namespace dulm {

class VRNAudioPlayer;

class VRNAudioPlayerDelegate {
public:
    virtual ~VRNAudioPlayerDelegate() = default;
    virtual void playbackDidComplete(const std::shared_ptr<VRNAudioPlayer>& player) = 0;
};

/// Plays one sound file once, a small piece at a time. A start may take a moment; asked for asynchronously, it holds nobody up, and a pause
/// or stop that comes meanwhile waits for it. Lives on the main thread.
class VRNAudioPlayer : public NSObject {
public:
    using Completion = std::function<void(bool played)>;
    /// Null when there is no such file. Tiny buffers make it begin sooner.
    static std::shared_ptr<VRNAudioPlayer> playerWithFileName(const std::string& fileName, bool tinyBuffers = false);
    VRNAudioPlayer(std::string fileName, bool tinyBuffers) : fileName(std::move(fileName)), tinyBuffers_(tinyBuffers) {}
    ~VRNAudioPlayer() override;

    const std::string fileName;
    std::string soundId;  // the caller's
    std::weak_ptr<VRNAudioPlayerDelegate> delegate;

    bool prepareToPlay();
    /// The completion comes once: with false when it can't play; else when it has started or, asynchronously, at the end of the sound. One
    /// that still waits when a paused player starts again is dropped.
    void playAsynchronously(bool asynchronously, Completion completion);
    bool play();
    bool pause();  // these two: whether it happened at once
    bool stop();   // what is queued plays out
    bool isRunning() const { return queue_ && queue_->isRunning(); }
    uint64_t finishedTime() const { return finishedTime_; }  // of the host's clock; 0 before the end

    struct BufferSizes {
        uint32_t bytes, packets;
        friend bool operator==(const BufferSizes&, const BufferSizes&) = default;
    };
    /// For so many seconds of sound, within reason, and never less than a packet.
    static BufferSizes calculateSizes(const AudioStreamBasicDescription& format, uint32_t largestPacket, bool tinyBuffers);

private:
    enum class State { Made, Prepared, Starting, Playing, PausesOnceStarted, Paused, StopsOnceStarted, Stopped };
    void fill(const AudioQueue::BufferRef& buffer);
    void didStart(bool plays, Completion completion);
    bool startQueue();
    void isRunningDidChange();

    const bool tinyBuffers_;
    State state_ = State::Made;
    AudioFile::Ref audioFile_;
    std::shared_ptr<AudioQueue> queue_;
    BufferSizes sizes_{};
    int64_t currentPacketNumber_ = 0;
    Completion completion_;
    uint64_t finishedTime_ = 0;
};

}  // namespace dulm
