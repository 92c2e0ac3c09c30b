/*
 * Takes the phone from "may we listen?" to an active audio session, and back. Preparation settles
 * the permission first, by a system dialog if one is still due, and then sets the session's
 * category and activates it; one of three jobs receives the outcome. Clean-up deactivates the
 * session. Separately, a help dialog tells a user who has refused how to grant the microphone, and
 * a silent permission check records that the app has run.
 */
#include "voice/screens/voice_search_setup.h"

#include "foundation/logging/log.h"
#include "platform/audio/audio_session.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform_utils/audio/microphone_permission.h"
#include "ui/kit/dialogs/alert_view.h"
#include "voice/screens/resources.h"

namespace dulm {

constexpr const char* PNTAppHasRunBefore = "PNTAppHasRunBefore";
constexpr const char* UIApplicationOpenSettingsURLString = "app-settings:";

namespace {

// The check is the constructor's work, so asking for the shared instance is enough to have it
// done.
struct FirstMicrophoneCheck : NSObject {
    FirstMicrophoneCheck() { PNTVoiceSearchSetup::checkForPermissionToUseMicWithoutOpeningDialog(); }
};

}  // namespace

/// Whether it worked.
static bool logAudioSetup(const char* step, const Result<>& done, Duration since) {
    if (done) return true;
    logError("%@, with error: %@, elaspe time: %@", step, done.error(), seconds(Process::current().engine.now() - since));
    return false;
}

static bool beginVoiceSearchWithAudioSessionConfig(const PNTAudioSessionConfig& config) {
    const Duration start = Process::current().engine.now();
    auto& session = AVAudioSession::sharedInstance();
    const uint64_t options = (config.defaultToSpeaker ? AVAudioSessionCategoryOptionDefaultToSpeaker : 0U) |
                             (config.allowBluetooth ? AVAudioSessionCategoryOptionAllowBluetooth : 0U);
    // The && stops at the first failure, so a session whose category was refused is not activated.
    // Both steps are timed from the same start: the time logged for a failed activation includes
    // that spent on the category.
    return logAudioSetup("PNTVoiceSearchSetup - beginVoiceSearchWithAudioSessionConfig for Category",
                         session.setCategory(AVAudioSessionCategoryPlayAndRecord, options), start) &&
           logAudioSetup("PNTVoiceSearchSetup -beginVoiceSearchWithAudioSessionConfig for audioSessionActive", session.setActive(true),
                         start);
}

void PNTVoiceSearchSetup::prepareForVoiceSearchWithAudioSessionConfig(const PNTAudioSessionConfig& config, Job success,
                                                                      Job permissionDenied, Job audioSetupFailure) {
    shared<FirstMicrophoneCheck>();
    // Everything is captured by copy, since the user may answer long after this method has
    // returned. The audio session is touched only once permission is granted, and an empty job is
    // skipped.
    const auto answered = [=](bool granted) {
        const Job& outcome = !granted ? permissionDenied : beginVoiceSearchWithAudioSessionConfig(config) ? success : audioSetupFailure;
        if (outcome) outcome();
    };
    auto& permission = VRNMicPermissionController::sharedInstance();
    // The request is made only if it would bring up the dialog. A user who refused earlier
    // therefore goes straight to permissionDenied below.
    if (!permission.havePermissionToUseMicrophone() && permission.requestWillTriggerModalDialog())
        return permission.requestPermissionToUseMicrophone(answered);
    answered(permission.havePermissionToUseMicrophone());
}

void PNTVoiceSearchSetup::cleanUpAfterVoiceSearch() {
    const Duration start = Process::current().engine.now();
    // A failure here is logged and goes no further; the caller isn't told.
    logAudioSetup("PNTVoiceSearchSetup -endVoiceSearch", AVAudioSession::sharedInstance().setActive(false, true), start);
}

void PNTVoiceSearchSetup::showMicrophonePermissionsHelp() {
    const std::string application = NSBundle::mainBundle().objectForInfoDictionaryKey("CFBundleDisplayName").string();
    const auto text = [&](const char* key, const char* english) { return format(voiceSearchText(key, english), application); };
    FUEAlertView::Ref dialog;
    // The button that opens the settings is offered only where their URL can be opened. Otherwise
    // the text describes the way there by hand.
    if (UIApplication::sharedApplication().canOpenURL(UIApplicationOpenSettingsURLString)) {
        dialog = FUEAlertView::confirmationDialogWithAction(
            [] { UIApplication::sharedApplication().openURL(UIApplicationOpenSettingsURLString); },
            voiceSearchText("MIC_PERMISSIONS_HELP_GO_TO_SETTINGS", "Settings"));
        dialog->setTitle(text("MIC_PERMISSIONS_HELP_TITLE_GO_TO_SETTINGS", "Turn on %@ voice search"));
        dialog->setSubtitle(
            text("MIC_PERMISSIONS_HELP_DETAIL_GO_TO_SETTINGS", "To search with your voice, tap on Settings to let %@ use your microphone"));
    } else {
        dialog = FUEAlertView::infoDialog();
        dialog->setTitle(text("MIC_PERMISSIONS_HELP_TITLE", "Start using %@ voice search"));
        dialog->setSubtitle(text("MIC_PERMISSIONS_HELP_DETAIL", "Open Settings > Privacy > Microphone > %@ and turn on the microphone."));
    }
    dialog->show();
}

void PNTVoiceSearchSetup::checkForPermissionToUseMicWithoutOpeningDialog() {
    // The flag is read before the call and written in its callback, so the first run passes false
    // and later ones, once that callback has come, pass true.
    const bool hasRunBefore = NSUserDefaults::standardUserDefaults().boolForKey(PNTAppHasRunBefore);
    VRNMicPermissionController::sharedInstance().checkForPermissionToUseMicWithoutOpeningDialog(
        hasRunBefore, [](bool) { NSUserDefaults::standardUserDefaults().setObject(true, PNTAppHasRunBefore); });
}

}  // namespace dulm
