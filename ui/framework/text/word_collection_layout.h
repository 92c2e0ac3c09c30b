#pragma once
#include "platform/ui/collection/collection_view.h"

namespace dulm {

class JEUWordCollectionViewDelegate {
public:
    virtual ~JEUWordCollectionViewDelegate() = default;
    virtual CGSize sizeForWordAtIndex(size_t index) const = 0;
    virtual double widthForSpaceCharacter() const = 0;
    virtual bool shouldAnimate() const = 0;
};

/// Puts words on one line, a blank apart. After a change, those that stay move first, and then the new ones fade in. Main thread.
class JEUWordCollectionLayout : public UICollectionViewLayout {
public:
    std::weak_ptr<JEUWordCollectionViewDelegate> delegate;
    double spaceWidth();  // asked once
    void setSpaceWidth(double width) { spaceWidth_ = width; }

    void prepareLayout() override;
    CGSize collectionViewContentSize() override { return collectionView()->bounds().size(); }
    std::vector<Attributes> layoutAttributesForElementsInRect(const CGRect&) override { return currentAttributes_; }
    std::optional<Attributes> layoutAttributesForItemAtIndexPath(const NSIndexPath& path) override;
    void prepareForCollectionViewUpdates(const std::vector<UICollectionViewUpdateItem>& updates) override;
    void finalizeCollectionViewUpdates() override;

private:
    struct Move {
        CGRect from;
        NSIndexPath to;
    };
    void performMovementAnimation(const Move& move, double beginTime);
    void performInsertionAnimation(const NSIndexPath& path, double beginTime);

    double spaceWidth_ = 0;
    std::vector<Attributes> currentAttributes_;
    std::vector<Move> moves_;  // of the change that is being made, like the next
    NSIndexPaths insertedIndexPaths_;
};

}  // namespace dulm
