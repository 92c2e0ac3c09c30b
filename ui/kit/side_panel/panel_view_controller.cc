#include "ui/kit/side_panel/panel_view_controller.h"

#include "platform/system/notification_center.h"
#include "platform/ui/scroll_view.h"
#include "ui/kit/core/animation_curve.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr double widestPanel = 320, leastRoomBesidePanel = 56;
constexpr double edgeZone = 25, flingSpeed = 300, staysOpenFrom = 0.6F;
constexpr double openingDuration = 0.225F, closingDuration = 0.2F;
constexpr double panelShadowOpacity = 0.25, panelShadowReach = 2;

static double panelWidth() {
    const auto& windows = UIScreen::mainScreen().windows();
    const auto ordinary =
        std::find_if(windows.begin(), windows.end(), [](auto& window) { return window->windowLevel() == UIWindowLevelNormal; });
    const double room = ordinary == windows.end() ? UIScreen::mainScreen().bounds().width : (*ordinary)->bounds().width;
    return std::min(room - leastRoomBesidePanel, widestPanel);
}

static bool reachesUnderStatusBar(const std::shared_ptr<UIViewController>& screen) {
    return screen && (screen->wantsFullScreenLayout || screen->edgesForExtendedLayout() & UIRectEdgeTop);
}

static CGRect belowStatusBar(const CGRect& frame) {
    const CGRect bar = UIScreen::mainScreen().statusBarFrame();
    return frame.insetBy({.top = std::min({bar.width, bar.height, 20.0})});
}

static std::shared_ptr<UIGestureRecognizer> panelPanOf(const UIView& view) {
    const auto& all = view.gestureRecognizers();
    const auto found =
        std::find_if(all.begin(), all.end(), [](auto& one) { return dynamic_cast<FUEPanelPanGestureRecognizer*>(one.get()); });
    return found == all.end() ? nullptr : *found;
}

FUEPanelViewController::FUEPanelViewController() : comesFromRight_(FUEIsRTLLayout() && FUEIsRunningiOS9OrLater()) {
    wantsFullScreenLayout = extendedLayoutIncludesOpaqueBars = true;
    containerView_->setBackgroundColor(UIColor::blackColor());
    containerView_->setClipsToBounds(true);
    mainOverlayView_->setBackgroundColor(UIColor::colorWithWhite(0, 0.5));
    mainOverlayView_->setClipsToBounds(true);
    dismissTargetView_->setAccessibilityLabel(panelMainOverlayAccessibilityTitleString());
    dismissTargetView_->setAccessibilityTraits(UIAccessibilityTraitButton);
    mainOverlayView_->addSubview(dismissTargetView_);
}

void FUEPanelViewController::didMake() {
    UIViewController::didMake();
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillChangeStatusBarFrameNotification, nullptr, [this](auto&) {
        if (isViewLoaded()) view()->setNeedsLayout();
    });
    attachPanelSlideGestureRecognizerToView(*mainOverlayView_);
    const auto tap = make<UITapGestureRecognizer>();
    tap->delegate = weak(this);
    tap->addTarget({this, [this] { setPanelHidden(true, true); }});
    mainOverlayView_->addGestureRecognizer(tap);
}

FUEPanelViewController::~FUEPanelViewController() {
    for (auto& one : pans_)
        if (const auto pan = one.lock(); pan && pan->view()) pan->view()->removeGestureRecognizer(pan);
}

// ---- The two screens

void FUEPanelViewController::setMainViewController(Screen screen) {
    if (screen == mainViewController_) return;
    const Screen old = std::exchange(mainViewController_, std::move(screen));
    if (old && old->parentViewController().get() == this) {
        old->willMoveToParentViewController(nullptr);
        old->view()->removeFromSuperview();
        old->view()->accessibilityElementsHidden = false;
        old->removeFromParentViewController();
    }
    if (isViewLoaded()) loadMainView();
}

void FUEPanelViewController::loadMainView() {
    if (!mainViewController_) return;
    addChildViewController(mainViewController_);
    const auto main = mainViewController_->view();
    fue_fillWithSubview(*mainWrapperView_, main);
    mainWrapperView_->sendSubviewToBack(main);
    main->accessibilityElementsHidden = dismissTargetView_->isAccessibilityElement();
    mainViewController_->didMoveToParentViewController(this);
}

void FUEPanelViewController::setPanelViewController(Screen panel) {
    if (panel == panelViewController_) return;
    setPanelHidden(true, false);
    panelViewController_ = std::move(panel);
}

void FUEPanelViewController::viewDidLoad() {
    UIViewController::viewDidLoad();
    view()->setBackgroundColor(UIColor::blackColor());
    fue_fillWithSubview(*view(), containerView_);
    fue_fillWithSubview(*containerView_, mainWrapperView_);
    loadMainView();
}

void FUEPanelViewController::viewWillLayoutSubviews() {
    UIViewController::viewWillLayoutSubviews();
    const bool liesBelowStatusBar = !FUEStatusBarUnderlapHeight() && !reachesUnderStatusBar(mainViewController_);
    containerView_->setFrame(liesBelowStatusBar ? belowStatusBar(view()->bounds()) : view()->bounds());
    if (isPanelInPlace()) {
        const auto panel = panelViewController_->view();
        panel->layer()->setShadowPath(UIBezierPath::bezierPathWithRect(panel->bounds()));
    }
}

// ---- Where the panel is

bool FUEPanelViewController::isPanelInPlace() const {
    return panelViewController_ && panelViewController_->parentViewController().get() == this;
}

bool FUEPanelViewController::isPanelHidden() const { return !isPanelInPlace() || openness() <= 0; }

/// From 0, closed, to 1.
double FUEPanelViewController::openness() const {
    const UIView& panel = *panelViewController_->view();
    return std::abs(panel.transform().tx) / panel.bounds().width;
}

void FUEPanelViewController::setOpenness(double openness) {
    const auto panel = panelViewController_->view();
    const double way = openness * panel->bounds().width;
    panel->setTransform(CGAffineTransform::translation(comesFromRight_ ? -way : way, 0));
    panel->layer()->setShadowOpacity(panelShadowOpacity * std::sqrt(openness));
}

CGRect FUEPanelViewController::closedPanelFrame() const {
    const CGRect room = containerView_->bounds();
    const double width = panelWidth();
    const CGRect frame(comesFromRight_ ? room.maxX() : room.x - width, room.y, width, room.height);
    const bool liesBelowStatusBar = reachesUnderStatusBar(mainViewController_) && !reachesUnderStatusBar(panelViewController_);
    return liesBelowStatusBar ? belowStatusBar(frame) : frame;
}

void FUEPanelViewController::addPanelSubviewsIfNeeded() {
    if (isPanelInPlace()) return;
    addChildViewController(panelViewController_);
    const auto panel = panelViewController_->view();
    panel->setTransform({});
    panel->setFrame(closedPanelFrame());
    panel->autoresizingMask =
        UIViewAutoresizingFlexibleHeight | (comesFromRight_ ? UIViewAutoresizingFlexibleLeftMargin : UIViewAutoresizingFlexibleRightMargin);
    panel->setClipsToBounds(false);
    panel->layer()->setShadowColor(UIColor::blackColor());
    panel->layer()->setShadowOffset({comesFromRight_ ? -panelShadowReach : panelShadowReach, 0});
    panel->layer()->setShadowRadius(panelShadowReach);
    panel->layer()->setShadowOpacity(0);
    panel->layer()->setShadowPath(UIBezierPath::bezierPathWithRect(panel->bounds()));
    containerView_->addSubview(panel);
    attachPanelSlideGestureRecognizerToView(*panel);
    panelViewController_->didMoveToParentViewController(this);

    mainOverlayView_->setAlpha(0);
    fue_fillWithSubview(*mainWrapperView_, mainOverlayView_);
    const CGRect all = mainOverlayView_->bounds(), besidePanel = all.insetBy({.left = panel->bounds().width});
    dismissTargetView_->setFrame(comesFromRight_ ? FUERectFlippedForRTL(all, besidePanel) : besidePanel);
    tellChildren(&FUEPanelViewControllerChild::panelViewControllerWillShowPanelViewController);
}

void FUEPanelViewController::removePanelSubviews() {
    const auto panel = panelViewController_->view();
    panelViewController_->willMoveToParentViewController(nullptr);
    panel->removeFromSuperview();
    panelViewController_->removeFromParentViewController();
    detachPanelSlideGestureRecognizerFromView(*panel);
    mainOverlayView_->removeFromSuperview();
}

void FUEPanelViewController::tellChildren(void (FUEPanelViewControllerChild::*what)(FUEPanelViewController&, const Screen&)) {
    std::vector<Screen> told{mainViewController_, panelViewController_};
    if (mainViewController_)
        told.insert(told.end(), mainViewController_->childViewControllers().begin(), mainViewController_->childViewControllers().end());
    for (auto& one : told)
        if (auto* child = dynamic_cast<FUEPanelViewControllerChild*>(one.get())) (child->*what)(*this, told[1]);
}

// ---- Opening and closing

void FUEPanelViewController::setPanelHidden(bool hidden, bool animated) {
    const auto alive = strong(this);
    if (!panelViewController_ || (hidden && !isPanelInPlace())) return;
    view();  // in which the panel gets its place
    if (!hidden) addPanelSubviewsIfNeeded();
    movePanel(!hidden, animated);
}

void FUEPanelViewController::movePanel(bool opens, bool animated) {
    isWantedOpen_ = opens;
    if (opens) replaceStatusBar();
    const double duration = opens ? openingDuration : closingDuration;
    const uint64_t move = ++moves_;
    if (const auto told = delegate.lock(); told && tellsOfMove_ != opens) {
        const auto before = std::exchange(tellsOfMove_, opens);
        if (opens)
            told->panelViewControllerWillOpenChildViewController(*this, panelViewController_, animated, duration);
        else
            told->panelViewControllerWillCloseChildViewController(*this, panelViewController_, animated, duration);
        tellsOfMove_ = before;
        if (move != moves_ || !isPanelInPlace()) return;  // whoever was told has other plans with it
    }
    const auto slide = [&] { setOpenness(opens); };
    const auto dim = [&] { mainOverlayView_->setAlpha(opens); };
    if (!animated) {
        slide();
        dim();
        return panelDidMove(opens);
    }
    const unsigned curve = opens ? BWLAnimationCurveTypeBirreloEaseOut : BWLAnimationCurveTypeBirreloEaseIn;
    const double dimsAfter = opens ? 0 : duration / 2;  // the screen stays dark until the panel is halfway out
    bwl_animateWithDuration(duration, curve, slide, weakly(this, [this, opens, move](bool) {
                                if (move == moves_) panelDidMove(opens);
                            }));
    bwl_animateWithDuration(duration - dimsAfter, dimsAfter, curve, 0, dim);
}

void FUEPanelViewController::panelDidMove(bool opened) {
    const auto hasTurnedBack = [&] { return opened != isWantedOpen_ || !isPanelInPlace(); };
    if (hasTurnedBack()) return;
    if (!opened) {
        if (!std::exchange(tellsOfEnd_, true)) {
            tellChildren(&FUEPanelViewControllerChild::panelViewControllerDidHidePanelViewController);
            tellsOfEnd_ = false;
        }
        if (hasTurnedBack()) return;
        removePanelSubviews();
        restoreStatusBar();
    }
    dismissTargetView_->setIsAccessibilityElement(opened);
    if (mainViewController_) mainViewController_->view()->accessibilityElementsHidden = opened;
    UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification);
}

bool FUEPanelViewController::accessibilityPerformEscape() {
    if (isPanelHidden()) return false;
    setPanelHidden(true, true);
    return true;
}

// ---- The status bar, and turning

void FUEPanelViewController::replaceStatusBar() {
    UIScreen& screen = UIScreen::mainScreen();
    if (isStatusBarReplaced_ || !FUEStatusBarUnderlapHeight()) return;
    if (!screen.isStatusBarHidden()) {
        const auto picture = screen.snapshotView();
        const CGRect bar = screen.statusBarFrame();
        statusBarSnapshot_ = make<UIView>(CGRect(0, 0, picture->bounds().width, std::min(bar.width, bar.height)));
        statusBarSnapshot_->setClipsToBounds(true);
        statusBarSnapshot_->addSubview(picture);
        mainWrapperView_->insertSubviewBelow(statusBarSnapshot_, mainOverlayView_.get());
    }
    isStatusBarReplaced_ = true;
    setNeedsStatusBarAppearanceUpdate();
}

/// Whether it shows is for the main screen to say again.
void FUEPanelViewController::restoreStatusBar() {
    if (const auto picture = std::exchange(statusBarSnapshot_, nullptr)) picture->removeFromSuperview();
    isStatusBarReplaced_ = false;
    setNeedsStatusBarAppearanceUpdate();
}

bool FUEPanelViewController::shouldAutorotate() const {
    return mainViewController_ ? mainViewController_->shouldAutorotate() : UIViewController::shouldAutorotate();
}

unsigned FUEPanelViewController::supportedInterfaceOrientations() const {
    return mainViewController_ ? mainViewController_->supportedInterfaceOrientations() : UIViewController::supportedInterfaceOrientations();
}

void FUEPanelViewController::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    UIViewController::willRotateToInterfaceOrientation(to, duration);
    setPanelHidden(true, false);
}

// ---- Fingers

void FUEPanelViewController::attachPanelSlideGestureRecognizerToView(UIView& view, bool edgeOnly) {
    const auto pan = make<FUEPanelPanGestureRecognizer>(edgeOnly);
    pan->addTarget({this, &FUEPanelViewController::handleOverlayPan});
    pan->delegate = weak(this);
    view.addGestureRecognizer(pan);
    std::erase_if(pans_, [](auto& one) { return one.expired(); });
    pans_.push_back(pan);
}

void FUEPanelViewController::detachPanelSlideGestureRecognizerFromView(UIView& view) {
    if (const auto pan = panelPanOf(view)) view.removeGestureRecognizer(pan);
}

bool FUEPanelViewController::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    const auto* pan = dynamic_cast<FUEPanelPanGestureRecognizer*>(&recognizer);
    if (!pan) {  // a tap beside the panel
        const auto panelPan = isPanelInPlace() ? panelPanOf(*panelViewController_->view()) : nullptr;
        return !panelPan || panelPan->state() == UIGestureRecognizerStatePossible || panelPan->state() == UIGestureRecognizerStateFailed;
    }
    const UIView* container = containerView_.get();
    const double start = pan->locationInView(container).x - pan->translationInView(container).x;
    const double fromEdge = comesFromRight_ ? container->bounds().maxX() - start : start;
    const CGPoint velocity = pan->velocityInView(container);
    return panelViewController_ && (!pan->edgeOnly || fromEdge <= edgeZone) && std::abs(velocity.y) <= std::abs(velocity.x);
}

/// A list scrolls only when the finger doesn't come in from the edge.
bool FUEPanelViewController::gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer& recognizer, UIGestureRecognizer& other) {
    const auto* pan = dynamic_cast<FUEPanelPanGestureRecognizer*>(&recognizer);
    return pan && pan->edgeOnly && dynamic_cast<UIPanGestureRecognizer*>(&other) && std::dynamic_pointer_cast<UIScrollView>(other.view());
}

void FUEPanelViewController::handleOverlayPan(UIGestureRecognizer& recognizer) {
    auto& pan = static_cast<FUEPanelPanGestureRecognizer&>(recognizer);
    if (pan.state() == UIGestureRecognizerStateBegan) {
        addPanelSubviewsIfNeeded();
        isWantedOpen_ = true;
        replaceStatusBar();
        pan.opennessAtStart_ = openness();
    }
    if (!isPanelInPlace()) return;  // it was closed under the finger
    if (pan.state() >= UIGestureRecognizerStateEnded) return letGo(pan);
    const double way = pan.translationInView(containerView_.get()).x;
    const double part = (comesFromRight_ ? -way : way) / panelViewController_->view()->bounds().width;
    const double openness = std::clamp(pan.opennessAtStart_ + part, 0.0, 1.0);
    setOpenness(openness);
    mainOverlayView_->setAlpha(openness);
    if (const auto told = delegate.lock()) told->panelViewControllerDidTrackPanGesture(*this, pan, way);
}

void FUEPanelViewController::letGo(const FUEPanelPanGestureRecognizer& pan) {
    const double across = pan.velocityInView(containerView_.get()).x, speed = comesFromRight_ ? -across : across;
    movePanel(speed >= flingSpeed || (speed >= -flingSpeed && openness() >= staysOpenFrom), true);
}

std::shared_ptr<FUEPanelViewController> fue_panelViewController(const UIViewController& screen) {
    for (auto around = screen.parentViewController(); around; around = around->parentViewController())
        if (auto panel = std::dynamic_pointer_cast<FUEPanelViewController>(around)) return panel;
    return nullptr;
}

}  // namespace dulm
