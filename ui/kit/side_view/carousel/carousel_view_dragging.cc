// How the carousel follows a finger, and what it says to a screen reader.

#include "ui/kit/side_panel/panel_resources.h"
#include "ui/kit/side_panel/panel_view_controller.h"
#include "ui/kit/side_view/carousel/carousel_view.h"

namespace dulm {

// goesThroughFrom is a share of one step, while flingsThroughFrom is a speed in points per second.
constexpr double grabMargin = 20, goesThroughFrom = 0.66, flingsThroughFrom = 750, letGoDuration = 0.1;
constexpr int grabbedLocation = 1, nextLocation = 2, afterNextLocation = 3;

/// Of all recognisers that follow a finger here, only its own depends on the accounts.
bool FUESideViewCarouselView::gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) {
    return &recognizer != panRecognizer_.get() || (viewMode_ == FUESideViewCarouselViewModeCollapsed && profiles_.size() > 1);
}

/// The side panel around it moves only when the accounts don't.
bool FUESideViewCarouselView::gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer&, UIGestureRecognizer& other) {
    // The panel's recogniser has to wait until this one fails, which it does when
    // gestureRecognizerShouldBegin refuses it.
    return dynamic_cast<FUEPanelPanGestureRecognizer*>(&other) != nullptr;
}

void FUESideViewCarouselView::handlePan() {
    switch (panRecognizer_->state()) {
        case UIGestureRecognizerStateBegan:
            return handlePanBegan();
        case UIGestureRecognizerStateChanged:
            return handlePanChange();
        case UIGestureRecognizerStateEnded:
            // panGoesThrough reads lastPanTween_, so it must be asked before handlePanComplete
            // resets it.
            return handlePanComplete(panGoesThrough());
        default:
            // A cancelled pan, for one, puts the accounts back where they were.
            return handlePanComplete(false);
    }
}

void FUESideViewCarouselView::handlePanBegan() {
    const Item &large = itemsByLocation_[grabbedLocation], &small = itemsByLocation_[nextLocation];
    panZone_ = NoZone;
    // Without accounts there are no items, and NoZone then turns the whole drag into nothing.
    if (!large || !small) return;
    const CGRect selected = large->avatarView->frame(), next = small->avatarView->frame();
    const double x = panRecognizer_->locationInView(this).x;
    panningTrackDistance_ = next.center().x - selected.center().x;
    // If the large avatar ends at 100 and the next begins at 180, the zones are up to 120, above
    // 160, and what lies between.
    panZone_ = x <= selected.maxX() + grabMargin ? LargeAvatar : x > next.x - grabMargin ? SmallAvatars : BetweenThem;
}

void FUESideViewCarouselView::handlePanChange() {
    if (panZone_ == NoZone || panningTrackDistance_ == 0) return;
    const double way = panRecognizer_->translationInView(this).x;
    double progress = std::abs(way) / panningTrackDistance_;
    // The logarithm joins on smoothly at 1. With a track of 100, a pull of 50 gives 0.5 and one of
    // 200 gives ln 2 + 1, about 1.69.
    if (progress > 1) progress = std::log(progress) + 1;  // beyond a whole step it goes ever harder
    const bool goesLeft = way < 0;
    // The large avatar can only be dragged to the right and the small ones only to the left; from
    // between them both ways are open.
    if (panZone_ == (goesLeft ? LargeAvatar : SmallAvatars)) progress = 0;
    if (goesLeft) progress = -progress;

    // On a change of direction the item brought in from one edge is of no use, so it goes, and the
    // other edge supplies one.
    if ((progress < 0 && lastPanTween_ >= 0) || (progress > 0 && lastPanTween_ <= 0)) {
        removeItemsOutOfSight();
        panTransitions_ = transitionsWithShift(progress < 0 ? -1 : 1);
    }
    for (const auto& one : panTransitions_) one.tween(std::abs(progress));
    lastPanTween_ = progress;
}

bool FUESideViewCarouselView::panGoesThrough() const {
    const double velocity = panRecognizer_->velocityInView(this).x;
    // A slow finger must have passed 0.66 of a step. A fast one decides by direction alone: at
    // -800, a tween of -0.2 goes through, but at 800 one of -0.9 falls back.
    if (std::abs(velocity) < flingsThroughFrom) return std::abs(lastPanTween_) > goesThroughFrom;
    return velocity > 0 ? lastPanTween_ > 0 : lastPanTween_ < 0;
}

void FUESideViewCarouselView::handlePanComplete(bool complete) {
    lastPanTween_ = 0;
    // Emptied before performTransitions, because reloadProfile and layoutSubviews take a filled
    // list for a drag under way, and the delegate may call back from there.
    const Transitions transitions = std::exchange(panTransitions_, {});
    if (!transitions.empty()) performTransitions(transitions, complete, true, letGoDuration);
    updateAccessibilityElements();
}

// ---- For screen readers

void FUESideViewCarouselView::announceSelection() {
    updateAccessibilityElements();
    // The notification names the element that the screen reader should move to, so its label has
    // to be up to date by now.
    UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, Value(std::shared_ptr<NSObject>(carouselAccessibilityView_)));
}

std::string FUESideViewCarouselView::accessibilityLabelForProfile(const FUESideViewProfile& profile) {
    std::string label;
    for (const std::string& part : {profile.sideViewProfileDisplayName, profile.sideViewProfileEmail})
        if (!part.empty()) label += part + ", ";
    // A ready-made text for the notifications takes precedence over the bare count. With only a
    // name and a count of 3, the result is "Ann, 3".
    if (!profile.sideViewProfileNotificationAccessibilityLabel.empty())
        return label + profile.sideViewProfileNotificationAccessibilityLabel;
    return profile.sideViewProfileNotificationCount ? label + std::to_string(*profile.sideViewProfileNotificationCount) : label;
}

/// The selected account, the small avatars that can be tapped, and the arrow.
void FUESideViewCarouselView::updateAccessibilityElements() {
    const Item& selected = itemsByLocation_[grabbedLocation];
    // With no item in place, an empty profile stands in, so the template still gets its two
    // values.
    const auto profile = selected ? selected->profile : make<FUESideViewProfile>();
    std::string label =
        format(panelCarouselViewHeaderAccessibilityTemplateString(), profile->sideViewProfileDisplayName, profile->sideViewProfileEmail);
    if (!profile->sideViewProfileNotificationAccessibilityLabel.empty())
        label += ", " + profile->sideViewProfileNotificationAccessibilityLabel;
    carouselAccessibilityView_->setAccessibilityLabel(label);

    Elements elements{carouselAccessibilityView_};
    for (const int location : {nextLocation, afterNextLocation}) {
        const Item& item = itemsByLocation_[size_t(location)];
        // With two accounts, location 3 repeats the selected one, so 2 < 3 leaves it out here.
        if (!item || !item->enabled || item->hidden || profiles_.size() < size_t(location)) continue;
        const auto& avatar = item->avatarView;
        avatar->setIsAccessibilityElement(true);
        avatar->setAccessibilityLabel(accessibilityLabelForProfile(*item->profile));
        avatar->setAccessibilityHint(panelCarouselViewHeaderSelectAccountAccessibilityHintString());
        avatar->setAccessibilityTraits(UIAccessibilityTraitButton);
        elements.push_back(avatar);
    }
    elements.push_back(chevronButton_);
    setAccessibilityElements(std::move(elements));
}

}  // namespace dulm
