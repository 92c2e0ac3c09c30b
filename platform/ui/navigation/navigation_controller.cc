/*
 * Keeps a stack of child controllers and brings the screen after it. Pushes, pops and replacements
 * go through changeStack(), which swaps the list at once; showTop() then begins a transition if
 * the view is in a window, or else settles what can be settled unseen. A transition runs through
 * prepare, arrange and conclude, and its end calls showTop() again to catch up with changes made
 * meanwhile. While childTransition_ is set, no stack change begins another one. A pop led by a
 * finger from the edge takes the same path, with ledByFinger_ setting its progress.
 */
#include "platform/ui/navigation/navigation_controller.h"

#include "platform/ui/presentation/transition_runner.h"
#include "platform/ui/scroll_view.h"

namespace dulm {

constexpr double pushDuration = 0.35, barHidingDuration = 0.2;
constexpr double lowerScreenGivesWay = 0.3;                      // of its width
constexpr double popsBeyondPercent = 0.5, popsAboveSpeed = 300;  // points a second

// Lets the edge pan start only when there is a screen to go back to, no transition is under way,
// and neither the bar nor the back button is hidden. Other pans must wait for it to fail, or a
// scroll view under the finger could take the swipe. The owner holds this object, which only
// refers back to it.
class UINavigationController::EdgePanRules : public UIGestureRecognizerDelegate {
public:
    explicit EdgePanRules(const UINavigationController& owner) : owner_(owner) {}
    bool gestureRecognizerShouldReceiveTouch(UIGestureRecognizer&, const UITouch&) override {
        return owner_.stack_.size() > 1 && !owner_.childTransition_ && !owner_.barIsHidden_ &&
               !owner_.stack_.back()->navigationItem()->hidesBackButton;
    }
    bool gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer&, UIGestureRecognizer& other) override {
        return dynamic_cast<UIPanGestureRecognizer*>(&other);
    }

private:
    const UINavigationController& owner_;
};

void UINavigationController::didMake() {
    UIViewController::didMake();
    edgePanRules_ = std::make_shared<EdgePanRules>(*this);
    edgePan_->delegate = edgePanRules_;
    edgePan_->edges = UIRectEdgeLeft;
    edgePan_->addTarget({this, &UINavigationController::handleEdgePan});
    bar_->backAction = UIAction(this, [this] { popViewControllerAnimated(true); });
    // The bar's translucency and the status bar both decide how much room the top screen has, so
    // its frame is worked out again at the next layout.
    const auto roomChanged = [this](auto&, auto&) {
        if (isViewLoaded()) view()->setNeedsLayout();
    };
    bar_->translucent.watch(this, roomChanged);
    UIScreen::mainScreen().watchStatusBarHidden(this, roomChanged);
    // Comes last, when the bar and the gesture are wired. The push is virtual, and from a
    // constructor it wouldn't reach a subclass's override.
    if (const auto root = std::exchange(givenRoot_, nullptr)) pushViewController(root, false);
}

// The stack

bool UINavigationController::isStacked(const Controller& controller) const { return std::count(stack_.begin(), stack_.end(), controller); }

UINavigationController::Controller UINavigationController::visibleViewController() const {
    return presentedViewController() ? presentedViewController() : topViewController();
}

void UINavigationController::setViewControllers(Controllers controllers, bool animated) { changeStack(std::move(controllers), animated); }

void UINavigationController::pushViewController(const Controller& controller, bool animated) {
    Controllers stack = stack_;
    stack.push_back(controller);
    changeStack(std::move(stack), animated);
}

UINavigationController::Controller UINavigationController::popViewControllerAnimated(bool animated) {
    return stack_.size() < 2 ? nullptr : popTo(stack_.size() - 1, animated).back();
}

UINavigationController::Controllers UINavigationController::popToViewController(const Controller& controller, bool animated) {
    // In {A, B, C}, B gives a count of 2, which keeps A and B and answers {C}. A controller not
    // found gives size + 1, for which popTo() does nothing.
    return popTo(size_t(std::find(stack_.begin(), stack_.end(), controller) - stack_.begin()) + 1, animated);
}

UINavigationController::Controllers UINavigationController::popToRootViewControllerAnimated(bool animated) { return popTo(1, animated); }

UINavigationController::Controllers UINavigationController::popTo(size_t count, bool animated) {
    if (count >= stack_.size()) return {};
    const auto cut = stack_.begin() + ptrdiff_t(count);
    // Copied before the change, which replaces stack_ and leaves the iterator cut pointing into
    // the old list.
    Controllers left(cut, stack_.end());
    changeStack({stack_.begin(), cut}, animated);
    return left;
}

void UINavigationController::changeStack(Controllers stack, bool animated) {
    livesOn(mainQueue());
    // The whole list is checked before anything is touched, so a refused change leaves the old
    // stack as it was.
    for (auto& controller : stack)
        if (!controller || controller.get() == this || std::count(stack.begin(), stack.end(), controller) > 1)
            return complain("a navigation controller can't stack nothing, itself, or one controller twice");
    // Children and the delegate are called from here on and may let go of the last other reference
    // to this controller.
    const auto alive = strong(this);
    // An unanimated transition still queued is started before the stack changes. If it ends at
    // once, this change gets a transition of its own instead of waiting. The copy keeps the runner
    // alive when concludeTransition() clears the member.
    if (const auto waiting = childTransition_; waiting && !waiting->isAnimated()) waiting->start();
    Controllers before = std::exchange(stack_, std::move(stack));
    adoptStack();
    // Only the wish is noted here, and the last one counts. Having a value also tells a cancelled
    // transition not to put its old stack back over this change.
    if (childTransition_)
        laterChangeIsAnimated_ = animated;
    else
        showTop(animated, std::move(before));
}

// First half of a move between parents: stacked controllers become children, and children no
// longer stacked are told once that they will leave. releaseUnstacked() does the second half. Both
// loop over copies, as the calls may change the lists.
void UINavigationController::adoptStack() {
    for (auto& controller : Controllers(stack_)) addChildViewController(controller);
    for (auto& child : Controllers(children_))
        if (!isStacked(child) && !child->isMovingFromParentViewController()) child->willMoveToParentViewController(nullptr);
}

// Ends the moves that adoptStack() began. The coming controller is skipped and the shown one is
// not removed, since their views are still in use; a later call settles them. One that is stacked
// again after being told it would leave, as after a cancelled pop, is told that it stays.
void UINavigationController::releaseUnstacked() {
    for (auto& child : Controllers(children_)) {
        if (child == coming_) continue;
        if (!isStacked(child) && child != shown_)
            child->removeFromParentViewController();
        else if (isStacked(child) && (child->isMovingToParentViewController() || child->isMovingFromParentViewController()))
            child->didMoveToParentViewController(this);
    }
}

// The screen follows

void UINavigationController::showTop(bool animated, Controllers stackBefore) {
    const bool isVisible = isViewLoaded() && view()->window();
    const Controller top = topViewController();
    // With nothing shown yet there is no screen to move away from, so the first one comes without
    // animation.
    if (isVisible && top && top != shown_) return beginTransition(top, animated && shown_, stackBefore);
    if (shown_ && shown_ != top) {
        const Controller left = std::exchange(shown_, nullptr);
        left->didChangeAppearance(false, false);
        left->view()->removeFromSuperview();
        // The controller is itself on its way in, so the new top needs its view and its will-show
        // call now; viewDidAppear() follows with did-show.
        if (appearance_ == Coming) announceTop(animated);
    }
    if (isViewLoaded()) view()->setNeedsLayout();
    showItems();
    releaseUnstacked();
}

// Puts the top view in place without a transition. It does nothing once a screen shows or a
// transition exists, so each layout pass may call it.
void UINavigationController::showTopAtOnce() {
    if (childTransition_ || shown_ || stack_.empty()) return;
    const Controller top = topViewController();
    top->view();
    if (top != topViewController() || childTransition_ || shown_) return showTopAtOnce();  // it has pushed or popped while it loaded
    shown_ = top;
    place(*top);
    content_->addSubview(top->view());
}

// At a width of 320 a push brings the new view from 320 to 0 while the old one goes to -96. A pop
// brings the lower view from -96 and sends the old one to 320. The pushed view lies on top; the
// one a pop uncovers goes in at the bottom.
static UITransitionAnimator sidewaysAnimator(bool pushes, double width) {
    const double beside = pushes ? width : -width * lowerScreenGivesWay, away = pushes ? -width * lowerScreenGivesWay : width;
    const auto move = [](UIView& view, double x) { view.setFrame({{x, view.frame().y}, view.frame().size()}); };
    const auto before = [=](auto& context) {
        const auto coming = context.viewForKey(UITransitionContextToKey);
        move(*coming, beside);
        context.containerView()->insertSubview(coming, pushes ? context.containerView()->subviews().size() : 0);
    };
    const auto slide = [=](auto& context) {
        move(*context.viewForKey(UITransitionContextToKey), 0);
        move(*context.viewForKey(UITransitionContextFromKey), away);
    };
    return std::make_shared<BlockAnimator>(pushDuration, 0, before, slide);
}

void UINavigationController::beginTransition(const Controller& to, bool animated, const Controllers& stackBefore) {
    // Set before anything can ask for it: prepareTransition() reads it, and releaseUnstacked()
    // spares it.
    coming_ = to;
    // The transition tells the delegate itself, so viewDidAppear() must not tell it a second time.
    owesDidShow_ = false;
    TransitionRunner::Plan plan{.container = content_, .stage = view()};
    if (shown_) plan.from = {shown_, shown_->view()->frame(), {}};
    plan.to = {to, {}, frameForChild(*to)};
    if (animated) {
        // From {A, B} with B showing, {A, B, C} is a push, {A} is a pop, and {D} is a push because
        // D wasn't stacked before.
        const bool pushes = isStacked(shown_) || !std::count(stackBefore.begin(), stackBefore.end(), to);
        const auto operation = pushes ? UINavigationControllerOperationPush : UINavigationControllerOperationPop;
        const auto asked = delegate_.lock();
        if (asked) plan.animator = asked->navigationControllerAnimationControllerForOperation(*this, operation, *shown_, *to);
        // Asked only for an animator that came from the delegate, so asked can't be null here.
        if (plan.animator) plan.interactor = asked->navigationControllerInteractionControllerForAnimationController(*this, plan.animator);
        if (!plan.animator) plan.animator = sidewaysAnimator(pushes, content_->bounds().width);
        // Null unless the edge pan began this pop, and the transition then runs by itself.
        if (!plan.interactor) plan.interactor = ledByFinger_;
    }
    plan.prepare = weakly(this, [this, animated] { prepareTransition(animated); });
    // A cancelled transition restores the stack it started from, unless a later change has
    // replaced that stack meanwhile.
    plan.takeBack = weakly(this, [this, stackBefore] {
        if (!laterChangeIsAnimated_) stack_ = stackBefore;
    });
    plan.arrange = weakly(this, [this](bool completed) { arrangeAfterTransition(completed); });
    plan.conclude = weakly(this, [this, animated](bool completed) { concludeTransition(completed, animated); });
    childTransition_ = make<TransitionRunner>(std::move(plan));
    // Only queued, so the stack change can return before the delegate hears of it. The member must
    // be set first, for prepareTransition() uses it.
    mainQueue()->async(weakly(childTransition_.get(), [transition = childTransition_.get()] { transition->start(); }));
}

void UINavigationController::prepareTransition(bool animated) {
    const Controller to = coming_;
    if (const auto told = delegate_.lock()) told->navigationControllerWillShowViewController(*this, *to, animated);
    // Placed after the delegate's call, which may hide the bar or change the screen's wishes. The
    // plan's frame was worked out before that, so the final one is handed over anew.
    place(*to);
    childTransition_->setFinalFrameOfComing(to->view()->frame());
    if (!animated || barIsHidden_) return showItems();
    // The old title and buttons fade away over the new ones.
    const auto old = bar_->snapshotView();
    // The snapshot was taken before showItems() rebuilds the bar, and covers it at the same place
    // until it has faded.
    old->setFrame(bar_->frame());
    view()->addSubview(old);
    showItems();
    childTransition_->coordinator()->animateAlongsideTransition([old](auto&) { old->setAlpha(0); },
                                                                [old](auto&) { old->removeFromSuperview(); });
}

void UINavigationController::arrangeAfterTransition(bool completed) {
    // After the swap coming_ holds the screen that left; without it, the one that didn't arrive.
    // Either way it is the one whose view goes, and it is null after a first showing.
    if (completed) std::swap(shown_, coming_);
    if (const Controller left = std::exchange(coming_, nullptr)) left->view()->removeFromSuperview();
    if (!shown_) return;
    place(*shown_);
    // An animator may have left the view outside the content, where it would be lost with its
    // container.
    if (!shown_->view()->isDescendantOfView(content_.get())) content_->addSubview(shown_->view());
    view()->setNeedsLayout();
}

void UINavigationController::concludeTransition(bool completed, bool animated) {
    // Kept, because showTop() may change shown_, while the delegate must hear of the screen that
    // this transition brought.
    const Controller shown = shown_;
    // Both are cleared before showTop(), which may begin the next transition: clearing later would
    // drop the new runner, and an old finger would lead it.
    childTransition_ = nullptr;
    ledByFinger_ = nullptr;
    // Needed again, since a cancelled transition may have brought the old stack back.
    adoptStack();
    // A change that came meanwhile is a push when what shows is still stacked, and else a pop.
    showTop(std::exchange(laterChangeIsAnimated_, std::nullopt).value_or(false), stack_);
    const auto told = delegate_.lock();
    if (told && completed) told->navigationControllerDidShowViewController(*this, *shown, animated);
}

// The view

void UINavigationController::loadView() {
    setView(make<UIView>(UIScreen::mainScreen().bounds()));
    content_->setFrame(view()->bounds());
    content_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    content_->setClipsToBounds(true);
    view()->addSubview(content_);
    // Added after the content, so that the bar lies over screens that reach under it.
    view()->addSubview(bar_);
    view()->addGestureRecognizer(edgePan_);
}

void UINavigationController::viewWillAppear(bool animated) { announceTop(animated); }

void UINavigationController::announceTop(bool animated) {
    showTopAtOnce();
    // A screen shown without a transition has nobody to announce it. The debt is noted here and
    // paid in viewDidAppear(); during a transition its own steps do the telling.
    owesDidShow_ = shown_ && !childTransition_;
    const Controller shown = shown_;
    if (const auto told = delegate_.lock(); told && owesDidShow_) told->navigationControllerWillShowViewController(*this, *shown, animated);
}

void UINavigationController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    const Controller shown = shown_;
    // The exchange clears the debt even when nothing is told, so it can't be paid at a later
    // appearance.
    if (!std::exchange(owesDidShow_, false) || !shown || childTransition_) return;
    if (const auto told = delegate_.lock()) told->navigationControllerDidShowViewController(*this, *shown, animated);
}

void UINavigationController::viewWillLayoutSubviews() {
    const double top = heightUnderStatusBar(*view()), height = UINavigationBar::standardHeight;
    // Hidden, the bar stands at -45 and ends at -1, which takes the thin line below it out of
    // sight too.
    bar_->setFrame({0, barIsHidden_ ? -height - 1 : top, view()->bounds().width, height});
    bar_->setAlpha(barIsHidden_ ? 0 : 1);  // or it would show above a stack that slides down the screen
    // The bar's background depends on its y, so the bar needs a layout even when only its place
    // has changed.
    bar_->setNeedsLayout();
    bar_->accessibilityElementsHidden = barIsHidden_;
    if (appearance_ != Gone) showTopAtOnce();
    // During a transition the frames belong to the animator, and placing the screen here would
    // make it jump.
    if (shown_ && !childTransition_) place(*shown_);
}

void UINavigationController::showItems() {
    UINavigationBar::Items items;
    for (auto& controller : stack_) items.push_back(controller->navigationItem());
    bar_->setItems(std::move(items));
}

void UINavigationController::setNavigationBarHidden(bool hidden, bool animated) {
    if (std::exchange(barIsHidden_, hidden) == hidden || !isViewLoaded()) return;
    view()->setNeedsLayout();
    setNeedsStatusBarAppearanceUpdate();
    // Forces the layout inside the animation block, so the new frames are animated. Left to the
    // next pass, the bar would jump.
    if (animated) UIView::animateWithDuration(barHidingDuration, [&] { view()->layoutIfNeeded(); });
}

double UINavigationController::bottomOfBars() const {
    // Reads view_ itself, so that asking doesn't load the view. A status bar of 20 gives 64 with
    // the bar and 20 without.
    return (view_ ? heightUnderStatusBar(*view_) : 0) + (barIsHidden_ ? 0 : UINavigationBar::standardHeight);
}

CGRect UINavigationController::frameForChild(const UIViewController& child) const {
    const bool mayLieUnder = bar_->translucent || child.extendedLayoutIncludesOpaqueBars;
    // A hidden bar gives the screen the whole content, under the status bar as well. An opaque bar
    // pushes it down by bottomOfBars(), unless the screen accepts opaque bars and extends to the
    // top edge.
    const bool liesUnder = barIsHidden_ || (mayLieUnder && child.edgesForExtendedLayout() & UIRectEdgeTop);
    return content_->bounds().insetBy({liesUnder ? 0 : bottomOfBars(), 0, 0, 0});
}

/// The view itself, or the first of its first subviews.
static std::shared_ptr<UIScrollView> foremostScrollView(std::shared_ptr<UIView> view) {
    while (!std::dynamic_pointer_cast<UIScrollView>(view) && !view->subviews().empty()) view = view->subviews().front();
    return std::dynamic_pointer_cast<UIScrollView>(view);
}

void UINavigationController::place(UIViewController& child) {
    const auto childView = child.view();  // loading it may change what it wants
    const CGRect frame = frameForChild(child);
    childView->setFrame(frame);
    const auto scrollView = child.automaticallyAdjustsScrollViewInsets() ? foremostScrollView(childView) : nullptr;
    // What the bars still cover of the screen: with bars down to 64, a frame from 0 gives 64 and a
    // frame from 64 gives 0.
    const double under = std::max(bottomOfBars() - frame.y, 0.0);
    if (scrollView) scrollView->setRoomForBar({weak(&child), under, under});
}

void UINavigationController::handleEdgePan() {
    const UIGestureRecognizerState state = edgePan_->state();
    if (state == UIGestureRecognizerStateBegan && !childTransition_) {
        // Set before the pop, because beginTransition() takes it as the interactor while the pop
        // is being made. If nothing is popped, it is let go.
        ledByFinger_ = make<UIPercentDrivenInteractiveTransition>();
        if (!popViewControllerAnimated(true)) ledByFinger_ = nullptr;
    }
    // A copy, since ending the transition can clear the member in concludeTransition().
    const auto led = ledByFinger_;
    if (!led) return;
    // 80 points across a view 320 wide are 0.25. The lower bound of 1 avoids a division by zero.
    led->updateInteractiveTransition(edgePan_->translationInView(view().get()).x / std::max(view()->bounds().width, 1.0));
    if (state < UIGestureRecognizerStateEnded) return;
    const double speed = edgePan_->velocityInView(view().get()).x;
    // A quick finger decides by direction alone: 400 pops even at a tenth of the way, and -400
    // takes back even at nine tenths. A slow one pops beyond half. A gesture that was cancelled
    // instead of ended takes back in any case.
    const bool pops = std::abs(speed) > popsAboveSpeed ? speed > 0 : led->percentComplete() > popsBeyondPercent;
    if (pops && state == UIGestureRecognizerStateEnded)
        led->finishInteractiveTransition();
    else
        led->cancelInteractiveTransition();
}

// What the screen asks

unsigned UINavigationController::supportedInterfaceOrientations() const {
    const auto asked = delegate_.lock();
    // A delegate that is gone and one that gives no answer count the same: the base class decides.
    const auto answer = asked ? asked->navigationControllerSupportedInterfaceOrientations(*this) : std::nullopt;
    return answer.value_or(UIViewController::supportedInterfaceOrientations());
}

UIInterfaceOrientation UINavigationController::preferredInterfaceOrientationForPresentation() const {
    const auto asked = delegate_.lock();
    const auto answer = asked ? asked->navigationControllerPreferredInterfaceOrientationForPresentation(*this) : std::nullopt;
    return answer.value_or(UIViewController::preferredInterfaceOrientationForPresentation());
}

UIStatusBarStyle UINavigationController::preferredStatusBarStyle() const {
    // Light signs on a black bar. With the bar hidden, childViewControllerForStatusBarStyle()
    // names the top screen instead.
    return bar_->barStyle == UIBarStyleBlack ? UIStatusBarStyleLightContent : UIStatusBarStyleDefault;
}

}  // namespace dulm
