/*
 * Builds a list from the rows of the extensions, followed by a row that removes the identity. Each
 * extension that has rows gets a section, and a parallel vector leads from a tapped section back
 * to its extension. The section after those holds the remove row, which asks for confirmation,
 * covers the view while the service forgets the identity, and then closes the screen. An extension
 * may ask for a rebuild at any time, so the rows and the vector are always made anew together.
 */
#include "sso/screens/account_details_view_controller.h"

#include "sso/screens/account_errors.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

std::shared_ptr<UIBarButtonItem> closeItemFor(UIViewController& screen) {
    return BWLIcon::templateBarButtonItemWithType(BWLIconClose,
                                                  UIAction(&screen, [&screen] { screen.dismissViewControllerAnimated(true); }));
}

void SSOAccountDetailsViewController::didMake() {
    BWLCollectionViewController::didMake();
    setTitle(identity->userFullName());
}

void SSOAccountDetailsViewController::viewDidLoad() {
    BWLCollectionViewController::viewDidLoad();
    refreshExtensions();
    if (showsCancelButton_) navigationItem()->setLeftBarButtonItem(closeItemFor(*this));
    styleController().setCellStyle(BWLCollectionViewCellStyleGrouped);
}

void SSOAccountDetailsViewController::viewWillAppear(bool animated) {
    BWLCollectionViewController::viewWillAppear(animated);
    for (const auto& extension : extensions_) extension->extensionWillAppear(*this);
}

void SSOAccountDetailsViewController::viewWillDisappear(bool animated) {
    BWLCollectionViewController::viewWillDisappear(animated);
    // The local copy keeps the alert alive while it is dismissed, even if alertViewDidDisappear
    // clears the member in the meantime.
    if (const auto alert = alertView_) alert->dismissWithCancelAction(true);
    for (const auto& extension : extensions_) extension->extensionWillDisappear(*this);
}

std::optional<UIEdgeInsets> SSOAccountDetailsViewController::collectionViewInsetForSection(UICollectionView& view, size_t section) {
    // The first section loses its top inset; the others keep what the base class gives them.
    return withoutTopOfFirstSection(BWLCollectionViewController::collectionViewInsetForSection(view, section), section);
}

void SSOAccountDetailsViewController::refreshExtensions() {
    BWLCollectionViewModel::SectionedArray rows;
    // Emptied along with the rows, or a rebuild would leave sections that point to the wrong
    // extensions.
    extensionOfSection_.clear();
    for (const auto& extension : extensions_) {
        const size_t count = extension->numberOfRowsForExtensionHost(*this);
        // An extension without rows gets no section and no entry. With 2, 0 and 3 rows, the first
        // extension has section 0, the third has section 1, and the remove row is in section 2.
        if (count == 0) continue;
        for (size_t row = 0; row < count; ++row) rows.emplace_back(extension->contentViewObjectForExtensionHost(*this, row));
        // The string ends the section, so the next row begins a new one. It has to be added
        // exactly once for each entry in extensionOfSection_, or the two no longer match.
        rows.emplace_back("");
        extensionOfSection_.push_back(extension);
    }
    const auto removeRow = make<FUETextContentViewObject>(ssoText(SSOStringID::ButtonRemove));
    removeRow->textColor = BWLColorGroup::quembaRedColors()->regularColor();
    removeRow->setAccessibilityIdentifier(kSSOAccessibilityIdentifierRemoveAccountButton);
    // The button trait is added to those the row already has, not put in their place.
    removeRow->setAccessibilityTraits(removeRow->accessibilityTraits() | UIAccessibilityTraitButton);
    rows.emplace_back(removeRow);
    setModel(make<BWLCollectionViewModel>(rows, weak(this)));
}

void SSOAccountDetailsViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    BWLCollectionViewController::collectionViewDidSelectItem(view, path);
    // Sections beyond the vector hold only the remove row. When no extension has rows, that is
    // section 0.
    if (path.section() < extensionOfSection_.size())
        runActionOfRow(path);
    else
        confirmRemoveIdentity();
}

void SSOAccountDetailsViewController::runActionOfRow(const NSIndexPath& path) {
    // The action may close this screen or cause a rebuild that empties extensionOfSection_. The
    // two local copies keep the screen and the extension alive until it returns.
    const auto self = strong(this);
    const auto extension = extensionOfSection_[path.section()];
    // An empty action means that a tap on this row does nothing more.
    if (const auto action = extension->actionForExtensionHost(*this, path.row()))
        action(extension->contentViewObjectForExtensionHost(*this, path.row()), *this);
}

// Removing

void SSOAccountDetailsViewController::confirmRemoveIdentity() {
    // Nothing is removed until the dialog's action runs. The action holds the screen weakly, so an
    // open dialog doesn't keep it alive.
    const auto alert =
        FUEAlertView::confirmationDialogWithAction(weakly(this, [this] { removeIdentity(); }), ssoText(SSOStringID::RemoveAccount));
    alert->setTitle(format(ssoText(SSOStringID::RemoveAccountAlertTitle), identity->userEmail()));
    alert->setSubtitle(format(ssoText(SSOStringID::RemoveAccountConfirmationMessageV3), service_->configuration->shortAppName));
    alert->setAccessibilityIdentifier(kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert);
    show(alert);
}

void SSOAccountDetailsViewController::removeIdentity() {
    // The shield is also the sign that a removal is under way, so a second confirmation does
    // nothing.
    if (removeShieldView_) return;
    removeShieldView_ = SSOActivityShieldView::shieldWithCaption(SSOStringID::MessageRemovingAccount);
    removeShieldView_->displayAndAnimateInView(view());
    service_->forgetIdentity(identity, weakly(this, [this](const NSError& error) {
                                 // The exchange empties the member and hands over the shield in
                                 // one step, which allows another removal from then on.
                                 std::exchange(removeShieldView_, nullptr)->stopAndRemove();
                                 // A failure is told to the user, but the screen closes either
                                 // way.
                                 if (error) tellOfRefusedWish(RefusedWish::ComesLater);
                                 popViewControllerFromNavigationStack();
                             }));
}

void SSOAccountDetailsViewController::show(const FUEAlertView::Ref& alert) {
    // Remembered so that viewWillDisappear can take the alert down together with the screen.
    alertView_ = alert;
    alert->delegate = weak(this);
    alert->show();
}

void SSOAccountDetailsViewController::alertViewDidDisappear(FUEAlertView& alert) {
    // An earlier alert may disappear after a newer one was shown; the comparison keeps it from
    // clearing the newer one.
    if (alertView_.get() == &alert) alertView_ = nullptr;
}

void SSOAccountDetailsViewController::popViewControllerFromNavigationStack() {
    if (!view()->window()) return;  // the user has left it already
    // The toolkit's own navigation controller goes first; the platform's is asked only when there
    // is none.
    if (const auto navigation = fue_navigationController(*this)) {
        navigation->popViewControllerAnimated(true);
        return;
    }
    const auto navigation = navigationController();
    // The root of a stack can't be popped, so it is dismissed instead. A screen without any
    // navigation controller is treated the same way.
    const bool isRoot = !navigation || navigation->viewControllers().front().get() == this;
    if (isRoot)
        dismissViewControllerAnimated(true);
    else
        navigation->popViewControllerAnimated(true);
}

}  // namespace dulm
