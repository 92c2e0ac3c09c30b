/*
 * Lists the signed-in identities and reports to a delegate which one, or which several, the user
 * chooses. The delegate does the switching, adding and removing, while this code keeps the visible
 * state in step with its answers. Identities flow from the service through refreshProfiles into
 * orderedIdentities_, then through updateModel into rows, and each profile passes the delegate's
 * filter, which may make its row unselectable. The flags removing_ and signingIn_ and the field
 * identityPendingRemoval_ decide which taps count. Delegate answers may come at once or late, so
 * state is set before asking, and callbacks are bound weakly to the screen.
 */
#include "sso/screens/account_selector_view_controller.h"

#include "sso/identity_private.h"
#include "sso/profile_source.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/leaving.h"

namespace dulm {

SSOAccountSelectorViewController::SSOAccountSelectorViewController(Setup setup, SSOIdentity::Ref signedInIdentity)
    : setup_(std::move(setup)), signedInIdentity_(std::move(signedInIdentity)) {}

SSOAccountSelectorViewController::Ref SSOAccountSelectorViewController::forMultipleSelection(Setup setup,
                                                                                             SSOIdentities selectedIdentities) {
    // Closing is what reports the choice in this mode, so the button is shown whatever the caller
    // asked for.
    setup.showsCancelButton = true;
    if (setup.accountsHeaderTitle.empty())
        setup.accountsHeaderTitle =
            format(ssoText(SSOStringID::AccountMultipleSelectionHeader), setup.service->configuration->shortAppName);
    const auto selector = make<SSOAccountSelectorViewController>(std::move(setup), nullptr);
    selector->supportsMultipleSelection_ = true;
    // Both lists start equal. Only selectedIdentities_ changes afterwards, so close() can report
    // what was chosen before and after.
    selector->selectedIdentities_ = selector->oldIdentities_ = std::move(selectedIdentities);
    selector->setTitle(ssoText(SSOStringID::AccountSelectorMutlipleSelectionTitle));
    return selector;
}

void SSOAccountSelectorViewController::didMake() {
    BWLCollectionViewController::didMake();
    if (!isInBottomSheet()) setTitle(ssoText(SSOStringID::Select));
}

void SSOAccountSelectorViewController::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    // Runs before manageButton_ exists, so the header update inside it stops at its null check.
    // The bar is completed by the second call to updateHeaderBarState below, once the button is
    // made.
    refreshProfiles();
    if (!isInBottomSheet()) styleController().setCellStyle(BWLCollectionViewCellStyleCard);
    if (setup_.showsCancelButton)
        navigationItem()->setLeftBarButtonItem(
            BWLIcon::templateBarButtonItemWithType(BWLIconClose, UIAction(this, &SSOAccountSelectorViewController::close)));
    const auto title = ssoText(supportsMultipleSelection_ ? SSOStringID::ButtonEdit : SSOStringID::ButtonManage);
    manageButton_ =
        make<UIBarButtonItem>(title, UIBarButtonItemStylePlain, UIAction(this, &SSOAccountSelectorViewController::toggleRemove));
    updateHeaderBarState();

    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* name : {kSSOAuthIdentityListDidChange, UIApplicationWillEnterForegroundNotification})
        center.addObserver(this, name, nullptr, [this](auto&) { refreshProfiles(); });
}

void SSOAccountSelectorViewController::viewWillAppear(bool animated) {
    BWLCollectionViewController::viewWillAppear(animated);
    // leaveBottomSheetFirst sets this flag; clearing it here lets the same screen be shown again
    // without looking as if it had been dismissed by the flow.
    externallyTriggeredDismissal = false;
}

void SSOAccountSelectorViewController::viewWillDisappear(bool animated) {
    BWLCollectionViewController::viewWillDisappear(animated);
    whenLeavingForGood(*this, weakly(this, [this] {
        // A removal still under way is given up first, so the delegate hears of that before it
        // hears of the dismissal.
        if (removeShieldView_) removeIdentityDidCancel();
        if (const auto told = delegate()) told->accountSelectorWillDismissWithSelectedIdentity(*this, signedInIdentity_);
    }));
}

void SSOAccountSelectorViewController::viewDidLayoutSubviews() {
    BWLCollectionViewController::viewDidLayoutSubviews();
    // The sheet takes its height from the rows, so the preferred size has to follow each layout,
    // for instance after an identity has gone.
    if (isInBottomSheet()) setPreferredContentSize(collectionViewLayout()->collectionViewContentSize());
}

std::optional<BWLCollectionViewCellDividerStyle> SSOAccountSelectorViewController::collectionViewCellDividerStyleForSection(
    UICollectionView&, size_t section) {
    return section == 0 && isInBottomSheet() ? BWLCollectionViewCellDividerStyleNone : BWLCollectionViewCellDividerStyleDefault;
}

// ---- The identities

static bool contains(const SSOIdentities& identities, const SSOIdentity::Ref& identity) {
    return std::any_of(identities.begin(), identities.end(), [&](auto& one) { return equal(one, identity); });
}

static void eraseIdentity(SSOIdentities& identities, const SSOIdentity::Ref& identity) {
    std::erase_if(identities, [&](auto& one) { return equal(one, identity); });
}

bool SSOAccountSelectorViewController::isSelected(const SSOIdentity::Ref& identity) const {
    // In single mode selectedIdentities_ plays no part, and with nobody signed in no listed
    // identity is marked.
    return supportsMultipleSelection_ ? contains(selectedIdentities_, identity) : equal(identity, signedInIdentity_);
}

void SSOAccountSelectorViewController::addAndSelectIdentity(SSOIdentity::Ref identity) {
    // An identity that is already chosen isn't added twice. The service must know a new one by
    // now, because refreshProfiles drops from the choice whatever the service doesn't list.
    if (!contains(selectedIdentities_, identity)) selectedIdentities_.push_back(std::move(identity));
    refreshProfiles();
}

void SSOAccountSelectorViewController::updateSignedInIdentity(SSOIdentity::Ref identity) {
    // Only changes what is marked; unlike a tap, this doesn't ask the delegate to switch.
    signedInIdentity_ = std::move(identity);
    updateModel();
}

void SSOAccountSelectorViewController::refreshProfiles() {
    orderedIdentities_ = service()->identitiesSortedForDisplay();
    std::erase_if(selectedIdentities_, [this](auto& one) { return !contains(orderedIdentities_, one); });  // removed elsewhere
    // With no identities left there is nothing to remove, and staying in remove mode would keep
    // the row for adding an account hidden.
    if (orderedIdentities_.empty()) removing_ = false;
    updateHeaderBarState();
    updateModel();
    // Walks a copy, because a fresh cached profile goes to the delegate within this loop, and what
    // the delegate does there may refill orderedIdentities_.
    for (const auto& identity : SSOIdentities(orderedIdentities_)) refreshProfileForIdentity(identity);
}

void SSOAccountSelectorViewController::refreshProfileForIdentity(const SSOIdentity::Ref& identity) {
    // Sets the provisional answer that holds until the delegate has judged the identity:
    // selectable, unless the configuration disables unfiltered identities.
    SSOIdentityPrivate::of(identity)->setCanSelect(!service()->configuration->disableUnfilteredIdentities);
    SSOProfileSource& source = service()->profileSource();
    const SSOProfile cached = source.cachedProfileForIdentity(*identity);
    // A cached profile that isn't stale is filtered at once, without a fetch.
    if (!cached.isNull() && !source.isStaleProfile(cached)) return filterThroughClient(identity, cached);
    source.fetchProfileForIdentity(identity, false, weakly(this, [this, identity](const Result<SSOProfile>& profile) {
                                       // After an invalid grant the delegate isn't asked, so the
                                       // provisional answer stands. Other failures go on with an
                                       // empty profile, so the delegate can still decide.
                                       if (oauthErrorOf(profile.error()) == kBVKOAuth2InvalidGrant) return;
                                       filterThroughClient(identity, profile ? *profile : SSOProfile());
                                   }));
}

void SSOAccountSelectorViewController::filterThroughClient(const SSOIdentity::Ref& identity, const SSOProfile& profile) {
    const auto asked = delegate();
    if (!asked) return;
    const auto filtered = [this](const SSOIdentity::Ref& filteredIdentity, int64_t verdict, const std::string&,
                                 const std::string& annotation) {
        const auto known = SSOIdentityPrivate::of(filteredIdentity);
        const bool canSelect = verdict != SSOFilterVerdictNotSelectable;
        // Reloading replaces the cell and could lose a tap in progress. If the row was selectable
        // without an annotation and the verdict is allowed with an empty one, nothing is touched.
        if (known->canSelect() == canSelect && known->filterAnnotation() == annotation) return;  // a finger may be on the row
        known->setCanSelect(canSelect);
        known->setFilterAnnotation(annotation);
        updateHeaderBarState();
        // The identity may have left the list while the delegate was deciding. With two identities
        // an unknown one gives place 2, which fails the check below. The place serves as row
        // number because identities open section 0 in this same order.
        const auto place = std::find(orderedIdentities_.begin(), orderedIdentities_.end(), filteredIdentity) - orderedIdentities_.begin();
        if (size_t(place) < orderedIdentities_.size()) collectionView()->reloadItemsAtIndexPaths({NSIndexPath::forRow(size_t(place), 0)});
    };
    asked->accountSelectorFilterIdentity(this, identity, profile, weakly(this, filtered));
}

// ---- The rows

bool SSOAccountSelectorViewController::shouldReplaceManageButtonWithAccountManagerOption() const {
    // updateHeaderBarState asks the same question to hide the bar button, so the user gets either
    // the button or the row, not both.
    return service()->configuration->enableManageOptionInAccountSelector || isInBottomSheet();
}

std::shared_ptr<SSOAccountSelectorViewController::IdentityRow> SSOAccountSelectorViewController::modelObjectForIdentity(
    const SSOIdentity::Ref& identity) {
    const auto row = make<IdentityRow>(identity, strong(&service()->profileSource()), weak(this));
    row->setAccessibilityTraits(UIAccessibilityTraitButton);
    // Editing and selection are copied into the row when it is made. A later change shows only if
    // updateModel builds new rows or the row itself is updated, as toggleRemove does.
    row->setEditing(removing_);
    row->usesSwitchForSelection = supportsMultipleSelection_;
    row->selected = isSelected(identity);
    return row;
}

std::shared_ptr<FUETextContentViewObject> SSOAccountSelectorViewController::modelObjectForSingleAppSignOut() const {
    const SSOConfiguration& configuration = *service()->configuration;
    const std::string title = configuration.omitAppNameSingleAppSignOut
                                  ? ssoText(SSOStringID::GuestModeButtonLabel)
                                  : format(ssoText(SSOStringID::GuestModeSubtitleFormat), configuration.shortAppName);
    std::shared_ptr<FUETextContentViewObject> row;
    if (isInBottomSheet())
        row = make<SSOSingleAppSignOutBottomSheetContentViewObject>(title);
    else
        row = make<SSOSingleAppSignOutContentViewObject>(title);
    row->setAccessibilityIdentifier(kSSOAccessibilityIdentifierSignOutButton);
    row->setAccessibilityTraits(UIAccessibilityTraitButton);
    return row;
}

void SSOAccountSelectorViewController::updateModel() {
    // Taps are matched against these pointers, so they must name rows of the current model or be
    // null; in remove mode they stay null because the action rows aren't built.
    addAccountRow_ = manageAccountsRow_ = signOutRow_ = nullptr;
    BWLCollectionViewModel::SectionedArray rows;
    // Identities come first, so item n of section 0 is orderedIdentities_[n]; filterThroughClient
    // and toggleRemove rely on this.
    for (const auto& identity : orderedIdentities_) rows.emplace_back(modelObjectForIdentity(identity));
    if (!removing_) {
        // An empty string starts a new section. Two identities in a sheet without required sign-in
        // give three sections: the identities, then adding and managing, then going on without an
        // account.
        if (isInBottomSheet()) rows.emplace_back("");
        rows.emplace_back(addAccountRow_ = SSOActionContentViewObject::addAccountRow(orderedIdentities_.empty()));
        if (shouldReplaceManageButtonWithAccountManagerOption() && !disableAccountManagement)
            rows.emplace_back(manageAccountsRow_ = SSOActionContentViewObject::manageAccountsRow());
        if (!requiresSignIn()) {
            rows.emplace_back("");
            rows.emplace_back(signOutRow_ = modelObjectForSingleAppSignOut());
        }
    }
    setModel(make<BWLCollectionViewModel>(rows, weak(this)));
}

void SSOAccountSelectorViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    // Keeps the screen alive until the end of the call, since the delegate may let go of it while
    // handling the tap.
    const auto self = strong(this);
    BWLCollectionViewController::collectionViewDidSelectItem(view, path);
    const auto row = model()->itemAtIndexPath(path);
    // Has to come before the comparisons: an action row that isn't shown is a null pointer, and a
    // null row would match it.
    if (!row) return;
    if (row == addAccountRow_) return addAccountDidTap(path);
    if (row == manageAccountsRow_) return manageAccountDidTap();
    if (row == signOutRow_) return singleAppSignOutButtonDidTap();
    if (const auto identityRow = std::dynamic_pointer_cast<IdentityRow>(row)) accountDidSelect(identityRow->identity);
}

// ---- The bar

void SSOAccountSelectorViewController::updateHeaderBarState() {
    const auto name = ssoText(supportsMultipleSelection_ ? SSOStringID::ButtonEdit : SSOStringID::ButtonManage);
    const auto title = ssoText(supportsMultipleSelection_ ? SSOStringID::AccountSelectorMutlipleSelectionTitle : SSOStringID::Select);
    if (!isInBottomSheet()) setTitle(removing_ ? name : title);
    if (supportsMultipleSelection_ && accountsHeaderView) accountsHeaderView->setHidden(removing_);
    updateLeftBarButtonItems();
    if (!manageButton_) return;
    manageButton_->title = removing_ ? ssoText(SSOStringID::ButtonCancel) : name;
    // The button goes when there is nobody to remove, when management is disabled, or when the row
    // for managing accounts takes its place.
    const bool canManage = !orderedIdentities_.empty() && !disableAccountManagement && !shouldReplaceManageButtonWithAccountManagerOption();
    navigationItem()->setRightBarButtonItem(canManage ? manageButton_ : nullptr);
}

/// While accounts are removed there is no other way out than to end that.
void SSOAccountSelectorViewController::updateLeftBarButtonItems() {
    navigationItem()->hidesBackButton = removing_ || setup_.showsCancelButton;
    auto& shown = navigationItem()->leftBarButtonItems;
    // Called again in remove mode, this finds the bar already empty and leaves the stored items
    // alone; otherwise the empty list would overwrite them.
    if (removing_ && !shown.get().empty()) {
        hiddenLeftBarButtonItems_ = shown.get();
        shown = UINavigationItem::Items();
    } else if (!removing_ && !hiddenLeftBarButtonItems_.empty()) {
        // Emptying the store as the items go back keeps a later call from putting old items over
        // newer ones.
        shown = std::exchange(hiddenLeftBarButtonItems_, {});
    }
}

void SSOAccountSelectorViewController::setRightBarButtonItemEnabled(bool enabled) {
    if (const auto item = navigationItem()->rightBarButtonItem()) item->enabled = enabled;
}

// ---- Remove mode

void SSOAccountSelectorViewController::toggleRemove() {
    // While a removal is under way this gives up that removal only; remove mode itself stays on.
    if (removing_ && removeShieldView_) return removeIdentityDidCancel();
    removing_ = !removing_;
    updateHeaderBarState();
    // The model and the view are changed in the same batch so that their counts agree when it
    // ends. The identity rows stay in place and are only switched to or from editing below.
    collectionView()->performBatchUpdates([this] { removing_ ? takeActionRowsOut() : putActionRowsBack(); });
    for (size_t item = 0; item < orderedIdentities_.size(); ++item)
        if (const auto row = std::dynamic_pointer_cast<IdentityRow>(model()->itemAtIndexPath(NSIndexPath::forRow(item, 0))))
            row->setEditing(removing_);

    const bool focusesFirstRow = removing_ || !supportsMultipleSelection_;
    UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification,
                                    focusesFirstRow ? Value(collectionView()->cellForItemAtIndexPath(NSIndexPath::forRow(0, 0))) : Value());
}

void SSOAccountSelectorViewController::takeActionRowsOut() {
    if (std::exchange(signOutRow_, nullptr)) {
        // The row for going on without an account sits alone in the last section, so that whole
        // section is taken out. The row for managing accounts needs no step here, as the bar
        // button isn't offered where that row is used.
        const size_t last = model()->numberOfSections() - 1;
        model()->removeSection(last);
        collectionView()->deleteSections({last});
    }
    // Clears the field and looks up the old row in one step; putActionRowsBack takes a null field
    // to mean that the row is missing.
    if (const auto path = model()->indexPathForItem(std::exchange(addAccountRow_, nullptr))) {
        model()->removeItemAtIndexPath(*path);
        collectionView()->deleteItemsAtIndexPaths({*path});
    }
}

void SSOAccountSelectorViewController::putActionRowsBack() {
    if (!addAccountRow_) {
        addAccountRow_ = SSOActionContentViewObject::addAccountRow(orderedIdentities_.empty());
        collectionView()->insertItemsAtIndexPaths(model()->addItem(addAccountRow_, 0));
    }
    // In remove mode only section 0 is left, so the row opens section 1 again. The null checks
    // keep a row that is already there from being inserted twice.
    if (!requiresSignIn() && !signOutRow_) {
        signOutRow_ = modelObjectForSingleAppSignOut();
        model()->addItem(signOutRow_, 1);
        collectionView()->insertSections({1});
    }
}

// ---- Choosing

void SSOAccountSelectorViewController::accountDidSelect(const SSOIdentity::Ref& identity) {
    // With VoiceOver running, activating the row itself asks for the removal. This must precede
    // the next line, which ignores taps in remove mode.
    if (removing_ && UIAccessibilityIsVoiceOverRunning()) return confirmRemoveIdentity(identity);
    if (!identity || removing_ || identity == identityPendingRemoval_ || !identity->canSelect()) return;
    if (!supportsMultipleSelection_) return switchToIdentity(identity);
    if (isSelected(identity))
        eraseIdentity(selectedIdentities_, identity);
    else
        selectedIdentities_.push_back(identity);
    updateModel();
}

void SSOAccountSelectorViewController::accountSelectorIdentityContentViewDidToggle(Row& row, bool on) {
    // Erasing first means that a repeated "on" can't list the identity twice. The model isn't
    // rebuilt, so the row isn't replaced while its switch is being used.
    eraseIdentity(selectedIdentities_, row.identity);
    if (on) selectedIdentities_.push_back(row.identity);
}

/// To none: on without an account.
void SSOAccountSelectorViewController::switchToIdentity(const SSOIdentity::Ref& identity) {
    // One switch at a time: further taps are ignored until the delegate has called the completion.
    if (signingIn_) return;
    if (equal(identity, signedInIdentity_)) return close();
    const auto asked = delegate();
    if (!asked) return;
    // Both fields are set before asking, because the completion may run inside the call. With Ada
    // signed in and Ben tapped, Ben counts as signed in meanwhile, and a failure puts Ada back.
    signingIn_ = true;
    const auto previous = std::exchange(signedInIdentity_, identity);
    asked->accountSelectorDidSwitchFromIdentity(*this, previous, identity, weakly(this, [this, previous](bool succeeded) {
        if (!succeeded) signedInIdentity_ = previous;
        signingIn_ = false;
    }));
}

void SSOAccountSelectorViewController::singleAppSignOutButtonDidTap() { switchToIdentity(nullptr); }

void SSOAccountSelectorViewController::addAccountDidTap(const NSIndexPath& path) {
    leaveBottomSheetFirst([this, path] {
        if (const auto told = delegate()) told->accountSelectorAddAccountButtonDidTap(*this, path);
    });
}

void SSOAccountSelectorViewController::manageAccountDidTap() {
    leaveBottomSheetFirst([this] {
        if (const auto told = delegate()) told->accountSelectorManageAccountButtonDidTap(*this);
    });
}

void SSOAccountSelectorViewController::leaveBottomSheetFirst(Job tellDelegate) {
    if (!isInBottomSheet()) return tellDelegate();
    externallyTriggeredDismissal = true;  // the flow goes on without the sheet
    // The completion holds the screen, so the plain this inside tellDelegate is still valid when
    // the sheet has gone. Outside a sheet the delegate is told at once.
    dismissViewControllerAnimated(true, [self = strong(this), tellDelegate] { tellDelegate(); });
}

void SSOAccountSelectorViewController::close() {
    // Only reports: several identities go out as the old and new lists, a single one as a cancel.
    // Taking the screen away is left to the delegate.
    const auto told = delegate();
    if (!told) return;
    if (supportsMultipleSelection_) return told->accountSelectorDidSwitchFromIdentities(*this, oldIdentities_, selectedIdentities_);
    told->accountSelectorDidCancelWithIdentity(*this, signedInIdentity_);
}

// ---- Removing

void SSOAccountSelectorViewController::confirmRemoveIdentity(const SSOIdentity::Ref& identity) {
    const auto told = delegate();
    if (!told || !identity) return;
    // The action is bound weakly, so confirming after the screen has gone does nothing.
    const auto alert = FUEAlertView::confirmationDialogWithAction(weakly(this, [this, identity] { removeIdentity(identity); }),
                                                                  ssoText(SSOStringID::RemoveAccount));
    alert->setTitle(identity->userEmail());
    alert->setSubtitle(format(ssoText(SSOStringID::RemoveAccountConfirmationMessageV3), service()->configuration->shortAppName));
    alert->setAccessibilityIdentifier(kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert);
    told->accountSelectorShowAlertView(*this, alert);
}

void SSOAccountSelectorViewController::removeIdentity(const SSOIdentity::Ref& identity) {
    const auto asked = delegate();
    // A second removal is refused while one is pending, since there is only one shield and one
    // pending identity to track.
    if (!asked || identityPendingRemoval_) return;
    // The pending identity and the shield are in place before the delegate is asked; if it answers
    // within the call, identityWasRemoved finds them and clears them.
    identityPendingRemoval_ = identity;
    removeShieldView_ = SSOActivityShieldView::shieldWithCaption(SSOStringID::MessageRemovingAccount);
    removeShieldView_->displayAndAnimateInView(view());
    setRightBarButtonItemEnabled(false);
    asked->accountSelectorRemoveIdentity(*this, identity,
                                         weakly(this, [this, identity](const NSError& error) { identityWasRemoved(identity, error); }));
}

void SSOAccountSelectorViewController::identityWasRemoved(const SSOIdentity::Ref& identity, const NSError& error) {
    if (identityPendingRemoval_ == identity) {  // else the user has given it up, and perhaps begun another
        hideRemoveShield();
        identityPendingRemoval_ = nullptr;
    }
    // Success counts even if the user had given up waiting: the identity is gone, so remove mode
    // ends and the list is read again. After an error the mode stays on, ready for another try.
    if (!error) {
        eraseIdentity(selectedIdentities_, identity);
        removing_ = false;
        refreshProfiles();
    }
    updateHeaderBarState();
    if (supportsMultipleSelection_) UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification);
}

void SSOAccountSelectorViewController::removeIdentityDidCancel() {
    // The answer to the removal may still come. With the pending identity cleared below, it no
    // longer touches the shield, which by then may belong to another removal.
    hideRemoveShield();
    if (const auto told = delegate()) told->accountSelectorDidCancelIdentityRemoval(*this);
    identityPendingRemoval_ = nullptr;
}

void SSOAccountSelectorViewController::hideRemoveShield() {
    // Taking the shield out of the field as it is stopped makes a second call harmless. The bar
    // button, disabled when the removal began, is enabled again either way.
    if (const auto shield = std::exchange(removeShieldView_, nullptr)) shield->stopAndRemove();
    setRightBarButtonItemEnabled(true);
}

}  // namespace dulm
