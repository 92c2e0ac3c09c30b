#pragma once
#include "platform/audio/audio_file.h"
#include "platform/audio/audio_queue.h"

namespace dulm {

class AVAudioPlayer;

class AVAudioPlayerDelegate {
public:
    virtual ~AVAudioPlayerDelegate() = default;
    virtual void audioPlayerDidFinishPlaying(AVAudioPlayer& player, bool successfully) = 0;  // not when it was stopped
};

/// Plays a short sound file from the beginning. Lives on the thread that made it.
class AVAudioPlayer : public NSObject {
public:
    static Result<std::shared_ptr<AVAudioPlayer>> playerWithContentsOfFile(const std::string& path);
    explicit AVAudioPlayer(AudioFile::Ref file) : file_(std::move(file)) {}
    ~AVAudioPlayer() override { stop(); }
    std::weak_ptr<AVAudioPlayerDelegate> delegate;
    bool play();
    void stop();
    bool isPlaying() const { return queue_ && queue_->isRunning(); }

private:
    const AudioFile::Ref file_;
    std::shared_ptr<AudioQueue> queue_;
};

}  // namespace dulm
