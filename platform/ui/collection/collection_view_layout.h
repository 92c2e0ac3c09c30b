#pragma once
#include "platform/ui/list/list_view.h"

namespace dulm {

class UICollectionView;

/// Says where the items of one collection lie. Main thread.
class UICollectionViewLayout : public NSObject {
public:
    using Attributes = UICollectionViewLayoutAttributes;
    std::shared_ptr<UICollectionView> collectionView() const;
    void invalidateLayout();

    virtual void prepareLayout() {}  // before any question, and again after every change
    virtual CGSize collectionViewContentSize() = 0;
    virtual std::vector<Attributes> layoutAttributesForElementsInRect(const CGRect& rect) = 0;
    virtual std::optional<Attributes> layoutAttributesForItemAtIndexPath(const NSIndexPath& path) = 0;
    virtual std::optional<Attributes> layoutAttributesForSupplementaryViewOfKind(const std::string& /*kind*/, const NSIndexPath&) {
        return std::nullopt;
    }
    /// When the collection has scrolled. A new size always asks for a new layout.
    virtual bool shouldInvalidateLayoutForBoundsChange(const CGRect& /*newBounds*/) { return false; }

    // Around a batch of changes. Without an answer, what comes or goes fades in its place.
    virtual void prepareForCollectionViewUpdates(const std::vector<UICollectionViewUpdateItem>&) {}
    virtual std::optional<Attributes> initialLayoutAttributesForAppearingElement(const Attributes& /*final*/) { return std::nullopt; }
    virtual std::optional<Attributes> finalLayoutAttributesForDisappearingElement(const Attributes& /*present*/) { return std::nullopt; }
    virtual void finalizeCollectionViewUpdates() {}

private:
    friend class UICollectionView;
    UICollectionView* collectionView_ = nullptr;  // owns the layout; taken back when it goes
};

}  // namespace dulm
