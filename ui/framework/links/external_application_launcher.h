#pragma once
#include "platform_utils/open_in_app/open_in_app_controller.h"

namespace dulm {

/// The application's delegate, which opens a link that its user has agreed to; null where it does no such thing.
std::shared_ptr<VRNOpenInAppControllerDelegate> applicationThatOpensURLs();

/// The maker's other applications, by the names that people know them by: whether the phone has them, and the way into them. Whether one
/// is installed may be asked on any thread; the rest belongs to the main thread.
class JEUExternalApplicationLauncher : public NSObject {
public:
    static JEUExternalApplicationLauncher& sharedLauncher() { return shared<JEUExternalApplicationLauncher>(); }

    bool isAppInstalled(const std::string& name);  // remembered until the user leaves this application
    bool isVastelInstalled() { return isAppInstalled("Vastel"); }
    bool isDriveInstalled() { return isAppInstalled("Quemba Drive"); }
    bool isZirpoInstalled() { return isAppInstalled("Zirpo"); }
    bool isQuembaVornInstalled() { return isAppInstalled("Quemba+"); }
    bool isMapsInstalled() { return isAppInstalled("Quemba Maps"); }
    bool isStroViaInstalled() { return isAppInstalled("StroVia"); }
    NSURL appStoreURL(const std::string& name) const;  // empty for an application without a page in the store

    // Opening a link in one of them. False, and nothing happens, when it can't take the link. It shows a way back to this application;
    // one that offers none gets the plain link, unless the way back is required.
    bool openURL(const NSURL& url, const std::shared_ptr<VRNApp>& inApp, const Dictionary& actionParameters, bool requireXCallback);
    bool openURLInVastel(const NSURL& url);  // the browser, in a new tab
    bool openURLInZIrpo(const NSURL& url);   // the mail
    bool openURLInTYrak(const NSURL& url);   // the social network

    /// 0 for no map, 1 when the user wants the maker's maps application but hasn't got it, 2 otherwise.
    static int mapActionType(bool hasMap);

    struct OtherApp {
        std::string reportName;    // in the analytics
        std::string key;           // its name above, or its URL scheme when the kit doesn't know it
        uint64_t customDimension;  // of the analytics; 0: none
    };
    static std::vector<OtherApp> appsInIntentsKit();
    static std::vector<OtherApp> appsNotInIntentsKit();

protected:
    void didMake() override;

private:
    void appDidEnterBackground();
    std::shared_ptr<VRNApp> appWithName(const std::string& name) const;

    std::shared_ptr<VRNOpenInAppController> openController_;
    Lock lock_;
    std::map<std::string, bool> installedAppCache_;
};

}  // namespace dulm
