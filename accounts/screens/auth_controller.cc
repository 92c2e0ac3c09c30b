#include "accounts/screens/auth_controller.h"

#include "accounts/web/private_data_manager.h"
#include "foundation/web/url_manipulation.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "sso/oauth2/sign_in_internal.h"

namespace dulm {

JEUAuthController::JEUAuthController()
    : authService(serviceInstance<JEUAuthService>()),
      currentAccountManager(serviceInstance<JEUCurrentAccountManager>()),
      interfaceController(make<JEUAuthInterfaceController>()) {}

SSOIdentity::Ref JEUAuthController::currentIdentity() const {
    const auto account = currentAccount();
    return account ? account->identity() : nullptr;
}

void JEUAuthController::performAuthenticatedBlock(ErrorCallback block) {
    if (!block) block = [](const NSError&) {};
    const auto identity = currentIdentity();
    if (!identity) return interfaceController->startSignInWithSource(JEUAccountSource::AuthenticationDialog, std::move(block));
    if (identity->isSignedIn()) return block({});
    currentAccountManager->updateCurrentAccountWithIdentity(identity, JEUAccountSource::AuthenticationDialog, [block] { block({}); });
}

void JEUAuthController::startSwitchAccountWithSource(JEUAccountSource source, ErrorCallback callback) {
    interfaceController->startSwitchAccount(currentIdentity(), source, std::move(callback));
}

bool JEUAuthController::chooseAccountAfterWebSignOut(Job reloadPage) {
    const auto account = JEUAccount::currentAccount();
    if (!account) return false;
    make<JEUAuthController>()->startSwitchAccountWithSource(JEUAccountSource::WebView, [=](const NSError&) {
        if (JEUAccount::currentAccount() != account) return;
        reloadPage();
        NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountAuthCookiesRemoved);
    });
    return true;
}

// Addresses and tokens

void JEUAuthController::fetchJoinSessionURLWithAutoLoginArgs(const std::string& args, ResultCallback<NSURL> callback) {
    if (args.empty()) return callback(authenticationErrorWithCode(JEUAuthenticationErrorNoAutoLoginArgs));
    const auto account = JEUAccount::currentAccount();
    const auto identity = account ? account->identity() : nullptr;
    if (!identity) return callback(authenticationErrorWithCode(JEUAuthenticationErrorNoCredentials));
    // A one-time token stands for the whole account: the account's own authoriser, for the application's scopes, isn't enough for it.
    const auto authorizer = serviceInstance<JEUAuthService>()->ssoService->authorizationForIdentity(identity, {legacyLoginScope()});
    const std::string source = NSBundle::mainBundle().bundleIdentifier;
    BVKOAuth2SignInInternal::fetchOneTimeAuthTokenWithAuth(
        authorizer, BVKOAuth2SignInInternal::defaultService, source, [=](const Result<std::string>& token) {
            if (!token) return callback(token.error());
            const NSURL join = NSURL::fromString(format("https://%@/JoinSession", BVKOAuth2SignInInternal::accountsHost()));
            callback(bxr_URLByAppendingQueryParameterDictionary(join, {{"onetimeauth", *token}, {"args", args}, {"source", source}}));
        });
}

void JEUAuthController::requestTokenAuthURLForTargetURL(const NSURL& targetURL, ResultCallback<NSURL> callback) {
    const auto identity = currentIdentity();
    if (!identity) return callback(authenticationErrorWithCode(JEUAuthenticationErrorNoCredentials));
    authService->requestTokenAuthURLForIdentity(identity, targetURL, std::move(callback));
}

void JEUAuthController::requestServiceTokenForService(const std::string& service, ResultCallback<std::string> callback) {
    const auto identity = currentIdentity();
    if (!identity) return callback(authenticationErrorWithCode(JEUAuthenticationErrorNoCredentials));
    authService->requestServiceTokenWithIdentity(identity, service, std::move(callback));
}

NSError JEUAuthController::authenticationErrorWithCode(int64_t code) {
    if (code != JEUAuthenticationErrorNoCredentials) return NSError(kJEUAuthenticationErrorDomain, code);
    const std::string text = localizedStringForKey("ACCOUNT_NO_CREDENTIALS_AVAILABLE", "No credentials available");
    return NSError(kJEUAuthenticationErrorDomain, code, {{NSError::localizedDescriptionKey, text}});
}

}  // namespace dulm
