/*
 * Shows the host's items or the list of all accounts in one collection view and keeps it in step
 * with the carousel above. The list's questions go through source(), which picks a data source by
 * viewMode_, so viewMode_ and the list's sections have to change together, as they do in
 * switchToViewMode. A selection made before the view is loaded, or while the accounts show, waits
 * in a field until loadView or switchToViewMode applies it. A switch of accounts starts in
 * beginSwitchToProfileAtIndex, goes to the delegate, and ends in setSelectedProfile once the
 * delegate accepts.
 */
#include "ui/kit/side_view/side_view_controller.h"

#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

void FUESideViewController::loadView() {
    contentView_ = make<FUESideViewContentView>(CGRect(), colorGroup);
    contentView_->setBackgroundColor(UIColor::whiteColor());
    contentView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    setView(contentView_);

    const auto& list = contentView_->collectionView;
    FUESideViewCollectionDataSource::registerClassesForCollectionView(*list);
    list->setDelegate(weak(this));
    list->setDataSource(weak(this));
    // Walks the rows, so the data source has to be set by now. It also has to come before the
    // pending selection is applied: if the host selects its items itself, this call drops
    // pendingSelectedItem_.
    updateMultipleSelectionState();
    if (pendingSelectedItem_) selectItemAtIndexPath(*pendingSelectedItem_);

    const auto& carousel = contentView_->carouselView;
    carousel->dataSource = weak(this);
    carousel->delegate = weak(this);
    // The carousel has to load the accounts before it is told which one is selected, since it does
    // not turn to a profile it does not know.
    carousel->reloadData();
    carousel->setSelectedProfile(selectedProfile_);
    if (disableAccountSwitching_) carousel->setViewMode(FUESideViewCarouselViewModeLocked);
    contentView_->headerButton->addTarget({this, &FUESideViewController::headerButtonTapped}, UIControlEventTouchUpInside);
    updateContentViewDisplayOptions();
}

void FUESideViewController::viewDidAppear(bool animated) {
    UIViewController::viewDidAppear(animated);
    contentView_->collectionView->flashScrollIndicators();
}

void FUESideViewController::updateContentViewDisplayOptions() {
    contentView_->setDisplayOptions(selectedProfile_ ? FUESideViewDisplayOptionCarousel : FUESideViewDisplayOptionSignInHeader);
    if (selectedProfile_) return;
    if (const auto title = told()->sideViewControllerSignInButtonTitle(*this))
        contentView_->headerButton->setTitle(title, UIControlStateNormal);
}

// ---- Items or accounts

FUESideViewCollectionDataSource& FUESideViewController::source() {
    if (viewMode_ == FUESideViewModeItems) return itemSource_;
    return profileSource_;
}

void FUESideViewController::carouselViewWillChangeViewMode(FUESideViewCarouselView&, FUESideViewCarouselViewMode mode) {
    switchToViewMode(mode == FUESideViewCarouselViewModeExpanded ? FUESideViewModeProfiles : FUESideViewModeItems);
}

static NSIndexSet indexesFrom(size_t first, size_t end) {
    NSIndexSet indexes;
    for (size_t index = first; index < end; ++index) indexes.insert(index);
    return indexes;
}

void FUESideViewController::switchToViewMode(FUESideViewMode mode) {
    // Before the view is loaded the mode stays at items and the call is forgotten, so loadView
    // need not deal with the accounts. Equal modes end here too, which would also stop the
    // carousel and this method from calling each other in turn.
    if (disableAccountSwitching_ || mode == viewMode_ || !contentView_) return;
    const bool showsItems = mode == FUESideViewModeItems;
    const auto& list = contentView_->collectionView;
    const auto& layout = contentView_->collectionViewLayout;
    if (!showsItems) {
        const auto& selected = list->indexPathsForSelectedItems();
        pendingSelectedItem_ = selected.empty() ? std::nullopt : std::optional(selected.front());
        pendingItemsContentOffset_ = list->contentOffset();
        list->selectItemAtIndexPath(std::nullopt, false);
    }
    layout->appearDirection = showsItems ? FUESideViewAppearDirectionFromBelow : FUESideViewAppearDirectionFromAbove;
    list->performBatchUpdates([&] {
        const size_t before = list->numberOfSections();
        viewMode_ = mode;
        // The old count is taken before viewMode_ changes, the new one from the source that
        // viewMode_ now picks. With 1 section before and 2 after, nothing is deleted, section 1 is
        // inserted and section 0 reloaded; on the way back section 1 is deleted and section 0
        // reloaded.
        const size_t after = source().numberOfSectionsInCollectionView(*list);
        list->deleteSections(indexesFrom(after, before));
        list->insertSections(indexesFrom(before, after));
        list->reloadSections(indexesFrom(0, std::min(before, after)));
        list->setContentOffset(showsItems ? pendingItemsContentOffset_ : CGPoint());
    });
    layout->appearDirection = FUESideViewAppearDirectionNone;
    contentView_->carouselView->setViewMode(showsItems ? FUESideViewCarouselViewModeCollapsed : FUESideViewCarouselViewModeExpanded);
    updateMultipleSelectionState();
    if (showsItems && pendingSelectedItem_) selectItemAtIndexPath(*pendingSelectedItem_);
}

void FUESideViewController::setDisableAccountSwitching(bool disable) {
    if (disable == disableAccountSwitching_) return;
    // Comes before the flag is set, because switchToViewMode does nothing while switching is
    // disabled. When switching is allowed again the call returns at once, but the items show by
    // then anyway.
    switchToViewMode(FUESideViewModeItems);
    disableAccountSwitching_ = disable;
    if (contentView_)
        contentView_->carouselView->setViewMode(disable ? FUESideViewCarouselViewModeLocked : FUESideViewCarouselViewModeCollapsed);
}

// ---- Items

void FUESideViewController::setItemDataSource(const std::weak_ptr<FUESideViewItemDataSource>& source) {
    if (source.lock() == itemDataSource()) return;
    itemDataSource_ = source;
    reloadItemData();
}

void FUESideViewController::reloadItemData() {
    if (!contentView_ || viewMode_ != FUESideViewModeItems) return;
    contentView_->collectionView->reloadData();
    updateMultipleSelectionState();
    contentView_->carouselView->reloadData();
}

/// Where the host selects its items, the list follows it.
void FUESideViewController::updateMultipleSelectionState() {
    if (!contentView_) return;
    UICollectionView& list = *contentView_->collectionView;
    const auto asked = itemDataSource();
    list.allowsMultipleSelection = viewMode_ == FUESideViewModeItems && asked && asked->selectsItems();
    if (!list.allowsMultipleSelection) return;
    // The host's answer counts from here on, so a path kept from before must not be selected on
    // top of it. Each row is then set one way or the other, as the list may still hold selections
    // the host has dropped.
    pendingSelectedItem_.reset();
    for (size_t section = 0; section < list.numberOfSections(); ++section)
        for (size_t row = 0; row < list.numberOfItemsInSection(section); ++row) {
            const auto path = NSIndexPath::forRow(row, section);
            if (asked->sideViewContainerIsItemSelectedAtIndexPath(*this, path))
                list.selectItemAtIndexPath(path, false);
            else
                list.deselectItemAtIndexPath(path, false);
        }
}

static bool hasItem(UICollectionView& list, const NSIndexPath& path) { return path.row() < list.numberOfItemsInSection(path.section()); }

// Takes the path by value: loadView and switchToViewMode pass *pendingSelectedItem_, and the reset
// below would end the life of what a reference pointed to.
void FUESideViewController::selectItemAtIndexPath(NSIndexPath path) {
    pendingSelectedItem_ = path;
    if (!contentView_ || viewMode_ != FUESideViewModeItems) return;
    pendingSelectedItem_.reset();
    UICollectionView& list = *contentView_->collectionView;
    // A path past the end is dropped for good, as pendingSelectedItem_ is already empty: of 30
    // rows, row 29 is selected and row 30 ignored.
    if (hasItem(list, path)) list.selectItemAtIndexPath(path, true);
}

void FUESideViewController::deselectItemAtIndexPath(const NSIndexPath& path) {
    if (pendingSelectedItem_ == path) pendingSelectedItem_.reset();
    if (contentView_ && viewMode_ == FUESideViewModeItems) contentView_->collectionView->deselectItemAtIndexPath(path, true);
}

void FUESideViewController::scrollToItemAtIndexPath(const NSIndexPath& path, bool animated) {
    if (!contentView_ || viewMode_ != FUESideViewModeItems) return;
    UICollectionView& list = *contentView_->collectionView;
    if (hasItem(list, path)) list.scrollToItemAtIndexPath(path, UICollectionViewScrollPositionCenteredVertically, animated);
}

// ---- Accounts

size_t FUESideViewController::numberOfProfilesInSideViewContainer(NSObject&) {
    const auto asked = profileDataSource.lock();
    return asked ? asked->numberOfProfilesInSideViewContainer(*this) : 0;
}

FUESideViewProfileRef FUESideViewController::sideViewContainerProfileAtIndex(NSObject&, size_t index) {
    const auto asked = profileDataSource.lock();
    return asked ? asked->sideViewContainerProfileAtIndex(*this, index) : nullptr;
}

void FUESideViewController::setSelectedProfile(FUESideViewProfileRef profile) {
    selectedProfile_ = std::move(profile);
    if (!contentView_) return;
    contentView_->carouselView->setSelectedProfile(selectedProfile_);
    updateContentViewDisplayOptions();
    switchToViewMode(FUESideViewModeItems);
}

void FUESideViewController::numberOfProfilesChangedForProfileDataSource(FUESideViewProfileDataSource&) {
    if (!contentView_) return;
    updateContentViewDisplayOptions();
    // With nobody signed in the carousel is gone, and with it the arrow back to the items, so the
    // items have to show.
    if (!selectedProfile_)
        switchToViewMode(FUESideViewModeItems);
    else if (viewMode_ == FUESideViewModeProfiles)
        contentView_->collectionView->reloadSections({0});
    contentView_->carouselView->reloadData();
    contentView_->carouselView->setSelectedProfile(selectedProfile_, false);  // which it may not have known until now
}

void FUESideViewController::profileDataSourceDidChangeProfile(FUESideViewProfileDataSource&, const FUESideViewProfileRef& profile,
                                                              size_t index) {
    if (!contentView_ || index >= numberOfProfilesInSideViewContainer(*this)) return;
    if (viewMode_ == FUESideViewModeProfiles) contentView_->collectionView->reloadItemsAtIndexPaths({NSIndexPath::forRow(index, 0)});
    contentView_->carouselView->reloadProfile(*profile);
}

std::vector<FUESideViewAction> FUESideViewController::actionsForSection(size_t section) const {
    std::vector<FUESideViewAction> actions;
    if (supportedActions.empty()) {
        if (section == 0 && told()->managesProfiles()) actions.push_back({panelManageProfilesString(), manageProfilesGear()});
        return actions;
    }
    // Section 0 takes the actions grouped with the profiles, any other section the rest: an action
    // with the flag set lands in section 0, one without it in section 1.
    std::copy_if(supportedActions.begin(), supportedActions.end(), std::back_inserter(actions),
                 [&](auto& action) { return action.shouldGroupWithProfiles == (section == 0); });
    return actions;
}

void FUESideViewController::beginSwitchToProfileAtIndex(size_t index, bool notifyDelegateFinished) {
    const auto profile = sideViewContainerProfileAtIndex(*this, index);
    if (!profile || isSameProfile(profile, selectedProfile_)) return;
    // Touches go off before the delegate is asked, because it may answer within the call, as the
    // default one does. Turned off afterwards, they would stay off.
    view()->setUserInteractionEnabled(false);
    // The profile itself is captured, not its index, since accounts may be added or removed before
    // the answer comes.
    const auto answered = [this, profile, notifyDelegateFinished](bool accepted) {
        if (accepted) setSelectedProfile(profile);
        view()->setUserInteractionEnabled(true);
        // Told after a refusal too. The carousel passes false, because it reports the end itself
        // through carouselViewDidFinishSelectingProfile and the delegate would hear it twice.
        if (notifyDelegateFinished) notifyDelegateSwitchingFinished();
    };
    told()->sideViewControllerRequestedSwitchToProfile(*this, profile, index, weakly(this, answered));
}

}  // namespace dulm
