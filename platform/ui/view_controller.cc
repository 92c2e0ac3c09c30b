#include "platform/ui/view_controller.h"

namespace dulm {

UIViewController::~UIViewController() {
    if (view_) view_->controller_ = nullptr;
    for (auto& child : children_) child->parent_ = nullptr;
    if (presented_) presented_->presenting_ = nullptr;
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

/// The controller and, after it, those for parts of its view.
void UIViewController::tellAppearance(Appearance call, bool animated) {
    const auto alive = strong(this);
    (this->*call)(animated);
    const auto children = children_;
    for (auto& child : children)
        if (child->isViewLoaded() && child->view_->isDescendantOfView(view_.get())) child->tellAppearance(call, animated);
}

/// Whether a transition tells it, and not the coming and going of its view.
bool UIViewController::isInTransition() const {
    const UIViewController* controller = this;
    while (controller && !controller->inTransition_) controller = controller->parent_;
    return controller;
}

void UIViewController::viewMoves(bool comes, bool did) {
    if (isInTransition()) return;
    if (did)
        comes ? viewDidAppear(false) : viewDidDisappear(false);
    else
        comes ? viewWillAppear(false) : viewWillDisappear(false);
}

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

void UIViewController::setPreferredContentSize(CGSize size) {
    if (preferredContentSize_ == size) return;
    preferredContentSize_ = size;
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
    const UIViewController& outer = outermost();
    const auto transition = outer.transition_ || !outer.presented_ ? outer.transition_ : outer.presented_->transition_;
    return transition ? transition->coordinator : nullptr;
}

/// How a controller comes when it has no way of its own: from below, and back there.
class SlidingUp : public UIViewControllerAnimatedTransitioning {
public:
    double transitionDuration(UIViewControllerContextTransitioning&) override { return 0.4; }
    void animateTransition(const std::shared_ptr<UIViewControllerContextTransitioning>& context) override {
        const auto moving = context->isPresentation ? context->toView : context->fromView;
        const CGRect place = context->finalFrame, below = place.movedBy(0, context->containerView->bounds().height);
        if (context->isPresentation) {
            moving->setFrame(below);
            context->containerView->addSubview(moving);
        }
        UIView::animateWithDuration(
            transitionDuration(*context), [&] { moving->setFrame(context->isPresentation ? place : below); },
            [context](bool) { context->completeTransition(!context->transitionWasCancelled()); });
    }
};

static bool coversAll(UIModalPresentationStyle style) {
    return style == UIModalPresentationFullScreen || style == UIModalPresentationPageSheet || style == UIModalPresentationCurrentContext;
}

void UIViewController::presentViewController(const std::shared_ptr<UIViewController>& controller, bool animated, Job completion) {
    livesOn(mainQueue());
    UIViewController& presenter = outermost();
    const auto window = presenter.view()->window();
    if (!window || presenter.presented_ || controller->presenting_)
        return complain(Class(typeid(*this)).name() + " can't present " + controller->isa().name() +
                        (window ? ": one of them is presenting or presented already" : ": its view is in no window"));
    presenter.presented_ = controller;
    controller->presenting_ = &presenter;
    controller->container_ = make<UIView>(window->bounds());
    controller->container_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    window->addSubview(controller->container_);
    controller->runTransition(true, animated, std::move(completion));
}

void UIViewController::dismissViewControllerAnimated(bool animated, Job completion) {
    livesOn(mainQueue());
    UIViewController& inner = outermost();
    if (!inner.presented_) {  // then it is the one to go
        if (const auto presenting = presentingViewController()) presenting->dismissViewControllerAnimated(animated, std::move(completion));
        return;
    }
    const auto leaving = inner.presented_;
    if (leaving->transition_) {  // it is still coming
        leaving->transition_->coordinator->animateAlongsideTransition({}, [this, alive = strong(this), animated, completion](auto&) {
            mainQueue()->async([this, alive, animated, completion] { dismissViewControllerAnimated(animated, completion); });
        });
        return;
    }
    if (leaving->presented_) leaving->dismissViewControllerAnimated(false);
    leaving->runTransition(false, animated, std::move(completion));
}

/// Of a presented controller: it comes or goes.
void UIViewController::runTransition(bool comes, bool animated, Job completion) {
    const auto self = strong(this), presenter = strong(presenting_);
    const auto& from = comes ? presenter : self;
    const auto& to = comes ? self : presenter;
    const bool covers = coversAll(modalPresentationStyle);
    for (auto& controller : {presenter, self}) controller->inTransition_ = true;

    auto context = make<UIViewControllerContextTransitioning>();
    context->containerView = container_;
    context->fromViewController = from;
    context->toViewController = to;
    context->fromView = from->view();
    context->toView = to->view();
    context->finalFrame = container_->bounds();
    context->isPresentation = comes;
    context->coordinator = make<UIViewControllerTransitionCoordinator>();
    transition_ = context;

    if (covers || !comes) from->tellAppearance(&UIViewController::viewWillDisappear, animated);
    if (covers || comes) to->tellAppearance(&UIViewController::viewWillAppear, animated);
    if (covers && !comes && covered_) covered_->insertSubview(presenter->view(), 0);

    const auto delegate = transitioningDelegate.lock();
    std::shared_ptr<UIViewControllerAnimatedTransitioning> animator;
    if (delegate)
        animator = comes ? delegate->animationControllerForPresentedController(*self, *presenter)
                         : delegate->animationControllerForDismissedController(*self);
    if (!animator) animator = std::make_shared<SlidingUp>();
    context->coordinator->transitionDuration = animated ? animator->transitionDuration(*context) : 0;

    context->whenComplete = [=, this, completion = std::move(completion)](bool did) {
        const bool isThere = comes == did;
        transition_ = nullptr;
        if (isThere && covers) {
            covered_ = presenter->view()->superview();
            presenter->view()->removeFromSuperview();
        }
        if (!isThere) {
            view()->removeFromSuperview();
            container_->removeFromSuperview();
            presenter->presented_ = nullptr;
            presenting_ = nullptr;
        }
        if (!did) {  // all as it was
            if (covers || comes) to->tellAppearance(&UIViewController::viewWillDisappear, animated);
            if (covers || !comes) from->tellAppearance(&UIViewController::viewWillAppear, animated);
        }
        const auto& gone = did ? from : to;
        const auto& shown = did ? to : from;
        if (covers || !isThere) gone->tellAppearance(&UIViewController::viewDidDisappear, animated);
        if (covers || isThere) shown->tellAppearance(&UIViewController::viewDidAppear, animated);
        for (auto& controller : {presenter, self}) controller->inTransition_ = false;
        UIScreen::mainScreen().updateStatusBar();
        if (animated) animator->animationEnded(did);
        context->coordinator->end(!did);
        if (completion) completion();
    };
    if (animated) {
        animator->animateTransition(context);
        context->coordinator->run();
        return;
    }
    if (comes) {
        view()->setFrame(context->finalFrame);
        container_->addSubview(view());
    }
    context->coordinator->run();
    context->completeTransition(true);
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
