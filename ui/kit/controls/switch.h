/*
 * Joins an on/off state to a thumb track that the user taps or drags. The state changes and the
 * event goes out when the thumb is about to move; once it has arrived, it is compared with the
 * state and sent back if they differ.
 */
#pragma once
#include "ui/kit/core/thumb_track.h"

namespace dulm {

/// On or off. It sends `UIControlEventValueChanged` the moment the user has flipped it, and never for `setOn`. Main thread.
class BWLSwitch : public UIControl, public BWLThumbTrackDelegate {
public:
    // Fixed, whatever room is offered; the switch row reckons its text width from it.
    static constexpr CGSize size{36, 24};
    static std::shared_ptr<BWLSwitch> switchControl() { return make<BWLSwitch>(); }
    BWLSwitch();

    bool isOn() const { return on_; }
    void setOn(bool on, bool animated = false);
    void setColorGroup(BWLColorGroupRef group) { track_->setColorGroup(std::move(group)); }  // null: blue
    const std::shared_ptr<BWLThumbTrack>& thumbTrack() const { return track_; }

    void setEnabled(bool enabled) override;
    CGSize sizeThatFits(CGSize) const override { return size; }
    CGSize intrinsicContentSize() const override { return size; }
    void layoutSubviews() override;
    // The track decides which points count, not the bounds.
    bool pointInside(CGPoint point, const UIEvent* event) const override;
    std::optional<std::string> accessibilityValue() const override { return on_ ? "1" : "0"; }
    uint64_t accessibilityTraits() const override { return UIControl::accessibilityTraits() | UIAccessibilityTraitButton; }

protected:
    void didMake() override;

private:
    void thumbTrackWillAnimateToValue(BWLThumbTrack& track, double value) override;
    void thumbTrackDidAnimateToValue(BWLThumbTrack& track, double value) override;

    // Runs ahead of the thumb while that is moving.
    bool on_ = false;
    const std::shared_ptr<BWLThumbTrack> track_;
};

}  // namespace dulm
