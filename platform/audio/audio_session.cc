/*
 * Keeps the state of the sound session and tells observers about interruptions and route changes.
 * While `refusal` holds an error, `setCategory` and `setActive` hand it back and change nothing.
 */
#include "platform/audio/audio_session.h"

#include "platform/system/notification_center.h"
#include "platform/system/permissions.h"

namespace dulm {

Result<> AVAudioSession::setCategory(const std::string& wanted, uint64_t options) {
    if (const NSError error = refusal.get()) return error;
    category = wanted;
    categoryOptions = options;
    return {};
}

Result<> AVAudioSession::setActive(bool active, bool notifyOthersOnDeactivation) {
    if (const NSError error = refusal.get()) return error;
    // `exchange` yields the former state, so only a real step from active to inactive counts; a
    // second deactivation in a row adds nothing.
    if (isActive.exchange(active) && !active && notifyOthersOnDeactivation) ++othersNotified;
    return {};
}

void AVAudioSession::requestRecordPermission(std::function<void(bool)> answered) {
    auto& permissions = Permissions::current();
    const auto status = permissions.status(Permissions::Microphone);
    // A decision already made is answered before this returns, on the caller's thread.
    if (status != Permissions::NotDetermined) return answered(status == Permissions::Authorized);
    permissions.request(Permissions::Microphone, std::move(answered));
}

void AVAudioSession::beginInterruption() {
    // Cleared before the post, so an observer that looks finds the session inactive.
    // `endInterruption` doesn't set it again: that takes a new `setActive(true)`.
    isActive = false;
    NSNotificationCenter::defaultCenter().post(AVAudioSessionInterruptionNotification, strong(this),
                                               {{AVAudioSessionInterruptionTypeKey, int(AVAudioSessionInterruptionTypeBegan)}});
}

void AVAudioSession::endInterruption() {
    NSNotificationCenter::defaultCenter().post(
        AVAudioSessionInterruptionNotification, strong(this),
        {{AVAudioSessionInterruptionTypeKey, int(AVAudioSessionInterruptionTypeEnded)}, {AVAudioSessionInterruptionOptionKey, 1}});
}

void AVAudioSession::changeRoute(int64_t reason) {
    NSNotificationCenter::defaultCenter().post(AVAudioSessionRouteChangeNotification, strong(this),
                                               {{AVAudioSessionRouteChangeReasonKey, reason}});
}

}  // namespace dulm
