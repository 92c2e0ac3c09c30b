#pragma once
#include "platform/base/property.h"
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* AVAudioSessionCategoryAmbient = "AVAudioSessionCategoryAmbient";
inline constexpr const char* AVAudioSessionCategorySoloAmbient = "AVAudioSessionCategorySoloAmbient";
inline constexpr const char* AVAudioSessionCategoryPlayback = "AVAudioSessionCategoryPlayback";
inline constexpr const char* AVAudioSessionCategoryRecord = "AVAudioSessionCategoryRecord";
inline constexpr const char* AVAudioSessionCategoryPlayAndRecord = "AVAudioSessionCategoryPlayAndRecord";
inline constexpr const char* AVAudioSessionCategoryAudioProcessing = "AVAudioSessionCategoryAudioProcessing";
inline constexpr uint64_t AVAudioSessionCategoryOptionAllowBluetooth = 4, AVAudioSessionCategoryOptionDefaultToSpeaker = 8;

// Posted by the session, on the thread of whoever brings them about.
inline constexpr const char* AVAudioSessionInterruptionNotification = "AVAudioSessionInterruptionNotification";
inline constexpr const char* AVAudioSessionInterruptionTypeKey = "AVAudioSessionInterruptionTypeKey";
inline constexpr const char* AVAudioSessionInterruptionOptionKey = "AVAudioSessionInterruptionOptionKey";
enum AVAudioSessionInterruptionType { AVAudioSessionInterruptionTypeEnded = 0, AVAudioSessionInterruptionTypeBegan = 1 };
inline constexpr const char* AVAudioSessionRouteChangeNotification = "AVAudioSessionRouteChangeNotification";
inline constexpr const char* AVAudioSessionRouteChangeReasonKey = "AVAudioSessionRouteChangeReasonKey";
inline constexpr int64_t AVAudioSessionRouteChangeReasonNoSuitableRouteForCategory = 7;
inline constexpr const char* AVAudioSessionPortBuiltInMic = "MicrophoneBuiltIn";

/// What the application wants from the phone's sound: to play, to listen, and who else may meanwhile. May be used on any thread.
class AVAudioSession : public NSObject {
public:
    static AVAudioSession& sharedInstance() { return shared<AVAudioSession>(); }

    Result<> setCategory(const std::string& category, uint64_t options = 0);
    Property<std::string> category{AVAudioSessionCategorySoloAmbient};
    std::atomic<uint64_t> categoryOptions = 0;
    Result<> setActive(bool active, bool notifyOthersOnDeactivation = false);
    std::atomic<bool> allowsBluetoothInput = false;

    /// Asks the phone's user, once, and answers on the main thread; once they have decided, it answers as they did, at once.
    void requestRecordPermission(std::function<void(bool granted)> answered);

    // The world

    std::atomic<bool> supportsRecordPermission = true;  // older systems don't ask
    Property<bool> inputAvailable{true};
    std::atomic<bool> isOtherAudioPlaying = false;
    Property<std::vector<std::string>> inputs{{AVAudioSessionPortBuiltInMic}};  // the ports of the current route
    void beginInterruption();                                                   // such as a call; it takes the sound away
    void endInterruption();
    void changeRoute(int64_t reason);
    Property<NSError> refusal;  // of category and activity, while it is set
    std::atomic<bool> isActive = false;
    std::atomic<int> othersNotified = 0;
};

/// The phone's music, which an application's sound may silence.
class MPMusicPlayerController : public NSObject {
public:
    static MPMusicPlayerController& systemMusicPlayer() { return shared<MPMusicPlayerController>(); }
    enum State : int64_t { Stopped = 0, Playing = 1, Paused = 2, Interrupted = 3 };
    std::atomic<State> playbackState = Stopped;
    void play() { playbackState = Playing; }
};

}  // namespace dulm
