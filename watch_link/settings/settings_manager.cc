/*
 * Keeps a table of switches that phone and watch share and carries their values both ways. A
 * changed preference, locale or clock arrives as a notification, moves to the main queue and ends
 * in updateItemOnWearable, which mirrors a data item. An item from the watch goes through
 * takeInSettings, which sets the preferences and then raises a stored mark. On connection that
 * mark tells which items were missed, and they are taken in before the phone's own values go out.
 * The time travels in messages instead of items.
 */
#include "watch_link/settings/settings_manager.h"

#include "foundation/categories/locale_facts.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/app_version.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/text/region.h"
#include "platform/text/time_zone.h"
#include "watch_link/data/data_service.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/rpc/rpc_dispatcher.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"
#include "watch_link/wearable_service.h"

namespace dulm {

using Util = BXRDataBundleUtil;

constexpr const char* lastSettingsItemKey = "BXRLastSettingsItem";  // the number of the last one that the preferences agree with

constexpr const char* package = "com.quemba.brisken.tessaline.settings";  // the watch's settings application
static std::string featurePathForSuffix(const std::string& suffix) { return package + ("." + suffix); }

constexpr const char *commandField = "settings.COMMAND", *homeTimeField = "settings.HOME_TIME", *timeZoneField = "settings.TIME_ZONE";
// The numbers that the phone sends; 1 and 3 come from the watch and stand in
// settings_rpc_listener.cc. The exchange runs 0 from the phone, 1 with the watch's time, then 2
// with that time and the phone's.
enum TimeCommand : int32_t { SendYourTime = 0, ThisIsThePhonesTime = 2 };

static BXRWearableService& link() { return BXRWearableService::sharedInstance(); }

// A new switch is a row here, and its place and words in Preferences.plist. The simulated watch has a table of its own
// (simulator/watch/apps/settings.h), and docs/radio.md lists the items for whoever writes another one. A key that is used nowhere else
// stands in the row itself.

using Switch = BXRSharedSwitch;
constexpr const char* generalItem = "SETTINGS";
// Several rows may name the same item; their fields then travel in one bundle. A single row with
// MadeByWatch is enough for the whole item to be treated as the watch's.
constexpr Switch switches[] = {
    {kJEUPrefTessalineCardPreviews, generalItem, "settings.PEEK_PRIVACY_MODE", Switch::OffAsNumber, Switch::MadeByPhone},
    {kJEUPrefTessalineTiltToWake, "TILT_TO_WAKE", "settings.TILT_TO_WAKE", Switch::On, Switch::MadeByPhone},
    {kJEUPrefTessalineAlwaysOnScreen, "SETTINGS_SCREEN_ALWAYS_ON", "settings.DISABLE_DOZE", Switch::Off, Switch::MadeByWatch},
};
std::span<const Switch> BXRSettingsManager::sharedSwitches() { return switches; }

static bool preference(const char* key) { return BXRUserPreferences::defaultUserPreferences().valueForKey(key).boolean(); }
static void setPreference(bool value, const char* key) { BXRUserPreferences::defaultUserPreferences().setValue(value, key); }

static Util::Field fieldOfSwitch(const Switch& one) {
    // The comparison turns the value round for Off and OffAsNumber: a preference of true gives
    // true == false, so false or 0 is sent. With On it passes unchanged.
    const bool value = preference(one.preference) == (one.says == Switch::On);
    return one.says == Switch::OffAsNumber ? Util::buildIntFieldWithName(one.field, value)
                                           : Util::buildBooleanFieldWithName(one.field, value);
}

// The inverse of fieldOfSwitch, and the two must change together, or a value would flip on its way
// there and back. DISABLE_DOZE true gives true == false, so the always-on screen is off.
static bool isSwitchedOn(const Switch& one, const BFZDataBundle_Field& field) {
    return (one.says == Switch::OffAsNumber ? uint32Value(field) != 0 : boolValue(field)) == (one.says == Switch::On);
}

// Settings for the watch

bool BXRSettingsManager::isPhoneSetIn24HourFormat() { return !bxr_usesTwelveHourClockFormat(NSLocale::currentLocale()); }

static std::vector<Util::Field> switchesOfItem(const std::string& item) {
    std::vector<Util::Field> fields;
    for (auto& one : switches)
        if (one.item == item) fields.push_back(fieldOfSwitch(one));
    return fields;
}

static std::vector<Util::Field> generalSettings() {
    logInfo("Updating wearable time zone setting to '%@' #settings", NSTimeZone::defaultTimeZone().name());
    // "de-CH" gives the language de and the country CH. A bare "de" has no second part, so the
    // country is taken from the locale.
    const auto language = split(bxr_preferredLanguage(), "-");
    const std::string country = language.size() > 1 ? language[1] : bxr_countryCode(NSLocale::currentLocale());
    std::vector fields{Util::buildStringFieldWithName("settings.locale.LANGUAGE", language[0]),
                       Util::buildStringFieldWithName("settings.locale.COUNTRY", country),
                       Util::buildBooleanFieldWithName("settings.IS_24_HOUR", BXRSettingsManager::isPhoneSetIn24HourFormat()),
                       Util::buildStringFieldWithName(timeZoneField, NSTimeZone::defaultTimeZone().name())};
    // The bundle is built anew and holds the whole item, so the switches that live in the general
    // item have to go along with the locale and the time zone.
    for (auto& field : switchesOfItem(generalItem)) fields.push_back(field);
    fields.push_back(Util::buildStringFieldWithName("settings.locale.VARIANT", ""));
    fields.push_back(Util::buildStringFieldWithName("settings.ALT_COMPANION_VERSION", BXRAppVersion::appVersionString()));
    return fields;
}

// Reads the watch's item, gives new values to the switches' fields that are in it and mirrors it
// under the path it had. Fields that aren't there are not added, and without an item or a bundle
// nothing is written.
static void changeWatchsItem(const std::string& item) {
    const auto records = link().dataService()->itemsOf({"/settings/" + featurePathForSuffix(item)});
    if (records.empty()) return;
    if (records.size() > 1) logError("Found more than one item of %@ #settings", item);
    const auto bundle = records[0]->dataItem()->dataBundle();
    if (!bundle) return;
    for (auto& field : switchesOfItem(item))
        if (const auto present = fieldForFieldName(*bundle, field->name())) present->setTypedValue(field->typedValue());
    mirrorItem(records[0]->dataItem()->path(), *bundle);
}

// Writes one item as the preferences are now. Without a connection it does nothing and remembers
// nothing; updateAllSettingsOnConnection makes up for that by going through the whole table.
static void updateItemOnWearable(const std::string& item) {
    if (link().connectionState() != BXRConnectionStateConnected) return;
    const auto makesIt = [&](const Switch& one) { return one.item == item && one.maker == Switch::MadeByWatch; };
    if (std::any_of(std::begin(switches), std::end(switches), makesIt)) return changeWatchsItem(item);
    const auto watch = link().wireProcessor()->connectOfPeer();
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray(item == generalItem ? generalSettings() : switchesOfItem(item));
    // For a node called watch, the general item's path ends in ".SETTINGS/watch". While the peer
    // is unknown, nothing follows the last slash.
    mirrorItem(format("/settings/%@/%@", featurePathForSuffix(item), watch ? watch->nodeId() : ""), *bundle);
}

/// An item is on the disk a little before the preferences that go with it. A program that died in between, or whose disk refused them,
/// would put the watch's switch back.
void BXRSettingsManager::takeInWhatWasMissed() {
    // Read once, before the loop, because takeInSettings raises the stored mark. With a mark of 40
    // and items 43 and 41 in that order, both are taken in; read anew, the mark would be 43 and 41
    // would be skipped.
    const Value known = NSUserDefaults::standardUserDefaults().objectForKey(lastSettingsItemKey);
    if (known.isNull()) return;
    for (const auto& record : link().dataService()->itemsOf({"/settings/" + featurePathForSuffix("")}))
        if (record->seqId() > known.int64()) takeInSettings(*record);
}

void BXRSettingsManager::updateAllSettingsOnConnection() {
    reloadWatchInfo();
    // This has to come before the writing below, or a preference that missed the watch's last
    // change would put the old value back.
    takeInWhatWasMissed();
    std::set<std::string> done;
    for (auto& one : switches)
        if (done.insert(one.item).second) updateItemOnWearable(one.item);
}

void BXRSettingsManager::updateGeneralSettingsOnWearable() { updateItemOnWearable(generalItem); }

// What changes on the phone

void BXRSettingsManager::didMake() {
    auto observe = [this](const char* name, std::function<void(const NSNotification&)> handle) {
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this, handle](const NSNotification& notification) {
            // The closure holds a copy of the notification, since the handler runs later, when the
            // poster may have gone on.
            mainQueue()->perform(weakly(this, [handle, notification] { handle(notification); }));
        });
    };
    observe(kJEUPrefDidChangeNotification, [](const NSNotification& notification) {
        for (auto& one : switches)
            if (Value(notification.userInfo)[kJEUPref] == one.preference) updateItemOnWearable(one.item);
    });
    observe(kJEUTessalineDidReceivePollingRequest, [this](auto&) { sendRequestForTimeSyncRequest(); });
    observe(kJEUTessalineDidReceiveTimeZoneSettingsRequestNotification, [this](auto&) { updateGeneralSettingsOnWearable(); });
    observe(NSCurrentLocaleDidChangeNotification, [this](auto&) { updateGeneralSettingsOnWearable(); });
    // Such a change can touch the zone as well as the clock, so the general item is written and
    // the exchange of times is started too.
    observe(UIApplicationSignificantTimeChangeNotification, [this](auto&) {
        updateGeneralSettingsOnWearable();
        sendRequestForTimeSyncRequest();
    });
}

// The time

static void sendTimeMessage(const BFZDataBundle& bundle) {
    if (const auto& calls = link().rpcService())
        calls->sendMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode, "/settings/rpc", bundle.data());
}

// The first step of the exchange, which carries no time yet. The phone's time goes out when the
// watch answers and BXRSettingsRpcListener calls sendTimeToWatchWithHomeTime.
void BXRSettingsManager::sendRequestForTimeSyncRequest() {
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(Util::buildIntFieldWithName(commandField, SendYourTime));
    sendTimeMessage(*bundle);
}

void BXRSettingsManager::sendTimeToWatchWithHomeTime(int64_t homeTime) {
    // Cut to whole seconds first, then turned into milliseconds: 1700000000.9 becomes
    // 1700000000000.
    const int64_t now = int64_t(Date::now().since1970()) * 1000;
    const std::string timeZone = NSTimeZone::defaultTimeZone().name();
    logInfo("Updating time on wearable to %ld, timezone to %@ #settings", now, timeZone);
    auto bundle = make<BFZDataBundle>();
    bundle->setFieldArray(
        {Util::buildLongFieldWithName(homeTimeField, homeTime), Util::buildIntFieldWithName(commandField, ThisIsThePhonesTime),
         Util::buildLongFieldWithName("settings.COMPANION_TIME", now), Util::buildStringFieldWithName(timeZoneField, timeZone)});
    sendTimeMessage(*bundle);
}

// What the watch has set. A preference that changes by it is written back to the watch, which has it already.

void BXRSettingsManager::takeInSettings(const BXRDataItemRecord& record) {
    const auto path = BXRPath::pathWithString(record.dataItem()->path());
    const auto bundle = record.dataItem()->dataBundle();
    // The preferences come first and the mark after them: a program that dies in between finds the
    // item still above the mark and takes it in again. An item without a path or bundle raises the
    // mark too, so it isn't tried again at the next connection.
    if (path && bundle) setSettingsFromDataBundle(*bundle, *path);
    preferencesAgreeWith(record);
}

void BXRSettingsManager::preferencesAgreeWith(const BXRDataItemRecord& item) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // The mark never goes down: after 43, an item numbered 41 leaves it at 43. An absent key reads
    // as 0.
    defaults.setObject(std::max(item.seqId(), defaults.integerForKey(lastSettingsItemKey)), lastSettingsItemKey);
}

void BXRSettingsManager::setSettingsFromDataBundle(const BFZDataBundle& bundle, const BXRPath& path) {
    const std::string feature = path.firstDataComponent();
    bool isKnown = feature == "sync_completed";
    for (auto& one : switches)
        if (feature == featurePathForSuffix(one.item)) {
            // A missing field leaves the preference as it is, though the item still counts as
            // known. The loop goes on after a match, because another row may name the same item.
            if (const auto field = fieldForFieldName(bundle, one.field)) setPreference(isSwitchedOn(one, *field), one.preference);
            isKnown = true;
        }
    if (feature == "home_info")
        setHomeInfoFromBundle(bundle);
    else if (!isKnown)
        logError("Received unrecognized settings bundle #settings");
}

// What the phone knows of its watch

void BXRSettingsManager::updateHomePKGVersion(const std::optional<std::string>& version) {
    // Stored before the post, so that an observer who asks homePKGVersion() already gets the new
    // one.
    setText(version, homePKGVersionKey);
    NSNotificationCenter::defaultCenter().post(kTessalineSettingsUpdatedHomePKGNotification,
                                               version ? make<Boxed<std::string>>(*version) : nullptr);
}

void BXRSettingsManager::clearHomePKGVersion() { updateHomePKGVersion(std::nullopt); }

void BXRSettingsManager::setHomeInfoFromBundle(const BFZDataBundle& bundle) {
    setPreference(valueInBundle(bundle, "IS_CIRCULAR")->valueBoolean(), kJEUPrefTessalineIsCircular);
    if (const auto version = Util::extractFieldFromDataBundle(bundle, "HOME_VERSION_NAME")) updateHomePKGVersion(version->valueString());
}

void BXRSettingsManager::handleSetupFromDataBundle(const BFZDataBundle& bundle) {
    if (const auto name = Util::extractFieldFromDataBundle(bundle, "product_name")) setPairedDeviceDisplayName(name->valueString());
    if (const auto name = Util::extractFieldFromDataBundle(bundle, "internal_name")) setPairedDeviceInternalName(name->valueString());
}

bool BXRSettingsManager::reloadWatchInfo() {
    // The search ends here if version and display name are both known. If either is absent or
    // empty, both items are read, and the internal name comes along with the setup item.
    if (!homePKGVersion().value_or("").empty() && !pairedDeviceDisplayName().value_or("").empty()) return false;
    const auto watch = link().queueWriter() ? link().queueWriter()->peerConnectedInfo() : nullptr;
    if (!watch) return true;  // and nothing to be found
    const auto bundleOfWatch = [&](const char* path) {
        const auto item = link().dataService()->dataItemWithAppKey(*appKeyProtoForHomeApp(), "dulm://" + watch->nodeId() + path, false);
        return item ? item->dataBundle() : nullptr;
    };
    if (const auto homeInfo = bundleOfWatch("/settings/home_info")) setHomeInfoFromBundle(*homeInfo);
    if (const auto setup = bundleOfWatch("/setup/oem_setup_info")) handleSetupFromDataBundle(*setup);
    return true;
}

bool BXRSettingsManager::currentDeviceIsCircular() const { return preference(kJEUPrefTessalineIsCircular); }

bool BXRSettingsManager::homeGreaterOrEqualThanMajorVersion(int32_t majorVersion, int32_t minorVersion) const {
    const auto parts = split(homePKGVersion().value_or(""), ".");
    if (parts.size() < 2) return false;
    // Compared as numbers, the major one first: 1.10 is at least 1.4 because 10 is more than 4,
    // which a comparison of texts would deny. Further parts are not looked at.
    return std::pair(integerFromText(parts[0]), integerFromText(parts[1])) >= std::pair<int64_t, int64_t>(majorVersion, minorVersion);
}

void BXRSettingsManager::clearPreviousTessalineDeviceInformation() {
    // The version of the home application isn't among these keys, so it outlives this call;
    // clearHomePKGVersion takes it away.
    for (auto* key : keysOfPairedWatch)
        if (std::string_view(key) != connectedDeviceUUIDKey) setText(std::nullopt, key);
}

}  // namespace dulm
