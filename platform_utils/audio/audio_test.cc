/*
 * Plays a two-second sound on a simulated phone and checks what callers, the log and the speaker
 * get to know. Time passes through world.run, so a test can look at a player before its start is
 * answered, in the middle of the sound and after its end. The player is tested first by itself,
 * then under the controller with its session, interruptions, routes and the phone's music. The
 * last test follows the microphone permission through a first run, a later run and a phone without
 * such permissions.
 */
#include <gmock/gmock.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"
#include "platform/system/permissions.h"
#include "platform_utils/audio/audio_controller.h"
#include "platform_utils/audio/microphone_permission.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The world is declared first because members are made in that order, and path already asks the
// file manager for a folder.
struct Sound : testing::Test {
    SimulatedWorld world;
    const std::string path = NSFileManager::defaultManager().documentsFolder() + "/sound.wav";
    // 176,400 bytes at 44,100 samples a second and 2 bytes a sample.
    const Data samples{std::string(4 * 44'100, 'x')};  // two seconds
    std::vector<std::string> told;

    Sound() { (void)(*AudioFile::createWav(path, 44'100))->write(samples); }
    VRNAudioPlayer::Completion tells(const std::string& what) {
        return [this, what](bool played) { told.push_back(what + (played ? " played" : " failed")); };
    }
    bool hasPlayedAll() const { return Speaker::current().played() == samples; }
};

TEST_F(Sound, PlaysOnceToItsEnd) {
    const auto player = VRNAudioPlayer::playerWithFileName(path);
    player->playAsynchronously(true, tells("first"));
    world.run(1s);
    EXPECT_TRUE(player->isRunning());
    // An asynchronous completion waits for the end of the sound, so one second in there is nothing
    // to tell yet.
    EXPECT_THAT(told, ElementsAre());
    world.run(2s);
    EXPECT_FALSE(player->isRunning());
    EXPECT_TRUE(hasPlayedAll());
    // The end of the file left the player in Stopped, from which it can't start again.
    player->playAsynchronously(false, tells("again"));
    EXPECT_THAT(told, ElementsAre("first played", "again failed"));
    EXPECT_FALSE(VRNAudioPlayer::playerWithFileName("/nowhere"));
}

TEST_F(Sound, PauseAndStopWaitForTheStart) {
    const auto player = VRNAudioPlayer::playerWithFileName(path);
    player->playAsynchronously(true, tells("first"));
    // Both come before the start is answered, so both return false. The pause replaces the stop,
    // and the player ends up paused, with its completion told at that moment.
    EXPECT_FALSE(player->stop());
    EXPECT_FALSE(player->pause());
    world.run(5s);
    EXPECT_THAT(told, ElementsAre("first played"));
    // A paused queue still counts as running.
    EXPECT_TRUE(player->isRunning());
    player->playAsynchronously(true, tells("second"));
    world.run(5s);
    EXPECT_THAT(told, ElementsAre("first played", "second played"));
    // The pause neither lost nor repeated a sample.
    EXPECT_TRUE(hasPlayedAll());

    const auto other = VRNAudioPlayer::playerWithFileName(path);
    other->playAsynchronously(true, tells("other"));
    // This time the stop stands. The start still counts as played, and the queue ends after what
    // it holds.
    EXPECT_FALSE(other->stop());
    world.run(5s);
    EXPECT_FALSE(other->isRunning());
    EXPECT_EQ(told.back(), "other played");
}

TEST_F(Sound, APausedOneThatIsStoppedPlaysOut) {
    const auto player = VRNAudioPlayer::playerWithFileName(path);
    player->play();
    world.run(600ms);
    EXPECT_TRUE(player->pause());
    // A stop is accepted from Paused too, and the queue must then come to its end instead of
    // staying paused.
    EXPECT_TRUE(player->stop());
    world.run(5s);
    EXPECT_FALSE(player->isRunning());
}

TEST_F(Sound, AStartThatThePhoneRefusesIsReported) {
    auto& controller = VRNAudioController::sharedInstance();
    controller.audioInit();
    // Has to cover two starts, the player's own and the one through the controller.
    Speaker::current().fail(-1, 2);
    const auto player = VRNAudioPlayer::playerWithFileName(path);
    player->playAsynchronously(true, tells("it"));
    // True although the start will fail: the refusal comes later, and the controller must then let
    // go of its player.
    EXPECT_TRUE(controller.playSound(path, "", true));
    world.run(5s);
    EXPECT_THAT(told, ElementsAre("it failed"));
    EXPECT_FALSE(controller.isPlaying());
}

TEST(SoundBuffers, HoldAtLeastAPacket) {
    const auto packed = [](double rate, uint32_t frames) {
        return AudioStreamBasicDescription{.sampleRate = rate, .framesPerPacket = frames};
    };
    using Sizes = VRNAudioPlayer::BufferSizes;
    // 44,100 / 1,024 * 0.5 * 1,536 = 33,075 bytes, which hold 21 whole packets.
    EXPECT_EQ(VRNAudioPlayer::calculateSizes(packed(44'100, 1024), 1536, false), (Sizes{33'075, 21}));
    // A tenth of a second gives 6,615 bytes; the lower limit of 16,384 doesn't apply to tiny
    // buffers.
    EXPECT_EQ(VRNAudioPlayer::calculateSizes(packed(44'100, 1024), 1536, true), (Sizes{6'615, 4}));
    // Half a second would be 88,200 bytes, which is cut to the upper limit.
    EXPECT_EQ(VRNAudioPlayer::calculateSizes(packed(44'100, 1), 4, false), (Sizes{65'536, 16'384}));
    // The packet wins over the upper limit.
    EXPECT_EQ(VRNAudioPlayer::calculateSizes(packed(44'100, 0), 100'000, false), (Sizes{100'000, 1}));
    // A tenth of a second is 300 bytes here, less than one packet, so the buffer grows to 1,536.
    EXPECT_EQ(VRNAudioPlayer::calculateSizes(packed(8'000, 4096), 1536, true), (Sizes{1536, 1}));
}

TEST_F(Sound, ControllerPlaysOneAtATimeWhileItMay) {
    const auto log = RecordedLog::install();
    auto& session = AVAudioSession::sharedInstance();
    auto& controller = VRNAudioController::sharedInstance();
    auto& center = NSNotificationCenter::defaultCenter();
    const auto token = center.addObserver(kVRNAudioPlaybackDidCompleteNotification, nullptr, nullptr, [this](const NSNotification& done) {
        told.push_back("end of " + Value(done.userInfo)[kVRNSoundIdKey].string());
    });
    EXPECT_EQ(session.category.get(), AVAudioSessionCategoryPlayback);
    // The session isn't active yet, so the sound is refused, and without a log line, as the list
    // at the end shows.
    EXPECT_FALSE(controller.playSound(path));
    ASSERT_TRUE(controller.audioInit());
    EXPECT_FALSE(controller.playSound("/nowhere"));
    EXPECT_TRUE(controller.playSound(path, "a"));
    world.run(1s);
    // Takes the place of "a", whose end is not announced: "end of b" is the one notification
    // expected.
    EXPECT_TRUE(controller.playSound(path, "b", true));
    world.run(5s);
    EXPECT_THAT(told, ElementsAre("end of b"));
    EXPECT_FALSE(controller.isPlaying());

    const auto interruptions = center.addObserver(kVRNAudioInterruptionDidStartNotification, nullptr, nullptr,
                                                  [](auto&) { EXPECT_TRUE(mainQueue()->isCurrent()); });
    // Begun away from the main thread, to show that the notification still arrives on it.
    Process::current().global->async([&] { session.beginInterruption(); });
    world.run(1ms);
    EXPECT_FALSE(controller.playSound(path));
    session.endInterruption();
    EXPECT_TRUE(controller.isInitialized());
    // The controller falls back to noMicAudioSessionCategory, which is "ambi" unless changed.
    session.changeRoute(AVAudioSessionRouteChangeReasonNoSuitableRouteForCategory);
    EXPECT_EQ(session.category.get(), AVAudioSessionCategoryAmbient);
    session.inputAvailable = false;
    EXPECT_FALSE(controller.audioInputAvailable());
    // 7 is none of the known codes; the log shows it as four hexadecimal digits.
    EXPECT_FALSE(controller.setAudioSessionCategory(7));
    session.refusal = NSError("Sound", 1);
    EXPECT_FALSE(controller.audioSessionSetInactive());
    EXPECT_THAT(log->lines(), ElementsAre("E Unable to find /nowhere", "E Could not set audio category value as: 0007",
                                          HasSubstr("Could not deactivate audio session: ")));
}

TEST_F(Sound, ControllerChoosesOptionsAndGivesTheMusicBack) {
    auto& session = AVAudioSession::sharedInstance();
    auto& controller = VRNAudioController::sharedInstance();
    controller.setAllowBluetoothInput(true);
    controller.setAudioSessionCategory(fourCharacterCode("reca"));
    EXPECT_EQ(session.categoryOptions, 4U);
    controller.setAudioSessionCategory(fourCharacterCode("plar"));
    controller.setUseSpeakerOutput(true);
    // 4 allows Bluetooth and 8 defaults to the speaker, 12 together.
    EXPECT_EQ(session.categoryOptions, 12U);

    auto& music = MPMusicPlayerController::systemMusicPlayer();
    music.play();
    controller.audioInit();
    // Stands for what the session does to music that was playing when it became active; the
    // controller has to remember that it played.
    music.playbackState = MPMusicPlayerController::Interrupted;
    controller.resumePlayingAfterAudio = true;
    EXPECT_TRUE(controller.audioSessionSetInactive());
    EXPECT_EQ(music.playbackState, MPMusicPlayerController::Playing);
    EXPECT_EQ(session.othersNotified, 1);
}

TEST(MicrophonePermission, IsAskedForOnceAndFetchedInEachRun) {
    for (const bool isFirstRun : {true, false}) {
        SimulatedWorld world;
        // In a later run the phone already holds the user's answer, but this class has no marks of
        // its own yet.
        if (!isFirstRun) Permissions::current().setStatus(Permissions::Microphone, Permissions::Authorized);
        auto& controller = VRNMicPermissionController::sharedInstance();
        std::vector<bool> answers;
        const auto answered = [&](bool granted) { answers.push_back(granted); };
        EXPECT_TRUE(controller.requestWillTriggerModalDialog());
        controller.checkForPermissionToUseMicWithoutOpeningDialog(!isFirstRun, answered);
        world.run(1s);
        // The first run reports false without asking; the later run fetches the stored yes.
        EXPECT_THAT(answers, ElementsAre(!isFirstRun));
        EXPECT_EQ(controller.havePermissionToUseMicrophone(), !isFirstRun);
        EXPECT_EQ(controller.requestWillTriggerModalDialog(), isFirstRun);

        // Reaches the first run alone, where the user is now asked and refuses. The later run
        // repeats the answer it knows, so both runs give the same answer twice.
        Permissions::current().answerToPrompt = Permissions::Denied;
        controller.requestPermissionToUseMicrophone(answered);
        world.run(1s);
        EXPECT_THAT(answers, ElementsAre(!isFirstRun, !isFirstRun));
        EXPECT_FALSE(controller.requestWillTriggerModalDialog());
    }
    SimulatedWorld oldPhone;
    AVAudioSession::sharedInstance().supportsRecordPermission = false;
    EXPECT_TRUE(VRNMicPermissionController::sharedInstance().havePermissionToUseMicrophone());
}

}  // namespace
}  // namespace dulm
