#pragma once
#include "platform/storage/user_defaults.h"

namespace dulm {

/// What the phone knows of its watch. May be asked on any thread.
class BXRSettingsManager : public NSObject {
public:
    static BXRSettingsManager& sharedManager() { return shared<BXRSettingsManager>(); }

    /// The Bluetooth identifier of the watch that this phone belongs to.
    std::optional<std::string> connectedDeviceUUID() const { return NSUserDefaults::standardUserDefaults().stringForKey(deviceKey); }
    void setConnectedDeviceUUID(const std::optional<std::string>& uuid) {
        NSUserDefaults::standardUserDefaults().setObject(uuid, deviceKey);
    }

private:
    static constexpr const char* deviceKey = "kJEUPrefTessalineConnectedDeviceUUID";
};

}  // namespace dulm
