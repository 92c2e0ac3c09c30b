/*
 * Declares a collection screen that lists the identities of an SSOService and leads on to their
 * details or to adding one. The service, the extensions and the cancel flag are fixed at
 * construction, so of the fields declared here only orderedIdentities_ can change later.
 */
#pragma once
#include "sso/screens/account_details_view_controller.h"
#include "sso/screens/interface_controller.h"

namespace dulm {

/// The identities on this phone, to be looked after: a tap opens an identity's details, the last row adds one. It follows the sign-in
/// service. Main thread.
class SSOAccountManagerViewController : public BWLCollectionViewController, public SSOInterfaceControllerDelegate {
public:
    using Extensions = SSOAccountDetailsViewController::Extensions;
    // Only the service has to be given; left out, the others mean no extensions and no cancel
    // button.
    explicit SSOAccountManagerViewController(std::shared_ptr<SSOService> service, Extensions extensions = {},
                                             bool showsCancelButton = false)
        : service_(std::move(service)), extensions_(std::move(extensions)), showsCancelButton_(showsCancelButton) {}

    void viewDidLoad() override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;
    std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView& view, size_t section) override;
    std::optional<unsigned> collectionViewCellDividerStyleInsetsForSection(UICollectionView&, size_t) override {
        return BWLCollectionViewCellDividerInsetLeading;
    }
    // The screen names itself as presenter. Since strong(this) hands out shared ownership, the
    // screen has to be held by a shared pointer, as make gives it.
    std::shared_ptr<UIViewController> presentingViewControllerForInterfaceController(SSOInterfaceController&) override {
        return strong(this);
    }

protected:
    void didMake() override;

private:
    void refreshProfiles();
    void refreshProfileForIdentity(const SSOIdentity::Ref& identity);
    void updateModel();
    void showAccountDetailsForIdentity(const SSOIdentity::Ref& identity);
    void addAccount();

    const std::shared_ptr<SSOService> service_;
    const Extensions extensions_;
    const bool showsCancelButton_;
    SSOIdentities orderedIdentities_;
};

}  // namespace dulm
