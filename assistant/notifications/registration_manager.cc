/*
 * Registers for pushes or ends them, by one decision that is made anew at each change of account,
 * opt-in, notification permission or location authorization. The device token is saved in the user
 * defaults when it comes and removed once the server has confirmed the end. So a token that is
 * saved while there should be no pushes means that the server still has to be told, also after a
 * relaunch.
 */
#include "assistant/notifications/registration_manager.h"

#include "accounts/current_account_manager.h"
#include "assistant/client/tarnwell_client.h"
#include "assistant/location/location_manager.h"
#include "assistant/notifications/permissions_manager.h"
#include "foundation/logging/log.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "platform/system/user_notifications.h"

namespace dulm {

constexpr const char* deviceTokenKey = "kJEUNotificationDeviceToken";

static std::optional<Data> savedDeviceToken() {
    const Value token = NSUserDefaults::standardUserDefaults().objectForKey(deviceTokenKey);
    return token.getIf<Data>() ? std::optional(*token.getIf<Data>()) : std::nullopt;
}

/// An opt-in that can't be read yet is no opt-out.
static bool shouldBeRegisteredForPushes() {
    const auto account = JEUAccount::currentAccount();
    return account && (account->isOptedInToVey() || !account->isKnown(JEUDecision::VeyCards));
}

void JEUNotificationRegistrationManager::didMake() {
    for (const char* change : {kJEUCurrentAccountDidChange, kJEUCurrentAccountVeyOptInStateDidChange, kJEUNotificationPermissionsDidChange,
                               kJEULocationManagerAuthorizationDidChangeNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, change, nullptr, [this](auto&) { updateRegistrationInfoIfNecessary(); });
}

void JEUNotificationRegistrationManager::updateRegistrationInfoIfNecessary() {
    livesOn(mainQueue());
    // With pushes unwanted and no token saved, nothing is left to end.
    if (shouldBeRegisteredForPushes())
        serviceInstance<JEUNotificationPermissionsManager>()->registerForRemoteNotificationsIfPossible();
    else if (const auto token = savedDeviceToken())
        unregister(*token);
}

void JEUNotificationRegistrationManager::unregister(const Data& token) {
    UserNotifications::current().unregisterForRemoteNotifications();
    const auto payload = make<HXBRequestPayload>();
    payload->unregisterPushesQuery()->setDeviceToken(token);
    // For nobody: the token isn't the present account's.
    const auto heard = [this, token](const JEUTarnwellClient::Response& response) {
        if (!response) {
            logError("The assistant's server hasn't heard that pushes are to end: %@", response.error());
            // Tries the whole decision again, not just the message: if somebody has opted in
            // meanwhile, the phone registers instead.
            return unregistering_.later(mainQueue(), weakly(this, [this] { updateRegistrationInfoIfNecessary(); }));
        }
        unregistering_.stop();
        // A newer token may have been saved while the request was under way; the server hasn't
        // been told to drop that one.
        if (savedDeviceToken() == token) NSUserDefaults::standardUserDefaults().removeObject(deviceTokenKey);
    };
    make<JEUTarnwellClient>(nullptr)->sendTarnwellRequestWithPayload(*payload, weakly(this, heard));
}

void JEUNotificationRegistrationManager::addRegistrationObserver(NSObject* observer, std::function<void(const Data&)> tell) {
    announcedToken_.watch(observer, [tell](const Data&, const Data& token) { tell(token); });
}

void JEUNotificationRegistrationManager::didRegisterWithDeviceToken(const Data& token) {
    // Saved before the check, since the retries of `unregister` find the token only through the
    // defaults.
    NSUserDefaults::standardUserDefaults().setObject(token, deviceTokenKey);
    if (!shouldBeRegisteredForPushes()) return unregister(token);  // the account has gone since the system was asked
    announcedToken_ = token;
}

void JEUNotificationRegistrationManager::didFailToRegisterForRemoteNotificationsWithError(const NSError& error) {
    logError("Failed to register for remote notifications: %@", error);
    // Observers hear the saved token again even if it hasn't changed; with none saved they hear
    // nothing.
    if (const auto token = savedDeviceToken()) announcedToken_ = *token;
}

}  // namespace dulm
