/*
 * Runs the client against a simulated microphone and speech service, and checks what its delegate
 * hears, in which order. The fixture plays spoken words and sets the service's answer; the witness
 * writes down each callback as a short string; world.run lets simulated time pass, so that capture
 * and replies can happen. Tests compare the whole list, so an extra or missing callback fails as
 * surely as a wrong one. The microphone's count of listeners is checked apart from the client's
 * state, because the two can differ.
 */
#include "voice/microphone/recognizer_client.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"
#include "simulator/services/testing/speech_nearby.h"
#include "voice/microphone/testing/spoken_words.h"
#include "voice/speech/recognition_text.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// With followsService false the client stops at the silence it hears itself; with true it leaves
// that to the service. The fixture shares one object among its queries, so a test sets the flag
// before asking.
struct QueryConfig : PNTSpeechSessionConfig {
    bool enableEndpointerEvents() const override { return followsService; }
    bool followsService = false;
};

// The client holds it only weakly, so the fixture must keep it alive for as long as callbacks are
// expected.
struct QueryWitness : NSObject, PNTSpeechRecognizerDelegate {
    void captureDidStart(Client&) override { tell("listens", whenItListens); }
    void captureDidFinish(Client&) override { tell("listened", whenItHasListened); }
    void captureDidFailToStart(Client&) override { told.emplace_back("deaf"); }
    void recognitionWasCanceled(Client&) override { told.emplace_back("cancelled"); }
    void recognitionTimedOutOrFailed(Client&, const PNTError& error, double) override { told.push_back(format("failed %d", error.type())); }
    void recognitionDidFail(Client&, const PNTError& error) override { told.push_back(format("no words %d", error.type())); }
    void recognizerDidReceiveResponse(Client&, const std::shared_ptr<MBZRecognitionEvent>& event) override {
        // Partial results are kept apart from the other events because their number isn't fixed;
        // mixed in, they would make an exact comparison impossible.
        const std::string words = partialResultString(*event);
        if (!words.empty()) partial.push_back(words);
    }
    void recognizerDidReceiveFinalResult(Client&, const std::string& text) override { told.push_back("“" + text + "”"); }
    void sessionDidFinishForRecognizer(Client&) override { told.emplace_back("over"); }
    void tell(const char* what, Job& then) {
        told.emplace_back(what);
        // The job is taken out before it runs. A job that begins a new query leads to the same
        // callback again, which then finds nothing to run instead of starting queries without end.
        // The event is written down first, so it stands before whatever the job causes.
        if (const Job once = std::exchange(then, nullptr)) once();
    }
    std::vector<std::string> told, partial;
    Job whenItListens, whenItHasListened;  // once
};

struct Recognizer : testing::Test {
    // Declared first, and so destroyed last: the services and the client begin and end inside this
    // world.
    SimulatedWorld world;
    services::Services services;
    services::SpeechNearby speech{services};
    const std::shared_ptr<QueryConfig> config = make<QueryConfig>();
    const std::shared_ptr<QueryWitness> witness = make<QueryWitness>();
    std::shared_ptr<PNTSpeechRecognizerClient> client = PNTSpeechRecognizerClient::clientWithMicrophone();

    Recognizer() {
        client->setDelegate(weak(witness.get()));
        Microphone::current().setSound(spokenWords(1.1, 0.4));
        speech->words = "what is the weather";
    }
    void ask(Duration lettingPass) {
        client->recognizeWithConfig(config);
        world.run(lettingPass);
    }
    /// The service has made up its mind, and goes on listening.
    void answerEarly(const std::string& words) {
        const auto response = make<messages::W6Response>();
        const auto event = response->getExtension(messages::RecognizerEvent::recognizerEvent())->recognitionEvent();
        const auto hypothesis = make<MBZHypothesis>();
        hypothesis->setText(words);
        event->setEventType(MBZRecognitionEvent_EventType::RecognitionCompleted);
        event->result()->hypothesisArray().add(hypothesis);
        // The session here is a new one with no delegate, not the client's own, so this works only
        // as long as the client doesn't compare the two.
        client->sessionDidReceiveResponse(*make<PNTAudioSession>(config, std::weak_ptr<PNTSessionDelegate>()), response);
    }
    void renewServer() {
        speech.server = make<services::SpeechServer>(services, speech.authority, services::SpeechServer::Ports());
        services::SpeechServer::leadPhoneTo(speech.server->ports());
    }
    // Counts on the microphone itself, so it catches a client that calls itself idle but still
    // listens.
    static int listeners() { return Microphone::current().listeners; }
};

TEST_F(Recognizer, TurnsSpeechIntoWordsAndStopsListeningWhenItHearsSilence) {
    // The second round shows that a finished query leaves nothing behind that would change the
    // next.
    for (int query = 0; query < 2; ++query) {
        witness->told.clear();
        witness->partial.clear();
        ask(1s);
        EXPECT_TRUE(client->isCapturing());
        EXPECT_EQ(listeners(), 1);
        client->recognizeWithConfig(config);  // refused
        world.run(5s);
        EXPECT_THAT(witness->told, ElementsAre("listens", "listened", "“what is the weather”", "over"));
        // Asserted rather than expected, because the lines below index into the list.
        ASSERT_GE(witness->partial.size(), 3U);
        EXPECT_EQ(witness->partial[0], "what is");  // after a moment of quiet
        EXPECT_EQ(witness->partial[1], "what is the");
        EXPECT_TRUE(client->isIdle());
        EXPECT_EQ(listeners(), 0);
    }
    const auto query = speech->queries.back();
    // The expected pitch depends on how much sound arrived: 300 * 1.1 gives 330 for 16,000
    // samples, and 165 for 32,000. The result may be off by 60 either way.
    EXPECT_NEAR(query->hertz(), 300 * 1.1 * 16'000 / double(query->samples), 60);
}

TEST_F(Recognizer, HoweverAQueryEndsTheMicrophoneIsOff) {
    const struct {
        const char* name;
        std::function<void(Recognizer&)> end;
        std::vector<std::string> told;
    } ways[] = {
        {"stopped", [](auto& test) { test.client->stopRecognition(); }, {"listens", "listened", "“what is the weather”", "over"}},
        {"cancelled", [](auto& test) { test.client->cancelRecognition(); }, {"listens", "cancelled"}},
        {"broken", [](auto& test) { test.speech.server = nullptr; }, {"listens", "over"}},
        {"released", [](auto& test) { test.client = nullptr; }, {"listens"}},
    };
    // The order matters: "released" leaves no client for another round, so it has to come last.
    for (const auto& way : ways) {
        SCOPED_TRACE(way.name);
        witness->told.clear();
        config->followsService = true;  // which never says that speech has ended
        // One second in, the query is still listening, because the client now waits for the
        // service to end it. So it is the way under test, not silence, that turns the microphone
        // off.
        ask(1s);
        EXPECT_EQ(listeners(), 1);
        way.end(*this);
        world.run(10s);
        EXPECT_EQ(listeners(), 0);
        EXPECT_EQ(witness->told, way.told);
        // The "broken" way took the server down, and the next round needs one to talk to.
        if (!speech.server) renewServer();
    }
}

TEST_F(Recognizer, ItsListenerMayEndOrReleaseItAtOnce) {
    // The jobs capture the fixture, not a client, so they act on whichever client it holds when
    // they run.
    const Job cancel = [this] { client->cancelRecognition(); }, stop = [this] { client->stopRecognition(); },
              release = [this] { client = nullptr; };
    const struct {
        const char* name;
        Job whenItListens, whenItHasListened;
        std::vector<std::string> told;
    } cases[] = {
        {"cancelled", cancel, {}, {"listens", "cancelled"}},
        {"stopped", stop, {}, {"listens", "listened", "“”", "over"}},
        {"released", release, {}, {"listens"}},
        {"stopped and released", stop, release, {"listens", "listened"}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        // Each case needs a client of its own, since an earlier one may have released it.
        client = PNTSpeechRecognizerClient::clientWithMicrophone();
        client->setDelegate(weak(witness.get()));
        witness->told.clear();
        witness->whenItListens = one.whenItListens;
        witness->whenItHasListened = one.whenItHasListened;
        ask(5s);
        EXPECT_EQ(witness->told, one.told);
        // In the cases that release the client there is nothing left to ask, but the microphone
        // must be off all the same.
        EXPECT_TRUE(!client || client->isIdle());
        EXPECT_EQ(listeners(), 0);
    }
}

TEST_F(Recognizer, ANewQueryMayBeginBeforeTheLastIsOver) {
    ask(1s);
    answerEarly("yes");
    // The early answer ends the query but not the listening, hence an idle client with one
    // listener.
    EXPECT_TRUE(client->isIdle());
    EXPECT_EQ(listeners(), 1);
    // Begins the next query from within the callback that reports the end of the last capture. The
    // list then shows "listened" followed at once by a second "listens", and a single "over" at
    // the end.
    witness->whenItHasListened = [this] { client->recognizeWithConfig(config); };
    client->stopRecognition();
    world.run(5s);
    EXPECT_THAT(witness->told, ElementsAre("listens", "“yes”", "listened", "listens", "listened", "“what is the weather”", "over"));

    ask(1s);
    answerEarly("no");
    // Priming also has to turn off the microphone that the answered query left on.
    client->primeConnectionWithConfig(config);
    EXPECT_EQ(listeners(), 0);
}

TEST_F(Recognizer, APrimedConnectionThatTheServiceClosesIsMadeAnew) {
    client->primeConnectionWithConfig(config);
    world.run(1s);
    speech.server = nullptr;
    // Gives the client time to notice that the connection has closed, before there is a new server
    // to reach.
    world.run(1s);
    renewServer();
    ask(5s);
    // The first "over" belongs to the primed connection, which closed before any query was asked.
    EXPECT_THAT(witness->told, ElementsAre("over", "listens", "listened", "“what is the weather”", "over"));
}

TEST_F(Recognizer, SilenceGivesNoWords) {
    Microphone::current().setSound({});
    ask(2s);
    client->stopRecognition();
    world.run(2s);
    EXPECT_THAT(witness->told, ElementsAre("listens", "listened", "“”", "over"));
    EXPECT_THAT(witness->partial, IsEmpty());
}

TEST_F(Recognizer, AMicrophoneThatCannotStartEndsTheQuery) {
    Microphone::current().fail(Microphone::Start, -1, 2);
    ask(5s);
    // To the delegate this looks like a query in which nothing was said; captureDidFailToStart,
    // which would write "deaf", isn't called.
    EXPECT_THAT(witness->told, ElementsAre("listens", "listened", "“”", "over"));
}

TEST_F(Recognizer, ThePretenderAnswersAfterItsTime) {
    const auto pretender = make<PNTFakeSpeechRecognizerClient>();
    pretender->setDelegate(weak(witness.get()));
    pretender->answer = "hello";
    pretender->recognizeWithConfig(config);
    // No time has passed in the world yet, so with no timeout the whole answer came during the
    // call. The pretender doesn't report "listened".
    EXPECT_THAT(witness->told, ElementsAre("listens", "“hello”", "over"));
    pretender->timeout = 2s;
    pretender->recognizeWithConfig(config);
    world.run(1s);
    pretender->cancelRecognition();
    // Runs well past the two seconds, to show that a cancelled answer doesn't come after all.
    world.run(5s);
    EXPECT_THAT(witness->told, ElementsAre("listens", "“hello”", "over", "listens", "cancelled"));
}

}  // namespace
}  // namespace dulm
