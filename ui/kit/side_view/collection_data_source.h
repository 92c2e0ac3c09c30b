/*
 * Declares two interchangeable sources for one collection view, each being its data source and its
 * layout delegate at once. The shared base supplies registration and headers, and derived classes
 * supply sections, cells, sizes and reactions to taps. They hold no state besides the reference to
 * the controller, so changing from one to the other carries nothing over.
 */
#pragma once
#include "platform/ui/collection/flow_layout.h"
#include "ui/kit/side_view/model.h"

namespace dulm {

// A declaration is enough for the reference below; the full type is needed just where its methods
// are called.
class FUESideViewController;

/// What the side view's list shows: the items or the accounts. Both read everything through their controller, which owns them.
class FUESideViewCollectionDataSource : public UICollectionViewDataSource, public UICollectionViewDelegateFlowLayout {
public:
    // A bare reference is kept, so a data source must not be used once its controller is gone.
    explicit FUESideViewCollectionDataSource(FUESideViewController& sideViewController) : sideViewController_(sideViewController) {}
    // Has to run on a list before the first cell or header is dequeued from it.
    static void registerClassesForCollectionView(UICollectionView& list);  // for both

    std::shared_ptr<UICollectionReusableView> collectionViewViewForSupplementaryElement(UICollectionView& list, const std::string& kind,
                                                                                        const NSIndexPath& path) override;
    std::optional<CGSize> collectionViewReferenceSizeForHeader(UICollectionView& list, size_t section) override;

protected:
    // Decides both the text and the height of a header. The accounts leave it at no title, which
    // gives the low header.
    virtual std::optional<std::string> titleOfSection(size_t /*section*/) const { return std::nullopt; }
    FUESideViewController& sideViewController_;
};

// The host's items, one cell per item. Selecting and deselecting are both passed on to the
// controller's delegate.
class FUESideViewCollectionItemDataSource : public FUESideViewCollectionDataSource {
public:
    using FUESideViewCollectionDataSource::FUESideViewCollectionDataSource;
    size_t numberOfSectionsInCollectionView(UICollectionView&) override;
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) override;
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& list, const NSIndexPath& path) override;
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView& list, const NSIndexPath& path) override;
    void collectionViewDidSelectItem(UICollectionView&, const NSIndexPath& path) override;
    void collectionViewDidDeselectItem(UICollectionView&, const NSIndexPath& path) override;

private:
    // Private here, but the base class still reaches it through the virtual call when it makes or
    // measures a header.
    std::optional<std::string> titleOfSection(size_t section) const override;
    // An empty item if the controller has no item data source.
    std::shared_ptr<FUESideViewItem> itemAt(const NSIndexPath& path) const;
};

/// All accounts but the selected one, and what can be done with them.
class FUESideViewCollectionProfileDataSource : public FUESideViewCollectionDataSource {
public:
    using FUESideViewCollectionDataSource::FUESideViewCollectionDataSource;
    size_t numberOfSectionsInCollectionView(UICollectionView&) override;
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) override;
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& list, const NSIndexPath& path) override;
    std::optional<CGSize> collectionViewSizeForItem(UICollectionView& list, const NSIndexPath& path) override;
    void collectionViewDidSelectItem(UICollectionView& list, const NSIndexPath& path) override;

private:
    // Includes the selected account, whose row is there with a height of 0.
    size_t numberOfProfiles() const;
    FUESideViewProfileRef profileAt(const NSIndexPath& path) const;  // null: there is an action in its place
    // Just for a path where profileAt() is null, since it subtracts the number of accounts from
    // the row in section 0.
    FUESideViewAction actionAt(const NSIndexPath& path) const;
};

}  // namespace dulm
