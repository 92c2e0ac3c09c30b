/*
 * Supplies the bars inside a flexible header and the way back from a screen. `addToParent` makes
 * the header's controller and, for a navigation parent, the bars that fill it; once the parent's
 * view has loaded, the header's view is put into it. Each time the header's controller appears, it
 * has the back button worked out anew from the screen's place in the navigation stack, and a tap
 * on the default arrow ends in a pop or a dismissal.
 */
#include "ui/kit/header/header_navigation_view.h"

#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/header/header_view_controller.h"

namespace dulm {

// The way back

UINavigationItem::Item FUEDefaultBackBarButtonItem(const UIAction& action) {
    auto item = BWLIcon::templateBarButtonItemWithType(BWLIconArrowBack, action);
    item->setAccessibilityLabel(FUEResources::sharedInstance().accessibilityNavigateBackString());
    return item;
}

UINavigationItem::Item FUEBackBarButtonItemForViewController(const UIViewController& screen, const UIAction& action) {
    const auto navigation = screen.navigationController();
    if (!navigation) return nullptr;
    // The screen may sit inside other containers, while the stack holds direct children of the
    // navigation controller. So this climbs to the ancestor that is in the stack.
    const UIViewController* stacked = &screen;
    while (stacked->parentViewController() != navigation) stacked = stacked->parentViewController().get();
    const auto& stack = navigation->viewControllers();
    const auto place = std::find_if(stack.begin(), stack.end(), [&](auto& one) { return one.get() == stacked; });
    // Checked before `std::prev`, which needs an element in front. In a stack of A, B, C, a screen
    // inside B finds place 1 and gets A below it; one inside A is at the root and gets null.
    if (place == stack.begin() || place == stack.end()) return nullptr;

    auto below = *std::prev(place);
    // A wrapped screen keeps its back item on its own navigation item, not on the wrapper's.
    if (const auto container = std::dynamic_pointer_cast<FUEHeaderViewController>(below)) below = container->contentViewController();
    const auto own = below ? below->navigationItem()->backBarButtonItem.get() : nullptr;
    // An item of the screen below is returned as it is; `action` goes into the default arrow
    // alone.
    return own ? own : FUEDefaultBackBarButtonItem(action);
}

void fue_popOrDismiss(UIViewController& screen) {
    const auto navigation = screen.navigationController();
    if (navigation && navigation->viewControllers().size() > 1)
        navigation->popViewControllerAnimated(true);
    else
        screen.dismissViewControllerAnimated(true);
}

// The header's controller

void FUEFlexibleHeaderViewController::addToParent(FUEFlexibleHeaderParentViewController& parent) {
    if (parent.headerViewController) return;
    parent.headerViewController = make<FUEFlexibleHeaderViewController>();
    // The parent type is a mix-in and no view controller itself, hence the cast across to the
    // other base.
    if (auto* screen = dynamic_cast<UIViewController*>(&parent)) screen->addChildViewController(parent.headerViewController);
}

void FUEFlexibleHeaderViewController::addFlexibleHeaderViewToParentViewControllerView() {
    const auto parent = parentViewController();
    const auto home = parent ? parent->view() : nullptr;
    // A repeated call does nothing while the view is already in place.
    if (!home || view()->superview() == home) return;
    view()->setFrame({0, view()->frame().y, home->bounds().width, view()->frame().height});
    home->addSubview(view());
    // Completes the move begun by `addChildViewController` in `addToParent`, and lets the base
    // class size the header.
    didMoveToParentViewController(parent.get());
}

void FUEFlexibleHeaderViewController::viewWillAppear(bool animated) {
    NRVFlexibleHeaderViewController::viewWillAppear(animated);
    const auto screen = parentViewController();
    const auto* parent = dynamic_cast<FUEHeaderNavigationParentViewController*>(screen.get());
    if (parent && parent->headerNavigationView)
        parent->headerNavigationView->updateBackButton(*screen, {this, &FUEFlexibleHeaderViewController::didTapBackButton});
}

void FUEFlexibleHeaderViewController::didTapBackButton() {
    if (const auto screen = parentViewController()) fue_popOrDismiss(*screen);
}

// The bars

FUEHeaderNavigationView::FUEHeaderNavigationView(const CGRect& frame) : UIView(frame) {
    UIView::setTintColor(UIColor::whiteColor());
    navigationBar_->titleFont = FUETypography::titleFont();
    navigationBar_->setTintColor(UIColor::whiteColor());
    barStackView_->setTopBar(navigationBar_);
    addSubview(barStackView_);
}

std::shared_ptr<FUEHeaderNavigationView> FUEHeaderNavigationView::navigationViewWithFlexibleHeaderView(NRVFlexibleHeaderView& header) {
    auto view = make<FUEHeaderNavigationView>();
    fue_fillWithSubview(header, view);
    // The bars cover the header, so touches that begin on them have to be forwarded to reach the
    // scrolling content.
    header.forwardTouchEventsForView(view->barStackView_);
    header.forwardTouchEventsForView(view->navigationBar_);
    return view;
}

void FUEHeaderNavigationView::addToParent(FUEHeaderNavigationParentViewController& parent) {
    FUEFlexibleHeaderViewController::addToParent(parent);
    if (parent.headerNavigationView) return;
    // Needs the header's controller, which the call above has made if there was none.
    parent.headerNavigationView = navigationViewWithFlexibleHeaderView(*parent.headerViewController->headerView());
    if (const auto* screen = dynamic_cast<UIViewController*>(&parent))
        parent.headerNavigationView->navigationBar()->observeNavigationItem(screen->navigationItem());
}

void FUEHeaderNavigationView::updateBackButton(const UIViewController& screen, const UIAction& action) {
    const auto item = FUEBackBarButtonItemForViewController(screen, action);
    const auto before = std::exchange(automaticBackItem_, item);
    // A new item replaces whatever is there. Without one, the bar is cleared only if it still
    // shows the item set here last time; an item from elsewhere differs from `before` and stays.
    if (item || navigationBar_->backBarButtonItem() == before) navigationBar_->setBackBarButtonItem(item);
}

void FUEHeaderNavigationView::layoutSubviews() {
    // Capped, so that a header lower than the status bar leaves the bars no height instead of a
    // negative one. With a status bar of 20, a header of 76 gives them 56, and one of 12 gives 0.
    const double top = std::min(NRVStatusBarShifter::statusBarHeight, bounds().height);
    barStackView_->setFrame(bounds().insetBy({top, 0, 0, 0}));
}

}  // namespace dulm
