#include "ui/kit/navigation/navigation_controller.h"

#include "ui/kit/navigation/thick_child_controller.h"
#include "ui/kit/navigation/thin_child_controller.h"
#include "ui/kit/navigation/transitions/transition.h"
#include "ui/kit/navigation/transitions/transition_context.h"

namespace dulm {

template <class T>
static bool isAmong(const std::vector<T>& all, const T& one) {
    return std::find(all.begin(), all.end(), one) != all.end();
}

FUENavigationController::FUENavigationController(Controller rootViewController, FUENavigationStyleRef navigationStyle)
    : rootToPush_(std::move(rootViewController)) {
    setNavigationStyle(std::move(navigationStyle));
}

void FUENavigationController::didMake() {
    UINavigationController::didMake();
    UINavigationController::setNavigationBarHidden(true, false);
    UINavigationController::setDelegate(weak(this));
    if (const auto root = std::exchange(rootToPush_, nullptr)) pushViewController(root, false);
}

std::shared_ptr<FUENavigationController> FUENavigationController::around(const UIViewController& screen) {
    return std::dynamic_pointer_cast<FUENavigationController>(screen.navigationController());
}

void FUENavigationController::setNavigationStyle(FUENavigationStyleRef style) {
    navigationStyle_ = style ? std::move(style) : FUENavigationStyle::defaultStyle();
}

// Requests

/// The system refuses any other, with a complaint.
static bool canBeStack(const UINavigationController::Controllers& stack, const UIViewController* owner) {
    return std::all_of(stack.begin(), stack.end(), [&](auto& screen) {
        return screen && screen.get() != owner && std::count(stack.begin(), stack.end(), screen) == 1;
    });
}

void FUENavigationController::pushViewController(const Controller& controller, bool animated, Value operationContext) {
    if (shouldQueueTransition())
        return transitionQueue_.push_back([=, this] { pushViewController(controller, animated, operationContext); });
    Controllers stack = viewControllers();
    stack.push_back(controller);
    if (!canBeStack(stack, this)) return UINavigationController::pushViewController(controller, animated);

    const auto alive = strong(this);
    beginChange(controller, UINavigationControllerOperationPush, animated, std::move(operationContext));
    childControllers_.push_back(wrap(controller, stack.size()));
    UINavigationController::pushViewController(controller, animated);
    runHeaderTransition();
}

UINavigationController::Controller FUENavigationController::popViewControllerAnimated(bool animated, Value operationContext) {
    if (shouldQueueTransition()) {
        transitionQueue_.push_back([=, this] { popViewControllerAnimated(animated, operationContext); });
        return nullptr;
    }
    const size_t count = viewControllers().size();
    return count < 2 ? nullptr : popDownTo(count - 1, animated, std::move(operationContext)).back();
}

UINavigationController::Controllers FUENavigationController::popToViewController(const Controller& controller, bool animated) {
    if (shouldQueueTransition()) {
        transitionQueue_.push_back([=, this] { popToViewController(controller, animated); });
        return {};
    }
    const Controllers& stack = viewControllers();
    return popDownTo(size_t(std::find(stack.begin(), stack.end(), controller) - stack.begin()) + 1, animated, {});
}

UINavigationController::Controllers FUENavigationController::popToRootViewControllerAnimated(bool animated) {
    if (!shouldQueueTransition()) return popDownTo(1, animated, {});
    transitionQueue_.push_back([=, this] { popToRootViewControllerAnimated(animated); });
    return {};
}

UINavigationController::Controllers FUENavigationController::popDownTo(size_t count, bool animated, Value operationContext) {
    if (count >= viewControllers().size()) return {};
    const auto alive = strong(this);
    const Controller to = viewControllers()[count - 1];
    beginChange(to, UINavigationControllerOperationPop, animated, std::move(operationContext));
    childControllers_.resize(count);
    Controllers popped = UINavigationController::popToViewController(to, animated);
    runHeaderTransition();
    return popped;
}

void FUENavigationController::setViewControllers(Controllers controllers, bool animated) {
    if (shouldQueueTransition()) return transitionQueue_.push_back([=, this] { setViewControllers(controllers, animated); });
    if (!canBeStack(controllers, this)) return UINavigationController::setViewControllers(controllers, animated);

    const auto alive = strong(this);
    const Controller to = controllers.empty() ? nullptr : controllers.back();
    auto operation = isAmong(controllers, topViewController()) ? UINavigationControllerOperationPop : UINavigationControllerOperationPush;
    if (to == topViewController()) operation = UINavigationControllerOperationNone;
    beginChange(to, operation, animated, {});
    Children children;
    for (auto& screen : controllers) children.push_back(wrap(screen, children.size() + 1));
    childControllers_ = std::move(children);
    UINavigationController::setViewControllers(std::move(controllers), animated);
    runHeaderTransition();
}

bool FUENavigationController::accessibilityPerformEscape() {
    // Whoever reads the header hasn't asked the screen yet, which may know a shorter way.
    if (const auto screen = topViewController(); screen && screen->accessibilityPerformEscape()) return true;
    if (viewControllers().size() < 2) return false;
    popViewControllerAnimated(true);
    return true;
}

bool FUENavigationController::wrapsThinly(UIViewController* screen) const {
    return shouldSpecialCaseFUEHeaderViewController && FUEThinNavigationChildController::viewControllerCanBeThinlyWrapped(screen);
}

FUENavigationController::Child FUENavigationController::wrap(const Controller& screen, size_t depth) const {
    if (wrapsThinly(screen.get())) return make<FUEThinNavigationChildController>(screen);
    return make<FUEThickNavigationChildController>(screen, *navigationStyle_, depth);
}

// One change

/// Before any screen is asked anything, for its answer may be another request.
void FUENavigationController::beginChange(Controller to, UINavigationControllerOperation operation, bool animated, Value operationContext) {
    livesOn(mainQueue());
    change_ = Change{topViewController(), std::move(to), operation, animated, std::move(operationContext), childControllers_};
}

void FUENavigationController::runHeaderTransition() {
    Change& change = *change_;
    auto coordinator = transitionCoordinator();
    const auto theirContainer = coordinator ? coordinator->containerView() : nullptr;
    // One of a presentation around this controller says nothing about this change.
    if (!theirContainer || !theirContainer->isDescendantOfView(view().get())) coordinator = nullptr;
    change.headerAnimator = navigationControllerHeaderAnimationControllerForOperation(*this, change.operation, change.operationContext,
                                                                                      change.from.get(), change.to.get());
    change.headerContext = make<FUETransitionContext>(change.from, change.to, coordinator ? theirContainer : view());

    if (!change.animated) animateHeaders();
    if (coordinator) {
        const UIViewControllerTransitionCoordinator::Along along = weakly(this, [this](auto&) { animateHeaders(); });
        coordinator->animateAlongsideTransition(change.animated ? along : nullptr,
                                                weakly(this, [this](auto& ended) { completeChange(!ended.isCancelled()); }));
    } else if (change.animated) {
        // The stack has changed, and nothing can take that back.
        const double duration = change.headerAnimator ? change.headerAnimator->transitionDuration(*change.headerContext) : 0;
        UIView::animateWithDuration(
            duration, [this] { animateHeaders(); }, weakly(this, [this](bool) { completeChange(true); }));
    } else {
        completeChange(true);
    }
}

void FUENavigationController::animateHeaders() {
    if (change_->headerAnimator) change_->headerAnimator->animateTransition(change_->headerContext);
}

void FUENavigationController::completeChange(bool finished) {
    Change& change = *change_;
    if (change.headerAnimator) change.headerAnimator->animationEnded(finished);
    closeDroppedChildren(finished);
    if (!finished) {
        transitionQueue_.clear();
        transitionController_->transitionWasCancelled();
    } else if (const auto child = currentChildController()) {
        child->updatePrimaryScrollView();
        child->reparentHeaderIfNeeded();
    }
    setNeedsStatusBarAppearanceUpdate();

    // The system says both or neither: neither while this controller is out of sight, or when the top screen stays.
    if (change.to && !change.willShowCalled) {
        navigationControllerWillShowViewController(*this, *change.to, change.animated);
        if (finished) navigationControllerDidShowViewController(*this, *change.to, change.animated);
    }
    const auto ended = std::exchange(change_, std::nullopt);
    scheduleNextTransition();
}

void FUENavigationController::closeDroppedChildren(bool finished) {
    Children others = std::exchange(change_->childrenBefore, {});
    if (!finished) std::swap(others, childControllers_);
    for (auto& child : others)
        if (!isAmong(childControllers_, child)) child->close();
}

void FUENavigationController::scheduleNextTransition() {
    if (transitionQueue_.empty()) return;
    processingTransitionQueue_ = true;
    mainQueue()->async(weakly(this, [this] {
        processingTransitionQueue_ = false;
        while (!transitionQueue_.empty() && !shouldQueueTransition()) {  // a request may turn out to change nothing
            const Job next = std::move(transitionQueue_.front());
            transitionQueue_.pop_front();
            next();
        }
    }));
}

// Headers

static std::shared_ptr<FUENavigationChildController> childAmong(const std::vector<std::shared_ptr<FUENavigationChildController>>& children,
                                                                const UIViewController& screen) {
    const auto found =
        std::find_if(children.begin(), children.end(), [&](auto& child) { return child->viewController().get() == &screen; });
    return found == children.end() ? nullptr : *found;
}

FUENavigationController::Child FUENavigationController::childControllerForViewController(const UIViewController& screen) const {
    const Child child = childAmong(childControllers_, screen);
    return child || !change_ ? child : childAmong(change_->childrenBefore, screen);
}

std::shared_ptr<UIView> FUENavigationController::headerViewForViewController(const UIViewController& screen) const {
    const Child child = childControllerForViewController(screen);
    return child ? child->headerView() : nullptr;
}

std::shared_ptr<FUENavigationHeaderView> FUENavigationController::kitHeaderViewForViewController(const UIViewController& screen) const {
    return std::dynamic_pointer_cast<FUENavigationHeaderView>(headerViewForViewController(screen));
}

std::shared_ptr<UIView> FUENavigationController::outgoingHeaderViewForViewController(const UIViewController& screen) const {
    const Child before = change_ ? childAmong(change_->childrenBefore, screen) : nullptr;
    return before ? before->headerView() : headerViewForViewController(screen);
}

void FUENavigationController::reparentHeaderForViewControllerIfNeeded(const UIViewController& screen) {
    if (const Child child = childControllerForViewController(screen)) child->reparentHeaderIfNeeded();
}

void FUENavigationController::setNeedsNavigationStyleUpdate() {
    const Child child = currentChildController();
    auto own = child ? fue_customization(*child->viewController())->navigationStyle() : nullptr;
    if (!own) return;
    navigationStyle_ = std::move(own);
    child->updateNavigationStyle();
}

void FUENavigationController::setNeedsPrimaryScrollViewUpdate() {
    if (const Child child = currentChildController()) child->updatePrimaryScrollView();
}

void FUENavigationController::setNeedsSecondaryScrollViewsUpdate() {
    if (const Child child = currentChildController()) child->updateSecondaryScrollViews();
}

void FUENavigationController::setNeedsBannerViewUpdate() {
    const Controller top = topViewController();
    if (const auto header = top ? kitHeaderViewForViewController(*top) : nullptr)
        header->setBannerView(fue_customization(*top)->navigationBannerView());
}

void FUENavigationController::setShouldAdjustHeaderForScrollViewChanges(bool should) {
    if (const Child child = currentChildController()) child->setShouldAdjustHeaderForScrollViewChanges(should);
}

bool FUENavigationController::isNavigationBarHidden() const {
    const Child child = currentChildController();
    return child && child->isHeaderViewHidden();
}

void FUENavigationController::setNavigationBarHidden(bool hidden, bool animated) {
    if (const Child child = currentChildController()) child->setHeaderViewHidden(hidden, animated);
}

// As its own delegate

void FUENavigationController::setDelegate(std::weak_ptr<UINavigationControllerDelegate> delegate) {
    externalDelegate_ = std::move(delegate);
    if (externalDelegate_.lock().get() == this) externalDelegate_ = {};
}

std::shared_ptr<FUENavigationControllerDelegate> FUENavigationController::externalKitDelegate() const {
    return orStandardAnswers<FUENavigationControllerDelegate>(externalDelegate_.lock());
}

void FUENavigationController::navigationControllerWillShowViewController(UINavigationController&, UIViewController& screen, bool animated) {
    if (change_ && change_->to.get() == &screen) change_->willShowCalled = true;
    if (const Child child = childControllerForViewController(screen)) {
        child->reparentHeaderIfNeeded();
        child->willShowViewController();
    }
    if (const auto told = externalDelegate_.lock()) told->navigationControllerWillShowViewController(*this, screen, animated);
    transitionController_->navigationControllerWillShowViewController(*this, screen, animated);
}

void FUENavigationController::navigationControllerDidShowViewController(UINavigationController&, UIViewController& screen, bool animated) {
    // Before the delegate, which may start the next change.
    transitionController_->navigationControllerDidShowViewController(*this, screen, animated);
    if (const auto told = externalDelegate_.lock()) told->navigationControllerDidShowViewController(*this, screen, animated);
}

std::optional<unsigned> FUENavigationController::navigationControllerSupportedInterfaceOrientations(const UINavigationController&) {
    const auto asked = orStandardAnswers<UINavigationControllerDelegate>(externalDelegate_.lock());
    return asked->navigationControllerSupportedInterfaceOrientations(*this).value_or(UIInterfaceOrientationMaskAll);
}

std::optional<UIInterfaceOrientation> FUENavigationController::navigationControllerPreferredInterfaceOrientationForPresentation(
    const UINavigationController&) {
    const auto asked = orStandardAnswers<UINavigationControllerDelegate>(externalDelegate_.lock());
    return asked->navigationControllerPreferredInterfaceOrientationForPresentation(*this).value_or(interfaceOrientation());
}

UITransitionAnimator FUENavigationController::navigationControllerAnimationControllerForOperation(UINavigationController&,
                                                                                                  UINavigationControllerOperation operation,
                                                                                                  UIViewController& from,
                                                                                                  UIViewController& to) {
    const auto asked = orStandardAnswers<UINavigationControllerDelegate>(externalDelegate_.lock());
    auto animator = asked->navigationControllerAnimationControllerForOperation(*this, operation, from, to);
    const Value context = change_ ? change_->operationContext : Value();
    if (!animator) animator = navigationControllerAnimationControllerForOperationContext(*this, operation, context, from, to);
    if (change_) change_->contentAnimator = animator;
    return animator;
}

UITransitionAnimator FUENavigationController::navigationControllerAnimationControllerForOperationContext(
    UINavigationController&, UINavigationControllerOperation operation, const Value& context, UIViewController& from,
    UIViewController& to) {
    if (auto own = externalKitDelegate()->navigationControllerAnimationControllerForOperationContext(*this, operation, context, from, to))
        return own;
    return transitionController_->navigationControllerAnimationControllerForOperationContext(*this, operation, context, from, to);
}

UITransitionAnimator FUENavigationController::navigationControllerHeaderAnimationControllerForOperation(
    UINavigationController&, UINavigationControllerOperation operation, const Value& context, UIViewController* from,
    UIViewController* to) {
    const UITransitionAnimator content = change_ ? change_->contentAnimator : nullptr;
    if (wrapsThinly(from) && wrapsThinly(to) && !std::dynamic_pointer_cast<FUETransition>(content)) return nullptr;
    if (auto own = externalKitDelegate()->navigationControllerHeaderAnimationControllerForOperation(*this, operation, context, from, to))
        return own;
    if (FUETransitionController::componentOptionsForTransition(content) & FUETransitionComponentHeader) return nullptr;
    return transitionController_->navigationControllerHeaderAnimationControllerForOperation(*this, operation, context, from, to);
}

UITransitionInteractor FUENavigationController::navigationControllerInteractionControllerForAnimationController(
    UINavigationController&, const UITransitionAnimator& animator) {
    const auto asked = orStandardAnswers<UINavigationControllerDelegate>(externalDelegate_.lock());
    auto leader = asked->navigationControllerInteractionControllerForAnimationController(*this, animator);
    if (!leader) leader = transitionController_->navigationControllerInteractionControllerForAnimationController(*this, animator);
    const auto transition = std::dynamic_pointer_cast<FUETransition>(animator);
    if (transition && leader && leader != transition) transition->associatedInteractiveTransition = leader;
    return leader;
}

// The view and the status bar

void FUENavigationController::viewDidLoad() {
    UINavigationController::viewDidLoad();
    interactivePopGestureRecognizer()->setEnabled(false);  // the transitions bring their own
}

/// A form sheet on a tablet doesn't lie under the status bar, so its header leaves no room for that.
void FUENavigationController::viewWillAppear(bool animated) {
    UINavigationController::viewWillAppear(animated);
    const Child child = currentChildController();
    if (!child) return;
    const auto style = fue_internalNavigationStyle(*child->viewController());
    const bool isPanel = presentingViewController() && modalPresentationStyle() == UIModalPresentationFormSheet && FUEIsPad();
    if (!isPanel && (!style || style->statusBarBehavior == FUENavigationStyle::StatusBarCovered)) return;
    navigationStyle_->statusBarBehavior = FUENavigationStyle::StatusBarAbsent;
    child->updateNavigationStyle();
}

UIStatusBarStyle FUENavigationController::preferredStatusBarStyle() const {
    const Child child = currentChildController();
    return child ? child->preferredStatusBarStyle() : UIStatusBarStyleDefault;
}

UIStatusBarAnimation FUENavigationController::preferredStatusBarUpdateAnimation() const {
    const Child child = currentChildController();
    return child ? child->preferredStatusBarUpdateAnimation() : UIStatusBarAnimationNone;
}

bool FUENavigationController::prefersStatusBarHidden() const {
    const Child child = currentChildController();
    return child && child->prefersStatusBarHidden();
}

}  // namespace dulm
