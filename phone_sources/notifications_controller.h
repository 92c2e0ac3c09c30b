#pragma once
#include <set>

#include "platform/system/user_notifications.h"
#include "watch_link/rpc/link_notifications.h"

namespace dulm {

using LocalNotification = std::shared_ptr<UILocalNotification>;

// The application's kinds of notification. A tap on one of the first three opens the address or the search.
LocalNotification tessalineNotificationWithURLString(const std::string& url);
LocalNotification tessalineNotificationWithURLString(const std::string& url, const std::string& body);
LocalNotification tessalineNotificationWithQueryString(const std::string& query);
LocalNotification createTextOnlyNotification(const std::string& text, const std::optional<std::string>& alertAction = std::nullopt);
LocalNotification tessalineNotificationForWifiManualEntryWithSSID(const std::string& ssid, bool hiddenNetwork, int32_t security);

class BXRNotificationsController {
public:
    virtual ~BXRNotificationsController() = default;
    virtual void presentNotificationNow(const LocalNotification& notification) = 0;
    virtual void handleAndDismissDisplayedNotificationsIfNecessary() = 0;
};

/// Shows the results of a search. The application binds it in the service locator.
class BXEQueryOpener {
public:
    virtual ~BXEQueryOpener() = default;
    virtual void openQuery(const std::string& query) = 0;
};

/// Presents the application's notifications, and opens what one stands for, once: when it is tapped or, if it is the last one, when the
/// user comes to the application. Lives on the main thread.
class BXEQuembaNotificationsController : public NSObject, public BXRNotificationsController, public BXRLinkNotifications {
public:
    static BXEQuembaNotificationsController& sharedController() { return shared<BXEQuembaNotificationsController>(); }

    void presentNotificationNow(const LocalNotification& notification) override;
    void handleAndDismissDisplayedNotificationsIfNecessary() override;
    void handleNotification(const LocalNotification& notification);

    void presentText(const std::string& text) override;
    void presentLink(const std::string& url, const std::string& text) override;
    void presentWifiManualEntry(const std::string& ssid, int32_t security) override;

private:
    void didMake() override;
    void withdraw(const std::set<std::string>& details);
    LocalNotification lastNotification_;  // until it is handled
};

}  // namespace dulm
