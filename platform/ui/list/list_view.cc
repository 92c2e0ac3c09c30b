/*
 * Keeps views for the elements that meet the bounds, and carries them and the selection through
 * batches of changes. A layout pass calls tile, which has counts and layout brought up to date,
 * retires what has left and shows what has come; retired views wait in spare_ until dequeue hands
 * them out. Changes gather between beginChanges and endChanges, are checked by ListUpdate against
 * fresh counts, and are then animated. Because data source and delegate can call back in the
 * middle of this, flags mark what is under way, and reloads_ shows a caller that its work is out
 * of date.
 */
#include "platform/ui/list/list_view.h"

#include "platform/base/format.h"
#include "platform/base/result.h"

namespace dulm {

// A finger that is 6 across and 8 down from its start has moved exactly 10, and can still tap.
constexpr double farthestMoveOfATap = 10;
constexpr int mostLayoutAttempts = 10;  // against a delegate that reloads whenever it is asked

namespace {

// Puts back the value it found, not false, so an inner use doesn't lower the flag for an outer
// one. This also happens when a callback throws.
class RaisedFlag {
public:
    explicit RaisedFlag(bool& flag) : flag_(flag), before_(std::exchange(flag, true)) {}
    ~RaisedFlag() { flag_ = before_; }

private:
    bool& flag_;
    const bool before_;
};

}  // namespace

// What there is

ListUpdate::Counts UIListView::countAnew() {
    // While this is up, tile and prepareIfNeeded hold off, so a data source that calls back can't
    // start a layout on counts that are still being taken.
    const RaisedFlag counting(counting_);
    return askCounts();
}

const ListUpdate::Counts& UIListView::counts() {
    if (!counts_) {
        // An inner call finds this empty list and sees no sections, instead of asking again
        // without end.
        counts_.emplace();  // for a data source that asks back
        counts_ = countAnew();
    }
    return *counts_;
}

void UIListView::requireItem(const NSIndexPath& path) {
    if (!exists(path)) throw NSException("NSRangeException", format("there is no item %zu in section %zu", path.row(), path.section()));
}

void UIListView::setDelegate(std::weak_ptr<UIScrollViewDelegate> delegate) {
    UIScrollView::setDelegate(std::move(delegate));
    if (this->delegate()) invalidateLayout();
}

void UIListView::reloadData() {
    const auto alive = backTo(this);
    // tile, show and prepareIfNeeded remember this number before they call out, and drop outdated
    // work once it differs.
    ++reloads_;
    counts_.reset();
    changes_.clear();
    selection_.clear();
    highlighted_.reset();
    invalidateLayout();
    // The last first: then each item gets its view back, and a field or a switch that is in use stays in its row.
    const auto old = std::exchange(shown_, {});
    // shown_ is emptied beforehand, because retire passes over a view that is still listed there.
    // Items 0, 1 and 2 are stacked as 2, 1, 0, and dequeue takes from the back, so item 0 is
    // served first and gets its own view.
    for (auto entry = old.rbegin(); entry != old.rend(); ++entry) retire(entry->second);
}

void UIListView::invalidateLayout() {
    prepared_ = false;
    setNeedsLayout();
}

void UIListView::prepareIfNeeded() {
    if (counting_ || (openBatches_ && counts_ && !changes_.empty())) return;  // the data source is ahead of the counts
    const auto alive = backTo(this);
    const RaisedFlag preparing(preparing_);
    for (int attempt = 0; attempt < mostLayoutAttempts; ++attempt) {
        counts();
        // The mark is set before the work, so an invalidation during it isn't overwritten: the
        // next round finds the mark gone and prepares again. A round that finds it still set ends
        // the loop.
        if (std::exchange(prepared_, true)) return;
        const uint64_t reloads = reloads_;
        const CGSize size = prepareLayout();
        // After a reload in the middle of prepareLayout the size belongs to old counts, so it is
        // dropped.
        if (reloads == reloads_)
            setContentSize(size);
        else
            prepared_ = false;
    }
}

void UIListView::boundsDidChange(const CGRect& old) {
    const auto alive = backTo(this);
    if (needsNewLayout(old)) invalidateLayout();
    const bool grew = bounds().width > old.width || bounds().height > old.height;
    UIScrollView::boundsDidChange(old);
    // Bounds that grow can reach past the content: at offset 600 of 1000 a height of 400 just
    // fits, while 500 would show 100 of nothing.
    if (grew && !old.isEmpty()) pullBackIn();
}

// What shows

void UIListView::setBackgroundView(std::shared_ptr<UIView> view) {
    if (backgroundView_) backgroundView_->removeFromSuperview();
    backgroundView_ = std::move(view);
    if (backgroundView_) insertSubview(backgroundView_, 0);
}

void UIListView::layoutSubviews() {
    tile();
    // The bounds move with the scroll offset, so taking them as the frame at each layout keeps
    // this view still on the screen.
    if (backgroundView_) backgroundView_->setFrame(bounds());
    UIScrollView::layoutSubviews();
}

static void placeElement(UIView& view, const UICollectionViewLayoutAttributes& attributes) {
    // A frame can't be set reliably under a transform, so the old transform goes first and the new
    // one follows the frame.
    if (view.transform() != CGAffineTransform()) view.setTransform({});
    view.setFrame(attributes.frame);
    view.setTransform(attributes.transform);
    view.setAlpha(attributes.alpha);
    view.setHidden(attributes.hidden);
    // This comes last, so a view's own override can still change what was set above.
    if (auto* reusable = dynamic_cast<UICollectionReusableView*>(&view)) reusable->applyLayoutAttributes(attributes);
}

void UIListView::tile() {
    // Inside a batch the views stay as they are until endChanges; a call from within tile is left
    // to the outer one.
    if (tiling_ || openBatches_) return;
    if (counting_ || preparing_) return setNeedsLayout();
    const auto alive = backTo(this);
    const RaisedFlag tiling(tiling_);
    prepareIfNeeded();
    const uint64_t reloads = reloads_;
    std::map<Key, Attributes> wanted;
    if (!bounds().isEmpty())
        for (auto& attributes : attributesInRect(bounds()))
            wanted.emplace(Key(attributes.representedElementKind, attributes.indexPath), attributes);

    // Collected first and retired after the walk, because retire calls out to the subclass, which
    // may change shown_, and because it skips views that are still listed.
    std::vector<Shown> gone;
    std::erase_if(shown_, [&](auto& entry) {
        if (!wanted.contains(entry.first)) gone.push_back(entry.second);
        return !wanted.contains(entry.first);
    });
    // Retiring comes before showing, so that the views which have just left can serve the elements
    // that come in.
    for (auto& shown : gone) retire(shown);
    for (auto& [key, attributes] : wanted) {
        if (reloads != reloads_) return;  // by someone who was told; the next layout goes on
        // A known element is placed again only if its attributes have changed. One whose view is
        // null stays listed too, so viewFor isn't asked for it at every layout.
        const auto found = shown_.find(key);
        if (found == shown_.end())
            show(attributes);
        else if (std::exchange(found->second.attributes, attributes) != attributes && found->second.view)
            placeElement(*found->second.view, attributes);
    }
}

void UIListView::show(const Attributes& attributes) {
    const uint64_t reloads = reloads_;
    const auto view = viewFor(attributes);
    if (reloads != reloads_) return;
    shown_[{attributes.representedElementKind, attributes.indexPath}] = {view, attributes};
    if (!view) return;
    // tile may run inside the animation of a batch, where a reused view would otherwise glide in
    // from its former place.
    performWithoutAnimation([&] {
        placeElement(*view, attributes);
        // Finds the first shown view with a higher zIndex and goes right below it, above its
        // equals: among 0, 0, 1 a new 0 goes in at index 2. Without a higher one it goes on top.
        const auto above = std::find_if(subviews().begin(), subviews().end(), [&](auto& other) {
            return std::any_of(shown_.begin(), shown_.end(), [&](auto& entry) {
                return entry.second.view == other && entry.second.attributes.zIndex > attributes.zIndex;
            });
        });
        insertSubview(view, size_t(above - subviews().begin()));
        const auto cell = attributes.isCell() ? listCellAt(attributes.indexPath) : nullptr;
        // A reused cell can still bear the state of another item, and a cell off the screen isn't
        // told of selection changes, so both are settled here.
        if (cell && cell->isSelected() != isSelected(attributes.indexPath)) cell->setSelected(!cell->isSelected());
        if (reloads == reloads_) willShow(*view, attributes);
    });
}

bool UIListView::isShowing(const UIView& view) const {
    return std::any_of(shown_.begin(), shown_.end(), [&](auto& entry) { return entry.second.view.get() == &view; });
}

void UIListView::retire(const Shown& shown) {
    if (!shown.view || isShowing(*shown.view)) return;  // a delegate may give one header again and again
    shown.view->removeFromSuperview();
    // Otherwise an animation still running would go on in the view's next use.
    shown.view->layer()->removeAllAnimations();
    didEndShowing(*shown.view, shown.attributes);
    const auto reusable = std::dynamic_pointer_cast<UICollectionReusableView>(shown.view);
    if (reusable && !reusable->reuseIdentifier().empty())
        spare_[{shown.attributes.representedElementKind, reusable->reuseIdentifier()}].push_back(reusable);
}

std::shared_ptr<UICollectionReusableView> UIListView::dequeue(const std::string& kind, const std::string& identifier) {
    for (auto& spare = spare_[{kind, identifier}]; !spare.empty();) {
        const auto view = std::move(spare.back());
        spare.pop_back();
        if (view->superviewOrNull()) continue;  // a data source that keeps its cells has put it back by itself
        view->prepareForReuse();
        return view;
    }
    const auto maker = makers_.find({kind, identifier});
    if (maker == makers_.end()) return nullptr;
    const auto view = maker->second();
    // retire files the view under this identifier, which brings it back to the stack that dequeue
    // looks in.
    view->setReuseIdentifier(identifier);
    return view;
}

std::shared_ptr<UIView> UIListView::shownView(const std::string& kind, const NSIndexPath& path) const {
    const auto found = shown_.find({kind, path});
    return found == shown_.end() ? nullptr : found->second.view;
}

NSIndexPaths UIListView::shownItems() {
    tile();
    NSIndexPaths paths;
    for (auto& [key, shown] : shown_)
        if (shown.attributes.isCell() && shown.view) paths.push_back(key.second);
    return paths;
}

std::optional<NSIndexPath> UIListView::indexPathForCell(const UIView* cell) const {
    for (auto& [key, shown] : shown_)
        if (cell && shown.view.get() == cell && shown.attributes.isCell()) return key.second;
    return std::nullopt;
}

std::optional<NSIndexPath> UIListView::itemAtPoint(CGPoint point) {
    prepareIfNeeded();
    // The rectangle of 1 by 1 can also touch a neighbour, so the frame is tested against the point
    // itself.
    for (auto& attributes : attributesInRect({point, {1, 1}}))
        if (attributes.isCell() && attributes.frame.contains(point)) return attributes.indexPath;
    return std::nullopt;
}

void UIListView::scrollTo(const CGRect& rect, Alignment horizontal, Alignment vertical, bool animated) {
    const auto aligned = [](Alignment alignment, double start, double length, double roomStart, double room) {
        // Moves as little as possible. With room from 100 to 500, an item at 600 of length 50
        // gives 250 and ends at the far edge, one at 40 gives 40, and one at 200 leaves 100 as it
        // is. An item longer than the room never gives more than its own start.
        if (alignment == Alignment::Nearest) return std::min(start, std::max(roomStart, start + length - room));
        return start + (length - room) * (alignment == Alignment::Start ? 0 : alignment == Alignment::Middle ? 0.5 : 1);
    };
    // Alignment works within the part that the insets leave free; taking off the left and top
    // inset turns the result back into an offset.
    const CGRect room = bounds().insetBy(contentInset());
    const CGPoint offset{aligned(horizontal, rect.x, rect.width, room.x, room.width) - contentInset().left,
                         aligned(vertical, rect.y, rect.height, room.y, room.height) - contentInset().top};
    setContentOffset(allowed(offset), animated);
}

// Changes

void UIListView::changeItems(Change::Action action, const NSIndexPaths& paths) {
    // Makes a lone call a batch of its own; inside an open batch it just adds to it.
    beginChanges();
    for (auto& path : paths) {
        Change change{action, path, path};
        // ListUpdate reads the direction from which path is there: an insertion has no old one, a
        // deletion no new one.
        if (action == Change::Insert) change.indexPathBeforeUpdate.reset();
        if (action == Change::Delete) change.indexPathAfterUpdate.reset();
        changes_.push_back(change);
    }
    endChanges();
}

void UIListView::changeSections(Change::Action action, const NSIndexSet& sections) {
    NSIndexPaths paths;
    for (size_t section : sections) paths.push_back({{section}});
    changeItems(action, paths);
}

void UIListView::move(const NSIndexPath& from, const NSIndexPath& to) {
    beginChanges();
    changes_.push_back({Change::Move, from, to});
    endChanges();
}

void UIListView::endChanges(Completion completion) {
    if (!openBatches_) return;
    if (completion) completions_.push_back(std::move(completion));
    if (--openBatches_) return;
    // Both lists are emptied before anything is applied, so a batch that a callback begins starts
    // afresh. Completions of inner batches wait for the outermost end as well.
    applyChanges(std::exchange(changes_, {}), [completions = std::exchange(completions_, {})](bool finished) {
        for (auto& one : completions) one(finished);
    });
}

void UIListView::applyChanges(const std::vector<Change>& changes, Completion completion) {
    const auto alive = backTo(this);
    if (!counts_ || tiling_ || preparing_) {  // there is no settled state that they could be changes to
        // Named with its class, so that a subclass's override isn't run here.
        UIListView::reloadData();
        return animateWithDuration(0, {}, std::move(completion));
    }
    const auto after = countAnew();
    std::optional<ListUpdate> update;
    try {
        update.emplace(changes, *counts_, after);
    } catch (const NSException&) {
        UIListView::reloadData();  // whoever goes on finds it true to its data source
        throw;
    }
    // From here on the counts are new, so carryOver has to give the views their new paths before
    // anything tiles.
    counts_ = after;
    const auto leaving = carryOver(*update);
    invalidateLayout();
    willAnimateChanges(changes);
    animateChanges(leaving, std::move(completion));
    didAnimateChanges();
}

/// Gives views and selection their new paths; answers the views that have none.
std::vector<UIListView::Shown> UIListView::carryOver(const ListUpdate& update) {
    // Must come first: the highlighted path is an old one, and finds its cell only while shown_
    // still has the old keys.
    unhighlight();
    for (auto& path : std::exchange(selection_, {}))
        if (const auto now = update.itemAfter(path)) selection_.push_back(*now);
    std::vector<Shown> leaving;
    for (auto& [key, shown] : std::exchange(shown_, {})) {
        if (!shown.view) continue;
        std::optional<NSIndexPath> now;
        // Headers and footers aren't items, so they follow their section: when section 0 is
        // deleted, the header of section 2 goes to section 1 and keeps its row.
        if (shown.attributes.isCell())
            now = update.itemAfter(key.second);
        else if (const auto section = update.sectionAfter(key.second.section()))
            now = NSIndexPath::forRow(key.second.row(), *section);
        if (now)
            shown_[{key.first, *now}] = shown;
        else
            leaving.push_back(shown);
    }
    return leaving;
}

void UIListView::animateChanges(const std::vector<Shown>& leaving, Completion completion) {
    const double duration = window() && areAnimationsEnabled() ? durationOfChanges() : 0;
    std::vector<std::pair<std::weak_ptr<UIView>, Attributes>> fading;  // weakly: their animations hold the completion
    for (auto& shown : leaving) fading.emplace_back(shown.view, shown.attributes);
    const auto retireAll = [this, fading] {
        for (auto& [view, attributes] : fading) retire({view.lock(), attributes});
    };
    // Without animation the leaving views are retired before tile, which can then use them again
    // at once. With it they are retired at the end, as they have to stay in place while they
    // disappear.
    if (duration <= 0) {
        retireAll();
        tile();
        return animateWithDuration(0, {}, std::move(completion));
    }
    // What tile adds beyond these entries has just appeared, and needs a place to start from.
    const auto stayed = shown_;
    const auto change = [&] {
        tile();
        for (auto& [key, shown] : std::map(shown_)) {
            if (!shown.view || stayed.contains(key)) continue;
            const Attributes start = beforeAppearing(shown.attributes);
            UIView& view = *shown.view;
            // The start is set without animation and the final place with it, so the view moves
            // from the one to the other.
            performWithoutAnimation([&] { placeElement(view, start); });
            placeElement(view, shown.attributes);
        }
        // A view that the delegate or data source has given again for another element is in use,
        // and mustn't be sent away.
        for (auto& shown : leaving)
            if (!isShowing(*shown.view)) placeElement(*shown.view, afterDisappearing(shown.attributes));
    };
    // Starting from the current state lets a second batch take over views that are still moving
    // from the first.
    animateWithDuration(duration, 0, UIViewAnimationOptionBeginFromCurrentState | UIViewAnimationOptionAllowUserInteraction, change,
                        [tidy = weakly(this, retireAll), completion = std::move(completion)](bool finished) mutable {
                            // The leaving views are retired first, so the caller's completion
                            // finds them gone.
                            tidy();
                            completion(finished);
                        });
}

// Selection

void UIListView::select(const std::optional<NSIndexPath>& path, bool animated) {
    if (path) requireItem(*path);
    // Walks over a copy, because deselect erases from selection_.
    for (auto& old : NSIndexPaths(selection_))
        if (!path || (old != *path && !allowsMultipleSelection)) deselect(old, animated);
    if (!path || isSelected(*path)) return;
    selection_.push_back(*path);
    if (const auto cell = listCellAt(*path)) cell->setSelected(true, animated);
}

void UIListView::deselect(const NSIndexPath& path, bool animated) {
    const auto cell = listCellAt(path);
    // A cell is told only if its item really was selected; one that isn't shown gets its state in
    // show.
    if (std::erase(selection_, path) && cell) cell->setSelected(false, animated);
}

void UIListView::touchesBegan(const UITouches& touches, const UIEvent&) {
    const auto first = finger_.lock();
    if (highlighted_ && first && first->phase() < UITouchPhaseEnded) return;
    unhighlight();  // the end of a touch isn't told here when its view has left meanwhile
    const CGPoint moved = panGestureRecognizer()->translationInView(nullptr);  // until this was told: a flick to the side is no tap
    if (wasStoppedByFinger() || std::hypot(moved.x, moved.y) > farthestMoveOfATap) return;
    // Climbs from the innermost view, perhaps a label, to the direct child of the list, which is
    // what shown_ knows.
    const UIView* touched = touches.front()->view().get();
    while (touched && touched->superviewOrNull() != this) touched = touched->superviewOrNull();
    const auto path = indexPathForCell(touched);
    // The path is looked up again because shouldHighlight may have led to a reload or a change
    // that gave the cell to another item.
    if (!path || !shouldHighlight(*path) || indexPathForCell(touched) != path) return;
    highlighted_ = path;
    finger_ = touches.front();
    // Taken in the window's coordinates, so that scrolling the content under a still finger
    // doesn't count as movement.
    touchedAt_ = touches.front()->locationInView(nullptr);
    if (const auto cell = listCellAt(*path)) cell->setHighlighted(true);
    didChangeHighlight(*path, true);
}

void UIListView::touchesMoved(const UITouches& touches, const UIEvent&) {
    const CGPoint now = touches.front()->locationInView(nullptr);
    // With the highlight gone, touchesEnded finds no path, and no tap follows.
    if (hasFinger(touches) && std::hypot(now.x - touchedAt_.x, now.y - touchedAt_.y) > farthestMoveOfATap) unhighlight();
}

void UIListView::touchesEnded(const UITouches& touches, const UIEvent&) {
    if (!hasFinger(touches)) return;
    const auto alive = strong(this);
    // Copied before unhighlight clears it. That call tells the subclass, which may change the
    // items, so the path is checked again before the tap.
    const auto path = highlighted_;
    unhighlight();
    if (path && exists(*path)) tapped(*path);
}

void UIListView::touchesCancelled(const UITouches&, const UIEvent&) { unhighlight(); }

void UIListView::unhighlight() {
    // Cleared before anyone is told, so a call from within the callbacks finds nothing and the end
    // is told once.
    const auto path = std::exchange(highlighted_, std::nullopt);
    if (!path) return;
    if (const auto cell = listCellAt(*path)) cell->setHighlighted(false);
    didChangeHighlight(*path, false);
}

void UIListView::tapped(const NSIndexPath& path) {
    if (allowsMultipleSelection && isSelected(path)) return deselectForUser(path);
    // The answer may name another item than the one tapped, so everything below goes by it. If it
    // is selected already, select does nothing, but didChangeSelection is still told.
    const auto chosen = willChangeSelection(path, true);
    if (!chosen) return;
    for (auto& old : NSIndexPaths(selection_))
        if (!allowsMultipleSelection && old != *chosen) deselectForUser(old);
    if (!exists(*chosen)) return;  // whoever was told has taken it away
    select(chosen, false);
    didChangeSelection(*chosen, true);
}

void UIListView::deselectForUser(const NSIndexPath& path) {
    const auto chosen = willChangeSelection(path, false);
    if (!chosen) return;
    deselect(*chosen, false);
    didChangeSelection(*chosen, false);
}

}  // namespace dulm
