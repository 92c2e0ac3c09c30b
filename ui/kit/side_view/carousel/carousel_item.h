#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "ui/kit/side_view/carousel/avatar_view.h"

namespace dulm {

/// All that the carousel shows of one account. Main thread.
class FUESideViewCarouselItem : public NSObject {
public:
    FUESideViewCarouselItem(const FUESideViewProfileRef& profile, size_t carouselProfileCount);
    void removeViewsFromSuperviews();
    std::string description() const override;

    const FUESideViewProfileRef profile;
    size_t carouselProfileCount;  // of accounts in the whole carousel
    int location = 0;
    bool enabled = true;  // false: it has sunk out of sight, while the list of accounts is open
    bool hidden = false;

    const std::shared_ptr<UILabel> profileLabel = make<UILabel>(), nameLabel = make<UILabel>();  // address and name
    const std::shared_ptr<FUESideViewAvatarView> avatarView;
    const std::shared_ptr<UIImageView> backgroundView = make<UIImageView>();
    const std::shared_ptr<UILabel>& notificationLabel();  // a badge; null while the account has no count

private:
    std::shared_ptr<UILabel> notificationLabel_;
};

/// An item on its way between two of the carousel's five locations, and as far beyond as a finger pulls it:
///
///     0 off the left edge · 1 the selected account, large · 2 and 3 the next ones, small · 4 off the right edge
///
/// The views come into the containers when they are first needed there.
struct FUESideViewCarouselItemTransition {
    UIView *containerView, *backgroundView;  // the carousel, and the view in it that holds the backgrounds
    std::shared_ptr<FUESideViewCarouselItem> item;
    int fromLocation, toLocation, overshootLocation;

    void tween(double progress) const;  // 0 to 1, and on to 2 at the overshoot location

private:
    struct Way {
        int from, to, overshoot;
    };
    Way way() const { return {fromLocation, toLocation, overshootLocation}; }
    Way wayOfAvatar() const;
    void tweenAvatar(double progress) const;
    void tweenLabels(double progress) const;
    void tweenBackground(double progress) const;
    template <class ValueAt>
    static double tweened(const Way& way, double progress, const ValueAt& valueAt);
};

}  // namespace dulm
