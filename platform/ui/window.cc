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
    rootViewController_->viewWillAppear(false);
    insertSubview(view, 0);
    rootViewController_->viewDidAppear(false);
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
    layer_->setFrame(bounds());
    RunLoop::current().observe(RunLoop::BeforeWaiting, this, [this] { layoutIfNeeded(); });
}

CGRect UIScreen::bounds() const { return {0, 0, UIDevice::current().screenWidth, UIDevice::current().screenHeight}; }

void UIScreen::layoutIfNeeded() {
    constexpr int mostRounds = 10;  // layouts that ask for another; a circle of them must not stop the program
    for (int round = 0; round < mostRounds && layer_->needsLayoutBelow(); ++round) layer_->layoutIfNeeded();
}

void UIScreen::draw() {
    layoutIfNeeded();
    if (!sheet_) sheet_ = std::make_unique<CGContext>(bounds().size(), scale());
    sheet_->fill(bounds(), UIColor::blackColor());
    LayerPainter(*sheet_, scale(), bounds()).paint(*layer_, {});
}

std::shared_ptr<UIImage> UIScreen::picture() {
    draw();
    return sheet_->image();
}

}  // namespace dulm
