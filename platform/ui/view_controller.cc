#include "platform/ui/view_controller.h"

#include "platform/system/notification_center.h"
#include "platform/system/screen_notifications.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/ui/presentation/transition_runner.h"
#include "platform/ui/second_tap.h"

namespace dulm {

UIViewController::~UIViewController() {
    if (view_) view_->controller_ = nullptr;
    for (auto& child : children_) child->parent_ = nullptr;
    if (presented_) presented_->presenting_ = nullptr;
    if (childTransition_) childTransition_->abandon();
}

const std::shared_ptr<UIView>& UIViewController::view() {
    if (!view_) {
        loadView();
        if (!view_) fail("a view controller's loadView has set no view");
        viewDidLoad();
    }
    return view_;
}

void UIViewController::setView(std::shared_ptr<UIView> view) {
    if (view_) view_->controller_ = nullptr;
    view_ = std::move(view);
    if (view_) view_->controller_ = this;
}

std::shared_ptr<UIResponder> UIViewController::nextResponder() const {
    if (auto above = view_ ? view_->superview() : nullptr) return above;
    return presentingViewController();
}

// Coming and going

std::vector<std::shared_ptr<UIViewController>> UIViewController::childrenInSight() const {
    auto children = children_;
    std::erase_if(children, [&](auto& child) {
        return !shouldAutomaticallyForwardAppearanceMethods() || !child->view_ || !child->view_->isDescendantOfView(view_.get());
    });
    return children;
}

/// The controller and, after it, those for parts of its view. Nobody is told what they know already.
void UIViewController::willChangeAppearance(bool appears, bool animated) {
    if (appears == (appearance_ == Coming || appearance_ == There)) return;
    const auto alive = strong(this);
    view();
    appearance_ = appears ? Coming : Going;
    if (appears && (isMovingToParentViewController() || isBeingPresented())) ignoreSecondTap();  // not when somebody comes back to it
    if (appears)
        viewWillAppear(animated);
    else
        viewWillDisappear(animated);
    for (auto& child : childrenInSight())
        if (!appears || !child->appearanceIsAnimated_ || child->transitionBringsIt_) child->willChangeAppearance(appears, animated);
}

void UIViewController::didChangeAppearance(bool appears, bool animated) {
    const auto alive = strong(this);
    willChangeAppearance(appears, animated);
    if (appearance_ != (appears ? Coming : Going)) return;
    appearance_ = appears ? There : Gone;
    if (appears)
        viewDidAppear(animated);
    else
        viewDidDisappear(animated);
    for (auto& child : childrenInSight())
        if (!appears || !child->appearanceIsAnimated_) child->didChangeAppearance(appears, animated);
}

static void postAppearance(const char* name, UIViewController* controller) {
    NSNotificationCenter::defaultCenter().post(name, strong(controller), {{UIViewControllerTitleKey, controller->title()}});
}

void UIViewController::viewDidAppear(bool) { postAppearance(UIViewControllerDidAppearNotification, this); }
void UIViewController::viewDidDisappear(bool) { postAppearance(UIViewControllerDidDisappearNotification, this); }

void UIViewController::beginAppearanceTransition(bool appearing, bool animated) {
    appearanceIsAnimated_ = animated;
    transitionBringsIt_ = appearing;
    willChangeAppearance(appearing, animated);
}

void UIViewController::endAppearanceTransition() {
    const auto animated = std::exchange(appearanceIsAnimated_, std::nullopt);
    if (animated) didChangeAppearance(appearance_ == Coming || appearance_ == There, *animated);
}

/// Whether a transition or its parent tells it, and not the coming and going of its view.
bool UIViewController::isInTransition() const {
    if (appearanceIsAnimated_) return true;
    if (!parent_) return false;
    return !parent_->shouldAutomaticallyForwardAppearanceMethods() ||
           (parent_->isInTransition() && view_ && view_->isDescendantOfView(parent_->view_.get()));
}

void UIViewController::viewMoves(bool comes, bool did) {
    if (isInTransition()) return;
    if (did)
        didChangeAppearance(comes, false);
    else
        willChangeAppearance(comes, false);
}

bool UIViewController::isBeingPresented() const { return presentation_ && presentation_->isComing_; }
bool UIViewController::isBeingDismissed() const { return presentation_ && presentation_->isGoing_; }

// Children

void UIViewController::addChildViewController(const std::shared_ptr<UIViewController>& added) {
    const auto child = added;
    if (child->parent_ == this) return;
    child->removeFromParentViewController();
    child->willMoveToParentViewController(this);
    child->parent_ = this;
    children_.push_back(child);
}

void UIViewController::removeFromParentViewController() {
    if (!parent_) return;
    const auto alive = strong(this);
    std::erase(std::exchange(parent_, nullptr)->children_, alive);
    didMoveToParentViewController(nullptr);
}

void UIViewController::willMoveToParentViewController(UIViewController* parent) {
    movingToParent_ = parent != nullptr;
    movingFromParent_ = !parent;
}

void UIViewController::didMoveToParentViewController(UIViewController*) { movingToParent_ = movingFromParent_ = false; }

void UIViewController::transitionFromViewController(const std::shared_ptr<UIViewController>& from,
                                                    const std::shared_ptr<UIViewController>& to, double duration, unsigned options,
                                                    const UIView::Changes& animations, UIView::Completion completion) {
    if (from->parent_ != this || to->parent_ != this)
        throw NSException("NSInvalidArgumentException", "a transition is between two children of one parent");
    if (const auto running = childTransition_) running->completeTransition(true);
    const auto container = from->view()->superview() ? from->view()->superview() : view();
    const bool isSeen = container->window() != nullptr;  // the first is told in any case: it may have heard that it will appear
    const bool dissolves = (options & UIViewAnimationOptionTransitionCrossDissolve) == UIViewAnimationOptionTransitionCrossDissolve;
    const std::weak_ptr<UIView> leaving = from->view(), coming = to->view();
    const double alpha = to->view()->alpha();
    const auto before = [=](auto& context) {
        context.containerView()->addSubview(coming.lock());
        if (dissolves) coming.lock()->setAlpha(0);
    };
    const auto changes = [=, &animations](auto&) {  // runs inside this call
        if (dissolves) coming.lock()->setAlpha(alpha);
        if (animations) animations();
    };
    const auto transition = childTransition_ =
        make<TransitionRunner>(TransitionRunner::Plan{.container = container,
                                                      .from = {from, from->view()->frame(), {}},
                                                      .to = {to, {}, to->view()->frame(), isSeen},
                                                      .animator = std::make_shared<BlockAnimator>(duration, options, before, changes),
                                                      .arrange =
                                                          [=](bool) {
                                                              if (const auto view = leaving.lock(); view && view != coming.lock())
                                                                  view->removeFromSuperview();
                                                          },
                                                      .conclude = weakly(this, [this, completion](bool completed) {
                                                          childTransition_ = nullptr;
                                                          if (completion) completion(completed);
                                                      })});
    transition->start();
}

// In a navigation controller

std::shared_ptr<UINavigationController> UIViewController::navigationController() const {
    for (UIViewController* around = parent_; around; around = around->parent_)
        if (auto* navigation = dynamic_cast<UINavigationController*>(around)) return backTo(navigation);
    return nullptr;
}

bool UIViewController::automaticallyAdjustsScrollViewInsets() const {
    const auto navigation = navigationController();
    return adjustsInsets_ && (!navigation || navigation->adjustsScrollViewInsetsOfChildren());
}

double UIViewController::topLayoutGuideLength() const {
    if (!view_) return 0;
    const auto navigation = navigationController();
    if (!navigation) return heightUnderStatusBar(*view_);
    const bool isInside = view_->isDescendantOfView(navigation->view_.get());
    const double top = isInside ? view_->convertRectToView(view_->bounds(), navigation->view_.get()).y : view_->frame().y;
    return std::max(navigation->bottomOfBars() - top, 0.0);
}

// Its size

UITraitCollection UIViewController::traitCollection() const {
    const auto presentation = outermost().presentationController();
    return presentation ? UITraitCollection::forSize(presentation->frameOfPresentedViewInContainerView().size())
                        : UIScreen::mainScreen().traitCollection();
}

void UIViewController::setPreferredContentSize(CGSize size) {
    if (preferredContentSize_ == size) return;
    preferredContentSize_ = size;
    if (presenting_) presentation_->containerView()->setNeedsLayout();
    if (auto around = parent_ ? parentViewController() : presentingViewController()) around->preferredContentSizeDidChangeForChild(*this);
}

// Over everything

UIViewController& UIViewController::outermost() const {
    const UIViewController* controller = this;
    while (controller->parent_) controller = controller->parent_;
    return const_cast<UIViewController&>(*controller);
}

std::shared_ptr<UIViewController> UIViewController::presentedViewController() const { return outermost().presented_; }

std::shared_ptr<UIViewController> UIViewController::presentingViewController() const {
    UIViewController* presenting = outermost().presenting_;
    return backTo(presenting);
}

std::shared_ptr<UIViewControllerTransitionCoordinator> UIViewController::transitionCoordinator() const {
    for (const UIViewController* around = this; around; around = around->parent_)
        if (around->childTransition_) return around->childTransition_->coordinator();
    const UIViewController& outer = outermost();
    for (const UIViewController* presented : {&outer, static_cast<const UIViewController*>(outer.presented_.get())})
        if (presented && presented->presentation_ && presented->presentation_->transition_)
            return presented->presentation_->transition_->coordinator();
    return nullptr;
}

const std::shared_ptr<UIPopoverPresentationController>& UIViewController::popoverPresentationController() {
    if (!popover_) popover_ = make<UIPopoverPresentationController>();
    return popover_;
}

std::shared_ptr<UIPresentationController> UIViewController::makePresentationController() {
    const auto delegate = presentationStyle_ == UIModalPresentationCustom ? transitioningDelegate.lock() : nullptr;
    if (auto own = delegate ? delegate->presentationControllerForPresentedViewController(*this) : nullptr) return own;
    const auto standard = UIPresentationController::forStyle(presentationStyle_);
    return std::dynamic_pointer_cast<UIPopoverPresentationController>(standard) ? popoverPresentationController() : standard;
}

/// The job runs when that transition has ended, unless this controller is gone by then.
void UIViewController::waitFor(UIPresentationController& moving, Job job) { moving.waiting_.push_back(weakly(this, std::move(job))); }

UIViewController* UIViewController::movingAmongPresented() const {
    UIViewController* above = presented_.get();
    while (above && !above->presentation_->isInTransition()) above = above->presented_.get();
    return above;
}

/// Also one that is only coming: its dismissal may be waiting already.
UIViewController* UIViewController::inTheWayOfPresenting(UIViewController& controller) {
    if (isBeingPresented()) return this;
    if (UIViewController* above = movingAmongPresented()) return above;
    return controller.isBeingPresented() || controller.isBeingDismissed() ? &controller : nullptr;
}

bool UIViewController::isHeldUp() const {
    const auto moving = heldUpBy_.lock();
    return moving && moving->isInTransition();
}

void UIViewController::presentViewController(const std::shared_ptr<UIViewController>& controller, bool animated, Job completion) {
    livesOn(mainQueue());
    UIViewController& presenter = outermost();
    const auto again = [=, this] { UIViewController::presentViewController(controller, animated, completion); };
    const UIViewController* moving = presenter.inTheWayOfPresenting(*controller);
    presenter.heldUpBy_ = controller->heldUpBy_ = moving ? moving->presentation_ : nullptr;
    if (moving) return waitFor(*moving->presentation_, again);

    const auto window = presenter.view()->window();
    const bool isTaken = presenter.presented_ || controller->presenting_ || controller->parent_ || controller.get() == &presenter;
    if (isTaken || !window || presenter.isBeingDismissed())
        return complain(Class(typeid(*this)).name() + " can't present " + controller->isa().name() +
                        (isTaken ? ": one of them is presenting or shown already" : ": its view is in no window, or is leaving it"));
    const auto presentation = controller->presentation_ = controller->makePresentationController();
    presentation->begin(*controller, presenter, *window);
    presenter.presented_ = controller;
    controller->presenting_ = &presenter;
    presentation->run(true, animated, *this, std::move(completion));
}

void UIViewController::dismissViewControllerAnimated(bool animated, Job completion) {
    livesOn(mainQueue());
    UIViewController& outer = outermost();
    const auto again = [=, this] { UIViewController::dismissViewControllerAnimated(animated, completion); };
    if (outer.isHeldUp()) return waitFor(*outer.heldUpBy_.lock(), again);  // it means the presentation that waits
    if (outer.presented_) return outer.dismiss(outer.presented_, animated, std::move(completion));
    const auto presenting = presentingViewController();
    if (presenting && presenting->isHeldUp()) return presenting->dismiss(strong(&outer), animated, std::move(completion));  // not the next
    if (presenting) presenting->dismissViewControllerAnimated(animated, std::move(completion));
}

/// That one, with all that it has presented, and never another one: however often it is asked for.
void UIViewController::dismiss(const std::shared_ptr<UIViewController>& presented, bool animated, Job completion) {
    const auto leaving = presented;
    if (!leaving || leaving != presented_) {
        if (completion) completion();
        return;
    }
    if (const UIViewController* moving = movingAmongPresented())
        return waitFor(*moving->presentation_, [=, this, later = std::weak_ptr(leaving)] { dismiss(later.lock(), animated, completion); });
    const auto presentation = leaving->presentation_;
    if (leaving->presented_) {  // it comes into sight only to go, and isn't told of that
        presentation->isGoing_ = true;
        leaving->beginAppearanceTransition(false, animated);
        leaving->dismiss(leaving->presented_, false, nullptr);
    }
    presentation->run(false, animated, *this, std::move(completion));
}

void UIViewController::tearDownPresented() {
    while (const auto presentation = presented_ ? presented_->presentation_ : nullptr) presentation->tearDown();
}

void UIViewController::leavePresenter() {
    if (presenting_) std::exchange(presenting_, nullptr)->presented_ = nullptr;
}

// Turning

unsigned UIViewController::supportedInterfaceOrientations() const {
    return UIDevice::current().idiom == UIDevice::Pad ? UIInterfaceOrientationMaskAll : UIInterfaceOrientationMaskAllButUpsideDown;
}

void UIViewController::viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) {
    const auto children = children_;
    for (auto& child : children) child->viewWillTransitionToSize(size, coordinator);
}

}  // namespace dulm
