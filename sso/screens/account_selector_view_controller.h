#pragma once
#include "sso/screens/selector_rows.h"
#include "sso/screens/views.h"
#include "sso/service.h"
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/state_navigation/screen.h"

namespace dulm {

class SSOAccountSelectorViewController;
using SSOIdentities = std::vector<SSOIdentity::Ref>;

enum SSOAccountSelectorAppearance : int64_t { SSOAccountSelectorAppearanceList = 0, SSOAccountSelectorAppearanceBottomSheet = 1 };

/// Whether an application will have an identity, and what its user is told if it won't. Any verdict but the first refuses.
enum SSOFilterVerdict : int64_t { SSOFilterVerdictAllowed = 1, SSOFilterVerdictNotSelectable = 2 };
using SSOFilterCallback =
    std::function<void(const SSOIdentity::Ref& identity, int64_t verdict, const std::string& title, const std::string& message)>;

/// Carries out what the user decides. The selector never leaves the screen by itself, unless it lies in a bottom sheet.
class SSOAccountSelectorDelegate {
public:
    using Selector = SSOAccountSelectorViewController;
    virtual ~SSOAccountSelectorDelegate() = default;
    virtual void accountSelectorAddAccountButtonDidTap(Selector&, const NSIndexPath& path) = 0;
    /// No new identity: the user wants to go on without an account. The completion (may be empty) hears whether the switch succeeded.
    virtual void accountSelectorDidSwitchFromIdentity(Selector&, const SSOIdentity::Ref& from, const SSOIdentity::Ref& to,
                                                      std::function<void(bool)> completion) = 0;
    virtual void accountSelectorDidSwitchFromIdentities(Selector&, const SSOIdentities& from, const SSOIdentities& to) = 0;
    virtual void accountSelectorRemoveIdentity(Selector&, const SSOIdentity::Ref& identity, ErrorCallback callback) = 0;
    virtual void accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile& profile,
                                               SSOFilterCallback callback) = 0;
    virtual void accountSelectorDidCancelWithIdentity(Selector&, const SSOIdentity::Ref& signedIn) = 0;
    virtual void accountSelectorWillDismissWithSelectedIdentity(Selector&, const SSOIdentity::Ref& signedIn) = 0;
    virtual void accountSelectorDidCancelIdentityRemoval(Selector&) = 0;
    virtual void accountSelectorShowAlertView(Selector&, const FUEAlertView::Ref& alert) = 0;
    virtual void accountSelectorManageAccountButtonDidTap(Selector&) = 0;
};

/// The list of identities on this phone, from which the user picks one, or several with switches; more rows add an account, manage them or
/// go on without one. It follows the sign-in service. While accounts are being removed, only the identities are there. Main thread.
class SSOAccountSelectorViewController : public BWLCollectionViewController,
                                         public FUEUIViewController,
                                         public SSOAccountSelectorIdentityContentViewDelegate {
public:
    using Delegate = SSOAccountSelectorDelegate;
    using Ref = std::shared_ptr<SSOAccountSelectorViewController>;
    struct Setup {
        std::shared_ptr<SSOService> service;
        std::weak_ptr<Delegate> delegate;
        SSOAccountSelectorAppearance appearance = SSOAccountSelectorAppearanceList;
        bool requiresSignIn = false;  // else there is a row to go on without an account
        // For a list
        bool showsCancelButton = false, shouldAutorotate = false;
        unsigned supportedOrientations = 0;
        std::string accountsHeaderTitle;  // of a multiple selection; empty: the usual one
    };
    SSOAccountSelectorViewController(Setup setup, SSOIdentity::Ref signedInIdentity);
    static Ref forMultipleSelection(Setup setup, SSOIdentities selectedIdentities = {});

    const std::shared_ptr<SSOService>& service() const { return setup_.service; }
    bool requiresSignIn() const { return setup_.requiresSignIn; }
    const std::string& accountsHeaderTitle() const { return setup_.accountsHeaderTitle; }
    SSOAccountSelectorAppearance appearance() const { return setup_.appearance; }
    void setAppearance(SSOAccountSelectorAppearance appearance) { setup_.appearance = appearance; }  // before the view loads
    bool isInBottomSheet() const { return appearance() == SSOAccountSelectorAppearanceBottomSheet; }
    bool supportsMultipleSelection() const { return supportsMultipleSelection_; }
    const SSOIdentities& selectedIdentities() const { return selectedIdentities_; }
    void addAndSelectIdentity(SSOIdentity::Ref identity);
    const SSOIdentity::Ref& signedInIdentity() const { return signedInIdentity_; }
    void updateSignedInIdentity(SSOIdentity::Ref identity);

    bool disableAccountManagement = false;
    bool externallyTriggeredDismissal = false;                      // whoever takes it off the screen knows; false again when it appears
    std::shared_ptr<SSOAccountHeaderLabelView> accountsHeaderView;  // somebody else's: it is only shown and hidden

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    void viewDidLayoutSubviews() override;
    bool shouldAutorotate() const override { return setup_.shouldAutorotate; }
    unsigned supportedInterfaceOrientations() const override { return setup_.supportedOrientations; }
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    std::optional<BWLCollectionViewCellDividerStyle> collectionViewCellDividerStyleForSection(UICollectionView&, size_t section) override;

    // A row's button and switch
    void accountSelectorIdentityContentViewDidTapRemove(Row& row) override { confirmRemoveIdentity(row.identity); }
    void accountSelectorIdentityContentViewDidToggle(Row& row, bool on) override;

protected:
    void didMake() override;

private:
    using IdentityRow = SSOAccountSelectorIdentityContentViewObject;
    std::shared_ptr<Delegate> delegate() const { return setup_.delegate.lock(); }
    bool isSelected(const SSOIdentity::Ref& identity) const;
    bool shouldReplaceManageButtonWithAccountManagerOption() const;

    void refreshProfiles();
    void refreshProfileForIdentity(const SSOIdentity::Ref& identity);
    void filterThroughClient(const SSOIdentity::Ref& identity, const SSOProfile& profile);
    void updateModel();
    std::shared_ptr<IdentityRow> modelObjectForIdentity(const SSOIdentity::Ref& identity);
    std::shared_ptr<FUETextContentViewObject> modelObjectForSingleAppSignOut() const;
    void updateHeaderBarState();
    void updateLeftBarButtonItems();
    void setRightBarButtonItemEnabled(bool enabled);

    void toggleRemove();
    void takeActionRowsOut();
    void putActionRowsBack();

    void accountDidSelect(const SSOIdentity::Ref& identity);
    void switchToIdentity(const SSOIdentity::Ref& identity);
    void addAccountDidTap(const NSIndexPath& path);
    void manageAccountDidTap();
    void leaveBottomSheetFirst(Job tellDelegate);
    void singleAppSignOutButtonDidTap();
    void close();

    void confirmRemoveIdentity(const SSOIdentity::Ref& identity);
    void removeIdentity(const SSOIdentity::Ref& identity);
    void identityWasRemoved(const SSOIdentity::Ref& identity, const NSError& error);
    void removeIdentityDidCancel();
    void hideRemoveShield();

    Setup setup_;
    SSOIdentity::Ref signedInIdentity_;
    bool supportsMultipleSelection_ = false, removing_ = false, signingIn_ = false;
    SSOIdentities selectedIdentities_, oldIdentities_, orderedIdentities_;
    std::shared_ptr<UIBarButtonItem> manageButton_;
    UINavigationItem::Items hiddenLeftBarButtonItems_;
    std::shared_ptr<SSOActivityShieldView> removeShieldView_;  // while a removal runs, like the next
    SSOIdentity::Ref identityPendingRemoval_;
    BWLCollectionViewModel::Object addAccountRow_, manageAccountsRow_, signOutRow_;  // null while they aren't there
};

}  // namespace dulm
