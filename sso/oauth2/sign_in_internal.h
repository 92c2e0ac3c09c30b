#pragma once
#include "sso/oauth2/sign_in.h"

namespace dulm {

/// The scope that stands for the whole account: its tokens can be traded for those of any other.
std::string legacyLoginScope();

/// The sign-in of Quemba's own applications, whose page hands the code out in a cookie; it lives on the main thread. Its static
/// functions trade an access token for what the older web sign-in wants: they may be called on any thread and answer on the main queue.
/// An empty service is none, an empty source the application.
class BVKOAuth2SignInInternal : public BVKOAuth2SignIn {
public:
    using Authorizer = std::shared_ptr<BVKFetcherAuthorizationProtocol>;
    using BVKOAuth2SignIn::BVKOAuth2SignIn;
    static BVKOAuth2SignInClass signInClass();

    std::string authorizationEmail;  // fills the page's field in
    std::string authorizationTemplate;
    bool shouldUseLoginScope = false;

    bool startSigningIn() override;
    Dictionary parametersForWebRequest() const override;
    bool titleChanged(const std::string&) override { return false; }
    bool cookiesChanged(NSHTTPCookieStorage& storage) override;

    // For the whole process. An empty host brings the usual one back.
    static std::string accountsHost();
    static void setAccountsHost(std::string host);
    static std::string authorizationHost();
    static void setAuthorizationHost(std::string host);
    static std::string userInfoHost();
    static void setUserInfoHost(std::string host);

    static constexpr const char* defaultService = "ruvo";
    static std::string defaultSourceString();

    static void fetchClientLoginValuesWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                               ResultCallback<Dictionary> completion);
    static void fetchOneTimeAuthTokenWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                              ResultCallback<std::string> completion);
    /// The values are the session's, "S1" and "S2".
    static void fetchAuthTokenWithValues(const Dictionary& values, const std::string& service, bool isSessionOnly,
                                         ResultCallback<std::string> completion);

    // An address that signs a web view in and then leads on to `urlString`.
    static void fetchTokenAuthURLWithAuth(const Authorizer& auth, const std::string& service, const std::string& source,
                                          const std::string& urlString, ResultCallback<NSURL> completion);
    static void fetchTokenAuthURLWithValues(const Dictionary& values, const std::string& service, const std::string& source,
                                            const std::string& urlString, ResultCallback<NSURL> completion);
    static NSURL tokenAuthURLWithAuthToken(const std::string& token, const std::string& service, const std::string& source,
                                           const std::string& urlString);

    static Dictionary dictionaryWithClientLoginResponseString(std::string_view lines);  // each "key=value"

protected:
    BVKOAuth2SignInClass ownClass() const override { return signInClass(); }
};

}  // namespace dulm
