#include "watch_link/settings/settings_manager.h"

#include "foundation/categories/locale_facts.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/app_version.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/system/notification_center.h"
#include "platform/text/time_zone.h"
#include "watch_link/data/data_service.h"
#include "watch_link/data/link_files.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

using Util = BXRDataBundleUtil;

constexpr const char* homePKGVersionKey = "kTessalineSettingsHomePKGVersionName";

// The watch's settings application, and the last parts of its items' addresses.
constexpr const char* package = "com.quemba.brisken.tessaline.settings";
constexpr const char *generalSuffix = "SETTINGS", *alwaysOnSuffix = "SETTINGS_SCREEN_ALWAYS_ON", *tiltSuffix = "TILT_TO_WAKE";
static std::string featurePathForSuffix(const std::string& suffix) { return package + ("." + suffix); }

constexpr const char *commandField = "settings.COMMAND", *homeTimeField = "settings.HOME_TIME", *timeZoneField = "settings.TIME_ZONE",
                     *disableDozeField = "settings.DISABLE_DOZE", *tiltField = "settings.TILT_TO_WAKE",
                     *privacyField = "settings.PEEK_PRIVACY_MODE";
enum TimeCommand : int32_t { SendYourTime = 0, ThisIsThePhonesTime = 2 };

static BXRWearableService& link() { return BXRWearableService::sharedInstance(); }
static bool isConnected() { return link().connectionState() == BXRConnectionStateConnected; }

// Preferences

static bool preference(const char* key) { return BXRUserPreferences::defaultUserPreferences().valueForKey(key).boolean(); }

static void setPreference(bool value, const char* key) { BXRUserPreferences::defaultUserPreferences().setValue(value, key); }

void BXRSettingsManager::didMake() {
    alwaysOn_ = preference(kJEUPrefTessalineAlwaysOnScreen);
    cardPreviews_ = preference(kJEUPrefTessalineCardPreviews);
    tiltToWake_ = preference(kJEUPrefTessalineTiltToWake);
    auto observe = [this](const char* name, std::function<void(const NSNotification&)> handle) {
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this, handle](const NSNotification& notification) {
            mainQueue()->perform(weakly(this, [handle, notification] { handle(notification); }));
        });
    };
    observe(kJEUPrefDidChangeNotification, [this](const NSNotification& notification) {
        if (const auto key = notification.userInfo.find(kJEUPref); key != notification.userInfo.end())
            preferencesDidChange(key->second.string());
    });
    observe(kJEUTessalineDidReceivePollingRequest, [this](auto&) { sendRequestForTimeSyncRequest(); });
    observe(kJEUTessalineDidReceiveTimeZoneSettingsRequestNotification, [this](auto&) { updateGeneralSettingsOnWearable(); });
    observe("NSCurrentLocaleDidChangeNotification", [this](auto&) { updateGeneralSettingsOnWearable(); });
}

void BXRSettingsManager::preferencesDidChange(const std::string& key) {
    if (key == kJEUPrefTessalineAlwaysOnScreen) {
        alwaysOn_ = preference(kJEUPrefTessalineAlwaysOnScreen);
        updateScreenAlwaysOnSettingsOnWearable();
    } else if (key == kJEUPrefTessalineCardPreviews) {
        cardPreviews_ = preference(kJEUPrefTessalineCardPreviews);
        updateGeneralSettingsOnWearable();
    } else if (key == kJEUPrefTessalineTiltToWake) {
        tiltToWake_ = preference(kJEUPrefTessalineTiltToWake);
        updateTiltToWakeSettingsOnWearable();
    }
}

// Settings for the watch

std::string BXRSettingsManager::getPathWithSuffix(const std::string& suffix) const {
    const auto watch = link().wireProcessor()->connectOfPeer();
    return format("dulm://%@/%@/%@/%@", link().node()->nodeId(), "settings", featurePathForSuffix(suffix), watch ? watch->nodeId() : "");
}

void BXRSettingsManager::saveDataItemWithPath(const std::string& path, const BFZDataBundle& bundle) {
    const auto item = make<BXRDataItemInternal>(path);
    item->setData(bundle.data());
    const auto stored = link().dataService()->setDataItem(item, *appKeyProtoForHomeApp());
    if (stored || nextTry_) return;
    logError("The watch gets a changed setting later: %@ #settings", stored.error());
    nextTry_ = mainQueue()->after(patienceWithDisk, weakly(this, [this] {
                                      nextTry_ = nullptr;
                                      updateAllSettingsOnConnection();
                                  }));
}

void BXRSettingsManager::updateAllSettingsOnConnection() {
    updateGeneralSettingsOnWearable();
    updateTiltToWakeSettingsOnWearable();
    updateScreenAlwaysOnSettingsOnWearable();
}

bool BXRSettingsManager::isPhoneSetIn24HourFormat() { return !bxr_usesTwelveHourClockFormat(NSLocale::currentLocale()); }

std::shared_ptr<BFZDataBundle> BXRSettingsManager::buildDataBundleForSettings() const {
    const auto language = split(bxr_preferredLanguage(), "-");
    const std::string country = language.size() > 1 ? language[1] : bxr_countryCode(NSLocale::currentLocale());
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray({Util::buildStringFieldWithName("settings.locale.LANGUAGE", language[0]),
                           Util::buildStringFieldWithName("settings.locale.COUNTRY", country),
                           Util::buildBooleanFieldWithName("settings.IS_24_HOUR", isPhoneSetIn24HourFormat()),
                           Util::buildStringFieldWithName(timeZoneField, NSTimeZone::defaultTimeZone().name()),
                           Util::buildIntFieldWithName(privacyField, cardPreviews_ ? 0 : 1),
                           Util::buildStringFieldWithName("settings.locale.VARIANT", ""),
                           Util::buildStringFieldWithName("settings.ALT_COMPANION_VERSION", BXRAppVersion::appVersionString())});
    return bundle;
}

void BXRSettingsManager::updateGeneralSettingsOnWearable() {
    if (!isConnected()) return;
    logError("Updating wearable time zone setting to '%@' #settings", NSTimeZone::defaultTimeZone().name());
    saveDataItemWithPath(getPathWithSuffix(generalSuffix), *buildDataBundleForSettings());
}

void BXRSettingsManager::updateTiltToWakeSettingsOnWearable() {
    if (!isConnected()) return;
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(Util::buildBooleanFieldWithName(tiltField, tiltToWake_));
    saveDataItemWithPath(getPathWithSuffix(tiltSuffix), *bundle);
}

/// The watch makes this item; the phone only changes it.
void BXRSettingsManager::updateScreenAlwaysOnSettingsOnWearable() {
    if (!isConnected()) return;
    const auto records = link().dataService()->fetchNonDeletedDataItemsContainingPath("settings/" + featurePathForSuffix(alwaysOnSuffix));
    if (records.empty()) return;
    if (records.size() > 1) logError("Found more that one always_on data item #settings");
    const auto item = records[0]->dataItem();
    const auto bundle = item->dataBundle();
    if (!bundle) return;
    if (const auto value = Util::extractFieldFromDataBundle(*bundle, disableDozeField)) value->setValueBoolean(!alwaysOn_);
    saveDataItemWithPath(item->path(), *bundle);
}

// The time

void BXRSettingsManager::sendTimeMessage(const BFZDataBundle& bundle) {
    if (const auto& calls = link().rpcService())
        calls->sendMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode, "/settings/rpc", bundle.data());
}

void BXRSettingsManager::sendRequestForTimeSyncRequest() {
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(Util::buildIntFieldWithName(commandField, SendYourTime));
    sendTimeMessage(*bundle);
}

void BXRSettingsManager::sendTimeToWatchWithHomeTime(int64_t homeTime) {
    const int64_t now = int64_t(Date::now().since1970()) * 1000;
    const std::string timeZone = NSTimeZone::defaultTimeZone().name();
    logError("Updating time on wearable to %ld, timezone to %@ #settings", now, timeZone);
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray(
        {Util::buildLongFieldWithName(homeTimeField, homeTime), Util::buildIntFieldWithName(commandField, ThisIsThePhonesTime),
         Util::buildLongFieldWithName("settings.COMPANION_TIME", now), Util::buildStringFieldWithName(timeZoneField, timeZone)});
    sendTimeMessage(*bundle);
}

// What the watch has set. A preference that changes by it is written back to the watch, which has it already.

void BXRSettingsManager::setSettingsFromDataBundle(const BFZDataBundle& bundle, const BXRPath& path) {
    const std::string feature = path.firstDataComponent();
    if (feature == featurePathForSuffix(alwaysOnSuffix)) {
        alwaysOn_ = !valueInBundle(bundle, disableDozeField)->valueBoolean();
        setPreference(alwaysOn_, kJEUPrefTessalineAlwaysOnScreen);
    } else if (feature == featurePathForSuffix(tiltSuffix)) {
        tiltToWake_ = valueInBundle(bundle, tiltField)->valueBoolean();
        setPreference(tiltToWake_, kJEUPrefTessalineTiltToWake);
    } else if (feature == featurePathForSuffix(generalSuffix)) {
        cardPreviews_ = valueInBundle(bundle, privacyField)->valueInt() == 0;
        setPreference(cardPreviews_, kJEUPrefTessalineCardPreviews);
    } else if (feature == "home_info") {
        setHomeInfoFromBundle(bundle, path);
    } else if (feature != "sync_completed") {
        logError("Received unrecognized settings bundle #settings");
    }
}

// What the phone knows of its watch

void BXRSettingsManager::updateHomePKGVersion(const std::optional<std::string>& version) {
    setText(version, homePKGVersionKey);
    NSNotificationCenter::defaultCenter().post("kTessalineSettingsUpdatedHomePKGNotification",
                                               version ? make<Boxed<std::string>>(*version) : nullptr);
}

void BXRSettingsManager::clearHomePKGVersion() { updateHomePKGVersion(std::nullopt); }

void BXRSettingsManager::setHomeInfoFromBundle(const BFZDataBundle& bundle, const BXRPath&) {
    setPreference(valueInBundle(bundle, "IS_CIRCULAR")->valueBoolean(), kJEUPrefTessalineIsCircular);
    if (const auto version = Util::extractFieldFromDataBundle(bundle, "HOME_VERSION_NAME")) updateHomePKGVersion(version->valueString());
}

void BXRSettingsManager::handleSetupFromDataBundle(const BFZDataBundle& bundle, const BXRPath&) {
    if (const auto name = Util::extractFieldFromDataBundle(bundle, "product_name")) setPairedDeviceDisplayName(name->valueString());
    if (const auto name = Util::extractFieldFromDataBundle(bundle, "internal_name")) setPairedDeviceInternalName(name->valueString());
}

bool BXRSettingsManager::reloadWatchInfo() {
    if (!homePKGVersion().value_or("").empty() && !pairedDeviceDisplayName().value_or("").empty()) return false;
    const auto watch = link().queueWriter() ? link().queueWriter()->peerConnectedInfo() : nullptr;
    if (!watch) return true;  // and nothing to be found
    auto apply = [&](const char* app, const char* name, void (BXRSettingsManager::*handle)(const BFZDataBundle&, const BXRPath&)) {
        const BXRPath::Ref path = make<BXRPath>(watch->nodeId(), app, std::vector<std::string>{name});
        const auto item = link().dataService()->dataItemWithAppKey(*appKeyProtoForHomeApp(), path->stringValue(), false);
        if (const auto bundle = item ? item->dataBundle() : nullptr) (this->*handle)(*bundle, *path);
    };
    apply("settings", "home_info", &BXRSettingsManager::setHomeInfoFromBundle);
    apply("setup", "oem_setup_info", &BXRSettingsManager::handleSetupFromDataBundle);
    return true;
}

bool BXRSettingsManager::currentDeviceIsCircular() const { return preference(kJEUPrefTessalineIsCircular); }

bool BXRSettingsManager::homeGreaterOrEqualThanMajorVersion(int32_t majorVersion, int32_t minorVersion) const {
    const auto parts = split(homePKGVersion().value_or(""), ".");
    if (parts.size() < 2) return false;
    return std::pair(integerFromText(parts[0]), integerFromText(parts[1])) >= std::pair<int64_t, int64_t>(majorVersion, minorVersion);
}

void BXRSettingsManager::clearPreviousTessalineDeviceInformation() {
    for (auto* key : keysOfPairedWatch) setText(std::nullopt, key);
}

}  // namespace dulm
