#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "ui/kit/side_view/carousel/carousel_item.h"

namespace dulm {

enum FUESideViewCarouselViewMode {
    FUESideViewCarouselViewModeCollapsed,
    FUESideViewCarouselViewModeExpanded,  // the list of accounts is open: only the selected one shows here
    FUESideViewCarouselViewModeLocked     // there is nothing to choose
};

class FUESideViewCarouselView;

/// Told of what the user does.
class FUESideViewCarouselViewDelegate {
public:
    virtual ~FUESideViewCarouselViewDelegate() = default;
    virtual void carouselViewWillChangeViewMode(FUESideViewCarouselView&, FUESideViewCarouselViewMode) {}
    virtual void carouselViewDidSelectProfile(FUESideViewCarouselView&, const FUESideViewProfileRef&, size_t /*index*/) {}
    virtual void carouselViewDidFinishSelectingProfile(FUESideViewCarouselView&) {}  // all have come to rest
};

/// A band with the selected account, large, with its name and its background, and the next two, small. A tap on one of them, or a finger
/// that drags them along, selects another; a tap on the arrow or the name opens the list of accounts. Main thread.
class FUESideViewCarouselView : public UIView, public UIGestureRecognizerDelegate {
public:
    explicit FUESideViewCarouselView(const CGRect& frame = {});

    std::weak_ptr<FUESideViewProfileDataSource> dataSource;
    std::weak_ptr<FUESideViewCarouselViewDelegate> delegate;
    void reloadData();
    void reloadProfile(const FUESideViewProfile& profile);

    FUESideViewCarouselViewMode viewMode() const { return viewMode_; }
    void setViewMode(FUESideViewCarouselViewMode mode);
    const FUESideViewProfileRef& selectedProfile() const { return selectedProfile_; }
    void setSelectedProfile(const FUESideViewProfileRef& profile) { setSelectedProfile(profile, profiles_.size() > 1); }
    void setSelectedProfile(const FUESideViewProfileRef& profile, bool animated);  // one that isn't in the data source changes nothing
    /// The band that the background covers, and how far it reaches beyond.
    void setBackgroundViewport(double height, double outset);

    void layoutSubviews() override;
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    bool gestureRecognizerShouldBeRequiredToFailBy(UIGestureRecognizer& recognizer, UIGestureRecognizer& other) override;

protected:
    void didMake() override;

private:
    using Item = std::shared_ptr<FUESideViewCarouselItem>;
    using Transitions = std::vector<FUESideViewCarouselItemTransition>;
    static constexpr int numberOfLocations = 5;

    std::optional<size_t> profileIndexForProfile(const FUESideViewProfile& profile) const;
    size_t profileIndexForLocation(int location) const;
    Item carouselItemForLocation(int location);
    Item generateItemForProfileIndex(size_t index);
    void putItem(FUESideViewCarouselItem& item, int location) const;

    void rebuildItems();
    void updateVisibleCarouselItems();
    void removeItemsOutOfSight();
    bool select(const FUESideViewProfileRef& profile);

    FUESideViewCarouselItemTransition transition(const Item& item, int from, int to, int overshoot);
    Transitions transitionsWithShift(int shift);
    void animateTransitionToProfile(const FUESideViewProfile& profile, bool shouldNotify);
    void performTransitions(const Transitions& transitions, bool complete, bool shouldNotify, double duration);

    void chevronTouched();
    void avatarTouched(UIControl& avatar);

    // Dragging
    enum PanZone { NoZone, SmallAvatars, LargeAvatar, BetweenThem };  // in which the finger came down
    void handlePan();
    void handlePanBegan();
    void handlePanChange();
    bool panGoesThrough() const;  // when the finger lets go now
    void handlePanComplete(bool complete);

    // For screen readers
    void updateAccessibilityElements();
    void announceSelection();
    static std::string accessibilityLabelForProfile(const FUESideViewProfile& profile);

    FUESideViewCarouselViewMode viewMode_ = FUESideViewCarouselViewModeCollapsed;
    std::vector<FUESideViewProfileRef> profiles_;
    FUESideViewProfileRef selectedProfile_;
    size_t selectedProfileIndex_ = 0;
    std::array<Item, numberOfLocations> itemsByLocation_;  // the outer two only during a drag
    std::vector<Item> leavingItems_;                       // until the latest animation has ended
    uint64_t animations_ = 0;

    const std::shared_ptr<UIView> carouselAccessibilityView_ = make<UIView>(), backgroundView_ = make<UIView>();
    const std::shared_ptr<FUESideViewChevronButton> chevronButton_ = make<FUESideViewChevronButton>();
    double backgroundViewportHeight_ = 0, backgroundViewportOutset_ = 0;
    CGRect lastBounds_;

    const std::shared_ptr<UIPanGestureRecognizer> panRecognizer_ = make<UIPanGestureRecognizer>();
    PanZone panZone_ = NoZone;
    bool rebuildsAfterDrag_ = false;
    double panningTrackDistance_ = 0;  // of one whole step
    Transitions panTransitions_;
    double lastPanTween_ = 0;  // below 0 to the left
};

}  // namespace dulm
