#pragma once
#include "platform/audio/audio_player.h"

namespace dulm {

class PNTVoiceSearchSoundController;

enum PNTVoiceSearchSound : uint64_t {
    PNTVoiceSearchSoundNone = 0,
    PNTVoiceSearchSoundSpeakNow = 1,
    PNTVoiceSearchSoundGotIt = 2,
    PNTVoiceSearchSoundError = 3,
    PNTVoiceSearchSoundCancel = 4
};

class PNTVoiceSearchSoundControllerDelegate {
public:
    virtual ~PNTVoiceSearchSoundControllerDelegate() = default;
    /// Not for one that another sound has broken off.
    virtual void voiceSearchSoundControllerDidFinishPlayback(PNTVoiceSearchSoundController&, uint64_t withSoundType) = 0;
};

/// The short sounds of voice search, one at a time. Main thread.
class PNTVoiceSearchSoundController : public NSObject, public AVAudioPlayerDelegate {
public:
    explicit PNTVoiceSearchSoundController(std::string resourceBundle) : resourceBundleName_(std::move(resourceBundle)) {}
    ~PNTVoiceSearchSoundController() override { stopCurrentAudioPlayer(); }
    std::weak_ptr<PNTVoiceSearchSoundControllerDelegate> delegate;

    static std::optional<std::string> soundIdForSoundType(uint64_t type);
    void playSoundWithSoundType(uint64_t type);
    void stopCurrentAudioPlayer();
    void audioPlayerDidFinishPlaying(AVAudioPlayer& player, bool successfully) override;

private:
    const std::string resourceBundleName_;  // the folder among the program's resources
    std::shared_ptr<AVAudioPlayer> audioPlayer_;
    uint64_t currentSoundType_ = PNTVoiceSearchSoundNone;
};

}  // namespace dulm
