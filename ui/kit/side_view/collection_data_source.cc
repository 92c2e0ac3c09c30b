/*
 * Answers a collection view's questions about its sections, cells and sizes, and passes taps on,
 * for a list of items or a list of accounts with their actions. Nothing is cached: each answer is
 * fetched from the controller when it is needed, so a reload shows the present state. Cells and
 * headers are dequeued by identifier, which requires registerClassesForCollectionView to have run
 * on the list before. Account rows and action rows share section 0, so a row's number has to be
 * sorted into one of the two before it is used.
 */
#include "ui/kit/side_view/collection_data_source.h"

#include "ui/kit/side_view/cells.h"
#include "ui/kit/side_view/side_view_controller.h"

namespace dulm {

constexpr const char *profileCellID = "FUEProfileCellReuseID", *textCellID = "FUETextCellReuseID", *itemCellID = "FUEItemCell",
                     *sectionHeaderID = "FUEItemSectionHeader";
constexpr double titledHeaderHeight = 48, plainHeaderHeight = 8, accountRowHeight = 56;

// Registers the cells of both data sources at once, so one list can change from items to accounts
// and back without further setup.
void FUESideViewCollectionDataSource::registerClassesForCollectionView(UICollectionView& list) {
    list.registerClass<FUESideViewProfileCell>(profileCellID);
    list.registerClass<FUESideViewTextCell>(textCellID);
    list.registerClass<FUESideViewItemCell>(itemCellID);
    list.registerClass<FUESideViewItemSectionHeaderView>(sectionHeaderID, UICollectionElementKindSectionHeader);
}

std::shared_ptr<UICollectionReusableView> FUESideViewCollectionDataSource::collectionViewViewForSupplementaryElement(
    UICollectionView& list, const std::string& kind, const NSIndexPath& path) {
    // Section headers are the one kind of supplementary view registered here.
    if (kind != UICollectionElementKindSectionHeader) return nullptr;
    const auto header = list.dequeueReusableSupplementaryViewOfKind<FUESideViewItemSectionHeaderView>(kind, sectionHeaderID, path);
    // Without a title the text is empty, which leaves a header that shows just its divider.
    header->setTitle(titleOfSection(path.section()).value_or(""));
    return header;
}

std::optional<CGSize> FUESideViewCollectionDataSource::collectionViewReferenceSizeForHeader(UICollectionView& list, size_t section) {
    // It counts whether there is a title, not whether it has any text: an empty string still gets
    // the height of 48, no title gets 8. The list of accounts has no titles, so its headers are 8
    // high.
    return CGSize{list.bounds().width, titleOfSection(section) ? titledHeaderHeight : plainHeaderHeight};
}

// ---- Items

size_t FUESideViewCollectionItemDataSource::numberOfSectionsInCollectionView(UICollectionView&) {
    const auto asked = sideViewController_.itemDataSource();
    // As long as the host has set no data source, the list is empty.
    return asked ? asked->numberOfItemSectionsInSideViewContainer(sideViewController_) : 0;
}

size_t FUESideViewCollectionItemDataSource::collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) {
    const auto asked = sideViewController_.itemDataSource();
    return asked ? asked->sideViewContainerNumberOfItemsInSection(sideViewController_, section) : 0;
}

std::optional<std::string> FUESideViewCollectionItemDataSource::titleOfSection(size_t section) const {
    const auto asked = sideViewController_.itemDataSource();
    return asked ? asked->sideViewContainerTitleOfSection(sideViewController_, section) : std::nullopt;
}

std::shared_ptr<FUESideViewItem> FUESideViewCollectionItemDataSource::itemAt(const NSIndexPath& path) const {
    const auto asked = sideViewController_.itemDataSource();
    // Without a data source this is an empty item and not null, because the callers read it
    // unchecked. For the same reason a host's data source must not answer null.
    return asked ? asked->sideViewContainerItemAtIndexPath(sideViewController_, path) : make<FUESideViewItem>();
}

std::shared_ptr<UICollectionViewCell> FUESideViewCollectionItemDataSource::collectionViewCellForItem(UICollectionView& list,
                                                                                                     const NSIndexPath& path) {
    const auto cell = list.dequeueReusableCellWithReuseIdentifier<FUESideViewItemCell>(itemCellID, path);
    // Sets all that depends on the item, so it doesn't matter what the dequeued cell showed
    // before.
    cell->updateCellWithItem(itemAt(path));
    return cell;
}

std::optional<CGSize> FUESideViewCollectionItemDataSource::collectionViewSizeForItem(UICollectionView& list, const NSIndexPath& path) {
    const double width = list.bounds().width;
    // The item is fetched here apart from the cell's, so the host is asked several times for the
    // same row. Its answers should agree, even if they are new objects.
    const auto item = itemAt(path);
    // An item without a layout source gets a height of 0, in keeping with the empty frames that
    // its cell uses.
    return CGSize{width, item->layoutSource ? item->layoutSource->heightForItem(*item, width) : 0};
}

void FUESideViewCollectionItemDataSource::collectionViewDidSelectItem(UICollectionView&, const NSIndexPath& path) {
    // Locked once for both calls, so the delegate can't go away between them.
    const auto told = sideViewController_.delegate.lock();
    if (!told) return;
    // The delegate hears of the selection first and of the tap second.
    told->sideViewControllerDidSelectItemAtIndexPath(sideViewController_, path);
    told->sideViewControllerDidTapItemAtIndexPath(sideViewController_, path);
}

// A tap on a selected row can deselect it. It is reported as a tap all the same, but not as a
// selection.
void FUESideViewCollectionItemDataSource::collectionViewDidDeselectItem(UICollectionView&, const NSIndexPath& path) {
    if (const auto told = sideViewController_.delegate.lock()) told->sideViewControllerDidTapItemAtIndexPath(sideViewController_, path);
}

// ---- Accounts

size_t FUESideViewCollectionProfileDataSource::numberOfProfiles() const {
    return sideViewController_.numberOfProfilesInSideViewContainer(sideViewController_);
}

FUESideViewProfileRef FUESideViewCollectionProfileDataSource::profileAt(const NSIndexPath& path) const {
    // Section 0 holds the accounts first and then the actions grouped with them. With 3 accounts,
    // rows 0 to 2 are accounts and row 3 is an action; in section 1 there are just actions.
    const bool isProfile = path.section() == 0 && path.row() < numberOfProfiles();
    return isProfile ? sideViewController_.sideViewContainerProfileAtIndex(sideViewController_, path.row()) : nullptr;
}

FUESideViewAction FUESideViewCollectionProfileDataSource::actionAt(const NSIndexPath& path) const {
    // Valid for a path where profileAt() gives null. With 3 accounts, row 3 of section 0 is action
    // 0; a lower row would give a difference below zero. In section 1 the row is the index as it
    // stands.
    return sideViewController_.actionsForSection(path.section()).at(path.row() - (path.section() == 0 ? numberOfProfiles() : 0));
}

size_t FUESideViewCollectionProfileDataSource::numberOfSectionsInCollectionView(UICollectionView&) {
    // Section 0 is there even when it is empty. Section 1 appears with its first action, since its
    // header would otherwise draw a divider above nothing.
    return sideViewController_.actionsForSection(1).empty() ? 1 : 2;
}

size_t FUESideViewCollectionProfileDataSource::collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) {
    // The selected account is counted too, although its row has no height.
    return (section == 0 ? numberOfProfiles() : 0) + sideViewController_.actionsForSection(section).size();
}

std::shared_ptr<UICollectionViewCell> FUESideViewCollectionProfileDataSource::collectionViewCellForItem(UICollectionView& list,
                                                                                                        const NSIndexPath& path) {
    if (const auto profile = profileAt(path)) {
        const auto cell = list.dequeueReusableCellWithReuseIdentifier<FUESideViewProfileCell>(profileCellID, path);
        const std::string& email = profile->sideViewProfileEmail;
        // An account without an email is shown by its display name.
        cell->setEmail(email.empty() ? profile->sideViewProfileDisplayName : email);
        cell->setProfileImage(profile->sideViewProfileImage);
        return cell;
    }
    const FUESideViewAction action = actionAt(path);
    const auto cell = list.dequeueReusableCellWithReuseIdentifier<FUESideViewTextCell>(textCellID, path);
    cell->setTitle(action.title);
    cell->setImage(action.image);
    // Set for each action because the cells are reused: a cell that once was the row for managing
    // accounts would otherwise keep that identifier under another action.
    cell->setAccessibilityIdentifier(action.type ? std::nullopt
                                                 : std::optional<std::string>("FUESidePanelManageAccountsButtonAccessibilityIdentifier"));
    return cell;
}

std::optional<CGSize> FUESideViewCollectionProfileDataSource::collectionViewSizeForItem(UICollectionView& list, const NSIndexPath& path) {
    const auto profile = profileAt(path);
    // The selected account keeps its row, with height 0, so that row numbers equal account
    // indexes. With 3 accounts and the second one selected, the heights are 56, 0 and 56, and row
    // 2 is still account 2. Compared by identifier, as the host may hand out new objects.
    const bool isSelected = profile && isSameProfile(profile, sideViewController_.selectedProfile());
    return CGSize{list.bounds().width, isSelected ? 0 : accountRowHeight};
}

void FUESideViewCollectionProfileDataSource::collectionViewDidSelectItem(UICollectionView& list, const NSIndexPath& path) {
    // Rows here work like buttons, so none stays selected after its tap.
    list.deselectItemAtIndexPath(path, true);
    // The row is the account's index, and the controller does the switch. Nothing after this line
    // runs for an account, so actionAt() below gets a path that is an action's.
    if (profileAt(path)) return sideViewController_.beginSwitchToProfileAtIndex(path.row(), true);
    const auto told = sideViewController_.delegate.lock();
    if (!told) return;
    // This asks whether there is a type, not what it is, so a type of 0 is performed like any
    // other. Without one, the host shows its own list of accounts.
    if (const auto type = actionAt(path).type)
        told->sideViewControllerPerformAction(sideViewController_, *type);
    else
        told->sideViewControllerShowManageProfilesView(sideViewController_);
}

}  // namespace dulm
