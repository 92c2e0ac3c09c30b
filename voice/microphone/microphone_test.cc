/*
 * Runs the captures, the recorder, the log, the endpointer and the Speex encoder on known sound
 * and compares what comes out with what went in. The Capture tests let simulated time pass through
 * world.run, while CaptureThreads works in a RealWorld. A witness writes down the sound and the
 * notifications in their order, and capture() of the fixture attaches it to a new source.
 */
#include <gmock/gmock.h>

#include "platform/audio/audio_session.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "simulator/services/speex_decoder.h"
#include "voice/microphone/audio_recorder.h"
#include "voice/microphone/endpointer.h"
#include "voice/microphone/memory_backed_audio_file.h"
#include "voice/microphone/speex_encoder.h"
#include "voice/microphone/testing/spoken_words.h"

namespace dulm {
namespace {

using testing::ElementsAre;

struct CaptureWitness : NSObject, PNTAudioCaptureDelegate {
    void captureDidStart(PNTAudioCaptureInterface&) override { told.emplace_back("started"); }
    // A stop told away from the main queue is written down as "astray", so the expected lists
    // check the thread as well.
    void captureDidStop(PNTAudioCaptureInterface&) override { told.emplace_back(mainQueue()->isCurrent() ? "stopped" : "astray"); }
    void captureDidReceiveData(PNTAudioCaptureInterface&, const Data& data) override { heard += data.view(); }
    void captureDidFailToStartWithError(PNTAudioCaptureInterface&, const NSError&) override { told.emplace_back("failed"); }
    std::vector<std::string> told;
    std::string heard;
};

// The world is the first member, so it exists before the microphone is looked up and outlives the
// others.
struct Capture : testing::Test {
    SimulatedWorld world;
    const std::shared_ptr<CaptureWitness> witness = make<CaptureWitness>();
    const std::string copy = NSFileManager::defaultManager().documentsFolder() + "/copy.wav";
    Microphone& microphone = Microphone::current();
    const Data speech = dataOfSamples(spokenWords(1).samples);

    Capture() { microphone.setSound(spokenWords(1)); }
    template <class T = PNTAudioCapture, class... A>
    std::shared_ptr<T> capture(const A&... arguments) {
        const auto made = make<T>(PNTAudioCapture::speechSampleRate, arguments...);
        // The capture gets a weak reference; it is the fixture that keeps the witness alive.
        made->setDelegate(weak(witness.get()));
        return made;
    }
};

TEST_F(Capture, HandsOnWhatTheMicrophoneHearsAndKeepsACopy) {
    const auto recorder = capture<PNTRecorderAudioCapture>(copy);
    recorder->startCapture();
    // A second start while the first is running must add neither a notification nor a listener.
    recorder->startCapture();
    EXPECT_THAT(witness->told, ElementsAre("started"));
    world.run(2s);
    EXPECT_EQ(microphone.listeners, 1);
    recorder->stopCapture();
    world.run(1s);
    EXPECT_EQ(microphone.listeners, 0);
    EXPECT_THAT(witness->told, ElementsAre("started", "stopped"));
    // Two seconds last longer than the spoken words, so the front part alone is compared with
    // them.
    ASSERT_GT(witness->heard.size(), speech.size());
    EXPECT_EQ(witness->heard.substr(0, speech.size()), speech.view());

    const PNTMemoryBackedAudioFile file(*NSFileManager::defaultManager().read(copy));
    ASSERT_TRUE(file.audioFile());
    // Asks for more packets than two or three seconds can fill, so the whole copy is read.
    EXPECT_EQ(*file.audioFile()->readPackets(0, 1'000'000), Data(witness->heard));
}

TEST_F(Capture, TriesOnceMoreToStart) {
    for (const int failures : {1, 2}) {
        const auto one = capture();
        // One failure is made good by the second try and leaves a listener; two use up both tries
        // and leave none.
        microphone.fail(Microphone::Start, -1, failures);
        one->startCapture();
        world.run(1s);
        EXPECT_EQ(microphone.listeners, failures == 1);
        one->abortCapture();
    }
    // Losing both tries is told as a stop after the start; the witness doesn't hear "failed".
    EXPECT_THAT(witness->told, ElementsAre("started", "started", "stopped"));
    microphone.fail(Microphone::Initialize, -1);
    EXPECT_FALSE(capture()->hasMicrophone());
}

TEST_F(Capture, AnAbandonedStartLeavesTheNextAlone) {
    const auto one = capture();
    microphone.fail(Microphone::Start, -1, 2);
    one->startCapture();
    // The world doesn't run between these three calls, so the first start may still be under way
    // when the second is made.
    one->abortCapture();
    one->startCapture();
    world.run(1s);
    EXPECT_EQ(microphone.listeners, witness->told.back() == "stopped" ? 0 : 1);  // whichever of the two the failures have met
    one->stopCapture();
    EXPECT_EQ(microphone.listeners, 0);
}

TEST_F(Capture, LosesTheNewestSoundWhenNobodyReadsAndWhatCouldNotBeRendered) {
    const auto one = capture();
    one->startCapture();
    world.run(10ms);
    // The two renders that fail leave a gap at the front: the sound that arrives below begins at
    // sample 743.
    microphone.fail(Microphone::Render, -1, 2);
    world.run(50ms);
    EXPECT_EQ(witness->heard, "");
    // Two seconds go by while the main thread can't take the sound. What came first is kept, and
    // what no longer finds room is lost.
    Semaphore().wait(2s);  // the main thread is busy
    world.run(1ms);
    // The 23,776 bytes expected are 11,888 samples of two bytes, with a play of 32 bytes.
    EXPECT_NEAR(double(witness->heard.size()), 32 * 743, 32);
    EXPECT_EQ(witness->heard, speech.view().substr(2 * 743, witness->heard.size()));
}

TEST_F(Capture, StopsForACallAndWhenTheUserLeaves) {
    UIApplication::sharedApplication().finishLaunching();
    const auto one = capture();
    // The second interruption comes from another queue, yet its stop has to reach the witness on
    // the main one.
    const Job reasons[] = {[] { AVAudioSession::sharedInstance().beginInterruption(); },
                           [] { Process::current().global->async([] { AVAudioSession::sharedInstance().beginInterruption(); }); },
                           [] { UIApplication::sharedApplication().enterBackground(); }};
    for (const Job& reason : reasons) {
        one->startCapture();
        world.run(1s);
        reason();
        world.run(1ms);
        // The interruption ends before the second that follows, in which the capture must not
        // start again by itself.
        AVAudioSession::sharedInstance().endInterruption();
        world.run(1s);
        EXPECT_EQ(microphone.listeners, 0);
    }
    EXPECT_THAT(witness->told, ElementsAre("started", "stopped", "started", "stopped", "started", "stopped"));
}

TEST(CaptureThreads, GiveTheSoundOnInOrder) {
    RealWorld world;
    Microphone::current().setSound(spokenWords(1, 0));
    const auto witness = make<CaptureWitness>();
    for (int round = 0; round < 5; ++round) {
        // Sound left from the round before would shift the comparison below.
        witness->heard.clear();
        const auto capture = make<PNTAudioCapture>(PNTAudioCapture::speechSampleRate);
        capture->setDelegate(weak(witness.get()));
        capture->startCapture();
        EXPECT_TRUE(world.runUntil([&] { return witness->heard.size() > 4000; }));
        capture->stopCapture();
        // More chunks may have come after the 4,000th byte, so just the front is compared.
        EXPECT_EQ(witness->heard.substr(0, 4000), dataOfSamples(spokenWords(1, 0).samples).view().substr(0, 4000));
    }
}

TEST_F(Capture, RecorderGivesBackTheLast15Seconds) {
    const auto source = make<PNTMockAudioCapture>();
    const auto recorder = make<PNTAudioRecorder>(source);
    recorder->setDelegate(weak(witness.get()));
    recorder->startCapture();
    EXPECT_TRUE(recorder->dataFromTime(0).empty());
    // One second is 32,000 bytes of a single letter, 'a' for second 0, so that a byte tells which
    // second it is from.
    const auto second = [](int number) { return Data(std::string(32'000, char('a' + number))); };
    for (int number = 0; number < 20; ++number) {
        // Seconds 3 to 5 are held, and the size stays at the 96,000 bytes of the first three.
        // Second 6 then brings four seconds at once, which makes 7 * 32,000.
        recorder->holdOutput = number >= 3 && number < 6;
        recorder->captureDidReceiveData(*source, second(number));
        EXPECT_EQ(witness->heard.size(), recorder->holdOutput ? 96'000U : 32'000U * size_t(number + 1));
    }
    EXPECT_EQ(recorder->currentRecordingTimeOffset(), 20);
    // Of the 20 seconds the ring has lost 0 to 4. Asking from 2 therefore gives the 15 that are
    // left, beginning with 'f' for second 5.
    EXPECT_EQ(recorder->dataFromTime(2).size(), 15 * 32'000U);
    EXPECT_EQ(recorder->dataFromTime(2)[0], 'f');
    // A time beyond the end is drawn back to the end, where nothing follows.
    EXPECT_TRUE(recorder->dataFromTime(30).empty());
    EXPECT_EQ(recorder->dataFromTime(9.5, 1), Data(std::string(16'000, 'j') + std::string(16'000, 'k')));
    witness->heard.clear();
    // The cursor goes back to second 19, so the next chunk repeats that second before it adds
    // number 20.
    recorder->seekToTime(19);
    recorder->captureDidReceiveData(*source, second(20));
    EXPECT_EQ(witness->heard, second(19).string() + second(20).string());
}

TEST_F(Capture, LogsThirtyUtterances) {
    const std::string folder = NSFileManager::defaultManager().documentsFolder();
    // 59 leaves 29 when divided by thirty, and the number after it leaves 0, so the two rounds
    // meet the point where the numbers wrap.
    NSUserDefaults::standardUserDefaults().setObject(59, "kPNTAudioLogNumberKey");
    for (const char* number : {"29", "00"}) {
        const auto one = capture();
        const auto log = make<PNTAudioLog>(folder);
        one->setLog(log);
        one->startCapture();
        log->appendMetadata("Stopped by: %@", "me");
        world.run(1s);
        one->abortCapture();
        log->appendAudioData(speech);
        const auto read = [&](const char* name) { return *NSFileManager::defaultManager().read(folder + "/" + number + name); };
        EXPECT_GT(read("_audio.log").size(), 20'000U);
        EXPECT_THAT(read("_metadata.log").string(), testing::HasSubstr(" Stopped by: me\""));
    }
}

// Speech or silence

struct Endpointer : testing::Test {
    PNTEndpointer endpointer{16'000};
    EpStatus hear(int frames, int16_t amplitude) {
        // A frame is 320 samples here. A constant amplitude is its own root mean square, so the
        // number given is what gets compared with the threshold.
        return endpointer.computeData(dataOfSamples(std::vector<int16_t>(size_t(frames) * 320, amplitude)));
    }
    double entered(EpStatus status) const { return endpointer.timeStateEntered(status); }
};

TEST_F(Endpointer, FollowsTheSpeaker) {
    EXPECT_EQ(hear(10, 0), EpStatus::PreSpeech);
    EXPECT_EQ(hear(3, 1000), EpStatus::PreSpeech);  // three intervals are 59,999 µs here
    EXPECT_EQ(hear(1, 1000), EpStatus::PossibleOnset);
    // The frame at 0.26 s gave PossibleOnset and the one at 0.28 s confirms it; the loud frames
    // then go on to 0.66 s.
    EXPECT_EQ(hear(20, 1000), EpStatus::SpeechPresent);
    EXPECT_FLOAT_EQ(endpointer.normalizedVolumeLevel(), 1000.0F / 1600);
    EXPECT_EQ(hear(100, 0), EpStatus::PostSpeech);
    EXPECT_EQ(hear(100, 1000), EpStatus::PostSpeech);
    EXPECT_NEAR(entered(EpStatus::SpeechPresent), 0.28, 1e-5);
    // The play is about one frame, because a window that holds three intervals is a close call
    // around 60 ms.
    EXPECT_NEAR(entered(EpStatus::PossibleOffset), 1.12, 0.021);
    EXPECT_NEAR(entered(EpStatus::PostSpeech), 1.52, 0.021);
    // The frame that ended the speech is still among the 50 remembered ones, as the 100 loud
    // frames given after it added just one.
    EXPECT_THAT(endpointer.debugString(), testing::HasSubstr("quiet PostSpeech     \n"));

    endpointer.reset();
    EXPECT_EQ(entered(EpStatus::PostSpeech), -1);
    // Frame 0 is above the first threshold of 400, but it sets the noise to 1,000 and the
    // threshold to 2,000, which the following frames don't reach.
    EXPECT_EQ(hear(40, 1000), EpStatus::PreSpeech);  // what was there from the beginning is noise
}

TEST_F(Endpointer, ItsPatienceIsAdjustable) {
    // The second number is the latest end in seconds after the speech stops at 1.2 s. At 0.5 the
    // end window would be 1.8 s, but the history of 50 frames cuts it, so the end comes within one
    // second.
    for (const auto& [sensitivity, latest] : {std::pair(1.0F, 0.95), {2.0F, 0.5}, {0.5F, 1.0}}) {
        endpointer.reset();
        endpointer.sensitivity = sensitivity;
        hear(10, 0);
        hear(50, 1000);
        EXPECT_EQ(hear(60, 0), EpStatus::PostSpeech) << sensitivity;
        EXPECT_LT(entered(EpStatus::PostSpeech) - 1.2, latest) << sensitivity;
        EXPECT_GT(entered(EpStatus::PostSpeech) - 1.2, latest - 0.2) << sensitivity;
    }
}

// Packing

TEST_F(Capture, PacksSpeechThatSoundsTheSameWhenUnpacked) {
    PNTSpeexEncoder encoder(16'000);
    encoder.automaticPreprocessing = false;
    EXPECT_EQ(encoder.preprocessAudio(speech.subdata(0, 744)).size(), 640U);
    EXPECT_EQ(encoder.preprocessAudio(speech.subdata(0, 536)).size(), 640U);  // with the 104 bytes that waited
    std::string packed;
    // Pieces of 744 bytes don't fit the frames of 640, so remainders must carry over; a whole
    // frame becomes 43 bytes.
    for (size_t at = 0; at < speech.size(); at += 744) packed += encoder.encodeAudio(speech.subdata(at, 744)).view();
    EXPECT_EQ(packed.size(), speech.size() / 640 * 43);

    services::SpeexDecoder decoder;
    const auto unpacked = decoder.decode(Data(packed));
    ASSERT_TRUE(unpacked);
    const std::vector<int16_t> original = spokenWords(1).samples;
    double best = 0;  // likeness, for the codec is a little late
    // Tries delays of 0 to 399 samples and keeps the best correlation, where 1 would be the same
    // shape. The sums in and out begin at 1, so silence can't lead to a division by 0.
    for (size_t delay = 0; delay < 400; ++delay) {
        double product = 0, in = 1, out = 1;
        for (size_t i = 0; i + delay < unpacked->size(); ++i) {
            product += double(original[i]) * (*unpacked)[i + delay];
            in += double(original[i]) * original[i];
            out += double((*unpacked)[i + delay]) * (*unpacked)[i + delay];
        }
        best = std::max(best, product / std::sqrt(in * out));
    }
    EXPECT_GT(best, 0.95);

    PNTSpeexEncoder narrow(8'000);
    // At 8,000 samples a second a frame is 320 bytes, so 640 give two packets of 39.
    EXPECT_EQ(narrow.encodeAudio(speech.subdata(0, 640)).size(), 2 * 39U);
}

}  // namespace
}  // namespace dulm
