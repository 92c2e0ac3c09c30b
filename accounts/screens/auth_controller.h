#pragma once
#include "accounts/screens/auth_interface_controller.h"

namespace dulm {

inline constexpr const char* kJEUAuthenticationErrorDomain = "kJEUAuthenticationErrorDomain";
enum JEUAuthenticationError : int64_t {
    JEUAuthenticationErrorNoCredentials = 1,  // nobody is signed in
    JEUAuthenticationErrorNoAutoLoginArgs = 2,
};

/// For a screen that needs its user signed in. The screen makes one, says where the sign-in's screens go, and asks:
///
///     auth_->setInterfaceDelegate(strong(this));
///     auth_->performAuthenticatedBlock(weakly(this, [this](const NSError& error) { … }));
///
/// Each block is called once, with no error also when the user has given up: see who is current then. Main thread.
class JEUAuthController : public NSObject {
public:
    JEUAuthController();

    JEUAccount::Ref currentAccount() const { return currentAccountManager->currentAccount(); }
    std::shared_ptr<JEUAuthInterfaceDelegate> interfaceDelegate() const { return interfaceController->interfaceDelegate.lock(); }
    void setInterfaceDelegate(std::weak_ptr<JEUAuthInterfaceDelegate> delegate) {
        interfaceController->interfaceDelegate = std::move(delegate);
    }

    void signIn() { performAuthenticatedBlock({}); }
    void performAuthenticatedBlock(ErrorCallback block);  // inside the call if the user is signed in
    void startSwitchAccountWithSource(JEUAccountSource source, ErrorCallback callback);
    /// A web page has signed the user out, who chooses now who goes on. False when nobody was signed in. An account that stays is signed in
    /// on the web again by `reloadPage`.
    static bool chooseAccountAfterWebSignOut(Job reloadPage);

    /// An address that signs a web view in and then leads on to the page whose response had these arguments. Any thread; answers on the
    /// main queue, or inside the call when it can't be had.
    static void fetchJoinSessionURLWithAutoLoginArgs(const std::string& args, ResultCallback<NSURL> callback);
    void requestTokenAuthURLForTargetURL(const NSURL& targetURL, ResultCallback<NSURL> callback);
    void requestServiceTokenForService(const std::string& service, ResultCallback<std::string> callback);
    static NSError authenticationErrorWithCode(int64_t code);

    const std::shared_ptr<JEUAuthService> authService;
    const std::shared_ptr<JEUCurrentAccountManager> currentAccountManager;
    const std::shared_ptr<JEUAuthInterfaceController> interfaceController;

private:
    SSOIdentity::Ref currentIdentity() const;
};

}  // namespace dulm
