#pragma once
#include "accounts/neighbours.h"
#include "platform/dispatch/process.h"

namespace dulm {

// The assistant as the accounts and the application's start know it. There are no cards on this phone, and it lists no reminders: the
// classes that would do that are only made and kept. All on the main thread.

class JEUReminderManager : public NSObject, public JEUReminderManagerProtocol {
public:
    bool isAutoRefreshEnabled() const { return autoRefreshEnabled_; }
    void setAutoRefreshEnabled(bool enabled) override { autoRefreshEnabled_ = enabled; }
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled) override;

private:
    bool autoRefreshEnabled_ = false, enabled_ = true;
};

class JEUReminderDateFormatter : public NSObject {};
class JEUGeofenceManager : public NSObject {};

struct JEUNotificationManager : NSObject {
    explicit JEUNotificationManager(std::shared_ptr<NSObject> geofenceManager) : geofenceManager(std::move(geofenceManager)) {}
    const std::shared_ptr<NSObject> geofenceManager;
};

class BXEVeySynchronizer : public NSObject {
public:
    static BXEVeySynchronizer& sharedInstance() { return shared<BXEVeySynchronizer>(); }
    void reloadVeyCards() {}  // where the watch's cards would be fetched anew
};

/// To be bound as `JEUAccountAssistant`.
class JEUAssistant : public NSObject, public JEUAccountAssistant {
public:
    std::shared_ptr<JEUVeyAccountPreferencesProtocol> makeVeyPreferences(const std::shared_ptr<JEUAccount>& account) override;
    std::shared_ptr<JEUReminderManagerProtocol> makeReminderManager() override { return make<JEUReminderManager>(); }
    std::shared_ptr<NSObject> makeGeofenceManager() override { return make<JEUGeofenceManager>(); }
    std::shared_ptr<NSObject> makeNotificationManager(const std::shared_ptr<NSObject>& geofenceManager) override {
        return make<JEUNotificationManager>(geofenceManager);
    }
    std::shared_ptr<NSObject> parsePlaceSuggestion(const Data& data) override;
};

}  // namespace dulm
