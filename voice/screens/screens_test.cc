/*
 * Runs the voice search screens in a simulated world, where a test moves time on with world.run
 * and looks at animations, prompts and errors at chosen moments. VoiceScreen supplies a window and
 * letters of fixed width, StreamingText a single text view, and VoiceSearch a speech service with
 * a host that notes what it is told. The setup test makes a world of its own for each case
 * instead. Expected positions and widths follow from the fixed letters and can be worked out by
 * hand.
 */
#include <gmock/gmock.h>

#include "messages/speech/recognition.proto.h"
#include "platform/audio/audio_session.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/system/permissions.h"
#include "platform/ui/testing/user.h"
#include "platform/ui/window.h"
#include "simulator/services/testing/speech_nearby.h"
#include "voice/microphone/testing/spoken_words.h"
#include "voice/screens/container_view.h"
#include "voice/screens/language_selector.h"
#include "voice/screens/mic_buttons.h"
#include "voice/screens/resources.h"
#include "voice/screens/sound_controller.h"
#include "voice/screens/speech_to_text_streaming_controller.h"
#include "voice/screens/transition.h"
#include "voice/screens/voice_search_setup.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct VoiceScreen : testing::Test {
    // Declared first, so it is made before the window and the views, and goes after them.
    SimulatedWorld world;
    User user;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();

    VoiceScreen() {
        Typesetter::use(make<FixedTypesetter>());  // at 10 points a letter is 6 wide, a blank 3, a line 12 high
        // Derived fixtures call show in their member initializers, which run after this
        // constructor, so the root view must be there by now.
        window->setRootViewController(make<UIViewController>());
        window->makeKeyAndVisible();
    }
    UIView& screen() const { return *window->rootViewController()->view(); }
    template <class T>
    std::shared_ptr<T> show(std::shared_ptr<T> view) {
        screen().addSubview(view);
        return view;
    }
};

// The words

struct StreamingText : VoiceScreen {
    // In 66 points "what is the" fits, with 9 letters of 6 and 2 blanks of 3 making 60. Another
    // word of 42 has to go to the second line.
    const std::shared_ptr<PNTStreamingTextView> view = show(make<PNTStreamingTextView>(CGRect(0, 0, 66, 200)));
    StreamingText() {
        view->font = UIFont::systemFontOfSize(10);
        view->setStablePrefix("what is ", "the", false);
    }
    // The view hides letters that aren't shown yet under subviews. Their frames tell how far an
    // animation has come, and an empty list means that nothing is covered any more.
    std::vector<CGRect> covers() const {
        std::vector<CGRect> places;
        for (auto& cover : view->subviews()) places.push_back(cover->frame());
        return places;
    }
};

TEST_F(StreamingText, WipesInWhatIsAdded) {
    EXPECT_FALSE(view->isAnimating());
    view->setStablePrefix("what is the", " weather", true);  // on a second line
    EXPECT_TRUE(view->isAnimating());
    ASSERT_EQ(covers().size(), 2U);
    // The cover of the second line is as wide as the 7 letters of "weather"; the blank before it
    // doesn't count there.
    EXPECT_EQ(covers()[1].width, 7 * 6);
    // Two more versions come while the first is still being wiped in. They have to wait, and the
    // later one replaces the earlier, so " on" follows and " in" is dropped.
    view->setStablePrefix("what is the", " weather in", true);
    view->setStablePrefix("what is the weather", " on", true);
    EXPECT_EQ(view->text(), "what is the weather");
    world.run(70ms);
    EXPECT_EQ(view->text(), "what is the weather on");  // the version between them never shows
    world.run(1s);
    EXPECT_FALSE(view->isAnimating());
    EXPECT_THAT(covers(), IsEmpty());
}

TEST_F(StreamingText, FadesWhatWasWrongFirst) {
    // Without animation the wrong word is there at once. The correction then differs from its
    // second letter on, and just that part gets a cover.
    view->setStablePrefix("what is the ", "whether", false);
    view->setStablePrefix("what is the ", "weather", true);
    ASSERT_EQ(covers().size(), 1U);
    EXPECT_EQ(covers()[0].x, 6);  // behind the w
    EXPECT_EQ(covers()[0].y, 14);
    EXPECT_EQ(view->subviews()[0]->alpha(), 1);
    world.run(90ms);
    EXPECT_EQ(covers()[0].width, 6 * 6);  // still the old text's
    world.run(1s);
    EXPECT_FALSE(view->isAnimating());

    view->setStablePrefix("what is the ", "weathé", true);  // one letter more than what it replaces
    // Clears the view while a correction is under way. The view has to stay empty, so no late step
    // of the animation may bring the old words back.
    view->setStablePrefix("", "", false);
    world.run(1s);
    EXPECT_EQ(view->text(), "");
}

// All of it

struct SearchConfig : PNTSpeechSessionConfig {};

// Plays two parts for the controller: its delegate and the maker of its volume streams. Both write
// to told, so a test can check the order of the stream's end and the result. Partial results have
// a list of their own, which keeps told short enough to compare as a whole.
struct SearchHost : NSObject, PNTSpeechToTextStreamingControllerDelegate, PNTSpeechVolumeStreamFactory {
    struct Ring : PNTSpeechVolumeStream {
        explicit Ring(SearchHost& host) : host(host) {}
        void emitStreamCompletion() override { host.told.emplace_back("ring rests"); }
        void emitStreamErrorEncountered() override { host.told.emplace_back("ring breaks"); }
        // A plain reference: the host has to outlive its streams.
        SearchHost& host;
    };
    std::shared_ptr<PNTSpeechVolumeStream> createSpeechVolumeStream(std::weak_ptr<PNTAudioLevelSource>) override {
        return std::make_shared<Ring>(*this);
    }
    void speechToTextStreamingControllerDidReceivePartialResult(Controller&, const std::string& stable, const std::string& rest) override {
        // The bar marks where the stable part ends. In "what| is" the first word is settled and
        // the second may still change.
        partial.push_back(stable + "|" + rest);
    }
    void speechToTextStreamingControllerDidReceiveResult(Controller&, const std::string& result) override { told.push_back(result); }
    void speechToTextStreamingControllerDidEncounterError(Controller&, const PNTError& error) override {
        told.push_back(format("error %d", error.type()));
    }
    std::vector<std::string> told, partial;
};

struct VoiceSearch : VoiceScreen {
    // Stands before speech, which is built from it.
    services::Services services;
    services::SpeechNearby speech{services};
    const std::shared_ptr<SearchHost> host = make<SearchHost>();
    // The controller is given this path as a file URL. The first test opens the file after the
    // search to see that audio was kept.
    const std::string copy = NSFileManager::defaultManager().documentsFolder() + "/last search.wav";

    std::shared_ptr<PNTSpeechToTextStreamingController> start() {
        const auto controller = make<PNTSpeechToTextStreamingController>(make<SearchConfig>(), NSURL::fileURL(copy), host);
        // Delegate, frame and screen come before the start, because startVoiceSearch can already
        // change the text and meet an error before it returns.
        controller->delegate = weak(host.get());
        controller->streamingTextView->setFrame({0, 0, 300, 300});
        show(controller->streamingTextView);
        controller->startVoiceSearch();
        return controller;
    }
};

TEST_F(VoiceSearch, ShowsTheWordsOneByOne) {
    Microphone::current().setSound(spokenWords(1.1, 0.4));
    speech->words = "what is the weather";
    const auto controller = start();
    const auto& view = controller->streamingTextView;
    EXPECT_EQ(view->text(), "Speak now");
    world.run(5s);
    ASSERT_GE(host->partial.size(), 3U);
    // From one partial result to the next the open word becomes settled and another opens: " is"
    // moves from behind the bar to before it.
    EXPECT_EQ(host->partial[0], "what| is");
    EXPECT_EQ(host->partial[1], "what is| the");
    EXPECT_EQ(host->partial[2], "what is the| weather");
    // The order counts: the volume stream comes to its end before the result is told.
    EXPECT_THAT(host->told, ElementsAre("ring rests", "what is the weather"));
    EXPECT_EQ(view->text(), "what is the weather");
    EXPECT_FALSE(controller->isPerformingVoiceSearch());
    EXPECT_GT((*AudioFile::open(copy))->packetCount(), 16'000);
}

TEST_F(VoiceSearch, StoppingTurnsOffAMicrophoneThatIsOnAfterTheResult) {
    Microphone::current().setSound(spokenWords(10));
    std::shared_ptr<PNTSpeechRecognizerClient> client;
    // The test needs the client that the controller works with. The notification carries it as its
    // object, so the first response caught here gives access to it.
    const auto token = NSNotificationCenter::defaultCenter().addObserver(
        kPNTSpeechRecognizerW6ResponseNotification, nullptr, nullptr,
        [&](const NSNotification& heard) { client = std::dynamic_pointer_cast<PNTSpeechRecognizerClient>(heard.object); });
    const auto controller = start();
    world.run(1s);
    ASSERT_TRUE(client);
    // A completed recognition is handed straight to the client, past the service. That ends the
    // search while the microphone is still on: isPerformingVoiceSearch is false, yet one listener
    // is left.
    const auto response = make<messages::W6Response>();
    response->getExtension(messages::RecognizerEvent::recognizerEvent())
        ->recognitionEvent()
        ->setEventType(MBZRecognitionEvent_EventType::RecognitionCompleted);
    client->sessionDidReceiveResponse(*make<PNTAudioSession>(make<SearchConfig>(), std::weak_ptr<PNTSessionDelegate>()), response);
    EXPECT_FALSE(controller->isPerformingVoiceSearch());
    EXPECT_EQ(Microphone::current().listeners, 1);
    // Has to work after the search is over. If stopVoiceSearch returned early whenever no search
    // is being performed, the microphone would stay on.
    controller->stopVoiceSearch();
    EXPECT_EQ(Microphone::current().listeners, 0);
}

TEST_F(VoiceSearch, PromptsNobodyWhoHasPaused) {
    const auto controller = start();
    controller->pauseVoiceSearch();
    // Longer than the 2.1 s after which the next test sees "Listening…". That the first text still
    // stands shows that the pause held back the prompt.
    world.run(3s);
    EXPECT_EQ(controller->streamingTextView->text(), "Speak now");
}

TEST_F(VoiceSearch, PromptsWhoSaysNothing) {
    const auto controller = start();
    const auto& view = controller->streamingTextView;
    // The prompt changes in two steps: "Speak now" is gone by 1.9 s, and "Listening…" is there by
    // 2.1 s.
    world.run(1900ms);
    EXPECT_EQ(view->text(), "");
    world.run(200ms);
    EXPECT_EQ(view->text(), "Listening…");
    // A stop is no failure. The text clears and the volume stream comes to rest, but neither a
    // result nor an error is told, even two seconds later.
    controller->stopVoiceSearch();
    world.run(2s);
    EXPECT_EQ(view->text(), "");
    EXPECT_THAT(host->told, ElementsAre("ring rests"));
    EXPECT_EQ(Microphone::current().listeners, 0);

    // The same controller starts again, now without a server, so it must be usable after a stop.
    // The list still begins with the entry of the first run.
    speech.server = nullptr;
    controller->startVoiceSearch();
    world.run(30s);
    EXPECT_EQ(view->text(), "No connection. Check your network and try again.");
    EXPECT_THAT(host->told, ElementsAre("ring rests", "ring breaks", "error 1"));

    // A microphone that fails to initialize is reported within the start itself, so the message is
    // checked without moving time on.
    Microphone::current().fail(Microphone::Initialize, -1);
    EXPECT_EQ(start()->streamingTextView->text(), "Didn’t catch that. Try speaking again.");
}

// Around it

TEST(VoiceSearchSetup, GetsThePhoneReadyToListen) {
    // Each row gives the answer to the permission prompt, whether the audio session refuses, and
    // the one callback expected. The last two rows repeat an answer that was already given in an
    // earlier run.
    const struct {
        bool isAllowed, refusesSession;
        const char* outcome;
        bool wasAskedInAnEarlierRun = false;
    } cases[] = {{true, false, "ready"},
                 {true, true, "no sound"},
                 {false, false, "not allowed"},
                 {true, false, "ready", true},
                 {false, false, "not allowed", true}};
    for (const auto& one : cases) {
        // New for each case, so that no answer or active session is carried over from the one
        // before.
        SimulatedWorld phone;
        Permissions::current().answerToPrompt = one.isAllowed ? Permissions::Authorized : Permissions::Denied;
        if (one.wasAskedInAnEarlierRun) {
            // An earlier run leaves both the system's status and two marks in the user defaults.
            // The case sets all three, as the setup would find them on such a phone.
            Permissions::current().setStatus(Permissions::Microphone, Permissions::current().answerToPrompt);
            for (const char* mark : {"kVRNMicPermissionControllerPermissionRequested", "kVRNMicPermissionControllerHasRunKey"})
                NSUserDefaults::standardUserDefaults().setObject(true, mark);
        }
        if (one.refusesSession) AVAudioSession::sharedInstance().refusal = NSError("Sound", 1);
        for (int time = 0; time < 2; ++time) {  // asked, and known
            // New in each round, so that the comparison also catches a callback that comes twice
            // or together with another.
            std::vector<std::string> told;
            const auto tells = [&](const char* what) { return [&told, what] { told.emplace_back(what); }; };
            PNTVoiceSearchSetup::prepareForVoiceSearchWithAudioSessionConfig({.defaultToSpeaker = true}, tells("ready"),
                                                                             tells("not allowed"), tells("no sound"));
            // Carries out what is still pending. The callbacks refer to told, which ends with this
            // round.
            phone.run(1s);
            EXPECT_THAT(told, ElementsAre(one.outcome));
        }
        // Without permission, or when the session refuses, the phone must be left as it was:
        // session inactive, no options set.
        const bool isReady = one.isAllowed && !one.refusesSession;
        EXPECT_EQ(AVAudioSession::sharedInstance().isActive, isReady);
        EXPECT_EQ(AVAudioSession::sharedInstance().categoryOptions, isReady ? 8U : 0U);
    }
}

TEST_F(VoiceScreen, PlaysOneSoundAtATime) {
    struct Witness : NSObject, PNTVoiceSearchSoundControllerDelegate {
        void voiceSearchSoundControllerDidFinishPlayback(PNTVoiceSearchSoundController&, uint64_t type) override { played.push_back(type); }
        std::vector<uint64_t> played;
    };
    const auto witness = make<Witness>();
    const auto sounds = make<PNTVoiceSearchSoundController>(pnt_voiceSearchBundle);
    sounds->delegate = weak(witness.get());
    sounds->playSoundWithSoundType(PNTVoiceSearchSoundSpeakNow);
    world.run(50ms);
    // Comes 50 ms into the first sound and cuts it off. The delegate hears of the end of the
    // second alone.
    sounds->playSoundWithSoundType(PNTVoiceSearchSoundGotIt);
    world.run(1s);
    // Nothing may be told for this type: the list still holds just the sound before.
    sounds->playSoundWithSoundType(5);
    world.run(1s);
    EXPECT_THAT(witness->played, ElementsAre(PNTVoiceSearchSoundGotIt));
}

TEST_F(VoiceScreen, TextsAreInTheSpokenLanguage) {
    auto& bundle = NSBundle::mainBundle();
    auto& files = NSFileManager::defaultManager();
    // Points the main bundle to a folder that can be written to, so that the provider finds the
    // tables made below.
    bundle.resourcePath = files.documentsFolder();
    const auto write = [&](const std::string& language, const std::string& text) {
        const std::string folder = bundle.resourcePath + "/" + pnt_voiceSearchBundle + "/" + language + ".lproj";
        (void)files.makeFolder(folder);
        (void)files.write(Data("\"VOICE_SEARCH_LISTENING\" = \"" + text + "\";"), folder + "/Localizable.strings");
    };
    write("en", "Listening");
    write("de", "Ich höre");
    // A table that has the key but an empty text. It must be passed over like a missing one.
    write("da", "");
    const auto texts = make<PNTLocalizedStringProvider>();
    // "de-at" has no table and takes that of "de". The empty locale and "xx" have none for their
    // language, so they end at the phone's.
    for (const auto& [locale, text] : {std::pair("", "Listening"), {"de-at", "Ich höre"}, {"da", "Listening"}, {"xx", "Listening"}}) {
        texts->setVoiceLocale(locale);
        EXPECT_EQ(texts->listeningText(), text) << locale;
    }
}

TEST_F(VoiceScreen, ButtonsDarkenAndStandInTheCorners) {
    const auto red = show(PNTMicButtonFactory::createRedMicButton());
    EXPECT_EQ(red->bounds().width, 74);
    const auto color = red->backgroundColor();
    user.press(User::middleOf(*red), 50ms);
    EXPECT_EQ(red->backgroundColor(), color);
    // A whole press, as above, ends with the resting colour. A touch down sent without its release
    // leaves the button dark, so that the change can be seen.
    red->sendActionsForControlEvents(UIControlEventTouchDown);
    EXPECT_NE(red->backgroundColor(), color);
    EXPECT_EQ(red->shadowLayer().shadowMetricsWithElevation(8), red->shadowLayer().shadowMetricsWithElevation(2));

    const auto container = show(make<PNTVoiceSearchContainerView>(CGRect(0, 0, 375, 667)));
    const auto text = make<PNTStreamingTextView>();
    container->setStreamingTextView(text);
    container->layoutIfNeeded();
    // 375 less two margins of 32 is 311. The height is 0 because this test sets no
    // streamingTextViewMaxHeight.
    EXPECT_EQ(text->frame(), CGRect(32, 30, 311, 0));
    // Half of the 74 point corner is 37, so the centres lie that far from the side and from the
    // bottom, whatever size the buttons have.
    EXPECT_EQ(container->languageButton->center(), (CGPoint{37, 667 - 37}));
    EXPECT_EQ(container->closeButton->center(), (CGPoint{375 - 37, 667 - 37}));
    // The point is taken in the button's coordinates and asked for in the same view, so it must
    // come back unchanged.
    const auto location = PNTVoiceIconLocation::locationFromView(*container->closeButton, {3, 4}, 1);
    EXPECT_EQ(location.iconCenterInView(*container->closeButton), (CGPoint{3, 4}));
}

TEST_F(VoiceScreen, ATapChoosesTheLanguage) {
    const auto language = [](const char* identifier, const char* name) { return make<PNTLanguage>(identifier, name, name); };
    auto& preferences = PNTVoiceSearchPreferences::sharedPreferences();
    // Two languages make three rows: the default one, then Dansk and Deutsch.
    const auto selector = make<PNTVoiceSearchLanguageSelectorViewController>(
        PNTVoiceSearchLanguageSelectorViewController::Languages{language("da-dk", "Dansk"), language("de-de", "Deutsch")});
    // As the root controller the screen loads and appears, and the taps below find its rows.
    window->setRootViewController(selector);
    world.run(1s);
    ASSERT_TRUE(user.tap("Deutsch"));
    world.run(1s);
    EXPECT_EQ(preferences.voiceSearchLocale(), "de-de");
    // Gathers the titles of the checked rows from the model, so a mark left on the old row would
    // show up as a second title.
    const auto checked = [&] {
        std::vector<std::string> titles;
        for (size_t row = 0; row < 3; ++row) {
            const auto object = selector->model()->itemAtIndexPath(NSIndexPath::forRow(row, 0));
            const auto item = std::dynamic_pointer_cast<FUECheckboxContentViewObject>(object);
            if (item->checked()) titles.push_back(item->title);
        }
        return titles;
    };
    EXPECT_THAT(checked(), ElementsAre("Deutsch"));
    ASSERT_TRUE(user.tap("Default"));
    world.run(1s);
    EXPECT_TRUE(preferences.isVoiceSearchLocaleSelectionAutomatic());
    // The rest of the title is the locale's name, which depends on the phone, so just the start is
    // compared.
    EXPECT_THAT(checked(), ElementsAre(testing::StartsWith("Default — ")));
}

}  // namespace
}  // namespace dulm
