/*
 * Holds the views of one account in a carousel and moves them between numbered locations. A table
 * says how an item looks at rest in each location; a transition reads the rows for its start, its
 * end and its overshoot and sets each view to a value in between, according to the progress.
 * Avatar and badge, labels, and background are tweened separately, as they follow different rules
 * for fading, stacking and small numbers of accounts. Views are put into their containers on the
 * first transition that shows them, and stay there until they are taken out together.
 */
#include "ui/kit/side_view/carousel/carousel_item.h"

#include "platform/base/text.h"
#include "platform/text/locale.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr double avatarSize = 64, badgeHeight = 30, labelHeight = 20, roomForChevron = 66, sinksBy = 6;

static void styleCarouselLabel(UILabel& label, const std::string& text, const UIFont& font, const UIColor& color) {
    label.setText(text);
    label.setFont(font);
    label.setTextColor(color);
    label.autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    if (FUEIsRTLLayout()) FUEFlipTextAlignmentForRTL(label);
}

FUESideViewCarouselItem::FUESideViewCarouselItem(const FUESideViewProfileRef& profile, size_t carouselProfileCount)
    : profile(profile),
      carouselProfileCount(carouselProfileCount),
      avatarView(make<FUESideViewAvatarView>(CGRect(0, 0, avatarSize, avatarSize), profile)) {
    styleCarouselLabel(*profileLabel, profile->sideViewProfileEmail, panelFontForSideViewProfileHeaderLabel(),
                       panelColorForSideViewProfileHeaderLabel());
    styleCarouselLabel(*nameLabel, profile->sideViewProfileDisplayName, panelFontForSideViewProfileNameLabel(),
                       panelColorForSideViewProfileNameLabel());
    // With the anchor in the top left corner, setCenter() places that corner and scaling leaves it
    // where it is. tweenAvatar() relies on both.
    avatarView->layer()->setAnchorPoint({0, 0});
    backgroundView->setImage(profile->sideViewProfileBackgroundImage);
    backgroundView->setBackgroundColor(UIColor::colorWithWhite(0.5));
    backgroundView->setContentMode(UIViewContentModeScaleAspectFill);
    backgroundView->setClipsToBounds(true);
    backgroundView->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
}

void FUESideViewCarouselItem::removeViewsFromSuperviews() {
    // Reads the field and not notificationLabel(), which would make a badge just to remove it. The
    // field is null if none has been made.
    for (const std::shared_ptr<UIView>& view :
         std::initializer_list<std::shared_ptr<UIView>>{profileLabel, nameLabel, avatarView, backgroundView, notificationLabel_})
        if (view) view->removeFromSuperview();
}

std::string FUESideViewCarouselItem::description() const {
    return format("<%@: %p> {\n  profile: %@\n  location: %d\n}", isa().name(), static_cast<const void*>(this), profile->description(),
                  location);
}

static std::string badgeText(int64_t count) {
    // 99 is written out; from 100 on a string from the resources takes its place.
    return count < 100 ? decimalText(double(count)) : panelCarouselViewHeaderNotificationBadgeOverflowTemplateString();
}

static double badgeWidth(const std::string& text) {
    const size_t characters = utf16Length(text);
    // One, two and three characters give 30, 40 and 50. A width of 30 equals the height, so a
    // single digit sits in a circle. Any other length gives 0, so a text for the overflow has to
    // fit in three UTF-16 units to be seen.
    return characters >= 1 && characters <= 3 ? 20 + 10 * double(characters) : 0;
}

const std::shared_ptr<UILabel>& FUESideViewCarouselItem::notificationLabel() {
    // Made on first use and kept, so a count that changes later doesn't alter an existing badge.
    // Without a count the result is null, which callers have to check.
    if (notificationLabel_ || !profile->sideViewProfileNotificationCount) return notificationLabel_;
    const std::string text = badgeText(*profile->sideViewProfileNotificationCount);
    notificationLabel_ = make<UILabel>(CGRect(0, 0, badgeWidth(text), badgeHeight));
    notificationLabel_->setText(text);
    notificationLabel_->setFont(panelFontForSideViewNotificationBadgeLabel());
    notificationLabel_->setTextAlignment(NSTextAlignmentCenter);
    notificationLabel_->setTextColor(panelColorForSideViewNotificationLabelText());
    notificationLabel_->setBackgroundColor(panelColorForSideViewNotificationLabelBackground());
    notificationLabel_->layer()->setCornerRadius(badgeHeight / 2);
    notificationLabel_->setClipsToBounds(true);
    return notificationLabel_;
}

// ---- The five locations

namespace {

// The look of an item at rest in one location. Values between two locations are computed from two
// of these.
struct CarouselPlace {
    double avatarX;
    bool countsFromRight;  // the avatar's x, from the right edge of the carousel
    double avatarScale, avatarAlpha;
    CGPoint badgeOffset;  // of its centre, from the avatar's corner
    double badgeScale;
    double labelX, labelAlpha;
    double backgroundAlpha, backgroundAlphaShiftingLeft, backgroundShift;
};

constexpr double avatarY = 16;
// The index is the location. In a carousel 320 wide the avatars start at -64, 16, 208, 264 and
// 280: out of sight on the left, selected at full size, two small ones 40 wide, and one on the
// right that has faded out.
constexpr CarouselPlace carouselPlaces[] = {
    {-64, false, 1, 0, {16, 62}, 1, 0, 0, 0, 0, -12},      //
    {16, false, 1, 1, {16, 62}, 1, 16, 1, 1, 1, 0},        //
    {-112, true, 0.625, 1, {8, 40}, 0.8, 32, 0, 1, 1, 0},  //
    {-56, true, 0.625, 1, {8, 40}, 0.8, 32, 0, 0, 1, 0},   //
    {-40, true, 0.625, 0, {8, 40}, 0.8, 32, 0, 0, 1, 0},
};
constexpr int selectedLocation = 1, outermostShownLocation = 3;

/// With few accounts there is one place less, or two, so that nobody is seen twice.
int locationForProfileCount(int location, size_t count) {
    // With two accounts 2 becomes 3, and 3 becomes 4, so the one that isn't selected sits in the
    // outer small place. With one account everything past the selected location becomes 4, which
    // is invisible.
    if (count == 2 && location >= 2) return location == 2 ? 3 : 4;
    return count == 1 && location > selectedLocation ? 4 : location;
}

}  // namespace

template <class ValueAt>
double FUESideViewCarouselItemTransition::tweened(const Way& way, double progress, const ValueAt& valueAt) {
    // Up to 1 the value runs straight from start to end; beyond 1 it goes on from the end towards
    // the overshoot, and both formulas agree at 1. For an avatar going from 2 to 1 with overshoot
    // 0, in a width of 320, progress 0.5 gives 112, and 1.1 gives 16 + (-64 - 16) * 0.1 = 8.
    const double from = valueAt(way.from), to = valueAt(way.to);
    return progress <= 1 ? from + (to - from) * progress : to + (valueAt(way.overshoot) - to) * (progress - 1);
}

void FUESideViewCarouselItemTransition::tween(double progress) const {
    tweenAvatar(progress);
    tweenLabels(progress);
    tweenBackground(progress);
}

FUESideViewCarouselItemTransition::Way FUESideViewCarouselItemTransition::wayOfAvatar() const {
    // Meant for avatar and badge. The background needs the plain locations: when it goes from 1 to
    // 2 it stays opaque beneath the new one, but with two accounts the adjusted 3 would make it
    // fade out.
    const auto adjusted = [&](int location) { return locationForProfileCount(location, item->carouselProfileCount); };
    return {adjusted(fromLocation), adjusted(toLocation), adjusted(overshootLocation)};
}

void FUESideViewCarouselItemTransition::tweenAvatar(double progress) const {
    const Way way = wayOfAvatar();
    const double width = containerView->bounds().width;
    const auto value = [&](auto valueAt) {
        return tweened(way, progress, [&](int location) -> double { return valueAt(carouselPlaces[location]); });
    };
    // The width is added for each location before tweening, so an avatar can travel between a
    // place counted from the right and one counted from the left.
    const CGPoint corner{value([&](auto& place) { return place.avatarX + (place.countsFromRight ? width : 0); }), avatarY};
    const double scale = value([](auto& place) { return place.avatarScale; });
    // A disabled item is invisible wherever it is, and its corner lies 6 lower, so switching it
    // within an animation makes it sink and fade.
    const double alpha = item->enabled ? value([](auto& place) { return place.avatarAlpha; }) : 0;
    const auto isShown = [](int location) { return location >= selectedLocation && location <= outermostShownLocation; };
    // One visible end is enough. An item that goes between 0 and 4 isn't added at all.
    const bool belongsHere = isShown(way.from) || isShown(way.to);
    // True when an item leaves the outermost place inwards or arrives there, from either side.
    const bool passesOverNeighbour = (way.from == outermostShownLocation && way.to < way.from) || way.to == outermostShownLocation;
    const auto show = [&](const std::shared_ptr<UIView>& view) {
        view->setHidden(item->hidden);
        view->setAlpha(alpha);
        // Adding a view again would bring it to the front, so one that is already there is left
        // alone to keep the stacking.
        if (belongsHere && !view->superviewOrNull()) containerView->addSubview(view);
        if (passesOverNeighbour && view->superviewOrNull()) containerView->bringSubviewToFront(view);
    };

    item->avatarView->setTransform(CGAffineTransform::scaling(scale, scale));
    // Placed by its centre, since a view's frame isn't meaningful while it is scaled.
    item->avatarView->setCenter({corner.x, corner.y + (item->enabled ? 0 : sinksBy)});
    // The avatar comes before its badge, both when added and when brought to the front; the other
    // way round it would cover the badge.
    show(item->avatarView);
    if (const auto& badge = item->notificationLabel()) {
        const double badgeScale = value([](auto& place) { return place.badgeScale; });
        badge->setTransform(CGAffineTransform::scaling(badgeScale, badgeScale));
        // The badge keeps its anchor in the middle. In the selected place its centre is at 16 + 16
        // = 32 and 16 + 62 = 78, just above the avatar's lower edge at 80.
        badge->setCenter({corner.x + value([](auto& place) { return place.badgeOffset.x; }),
                          corner.y + value([](auto& place) { return place.badgeOffset.y; })});
        show(badge);
    }
}

void FUESideViewCarouselItemTransition::tweenLabels(double progress) const {
    // Uses the plain locations, as 2, 3 and 4 have the same values for labels and an adjustment
    // would change nothing.
    const double x = tweened(way(), progress, [](int location) { return carouselPlaces[location].labelX; });
    const double alpha = tweened(way(), progress, [](int location) { return carouselPlaces[location].labelAlpha; });
    const CGRect all = containerView->bounds();
    // In a container 320 by 160 the e-mail address is 254 wide and runs from 130 to 150, with the
    // name from 110 to 130 above it.
    const CGRect frame(x, all.maxY() - 30, all.width - roomForChevron, labelHeight);
    item->profileLabel->setFrame(frame);
    item->nameLabel->setFrame(frame.movedBy(0, -labelHeight));
    for (const auto& label : {item->profileLabel, item->nameLabel}) {
        label->setAlpha(alpha);
        // Labels are opaque in the selected location alone, so an item that neither leaves nor
        // reaches it needs none in the container.
        const bool belongsHere = fromLocation == selectedLocation || toLocation == selectedLocation;
        if (belongsHere && !label->superviewOrNull()) containerView->addSubview(label);
    }
}

/// To the left, the old background slides out over the new one; to the right, the new one slides in over the old one.
void FUESideViewCarouselItemTransition::tweenBackground(double progress) const {
    const bool shiftsLeft = toLocation < fromLocation;
    const auto& background = item->backgroundView;
    // The end stands in for the overshoot, so the alpha stops at its final value. Otherwise a
    // background arriving from 2 with overshoot 0 would drop to 0.9 at progress 1.1 and let the
    // one below show through.
    background->setAlpha(tweened({fromLocation, toLocation, toLocation}, progress, [&](int location) {
        return shiftsLeft ? carouselPlaces[location].backgroundAlphaShiftingLeft : carouselPlaces[location].backgroundAlpha;
    }));
    const double shift = tweened(way(), progress, [](int location) { return carouselPlaces[location].backgroundShift; });
    // The plain backgroundView is the container of the transition, and background is the item's
    // own picture inside it. The shift reaches 12 to the left in location 0.
    background->setFrame(backgroundView->bounds().movedBy(shift, 0));
    const bool belongsHere = fromLocation == selectedLocation || toLocation == selectedLocation;
    // Goes in at the bottom, so that it doesn't cover the background on show; the next step raises
    // the one that has to slide on top.
    if (belongsHere && !background->superviewOrNull()) backgroundView->insertSubview(background, 0);
    // Going left this is the item that leaves 1, fading and moving to -12; going right it is the
    // one that arrives there from 0. The other stays opaque and still beneath it.
    if ((shiftsLeft ? fromLocation : toLocation) == selectedLocation) backgroundView->bringSubviewToFront(background);
}

}  // namespace dulm
