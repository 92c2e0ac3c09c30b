#pragma once
#include "platform/ui/presentation/alert_view.h"
#include "ui/framework/updates/version_checker.h"

namespace dulm {

/// For internal test builds: offers a newer one at the start and whenever the user comes back, but not within the interval after they
/// have declined. It lives as long as its owner wants offers. Main thread.
class VRNDogfoodUpdateMonitor : public NSObject, public VRNDogfoodVersionCheckerDelegate, public UIAlertViewDelegate {
public:
    VRNDogfoodUpdateMonitor(const std::string& appIdentifier, const std::string& currentVersion, double alertInterval);  // in seconds

    void checkForNewVersion();  // does nothing while a check is running
    bool shouldShowAlertAboutNewVersion() const;
    void gotoDownloadLink();
    void updateLastCheckedDate();  // the user has declined now

protected:
    void didMake() override;
    virtual void showOffer();  // in the system's alert

private:
    void dogfoodVersionCheckerFoundNewVersion(VRNDogfoodVersionChecker&, bool found, const std::string& downloadURLString) override;
    void dogfoodVersionCheckerFailed(VRNDogfoodVersionChecker&, const NSError&) override { isChecking_ = false; }
    void alertViewClickedButtonAtIndex(UIAlertView& alert, size_t index) override;

    const std::shared_ptr<VRNDogfoodVersionChecker> dogfoodVersionChecker_;
    const double alertInterval_;
    std::string downloadURLString_;
    bool isChecking_ = false;
};

/// The same with the kit's dialog, or a message at the bottom of the screen.
class FUEDogfoodUpdateMonitor : public VRNDogfoodUpdateMonitor {
public:
    enum DisplayType { Alert, HUD };
    FUEDogfoodUpdateMonitor(const std::string& appIdentifier, const std::string& currentVersion, double alertInterval,
                            DisplayType displayType = Alert)
        : VRNDogfoodUpdateMonitor(appIdentifier, currentVersion, alertInterval), type_(displayType) {}

protected:
    void showOffer() override;

private:
    const DisplayType type_;
};

}  // namespace dulm
