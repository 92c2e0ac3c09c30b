#pragma once
#include "platform/base/property.h"
#include "platform/base/retry.h"
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Keeps the phone registered for pushes while the current account is opted in to the assistant and the user allows notifications. When
/// the account goes or opts out, it tells the system and the assistant's server; the latter again and again, until that has heard it. Lives
/// on the main thread.
class JEUNotificationRegistrationManager : public NSObject {
public:
    static JEUNotificationRegistrationManager& sharedRegistrationManager() { return shared<JEUNotificationRegistrationManager>(); }

    void updateRegistrationInfoIfNecessary();
    /// Told the device token after each try to register: the last one that was saved, when the try has failed.
    void addRegistrationObserver(NSObject* observer, std::function<void(const Data& deviceToken)> tell);

    // From the application's delegate.
    void didRegisterWithDeviceToken(const Data& token);
    void didFailToRegisterForRemoteNotificationsWithError(const NSError& error);

private:
    void didMake() override;
    void unregister(const Data& token);

    Property<Data> announcedToken_;
    Retry unregistering_{Retry::service};
};

}  // namespace dulm
