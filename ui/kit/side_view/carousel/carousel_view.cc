/*
 * Lines the accounts up in a ring, with the selected one large at location 1 and the next two
 * small at 2 and 3. reloadData fills the list, and rebuildItems makes the items and their views
 * from it. An animated change of selection, or the end of a drag, is a list of transitions from
 * transitionsWithShift that performTransitions carries out: it gives the items their new places
 * first, then changes the selection and tells the delegate, and moves the views last. The counter
 * animations_ lets an older animation find out that the items are no longer its own to clear away.
 */
#include "ui/kit/side_view/carousel/carousel_view.h"

#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr double stepDuration = 0.2, modeDuration = 0.2;
constexpr double chevronSize = 44, chevronPictureMargin = 16;
constexpr double backgroundOpacity = 0.6;
constexpr int largeAvatarLocation = 1, lastSmallAvatarLocation = 3, lastLocation = 4;

FUESideViewCarouselView::FUESideViewCarouselView(const CGRect& frame) : UIView(frame) {
    setBackgroundColor(UIColor::blackColor());
    setClipsToBounds(true);
    carouselAccessibilityView_->setIsAccessibilityElement(true);
    carouselAccessibilityView_->setAccessibilityTraits(UIAccessibilityTraitStaticText);
    // It spans the whole carousel only to give screen readers one element, so it takes no touches.
    carouselAccessibilityView_->setUserInteractionEnabled(false);
    backgroundView_->setBackgroundColor(UIColor::blackColor());
    backgroundView_->setAlpha(backgroundOpacity);
    backgroundView_->setClipsToBounds(true);
    chevronButton_->setAccessibilityIdentifier("FUEChevronButtonAccessiblityIdentifier");
    chevronButton_->setAccessibilityLabel(panelAccountsButtonAccessibilityLabelString());
    for (const std::shared_ptr<UIView>& view :
         std::initializer_list<std::shared_ptr<UIView>>{carouselAccessibilityView_, backgroundView_, chevronButton_})
        addSubview(view);
}

void FUESideViewCarouselView::didMake() {
    UIView::didMake();
    chevronButton_->addTarget({this, &FUESideViewCarouselView::chevronTouched}, UIControlEventTouchUpInside);
    panRecognizer_->maximumNumberOfTouches = 1;
    panRecognizer_->delegate = weak(this);
    panRecognizer_->addTarget({this, &FUESideViewCarouselView::handlePan});
    addGestureRecognizer(panRecognizer_);
    updateAccessibilityElements();
}

void FUESideViewCarouselView::setBackgroundViewport(double height, double outset) {
    const bool isNew = height != backgroundViewportHeight_ || outset != backgroundViewportOutset_;
    backgroundViewportHeight_ = height;
    backgroundViewportOutset_ = outset;
    if (isNew) setNeedsLayout();
}

void FUESideViewCarouselView::layoutSubviews() {
    UIView::layoutSubviews();
    const CGRect all = bounds();
    // The outset counts on both sides: with a viewport of 100, an outset of 10 and bounds 150
    // high, the background is 120 high and starts at 15.
    const double height = backgroundViewportHeight_ + 2 * backgroundViewportOutset_;
    backgroundView_->setFrame(
        {all.x - backgroundViewportOutset_, all.y + (all.height - height) / 2, all.width + 2 * backgroundViewportOutset_, height});
    carouselAccessibilityView_->setFrame(all);
    const double pictureWidth = chevronButton_->currentImage() ? chevronButton_->currentImage()->size().width : 0;
    // The margin is measured to the picture, not to the larger button around it. A picture 24 wide
    // leaves 10 on either side, so the button ends 6 from the right edge and the picture 16.
    const double beyondPicture = std::floor((chevronSize - pictureWidth) / 2);
    chevronButton_->setFrame(
        {all.maxX() - chevronSize - (chevronPictureMargin - beyondPicture), all.maxY() - chevronSize, chevronSize, chevronSize});
    // New bounds send the items to their resting places again. During a drag that would pull them
    // from under the finger, so the bounds are only noted.
    if (std::exchange(lastBounds_, all) != all && panTransitions_.empty()) updateVisibleCarouselItems();
    updateAccessibilityElements();
}

// ---- The accounts

void FUESideViewCarouselView::reloadData() {
    const auto asked = dataSource.lock();
    profiles_.clear();
    for (size_t index = 0; asked && index < asked->numberOfProfilesInSideViewContainer(*this); ++index)
        profiles_.push_back(asked->sideViewContainerProfileAtIndex(*this, index));
    // The account may have another index now. If it is gone, the old index stays, and
    // profileIndexForLocation wraps it into range.
    if (selectedProfile_) select(selectedProfile_);
    rebuildItems();
}

void FUESideViewCarouselView::reloadProfile(const FUESideViewProfile& profile) {
    const auto index = profileIndexForProfile(profile);
    const auto asked = dataSource.lock();
    if (!index || !asked) return;
    profiles_[*index] = asked->sideViewContainerProfileAtIndex(*this, *index);
    // An item keeps the profile it was made with, so new data shows only in new items.
    if (panTransitions_.empty())
        rebuildItems();
    else
        rebuildsAfterDrag_ = true;  // a finger has them
}

std::optional<size_t> FUESideViewCarouselView::profileIndexForProfile(const FUESideViewProfile& profile) const {
    const auto found =
        std::find_if(profiles_.begin(), profiles_.end(), [&](auto& one) { return one->sideViewProfileID == profile.sideViewProfileID; });
    return found == profiles_.end() ? std::nullopt : std::optional(size_t(found - profiles_.begin()));
}

/// False, and nothing changes, when there is no such account.
bool FUESideViewCarouselView::select(const FUESideViewProfileRef& profile) {
    const auto index = profileIndexForProfile(*profile);
    if (!index) return false;
    selectedProfile_ = profile;
    selectedProfileIndex_ = *index;
    return true;
}

// A null profile leaves the selection alone and only makes the items anew. The first selection is
// never animated, as there is none to move away from.
void FUESideViewCarouselView::setSelectedProfile(const FUESideViewProfileRef& profile, bool animated) {
    if (!profile) {
        rebuildItems();
    } else if (!isSameProfile(profile, selectedProfile_)) {
        if (animated && selectedProfile_)
            animateTransitionToProfile(*profile, false);
        else if (select(profile))
            rebuildItems();
    }
    announceSelection();
}

// ---- The items

size_t FUESideViewCarouselView::profileIndexForLocation(int location) const {
    // With 5 accounts and index 0 selected, location 0 gives (0 + 0 + 4) % 5 = 4, and location 4
    // gives 3. The list must not be empty. With two accounts, location 3 comes round to the
    // selected one again.
    return (size_t(location) + selectedProfileIndex_ + profiles_.size() - 1) % profiles_.size();
}

FUESideViewCarouselView::Item FUESideViewCarouselView::generateItemForProfileIndex(size_t index) {
    const auto item = make<FUESideViewCarouselItem>(profiles_[index], profiles_.size());
    item->avatarView->addTarget({this, &FUESideViewCarouselView::avatarTouched}, UIControlEventTouchUpInside);
    for (const auto& label : {item->profileLabel, item->nameLabel}) {
        // A recogniser belongs to one view, so each label needs its own.
        const auto tap = make<UITapGestureRecognizer>();
        tap->addTarget({this, &FUESideViewCarouselView::chevronTouched});
        label->addGestureRecognizer(tap);
        label->setUserInteractionEnabled(true);
    }
    return item;
}

// Depends on both location and view mode, so it must run again when either changes. It moves no
// view; that is left to a tween.
void FUESideViewCarouselView::putItem(FUESideViewCarouselItem& item, int location) const {
    const bool isSelected = location == largeAvatarLocation;
    item.location = location;
    item.enabled = isSelected || viewMode_ == FUESideViewCarouselViewModeCollapsed;
    item.hidden = !isSelected && viewMode_ == FUESideViewCarouselViewModeLocked;
}

/// Null when there are no accounts.
FUESideViewCarouselView::Item FUESideViewCarouselView::carouselItemForLocation(int location) {
    Item& item = itemsByLocation_[size_t(location)];
    if (!item && !profiles_.empty()) item = generateItemForProfileIndex(profileIndexForLocation(location));
    if (item) putItem(*item, location);
    return item;
}

static void removeItem(std::shared_ptr<FUESideViewCarouselItem>& item) {
    if (const auto removed = std::exchange(item, nullptr)) removed->removeViewsFromSuperviews();
}

void FUESideViewCarouselView::removeItemsOutOfSight() {
    removeItem(itemsByLocation_.front());
    removeItem(itemsByLocation_.back());
}

/// A finger or an animation that moves the old ones has nothing in its hand any more.
void FUESideViewCarouselView::rebuildItems() {
    // With a new number, the completion of a running animation leaves the new items alone.
    ++animations_;
    rebuildsAfterDrag_ = false;
    for (Item& item : std::exchange(leavingItems_, {})) removeItem(item);
    for (Item& item : itemsByLocation_) removeItem(item);
    panTransitions_.clear();
    // From here handlePanChange ignores the rest of a drag that is still under way.
    panZone_ = NoZone;
    updateVisibleCarouselItems();
    updateAccessibilityElements();
}

void FUESideViewCarouselView::updateVisibleCarouselItems() {
    // Start, end and overshoot are the same place, so tween(1) puts an item at rest there.
    for (int location = largeAvatarLocation; location <= lastSmallAvatarLocation; ++location)
        if (const Item item = carouselItemForLocation(location)) transition(item, location, location, location).tween(1);
}

void FUESideViewCarouselView::setViewMode(FUESideViewCarouselViewMode mode) {
    if (std::exchange(viewMode_, mode) == mode) return;
    const bool isExpanded = mode == FUESideViewCarouselViewModeExpanded;
    if (chevronButton_->isSelected() != isExpanded) chevronButton_->setSelected(isExpanded);
    chevronButton_->setHidden(mode == FUESideViewCarouselViewModeLocked);
    panRecognizer_->setEnabled(mode == FUESideViewCarouselViewModeCollapsed);
    // viewMode_ is already the new one, so putItem gives the items their new state, and the block
    // makes the views glide to it.
    animateWithDuration(modeDuration, [&] { updateVisibleCarouselItems(); });
    updateAccessibilityElements();
}

// ---- From one to the next

FUESideViewCarouselItemTransition FUESideViewCarouselView::transition(const Item& item, int from, int to, int overshoot) {
    return {this, backgroundView_.get(), item, from, std::clamp(to, 0, lastLocation), std::clamp(overshoot, 0, lastLocation)};
}

/// Below 0 all move to the left, so that a later account is selected.
FUESideViewCarouselView::Transitions FUESideViewCarouselView::transitionsWithShift(int shift) {
    Transitions transitions;
    if (shift == 0 || profiles_.empty()) return transitions;
    const auto add = [&](const Item& item, int from, int to) {
        // The overshoot lies one more shift beyond the end: at a shift of -1, the item from 3 to 2
        // overshoots to 1.
        transitions.push_back(transition(item, from, to, std::clamp(to, 0, lastLocation) + shift));
        transitions.back().tween(0);
    };
    const bool toLeft = shift < 0;
    // To the left, locations 1 to 4 move, and to the right 0 to 3; the edge that items leave by
    // has nothing to bring in.
    for (int location = toLeft ? 1 : 0; location <= (toLeft ? lastLocation : lastLocation - 1); ++location)
        add(carouselItemForLocation(location), location, location + shift);

    // A longer way brings in more accounts from the edge.
    const int edge = toLeft ? lastLocation : 0, more = std::abs(shift) - 1;
    // At a shift of -3 the item from location 4 ends at 1, which leaves 2 and 3 empty. So more is
    // 2, and the two accounts that follow in the ring start at 4 as well and end at 2 and 3.
    size_t index = profileIndexForLocation(edge);
    for (int i = 0; i < more; ++i) {
        index = (index + (toLeft ? 1 : profiles_.size() - 1)) % profiles_.size();
        const Item item = generateItemForProfileIndex(index);
        putItem(*item, edge);
        add(item, edge, toLeft ? lastLocation - more + i : more - i);
    }
    return transitions;
}

/// Always to the left, past all accounts that lie between.
void FUESideViewCarouselView::animateTransitionToProfile(const FUESideViewProfile& profile, bool shouldNotify) {
    const auto index = profileIndexForProfile(profile);
    if (!index) return;
    // From index 3 to index 1 of 5 accounts it is (1 + 5 - 3) % 5 = 3 steps. The inner remainder
    // keeps the unsigned difference from wrapping when the old index lies beyond a list that has
    // become shorter.
    const size_t steps = (*index + profiles_.size() - selectedProfileIndex_ % profiles_.size()) % profiles_.size();
    // Zero steps give no transitions, but performTransitions still runs, so a tap on the large
    // avatar tells the delegate too.
    performTransitions(transitionsWithShift(-int(steps)), true, shouldNotify, stepDuration);
}

void FUESideViewCarouselView::performTransitions(const Transitions& transitions, bool complete, bool shouldNotify, double duration) {
    // The slots are emptied first, so that an arriving item can't overwrite one that has yet to
    // move.
    auto before = std::exchange(itemsByLocation_, {});
    for (const auto& one : transitions) {
        Item& place = before[size_t(one.item->location)];
        // Several items may start at the same edge while the slot holds just one, so only its
        // holder clears it.
        if (place == one.item) place = nullptr;
        const int location = complete ? one.toLocation : one.fromLocation;
        putItem(*one.item, location);
        if (location == 0 || location == lastLocation)
            leavingItems_.push_back(one.item);
        else
            itemsByLocation_[size_t(location)] = one.item;
    }
    // Items that no transition moved keep their places, as all do when the list is empty.
    for (size_t location = 0; location < numberOfLocations; ++location)
        if (before[location]) itemsByLocation_[location] = before[location];
    removeItemsOutOfSight();

    const uint64_t animation = ++animations_;
    const Item selected = complete ? itemsByLocation_[largeAvatarLocation] : nullptr;
    const auto told = shouldNotify && selected ? delegate.lock() : nullptr;
    // Only a completed move gets here; one that falls back changes no selection and tells nobody.
    if (selected && select(selected->profile)) {
        announceSelection();
        if (told) told->carouselViewDidSelectProfile(*this, selectedProfile_, selectedProfileIndex_);
    }
    animateWithDuration(
        duration, 0, UIViewAnimationOptionCurveEaseOut,
        [&] {
            if (animation != animations_) return;  // whoever was told has sent them elsewhere, or made new ones
            // complete counts as 1 or 0: on to the end, or back to the start.
            for (const auto& one : transitions) one.tween(complete);
        },
        weakly(this, [this, animation, tells = told != nullptr](bool) {
            // If a newer animation has begun, its completion clears away these items along with
            // its own.
            if (animation == animations_)
                for (Item& item : std::exchange(leavingItems_, {})) removeItem(item);
            if (animation == animations_ && std::exchange(rebuildsAfterDrag_, false)) rebuildItems();
            if (const auto told = tells ? delegate.lock() : nullptr) told->carouselViewDidFinishSelectingProfile(*this);
        }));
}

// ---- Taps

void FUESideViewCarouselView::chevronTouched() {
    // Taps on the labels come here too, and the labels can still be there when the arrow is
    // hidden.
    if (chevronButton_->isHidden()) return;
    setViewMode(viewMode_ == FUESideViewCarouselViewModeExpanded ? FUESideViewCarouselViewModeCollapsed
                                                                 : FUESideViewCarouselViewModeExpanded);
    // The delegate hears of it after the change, with the new mode.
    if (const auto told = delegate.lock()) told->carouselViewWillChangeViewMode(*this, viewMode_);
}

void FUESideViewCarouselView::avatarTouched(UIControl& avatar) {
    const auto profile = static_cast<FUESideViewAvatarView&>(avatar).profile;
    animateTransitionToProfile(*profile, true);
}

}  // namespace dulm
