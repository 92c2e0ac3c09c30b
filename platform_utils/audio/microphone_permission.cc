/*
 * Asks the audio session for the microphone and keeps the answer in memory for this run. Two marks
 * in the user defaults outlast the run: one says that the user was asked, the other that this
 * class has run before. The first tells whether a request would open a dialog, and so whether the
 * answer can be fetched unseen.
 */
#include "platform_utils/audio/microphone_permission.h"

#include "platform/audio/audio_session.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* kVRNMicPermissionControllerPermissionRequested = "kVRNMicPermissionControllerPermissionRequested";
constexpr const char* kVRNMicPermissionControllerHasRunKey = "kVRNMicPermissionControllerHasRunKey";

static bool hasMicPermissionMark(const char* key) { return NSUserDefaults::standardUserDefaults().boolForKey(key); }
static void setMicPermissionMark(const char* key) { NSUserDefaults::standardUserDefaults().setObject(true, key); }

bool VRNMicPermissionController::supportsRequestRecordPermission() { return AVAudioSession::sharedInstance().supportsRecordPermission; }

bool VRNMicPermissionController::requestWillTriggerModalDialog() const {
    return supportsRequestRecordPermission() && !hasMicPermissionMark(kVRNMicPermissionControllerPermissionRequested);
}

bool VRNMicPermissionController::havePermissionToUseMicrophone() const {
    return !supportsRequestRecordPermission() || answer_ == Answer::Granted;
}

void VRNMicPermissionController::requestPermissionToUseMicrophone(Completion completion) {
    // Calling an empty std::function would throw.
    if (!completion) completion = [](bool) {};
    if (!supportsRequestRecordPermission()) return completion(true);
    if (const Answer known = answer_; known != Answer::None) return completion(known == Answer::Granted);
    const auto isAnswered = std::make_shared<std::atomic<bool>>(false);
    AVAudioSession::sharedInstance().requestRecordPermission(weakly(this, [this, isAnswered, completion](bool granted) {
        // Lets the first answer through and drops a repeated one, so the completion runs once at
        // most.
        if (isAnswered->exchange(true)) return;
        mainQueue()->perform(weakly(this, [this, granted, completion] {
            // Set before the completion runs, which then already sees that no dialog will follow.
            setMicPermissionMark(kVRNMicPermissionControllerPermissionRequested);
            answer_ = granted ? Answer::Granted : Answer::Refused;
            completion(granted);
        }));
    }));
}

void VRNMicPermissionController::checkForPermissionToUseMicWithoutOpeningDialog(bool hasRunBefore, Completion completion) {
    // Must come before the has-run mark is set below, which would hide that an earlier run went
    // without this class.
    if (supportsRequestRecordPermission() && hasRunBefore && !hasMicPermissionMark(kVRNMicPermissionControllerHasRunKey))
        setMicPermissionMark(kVRNMicPermissionControllerPermissionRequested);
    setMicPermissionMark(kVRNMicPermissionControllerHasRunKey);
    if (supportsRequestRecordPermission() && !requestWillTriggerModalDialog())
        return requestPermissionToUseMicrophone(std::move(completion));
    if (completion) completion(havePermissionToUseMicrophone());
}

}  // namespace dulm
