#include "platform/ui/window.h"

#include "platform/system/notification_center.h"
#include "platform/ui/layer_painter.h"
#include "platform/ui/touch_screen.h"
#include "platform/ui/view_controller.h"

namespace dulm {

UIWindow::UIWindow(const CGRect& frame) : UIView(frame.isEmpty() ? UIScreen::mainScreen().bounds() : frame) { UIView::setHidden(true); }

void UIWindow::setRootViewController(std::shared_ptr<UIViewController> controller) {
    if (rootViewController_ == controller) return;
    if (rootViewController_ && rootViewController_->isViewLoaded()) rootViewController_->view()->removeFromSuperview();
    rootViewController_ = std::move(controller);
    if (rootViewController_ && !isHidden()) showRoot();
}

void UIWindow::showRoot() {
    const auto view = rootViewController_->view();
    view->setFrame(bounds());
    view->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    insertSubview(view, 0);
    UIScreen::mainScreen().updateStatusBar();
}

void UIWindow::setWindowLevel(double level) {
    layer()->setZPosition(level);
    auto& windows = UIScreen::mainScreen().windows_;
    std::stable_sort(windows.begin(), windows.end(), [](auto& a, auto& b) { return a->windowLevel() < b->windowLevel(); });
}

void UIWindow::setHidden(bool hidden) {
    livesOn(mainQueue());
    if (hidden == isHidden()) return;
    const auto alive = strong(this);
    UIView::setHidden(hidden);
    UIScreen& screen = UIScreen::mainScreen();
    if (hidden) {
        std::erase(screen.windows_, alive);
        layer()->removeFromSuperlayer();
    } else {
        auto above =
            std::find_if(screen.windows_.begin(), screen.windows_.end(), [&](auto& other) { return other->windowLevel() > windowLevel(); });
        screen.windows_.insert(above, alive);
        screen.layer()->addSublayer(layer());
        if (rootViewController_ && !rootViewController_->view()->superview()) showRoot();
    }
    NSNotificationCenter::defaultCenter().post(hidden ? UIWindowDidBecomeHiddenNotification : UIWindowDidBecomeVisibleNotification, alive);
    if (hidden && isKeyWindow() && !screen.windows_.empty()) screen.windows_.back()->makeKeyWindow();
}

void UIWindow::makeKeyAndVisible() {
    setHidden(false);
    makeKeyWindow();
}

void UIWindow::makeKeyWindow() {
    if (isKeyWindow()) return;
    const auto alive = strong(this);
    const auto old = std::exchange(UIScreen::mainScreen().keyWindow_, alive).lock();
    auto& center = NSNotificationCenter::defaultCenter();
    if (old) {
        old->resignKeyWindow();
        center.post(UIWindowDidResignKeyNotification, old);
    }
    becomeKeyWindow();
    center.post(UIWindowDidBecomeKeyNotification, alive);
}

bool UIWindow::isKeyWindow() const { return UIScreen::mainScreen().keyWindow().get() == this; }

void UIWindow::sendEvent(const UIEvent& event) { UITouchScreen::current().deliver(event); }

// The screen

void UIScreen::didMake() {
    livesOn(mainQueue());
    layer_->setFrame(bounds());
    RunLoop::current().observe(RunLoop::BeforeWaiting, this, [this] { layoutIfNeeded(); });
}

CGRect UIScreen::bounds() const {
    const UIDevice& device = UIDevice::current();
    return isLandscape(orientation_) ? CGRect(0, 0, device.screenHeight, device.screenWidth)
                                     : CGRect(0, 0, device.screenWidth, device.screenHeight);
}

void UIScreen::layoutIfNeeded() {
    constexpr int mostRounds = 10;  // layouts that ask for another; a circle of them must not stop the program
    for (int round = 0; round < mostRounds && layer_->needsLayoutBelow(); ++round) layer_->layoutIfNeeded();
}

/// Who is asked about the status bar and the orientation.
std::shared_ptr<UIViewController> UIScreen::frontController() const {
    const auto window = keyWindow() ? keyWindow() : windows_.empty() ? nullptr : windows_.front();
    auto controller = window ? window->rootViewController() : nullptr;
    while (controller && controller->presentedViewController()) controller = controller->presentedViewController();
    return controller;
}

void UIScreen::updateStatusBar() {
    auto controller = frontController();
    if (!controller) return;
    while (const auto inner = controller->childViewControllerForStatusBar()) controller = inner;
    statusBarHidden_ = controller->prefersStatusBarHidden();
    statusBarStyle_ = controller->preferredStatusBarStyle();
}

bool UIScreen::rotate(UIInterfaceOrientation to) {
    livesOn(mainQueue());
    if (to == orientation_) return true;
    const auto front = frontController();
    if (front && (!front->shouldAutorotate() || !(front->supportedInterfaceOrientations() & 1u << to))) return false;

    const UIInterfaceOrientation before = orientation_;
    const CGRect old = bounds();
    orientation_ = to;
    const auto coordinator = make<UIViewControllerTransitionCoordinator>();
    coordinator->transitionDuration = rotationDuration;
    std::vector<std::shared_ptr<UIViewController>> controllers;
    const auto windows = windows_;
    for (auto& window : windows)
        for (auto controller = window->rootViewController(); controller; controller = controller->presentedViewController())
            controllers.push_back(controller);
    for (auto& controller : controllers) controller->viewWillTransitionToSize(bounds().size(), *coordinator);
    layer_->setFrame(bounds());
    UIView::animateWithDuration(
        rotationDuration,
        [&] {
            for (auto& window : windows)
                if (window->frame() == old) window->setFrame(bounds());
            for (auto& controller : controllers) controller->willAnimateRotationToInterfaceOrientation(to, rotationDuration);
            layoutIfNeeded();
        },
        [controllers, coordinator, before](bool) {
            for (auto& controller : controllers) controller->didRotateFromInterfaceOrientation(before);
            coordinator->end(false);
        });
    coordinator->run();
    UIApplication::sharedApplication().interfaceIsLandscape = isLandscape(to);
    NSNotificationCenter::defaultCenter().post(UIApplicationDidChangeStatusBarOrientationNotification);
    return true;
}

std::vector<CGRect> UIScreen::draw() {
    layoutIfNeeded();
    const CGRect all = bounds();
    LayerDamage damage(all);
    std::vector<CGRect> parts = damage.look(*layer_);
    if (!sheet_ || sheetSize_ != all.size()) {
        sheet_ = std::make_unique<CGContext>(all.size(), scale());
        sheetSize_ = all.size();
        parts = {all};
    }
    for (auto& part : parts) {
        sheet_->saveState();
        sheet_->clip(part);
        sheet_->fill(part, UIColor::blackColor());
        LayerPainter(*sheet_, scale(), part).paint(*layer_, {});
        sheet_->restoreState();
    }
    return parts;
}

std::shared_ptr<UIImage> UIScreen::picture() {
    draw();
    return sheet_->image();
}

}  // namespace dulm
