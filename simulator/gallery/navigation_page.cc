/*
 * Presents the kit's navigation controller with a header made from a style, once the default one
 * and once a tall blue one. The style goes in with the root screen when the controller is made,
 * and the screens themselves only supply a title and bar buttons. From inside, a screen can push
 * another of its kind or hide the header, which affects the whole stack.
 */
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm::gallery {

namespace {

/// A screen under a header of the kit's navigation controller, from which the next one can be pushed.
class NavigatedSheet : public Sheet {
public:
    // Set at construction, so the title is there before the view is loaded.
    explicit NavigatedSheet(const std::string& title) { navigationItem()->title = title; }

private:
    void viewDidLoad() override {
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        navigationItem()->rightBarButtonItems = {make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done),
                                                 BWLIcon::templateBarButtonItemWithType(BWLIconSearch, {})};
        addButton("Next", [this] { navigationController()->pushViewController(make<NavigatedSheet>("Next"), true); });
        // Asks for the current state at each tap, so one button both hides the header and brings
        // it back.
        addButton("Header",
                  [this] { navigationController()->setNavigationBarHidden(!navigationController()->isNavigationBarHidden(), true); });
        addFiller();
    }
};

// Changes the style in place, so "Plain" stays plain only as long as defaultStyle() gives out a
// new object on each call.
FUENavigationStyleRef tallStyle() {
    const auto style = FUENavigationStyle::defaultStyle();
    style->headerBackgroundColor = BWLColorGroup::quembaBlueColors()->regularColor();
    style->statusBarBackgroundColor = BWLColorGroup::quembaBlueColors()->darkerColor();
    style->headerBevelColor = std::nullopt;
    style->headerMaximumHeight = 180;
    style->headerTitleBehavior = FUENavigationStyle::TitleAtBottom;
    style->headerScrollBehavior = FUENavigationStyle::ScrollShrinkAndHide;
    return style;
}

class NavigationPage : public Sheet {
    void viewDidLoad() override {
        heading("A stack with the kit's headers");
        addButton("Plain", [this] { present("Plain", FUENavigationStyle::defaultStyle()); });
        addButton("Tall", [this] { present("Tall", tallStyle()); });
    }
    void present(const std::string& title, const FUENavigationStyleRef& style) {
        const auto navigation = make<FUENavigationController>(make<NavigatedSheet>(title), style);
        navigation->setModalPresentationStyle(UIModalPresentationFormSheet);
        presentViewController(navigation, true);
    }
};

}  // namespace

Page navigationPage() { return make<NavigationPage>(); }

Scenes navigationScenes() {
    // The 150 ms catch the push halfway. The drags cover 60 points, a third of the tall header's
    // maximum of 180.
    return {tapping({"Plain"}), tapping({"Plain", "Next"}, 150ms), tapping({"Tall", "Next"}), scrolling("Tall", 60),
            scrolling("Plain", 60)};
}

}  // namespace dulm::gallery
