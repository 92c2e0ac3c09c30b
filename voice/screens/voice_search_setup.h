#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

struct PNTAudioSessionConfig {
    bool defaultToSpeaker = false;  // play by the loudspeaker, not at the ear
    bool allowBluetooth = false;    // listen by a headset
};

/// Gets the phone ready to listen, and gives its sound back afterwards. Main thread.
struct PNTVoiceSearchSetup {
    /// One of the three is called, at once or when the user has answered.
    static void prepareForVoiceSearchWithAudioSessionConfig(const PNTAudioSessionConfig& config, Job success, Job permissionDenied,
                                                            Job audioSetupFailure);
    static void cleanUpAfterVoiceSearch();
    static void showMicrophonePermissionsHelp();  // how to grant it after all
    static void checkForPermissionToUseMicWithoutOpeningDialog();
};

}  // namespace dulm
