#include "ui/kit/controls/switch.h"

#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double switchTrackHeight = 14, switchThumbRadius = 10;

namespace {

/// Leaves a finger that goes up or down to the list around it.
class SwitchTrack : public BWLThumbTrack {
public:
    using BWLThumbTrack::BWLThumbTrack;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override {
        const auto* pan = dynamic_cast<UIPanGestureRecognizer*>(&recognizer);
        if (!pan || pan->view().get() != this) return BWLThumbTrack::gestureRecognizerShouldBegin(recognizer);
        const CGPoint moved = pan->translationInView(this);
        return std::abs(moved.x) >= std::abs(moved.y);
    }
};

}  // namespace

BWLSwitch::BWLSwitch() : UIControl({{}, size}), track_(make<SwitchTrack>(CGRect({}, size))) {}

void BWLSwitch::didMake() {
    UIControl::didMake();
    setIsAccessibilityElement(true);
    track_->trackHeight = switchTrackHeight;
    track_->trackEndsAreRounded = true;
    track_->tapsAllowedOnThumb = true;
    track_->setPanningAllowedOnEntireControl(true);
    track_->setThumbRadius(switchThumbRadius);
    track_->setThumbMaxRippleRadius(2 * switchThumbRadius);
    track_->thumbView()->setHasShadow(true);
    track_->setThumbOffColor(UIColor::colorWithWhite(0.98));
    track_->setTrackOffColor(UIColor::colorWithWhite(0, 0.26));
    track_->setThumbDisabledColor(UIColor::colorWithWhite(0.74));
    track_->setTrackDisabledColor(UIColor::colorWithWhite(0, 0.12));
    track_->setInterpolateOnOffColors(true);
    track_->setNumDiscreteValues(2);
    track_->delegate = weak(this);
    fue_flipViewForRTL(*track_);
    addSubview(track_);
}

void BWLSwitch::setOn(bool on, bool animated) {
    on_ = on;
    track_->setValue(on, animated);
}

void BWLSwitch::setEnabled(bool enabled) {
    UIControl::setEnabled(enabled);
    track_->setEnabled(enabled);
    if (!enabled && track_->isTracking()) setOn(on_);  // the finger's end won't be told
}

void BWLSwitch::layoutSubviews() { track_->setCenter(bounds().center()); }

bool BWLSwitch::pointInside(CGPoint point, const UIEvent* event) const {
    return track_->pointInside(convertPointToView(point, track_.get()), event);
}

// The track itself tells of a change only when its thumb has arrived. By then the switch's row may show something else.
void BWLSwitch::thumbTrackWillAnimateToValue(BWLThumbTrack&, double value) {
    if (std::exchange(on_, value > 0) != (value > 0)) sendActionsForControlEvents(UIControlEventValueChanged);
}

// Whoever heard of the flip may have taken it back before the thumb set out.
void BWLSwitch::thumbTrackDidAnimateToValue(BWLThumbTrack& track, double) {
    if (!track.isTracking() && (track.value() > 0) != on_) setOn(on_, true);
}

}  // namespace dulm
