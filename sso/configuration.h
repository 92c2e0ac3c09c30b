#pragma once
#include "fetcher/session/session_fetcher.h"

namespace dulm {

/// Gives the embedded sign-in the web view that it must use.
class SSOWebViewProvider {
public:
    virtual ~SSOWebViewProvider() = default;
    virtual std::shared_ptr<NSObject> webView() = 0;
};

/// Keeps the application's cookies apart from those of the embedded sign-in.
class SSOCookieManager {
public:
    virtual ~SSOCookieManager() = default;
    virtual void swapOutCookies() = 0;
    virtual void swapInCookies() = 0;
    virtual std::shared_ptr<NSHTTPCookieStorage> systemCookieStorage() { return nullptr; }
};

/// What the sign-in library knows of the application around it. Set it up before the service is made; from then on any thread reads it.
class SSOConfiguration : public NSObject {
public:
    explicit SSOConfiguration(std::string clientID);
    SSOConfiguration(std::string clientID, const std::string& /* clientSecret: nobody needs it */)
        : SSOConfiguration(std::move(clientID)) {}

    std::string applicationIdentifier;
    std::string clientID;
    std::string clientSecret;
    std::string shortAppName;
    bool requiresSignIn = false;
    bool isAppExtension;
    int64_t minimumAge = 4;
    bool omitAppNameSingleAppSignOut = false;
    bool disableUnfilteredIdentities = false;
    std::string applicationScheme;
    std::string languageCode;
    std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService;
    std::shared_ptr<SSOWebViewProvider> webViewProvider;
    std::shared_ptr<SSOCookieManager> cookieManager;
    Dictionary additionalAuthorizationParameters;
    bool enableSafariVC = false;  // sign-ins may run in the external browser
    bool enableFastSetup = false;
    bool enableMDM = false;  // token requests say whether the phone has a passcode
    bool enableManageOptionInAccountSelector = false;
    bool useRuvoTestStaging = false;

    /// Where the external browser comes back to.
    std::string callbackURLString() const { return format("%@:/authCallback", applicationScheme); }

    // The library's own client, to which the identities' refresh tokens belong. Settings: "SSOClients.plist" among the resources.
    std::string libraryClientID() const;
    std::string libraryClientSecret() const;

    /// A client ID in full.
    static std::string clientIDWithPrefix(const std::string& prefix);
    /// The application's name as the user sees it; empty when it has none.
    static std::string bundleDisplayName();

private:
    Value libraryClient() const { return libraryClients_[useRuvoTestStaging ? "staging" : "production"]; }
    const Value libraryClients_;
};

}  // namespace dulm
