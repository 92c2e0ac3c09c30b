/*
 * Manages the audio session, meaning its category, activation and interruptions, and plays one
 * sound at a time in it. Interruptions and route changes arrive as notifications and are passed to
 * the main queue before they change any state. isActive_ decides whether playSound() may start,
 * and an interruption clears it until the session is activated again. musicState_ carries the
 * music player's state from activation to deactivation, where it decides whether music resumes.
 * player_ is the current sound and is guarded by playerLock_.
 */
#include "platform_utils/audio/audio_controller.h"

#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "platform_utils/audio/microphone_permission.h"

namespace dulm {

// Gives null for an unknown code, which setAudioSessionCategory() turns into a logged failure.
static const char* audioCategoryForCode(uint32_t code) {
    switch (code) {
        case fourCharacterCode("ambi"):
            return AVAudioSessionCategoryAmbient;
        case fourCharacterCode("solo"):
            return AVAudioSessionCategorySoloAmbient;
        case fourCharacterCode("medi"):
            return AVAudioSessionCategoryPlayback;
        case fourCharacterCode("reca"):
            return AVAudioSessionCategoryRecord;
        case fourCharacterCode("plar"):
            return AVAudioSessionCategoryPlayAndRecord;
        case fourCharacterCode("proc"):
            return AVAudioSessionCategoryAudioProcessing;
        default:
            return nullptr;
    }
}

void VRNAudioController::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, AVAudioSessionInterruptionNotification, nullptr, [this](const NSNotification& notification) {
        const int64_t type = Value(notification.userInfo)[AVAudioSessionInterruptionTypeKey].int64();
        // The type is read at once, but the work waits for the main queue; held weakly, the
        // controller may be gone by then, and nothing runs.
        mainQueue()->perform(
            weakly(this, [this, type] { type == AVAudioSessionInterruptionTypeBegan ? beginInterruption() : endInterruption(); }));
    });
    center.addObserver(this, AVAudioSessionRouteChangeNotification, nullptr, [this](const NSNotification& notification) {
        const int64_t reason = Value(notification.userInfo)[AVAudioSessionRouteChangeReasonKey].int64();
        // Only the lack of a route for the present category calls for a change, to the category
        // that does without a microphone.
        if (reason != AVAudioSessionRouteChangeReasonNoSuitableRouteForCategory) return;
        mainQueue()->perform(weakly(this, [this] { setAudioSessionCategory(noMicAudioSessionCategory); }));
    });
    audioSession_.inputAvailable.watch(this, [this](bool, bool isAvailable) { inputIsAvailableChanged(isAvailable); });
    setAudioSessionCategory(fourCharacterCode("medi"));
}

void VRNAudioController::post(const char* notification) { NSNotificationCenter::defaultCenter().post(notification, strong(this)); }

// The session

bool VRNAudioController::setAudioSessionCategory(CategoryCode code) {
    // A category already set is not sent to the session again, nor is microphone permission
    // requested again.
    if (code == audioSessionCategory_) return true;
    const char* const category = audioCategoryForCode(code);
    if (!category) {
        logError("Could not set audio category value as: %04x", code);
        return false;
    }
    // Both recording categories ask for the microphone before the session is changed. The answer
    // isn't awaited or looked at here.
    if (code == fourCharacterCode("reca") || code == fourCharacterCode("plar"))
        VRNMicPermissionController::sharedInstance().requestPermissionToUseMicrophone();
    if (const auto set = audioSession_.setCategory(category, optionsForCategory(category)); !set) {
        logError("Could not set audio category: %@", set.error());
        return false;
    }
    // Recorded only after success, so that a failed change keeps the old code and the same request
    // can be tried again.
    audioSessionCategory_ = code;
    return true;
}

// Bluetooth input applies to both recording categories, the speaker only to play-and-record. With
// both settings on, "plar" gets both options, "reca" gets Bluetooth alone and "medi" gets 0.
uint64_t VRNAudioController::optionsForCategory(const std::string& category) const {
    const bool both = category == AVAudioSessionCategoryPlayAndRecord, listens = both || category == AVAudioSessionCategoryRecord;
    return (allowBluetoothInput_ && listens ? AVAudioSessionCategoryOptionAllowBluetooth : 0U) |
           (useSpeakerOutput_ && both ? AVAudioSessionCategoryOptionDefaultToSpeaker : 0U);
}

void VRNAudioController::setUseSpeakerOutput(bool use) {
    // The setting is stored in any case and takes effect at once only under "plar"; otherwise it
    // waits until that category is next set.
    if (std::exchange(useSpeakerOutput_, use) == use || audioSessionCategory_ != fourCharacterCode("plar")) return;
    const std::string category = AVAudioSessionCategoryPlayAndRecord;
    // Goes to the session directly, because setAudioSessionCategory() would return early for the
    // unchanged code.
    if (const auto set = audioSession_.setCategory(category, optionsForCategory(category)); !set)
        logError("Failed to update audio override. Error %@.", set.error());
}

void VRNAudioController::setAllowBluetoothInput(bool allow) {
    if (std::exchange(allowBluetoothInput_, allow) != allow) audioSession_.allowsBluetoothInput = allow;
}

// An active session counts as success at once; otherwise audioInit() is tried only while no other
// audio plays, so that this doesn't cut it off.
bool VRNAudioController::audioInitIfAvailable() { return isActive_ || (!isMusicPlaying() && audioInit()); }

bool VRNAudioController::audioSessionSetActive() {
    // Must be read before activation, which can itself interrupt the music;
    // audioSessionSetInactive() relies on the state from before.
    musicState_ = MPMusicPlayerController::systemMusicPlayer().playbackState;
    if (const auto set = audioSession_.setActive(true); !set) {
        logError("Could not activate audio session: %@", set.error());
        return false;
    }
    isActive_ = true;
    isInterrupted_ = false;
    return true;
}

bool VRNAudioController::audioSessionSetInactive() {
    if (const auto set = audioSession_.setActive(false, true); !set) {
        logError("Could not deactivate audio session: %@", set.error());
        return false;
    }
    isActive_ = false;
    auto& music = MPMusicPlayerController::systemMusicPlayer();
    // wasMusicPlaying() looks at the state saved at activation, so this has to come before
    // musicState_ is overwritten below. Music starts again only once the session has been
    // released.
    if (resumePlayingAfterAudio && wasMusicPlaying()) music.play();
    musicState_ = music.playbackState;
    return true;
}

bool VRNAudioController::isMusicPlaying() const { return audioSession_.isOtherAudioPlaying; }

// Interrupted counts as playing, since such music was stopped by something other than the user's
// pause.
bool VRNAudioController::wasMusicPlaying() const {
    return musicState_ == MPMusicPlayerController::Playing || musicState_ == MPMusicPlayerController::Interrupted;
}

bool VRNAudioController::hasExternalMicrophone() const {
    const auto inputs = audioSession_.inputs.get();
    // Only the first input counts: a list that begins with the built-in microphone gives false,
    // and so does an empty one.
    return !inputs.empty() && inputs.front() != AVAudioSessionPortBuiltInMic;
}

void VRNAudioController::beginInterruption() {
    isInterrupted_ = true;
    post(kVRNAudioInterruptionDidStartNotification);
    // Remembers whether the session was active and clears the flag in one step; endInterruption()
    // uses the answer.
    activeWhenInterrupted_ = isActive_.exchange(false);
}

void VRNAudioController::endInterruption() {
    // Reactivates only what was active before, and not while other audio plays. The flags are
    // cleared whether or not this succeeds, and before the end is announced.
    if (activeWhenInterrupted_) audioInitIfAvailable();
    isInterrupted_ = activeWhenInterrupted_ = false;
    post(kVRNAudioInterruptionDidEndNotification);
}

void VRNAudioController::inputIsAvailableChanged(bool isAvailable) {
    inputIsAvailable_ = isAvailable;
    post(kVRNAudioInputIsAvailableDidChangeNotification);
}

// Sounds

bool VRNAudioController::playSound(const std::string& path, const std::string& identifier, bool async) {
    if (!isActive_) return false;
    // A new sound replaces the current one. An inactive session returns before this and leaves the
    // current sound alone, whereas an interrupted one stops it and then refuses the new one.
    stopPlayback();
    if (isInterrupted_) return false;
    std::lock_guard guard(playerLock_);
    // stopPlayback() has released the lock by now, so another thread may have put its own player
    // here in between; that one is kept.
    if (player_) return false;
    const auto player = VRNAudioPlayer::playerWithFileName(path);
    if (!player) return false;
    player_ = player;
    player->soundId = identifier;
    player->delegate = weak(this);
    // Shared with the callback, which can outlast this call. A failure reported before
    // playAsynchronously() returns makes the result false; a later one can only clear player_.
    const auto failed = std::make_shared<bool>(false);
    player->playAsynchronously(async, weakly(this, [this, failed](bool played) {
                                   if (played) return;
                                   *failed = true;
                                   std::lock_guard guard(playerLock_);
                                   player_ = nullptr;
                               }));
    return !*failed;
}

void VRNAudioController::stopPlayback() {
    std::lock_guard guard(playerLock_);
    if (!player_) return;
    // Detached before stopping, so that the stop isn't reported back to this controller as a
    // completed sound.
    player_->delegate = {};
    player_->stop();
    player_ = nullptr;
}

void VRNAudioController::playbackDidComplete(const std::shared_ptr<VRNAudioPlayer>& player) {
    const Dictionary userInfo{{kVRNSoundFileNameKey, player->fileName},
                              {kVRNSoundIdKey, player->soundId},
                              {kVRNSoundPlayerKey, player},
                              {kVRNSoundFinishedTimeKey, player->finishedTime()}};
    // Posted from the run loop and not from within this call, so observers run without playerLock_
    // held here. The dictionary keeps the player alive until then.
    RunLoop::current().perform(
        [userInfo] { NSNotificationCenter::defaultCenter().post(kVRNAudioPlaybackDidCompleteNotification, nullptr, userInfo); });
    std::lock_guard guard(playerLock_);
    player->delegate = {};
    // Clears player_ only if it is still the one that finished; a newer sound that has taken its
    // place stays, and the mismatch is logged.
    if (player_ == player)
        player_ = nullptr;
    else
        logError("Unexpected player value: %@ (player: %p _player: %p)", player->fileName, player, player_);
}

}  // namespace dulm
