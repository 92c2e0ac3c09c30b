/*
 * Points a speech bubble at a rectangle and takes it away again. presentTipFromRect lays a cover
 * over the key window's root view, measures the label, picks a side, lays out the bubble and has
 * the process hold the tip. dismissAnimated fades it out, and leaveScreen resets the views so that
 * the same tip can be presented again. Positions are in the cover's coordinates, so the cover must
 * be on the screen before the target is converted. The bubble itself is a row of three stretched
 * pictures, the middle one with the arrow.
 */
#include "ui/framework/help/help_tip.h"

#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "ui/framework/additions/animations.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/help/help_popup.h"

namespace dulm {

namespace {
// arrowWidth is the width of the middle piece, and arrowToEnd is roughly the least width that an
// outer piece keeps beside it. textTop counts from the top of the whole view, with the pictures'
// free room included.
struct TipMetrics {
    double horizontalMargin, verticalMargin, widestText, arrowWidth, arrowToEnd, textTop;
};
}  // namespace

constexpr TipMetrics phoneTip{10, 5, 250, 25, 14, 20}, tabletTip{20, 10, 300, 27, 17, 23};
constexpr double tipTallestText = 400;
constexpr double tipEndRoom = 8, tipArrowRoom = 27;  // what the pictures keep free at each end, and across
constexpr double tipArrowCap = 34;                   // from the arrow's side to the row that is stretched
constexpr double tipScreenMargin = 20;               // no arrow comes nearer to the screen's edge
constexpr JEUPopIn tipPopIn{.duration = 0.3, .fromScale = 0.95, .peakScale = 1.05, .peakTime = 0.8};
constexpr double tipSlideSeconds = 0.3, tipFadeSeconds = 0.2;

static const TipMetrics& tipMetrics() { return DeviceIsTablet() ? tabletTip : phoneTip; }
// Relies on the values of the directions: up is 1, down 2, left 4 and right 8. It takes a single
// direction, not a mask of several.
static bool isSidewaysArrow(UIPopoverArrowDirection direction) { return direction >= UIPopoverArrowDirectionLeft; }

bool JEUHelpTipCoverView::pointInside(CGPoint point, const UIEvent*) const {
    // The rectangle is converted at each touch, so the hole follows its view when that moves. Once
    // the view is gone, the cover has no hole.
    const auto view = holeView.lock();
    return !view || !convertRectFromView(holeRect, view.get()).contains(point);
}

void JEUHelpTipCoverView::touchesBegan(const UITouches&, const UIEvent&) {
    if (callback) callback();
}

// Making it

static std::shared_ptr<UILabel> tipLabel(JEUHelpTipAppearance appearance) {
    const UIFont font = JEUHelpTipController::defaultFont();
    if (appearance == JEUHelpTipAppearanceLight) return JEUHelpPopupView::labelWithFont(font, UIColor::blackColor(), UIColor::whiteColor());
    return JEUHelpPopupView::labelWithFont(font, UIColor::whiteColor(), jeu_blackColorWithAlpha(0.6));
}

UIFont JEUHelpTipController::defaultFont() { return JEUFontProvider::semiBoldSearchFontOfSize(16); }

JEUHelpTipController::JEUHelpTipController(const std::string& text, std::shared_ptr<UIImage> image, JEUHelpTipAppearance appearance)
    : appearance(appearance), label(tipLabel(appearance)), imageView(make<UIImageView>(std::move(image))) {
    label->setText(text);
    accessibilityViewIsModal = true;
}

JEUHelpTipController::JEUHelpTipController(const NSAttributedString& attributedText, JEUHelpTipAppearance appearance)
    : JEUHelpTipController("", appearance) {
    label->setAttributedText(attributedText);
}

void JEUHelpTipController::didMake() {
    JEUViewController::didMake();
    // The tip owns the cover, so a strong reference in the callback would make a cycle and the tip
    // would never be freed.
    coverView->callback = weakly(this, [this] { dismiss(); });
    // It is nobody's child, so nobody else tells it.
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillChangeStatusBarOrientationNotification, nullptr,
                                                      [this](auto&) { dismiss(); });
}

void JEUHelpTipController::loadView() {
    setView(make<UIView>());
    view()->accessibilityViewIsModal = true;
    view()->setIsAccessibilityElement(true);
    // Read once, when the view is loaded: a later change of the label's text doesn't reach what is
    // read aloud.
    view()->setAccessibilityLabel(label->text());
    for (auto& piece : {leftView_, pointView, rightView_}) backgroundView_->addSubview(piece);
    view()->addSubview(backgroundView_);
    view()->addSubview(label);
    view()->addSubview(imageView);
}

std::shared_ptr<UIImage> JEUHelpTipController::imageNamed(const std::string& name) const {
    return loader->imageNamed((appearance == JEUHelpTipAppearanceLight ? "light-" : "dark-") + name);
}

void JEUHelpTipController::loadImagesForArrowPointingDown(bool down) {
    const auto left = imageNamed("tip-end.png"), right = imageNamed("tip-end-right.png");
    const auto point = imageNamed(down ? "tip-point-down.png" : "tip-point-up.png");
    // All three pictures or none, so that old and new pieces don't get mixed in one bubble.
    if (!left || !right || !point) return;
    // The two caps leave a single row of points to stretch. With a picture 60 high, otherCap is
    // 25: for an arrow pointing up the caps are 34 and 25, and row 34 is stretched. Pointing down
    // swaps them, so the arrow's side keeps its 34.
    const double otherCap = left->size().height - tipArrowCap - 1;
    const double top = down ? otherCap : tipArrowCap, bottom = down ? tipArrowCap : otherCap;
    // Sideways, the left piece stretches only its last column and the right piece only its first,
    // which keeps the rounded ends in shape.
    leftView_->setImage(left->resizableImageWithCapInsets({top, left->size().width - 1, bottom, 0}, UIImageResizingModeStretch));
    pointView->setImage(point->resizableImageWithCapInsets({top, 0, bottom, 0}, UIImageResizingModeStretch));
    rightView_->setImage(right->resizableImageWithCapInsets({top, 0, bottom, right->size().width - 1}, UIImageResizingModeStretch));
}

// Where it goes

CGSize JEUHelpTipController::bubbleSize(bool sideways) const {
    // On a phone, a label of 100 by 20 without an image gives 120 by 30. Upright that becomes 136
    // by 57, and sideways 147 by 46, because the arrow's room moves from the height to the width.
    const double width = frameWidth(*label) + frameWidth(*imageView) + 2 * tipMetrics().horizontalMargin;
    const double height = std::max(frameHeight(*label), frameHeight(*imageView)) + 2 * tipMetrics().verticalMargin;
    return sideways ? CGSize{width + tipArrowRoom, height + 2 * tipEndRoom} : CGSize{width + 2 * tipEndRoom, height + tipArrowRoom};
}

// The first permitted side that fits wins, in the order of the list. The arrow names the opposite
// side of the bubble: up means that the bubble lies below the target. The target's middle must
// also be more than 20 points inside the screen along the edge that carries the arrow.
std::optional<UIPopoverArrowDirection> JEUHelpTipController::directionThatFits(const CGRect& target, unsigned permitted) const {
    const CGRect screen = coverView->bounds();
    const CGPoint middle = target.center();
    const bool fromAboveOrBelow = middle.x > screen.x + tipScreenMargin && middle.x < screen.maxX() - tipScreenMargin;
    const bool fromTheSide = middle.y > screen.y + tipScreenMargin && middle.y < screen.maxY() - tipScreenMargin;
    const double height = bubbleSize(false).height, width = bubbleSize(true).width;
    const std::pair<UIPopoverArrowDirection, bool> choices[] = {
        {UIPopoverArrowDirectionUp, fromAboveOrBelow && target.maxY() + height < screen.maxY()},
        {UIPopoverArrowDirectionDown, fromAboveOrBelow && target.y - height > screen.y},
        {UIPopoverArrowDirectionLeft, fromTheSide && target.maxX() + width < screen.maxX()},
        {UIPopoverArrowDirectionRight, fromTheSide && target.x - width > screen.x}};
    for (auto& [direction, fits] : choices)
        if (fits && permitted & direction) return direction;
    return std::nullopt;
}

/// Along the side that has the arrow: centred on the point, or else on the screen, unless the arrow would come too near to the bubble's
/// end. Answers where the bubble begins.
double JEUHelpTipController::layoutBackgroundWithSize(CGSize size, double pointLocation, double screenStart, double screenEnd) {
    // The arrow's middle stays about this far from the bubble's end: 14 + 12.5 = 26.5 on a phone.
    const double arrow = tipMetrics().arrowWidth, nearest = tipMetrics().arrowToEnd + arrow / 2, half = size.width / 2;
    const double before = pointLocation - screenStart, after = screenEnd - pointLocation;
    double start = pointLocation - half;
    // Take a bubble 136 wide on a phone screen from 0 to 320. A point at 160 centres it at 92. A
    // point at 40 is nearer than half the width, so it begins at 0. At 22 even the arrow wouldn't
    // fit, so it begins at ceil(-4.5) = -4, a little off the screen.
    if (before < half)
        start = before >= nearest ? screenStart : std::ceil(pointLocation - nearest);
    else if (after <= half)
        start = after >= nearest ? screenEnd - size.width : std::floor(pointLocation + nearest - size.width);

    const double offset = JEURoundToPixel(pointLocation - start - arrow / 2);  // between two pixels, the pieces would show a seam
    leftView_->setFrame({0, 0, offset, size.height});
    pointView->setFrame({offset, 0, arrow, size.height});
    rightView_->setFrame({offset + arrow, 0, size.width - offset - arrow, size.height});
    backgroundView_->setBounds({{}, size});
    return start;
}

void JEUHelpTipController::layOut(const CGRect& target, UIPopoverArrowDirection direction) {
    const CGRect screen = coverView->bounds();
    const CGSize size = bubbleSize(isSidewaysArrow(direction));
    CGPoint origin;
    CGAffineTransform turn;
    if (isSidewaysArrow(direction)) {
        const bool toLeft = direction == UIPopoverArrowDirectionLeft;
        origin.x = toLeft ? target.maxX() : target.x - size.width;
        // Width and height change places because the row is laid out lying down and turned
        // afterwards; what comes back is then a vertical position.
        origin.y = layoutBackgroundWithSize({size.height, size.width}, target.center().y, screen.y, screen.maxY());
        turn = {0, 1, toLeft ? 1.0 : -1.0, 0};  // a quarter turn, mirrored for an arrow to the left
    } else {
        origin.x = layoutBackgroundWithSize(size, target.center().x, screen.x, screen.maxX());
        origin.y = direction == UIPopoverArrowDirectionUp ? target.maxY() : target.y - size.height;
    }
    // An arrow to the side uses the pictures that point up, since the turn brings their top edge
    // to the left or the right.
    loadImagesForArrowPointingDown(direction == UIPopoverArrowDirectionDown);
    view()->setFrame({{std::floor(origin.x), std::floor(origin.y)}, size});
    backgroundView_->setTransform(turn);
    // Placed by bounds and centre, because a frame can't be relied on once the view has a
    // transform.
    backgroundView_->setCenter(view()->bounds().center());
    layOutContent(direction);
}

void JEUHelpTipController::layOutContent(UIPopoverArrowDirection direction) {
    const double margin = tipMetrics().horizontalMargin;
    if (isSidewaysArrow(direction)) {
        // The two insets add up to tipArrowRoom, 27: the content keeps 9 on the plain side and 18
        // on the side with the arrow.
        const double inset = direction == UIPopoverArrowDirectionLeft ? 18 : 9;
        setFrameOrigin(*label, {margin + inset, (boundsHeight(*view()) - frameHeight(*label)) / 2 - 1});
    } else {
        // The same top serves both upright arrows: on a phone the view is 37 higher than the text,
        // which leaves 19 above and 18 below it.
        setFrameOrigin(*label, {margin + tipEndRoom, tipMetrics().textTop - 1});
    }
    // The centre settles the height, then the left edge moves the image beside the text. In the
    // other order the centre would put it back on top of the label.
    imageView->setCenter(label->center());
    setFrameLeft(*imageView, frameRight(*label));
}

// Coming and going

void JEUHelpTipController::presentTipFromRect(const CGRect& rect, const UIView& inView, unsigned permittedArrowDirections,
                                              int32_t transition) {
    // leaveScreen lets go of the process's hold, which may be the last reference when a tip that
    // is showing gets presented again.
    const auto alive = strong(this);
    leaveScreen();
    const auto window = UIScreen::mainScreen().keyWindow();
    if (!window || !window->rootViewController()) return;
    UIView& screen = *window->rootViewController()->view();
    coverView->setFrame(screen.bounds());
    screen.addSubview(coverView);

    const CGSize text = label->sizeThatFits({tipMetrics().widestText, tipTallestText});
    // Text that needs more than 400 points of height gets a frame that ends there.
    setFrameSize(*label, {text.width, std::min(text.height, tipTallestText)});
    const CGRect target = coverView->convertRectFromView(rect, &inView);
    const auto direction = directionThatFits(target, permittedArrowDirections);
    // The cover is already on the screen by now, so it has to be taken off again, or it would go
    // on catching touches with no tip in sight.
    if (!direction) {
        logError("Tried to present help tip, but could not fit tip on-screen.");
        return leaveScreen();
    }
    layOut(target, *direction);
    // Comes after layOut, since the slide starts from the position and size that were set there.
    addAnimationForTransitionWithArrowDirection(*direction, transition);
    coverView->addSubview(view());
    isShowingTip_ = true;
    // This is what keeps the tip alive when its maker drops it; leaveScreen gives it up.
    Process::current().hold(alive);
    UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, view());
}

void JEUHelpTipController::addAnimationForTransitionWithArrowDirection(UIPopoverArrowDirection direction, int32_t transition) {
    CALayer& layer = *view()->layer();
    if (transition == JEUHelpTipTransitionPop) tipPopIn.addTo(layer);
    if (transition != JEUHelpTipTransitionSlide) return;

    // The bubble slides away from its target. With an arrow pointing up and a height of 57, it
    // starts 28.5 points higher than it ends.
    const double sign = direction == UIPopoverArrowDirectionUp || direction == UIPopoverArrowDirectionLeft ? -1 : 1;
    CGPoint from = layer.position();
    if (isSidewaysArrow(direction))
        from.x += sign * layer.bounds().width / 2;
    else
        from.y += sign * layer.bounds().height / 2;
    // Without a toValue, the animation runs to the value that the layer already has, so nothing
    // needs to be set at its end.
    const auto easeIn = [&](const char* keyPath, CAValue fromValue) {
        CABasicAnimation animation(keyPath);
        animation.fromValue = std::move(fromValue);
        animation.duration = tipSlideSeconds;
        animation.timingFunction = CAMediaTimingFunction::easeIn();
        layer.addAnimation(animation, keyPath);
    };
    easeIn("position", from);
    easeIn("opacity", 0.0);
}

void JEUHelpTipController::setHoleAtRect(const CGRect& rect, const std::shared_ptr<UIView>& inView) {
    coverView->holeRect = rect;
    coverView->holeView = inView;
}

void JEUHelpTipController::dismissAnimated(bool animated) {
    // A second dismissal during the fade, say by a rotation just after a touch, stops here.
    if (!std::exchange(isShowingTip_, false)) return;
    // While the tip fades, touches already reach what lies under the cover.
    coverView->setUserInteractionEnabled(false);
    willMoveToParentViewController(nullptr);
    const auto shrink = [this] {
        view()->setAlpha(0);
        view()->setTransform(CGAffineTransform::scaling(0.95, 0.95));
    };
    auto leave = weakly(this, [this](bool) {
        // Presenting the tip during the fade sets the flag again, and the end of the old fade must
        // not take the new showing away.
        if (isShowingTip_) return;  // it has been shown again
        removeFromParentViewController();
        leaveScreen();
    });
    if (!animated) return leave(true);
    UIView::animateWithDuration(tipFadeSeconds, 0, UIViewAnimationOptionCurveEaseIn, shrink, leave);
}

/// And is ready to be shown again.
void JEUHelpTipController::leaveScreen() {
    isShowingTip_ = false;
    view()->removeFromSuperview();
    view()->layer()->removeAllAnimations();
    // Undoes what the fade left behind. A transform that stayed would also upset the frame that
    // layOut sets next time.
    view()->setAlpha(1);
    view()->setTransform({});
    coverView->removeFromSuperview();
    coverView->setUserInteractionEnabled(true);
    // Stays last: this may drop the final reference to the tip.
    Process::current().letGo(this);
}

bool JEUHelpTipController::accessibilityPerformEscape() {
    dismiss();
    // True tells the system that the gesture was handled, so it looks no further.
    return true;
}

}  // namespace dulm
