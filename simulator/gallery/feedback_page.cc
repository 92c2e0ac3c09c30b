/*
 * Opens the feedback form in three ways and the prompt for a rating. Each form starts from a fresh
 * sample report, which carries a picture of the screen, a log and extra data, so that the preview
 * has something to show. Two of the forms are presented in a navigation controller of their own;
 * the older one is pushed onto the gallery's. The scenes go through the forms by the words on
 * their buttons.
 */
#include "feedback/screens/older/form_controller.h"
#include "feedback/screens/rate_app_view.h"
#include "feedback/screens/service.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/header/header_view_controller.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm::gallery {
namespace {

/// The feedback forms, in the three ways to open one, and the prompt for a rating.
class FeedbackPage : public Sheet {
    void viewDidLoad() override {
        heading("Forms");
        addButton("Form", [this] { presentForm(); });
        addButton("With a header", [this] { presentFormOfService(); });
        addButton("Older", [this] { navigationController()->pushViewController(make<FKFeedbackViewController>(sampleReport()), true); });
        heading("Rating");
        addButton("Prompt", [] { fk_presentFeedbackPromptWithAppStoreID("1", {}); });
    }

    static std::shared_ptr<FKFeedbackReport> sampleReport() {
        auto report = make<FKFeedbackReport>();
        // Taken while the report is made, which is before any form is presented or pushed, so the
        // picture shows the page and not the form.
        report->screenshot = UIScreen::mainScreen().picture();
        report->userEmail = "ada.sample@zirpo.test";
        report->logContents = "12:00:01 Connecting to the watch\n12:00:02 Connected\n12:07:45 The watch is gone";
        report->setProductSpecificValue("Dusk", "watch face");
        report->setProductSpecificBinaryData(Data("What the watch has to say."), "bugreport.zip");
        return report;
    }

    void presentForm() {
        const auto form = make<FBKFeedbackViewController>(sampleReport());
        presentViewController(make<FUENavigationController>(form, FUENavigationStyle::defaultStyle()), true);
    }

    void presentFormOfService() {
        const auto service = make<FKBosquoneFeedbackService>(nullptr, *sampleReport());
        // The cast isn't checked when it runs: it holds only as long as the service makes an
        // FBKFeedbackViewController. The settings below need that type, and are made before the
        // form is wrapped and shown.
        const auto form = std::static_pointer_cast<FBKFeedbackViewController>(service->createViewController());
        form->requireFeedbackText = true;
        form->setProductSpecificOptions({{1, "It happens every time"}});
        form->customActions = {make<FBKCustomActionContentViewObject>("Help", "", BWLIcon::imageWithType(BWLIconHelp))};
        const auto navigation = make<UINavigationController>(FUEHeaderViewControllerForContent(form));
        // The form already sits in a header view controller, and the bar would be a second header
        // above it.
        navigation->setNavigationBarHidden(true);
        presentViewController(navigation, true);
    }
};

}  // namespace

Page feedbackPage() { return make<FeedbackPage>(); }

Scenes feedbackScenes() {
    // Plays another scene's taps and goes on from there. The second tap is meant to put the cursor
    // into the text, as type() isn't told which field to use.
    const auto write = [](UIViewController& page) {
        tapping({"Form", "Write your feedback"}).play(page);
        User().type("My watch loses the phone whenever I go out into the garden.");
    };
    const auto scroll = [](UIViewController& page) {
        tapping({"Form", "Preview"}).play(page);
        // tapping() waits between its taps but not after the last, so the preview gets its second
        // to open before the finger comes down.
        Process::current().run(1s);
        // A flick: 480 points upwards in 60 ms. The list goes on rolling after it, which is why
        // this scene waits 3 s for its picture.
        User().drag({180, 580}, {180, 100}, 60ms);
    };
    return {tapping({"Form"}),
            {"writing", write},
            tapping({"Form", "Preview"}),
            {"end of the preview", scroll, 3s},
            tapping({"Form", "Preview", "System log"}),
            tapping({"With a header"}),
            tapping({"Older"}),
            tapping({"Older", "Preview"}),
            tapping({"Prompt"})};
}

}  // namespace dulm::gallery
