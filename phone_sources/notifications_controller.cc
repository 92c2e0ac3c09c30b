/*
 * Makes the phone's notifications for what the watch asks, shows them and acts on them when they
 * are opened. The free functions differ only in body, action and userInfo, and it is userInfo that
 * decides the rest: handleNotification looks there for something to open, and withdraw for what
 * must go. The controller remembers just the last notification it presented, so that it can be
 * handled without being passed in.
 */
#include "phone_sources/notifications_controller.h"

#include "foundation/config/service_locator.h"
#include "platform/base/format.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "watch_link/settings/oem_customizations.h"

namespace dulm {

constexpr int textOnlyActionType = 3;

// No action and an empty action differ: with nullopt hasAction is false, with "" it is true.
static LocalNotification notificationFiringNow(std::string body, const std::optional<std::string>& action, Dictionary userInfo) {
    const auto notification = make<UILocalNotification>();
    notification->fireDate = Date::now();
    notification->alertBody = std::move(body);
    notification->alertAction = action.value_or("");
    notification->hasAction = action.has_value();
    notification->userInfo = std::move(userInfo);
    return notification;
}

LocalNotification tessalineNotificationWithURLString(const std::string& url) {
    return tessalineNotificationWithURLString(url, format(localizedStringForKey("OPEN_URL", "Open %@"), url));
}

LocalNotification tessalineNotificationWithURLString(const std::string& url, const std::string& body) {
    // withdraw finds links and searches by "jx", not by "url" or "query", so a new kind of
    // notification that leaves it out would survive a change of user.
    return notificationFiringNow(body, "view", {{"url", url}, {"jx", true}});
}

LocalNotification tessalineNotificationWithQueryString(const std::string& query) {
    return notificationFiringNow(format(localizedStringForKey("OPEN_QUERY", "Open search: \"%@\""), query), "view",
                                 {{"query", query}, {"jx", true}});
}

LocalNotification createTextOnlyNotification(const std::string& text, const std::optional<std::string>& alertAction) {
    return notificationFiringNow(text, alertAction, {{"actionType", textOnlyActionType}, {"action", ""}});
}

LocalNotification tessalineNotificationForWifiManualEntryWithSSID(const std::string& ssid, bool hiddenNetwork, int32_t security) {
    const std::string body =
        format(localizedStringForKey("ENTER_WIFI_PASSWORD", "Your watch needs the password of the Wi-Fi network \"%@\"."), ssid);
    // handleNotification finds neither "url" nor "query" here, so handling this one merely
    // dismisses it.
    return notificationFiringNow(body, std::nullopt, {{"ssid", ssid}, {"hiddennetwork", hiddenNetwork}, {"security", security}});
}

/// What one's watch has sent to the phone is nobody else's, and another watch doesn't need what the former one did.
void BXEQuembaNotificationsController::didMake() {
    PhoneUser::current().former.watch(this, [this](auto&, auto&) { withdraw({"jx", "ssid", "actionType"}); });
    // Only the Wi-Fi requests go in this case; links, searches and texts stay.
    NSNotificationCenter::defaultCenter().addObserver(this, kTessalineClearOEMCustomizationsNotification, nullptr,
                                                      [this](auto&) { withdraw({"ssid"}); });
}

/// Those with one of these details.
void BXEQuembaNotificationsController::withdraw(const std::set<std::string>& details) {
    const auto isMeant = [&](const UILocalNotification& one) {
        return std::ranges::any_of(one.userInfo, [&](const auto& detail) { return details.contains(detail.first); });
    };
    // The remembered one is checked apart from the list, as it may no longer be among those
    // presented. Left in place, it could still be opened for the next user.
    if (lastNotification_ && isMeant(*lastNotification_)) lastNotification_ = nullptr;
    auto& notifications = UserNotifications::current();
    for (const auto& presented : notifications.presented.get())
        if (isMeant(*presented)) notifications.cancelLocalNotification(presented);
}

void BXEQuembaNotificationsController::presentNotificationNow(const LocalNotification& notification) {
    // This replaces the one remembered before, which stays on display and can still be handled if
    // it is passed in.
    lastNotification_ = notification;
    UserNotifications::current().presentLocalNotificationNow(notification);
}

void BXEQuembaNotificationsController::handleAndDismissDisplayedNotificationsIfNecessary() {
    // The copy matters: handleNotification takes a reference and clears lastNotification_, so
    // without it the notification would turn null before its userInfo is read.
    handleNotification(LocalNotification(lastNotification_));
}

void BXEQuembaNotificationsController::handleNotification(const LocalNotification& notification) {
    if (!notification) return;
    // Forgotten before anything is opened, so that a second call doesn't open it again.
    if (notification == lastNotification_) lastNotification_ = nullptr;
    UserNotifications::current().cancelLocalNotification(notification);

    const Value info = notification->userInfo;
    if (const auto* url = info["url"].getIf<std::string>()) UIApplication::sharedApplication().openURL(*url);
    const auto search = serviceForProtocol<BXEQueryOpener>();
    // A search needs a registered opener; without one the notification is dismissed and nothing
    // opens.
    if (const auto* query = info["query"].getIf<std::string>(); query && search) search->openQuery(*query);
}

void BXEQuembaNotificationsController::presentText(const std::string& text) { presentNotificationNow(createTextOnlyNotification(text)); }

void BXEQuembaNotificationsController::presentLink(const std::string& url, const std::string& text) {
    // Without a text, the body is the localized "Open %@" with the link in it.
    presentNotificationNow(text.empty() ? tessalineNotificationWithURLString(url) : tessalineNotificationWithURLString(url, text));
}

void BXEQuembaNotificationsController::presentWifiManualEntry(const std::string& ssid, int32_t security) {
    presentNotificationNow(tessalineNotificationForWifiManualEntryWithSSID(ssid, false, security));
}

}  // namespace dulm
