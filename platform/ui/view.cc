/*
 * Joins views into a tree and keeps the tree of their layers in step with it; the layers hold the
 * geometry and the looks. Views enter through `insertSubview` and leave through
 * `removeFromSuperview`, which call the hooks before and after the change and pass a change of
 * window down the subtree. Layout, tint and touches follow the same tree. Hooks may change it, so
 * walks that call them go over copies of the subview list, and views are held while they work.
 */
#include "platform/ui/view.h"

#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/view_controller.h"
#include "platform/ui/window.h"

namespace dulm {

UIView::UIView(const CGRect& frame, std::shared_ptr<CALayer> layer) : layer_(std::move(layer)) {
    layer_->setFrame(frame);
    layer_->view_ = this;  // not before: a view that is made inside an animation block isn't animated into its place
}

UIView::~UIView() {
    // The layer, subviews and recognizers may have other owners and outlive the view, so their
    // plain pointers back to it must be cleared.
    layer_->view_ = nullptr;
    for (auto& view : subviews_) view->superview_ = nullptr;
    for (auto& recognizer : recognizers_) recognizer->view_ = nullptr;
}

// Places

void UIView::setFrame(const CGRect& frame) {
    layer_->setFrame(frame);
    givenFrameDidChange();
}

void UIView::setCenter(CGPoint center) {
    layer_->setPosition(center);
    givenFrameDidChange();
}

// Without a target view the window's layer is meant; for a view outside a window that is null too.
static const CALayer* layerOf(const UIView* from, const UIView* to) {
    if (to) return to->layer().get();
    const auto window = from->window();
    return window ? window->layer().get() : nullptr;
}

CGPoint UIView::convertPointToView(CGPoint point, const UIView* view) const {
    return layer_->convertPointToLayer(point, layerOf(this, view));
}
CGPoint UIView::convertPointFromView(CGPoint point, const UIView* view) const {
    return layer_->convertPointFromLayer(point, layerOf(this, view));
}
CGRect UIView::convertRectToView(const CGRect& rect, const UIView* view) const {
    return layer_->convertRectToLayer(rect, layerOf(this, view));
}
CGRect UIView::convertRectFromView(const CGRect& rect, const UIView* view) const {
    return layer_->convertRectFromLayer(rect, layerOf(this, view));
}

// The tree

UIWindow* UIView::findWindow() const {
    const UIView* top = this;
    while (top->superview_) top = top->superview_;
    // Null unless the topmost view is a window. A window finds itself.
    return dynamic_cast<UIWindow*>(const_cast<UIView*>(top));
}

std::shared_ptr<UIWindow> UIView::window() const {
    UIWindow* window = findWindow();
    return backTo(window);
}

void UIView::willMoveTree(UIWindow* window) {
    if (controller_) controller_->viewMoves(window, false);
    willMoveToWindow(window);
    // A copy, since the hooks may add or remove subviews; it also keeps each view alive until its
    // turn is over.
    const auto views = subviews_;
    for (auto& view : views) view->willMoveTree(window);
}

void UIView::didMoveTree() {
    didMoveToWindow();
    // Looked up anew for each view, because a hook called before may have moved the tree again.
    if (controller_) controller_->viewMoves(findWindow(), true);
    const auto views = subviews_;
    for (auto& view : views) view->didMoveTree();
}

/// Out of its superview, with nothing said but to the superview.
void UIView::detach() {
    if (!superview_) return;
    superview_->willRemoveSubview(*this);
    if (!superview_) return;  // it has been moved meanwhile
    UIView& from = *std::exchange(superview_, nullptr);
    layer_->removeFromSuperlayer();
    // The entry may be the last owner but for the caller, so callers hold the view during
    // `detach`; what follows uses only `from`.
    std::erase_if(from.subviews_, [&](auto& view) { return view.get() == this; });
    from.dropConstraintsToOutside();
}

void UIView::insertSubview(const std::shared_ptr<UIView>& added, size_t index) {
    const std::shared_ptr<UIView> view = added;  // whatever happens to the list it may come from
    // True for the view itself and for those above it. Either would make a ring of owners, and the
    // walks up and down the tree would never end.
    if (isDescendantOfView(view.get())) throw NSException("NSInvalidArgumentException", "a view is added to itself");
    const auto place = [&] {  // of its layer: in front of the view below
        const size_t at = std::min(index, subviews_.size());
        if (at < subviews_.size())
            layer_->insertSublayerBelow(view->layer_, subviews_[at]->layer_.get());
        else
            layer_->addSublayer(view->layer_);
        subviews_.insert(subviews_.begin() + ptrdiff_t(at), view);
    };
    if (view->superview_ == this) {
        const auto old = std::find(subviews_.begin(), subviews_.end(), view);
        // A move within the same superview only reorders, without hooks. Taking the view out
        // shifts those after it: in A, B, C, moving A to index 3 makes that 2, and the result is
        // B, C, A.
        if (size_t(old - subviews_.begin()) < index) --index;
        subviews_.erase(old);
        return place();
    }

    UIWindow* const window = findWindow();
    const bool changesWindow = window != view->findWindow();
    // The window and the tint are read before the move, since both depend on the superview and are
    // compared with what holds afterwards.
    const UIColor tint = view->tintColor();
    // The hooks for what is to come run while the view still has its old superview; those for what
    // has happened run once both trees and `superview_` agree.
    view->willMoveToSuperview(this);
    if (changesWindow) view->willMoveTree(window);
    view->detach();
    place();
    view->superview_ = this;
    view->constraintsDidMove();
    if (changesWindow) view->didMoveTree();
    view->didMoveToSuperview();
    didAddSubview(*view);
    // A view with its own colour compares equal here, so its subtree isn't told of a change that
    // doesn't reach it.
    if (view->tintColor() != tint) view->tintDidChange();
    setNeedsLayout();
}

// A sibling that isn't in the list gives the list's size. `insertSubview` limits the index, so
// both callers then put the view in front.
static size_t placeAmong(const std::vector<std::shared_ptr<UIView>>& views, const UIView* view) {
    return size_t(std::find_if(views.begin(), views.end(), [&](auto& one) { return one.get() == view; }) - views.begin());
}

void UIView::insertSubviewAbove(const std::shared_ptr<UIView>& view, const UIView* sibling) {
    insertSubview(view, placeAmong(subviews_, sibling) + 1);
}

void UIView::insertSubviewBelow(const std::shared_ptr<UIView>& view, const UIView* sibling) {
    insertSubview(view, placeAmong(subviews_, sibling));
}

void UIView::bringSubviewToFront(const std::shared_ptr<UIView>& view) {
    if (view->superview_ == this) insertSubview(view, subviews_.size());
}

void UIView::sendSubviewToBack(const std::shared_ptr<UIView>& view) {
    if (view->superview_ == this) insertSubview(view, 0);
}

void UIView::removeFromSuperview() {
    if (!superview_) return;
    const auto alive = weak_from_this().lock();
    const auto above = superview_->layer_;  // the view may still be in its constructor, and has no owner then
    const bool leavesWindow = findWindow() != nullptr;
    // While the view is still in the tree: afterwards a responder could no longer be found as
    // lying below the old superview, and the window is about to go.
    endEditing(true);
    willMoveToSuperview(nullptr);
    if (leavesWindow) willMoveTree(nullptr);
    detach();
    if (leavesWindow) didMoveTree();
    didMoveToSuperview();
    // `superview_` is null by now, so the old superview's layer was kept to ask for its layout.
    above->setNeedsLayout();
}

bool UIView::isDescendantOfView(const UIView* view) const {
    const UIView* above = this;
    while (above && above != view) above = above->superview_;
    // A view counts as its own descendant; null as the target gives false.
    return above;
}

std::shared_ptr<UIView> UIView::viewWithTag(int64_t wanted) {
    if (tag == wanted) return strong(this);
    for (auto& view : subviews_)
        if (auto found = view->viewWithTag(wanted)) return found;
    return nullptr;
}

// Layout

void UIView::layout() {
    // Both are held to the end, since the calls below may drop their other owners. Constraints are
    // solved first, so `layoutSubviews` can read and correct the resulting frames.
    const auto alive = backTo(this);
    const auto controller = backTo(controller_);
    if (controller) controller->viewWillLayoutSubviews();
    layOutByConstraints();
    layoutSubviews();
    if (controller) controller->viewDidLayoutSubviews();
}

void UIView::sizeToFit() {
    const CGSize size = sizeThatFits(bounds().size());
    setFrame({frame().origin(), size});
}

void UIView::boundsDidChange(const CGRect& old) {
    givenFrameDidChange();
    // A change of the origin alone moves what is seen but gains no room, so subviews keep their
    // sizes.
    if (old.size() == bounds().size() || !autoresizesSubviews) return;
    const auto views = subviews_;
    for (auto& view : views) view->resize(old.size(), bounds().size());
}

/// The room that was gained or lost goes to what is flexible, in proportion to what it has.
static void share(double gain, double& before, double& length, bool beforeGives, bool lengthGives, bool afterGives, double whole) {
    const double after = whole - before - length;
    const int givers = beforeGives + lengthGives + afterGives;
    if (!givers) return;
    // For example, 20 before, 60 long and 20 after make 100. If 40 is gained and only the first
    // two give, the room is 80: they get 10 and 30, and become 30 and 90, with 20 left after.
    const double room = (beforeGives ? before : 0) + (lengthGives ? length : 0) + (afterGives ? after : 0);
    // When the flexible parts have no room at all, there is no proportion to go by, and they share
    // evenly.
    auto part = [&](double has) { return room > 0 ? gain * has / room : gain / givers; };
    const double moved = beforeGives ? part(before) : 0;
    if (lengthGives) length = std::max(length + part(length), 0.0);
    before += moved;
}

void UIView::resize(CGSize was, CGSize is) {
    // A view that doesn't translate its mask is placed by constraints, which this must not
    // disturb.
    if (autoresizingMask == UIViewAutoresizingNone || !translatesAutoresizingMaskIntoConstraints()) return;
    auto may = [&](unsigned part) { return (autoresizingMask & part) != 0; };
    // As it would stand without its transform, which is for show only.
    const bool isPlain = transform() == CGAffineTransform();
    const CGPoint anchor = layer_->anchorPoint();
    // With a transform, the place is worked out from the centre: centre 50, width 20 and anchor
    // 0.5 give x = 40. Below, the anchor is applied again with the new width, so at width 40 and
    // the same x the centre becomes 60.
    CGRect place =
        isPlain ? frame() : CGRect({center().x - anchor.x * bounds().width, center().y - anchor.y * bounds().height}, bounds().size());
    share(is.width - was.width, place.x, place.width, may(UIViewAutoresizingFlexibleLeftMargin), may(UIViewAutoresizingFlexibleWidth),
          may(UIViewAutoresizingFlexibleRightMargin), was.width);
    share(is.height - was.height, place.y, place.height, may(UIViewAutoresizingFlexibleTopMargin), may(UIViewAutoresizingFlexibleHeight),
          may(UIViewAutoresizingFlexibleBottomMargin), was.height);
    if (isPlain) return setFrame(place);
    setBounds({bounds().origin(), place.size()});
    setCenter({place.x + anchor.x * place.width, place.y + anchor.y * place.height});
}

// Looks

UIColor UIView::tintColor() const {
    // The nearest colour on the way up wins. Nothing is stored in the views below, which is why
    // `tintDidChange` has to tell them.
    for (const UIView* view = this; view; view = view->superview_)
        if (view->tintColor_) return *view->tintColor_;
    return UIColor::colorWithRed(0, 122 / 255.0, 1);
}

void UIView::setTintColor(std::optional<UIColor> color) {
    if (tintColor_ == color) return;
    tintColor_ = std::move(color);
    tintDidChange();
}

void UIView::tintDidChange() {
    tintColorDidChange();
    const auto views = subviews_;
    // A subview with its own colour ends the walk there, as its subtree takes the colour from it.
    for (auto& view : views)
        if (!view->tintColor_) view->tintDidChange();
}

std::shared_ptr<UIView> UIView::snapshotView() {
    // Placed at the origin with the size of the bounds; the caller has to put it where it belongs.
    auto view = make<UIView>(CGRect({}, bounds().size()));
    view->layer()->setContents(layer_->picture());
    return view;
}

// Touches

bool UIView::pointInside(CGPoint point, const UIEvent*) const { return bounds().contains(point); }

std::shared_ptr<UIView> UIView::hitTest(CGPoint point, const UIEvent* event) {
    const bool isGone = alpha() < 0.01 && !layer_->blocksTouches();  // what fades away keeps a second tap from what lies below
    // This rules out the whole subtree, so a subview that sticks out of its superview gets no
    // touches there, unless `pointInside` is overridden.
    if (isHidden() || !isUserInteractionEnabled() || isGone || !pointInside(point, event)) return nullptr;
    // Backwards, because the last subview is in front. Each is asked with the point in its own
    // coordinates.
    for (size_t i = subviews_.size(); i-- > 0;)
        if (auto found = subviews_[i]->hitTest(subviews_[i]->convertPointFromView(point, this), event)) return found;
    return strong(this);
}

void UIView::addGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>& recognizer) {
    // A copy, because the reference may point into the list that the next line takes it from.
    // Adding a recognizer that is already here moves it to the end.
    const auto added = recognizer;
    if (added->view_) added->view_->removeGestureRecognizer(added);
    added->view_ = this;
    recognizers_.push_back(added);
}

void UIView::removeGestureRecognizer(const std::shared_ptr<UIGestureRecognizer>& recognizer) {
    if (recognizer->view_ != this) return;
    const auto removed = recognizer;
    // Cancelled while it still has its view, and only then let go.
    removed->cancel();
    removed->view_ = nullptr;
    std::erase(recognizers_, removed);
}

CGRect UIView::accessibilityFrame() const {
    const CGRect given = UIAccessibility::accessibilityFrame();
    // A frame that was given wins; otherwise it is worked out at each call and so follows the
    // view.
    return given.isEmpty() ? layer_->convertRectToLayer(bounds(), nullptr) : given;
}

std::shared_ptr<UIResponder> UIView::nextResponder() const {
    // A controller's own view passes to the controller first, not straight to the superview.
    if (auto controller = backTo(controller_)) return controller;
    return superview();
}

bool UIView::endEditing(bool force) {
    const auto first = std::dynamic_pointer_cast<UIView>(firstResponder());
    // Nothing to end counts as success; false comes only from a responder that refuses.
    if (!first || !first->isDescendantOfView(this)) return true;
    // Holds just for this one call, so a later, unforced request can be refused again.
    first->mustResign_ = force;
    const bool resigned = first->resignFirstResponder();
    first->mustResign_ = false;
    return resigned;
}

}  // namespace dulm
