#pragma once
#include "platform/graphics/text_layout.h"
#include "platform/ui/view.h"

namespace dulm {

// What the host of a side view hands in. All of it lives on the main thread.

/// An account. Two objects with the same identifier are the same account.
class FUESideViewProfile : public NSObject {
public:
    using Image = std::shared_ptr<UIImage>;
    explicit FUESideViewProfile(std::string profileID = "", std::string displayName = "", std::string email = "", Image image = nullptr,
                                Image backgroundImage = nullptr);

    std::string sideViewProfileID, sideViewProfileDisplayName, sideViewProfileEmail;
    Image sideViewProfileImage, sideViewProfileBackgroundImage;
    std::optional<int64_t> sideViewProfileNotificationCount;  // on a badge; none: no badge
    std::string sideViewProfileNotificationAccessibilityLabel;

    std::string description() const override;
};
using FUESideViewProfileRef = std::shared_ptr<FUESideViewProfile>;

/// Hosts may make new objects whenever they are asked.
inline bool isSameProfile(const FUESideViewProfileRef& one, const FUESideViewProfileRef& other) {
    return one && other ? one->sideViewProfileID == other->sideViewProfileID : one == other;
}

class FUESideViewItemLayoutSource;

/// A row of the list of items.
class FUESideViewItem : public NSObject {
public:
    explicit FUESideViewItem(std::string title = "", std::shared_ptr<UIImage> icon = nullptr,
                             std::shared_ptr<UIImage> selectedIcon = nullptr);

    std::string title;
    std::optional<std::string> subtitle;  // an empty one leaves room for a second line
    std::shared_ptr<UIImage> icon, selectedIcon;
    std::optional<NSLineBreakMode> lineBreakMode;  // of the title
    std::optional<UIColor> textColor, selectedTextColor;
    std::shared_ptr<UIView> accessoryView;  // at the end of the row, in the size that it has
    std::shared_ptr<UIView> backgroundView, selectedBackgroundView;
    std::shared_ptr<FUESideViewItemLayoutSource> layoutSource;  // the standard one at first; null: the row shows nothing
    std::string accessibilityLabel;                             // empty: the title
};

struct FUESideViewItemLayoutSpec {
    CGRect titleFrame, subtitleFrame, iconFrame, accessoryFrame;
};

/// Says how high a row is, and where its parts lie. This one has rows of 48 points.
class FUESideViewItemLayoutSource : public NSObject {
public:
    static std::shared_ptr<FUESideViewItemLayoutSource> standard() { return strong(&shared<FUESideViewItemLayoutSource>()); }
    virtual double heightForItem(const FUESideViewItem&, double /*constrainedToWidth*/) const { return 48; }
    virtual FUESideViewItemLayoutSpec layoutSpecForItem(const FUESideViewItem& item, const CGRect& bounds) const;
};

/// Something to do with accounts: a row below them, or in a section of its own.
struct FUESideViewAction {
    std::string title;
    std::shared_ptr<UIImage> image;
    std::optional<int64_t> type;  // which the host is told; none: it is to show its own list of accounts
    bool shouldGroupWithProfiles = false;
};

// ---- What the host answers. The container is whoever asks.

class FUESideViewProfileDataSource {
public:
    virtual ~FUESideViewProfileDataSource() = default;
    virtual size_t numberOfProfilesInSideViewContainer(NSObject& container) = 0;
    virtual FUESideViewProfileRef sideViewContainerProfileAtIndex(NSObject& container, size_t index) = 0;
};

/// The host tells it when its accounts change.
class FUESideViewProfileContainerDelegate {
public:
    virtual ~FUESideViewProfileContainerDelegate() = default;
    virtual void numberOfProfilesChangedForProfileDataSource(FUESideViewProfileDataSource& source) = 0;
    virtual void profileDataSourceDidChangeProfile(FUESideViewProfileDataSource& source, const FUESideViewProfileRef& profile,
                                                   size_t index) = 0;
};

class FUESideViewItemDataSource {
public:
    virtual ~FUESideViewItemDataSource() = default;
    virtual size_t numberOfItemSectionsInSideViewContainer(NSObject&) { return 1; }
    virtual size_t sideViewContainerNumberOfItemsInSection(NSObject& container, size_t section) = 0;
    virtual std::shared_ptr<FUESideViewItem> sideViewContainerItemAtIndexPath(NSObject& container, const NSIndexPath& path) = 0;
    virtual std::optional<std::string> sideViewContainerTitleOfSection(NSObject&, size_t /*section*/) { return std::nullopt; }

    /// Whether it is for the host to say which items are selected, as many as it likes. Else it is the one that was tapped last.
    virtual bool selectsItems() const { return false; }
    virtual bool sideViewContainerIsItemSelectedAtIndexPath(NSObject&, const NSIndexPath&) { return false; }
};

}  // namespace dulm
