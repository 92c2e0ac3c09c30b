#pragma once
#include "platform/ui/presentation/alert_controller.h"
#include "platform_utils/open_in_app/app.h"
#include "platform_utils/open_in_app/short_url_expander.h"

namespace dulm {

class VRNOpenInAppController;

class VRNOpenInAppControllerDelegate {
public:
    virtual ~VRNOpenInAppControllerDelegate() = default;
    /// Opens whatever the controller wants opened. No answer: the controller does it itself.
    virtual std::optional<bool> openURL(const NSURL&) { return std::nullopt; }
    /// Tells the user that nothing took the link. False: the controller has an alert for it.
    virtual bool notifyErrorOpeningURL(const NSURL&) { return false; }
    /// Shows the menu or the alert; false when it doesn't.
    virtual bool openInAppControllerPresentViewController(VRNOpenInAppController&, const std::shared_ptr<UIViewController>&) {
        return false;
    }
    virtual void openInAppControllerDismissViewController(VRNOpenInAppController&) {}
};

/// Which of the listed applications take part. A refusal counts more than a permission.
struct VRNOpenInAppControllerConfig {
    struct Apps {
        std::set<std::string> names, storeIDs, tags;
        bool holds(const VRNApp& app) const;
    };
    bool areAllAppsEnabled = false;
    Apps whitelist, blacklist;
    bool isVRNAppEnabled(const VRNApp& app) const;
};

/// Opens links in other applications: knows those that the kit's list names, which of them take a link and which the phone has, and turns
/// the link into what the chosen one expects. Opening answers whether something came up. Main thread; `appWithName` may be asked on any.
class VRNOpenInAppController : public NSObject, public VRNAppDelegate {
public:
    using App = std::shared_ptr<VRNApp>;

    static std::shared_ptr<VRNOpenInAppController> controllerWithResources();  // the kit's own lists
    /// Null when the list of applications, a property list or JSON by the file's ending, can't be read.
    static std::shared_ptr<VRNOpenInAppController> controllerWithAppsListFile(const std::string& path, const std::string& tldListFile = "");
    explicit VRNOpenInAppController(const Array& appsList, const Array& tldList = {},
                                    std::shared_ptr<UIApplication> sharedApplication = nullptr);

    void configure(const VRNOpenInAppControllerConfig& config);

    App appWithName(const std::string& name) const;                // null when it isn't known, or not included
    std::vector<App> knownAppsForURL(const NSURL& url) const;      // that take it, the most important first
    std::vector<App> availableAppsForURL(const NSURL& url) const;  // those of them that the phone has
    std::vector<App> filteredApps(const std::function<bool(const App&)>& admits) const;
    bool isAppInstalled(const VRNApp& app) const { return app.included && app.isInstalled(); }

    bool openApp(const VRNApp& app) { return openURL(app.appLaunchURL()); }
    bool openURL(const NSURL& url, const App& inApp) { return openURL(url, inApp, hashedUserId); }
    bool openURL(const NSURL& url, const App& inApp, const std::string& hashedUserId);
    /// By its x-callback URL, so that it can lead back. The action parameters must arrive encoded.
    bool openURL(const NSURL& url, const App& inApp, VRNApp::Callback callback, const std::string& hashedUserId = "");
    bool openURLWithXCallbackURL(const NSURL& url, const App& inApp, const std::string& hashedUserId = "");  // with what is set below
    bool openURL(const NSURL& url);
    bool canOpenInAppStore(const VRNApp& app) const { return app.included && app.canOpenInAppStore(); }
    bool openInAppStore(const VRNApp& app);

    void setXCallbackURLs(const NSURL& success, const NSURL& error, const NSURL& cancel, const NSURL& sourceIcon);
    void addXCallbackActionParameter(const std::string& key, const std::string& value);  // an empty value leaves the bare key
    void clearXCallbackActionParameters() { callback_.actionParameters.clear(); }

    /// What another application of the maker's has sent, if it came by way of the keychain; else the link as it is.
    struct Original {
        NSURL url;
        bool hadEntry;  // whether or not that was for this link
    };
    static Original originalURLFromSecureURL(const NSURL& url, const std::string& sourceApplication);

    // A menu of the applications that take a link, shown by the delegate. While one is open, no other opens.
    using Anchor = std::function<void(UIPopoverPresentationController&)>;  // what the menu stands at, where the screen is wide
    static Anchor atRect(const CGRect& rect, const std::shared_ptr<UIView>& inView);
    static Anchor atView(const std::shared_ptr<UIView>& view);  // a tab bar or a toolbar, too
    static Anchor atBarButtonItem(const std::shared_ptr<UIBarButtonItem>& item);
    void presentOpenInMenuForURL(const NSURL& url, const std::optional<std::set<std::string>>& withTags, const Anchor& anchor,
                                 const std::string& title = "");
    void dismissMenu();
    const std::shared_ptr<UIAlertController>& alertController() const { return alertController_; }
    const NSURL& currentURL() const { return currentURL_; }
    const std::vector<App>& currentApps() const { return currentApps_; }

    std::shared_ptr<VRNShortURLExpander> shortURLExpander;  // null: links stay as they are
    std::string hashedUserId;
    bool showsMenuForSingleApp = true;
    bool allowsAppsDownload = false;  // the menu offers missing ones, too
    bool disableSecureURLs = false;
    std::weak_ptr<VRNOpenInAppControllerDelegate> delegate;

protected:
    void didMake() override;

private:
    bool appCanQueryScheme(const VRNApp& app, const std::string& scheme) override;
    void updateSchemesMapping();
    void clearSecureURLEntry();
    NSURL expanded(const NSURL& url) const { return shortURLExpander ? shortURLExpander->expandShortURL(url) : url; }
    bool openTarget(NSURL target, const NSURL& link, const VRNApp& app, bool forXCallback);
    void prepareActionSheet(const NSURL& url, const std::optional<std::set<std::string>>& tags, const std::string& title);
    bool shouldOpenTheOnlyApp() const;
    void openCurrentURLInApp(const App& app);
    bool present(const std::shared_ptr<UIViewController>& controller);
    void resetCurrentURL();

    const Array appsList_;
    std::vector<std::string> tldList_;
    const std::shared_ptr<UIApplication> sharedApplication_;
    std::vector<App> apps_;
    App systemApp_;  // takes what no other application does; may be null
    std::map<std::string, std::vector<App>> schemesMapping_;
    std::optional<std::set<std::string>> canQuerySchemes_;  // none: all
    VRNApp::Callback callback_;
    bool useXCallbackURL_ = false;
    bool isSecureURLActive_ = false;

    std::shared_ptr<UIAlertController> alertController_;
    NSURL currentURL_;
    std::vector<App> currentApps_;
};

}  // namespace dulm
