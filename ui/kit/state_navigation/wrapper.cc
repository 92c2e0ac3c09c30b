/*
 * Links a screen to the header and footer shown with it. Views are looked up first and loaded on
 * demand, through the answers object that speaks for the screen. Once a header arrives, it is
 * filled from the navigation item, and watches on the item and its bar buttons pass later changes
 * on. The pop ends the watches for good, so a header that arrives after it starts none.
 */
#include "ui/kit/state_navigation/wrapper.h"

#include "platform/base/format.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

std::string FUEUIViewControllerWrapper::description() const { return format("<%@: %p; viewController: %@>", isa(), this, viewController_); }

// ---- Header and footer

bool FUEUIViewControllerWrapper::hidesHeaderView() const {
    // A type other than zero decides alone; the yes-or-no answer counts just when no type is
    // given.
    const auto type = answers_->headerViewType();
    return type ? type == FUEUINavigationHeaderViewTypeNone : answers_->hidesHeaderView();
}

bool FUEUIViewControllerWrapper::controllerWantsCustomHeaderView() const {
    const auto type = answers_->headerViewType();
    return type ? type == FUEUINavigationHeaderViewTypeCustom : answers_->loadsHeaderView();
}

bool FUEUIViewControllerWrapper::shouldCreateDefaultHeaderView() const {
    // The screen must have a view and must not be transient, and neither the type None nor a
    // header of its own may stand against it.
    return answers_->headerViewType() != FUEUINavigationHeaderViewTypeNone && !controllerWantsCustomHeaderView() && hasView() &&
           !isTransientController();
}

void FUEUIViewControllerWrapper::setHeaderView(const std::shared_ptr<UIView>& view) {
    // Kept here as well as handed to the screen, because `headerView()` prefers this one to the
    // screen's.
    headerView_ = view;
    answers_->setHeaderView(view);
}

std::shared_ptr<UIView> FUEUIViewControllerWrapper::headerViewWithBounds(const CGRect& bounds) {
    // A header that was set wins. Without one, a screen that wants no custom header gives null
    // here, before anything is loaded.
    if (headerView_ || !controllerWantsCustomHeaderView()) return headerView_;
    if (auto own = answers_->headerView()) return own;
    answers_->loadHeaderViewWithBounds(bounds);
    // Must follow the load, since it works on what `headerView()` returns, and that is null until
    // the screen has its view.
    extendHeaderViewToTopEdgeIfNecessary();
    const auto own = answers_->headerView();
    // Grows in width and keeps its height and its place at the top.
    if (own) own->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    return own;
}

// Works like the header, but there is no default to fall back on: null means no footer. The
// flexible top margin keeps the view at the bottom edge.
std::shared_ptr<UIView> FUEUIViewControllerWrapper::footerViewWithBounds(const CGRect& bounds) {
    if (!controllerWantsCustomFooterView()) return nullptr;
    if (auto own = answers_->footerView()) return own;
    answers_->loadFooterViewWithBounds(bounds);
    const auto own = answers_->footerView();
    if (own) own->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    return own;
}

void FUEUIViewControllerWrapper::extendHeaderViewToTopEdgeIfNecessary() {
    const auto header = std::dynamic_pointer_cast<FUEUINavigationHeaderView>(headerView());
    if (!header) return;
    const auto presenter = viewController_->presentingViewController();
    // The screen may sit inside a container that was presented, and then the container's modal
    // style decides. With no presenter, the screen's own style is taken.
    const auto presented = presenter && presenter->presentedViewController() ? presenter->presentedViewController() : viewController_;
    const bool isInPanel = FUEIsPad() && presented->modalPresentationStyle() != UIModalPresentationFullScreen;
    // In a panel on an iPad, or with the status bar hidden, there is nothing to reach under, so
    // the offset is 0.
    header->setStatusBarOffset(isInPanel || viewController_->prefersStatusBarHidden() ? 0 : FUEStatusBarUnderlapHeight());
}

// ---- Keeping the header in step

std::shared_ptr<FUEUINavigationUpdatableHeaderView> FUEUIViewControllerWrapper::updatableHeaderView() const {
    return std::dynamic_pointer_cast<FUEUINavigationUpdatableHeaderView>(headerView());
}

bool FUEUIViewControllerWrapper::shouldAutomaticallyUpdateHeaderView() const {
    return !hidesHeaderView() && hasView() && !isTransientController() && answers_->shouldAutomaticallyUpdateHeaderView();
}

void FUEUIViewControllerWrapper::viewControllerDidReceiveHeaderView(const std::shared_ptr<UIView>& header) {
    extendHeaderViewToTopEdgeIfNecessary();
    const auto updatable = std::dynamic_pointer_cast<FUEUINavigationUpdatableHeaderView>(header);
    if (!updatable || !shouldAutomaticallyUpdateHeaderView()) return;
    // A push that waits may have been undone by now, and made again: the item's own views belong in the header of the later one.
    const auto navigation = fue_navigationController(*viewController_);
    const UINavigationItem& item = *viewController_->navigationItem();
    // Popped yet on the stack means that the screen was pushed again under another wrapper. This
    // header gets the title alone, as bar buttons and title view can be in one header at a time.
    if (isPopped_ && navigation && navigation->isOnStack(*viewController_))
        return updatable->viewControllerDidUpdateTitle(viewController_->title(), item.title);
    updatable->updateWithTitle(viewController_->title(), item);
    // The pop has already called `stopObserving`, and nothing would end watches that began after
    // it.
    if (!isPopped_) startObserving();
}

void FUEUIViewControllerWrapper::viewControllerWillBePopped() {
    // Never set back: a wrapper serves one push, and the flag also keeps
    // `viewControllerDidReceiveHeaderView` from watching later.
    isPopped_ = true;
    stopObserving();
}

void FUEUIViewControllerWrapper::startObserving() {
    // A second header for the same push changes nothing here: the watches look up the current
    // header whenever they fire, so one set is enough.
    if (std::exchange(isObservingViewController_, true)) return;
    UINavigationItem& item = *viewController_->navigationItem();
    item.title.watch(this, [this](const auto&, const auto& title) {
        if (const auto header = updatableHeaderView()) header->viewControllerDidUpdateTitle(viewController_->title(), title);
    });
    item.titleView.watch(this, [this](const auto&, const auto& view) {
        if (const auto header = updatableHeaderView()) header->viewControllerDidUpdateTitleView(view);
    });
    item.leftBarButtonItems.watch(this, [this](const auto&, const auto& items) {
        if (const auto header = updatableHeaderView()) header->setLeftBarButtonItems(items, false);
        // The new list may bring in items that aren't watched yet and leave out some that are, so
        // the item watches are built afresh.
        startObservingBarButtonItems();
    });
    item.rightBarButtonItems.watch(this, [this](const auto&, const auto& items) {
        if (const auto header = updatableHeaderView()) header->setRightBarButtonItems(items, false);
        startObservingBarButtonItems();
    });
    // The watches above fire on a change of the lists; the items already in them need theirs now.
    startObservingBarButtonItems();
}

void FUEUIViewControllerWrapper::stopObserving() {
    // Cleared so that `startObserving` could run again; what bars that after a pop is `isPopped_`.
    isObservingViewController_ = false;
    UINavigationItem& item = *viewController_->navigationItem();
    item.title.unwatch(this);
    item.titleView.unwatch(this);
    item.leftBarButtonItems.unwatch(this);
    item.rightBarButtonItems.unwatch(this);
    stopObservingBarButtonItems();
}

void FUEUIViewControllerWrapper::startObservingBarButtonItems() {
    // Items that have left the navigation item would otherwise go on reporting to this wrapper.
    stopObservingBarButtonItems();
    const UINavigationItem& navigationItem = *viewController_->navigationItem();
    auto& observed = observedBarButtonItems_;
    // Null entries are skipped, and an item that is on both sides is listed once, so that it is
    // watched once.
    for (const auto& side : {navigationItem.leftBarButtonItems.get(), navigationItem.rightBarButtonItems.get()})
        for (const auto& item : side)
            if (item && std::find(observed.begin(), observed.end(), item) == observed.end()) observed.push_back(item);

    for (const auto& item : observed) {
        // The watch holds a bare pointer to the item; `observedBarButtonItems_` owns the item for
        // as long as it is watched.
        const auto tell = [this, changed = item.get()](FUEUIBarButtonItemKey key) {
            return [this, changed, key](const auto&, const auto&) { barButtonItemDidChange(*changed, key); };
        };
        item->customView.watch(this, tell(FUEUIBarButtonItemKey::customView));
        item->enabled.watch(this, tell(FUEUIBarButtonItemKey::enabled));
        item->image.watch(this, tell(FUEUIBarButtonItemKey::image));
        item->title.watch(this, tell(FUEUIBarButtonItemKey::title));
    }
}

void FUEUIViewControllerWrapper::stopObservingBarButtonItems() {
    // The list is emptied before the loop and its old items live until the loop ends, so each can
    // still be unwatched.
    for (const auto& item : std::exchange(observedBarButtonItems_, {})) {
        item->customView.unwatch(this);
        item->enabled.unwatch(this);
        item->image.unwatch(this);
        item->title.unwatch(this);
    }
}

static std::optional<size_t> indexOfBarButtonItem(const UINavigationItem::Items& items, const UIBarButtonItem& item) {
    // Compares addresses, not contents: two buttons with the same title are still different items.
    for (size_t index = 0; index < items.size(); ++index)
        if (items[index].get() == &item) return index;
    return std::nullopt;
}

// The place is looked up at the time of the change, since the lists may have shifted. If the left
// side holds A and B and the title of B changes, the header is told index 1 on the left. An item
// on both sides is reported on the left; one on neither side is passed over.
void FUEUIViewControllerWrapper::barButtonItemDidChange(const UIBarButtonItem& item, FUEUIBarButtonItemKey key) {
    const auto header = updatableHeaderView();
    if (!header) return;
    const UINavigationItem& navigationItem = *viewController_->navigationItem();
    if (const auto left = indexOfBarButtonItem(navigationItem.leftBarButtonItems, item))
        header->leftBarButtonItemAtIndex(*left, item, key);
    else if (const auto right = indexOfBarButtonItem(navigationItem.rightBarButtonItems, item))
        header->rightBarButtonItemAtIndex(*right, item, key);
}

}  // namespace dulm
