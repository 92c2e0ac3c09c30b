/*
 * Opens a stack of screens in which a push can look different each time. A row of stateLooks gives
 * a title, the transitions of view and header, and whether the screen floats or has a footer. A
 * StateSheet keeps one such row and answers its overrides from it. It also offers a button per row
 * that pushes another sheet, so looks can follow each other in any order. The scenes tap by the
 * titles in the table.
 */
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm::gallery {

namespace {

// What a row leaves out is value-initialised: "Push" names neither transition, and "Stretch" names
// one for the view but none for the header.
struct StateLook {
    const char* title;
    FUEUIViewController::TransitionType view, header;
    bool floats = false, hasFooter = false;
};

constexpr StateLook stateLooks[] = {
    {"Push"},
    {"Slide", FUEUINavigationTransitionTypeSlideFromBottom, FUEUINavigationTransitionTypeSlideFromBottom},
    {"Stretch", FUEUINavigationTransitionTypeStretch},
    {"Fade", FUEUINavigationTransitionTypeCrossFade},
    {.title = "Floating", .floats = true},
    {.title = "Footer", .hasFooter = true},
};

/// A screen from which one of each look can be pushed.
class StateSheet : public Sheet, public FUEUIViewController {
public:
    explicit StateSheet(const StateLook& look) : look_(look) { setTitle(look.title); }

private:
    void viewDidLoad() override {
        const UIAction done(this, [this] { dismissViewControllerAnimated(true); });
        navigationItem()->rightBarButtonItems = {make<UIBarButtonItem>("Done", UIBarButtonItemStyleDone, done)};
        for (const auto& look : stateLooks)
            addButton(look.title, [this, &look] { navigation()->pushViewController(make<StateSheet>(look), true); });
        // Reads the present state at each tap, so one button hides the header and brings it back.
        addButton("Header", [this] { navigation()->setHeaderViewHidden(!navigation()->headerViewHidden(), true); });
        addFiller();
    }
    std::shared_ptr<FUEUINavigationController> navigation() const { return fue_navigationController(*this); }

    TransitionType transitionTypeForView() const override { return look_.view; }
    TransitionType transitionTypeForHeader() const override { return look_.header; }
    bool headerViewShowsHorizontalMargins() const override { return look_.floats; }
    bool loadsFooterView() const override { return look_.hasFooter; }
    // Null until loadFooterViewWithBounds has run.
    View footerView() const override { return footer_; }
    void loadFooterViewWithBounds(const CGRect& bounds) override {
        footer_ = make<UIView>(CGRect(0, 0, bounds.width, 48));
        footer_->setBackgroundColor(BWLColorGroup::quembaBlueColors()->regularColor());
    }

    // A copy, because the first sheet is made from a temporary StateLook that is gone once the
    // constructor has returned.
    const StateLook look_;
    View footer_;
};

class StatesPage : public Sheet {
    void viewDidLoad() override {
        heading("A stack that goes from state to state");
        addButton("Open", [this] {
            const auto navigation = make<FUEUINavigationController>(make<StateSheet>(StateLook{"First"}));
            navigation->setModalPresentationStyle(UIModalPresentationFormSheet);
            presentViewController(navigation, true);
        });
    }
};

}  // namespace

Page statesPage() { return make<StatesPage>(); }

Scenes statesScenes() {
    // The scenes with 200ms stop early, to catch the change of screens while it is under way.
    return {tapping({"Open"}),
            tapping({"Open", "Push"}, 200ms),
            tapping({"Open", "Slide"}, 200ms),
            tapping({"Open", "Stretch"}, 200ms),
            tapping({"Open", "Floating"}),
            tapping({"Open", "Footer"})};
}

}  // namespace dulm::gallery
