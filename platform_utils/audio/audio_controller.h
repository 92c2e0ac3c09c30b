#pragma once
#include "platform/audio/audio_session.h"
#include "platform_utils/audio/audio_player.h"

namespace dulm {

inline constexpr const char* kVRNAudioPlaybackDidCompleteNotification = "kVRNAudioPlaybackDidCompleteNotification";  // from nobody, with:
inline constexpr const char* kVRNSoundFileNameKey = "kVRNSoundFileNameKey";
inline constexpr const char* kVRNSoundIdKey = "kVRNSoundIdKey";
inline constexpr const char* kVRNSoundPlayerKey = "kVRNSoundPlayerKey";
inline constexpr const char* kVRNSoundFinishedTimeKey = "kVRNSoundFinishedTimeKey";
inline constexpr const char* kVRNAudioInterruptionDidStartNotification = "kVRNAudioInterruptionDidStartNotification";
inline constexpr const char* kVRNAudioInterruptionDidEndNotification = "kVRNAudioInterruptionDidEndNotification";
inline constexpr const char* kVRNAudioInputIsAvailableDidChangeNotification = "kVRNAudioInputIsAvailableDidChangeNotification";

/// What the application does with the phone's sound: it plays, listens or both, steps back for a call and returns after it, and plays one
/// sound file at a time. Making it sets the category to playback. Main thread.
class VRNAudioController : public NSObject, public VRNAudioPlayerDelegate {
public:
    static VRNAudioController& sharedInstance() { return shared<VRNAudioController>(); }

    /// "ambi", "solo", "medi", "reca", "plar" or "proc": beside other sound, alone, playback, recording, both, or neither.
    using CategoryCode = uint32_t;
    bool setAudioSessionCategory(CategoryCode code);
    CategoryCode audioSessionCategory() const { return audioSessionCategory_; }
    CategoryCode noMicAudioSessionCategory = fourCharacterCode("ambi");  // where no route suits the current one
    uint64_t optionsForCategory(const std::string& category) const;
    void setUseSpeakerOutput(bool use);
    void setAllowBluetoothInput(bool allow);

    bool isInitialized() const { return isActive_; }
    bool audioInit() { return isActive_ || audioSessionSetActive(); }
    bool audioInitIfAvailable();  // not while others play
    bool audioSessionSetActive();
    bool audioSessionSetInactive();
    bool resumePlayingAfterAudio = false;  // the phone's music, once this is inactive
    bool isMusicPlaying() const;
    bool wasMusicPlaying() const;
    bool hasExternalMicrophone() const;
    bool audioInputAvailable() const { return inputIsAvailable_; }

    bool playSound(const std::string& path, const std::string& identifier = "", bool async = false);  // whether it starts
    bool isPlaying() const { return player_ != nullptr; }
    void stopPlayback();
    void playbackDidComplete(const std::shared_ptr<VRNAudioPlayer>& player) override;

protected:
    void didMake() override;

private:
    void beginInterruption();
    void endInterruption();
    void inputIsAvailableChanged(bool isAvailable);
    void post(const char* notification);

    AVAudioSession& audioSession_ = AVAudioSession::sharedInstance();
    std::atomic<bool> isActive_ = false, isInterrupted_ = false, activeWhenInterrupted_ = false;
    std::atomic<bool> inputIsAvailable_ = audioSession_.inputAvailable.get();
    bool useSpeakerOutput_ = false, allowBluetoothInput_ = false;
    CategoryCode audioSessionCategory_ = 0;
    MPMusicPlayerController::State musicState_ = MPMusicPlayerController::Stopped;
    Lock playerLock_;
    std::shared_ptr<VRNAudioPlayer> player_;
};

}  // namespace dulm
