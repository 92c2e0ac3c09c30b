#pragma once
#include <set>

#include "platform/base/geometry.h"
#include "platform/system/application.h"
#include "platform/url/url.h"
#include "platform_utils/open_in_app/url_scheme_mapping.h"

namespace dulm {

class VRNApp;

/// How links are handed to one version of an application.
struct VRNMappingObject {
    std::string sentinelScheme;  // only this version takes it
    std::string versionDescription;
    VRNSchemesMapping schemeMapping;
    bool isInStoreVersion = false;  // what the store offers now
    bool isDefaultMapping = false;  // for any version that isn't listed
};

class VRNAppDelegate {
public:
    virtual ~VRNAppDelegate() = default;
    /// Asked before the phone is, which takes questions only about schemes that the program has declared.
    virtual bool appCanQueryScheme(const VRNApp& app, const std::string& scheme) = 0;
};

/// Another application that links can be opened in: whether the phone has it, and what becomes of a link for it. What can't be done gives
/// an empty URL. Main thread; whether it is installed may be asked on any.
class VRNApp : public NSObject {
public:
    /// An entry of the list of applications (app_parser.h); null for one without a name, or in an unknown format.
    static std::shared_ptr<VRNApp> appWithDictionary(const Dictionary& entry, const std::vector<std::string>& tldList = {},
                                                     std::weak_ptr<VRNAppDelegate> delegate = {},
                                                     std::shared_ptr<UIApplication> sharedApplication = nullptr);

    const std::string& name() const { return name_; }
    std::string localizedName() const;
    std::string localizedNameForLanguage(const std::string& language) const;
    const std::string& bundleIdentifier() const { return bundleIdentifier_; }
    int64_t priority() const { return priority_; }
    bool isSystemApp() const { return systemApp_; }              // of the phone itself, and always there
    bool isAuthUserEnabled() const { return authUserEnabled_; }  // it may learn the user's hashed id
    bool isQuembaOwnedApp() const { return quembaOwnedApp_; }
    const std::optional<std::set<std::string>>& tags() const { return tags_; }
    bool hasTag(const std::string& tag) const { return tags_ && tags_->contains(tag); }
    bool hasAnyOfTags(const std::set<std::string>& tags) const;
    const Dictionary& additionalData() const { return additionalData_; }
    bool included = true;  // else whoever holds the list does as if it weren't there

    bool isInstalled() const;
    NSURL appLaunchURL() const;
    bool canOpenURL(const NSURL& url) const;
    bool canBeOpenedWithXCallback() const;
    std::set<std::string> registeredSchemes() const;  // that it opens
    std::set<std::string> supportedSchemes() const;   // and those of links that it takes over

    // A link for this application. The user's hashed id goes along only to one that may learn it.
    NSURL appURLforURL(const NSURL& url, const std::string& hashedUserId = "") const;
    struct Callback {
        std::string sourceApp;
        NSURL sourceIconURL, successURL, errorURL, cancelURL;
        Dictionary actionParameters;  // encoded
    };
    NSURL appXCallbackURLforURL(const NSURL& url, const Callback& callback = {}, const std::string& hashedUserId = "") const;
    bool shouldSecureURL(const NSURL& url, bool forXCallback) const;

    const std::string& storeId() const { return storeId_; }
    std::optional<std::string> appStoreURL() const;
    bool canOpenInAppStore() const { return !storeId_.empty(); }
    bool openInAppStore() const;
    std::optional<std::string> appIconURLWithDimension(double points) const;
    std::optional<std::string> appIconURLWithSize(CGSize size) const { return appIconURLWithDimension(size.width); }

    static std::string URLStringWithHashedUserId(const std::string& hashedUserId, const std::string& appendedToURLString);
    static std::optional<std::string> hashedUserIdForURL(const NSURL& url);

    void setSharedApplication(const std::shared_ptr<UIApplication>& application);
    std::string description() const override;

    std::weak_ptr<VRNAppDelegate> delegate;

private:
    bool canOpenScheme(const std::string& scheme) const;
    bool phoneCanOpen(const NSURL& url) const;
    bool canOpenMapping(const VRNMappingObject& version) const;
    const VRNMappingObject& activeMappingObject() const;
    std::optional<std::string> firstSchemeThatOpens() const;
    const std::vector<VRNURLSchemeMapping>* mappingsFor(const NSURL& url) const;

    std::string name_, storeId_, bundleIdentifier_;
    std::map<std::string, std::string> localizedNames_, appIconURLs_;
    int64_t priority_ = 0;
    bool systemApp_ = false, authUserEnabled_ = false, quembaOwnedApp_ = false;
    std::optional<std::set<std::string>> tags_;
    std::vector<VRNMappingObject> mappingAllVersions_;  // the default one comes last
    size_t activeVersion_ = 0;
    Dictionary additionalData_;
    std::weak_ptr<UIApplication> sharedApplication_;
};

}  // namespace dulm
