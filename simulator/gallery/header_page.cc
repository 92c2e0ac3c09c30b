/*
 * Offers two buttons that present a screen under a tall coloured header, once with a header that
 * stays and once with one that scrolls away. Colour, height and shift behaviour are put on the
 * content's header configuration before the content is wrapped and pushed, and the content's
 * viewDidLoad adds its floating button and scroll view to the same configuration. The scenes find
 * buttons by their titles, so a button renamed here has to be renamed there, too.
 */
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/header/header_view_controller.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm::gallery {

namespace {

/// Content that asks for a flexible header with a floating button, which leads to the next of its kind.
class CollapsingSheet : public Sheet {
    void viewDidLoad() override {
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        navigationItem()->rightBarButtonItems = {BWLIcon::templateBarButtonItemWithType(BWLIconMoreVert, {}),
                                                 make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done)};
        fue_setMaximumTitleScaleFactor(*navigationItem(), 1.5);

        const auto button = BWLButton::floatingButton(BWLColorGroup::quembaRedColors());
        button->setImage(BWLIcon::imageWithType(BWLIconAdd, UIColor::whiteColor()), UIControlStateNormal);
        button->setAccessibilityLabel("Add");
        button->addTarget({this, &CollapsingSheet::pushNext}, UIControlEventTouchUpInside);
        fue_headerConfig(*this).floatingActionButton = button;

        // The cast holds because Sheet::loadView makes its scrolling paper the view. The header
        // controller is both told of the scrolling, as delegate, and told which view to track.
        const auto scrollView = std::static_pointer_cast<UIScrollView>(view());
        scrollView->setDelegate(fue_headerViewController(*this));
        fue_headerConfig(*this).trackingScrollView = scrollView;
        // Gives the page enough height to scroll, without which the header would have nothing to
        // react to.
        addFiller();
    }
    void pushNext() {
        const auto next = make<CollapsingSheet>();
        next->setTitle("Next");
        // Hands on the colour, height and behaviour chosen in present(), as pushNext sets none of
        // them itself.
        FUECopyHeaderConfiguration(*this, *next);
        navigationController()->pushViewController(FUEHeaderViewControllerForContent(next), true);
    }
};

class HeaderPage : public Sheet {
    void viewDidLoad() override {
        heading("A header that collapses, and then");
        addButton("Stays", [this] { present("Stays", NRVFlexibleHeaderShiftNone); });
        addButton("Leaves", [this] { present("Leaves", NRVFlexibleHeaderShiftOffscreenHidingStatusBar); });
    }
    void present(const std::string& title, NRVFlexibleHeaderShiftBehavior behavior) {
        const auto content = make<CollapsingSheet>();
        content->setTitle(title);
        fue_headerConfig(*content).backgroundColor = BWLColorGroup::colorGroupWithID(BWLColorGroup::Indigo)->regularColor();
        fue_headerConfig(*content).maximumHeight = 180;
        fue_headerConfig(*content).behavior = behavior;
        const auto navigation = make<FUENavigationController>();
        navigation->shouldSpecialCaseFUEHeaderViewController = true;
        navigation->pushViewController(FUEHeaderViewControllerForContent(content), false);
        presentViewController(navigation, true);
    }
};

}  // namespace

Page headerPage() { return make<HeaderPage>(); }

Scenes headerScenes() {
    // "Add" is the accessibility label of the floating button. The 150 ms catch the push halfway,
    // and 0 ms takes the picture as soon as the drag is over.
    return {tapping({"Stays"}), tapping({"Stays", "Add"}, 150ms), scrolling("Stays", 200), scrolling("Leaves", 122, 0ms)};
}

}  // namespace dulm::gallery
