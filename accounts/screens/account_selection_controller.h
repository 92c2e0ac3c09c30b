#pragma once
#include "accounts/screens/account_view.h"
#include "accounts/screens/auth_interface_controller.h"

namespace dulm {

/// Suggests one of the phone's identities and signs it in, or leads to the sign-in screens. It knows those that were there when it was
/// made. Main thread.
class JEUAccountSelectionController : public NSObject {
public:
    using Image = std::shared_ptr<UIImage>;
    JEUAccountSelectionController();
    static std::string accountSelectionLauncherAccessibilityLabel();

    size_t availableAccountsCount() const { return identities_.size(); }
    SSOIdentity::Ref suggestedIdentity() const { return identities_.empty() ? nullptr : identities_.front(); }
    std::string suggestedAccountFullName() const { return suggestedIdentity() ? suggestedIdentity()->userFullName() : ""; }
    std::string suggestedAccountEmail() const { return suggestedIdentity() ? suggestedIdentity()->userEmail() : ""; }
    std::shared_ptr<JEUAccountView> suggestedAccountView();  // null without a suggestion
    Image cachedSuggestedAccountPhoto() const;
    void fetchSuggestedAccountPhotoWithCompletion(std::function<void(const Image&, const NSError&)> completion);

    std::shared_ptr<JEUAuthInterfaceDelegate> interfaceDelegate() const { return authInterfaceController_->interfaceDelegate.lock(); }
    void setInterfaceDelegate(std::weak_ptr<JEUAuthInterfaceDelegate> delegate) {
        authInterfaceController_->interfaceDelegate = std::move(delegate);
    }
    // The callback comes at the end, whatever that is.
    void selectSuggestedAccountWithCallback(Job callback);
    void selectAlternateAccountWithCallback(Job callback);

private:
    const std::shared_ptr<JEUAuthService> authService_;
    const std::shared_ptr<JEUAuthInterfaceController> authInterfaceController_;
    const std::shared_ptr<JEUCurrentAccountManager> currentAccountManager_;
    SSOIdentities identities_;
    std::shared_ptr<JEUAccountView> suggestedAccountView_;
};

}  // namespace dulm
