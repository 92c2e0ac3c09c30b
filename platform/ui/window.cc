/*
 * Keeps the visible windows of the main screen in order, decides which one is key, and lays out,
 * turns and draws the screen's layer tree. Windows enter and leave the screen's `windows_` list
 * through `setHidden`, and the list stays sorted by level from back to front. Showing a root
 * controller or changing the key window ends in `frontDidChange`, which asks the front controller
 * about the status bar and then about the orientation. Layout runs before the run loop waits, and
 * again at the start of `draw` and `picture`, so that neither works on stale frames.
 */
#include "platform/ui/window.h"

#include "platform/system/notification_center.h"
#include "platform/ui/layer_painter.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/ui/system_views/keyboard_layer.h"
#include "platform/ui/system_views/status_bar_layer.h"
#include "platform/ui/system_views/system_windows.h"
#include "platform/ui/touch_screen.h"
#include "platform/ui/view_controller.h"

namespace dulm {

constexpr double statusBarThickness = 20, keyboardLevel = 1e7;

// Both limits are inclusive: 736 by 414 gives a regular width and a compact height.
UITraitCollection UITraitCollection::forSize(CGSize size) {
    constexpr double leastRegularWidth = 736, leastRegularHeight = 480;
    const auto classOf = [](bool isRegular) { return isRegular ? UIUserInterfaceSizeClassRegular : UIUserInterfaceSizeClassCompact; };
    return {classOf(size.width >= leastRegularWidth), classOf(size.height >= leastRegularHeight)};
}

// Hidden through the base method, so that the window joins no list and posts nothing until
// `setHidden(false)` is called.
UIWindow::UIWindow(const CGRect& frame) : UIView(frame.isEmpty() ? UIScreen::mainScreen().bounds() : frame) { UIView::setHidden(true); }

// The old controller's view is taken out only if it has been loaded. The new one is shown at once
// in a visible window; in a hidden one it waits for `setHidden(false)`.
void UIWindow::setRootViewController(std::shared_ptr<UIViewController> controller) {
    if (rootViewController_ == controller) return;
    if (const auto old = rootViewController_; old && old->isViewLoaded()) {
        old->tearDownPresented();
        old->view()->removeFromSuperview();
    }
    rootViewController_ = std::move(controller);
    if (rootViewController_ && !isHidden()) showRoot();
}

// Needs a root controller. Its view goes in at index 0, behind whatever else the window holds, and
// the mask lets it follow the window's size.
void UIWindow::showRoot() {
    const auto view = rootViewController_->view();
    view->setFrame(bounds());
    view->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    insertSubview(view, 0);
    UIScreen::mainScreen().frontDidChange();
}

// The sort is stable, so windows of equal level keep their order. A hidden window isn't in the
// list and finds its place when it is shown.
void UIWindow::setWindowLevel(double level) {
    layer()->setZPosition(level);
    auto& windows = UIScreen::mainScreen().windows_;
    std::stable_sort(windows.begin(), windows.end(), [](auto& a, auto& b) { return a->windowLevel() < b->windowLevel(); });
}

void UIWindow::setHidden(bool hidden) {
    livesOn(mainQueue());
    if (hidden == isHidden()) return;
    // Erasing the window from the list may drop its last other owner, yet the rest of this method
    // still uses it.
    const auto alive = strong(this);
    UIView::setHidden(hidden);
    UIScreen& screen = UIScreen::mainScreen();
    if (hidden) {
        endEditing(true);
        std::erase(screen.windows_, alive);
        layer()->removeFromSuperlayer();
    } else {
        // Goes in before the first window of a higher level, so it comes last among its equals: a
        // new 0 among levels 0, 0, 5 lands at index 2.
        auto above =
            std::find_if(screen.windows_.begin(), screen.windows_.end(), [&](auto& other) { return other->windowLevel() > windowLevel(); });
        screen.windows_.insert(above, alive);
        screen.layer()->addSublayer(layer());
        const auto root = rootViewController_;
        if (root && !root->presentedViewController() && !root->view()->superview()) showRoot();
    }
    NSNotificationCenter::defaultCenter().post(hidden ? UIWindowDidBecomeHiddenNotification : UIWindowDidBecomeVisibleNotification, alive);
    if (!hidden || !isKeyWindow()) return;
    const auto isTheApplications = [](auto& window) { return !dynamic_cast<SystemWindow*>(window.get()); };
    // When the key window is hidden, the frontmost one that isn't a system window takes over,
    // hence the search from the back of the list. If there is none, the key window isn't changed.
    const auto next = std::find_if(screen.windows_.rbegin(), screen.windows_.rend(), isTheApplications);
    if (next != screen.windows_.rend()) (*next)->makeKeyWindow();
}

void UIWindow::makeKeyAndVisible() {
    setHidden(false);
    makeKeyWindow();
}

void UIWindow::makeKeyWindow() {
    if (isKeyWindow()) return;
    const auto alive = strong(this);
    // The screen holds the key window weakly, so an old one that is gone gets no message. The
    // exchange comes first: while the old window resigns, `isKeyWindow` already answers for the
    // new one.
    const auto old = std::exchange(UIScreen::mainScreen().keyWindow_, alive).lock();
    auto& center = NSNotificationCenter::defaultCenter();
    if (old) {
        old->resignKeyWindow();
        center.post(UIWindowDidResignKeyNotification, old);
    }
    becomeKeyWindow();
    center.post(UIWindowDidBecomeKeyNotification, alive);
    UIScreen::mainScreen().frontDidChange();
}

bool UIWindow::isKeyWindow() const { return UIScreen::mainScreen().keyWindow().get() == this; }

void UIWindow::sendEvent(const UIEvent& event) { UITouchScreen::current().deliver(event); }

// The screen

void UIScreen::didMake() {
    livesOn(mainQueue());
    layer_->setFrame(bounds());
    statusBar_ = make<StatusBarLayer>();
    statusBar_->setZPosition(UIWindowLevelStatusBar);
    layer_->addSublayer(statusBar_);
    keyboard_ = make<KeyboardLayer>();
    keyboard_->setZPosition(keyboardLevel);
    layer_->addSublayer(keyboard_);
    // Once before each wait, so the layout requests of one turn are met together.
    RunLoop::current().observe(RunLoop::BeforeWaiting, this, [this] { layoutIfNeeded(); });
}

CGRect UIScreen::bounds() const { return boundsFor(orientation_); }

// The device's sizes are those of portrait. The orientation is a parameter because `turn` needs
// the coming size while the old orientation still holds.
CGRect UIScreen::boundsFor(UIInterfaceOrientation orientation) const {
    const UIDevice& device = UIDevice::current();
    return isLandscape(orientation) ? CGRect(0, 0, device.screenHeight, device.screenWidth)
                                    : CGRect(0, 0, device.screenWidth, device.screenHeight);
}

void UIScreen::layoutIfNeeded() {
    constexpr int mostRounds = 10;  // layouts that ask for another; a circle of them must not stop the program
    for (int round = 0; round < mostRounds && layer_->needsLayoutBelow(); ++round) layer_->layoutIfNeeded();
    const bool hasScreens = std::any_of(windows_.begin(), windows_.end(), [](auto& window) { return window->rootViewController(); });
    statusBar_->show(hasScreens ? statusBarFrame() : CGRect(), statusBarStyle_);
    keyboard_->followKeyboard();
}

/// Who is asked about the status bar and the orientation.
std::shared_ptr<UIViewController> UIScreen::frontController(bool forStatusBar) const {
    // Without a key window the rearmost one is asked. The walk then goes up the chain of presented
    // controllers and moves on to one that removes its presenter's view or, for the status bar,
    // captures its appearance. If the root presents A, which removes the view, and A presents B,
    // which does neither, the answer is A.
    const auto window = keyWindow() ? keyWindow() : windows_.empty() ? nullptr : windows_.front();
    auto controller = window ? window->rootViewController() : nullptr;
    for (auto above = controller; above; above = above->presentedViewController()) {
        const auto presentation = above->presentationController();
        const bool isAsked = forStatusBar && above->modalPresentationCapturesStatusBarAppearance;
        if (presentation && (isAsked || presentation->shouldRemovePresentersView())) controller = above;
    }
    return controller;
}

void UIScreen::frontDidChange() {
    updateStatusBar();
    updateOrientation();
}

// The status bar

CGRect UIScreen::statusBarFrameFor(UIInterfaceOrientation orientation, bool hidden) const {
    return hidden ? CGRect() : CGRect(0, 0, boundsFor(orientation).width, statusBarThickness);
}

// How much of the view's top the bar covers. With a bar of 20, a top at 5 gives 15, one at 30
// gives 0 and one at -10 gives 20. A view without a window counts as being at the top.
double heightUnderStatusBar(const UIView& view) {
    const double thickness = UIScreen::mainScreen().statusBarFrame().height;
    const double top = view.window() ? view.layer()->convertRectToLayer(view.bounds(), nullptr).y : 0;
    return std::clamp(thickness - top, 0.0, thickness);
}

// The first notification carries the frame to come, the second the one that was. With equal frames
// the change still runs, but nothing is posted.
static void changeStatusBarFrame(const CGRect& from, const CGRect& to, const Job& change) {
    if (from == to) return change();
    auto& center = NSNotificationCenter::defaultCenter();
    center.post(UIApplicationWillChangeStatusBarFrameNotification, nullptr, {{UIApplicationStatusBarFrameUserInfoKey, toValue(to)}});
    change();
    center.post(UIApplicationDidChangeStatusBarFrameNotification, nullptr, {{UIApplicationStatusBarFrameUserInfoKey, toValue(from)}});
}

void UIScreen::setStatusBarHidden(bool hidden) {
    if (hidden != isStatusBarHidden())
        changeStatusBarFrame(statusBarFrame(), statusBarFrameFor(orientation_, hidden), [&] { statusBarHidden_ = hidden; });
}

void UIScreen::updateStatusBar() {
    // Style and hiding follow separate chains of children, so two different controllers may decide
    // them.
    auto forStyle = frontController(true), forHidden = forStyle;
    if (!forStyle) return;
    while (const auto inner = forStyle->childViewControllerForStatusBarStyle()) forStyle = inner;
    while (const auto inner = forHidden->childViewControllerForStatusBarHidden()) forHidden = inner;
    setStatusBarStyle(forStyle->preferredStatusBarStyle());
    setStatusBarHidden(forHidden->prefersStatusBarHidden());
}

// Turning

bool UIScreen::rotate(UIInterfaceOrientation to) {
    livesOn(mainQueue());
    // Remembered even when the turn is refused, so that `updateOrientation` can make up for it
    // once another controller is in front.
    heldIn_ = to;
    const auto front = frontController(false);
    if (!front || (front->shouldAutorotate() && front->supportedInterfaceOrientations() & 1u << to)) turn(to);
    return to == orientation_;
}

void UIScreen::updateOrientation() {
    const auto front = frontController(false);
    if (front && !(front->supportedInterfaceOrientations() & 1u << orientation_)) {
        const UIInterfaceOrientation preferred = front->preferredInterfaceOrientationForPresentation();
        // The present orientation isn't allowed, so the first allowed candidate wins, without
        // asking `shouldAutorotate`. If none fits, `rotate` below checks the same mask and refuses
        // too.
        for (const auto candidate : {heldIn_, preferred, UIInterfaceOrientationPortrait, UIInterfaceOrientationLandscapeRight,
                                     UIInterfaceOrientationLandscapeLeft})
            if (front->supportedInterfaceOrientations() & 1u << candidate) return turn(candidate);
    }
    rotate(heldIn_);
}

// Parents come before their children. A controller that doesn't forward rotation is listed itself,
// but nothing beneath it is.
static void addWithChildren(std::vector<std::shared_ptr<UIViewController>>& all, const std::shared_ptr<UIViewController>& controller) {
    all.push_back(controller);
    if (!controller->shouldAutomaticallyForwardRotationMethods()) return;
    for (auto& child : controller->childViewControllers())
        if (child->isViewLoaded()) addWithChildren(all, child);
}

void UIScreen::turn(UIInterfaceOrientation to) {
    const UIInterfaceOrientation before = orientation_;
    if (to == before) return;
    const CGRect old = bounds();
    // A copy, since the callbacks below may show or hide windows and so change the list.
    const auto windows = windows_;
    std::vector<std::shared_ptr<UIViewController>> outermost, all;
    for (auto& window : windows)
        for (auto controller = window->rootViewController(); controller; controller = controller->presentedViewController()) {
            outermost.push_back(controller);
            addWithChildren(all, controller);
        }

    const auto coordinator = make<UIViewControllerTransitionCoordinator>(rotationDuration);
    for (auto& controller : outermost) controller->viewWillTransitionToSize(boundsFor(to).size(), *coordinator);
    for (auto& controller : all) controller->willRotateToInterfaceOrientation(to, rotationDuration);
    auto& center = NSNotificationCenter::defaultCenter();
    center.post(UIApplicationWillChangeStatusBarOrientationNotification, nullptr,
                {{UIApplicationStatusBarOrientationUserInfoKey, int(to)}});
    // The orientation flips inside this call; up to here the callbacks still find the old one, and
    // `bounds()` gives the new size from here on.
    changeStatusBarFrame(statusBarFrame(), statusBarFrameFor(to, isStatusBarHidden()), [&] { orientation_ = to; });
    UIApplication::sharedApplication().interfaceIsLandscape = isLandscape(to);
    // The screen's own layer takes its new size at once; the windows inside it are what moves in
    // the animation below.
    CATransaction::begin();
    CATransaction::setDisableActions(true);
    layer_->setFrame(bounds());
    CATransaction::commit();
    UIView::animateWithDuration(rotationDuration, [&] {
        // Only windows that filled the old screen are resized. The layout at the end belongs
        // inside the block, so that the frames it sets are animated as well.
        for (auto& window : windows)
            if (window->frame() == old) window->setFrame(bounds());
        for (auto& controller : all) controller->willAnimateRotationToInterfaceOrientation(to, rotationDuration);
        coordinator->run();
        layoutIfNeeded();
    });
    // Not when the animations end: a spinner that the new layout has started among them never does.
    mainQueue()->after(durationFromSeconds(rotationDuration),
                       [turned = std::vector<std::weak_ptr<UIViewController>>(all.begin(), all.end()), coordinator, before] {
                           // Held weakly, so a controller that has gone away during the turn is
                           // neither kept alive nor told.
                           for (auto& one : turned)
                               if (const auto controller = one.lock()) controller->didRotateFromInterfaceOrientation(before);
                           coordinator->end();
                       });
    // Carries the old orientation, where the earlier notification carried the new one, and goes
    // out before the controllers hear `didRotateFromInterfaceOrientation`.
    center.post(UIApplicationDidChangeStatusBarOrientationNotification, nullptr,
                {{UIApplicationStatusBarOrientationUserInfoKey, int(before)}});
}

// Drawing

void UIScreen::whenChanged(NSObject* owner, Job job) {
    // Stays set, and from now on `picture` leaves the shared sheet alone.
    isWatched_ = true;
    RunLoop::current().observe(RunLoop::BeforeWaiting, owner, [this, job = std::move(job)] {
        if (needsDrawing()) job();
    });
}

std::vector<CGRect> UIScreen::draw() {
    layoutIfNeeded();
    const CGRect all = bounds();
    LayerDamage damage(all);
    std::vector<CGRect> parts = damage.look(*layer_);
    // A new sheet has nothing on it, so the whole screen is painted, whatever parts the damage
    // named.
    if (!sheet_ || sheetSize_ != all.size()) {
        sheet_ = std::make_unique<CGContext>(all.size(), scale());
        sheetSize_ = all.size();
        parts = {all};
    }
    for (auto& part : parts) {
        // The sheet keeps its pixels between calls. Clipping protects those outside the part,
        // black keeps old ones from showing through translucent layers, and restoring stops the
        // clips from adding up.
        sheet_->saveState();
        sheet_->clip(part);
        sheet_->fill(part, UIColor::blackColor());
        LayerPainter(*sheet_, scale(), part).paint(*layer_, {});
        sheet_->restoreState();
    }
    return parts;
}

std::shared_ptr<UIImage> UIScreen::picture() {
    layoutIfNeeded();
    if (isWatched_) return layer_->picture();  // who shows the sheet would never learn what has been drawn on it here
    draw();
    return sheet_->image();
}

std::shared_ptr<UIView> UIScreen::snapshotView() {
    auto view = make<UIView>(bounds());
    view->layer()->setContents(picture());
    return view;
}

}  // namespace dulm
