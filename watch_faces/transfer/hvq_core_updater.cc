/*
 * Updates the services package on the watch in two fetches: first the metadata that tells the
 * newest version, then the package itself. A poll from the watch passes through the checks of hour
 * and interval, then the metadata through those of name, rollout and version, and what is left
 * goes to the package sender. The preferences link one poll to the next: they hold the time of the
 * last check, the time when metadata last came, a flag that forces a new check, and the phone's
 * rollout ID. A failed fetch or send sets that flag, and starting a check clears it.
 */
#include "watch_faces/transfer/hvq_core_updater.h"

#include "foundation/config/hosts.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/app_version.h"
#include "foundation/logging/log.h"
#include "platform/storage/json.h"
#include "platform/system/security.h"
#include "platform/text/calendar.h"
#include "watch_faces/hosted_files.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/util.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// This is 20 hours: more than the two hours that the nightly window lasts, so one night has one
// check, and less than a day, so a check at 02:50 doesn't block the one at 01:00 the next night.
constexpr double leastTimeBetweenChecks = 72000;       // seconds
constexpr double longestTimeWithoutMetadata = 259200;  // seconds; then any hour will do
// Both hours are included, so the window runs from 01:00 until just before 03:00.
constexpr int firstHourOfChecks = 1, lastHourOfChecks = 2;
constexpr const char* urgentDeviceName = "reef";  // up to this version it is updated at any hour
constexpr int32_t lastUrgentVersionCode = 8199999;
constexpr size_t rolloutIDLength = 26;

static std::string HVQCoreURLSpec(const std::string& file) { return hosts::https(hosts::staticFiles, "/dulm_ios/hvqcore/") + file; }

// What is remembered

static Value updaterPreference(const char* key) { return BXRUserPreferences::defaultUserPreferences().valueForKey(key); }
static void setUpdaterPreference(const Value& value, const char* key) { BXRUserPreferences::defaultUserPreferences().setValue(value, key); }

static bool isTimeAgainSincePreference(const char* key, double secondsBetween) {
    const Value last = updaterPreference(key);
    // A preference that is missing or holds something other than a date is passed on as no date at
    // all.
    return isTimeAgain(last.getIf<Date>() ? std::optional(*last.getIf<Date>()) : std::nullopt, secondsBetween);
}

static std::string newDeviceID() {
    constexpr std::string_view alphabet = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::string id(rolloutIDLength, ' ');
    for (char& character : id) character = alphabet[randomBelow(uint32_t(alphabet.size()))];
    return id;
}

// The ID is made when it is first needed and then kept, because the phone's place in a rollout is
// computed from it. Clearing the preference gives the phone a new place.
static std::string rolloutDeviceID() {
    if (updaterPreference(kJEUPrefTessalineDeviceId).isNull()) setUpdaterPreference(newDeviceID(), kJEUPrefTessalineDeviceId);
    return updaterPreference(kJEUPrefTessalineDeviceId).string();
}

// Whether it is time for a check

static bool isValidTimeWindowForHVQCoreUpdate(Date requestTime) {
    // This is the hour of the user's calendar, so the window follows local time.
    const int hour = NSCalendar::currentCalendar().components(requestTime).hour;
    return hour >= firstHourOfChecks && hour <= lastHourOfChecks;
}

static bool shouldIgnoreTimeWindowRequirement(int32_t versionCodeOnWatch) {
    const auto deviceName = BXRSettingsManager::sharedInstance().pairedDeviceInternalName();
    if (deviceName == urgentDeviceName && versionCodeOnWatch <= lastUrgentVersionCode) return true;
    // What counts here is when metadata last came, not when it was last asked for. A phone whose
    // nightly checks keep failing is therefore freed from the window after 72 hours.
    return isTimeAgainSincePreference(kJEUPrefTessalineLastHVQCoreMetadataReadTime, longestTimeWithoutMetadata);
}

static bool shouldCheckForHVQCoreUpdate(int32_t versionCodeOnWatch, Date requestTime) {
    // The exceptions lift only the limit on the hour. The 20 hours between checks still hold for
    // them, and the forcing flag in turn lifts only those 20 hours, not the window.
    if (!isValidTimeWindowForHVQCoreUpdate(requestTime) && !shouldIgnoreTimeWindowRequirement(versionCodeOnWatch)) return false;
    return updaterPreference(kJEUPrefTessalineShouldForceHVQCoreCheck).boolean() ||
           isTimeAgainSincePreference(kJEUPrefTessalineLastHVQCoreCheckTime, leastTimeBetweenChecks);
}

// What the watch runs

static BXRDataBundleUtil::Bundle homeInfoOfConnectedWatch() {
    // Null comes back when no watch is connected, when the peer isn't known yet, or when the
    // watch's item isn't there; a check then ends before it has changed any preference.
    const auto& link = BXRWearableService::sharedInstance();
    const auto watch = link.connectionState() == BXRConnectionStateConnected ? link.queueWriter()->peerConnectedInfo() : nullptr;
    if (!watch) return nullptr;
    const std::string path = format("dulm://%@/settings/home_info", watch->nodeId());
    const auto item = link.dataService()->dataItemWithAppKey(*appKeyProtoForHomeApp(), path, false);
    return item ? item->dataBundle() : nullptr;
}

static BXRHVQCoreArchitecture extractArchTypeFromDataBundle(const BFZDataBundle& homeInfo) {
    const auto interfaces = valueInBundle(homeInfo, "SUPPORTED_ABIS")->valueStringArrayArray().vector();
    // Only the first interface decides, and part of its name is enough: "x86_64" gives X86, while
    // "arm" followed by "x86" gives Arm, as does an empty list.
    const bool isX86 = !interfaces.empty() && interfaces[0].find("x86") != std::string::npos;
    return isX86 ? BXRHVQCoreArchitectureX86 : BXRHVQCoreArchitectureArm;
}

/// None when no check is due.
static std::optional<BXRHVQCoreUpdateInfo> HVQCoreUpdateInfoWithTimeChecks(bool timeChecks, bool useTestVersion, Date requestTime) {
    const auto homeInfo = homeInfoOfConnectedWatch();
    if (!homeInfo) return std::nullopt;
    const bool isEngineeringBuild = valueInBundle(*homeInfo, "HVQ_CORE_VERSION_NAME")->valueString().find("(eng.") != std::string::npos;
    const int32_t versionCode = valueInBundle(*homeInfo, "HVQ_CORE_VERSION_CODE")->valueInt();
    // An engineering build is left alone even when the time checks are off.
    if (isEngineeringBuild || (timeChecks && !shouldCheckForHVQCoreUpdate(versionCode, requestTime))) return std::nullopt;

    // Any build type but "userdebug" counts as signed. This chooses the metadata and later the
    // package's file name; the test version replaces only the metadata.
    const bool isSigned = valueInBundle(*homeInfo, "BUILD_TYPE")->valueString() != "userdebug";
    const char* metadata = isSigned ? "metadata.json" : "dogfood_metadata.json";
    return BXRHVQCoreUpdateInfo{HVQCoreURLSpec(useTestVersion ? "test_metadata.json" : metadata), versionCode, isSigned,
                                extractArchTypeFromDataBundle(*homeInfo)};
}

// What the maker hosts

/// The same phones are first for as long as the application's version stays.
static bool isDeviceEligibleForHVQCoreUpdateWithRolloutPercentage(int64_t percentage) {
    // The first eight bytes of the hash become one number, highest byte first, and its remainder
    // by 100 puts the phone at a place from 0 to 99. At 25 percent the places 0 to 24 are reached,
    // at 0 none and at 100 all. Raising the percentage only adds phones. A new application version
    // changes the hash and so deals the places anew.
    uint64_t hash = 0;
    for (const char byte : sha1(format("%@|%@", rolloutDeviceID(), BXRAppVersion::appVersionString())).substr(0, sizeof hash))
        hash = hash << 8 | uint8_t(byte);
    return int64_t(hash % 100) < percentage;
}

static std::string HVQCoreURLSpecForArchType(BXRHVQCoreArchitecture architecture, bool signedBuild, int32_t versionCode) {
    const std::string file = format("%@HvqCore-hdpi-wearable-%@.pkg", signedBuild ? "signed-" : "",
                                    architecture == BXRHVQCoreArchitectureX86 ? "x86" : "armeabi-v7a");
    // Version 101 for a signed Arm build gives "101/signed-HvqCore-hdpi-wearable-armeabi-v7a.pkg",
    // with ".xz" added if the watch can unpack it.
    return HVQCoreURLSpec(format("%d/%@%@", versionCode, file, BXRPkgSender::watchSupportsCompressedPkgs() ? ".xz" : ""));
}

// An update, from the poll to the watch

void BXRHVQCoreUpdater::didMake() {
    // On a phone that has never read metadata, the 72 hours start now.
    if (updaterPreference(kJEUPrefTessalineLastHVQCoreMetadataReadTime).isNull())
        setUpdaterPreference(Date::now(), kJEUPrefTessalineLastHVQCoreMetadataReadTime);
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUTessalineDidReceivePollingRequest, nullptr,
                                                      [this](auto&) { updateHVQCoreIfNecessary(); });
}

void BXRHVQCoreUpdater::updateHVQCoreIfNecessaryWithTimeChecks(bool timeChecks, bool ignoreRolloutPercentage, bool useTestVersion,
                                                               Date requestTime) {
    const auto watch = HVQCoreUpdateInfoWithTimeChecks(timeChecks, useTestVersion, requestTime);
    if (!watch) return;
    // Both are written before the fetch starts, so another poll that comes while it is under way
    // doesn't begin a second check. A failure sets the flag again.
    setUpdaterPreference(requestTime, kJEUPrefTessalineLastHVQCoreCheckTime);
    setUpdaterPreference(false, kJEUPrefTessalineShouldForceHVQCoreCheck);
    fetchDataAtURLSpec(watch->HVQCoreMetadataURLSpec, [this, watch, ignoreRolloutPercentage, requestTime](const Data& json) {
        // The arrival of the bytes is what counts, even if they turn out not to be JSON.
        setUpdaterPreference(requestTime, kJEUPrefTessalineLastHVQCoreMetadataReadTime);
        updateHVQCoreIfNecessaryForMetadata(json, *watch, ignoreRolloutPercentage);
    });
}

void BXRHVQCoreUpdater::updateHVQCoreIfNecessaryForMetadata(const Data& json, const BXRHVQCoreUpdateInfo& watch,
                                                            bool ignoreRolloutPercentage) {
    // Unreadable JSON becomes an empty value, which has no package name and so ends at the next
    // line.
    const Value metadata = valueFromJsonData(json).valueOr({});
    if (!isPackageName(metadata["package_id"])) return;
    if (!ignoreRolloutPercentage && !isDeviceEligibleForHVQCoreUpdateWithRolloutPercentage(metadata["rollout_percentage"].int64())) return;
    // A plain cast would wrap: 4294967397 would turn into 101. Clamped, it becomes 2147483647.
    const auto newVersionCode = int32_t(std::clamp<int64_t>(metadata["version_code"].int64(), INT32_MIN, INT32_MAX));
    // An equal version ends here too, so a watch that is up to date costs one small fetch.
    if (newVersionCode <= watch.HVQCoreVersionCodeOnWatch) return;
    const std::string urlSpec = HVQCoreURLSpecForArchType(watch.architectureType, watch.isSignedBuild, newVersionCode);
    fetchDataAtURLSpec(urlSpec, [this, metadata](const Data& pkgData) {
        sendHVQCorePkg(pkgData, textsIn(metadata["permissions"]), textIn(metadata["package_id"]));
    });
}

/// Keeps the updater alive. After a failure, or with another watch, the next poll checks again, however soon it comes.
void BXRHVQCoreUpdater::fetchDataAtURLSpec(const std::string& urlSpec, std::function<void(const Data&)> fetched) {
    // Asked once when the fetch starts and again when the answer comes. The second fetch of an
    // update takes the watch anew.
    const auto presentWatch = [] { return BXRSettingsManager::sharedInstance().connectedDeviceUUID(); };
    const auto take = [self = strong(this), urlSpec, fetched, presentWatch, watch = presentWatch()](const Result<Data>& data) {
        // An answer that comes after a change of watch is dropped without a log line, but it
        // forces a new check just as a failure does.
        if (data && watch == presentWatch()) return fetched(*data);
        if (!data) logError("Error fetching data: %@ for request: %@ #hvqcore", data.error(), urlSpec);
        setUpdaterPreference(true, kJEUPrefTessalineShouldForceHVQCoreCheck);
    };
    fetchHostedFile(fetcherService_->fetcherWithURLString(urlSpec), take);
}

void BXRHVQCoreUpdater::sendHVQCorePkg(const Data& pkgData, const std::vector<std::string>& permissions, const std::string& packageName) {
    BXRWearableService::sharedInstance().HVQCoreAssetDigest = BXRUtil::computeDigest(pkgData);
    // The package isn't kept after a refusal; the next check begins again with the metadata.
    if (!PKGSender_->sendPkgWithPermissions(permissions, packageName, pkgData, true))
        setUpdaterPreference(true, kJEUPrefTessalineShouldForceHVQCoreCheck);
}

}  // namespace dulm
