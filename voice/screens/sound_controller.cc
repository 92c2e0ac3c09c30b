/*
 * Finds and plays the wav file for a voice search sound and tells the delegate once it has played
 * to its end. A play request stops the current sound, then turns the type into a name, a path and
 * a player; a step that yields nothing ends the request silently. The finish callback reports
 * currentSoundType_, which playing sets and stopping resets.
 */
#include "voice/screens/sound_controller.h"

#include "platform/system/bundle.h"

namespace dulm {

std::optional<std::string> PNTVoiceSearchSoundController::soundIdForSoundType(uint64_t type) {
    switch (type) {
        case PNTVoiceSearchSoundSpeakNow:
            return "speak_now";
        case PNTVoiceSearchSoundGotIt:
            return "got_it";
        case PNTVoiceSearchSoundError:
            return "error";
        case PNTVoiceSearchSoundCancel:
            return "cancel";
        default:
            return std::nullopt;
    }
}

void PNTVoiceSearchSoundController::playSoundWithSoundType(uint64_t type) {
    stopCurrentAudioPlayer();
    // Must follow the stop, which resets this field to PNTVoiceSearchSoundNone.
    currentSoundType_ = type;
    const auto name = soundIdForSoundType(type);
    const auto path = name ? NSBundle::mainBundle().pathForResource(*name, "wav", resourceBundleName_) : std::nullopt;
    if (!path) return;
    const auto player = AVAudioPlayer::playerWithContentsOfFile(*path);
    if (!player) return;
    audioPlayer_ = *player;
    audioPlayer_->delegate = weak(this);
    audioPlayer_->play();
}

void PNTVoiceSearchSoundController::stopCurrentAudioPlayer() {
    // The member is emptied before stop() runs, so code reached from that call finds no player
    // here.
    if (audioPlayer_) std::exchange(audioPlayer_, nullptr)->stop();
    currentSoundType_ = PNTVoiceSearchSoundNone;
}

void PNTVoiceSearchSoundController::audioPlayerDidFinishPlaying(AVAudioPlayer&, bool successfully) {
    const auto listener = delegate.lock();
    if (successfully && listener) listener->voiceSearchSoundControllerDidFinishPlayback(*this, currentSoundType_);
}

}  // namespace dulm
