#pragma once
#include <memory>
#include <string>

#include "platform/base/object.h"

namespace dulm {

/// What the warning needs of the watch's mail and of the screens. The application binds it in the service locator.
class BXEBLERegressionPresenter {
public:
    virtual ~BXEBLERegressionPresenter() = default;
    virtual void showiOSUpdatePromptForBLERegressionOnWatch() = 0;
    virtual std::shared_ptr<NSObject> webViewControllerWithURL(const std::string& url) = 0;  // ready to be presented
};

/// The phone's system has releases that break the link to the watch. Tells whether this is one, and its user what to do.
/// Lives on the main thread.
struct BXEiOS10BLERegression {
    enum Status : unsigned { NotAffected = 0, Affected = 1 };
    static Status status();

    static std::string helpPageURLString();
    static std::shared_ptr<NSObject> helpPageViewController();  // null as long as nobody presents web pages
    static std::string localizedUpgradeIOSString();
    static std::string localizedLearnMoreString();

    static void notifyUserIfRequired();  // each time the application comes to the front
    static void showLocalNotificationForHelpPage();
};

}  // namespace dulm
