/*
 * Brings a controller's view onto the window over another one, decides where it stands, and takes
 * it away again. begin() puts a container into the window, run() describes one coming or going as
 * a plan for a TransitionRunner, and the runner calls back into prepare(), arrange() and
 * conclude(), in that order. Subclasses shape the result through the frame, the hooks and
 * standardAnimator(). While transition_ is set, layout of the container leaves the presented view
 * to the animator. begin() must come before run(), since frames and hooks read container_.
 */
#include "platform/ui/presentation/presentation_controller.h"

#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/presentation/popover_background_view.h"
#include "platform/ui/presentation/transition_runner.h"
#include "platform/ui/toolbar.h"

namespace dulm {

constexpr double slideUpDuration = 0.4, panelFadeDuration = 0.2, panelCornerRadius = 8;
// Used when a controller's preferredContentSize is empty; sizeOfPanel() still cuts them down to
// the room there is.
constexpr CGSize formSheetSize{540, 620}, popoverSize{320, 480};
constexpr unsigned growsWithContainer = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;

// The presenter's view leaves its superview once the presentation has completed, and
// putPresenterBack() returns it when the dismissal starts.
class FullScreenPresentation : public UIPresentationController {
    bool shouldRemovePresentersView() const override { return true; }
};

// A runner may outlive this controller, for instance in an animation's completion block.
// Abandoned, it has dropped the plan, and a late completeTransition() returns at once.
UIPresentationController::~UIPresentationController() {
    if (transition_) transition_->abandon();
}

// A form sheet or popover without a regular width falls through to the last line and covers the
// window, as does every style that isn't named here.
std::shared_ptr<UIPresentationController> UIPresentationController::forStyle(UIModalPresentationStyle style) {
    const bool hasRoom = UIScreen::mainScreen().traitCollection().horizontalSizeClass == UIUserInterfaceSizeClassRegular;
    if (style == UIModalPresentationFormSheet && hasRoom) return make<UIPanelPresentationController>();
    if (style == UIModalPresentationPopover && hasRoom) return make<UIPopoverPresentationController>();
    if (style == UIModalPresentationCustom || style == UIModalPresentationOverFullScreen || style == UIModalPresentationOverCurrentContext)
        return make<UIPresentationController>();
    return make<FullScreenPresentation>();
}

// Holds its owner weakly, because the owner holds it through container_ and a strong pointer back
// would keep both alive.
class UIPresentationController::Container : public UIView {
public:
    Container(const CGRect& frame, std::weak_ptr<UIPresentationController> owner) : UIView(frame), owner_(std::move(owner)) {
        autoresizingMask = growsWithContainer;
        accessibilityViewIsModal = true;
    }
    void layoutSubviews() override {
        const auto owner = owner_.lock();
        // During a transition a frame set here would disturb the animator. conclude() clears
        // transition_ before it asks for layout, so the next pass gets through.
        if (owner && !owner->transition_ && owner->presentedViewController()) owner->containerViewWillLayoutSubviews();
    }

private:
    const std::weak_ptr<UIPresentationController> owner_;
};

// Slides the view between its place and the container's lower edge. In a container of 1024 × 768,
// a form sheet that belongs at {242, 74} starts from {242, 768}. The blocks hold the view weakly
// and need it alive when they run.
UITransitionAnimator UIPresentationController::standardAnimator(bool comes) const {
    const std::weak_ptr<UIView> moving = presentedViewController()->view();
    const CGRect place = frameOfPresentedViewInContainerView(), below({place.x, container_->bounds().height}, place.size());
    const auto before = [=](auto& context) {
        if (!comes) return;
        moving.lock()->setFrame(below);
        context.containerView()->addSubview(moving.lock());
    };
    return std::make_shared<BlockAnimator>(slideUpDuration, 0, before, [=](auto&) { moving.lock()->setFrame(comes ? place : below); });
}

void UIPresentationController::begin(UIViewController& presented, UIViewController& presenting, UIWindow& window) {
    presented_ = weak(&presented);
    presenting_ = weak(&presenting);
    // Remembered now, since a covered presenter's view has no superview later on.
    homeOfPresenter_ = presenting.view()->superview();
    container_ = make<Container>(window.bounds(), weak(this));
    window.addSubview(container_);
}

// The runner may finish inside start(), as it does without an animator, so the whole plan must be
// complete before that call.
void UIPresentationController::run(bool comes, bool animated, UIViewController& source, Job completion) {
    const auto presented = presentedViewController(), presenting = presentingViewController();
    isComing_ = comes;
    isGoing_ = !comes;
    const auto view = presented->view();
    const bool covers = shouldRemovePresentersView();
    const CGRect place = comes ? frameOfPresentedViewInContainerView() : view->frame();
    const CGRect beneath = covers ? container_->bounds() : presenting->view()->frame();
    if (comes) view->setFrame(place);

    TransitionRunner::Plan plan{.container = container_, .stage = container_, .style = presented->modalPresentationStyle()};
    if (comes) {
        // A presenter that stays in sight isn't told that it disappears; its final frame is then
        // the one it has.
        plan.from = {presenting, beneath, covers ? CGRect() : beneath, covers};
        plan.to = {presented, {}, place};
    } else {
        plan.from = {presented, place, {}};
        const bool leavesToo = presenting->appearanceIsAnimated_.has_value();
        plan.to = {presenting, covers ? CGRect() : beneath, beneath, covers && !leavesToo};
    }
    if (const auto delegate = presented->transitioningDelegate.lock(); delegate && animated) {
        // The delegate is asked for an interactor only after it has supplied an animator, and for
        // neither when the change isn't animated.
        plan.animator = comes ? delegate->animationControllerForPresentedController(*presented, *presenting, source)
                              : delegate->animationControllerForDismissedController(*presented);
        if (plan.animator)
            plan.interactor = comes ? delegate->interactionControllerForPresentation(plan.animator)
                                    : delegate->interactionControllerForDismissal(plan.animator);
    }
    // The delegate's animator may leave the presented view at a frame and alpha of its own, and a
    // completed presentation keeps them. In the other cases `arrange` below sets both again.
    const bool placesItself = plan.animator && comes;
    if (animated && !plan.animator) plan.animator = standardAnimator(comes);
    // Saved before an animator touches the view. A panel that has faded to 0 in its dismissal thus
    // gets its former alpha back.
    const CGRect frame = view->frame();
    const double alpha = view->alpha();
    plan.prepare = weakly(this, [this, comes] { prepare(comes); });
    plan.arrange = weakly(this, [=, this](bool completed) {
        const auto shown = presentedViewController();
        if (!shown) return;
        if (!completed || !placesItself) {
            shown->view()->setFrame(completed && comes ? frameOfPresentedViewInContainerView() : frame);
            shown->view()->setAlpha(alpha);
        }
        // The view is there after a completed presentation (true == true) or a cancelled dismissal
        // (false == false), and gone in the two mixed cases.
        arrange(comes == completed);
    });
    plan.conclude = [this, weakThis = weak(this), comes, completion = std::move(completion)](bool completed) {
        const auto alive = weakThis.lock();
        // The list is emptied before the jobs run, so one that adds to waiting_ doesn't disturb
        // the loop. `alive` keeps this controller until the last job is done.
        const auto waiting = alive ? std::exchange(waiting_, {}) : std::vector<Job>();
        if (alive) conclude(comes, completed);
        if (completion) completion();
        for (const Job& job : waiting) job();
    };
    // The local copy keeps the runner when conclude() clears transition_ inside start().
    const auto transition = transition_ = make<TransitionRunner>(std::move(plan));
    transition->start();
}

void UIPresentationController::prepare(bool comes) {
    if (comes) return presentationTransitionWillBegin();
    // First of all, so that the presenter's view can be seen beneath while the other one leaves.
    putPresenterBack();
    dismissalTransitionWillBegin();
}

void UIPresentationController::arrange(bool isThere) {
    const auto view = presentedViewController()->view();
    putPresenterBack();  // an animator may have taken it into the container
    if (!isThere) {
        view->removeFromSuperview();
        container_->removeFromSuperview();
        presentedViewController()->leavePresenter();
        return;
    }
    // Without an animator nobody has added the view yet. Here it goes on top, over a veil that
    // presentationTransitionWillBegin() has put in.
    if (!view->isDescendantOfView(container_.get())) container_->addSubview(view);
    // A view that fills the container now follows its size by itself; a panel gets its frame from
    // containerViewWillLayoutSubviews().
    if (view->frame() == container_->bounds()) view->autoresizingMask = growsWithContainer;
    if (const auto presenting = presentingViewController(); presenting && shouldRemovePresentersView())
        presenting->view()->removeFromSuperview();
}

void UIPresentationController::conclude(bool comes, bool completed) {
    // Cleared before the hooks, which thus find the transition over. The layout asked for here
    // also brings a popover's background in, or back after a cancelled dismissal.
    isComing_ = isGoing_ = false;
    transition_ = nullptr;
    container_->setNeedsLayout();
    if (comes)
        presentationTransitionDidEnd(completed);
    else
        dismissalTransitionDidEnd(completed);
    UIScreen::mainScreen().updateOrientation();
}

/// One step, for whoever hears of it may present or dismiss. What lies beneath isn't brought back.
void UIPresentationController::tearDown() {
    const auto presented = presentedViewController();
    // A running transition is finished first, as completed, whichever way it was going. Next comes
    // whatever the presented controller shows itself, and the views go in a call that finds
    // neither.
    if (const auto running = transition_; running && !running->isCompleted()) return running->completeTransition(true);
    if (presented->presented_) return presented->tearDownPresented();
    presented->view()->removeFromSuperview();
    container_->removeFromSuperview();
    presented->leavePresenter();
}

/// The screen may have turned while it was away.
void UIPresentationController::putPresenterBack() {
    const auto presenting = presentingViewController();
    const auto home = homeOfPresenter_.lock();
    if (!presenting || !home || presenting->view()->superview() == home) return;
    const auto itsOwn = presenting->presentationController();
    // A presenter with a presentation controller of its own takes the frame that one computes and
    // goes on top of its home, above a veil for instance. Another one fills its home and goes to
    // the bottom.
    presenting->view()->setFrame(itsOwn ? itsOwn->frameOfPresentedViewInContainerView() : home->bounds());
    home->insertSubview(presenting->view(), itsOwn ? home->subviews().size() : 0);
}

// Panels

CGSize UIPanelPresentationController::sizeOfPanel(CGSize standard) const {
    // Leaves the margin of 10 at each edge: in a container of 768 × 600, the standard form sheet
    // of 540 × 620 becomes 540 × 580, and centred it lands at {114, 10}.
    const CGSize preferred = presentedViewController()->preferredContentSize(), size = preferred.isEmpty() ? standard : preferred;
    const CGRect room = containerView()->bounds();
    return {std::min(size.width, room.width - 2 * margin), std::min(size.height, room.height - 2 * margin)};
}

CGRect UIPanelPresentationController::frameOfPresentedViewInContainerView() const {
    const CGSize size = sizeOfPanel(formSheetSize);
    const CGPoint middle = containerView()->bounds().center();
    return {{std::round(middle.x - size.width / 2), std::round(middle.y - size.height / 2)}, size};
}

void UIPanelPresentationController::containerViewWillLayoutSubviews() {
    // The frame comes from a virtual call, so a popover is placed beside its anchor by this same
    // line.
    presentedViewController()->view()->setFrame(frameOfPresentedViewInContainerView());
}

void UIPanelPresentationController::presentationTransitionWillBegin() {
    const auto panel = presentedViewController()->view();
    panel->layer()->setCornerRadius(panelCornerRadius);
    panel->setClipsToBounds(true);
    // The veil must enter the container before the panel does, to lie beneath it. The animator or
    // arrange() adds the panel later.
    veil_->setFrame(containerView()->bounds());
    veil_->autoresizingMask = growsWithContainer;
    veil_->setBackgroundColor(UIColor::colorWithWhite(0, 0.4));
    veil_->setAlpha(0);
    // The veil stays with this controller, and a repeated beginning must not add a second
    // recognizer.
    if (veil_->gestureRecognizers().empty()) {
        const auto tap = make<UITapGestureRecognizer>();
        tap->addTarget({this, &UIPanelPresentationController::veilWasTapped});
        veil_->addGestureRecognizer(tap);
    }
    containerView()->addSubview(veil_);
    fadeVeil(1);
}

void UIPanelPresentationController::fadeVeil(double alpha) {
    // Joins the transition's own animation. dismissalTransitionDidEnd() then sets the veil's alpha
    // to fit the outcome, 1 again if it was cancelled.
    presentedViewController()->transitionCoordinator()->animateAlongsideTransition([veil = veil_, alpha](auto&) { veil->setAlpha(alpha); });
}

UITransitionAnimator UIPanelPresentationController::fadingAnimator(bool comes) const {
    const std::weak_ptr<UIView> fading = presentedViewController()->view();
    const auto before = [=](auto& context) {
        if (!comes) return;
        fading.lock()->setAlpha(0);
        context.containerView()->addSubview(fading.lock());
    };
    const auto fade = [=](auto&) { fading.lock()->setAlpha(comes ? 1 : 0); };
    return std::make_shared<BlockAnimator>(panelFadeDuration, 0, before, fade);
}

// Popovers

static std::shared_ptr<UIView> viewShowingItem(const std::shared_ptr<UIView>& view, const UIBarButtonItem& item) {
    // Searches depth first. A bar button matches when it was made for this very item, compared by
    // address.
    const auto* button = dynamic_cast<UIBarButton*>(view.get());
    if (view == item.customView.get() || (button && button->item().get() == &item)) return view;
    for (auto& subview : view->subviews())
        if (auto found = viewShowingItem(subview, item)) return found;
    return nullptr;
}

// In the container's coordinates. A bar item found in the window wins over sourceView, and one
// that isn't found there falls back to it.
std::optional<CGRect> UIPopoverPresentationController::anchor() const {
    const auto window = containerView()->window();
    if (const auto button = barButtonItem && window ? viewShowingItem(window, *barButtonItem) : nullptr)
        return button->convertRectToView(button->bounds(), containerView().get());
    if (const auto view = sourceView.lock()) return view->convertRectToView(sourceRect, containerView().get());
    return std::nullopt;
}

/// On the first side that is permitted and has room; without one, in the middle.
CGRect UIPopoverPresentationController::frameOfPresentedViewInContainerView() const {
    const CGSize size = sizeOfPanel(popoverSize);
    const CGRect room = containerView()->bounds().insetBy({margin, margin, margin, margin});
    if (const auto at = anchor()) {
        // Centred on the anchor, then pushed inside the margins. In a container of 1024 × 768 with
        // the anchor {100, 100, 44, 44}, a panel 320 wide would start at 122 - 160 = -38 and is
        // moved to 10.
        const double x = std::round(std::max(room.x, std::min(at->center().x - size.width / 2, room.maxX() - size.width)));
        const double y = std::round(std::max(room.y, std::min(at->center().y - size.height / 2, room.maxY() - size.height)));
        // The order is the preference: below the anchor, above it, right of it, left of it. In the
        // example the first gives y = 144 + 10 = 154, and a panel 480 high ends at 634, within
        // 768.
        const std::pair<unsigned, CGPoint> sides[] = {{UIPopoverArrowDirectionUp, {x, at->maxY() + margin}},
                                                      {UIPopoverArrowDirectionDown, {x, at->y - margin - size.height}},
                                                      {UIPopoverArrowDirectionLeft, {at->maxX() + margin, y}},
                                                      {UIPopoverArrowDirectionRight, {at->x - margin - size.width, y}}};
        for (auto& [arrow, origin] : sides) {
            const CGRect place(origin, size);
            // Measured against the container's edges, not the margins: beside its anchor a panel
            // may reach right to the edge.
            const bool fits = place.x >= 0 && place.y >= 0 && place.maxX() <= room.maxX() + margin && place.maxY() <= room.maxY() + margin;
            if (arrow & permittedArrowDirections && fits) return place;
        }
    }
    return placeOfContents(size, room, UIViewContentModeCenter);
}

// Derived from where the panel lies, so the side chosen for it needn't be stored. Rectangles that
// overlap give 0, no arrow.
static unsigned directionFromPanel(const CGRect& panel, const CGRect& to) {
    if (panel.y >= to.maxY()) return UIPopoverArrowDirectionUp;
    if (panel.maxY() <= to.y) return UIPopoverArrowDirectionDown;
    if (panel.x >= to.maxX()) return UIPopoverArrowDirectionLeft;
    return panel.maxX() <= to.x ? unsigned(UIPopoverArrowDirectionRight) : 0;
}

void UIPopoverPresentationController::containerViewWillLayoutSubviews() {
    UIPanelPresentationController::containerViewWillLayoutSubviews();
    if (!backgroundView) return;
    const auto panel = presentedViewController()->view();
    // Without an anchor the panel is its own target, and so gets no arrow.
    const CGRect target = anchor().value_or(panel->frame());
    const unsigned direction = directionFromPanel(panel->frame(), target);
    // Negative, for a negative inset enlarges. With an inset of 5 and an arrow height of 12, the
    // arrow's side reaches 17 beyond the panel, the others 5.
    const auto reach = [&](double inset, unsigned side) { return -inset - (side == direction ? backgroundView->arrowHeight() : 0); };
    const UIEdgeInsets insets = backgroundView->contentViewInsets();
    backgroundView->setFrame(
        panel->frame().insetBy({reach(insets.top, UIPopoverArrowDirectionUp), reach(insets.left, UIPopoverArrowDirectionLeft),
                                reach(insets.bottom, UIPopoverArrowDirectionDown), reach(insets.right, UIPopoverArrowDirectionRight)}));
    const CGPoint middle = backgroundView->center();
    const bool isUpright = direction & (UIPopoverArrowDirectionUp | UIPopoverArrowDirectionDown);
    // Points at the anchor even if the panel was pushed aside. In the example the panel's middle
    // is at 170; with equal insets left and right the offset is 122 - 170 = -48, to the left.
    backgroundView->setArrow(direction, isUpright ? target.center().x - middle.x : target.center().y - middle.y);
    containerView()->insertSubviewBelow(backgroundView, panel.get());
}

void UIPopoverPresentationController::dismissalTransitionWillBegin() {
    UIPanelPresentationController::dismissalTransitionWillBegin();
    // The fade covers the veil and the panel; the background would stand there unchanged until the
    // end.
    if (backgroundView) backgroundView->removeFromSuperview();
}

void UIPopoverPresentationController::veilWasTapped() {
    const auto presented = presentedViewController();
    // The controller may deal with the tap as an escape gesture; returning false leaves the
    // dismissal to this line.
    if (!presented->accessibilityPerformEscape()) presented->dismissViewControllerAnimated(true);
}

}  // namespace dulm
