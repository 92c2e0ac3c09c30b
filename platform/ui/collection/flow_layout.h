#pragma once
#include "platform/ui/collection/collection_view.h"

namespace dulm {

enum UICollectionViewScrollDirection { UICollectionViewScrollDirectionVertical, UICollectionViewScrollDirectionHorizontal };

/// What isn't answered is the layout's own.
class UICollectionViewDelegateFlowLayout : public UICollectionViewDelegate {
public:
    virtual std::optional<CGSize> collectionViewSizeForItem(UICollectionView&, const NSIndexPath&) { return std::nullopt; }
    virtual std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView&, size_t) { return std::nullopt; }
    virtual std::optional<double> collectionViewMinimumLineSpacingForSection(UICollectionView&, size_t) { return std::nullopt; }
    virtual std::optional<double> collectionViewMinimumInteritemSpacingForSection(UICollectionView&, size_t) { return std::nullopt; }
    virtual std::optional<CGSize> collectionViewReferenceSizeForHeader(UICollectionView&, size_t) { return std::nullopt; }
    virtual std::optional<CGSize> collectionViewReferenceSizeForFooter(UICollectionView&, size_t) { return std::nullopt; }
};

/// Puts items side by side until a line is full, and spreads them over it. One that is alone in its line stands in the middle; the
/// last line of a grid keeps to the columns. After a change of its fields, call `invalidateLayout`.
class UICollectionViewFlowLayout : public UICollectionViewLayout {
public:
    UICollectionViewScrollDirection scrollDirection = UICollectionViewScrollDirectionVertical;
    CGSize itemSize{50, 50}, headerReferenceSize, footerReferenceSize;
    double minimumLineSpacing = 10, minimumInteritemSpacing = 10;
    UIEdgeInsets sectionInset;

    void prepareLayout() override;
    CGSize collectionViewContentSize() override { return contentSize_; }
    std::vector<Attributes> layoutAttributesForElementsInRect(const CGRect& rect) override;
    std::optional<Attributes> layoutAttributesForItemAtIndexPath(const NSIndexPath& path) override {
        return layoutAttributesForSupplementaryViewOfKind("", path);
    }
    std::optional<Attributes> layoutAttributesForSupplementaryViewOfKind(const std::string& kind, const NSIndexPath& path) override;

private:
    // It works as if it scrolled down; for the other direction all is mirrored at the diagonal, coming in and going out.
    CGSize turned(CGSize size) const;
    void add(const char* kind, const NSIndexPath& path, const CGRect& frame);
    double addItems(size_t section, const CGRect& room, UICollectionViewDelegateFlowLayout& delegate);

    std::vector<Attributes> elements_;
    CGSize contentSize_;
};

}  // namespace dulm
