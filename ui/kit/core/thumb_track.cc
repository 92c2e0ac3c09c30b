/*
 * Runs a slider: a thumb on a track that is filled from an anchor value to the thumb. Taps and
 * pans turn a position into a value, and setValue clamps and snaps it, tells the delegate and has
 * moveViews place the views, at once or animated. Positions and colours are always derived from a
 * shown value, which during an animation may be the anchor instead of value_. Change events go out
 * through sendChangeAction, which compares with the value last dispatched. The touch controller is
 * made in didMake, and setting colours needs it.
 */
#include "ui/kit/core/thumb_track.h"

#include "ui/kit/core/animation_curve.h"
#include "ui/kit/core/geometry.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double moveDuration = 0.25;
constexpr double smallestTouchHeight = 48;
constexpr double atStart = 2;  // points
// Touches must still arrive while the thumb moves, and a new movement starts from where the old
// one has got to.
constexpr unsigned moveOptions = UIViewAnimationOptionAllowUserInteraction | UIViewAnimationOptionBeginFromCurrentState;
// Stands in for a colour that isn't set, so that blending with it fades out instead of failing.
static const UIColor hiddenColor = UIColor::colorWithWhite(1, 0);

// Members are initialised in the order of their declaration, so thumbRadius_ has to be declared
// before thumbView_, whose size is taken from it.
BWLThumbTrack::BWLThumbTrack(const CGRect& frame, BWLColorGroupRef colorGroup)
    : UIControl(frame),
      colorGroup_(std::move(colorGroup)),
      thumbView_(make<BWLThumbView>(CGRect(0, 0, 2 * thumbRadius_, 2 * thumbRadius_))) {
    thumbView_->setBorderWidth(2);
    thumbView_->setCornerRadius(thumbRadius_);
    // The track is added after the thumb and would otherwise cover it.
    thumbView_->layer()->setZPosition(1);
    addSubview(thumbView_);

    trackView_->setUserInteractionEnabled(false);
    // With this rule, a rectangle laid over the track in the mask becomes a hole; updateTrackMask
    // cuts the gap around a disabled thumb that way.
    trackMaskLayer_->setUsesEvenOddFillRule(true);
    trackView_->layer()->setMask(trackMaskLayer_);
    trackView_->layer()->addSublayer(trackOnLayer_);
    addSubview(trackView_);
}

void BWLThumbTrack::didMake() {
    UIControl::didMake();
    const auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({this, &BWLThumbTrack::handleTapGesture});
    addGestureRecognizer(tap);
    // The pan must not take the touches away from the views below, where the ink follows them too.
    panRecognizer_->cancelsTouchesInView = false;
    panRecognizer_->addTarget({this, &BWLThumbTrack::handlePanGesture});
    updatePanRecognizerTarget();

    touchController_ = make<BWLInkTouchController>(thumbView_);
    touchController_->inkView()->setClipsRippleToBounds(false);
    touchController_->inkView()->inkLayer().shouldFillBackgroundOnSpread = false;
    touchController_->delegate = strong(this);
    // Comes after the touch controller is made, because it colours the ink view. A missing group
    // is replaced there by the default one.
    setColorGroup(colorGroup_);
    setValue(minimumValue_);
}

// Values

void BWLThumbTrack::setValue(double value, bool animated, bool userGenerated, Completion completion) {
    // Clamped first, then moved to the nearest step, so the result is within the range and on a
    // step.
    const double previous = value_, next = closestValueToTargetValue(BWLGeometry::boundf(value, minimumValue_, maximumValue_));
    const auto told = delegate.lock();
    // The delegate hears of the jump while value_ is still the old one, and only if the value
    // really changes.
    if (next != previous && told) told->thumbTrackWillJumpToValue(*this, next);
    value_ = next;
    // A value set by the program counts as already reported, so it causes no change event later.
    if (!userGenerated) lastDispatchedValue_ = next;
    moveViews(animated, previous, std::move(completion));
}

void BWLThumbTrack::setMinimumValue(double value) {
    minimumValue_ = value;
    // The value is only pushed up to the new limit: it isn't snapped to a step, and the delegate
    // isn't told.
    value_ = std::max(value_, value);
    moveViews(false, value_, {});
}

void BWLThumbTrack::setMaximumValue(double value) {
    maximumValue_ = value;
    value_ = std::min(value_, value);
    moveViews(false, value_, {});
}

void BWLThumbTrack::setFilledTrackAnchorValue(double value) {
    // Clamped to the range of this moment, so the limits should be set before the anchor.
    filledTrackAnchorValue_ = BWLGeometry::boundf(value, minimumValue_, maximumValue_);
    moveViews(false, value_, {});
}

void BWLThumbTrack::setNumDiscreteValues(size_t count) {
    numDiscreteValues_ = count;
    // Setting the same value again moves it to the nearest of the new steps.
    setValue(value_);
}

double BWLThumbTrack::closestValueToTargetValue(double targetValue) const {
    if (numDiscreteValues_ < 2) return targetValue;
    const double range = maximumValue_ - minimumValue_;
    constexpr double threeLastPlaces = 3 * std::numeric_limits<double>::epsilon();
    // A range that is empty, or lost in rounding beside its limits, would make the division below
    // meaningless.
    if (std::abs(range) < std::numeric_limits<double>::min() || std::abs(range) < std::abs(maximumValue_ + minimumValue_) * threeLastPlaces)
        return minimumValue_;
    const double steps = float(numDiscreteValues_ - 1);
    // With 5 values from 0 to 100 there are 4 steps: 30 gives 1.2, rounded to 1, which is a part
    // of 0.25 and so the value 25.
    const double part = std::round(steps * (targetValue - minimumValue_) / range) / steps;
    // Weighting both limits gives exactly the maximum at part 1 and the minimum at part 0, where
    // adding steps up could miss them by rounding.
    return maximumValue_ * part + minimumValue_ * (1 - part);
}

/// 0 at the minimum, 1 at the maximum; 0 in a range without length.
double BWLThumbTrack::relativeValueForValue(double value) const {
    const double range = std::abs(maximumValue_ - minimumValue_);
    return range > 0 ? (BWLGeometry::boundf(value, minimumValue_, maximumValue_) - minimumValue_) / range : 0;
}

CGPoint BWLThumbTrack::thumbPositionForValue(double value) const {
    // With a radius of 6 and a pan range of 88, the value 30 of 0 to 100 lies at 6 + 0.3 * 88 =
    // 32.4.
    return {thumbRadius_ + relativeValueForValue(value) * thumbPanRange(), bounds().height / 2};
}

double BWLThumbTrack::valueForThumbPosition(CGPoint position) const {
    const double part = (position.x - thumbRadius_) / thumbPanRange();
    // Positions beyond the ends give the limits. Without a pan range, 0 / 0 at the thumb's place
    // isn't a number and is taken as the maximum. The result isn't snapped; callers do that.
    const double within = std::isnan(part) ? 1 : std::clamp(part, 0.0, 1.0);
    return maximumValue_ * within + minimumValue_ * (1 - within);
}

bool BWLThumbTrack::isThumbAtStart() const { return std::abs(thumbPosition().x - thumbPositionForValue(minimumValue_).x) < atStart; }

// Looks

void BWLThumbTrack::setThumbRadius(double radius) {
    thumbRadius_ = radius;
    thumbView_->setCornerRadius(radius);
    const CGPoint center = thumbView_->center();
    // Built around the old centre, so the thumb grows or shrinks in place until layout moves it
    // for the new radius.
    thumbView_->setFrame({center.x - radius, center.y - radius, 2 * radius, 2 * radius});
    setNeedsLayout();
}

void BWLThumbTrack::setColorGroup(BWLColorGroupRef group) {
    colorGroup_ = group ? std::move(group) : BWLColorGroup::quembaBlueColors();
    thumbOnColor_ = colorGroup_->regularColor();
    // When the colours are blended the whole track takes this one, at half strength, so that the
    // thumb stands out from it.
    trackOnColor_ = interpolateOnOffColors_ ? thumbOnColor_->colorWithAlphaComponent(0.5) : *thumbOnColor_;
    touchController_->inkView()->setBackgroundColorGroup(*colorGroup_);
    updateColors(value_);
}

void BWLThumbTrack::setColor(std::optional<UIColor>& place, std::optional<UIColor> color) {
    place = std::move(color);
    updateColors(value_);
}

void BWLThumbTrack::setInterpolateOnOffColors(bool interpolate) {
    interpolateOnOffColors_ = interpolate;
    // The track's colour depends on this switch, so it is derived from the group again.
    setColorGroup(colorGroup_);
}

void BWLThumbTrack::setEnabled(bool enabled) {
    UIControl::setEnabled(enabled);
    if (enabled) setColorGroup(colorGroup_);
    updateColors(value_);
}

void BWLThumbTrack::layoutSubviews() {
    UIControl::layoutSubviews();
    updateTrackMask();
    updateViews(value_);
}

void BWLThumbTrack::updateTrackMask() {
    // Inset by the radius, the track ends under the thumb's centre at either limit instead of at
    // the view's edges.
    const double inset = trackEndsAreInset ? thumbView_->cornerRadius() : 0;
    const CGRect track = CGRect(0, 0, bounds().width, trackHeight).insetBy({0, inset, 0, inset});
    // A track narrower than it is high has no room for two half circles and stays square.
    const bool isRound = trackEndsAreRounded && trackHeight <= track.width;
    UIBezierPath path = UIBezierPath::bezierPathWithRoundedRect(track, isRound ? trackHeight / 2 : 0);
    if (!isEnabled() && disabledTrackHasThumbGaps) {
        const CGRect thumb = trackView_->convertRectFromView(thumbView_->bounds(), thumbView_.get());
        // The gap is wider than the thumb by the track's height on each side: 16 for a thumb of 12
        // on a track of 2. It is cut to the track, because a part outside would be covered once
        // and so be shown.
        path.append(UIBezierPath::bezierPathWithRect(thumb.insetBy({0, -trackHeight, 0, -trackHeight}).intersection(track)));
    }
    trackMaskLayer_->setPath(std::move(path));
}

void BWLThumbTrack::updateViews(double shownValue, double duration) {
    thumbView_->setCenter(thumbPositionForValue(shownValue));
    trackView_->setFrame({0, (bounds().height - trackHeight) / 2, bounds().width, trackHeight});
    updateColors(shownValue, duration);
}

static UIColor between(const std::optional<UIColor>& off, const std::optional<UIColor>& on, double part) {
    return fue_interpolateFromColor(off.value_or(hiddenColor), on.value_or(hiddenColor), part);
}

void BWLThumbTrack::updateColors(double shownValue, double duration) {
    auto paint = [&](const std::optional<UIColor>& thumb, const std::optional<UIColor>& border, const std::optional<UIColor>& track) {
        thumbView_->layer()->setBackgroundColor(thumb);
        thumbView_->layer()->setBorderColor(border);
        trackView_->setBackgroundColor(track);
    };
    CATransaction::begin();
    // The filled part is a bare layer, which a view animation doesn't carry along; the transaction
    // gives it the same duration.
    CATransaction::setAnimationDuration(duration);
    CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::easeInEaseOut());
    if (!isEnabled()) {
        // The border shows only near the minimum; elsewhere a disabled thumb has none.
        paint(thumbDisabledColor_, isThumbAtStart() ? thumbDisabledColor_ : hiddenColor, trackDisabledColor_);
        trackOnLayer_->setBackgroundColor(hiddenColor);
    } else if (interpolateOnOffColors_) {
        const double part = relativeValueForValue(shownValue);
        const UIColor thumb = between(thumbOffColor_, thumbOnColor_, part);
        paint(thumb, thumb, between(trackOffColor_, trackOnColor_, part));
        trackOnLayer_->setBackgroundColor(hiddenColor);
    } else {
        paint(thumbOnColor_, thumbOnColor_, trackOffColor_);
        trackOnLayer_->setBackgroundColor(trackOnColor_);
        // The filled part runs between this point and the thumb, on whichever side the thumb is.
        double anchor = thumbPositionForValue(filledTrackAnchorValue_).x;
        if (!trackEndsAreInset) {  // filled to its very end
            // At a radius of 6, the minimum lies at x = 6; taking the radius off brings the fill
            // to the track's edge at 0.
            if (filledTrackAnchorValue_ <= minimumValue_) anchor -= thumbRadius_;
            if (filledTrackAnchorValue_ >= maximumValue_) anchor += thumbRadius_;
        }
        const double thumb = thumbPositionForValue(shownValue).x;
        trackOnLayer_->setFrame({std::min(anchor, thumb), 0, std::abs(thumb - anchor), trackHeight});
    }
    CATransaction::commit();
}

// Movement

/// Across the anchor the thumb goes in two legs, so that the filled part shrinks to nothing before it grows on the other side.
void BWLThumbTrack::moveViews(bool animated, double previousValue, Completion completion) {
    // Every later call, animated or not, raises the counter. The second leg can tell from its own
    // number that it is out of date.
    const uint64_t move = ++moves_;
    if (!animated) {
        updateViews(value_);
        if (completion) completion();
        return;
    }
    auto go = [this](double duration, double shownValue, UIView::Completion then) {
        UIView::animateWithDuration(
            duration, 0, moveOptions, [this, duration, shownValue] { updateViews(shownValue, duration); }, std::move(then));
    };
    // Runs the caller's completion whether or not the animation reached its end.
    auto finish = [completion = std::move(completion)](bool) {
        if (completion) completion();
    };
    const double anchor = filledTrackAnchorValue_;
    // Starting or ending exactly on the anchor isn't a crossing, as the fill then only shrinks or
    // only grows.
    const bool crosses = (previousValue < anchor && anchor < value_) || (value_ < anchor && anchor < previousValue);
    if (!crosses) return go(moveDuration, value_, finish);
    // With the anchor at 0, going from -20 to 60 takes 0.25 * 20 / 80 = 0.0625 s to the anchor and
    // 0.1875 s beyond it. The sum can't be zero, since the two values lie on different sides.
    const double firstLeg = moveDuration * std::abs(previousValue) / (std::abs(previousValue) + std::abs(value_));
    go(firstLeg, anchor, weakly(this, [this, go, finish, move, firstLeg](bool finished) {
           // A newer movement has taken over: the second leg is dropped, but the caller still gets
           // its completion.
           if (move != moves_) return finish(finished);
           go(moveDuration - firstLeg, value_, finish);
       }));
}

/// The thumb stays where it is seen at this moment.
void BWLThumbTrack::interruptAnimation() {
    // The view already has its goal as position, so the seen one must be copied before the
    // animations go, or the thumb would jump.
    if (thumbView_->layer()->isAnimating()) thumbView_->setCenter(thumbView_->layer()->presentationLayer()->position());
    for (auto& layer : {thumbView_->layer(), trackView_->layer(), trackOnLayer_}) layer->removeAllAnimations();
}

// Touches

void BWLThumbTrack::setPanningAllowedOnEntireControl(bool allowed) {
    if (std::exchange(panningAllowedOnEntireControl_, allowed) != allowed) updatePanRecognizerTarget();
}

void BWLThumbTrack::updatePanRecognizerTarget() {
    if (const auto view = panRecognizer_->view()) view->removeGestureRecognizer(panRecognizer_);
    (panningAllowedOnEntireControl_ ? *this : static_cast<UIView&>(*thumbView_)).addGestureRecognizer(panRecognizer_);
}

bool BWLThumbTrack::pointInside(CGPoint point, const UIEvent*) const {
    // A control 20 high gets a margin of -14 on all four sides and so takes touches over a height
    // of 48. From 48 upwards nothing is added.
    const double margin = std::min((bounds().height - smallestTouchHeight) / 2, 0.0);
    return bounds().insetBy({margin, margin, margin, margin}).contains(point);
}

void BWLThumbTrack::handleTapGesture(UITapGestureRecognizer& recognizer) {
    if (!isEnabled() || recognizer.state() != UIGestureRecognizerStateRecognized) return;
    // Stopped before anything is measured, so that the tap is compared with the thumb as it is
    // seen.
    interruptAnimation();
    const CGPoint location = recognizer.locationInView(this);
    const auto asked = delegate.lock();
    // The delegate is asked about the value under the finger, before snapping, and also for a tap
    // on the thumb that is then ignored.
    if (asked && !asked->thumbTrackShouldJumpToValue(*this, valueForThumbPosition(location))) return;
    if (!tapsAllowedOnThumb && BWLGeometry::distanceBetweenPoints(location, thumbPosition()) < thumbView_->cornerRadius()) return;
    setValueFromThumbPosition(location, true);
}

void BWLThumbTrack::setValueFromThumbPosition(CGPoint position, bool isTap) {
    // From 0 in a range of 0 to 1, a tap anywhere goes to 1, and from 1 back to 0. A pan instead
    // goes to the nearer side.
    const bool isSwitch = isTap && numDiscreteValues_ == 2;  // goes to the other side, wherever it is tapped
    const double target = isSwitch ? value_ < (minimumValue_ + maximumValue_) / 2 ? maximumValue_ : minimumValue_
                                   : closestValueToTargetValue(valueForThumbPosition(position));
    if (const auto told = delegate.lock()) told->thumbTrackWillAnimateToValue(*this, target);
    // The change event waits for the end of the movement, and comes before the delegate hears of
    // it.
    setValue(target, true, true, weakly(this, [this, target] {
                 sendChangeAction();
                 if (const auto told = delegate.lock()) told->thumbTrackDidAnimateToValue(*this, target);
             }));
}

void BWLThumbTrack::handlePanGesture(UIPanGestureRecognizer& recognizer) {
    if (!isEnabled()) return;
    interruptAnimation();
    const CGPoint location = recognizer.locationInView(this);
    const auto state = recognizer.state();
    if (state == UIGestureRecognizerStateBegan) {
        // Keeps the distance between finger and thumb: grabbed at 53 with the thumb at 50, it is
        // 3, and a finger at 73 puts the thumb at 70.
        panThumbGrabPosition_ = location.x - thumbPosition().x;
        isTrackingTouches_ = true;
        sendActionsForControlEvents(UIControlEventTouchDown);
    }
    // The thumb follows without animation. As the value comes from the user, it stays unreported
    // until sendChangeAction runs.
    if (state == UIGestureRecognizerStateBegan || state == UIGestureRecognizerStateChanged)
        setValue(valueForThumbPosition({location.x - panThumbGrabPosition_, location.y}), false, true, {});
    if (state == UIGestureRecognizerStateChanged && continuousUpdateEvents) sendChangeAction();
    if (state != UIGestureRecognizerStateEnded && state != UIGestureRecognizerStateCancelled) return;

    // Starts from the thumb, not the finger, so the grab distance doesn't shift the result. This
    // also sends the change event if none was sent on the way.
    setValueFromThumbPosition(thumbPosition(), false);
    isTrackingTouches_ = false;
    sendActionsForControlEvents(state == UIGestureRecognizerStateCancelled ? UIControlEventTouchCancel
                                : pointInside(location, nullptr)           ? UIControlEventTouchUpInside
                                                                           : UIControlEventTouchUpOutside);
}

void BWLThumbTrack::sendChangeAction() {
    if (value_ == lastDispatchedValue_) return;
    // Noted before sending, so a handler that leads back here sends no second event for the same
    // value.
    lastDispatchedValue_ = value_;
    sendActionsForControlEvents(UIControlEventValueChanged);
}

}  // namespace dulm
