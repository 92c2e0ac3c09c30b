/*
 * Shows the microphone buttons and opens the screens of voice search: listening, the choice of
 * language and the help on permissions. Nothing is recorded. ListeningScreen plays three fixed
 * phrases on a timer into its text view, where each replaces the last as recognised speech would.
 * The scenes rely on that timing to stop in the midst of the phrases or after them.
 */
#include "platform/ui/navigation/navigation_controller.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "voice/screens/container_view.h"
#include "voice/screens/language_selector.h"
#include "voice/screens/mic_buttons.h"
#include "voice/screens/resources.h"
#include "voice/screens/voice_search_setup.h"

namespace dulm::gallery {
namespace {

/// Shows what somebody says, as the speech service would hand it on.
class ListeningScreen : public UIViewController {
    void loadView() override {
        const auto container = make<PNTVoiceSearchContainerView>(UIScreen::mainScreen().bounds());
        // Font size and line height go together, 32 with 44 on a tablet and 24 with 32 elsewhere,
        // so change them as a pair.
        text_->font = PNTVoiceSearchLayout::lightSearchFontOfSize(DeviceIsTablet() ? 32 : 24);
        text_->unstableColor = UIColor::colorWithWhite(0.7);
        text_->setLineHeight(DeviceIsTablet() ? 44 : 32);
        container->setStreamingTextView(text_);
        container->streamingTextViewMaxHeight = 300;
        container->closeButton->addTarget({this, &ListeningScreen::close}, UIControlEventTouchUpInside);
        setView(container);
    }
    void viewDidAppear(bool animated) override {
        UIViewController::viewDidAppear(animated);
        // The first part is settled and the second may still change, which is why it has a paler
        // colour. Thus " like on sun" becomes "like on Sunday" once it is settled.
        const std::pair<const char*, const char*> heard[] = {{"", "what will the whether"},
                                                             {"what will the weather be", " like on sun"},
                                                             {"what will the weather be like on Sunday", " in the mountains"}};
        Duration at = 0s;
        for (const auto& words : heard) {
            // The phrases are due 0, 1 and 2 seconds after the screen has appeared. The job copies
            // its pair of words, since the array is gone when this method returns.
            RunLoop::current().after(at, weakly(this, [=, this] { text_->setStablePrefix(words.first, words.second, true); }));
            at += 1s;
        }
    }
    void close() { dismissViewControllerAnimated(true); }
    // A member, because loadView puts it on the screen and the timed jobs write to it later.
    const std::shared_ptr<PNTStreamingTextView> text_ = make<PNTStreamingTextView>();
};

class VoicePage : public Sheet {
    void viewDidLoad() override {
        heading("Microphone buttons");
        add(PNTMicButtonFactory::createRedMicButton());
        add(PNTMicButtonFactory::createSorvelMicButton());
        heading("Screens");
        addButton("Listen", [this] { presentViewController(make<ListeningScreen>(), true); });
        addButton("Language", [this] {
            const auto selector = PNTVoiceSearchLanguageSelectorViewController::newLanguageSelectorWithDefaultList();
            navigationController()->pushViewController(selector, true);
        });
        addButton("No permission", [] { PNTVoiceSearchSetup::showMicrophonePermissionsHelp(); });
    }
};

}  // namespace

Page voicePage() { return make<VoicePage>(); }

Scenes voiceScenes() {
    // Both scenes make the same tap and differ in how long they run. 1600ms ends before the third
    // phrase, due 2 seconds after the screen appears, while 5s leaves time for all three. The
    // first is renamed to tell them apart.
    Scene wiping = tapping({"Listen"}, 1600ms), listening = tapping({"Listen"}, 5s);
    wiping.name = "Wiping";
    return {std::move(wiping), std::move(listening), tapping({"Language"}), tapping({"Language", "Dansk"}), tapping({"No permission"})};
}

}  // namespace dulm::gallery
