/*
 * Shows how one screen leads to another: by a push, by a modal sheet, and by alerts of the newer
 * and the older kind. Pushed and presented screens are again pages of this kind, so each way can
 * be nested. Answers come back through handlers or, for the older alert view, through the delegate
 * method, and end up in the title. The page expects to be inside a navigation controller, which
 * the push and the bar button use unchecked.
 */
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/presentation/alert_controller.h"
#include "platform/ui/presentation/alert_view.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"

namespace dulm::gallery {

namespace {

/// The ways in which one screen leads to another. The last answer becomes the title.
class ScreensPage : public Sheet, public UIAlertViewDelegate {
    void viewDidLoad() override {
        heading("Screens");
        addButton("Push", [this] { push(); });
        addButton("Present", [this] { present(); });
        addButton("Hide the bar", [this] { toggleBar(); });
        heading("Questions");
        addButton("Alert", [this] { ask(UIAlertControllerStyleAlert); });
        addButton("Action sheet", [this] { ask(UIAlertControllerStyleActionSheet); });
        // This older kind has no handler for each button; the answer arrives in
        // alertViewClickedButtonAtIndex.
        addButton("Alert view", [this] {
            make<UIAlertView>("A new version", "It is ready to be installed.", weak(this), "Not now", std::vector<std::string>{"Upgrade"})
                ->show();
        });
    }
    // The bar belongs to the navigation controller and not to this page, so one hidden here would
    // stay hidden for the next screen. This also runs when the page leaves for good, and the
    // controller may be missing by then.
    void viewWillDisappear(bool animated) override {
        if (const auto navigation = navigationController()) navigation->setNavigationBarHidden(false, animated);
    }

    void push() {
        const Page next = screensPage();
        // Counts the screens before the push: with two on the stack, the new one is "Screen 3".
        next->setTitle(format("Screen %d", navigationController()->viewControllers().size() + 1));
        navigationController()->pushViewController(next, true);
    }

    void toggleBar() { navigationController()->setNavigationBarHidden(!navigationController()->isNavigationBarHidden(), true); }

    void present() {
        const Page page = screensPage();
        page->setTitle("Presented");
        // Made for the presenting page, which closes the sheet; the presented page knows nothing
        // of it.
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        page->navigationItem()->setRightBarButtonItem(make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done));
        const auto navigation = make<UINavigationController>(page);
        navigation->setModalPresentationStyle(UIModalPresentationFormSheet);
        navigation->navigationBar()->barStyle = UIBarStyleBlack;
        navigation->navigationBar()->translucent = false;
        navigation->navigationBar()->setTintColor(UIColor::whiteColor());
        presentViewController(navigation, true);
    }

    void ask(UIAlertControllerStyle style) {
        const auto alert = make<UIAlertController>("Forget the watch?", "It has to be paired again before it shows anything.", style);
        // The handlers refer to the page weakly, so an open question does not keep it alive.
        alert->addAction({"Forget", UIAlertActionStyleDestructive, weakly(this, [this] { setTitle("Forgotten"); })});
        alert->addAction({"Keep", UIAlertActionStyleCancel, weakly(this, [this] { setTitle("Kept"); })});
        // On a tablet, UIKit shows an action sheet as a popover, which must have an anchor before
        // it is presented.
        alert->popoverPresentationController()->sourceView = view();
        presentViewController(alert, true);
    }

    // The cancel button counts as well, so the title becomes either "Not now" or "Upgrade".
    void alertViewClickedButtonAtIndex(UIAlertView& alert, size_t index) override { setTitle(alert.buttonTitles()[index]); }
};

}  // namespace

Page screensPage() { return make<ScreensPage>(); }

Scenes screensScenes() { return {tapping({"Present"}, 150ms), tapping({"Alert"}), tapping({"Action sheet"})}; }

}  // namespace dulm::gallery
