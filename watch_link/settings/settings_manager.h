#pragma once
#include <span>

#include "foundation/async/typed_promise.h"
#include "foundation/config/preference_keys.h"
#include "messages/link/data_bundle.proto.h"
#include "platform/storage/user_defaults.h"
#include "watch_link/data/data_item.h"
#include "watch_link/data/path.h"

namespace dulm {

class BXROEMCustomizations;

/// With the version as object; null when it is unknown now.
inline constexpr const char* kTessalineSettingsUpdatedHomePKGNotification = "kTessalineSettingsUpdatedHomePKGNotification";

/// A switch that phone and watch both have. They are listed in settings_manager.cc, where it says what a new one needs.
struct BXRSharedSwitch {
    enum Says { On, Off, OffAsNumber };       // what the field's 1 stands for, and how it is written
    enum Maker { MadeByPhone, MadeByWatch };  // the phone changes an item that the watch makes, but makes none

    const char *preference, *item, *field;
    Says says;
    Maker maker;
};

/// Keeps the phone's and the watch's settings in step, and remembers what the phone knows of its watch. What is kept in the
/// user defaults may be asked on any thread; everything else lives on the main thread.
class BXRSettingsManager : public NSObject {
public:
    static BXRSettingsManager& sharedInstance() { return shared<BXRSettingsManager>(); }

    // Of the paired watch.
    static constexpr const char *connectedDeviceUUIDKey = "kJEUPrefTessalineConnectedDeviceUUID",
                                *pairedDeviceIDKey = "kJEUPrefTessalinePairedDeviceID",
                                *pairedDeviceDisplayNameKey = "kJEUPrefTessalinePairedDeviceDisplayName",
                                *pickedDeviceNameKey = "kJEUPrefTessalinePickedDeviceName",
                                *pairedDeviceInternalNameKey = "kJEUPrefTessalinePairedDeviceInternalName";
    static constexpr const char* keysOfPairedWatch[] = {connectedDeviceUUIDKey,     pairedDeviceIDKey,
                                                        pairedDeviceDisplayNameKey, pairedDeviceInternalNameKey,
                                                        pickedDeviceNameKey,        kJEUPrefWatchWantsLocationUpdates};
    std::optional<std::string> connectedDeviceUUID() const { return text(connectedDeviceUUIDKey); }
    void setConnectedDeviceUUID(const std::optional<std::string>& uuid) { setText(uuid, connectedDeviceUUIDKey); }
    std::optional<std::string> pairedDeviceID() const { return text(pairedDeviceIDKey); }
    void setPairedDeviceID(const std::optional<std::string>& id) { setText(id, pairedDeviceIDKey); }
    std::optional<std::string> pairedDeviceDisplayName() const { return text(pairedDeviceDisplayNameKey); }
    void setPairedDeviceDisplayName(const std::optional<std::string>& name) { setText(name, pairedDeviceDisplayNameKey); }
    /// By which the user told it from others of its model; none when the phone has taken it by itself.
    std::optional<std::string> pickedDeviceName() const { return text(pickedDeviceNameKey); }
    void setPickedDeviceName(const std::optional<std::string>& name) { setText(name, pickedDeviceNameKey); }
    std::optional<std::string> pairedDeviceInternalName() const { return text(pairedDeviceInternalNameKey); }
    void setPairedDeviceInternalName(const std::optional<std::string>& name) { setText(name, pairedDeviceInternalNameKey); }
    bool currentDeviceIsCircular() const;
    void clearPreviousTessalineDeviceInformation();  // all but the identifier, which the next one's replaces
    /// What its maker wants to look different (oem_customizations.h); null when the watch is unknown or the maker's file is wrong.
    Promise<std::shared_ptr<BXROEMCustomizations>> OEMCustomizationsPromise();

    /// The version of the watch's home application.
    std::optional<std::string> homePKGVersion() const { return text(homePKGVersionKey); }
    bool homeGreaterOrEqualThanMajorVersion(int32_t majorVersion, int32_t minorVersion) const;  // false when it is unknown
    bool homePKGMelviquOrHigher() const { return homeGreaterOrEqualThanMajorVersion(1, 3); }
    bool homePKGPelmuOrHigher() const { return homeGreaterOrEqualThanMajorVersion(1, 4); }
    void clearHomePKGVersion();
    /// Looks for what is missing of the two names and the version in the items of the connected watch. False when nothing is.
    bool reloadWatchInfo();

    static std::span<const BXRSharedSwitch> sharedSwitches();

    // To the watch, while it is connected.
    void updateAllSettingsOnConnection();
    void updateGeneralSettingsOnWearable();
    void sendRequestForTimeSyncRequest();
    void sendTimeToWatchWithHomeTime(int64_t homeTime);
    static bool isPhoneSetIn24HourFormat();

    // From the watch.
    void takeInSettings(const BXRDataItemRecord& record);
    void preferencesAgreeWith(const BXRDataItemRecord& item);
    void setSettingsFromDataBundle(const BFZDataBundle& bundle, const BXRPath& path);
    void handleSetupFromDataBundle(const BFZDataBundle& bundle);
    void setHomeInfoFromBundle(const BFZDataBundle& bundle);

protected:
    void didMake() override;

private:
    static constexpr const char* homePKGVersionKey = "kTessalineSettingsHomePKGVersionName";
    void takeInWhatWasMissed();
    static std::optional<std::string> text(const char* key) { return NSUserDefaults::standardUserDefaults().stringForKey(key); }
    static void setText(const std::optional<std::string>& value, const char* key) {
        NSUserDefaults::standardUserDefaults().setObject(value, key);
    }
    void updateHomePKGVersion(const std::optional<std::string>& version);
};

}  // namespace dulm
