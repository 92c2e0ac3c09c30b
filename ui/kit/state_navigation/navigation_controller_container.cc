// What the navigation controller does beside keeping its stack: headers, the status bar, turning, its own size.

#include "platform/system/notification_center.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/state_navigation/navigation_controller.h"
#include "ui/kit/state_navigation/navigation_resources.h"

namespace dulm {

// Gives each screen its header and back button, and passes requests about header, footer,
// overlays, status bar and turning to the state on top of the stack. Most of these do nothing
// while there is no such state. Answers about turning combine the wishes of all screens on the
// stack, while the preferred size comes from the top screen plus its bars. The turning callbacks
// share `initialRotationViewport_`, which is taken before anything moves and compared once the
// views have been placed.
constexpr int64_t backButtonItemTag = 1000;

// ---- The default header

std::shared_ptr<FUEUINavigationHeaderView> FUEUINavigationController::headerViewForController(const Screen& screen) {
    const auto header = make<FUEUINavigationHeaderView>(view()->bounds());
    // Needed only where the view reaches under a visible status bar. This, the margins and the
    // alignment are set before `sizeToFit()`, so that the size is measured with them in place.
    if (edgesForExtendedLayout() & UIRectEdgeTop && !prefersStatusBarHidden()) header->setStatusBarOffset(FUEStatusBarUnderlapHeight());
    const auto answers = fue_answersOf(screen);
    header->setShowsHorizontalMargins(answers->headerViewShowsHorizontalMargins(), false);
    // Without an answer the header keeps the alignment it was made with.
    if (const auto alignment = answers->headerTitleTextAlignment()) header->setTitleTextAlignment(*alignment);
    header->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    header->sizeToFit();
    updateBackItem(screen);
    return header;
}

/// The item stays with the screen, which may be pushed again elsewhere, or as the root: so it has no target, and goes to the navigation
/// controller around its button.
void FUEUINavigationController::updateBackItem(const Screen& screen) {
    // Without a target, the action compares equal to that of a back button made by any other
    // navigation controller, so such a button is recognised below too.
    const UIAction goBack(&FUEUINavigationController::didTapBackButton);
    auto& leftItems = screen->navigationItem()->leftBarButtonItems;
    UINavigationItem::Items items = leftItems;
    // An empty stack means that the screen is about to become the root.
    const bool isRoot = wrappers_.empty() || indexOf(*screen) == 0;
    // A screen with left items of its own keeps them and gets no back button.
    if (!isRoot && items.empty()) leftItems = UINavigationItem::Items{backButtonItemWithAction(goBack)};
    // Removes just the back button and leaves other items alone. The list is written back only if
    // something was removed.
    if (isRoot && std::erase_if(items, [&](const auto& item) { return item && item->action == goBack; }) > 0) leftItems = items;
}

std::shared_ptr<FUEUIBarButtonItem> FUEUINavigationController::backButtonItemWithAction(const UIAction& action) {
    const auto arrow = uinavigationImageForNavigationBarBackButtonWithState(UIControlStateNormal);
    const auto item = make<FUEUIBarButtonItem>(arrow, UIBarButtonItemStylePlain, action);
    item->tag = backButtonItemTag;
    item->setAccessibilityLabel(uinavigationBackString());
    item->setAccessibilityIdentifier("FUEUINavigationBackButtonAutomationIdentifier");
    return item;
}

// ---- Header, footer and overlays

void FUEUINavigationController::setHeaderViewHidden(bool hidden, bool animated, UIView::Completion completion) {
    if (const State state = topState()) return state->setHeaderViewHidden(hidden, animated, std::move(completion));
    // With no state there is no header to hide yet, so the wish is kept in the flag.
    if (hidden) shouldHideHeaderViewOnLoad_ = true;
}

void FUEUINavigationController::setFooterViewHidden(bool hidden, bool animated) {
    if (const State state = topState()) state->setFooterViewHidden(hidden, animated);
}

void FUEUINavigationController::setHeaderViewHidden(bool hidden, const UIViewController& screen, bool animated) {
    if (&screen == topController().get()) return setHeaderViewHidden(hidden, animated);
    // A screen further down shows nothing that could move, so `animated` is dropped and its state
    // just remembers the wish for when it comes up again.
    if (const State state = stateOf(screen)) state->hintHeaderViewHidden(hidden);
}

void FUEUINavigationController::setFooterViewHidden(bool hidden, const UIViewController& screen, bool animated) {
    if (&screen == topController().get()) return setFooterViewHidden(hidden, animated);
    if (const State state = stateOf(screen)) state->hintFooterViewHidden(hidden);
}

void FUEUINavigationController::addOverlayView(const std::shared_ptr<UIView>& overlay, FUEUIOverlay::LayoutBlock layoutBlock) {
    // The overlay belongs to the state that is on top now, not to the controller, so a later push
    // can take it out of sight and a pop can bring it back.
    if (const State state = topState()) state->addOverlayView(overlay, std::move(layoutBlock));
}

void FUEUINavigationController::removeOverlayView(const std::shared_ptr<UIView>& overlay) {
    if (const State state = topState()) state->removeOverlayView(overlay);
}

void FUEUINavigationController::viewWillLayoutSubviews() {
    UIViewController::viewWillLayoutSubviews();
    if (const State state = topState()) state->updateOverlayViewFrames();
}

// ---- The status bar, and its own size

void FUEUINavigationController::observeStatusBar() {
    // The handler holds a bare `this`, so the registration must not outlive the controller.
    const auto changes = [this](const auto&...) {
        if (const State state = topState()) state->statusBarFrameWillChange();
    };
    // Also posted when it hides or shows.
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillChangeStatusBarFrameNotification, nullptr, changes);
}

void FUEUINavigationController::setModalPresentationStyle(UIModalPresentationStyle style) {
    UIViewController::setModalPresentationStyle(style);
    // With no extended edges, `headerViewForController()` adds no room for the status bar.
    if (style == UIModalPresentationFormSheet && FUEIsPad()) setEdgesForExtendedLayout(UIRectEdgeNone);
}

void FUEUINavigationController::updatePreferredContentSize() {
    const Screen top = topController();
    // The bars are added to the height the screen asks for: 100 with a header of 80 and a footer
    // of 44 gives 224. Hidden bars and a header with horizontal margins add nothing.
    CGSize size = top ? top->preferredContentSize() : CGSize();
    const bool headerFloats = fue_answersOf(top)->headerViewShowsHorizontalMargins();
    if (const auto header = headerView(); header && !headerViewHidden() && !headerFloats) size.height += header->frame().height;
    if (const auto footer = footerView(); footer && !footerViewHidden()) size.height += footer->frame().height;
    setPreferredContentSize(size);
}

// ---- Turning

bool FUEUINavigationController::shouldAutorotate() const {
    // One refusal anywhere on the stack is enough. An empty stack agrees.
    return std::all_of(wrappers_.begin(), wrappers_.end(), [](const Wrapper& one) { return one->viewController()->shouldAutorotate(); });
}

unsigned FUEUINavigationController::supportedInterfaceOrientations() const {
    // Starts from all orientations and keeps those that every screen allows. If a portrait screen
    // lies under a landscape one nothing is left, and the top screen decides alone. An empty stack
    // leaves the mask full, so the null top controller is not reached.
    unsigned common = UIInterfaceOrientationMaskAll;
    for (const auto& screen : viewControllers()) common &= screen->supportedInterfaceOrientations();
    return common != 0 ? common : topController()->supportedInterfaceOrientations();
}

void FUEUINavigationController::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    // Must come before the calls below, which may already change the layout.
    initialRotationViewport_ = viewport();
    UIViewController::willRotateToInterfaceOrientation(to, duration);
    if (const State state = topState()) state->willRotateToInterfaceOrientation(to, duration);
}

void FUEUINavigationController::willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    UIViewController::willAnimateRotationToInterfaceOrientation(to, duration);
    updateFooterStateWithInterfaceOrientation(to, false);
    const State state = topState();
    if (!state) return;
    state->willAnimateRotationToInterfaceOrientation(to, duration);
    state->placeViews();  // under a presentation this view keeps its size for now, but the header doesn't
    // Compared only after `placeViews()`, as the new viewport isn't settled before. If it is the
    // same, the screen has nothing to animate.
    if (viewport() == initialRotationViewport_) return;
    fue_answersOf(state->contentController())->animateViewportFrom(initialRotationViewport_, viewport());
}

void FUEUINavigationController::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    UIViewController::didRotateFromInterfaceOrientation(from);
    if (const State state = topState()) state->didRotateFromInterfaceOrientation(from);
}

}  // namespace dulm
