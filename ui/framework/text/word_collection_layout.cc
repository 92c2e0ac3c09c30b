/*
 * Sets words in a row from left to right and animates what changes between two layouts.
 * prepareLayout rebuilds the frames from the delegate's sizes. During an update the old frames of
 * moving words and the paths of new ones are noted first, and finalizeCollectionViewUpdates turns
 * those notes into layer animations. The notes have to be taken while currentAttributes_ still
 * holds the old frames.
 */
#include "ui/framework/text/word_collection_layout.h"

namespace dulm {

// In seconds: moves run from 0.25 to 0.45 after the change, and words that come in with them fade
// from 0.45 to 0.65.
constexpr double wordMoveDelay = 0.25, wordMoveSeconds = 0.2, wordFadeInSeconds = 0.2;

double JEUWordCollectionLayout::spaceWidth() {
    // Zero means not known yet, so a width of 0 is asked for again, and one set beforehand is
    // kept.
    if (const auto words = delegate.lock(); words && spaceWidth_ == 0) spaceWidth_ = words->widthForSpaceCharacter();
    return spaceWidth_;
}

void JEUWordCollectionLayout::prepareLayout() {
    currentAttributes_.clear();
    const auto words = delegate.lock();
    const size_t count = words ? collectionView()->numberOfItemsInSection(0) : 0;
    for (size_t i = 0; i < count; ++i) {
        // With words 6 wide and a blank of 3, they begin at 0, 9 and 18.
        const double x = i ? currentAttributes_.back().frame.maxX() + spaceWidth() : 0;
        currentAttributes_.push_back({.indexPath = NSIndexPath::forRow(i, 0), .frame = CGRect({x, 0}, words->sizeForWordAtIndex(i))});
    }
}

std::optional<UICollectionViewLayoutAttributes> JEUWordCollectionLayout::layoutAttributesForItemAtIndexPath(const NSIndexPath& path) {
    if (path.row() >= currentAttributes_.size()) return std::nullopt;
    return currentAttributes_[path.row()];
}

void JEUWordCollectionLayout::prepareForCollectionViewUpdates(const std::vector<UICollectionViewUpdateItem>& updates) {
    for (auto& update : updates) {  // the attributes are still those from before
        if (update.updateAction == UICollectionViewUpdateItem::Insert) insertedIndexPaths_.push_back(*update.indexPathAfterUpdate);
        if (update.updateAction != UICollectionViewUpdateItem::Move) continue;
        if (const auto old = layoutAttributesForItemAtIndexPath(*update.indexPathBeforeUpdate))
            moves_.push_back({old->frame, *update.indexPathAfterUpdate});
    }
}

void JEUWordCollectionLayout::finalizeCollectionViewUpdates() {
    // Both lists are emptied before the early return, or a change without animation would leave
    // its notes to the next one.
    const auto moves = std::exchange(moves_, {});
    const auto inserted = std::exchange(insertedIndexPaths_, {});
    const auto words = delegate.lock();
    if (!words || !words->shouldAnimate()) return;
    const double now = collectionView()->layer()->currentTime();
    for (auto& move : moves) performMovementAnimation(move, now + wordMoveDelay);
    for (auto& path : inserted) performInsertionAnimation(path, moves.empty() ? now : now + wordMoveDelay + wordMoveSeconds);
}

static CABasicAnimation wordAnimation(const char* keyPath, CAValue from, CAValue to, double beginTime, double duration) {
    CABasicAnimation animation(keyPath);
    animation.fromValue = std::move(from);
    animation.toValue = std::move(to);
    animation.beginTime = beginTime;
    animation.duration = duration;
    // Until beginTime the layer shows the from value, so a word waits at its old place, or unseen,
    // although its model already has the final one.
    animation.fillMode = kCAFillModeBoth;
    return animation;
}

void JEUWordCollectionLayout::performMovementAnimation(const Move& move, double beginTime) {
    const auto cell = collectionView()->cellForItemAtIndexPath(move.to);
    if (!cell) return;
    const CGRect to = cell->frame();
    auto position = wordAnimation("position", CGRect(move.from.origin(), to.size()).center(), to.center(), beginTime, wordMoveSeconds);
    auto size = wordAnimation("bounds.size", move.from.size(), to.size(), beginTime, wordMoveSeconds);
    position.timingFunction = size.timingFunction = CAMediaTimingFunction::easeInEaseOut();
    cell->layer()->addAnimation(position, "movement");
    cell->layer()->addAnimation(size, "bounds");
}

void JEUWordCollectionLayout::performInsertionAnimation(const NSIndexPath& path, double beginTime) {
    if (const auto cell = collectionView()->cellForItemAtIndexPath(path))
        cell->layer()->addAnimation(wordAnimation("opacity", 0.0, 1.0, beginTime, wordFadeInSeconds), "fadeIn");
}

}  // namespace dulm
