/*
 * Lists the identities known to the service, with a last row for adding another. A refresh takes
 * the sorted list, starts a profile fetch for each identity and builds the rows without waiting
 * for the answers; each answer then reloads its own row. Changes of the identity list and a return
 * to the foreground start the same refresh. A tap on an identity opens its details, and a tap on
 * the last row starts the sign-in.
 */
#include "sso/screens/account_manager_view_controller.h"

#include "platform/text/unicode.h"
#include "sso/identity_private.h"
#include "sso/screens/account_errors.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

void SSOAccountManagerViewController::didMake() {
    BWLCollectionViewController::didMake();
    setTitle(capitalized(ssoText(SSOStringID::ButtonManageAccounts)));
    // The rows are made before the view is loaded, so answers may come while there is no
    // collection view yet; refreshProfileForIdentity allows for that.
    refreshProfiles();
}

void SSOAccountManagerViewController::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    styleController().setCellStyle(BWLCollectionViewCellStyleGrouped);
    if (showsCancelButton_) {
        // The close button takes the place of the back button, so the two don't show side by side.
        navigationItem()->hidesBackButton = true;
        navigationItem()->setLeftBarButtonItem(closeItemFor(*this));
    }
    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* name : {kSSOAuthIdentityListDidChange, UIApplicationWillEnterForegroundNotification})
        center.addObserver(this, name, nullptr, [this](auto&) { refreshProfiles(); });
}

std::optional<UIEdgeInsets> SSOAccountManagerViewController::collectionViewInsetForSection(UICollectionView& view, size_t section) {
    return withoutTopOfFirstSection(BWLCollectionViewController::collectionViewInsetForSection(view, section), section);
}

void SSOAccountManagerViewController::refreshProfiles() {
    // The position in this vector is also the row in section 0, which refreshProfileForIdentity
    // relies on.
    orderedIdentities_ = service_->identitiesSortedForDisplay();
    for (const auto& identity : orderedIdentities_) {
        SSOIdentityPrivate::of(identity)->setCanSelect(true);
        service_->profileSource().fetchProfileForIdentity(identity, weakly(this, [this, identity](const Result<SSOProfile>& profile) {
                                                              // A success and most failures reload the row. Only a
                                                              // grant that the server calls invalid leaves it as
                                                              // it is.
                                                              if (oauthErrorOf(profile.error()) != kBVKOAuth2InvalidGrant)
                                                                  refreshProfileForIdentity(identity);
                                                          }));
    }
    updateModel();
}

void SSOAccountManagerViewController::refreshProfileForIdentity(const SSOIdentity::Ref& identity) {
    // The list may have been replaced while the profile was being fetched. With three identities,
    // the second gives 1; one that is gone gives 3, which fails the check below, so no wrong row
    // is reloaded.
    const auto place = size_t(std::find(orderedIdentities_.begin(), orderedIdentities_.end(), identity) - orderedIdentities_.begin());
    if (isViewLoaded() && place < orderedIdentities_.size()) collectionView()->reloadItemsAtIndexPaths({NSIndexPath::forRow(place, 0)});
}

void SSOAccountManagerViewController::updateModel() {
    // No strings go between the rows, so all of them share section 0 and an identity's index is
    // its row. The row for adding comes after them, where it doesn't shift these indexes.
    BWLCollectionViewModel::SectionedArray rows;
    for (const auto& identity : orderedIdentities_) {
        const auto row = make<SSOIdentityContentViewObject>(identity, strong(&service_->profileSource()));
        row->profileImageCircular = true;
        row->setAccessibilityTraits(UIAccessibilityTraitButton);
        rows.emplace_back(row);
    }
    rows.emplace_back(SSOActionContentViewObject::addAccountRow(orderedIdentities_.empty()));
    setModel(make<BWLCollectionViewModel>(rows, weak(this)));
}

void SSOAccountManagerViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    BWLCollectionViewController::collectionViewDidSelectItem(view, path);
    // The kind of row decides, not its position: the cast gives null for the row that adds an
    // account.
    if (const auto row = std::dynamic_pointer_cast<SSOIdentityContentViewObject>(model()->itemAtIndexPath(path)))
        showAccountDetailsForIdentity(row->identity);
    else
        addAccount();
}

void SSOAccountManagerViewController::showAccountDetailsForIdentity(const SSOIdentity::Ref& identity) {
    const auto details = make<SSOAccountDetailsViewController>(service_, identity, extensions_);
    // The toolkit's navigation controller is preferred to the platform's. Where there is neither,
    // the tap opens nothing.
    if (const auto navigation = fue_navigationController(*this))
        navigation->pushViewController(details, true);
    else if (const auto platformNavigation = navigationController())
        platformNavigation->pushViewController(details, true);
}

void SSOAccountManagerViewController::addAccount() {
    const auto driver = make<SSOInterfaceController>(service_);
    driver->delegate = weak(this);
    // The handler holds the driver, which would otherwise be released when this method returns. It
    // doesn't hold the screen, so an error can be shown even after the screen is gone.
    driver->startAddAccountShowingCancelButton(true, [driver](const Result<SSOIdentity::Ref>& identity) {
        // A user who cancels sees no error. A success needs nothing here, since the observer set
        // up in viewDidLoad refreshes the rows when the identity list changes.
        if (!identity && !SSOError::isCanceledError(identity.error()))
            alertViewForError(identity.error(), SSOStringID::ErrorUnableToAddAccount)->show();
    });
}

}  // namespace dulm
