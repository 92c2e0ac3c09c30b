/*
 * Keeps the location readings of users' phones and the switches that decide whether they are
 * taken. Each call is first checked for what it tells of its phone, then finds or creates the
 * account and the device, and goes on to one of five methods. A time stamp on the account ties
 * them together: every change of a switch moves it forward, phones send back the one they know,
 * and a difference tells them that their settings are out of date. A restriction or a forced
 * source overrides the ordinary answers.
 */
#include "simulator/services/location_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm::services {

constexpr size_t largestBatch = 60;
constexpr double secondsOfADay = 86400;

static int64_t millisecondsNow() { return int64_t(Date::now().since1970() * 1000); }

// The prefix is cut off before call() compares names: "userlocation.reports.reportapibatch"
// arrives there as "reports.reportapibatch".
LocationService::LocationService(Services& all)
    : JSONRPCService(all, "locations", {hosts::apis, "userlocation.", hosts::https(hosts::apis, "/auth/userlocation.reporting")}) {}

/// Each change has a time of its own: by that, phones tell whether they know the latest.
void LocationService::stamp(Account& account) { account.changed = std::max(millisecondsNow(), account.changed + 1); }

void LocationService::switchReporting(const User& user, bool on) {
    Account& account = accounts_[user.email];
    // Remembered for devices that show up later: call() gives them this value when it first sees
    // their tag.
    account.reportsFromNewDevices = on;
    for (auto& [tag, device] : account.devices) device.isReporting = on;
    // The stamp grows even within one millisecond: if it is 1000 and the clock still says 1000, it
    // becomes 1001.
    stamp(account);
}

bool LocationService::isReporting(const User& user) {
    // Looking up an unknown user creates an empty account for him. Its stamp stays 0 until the
    // first call or change.
    const auto& devices = accounts_[user.email].devices;
    return std::any_of(devices.begin(), devices.end(), [](auto& one) { return one.second.isReporting; });
}

void LocationService::addDevice(const User& user, int64_t tag, std::string name) {
    // A tag that is already known is replaced as a whole, its times included.
    accounts_[user.email].devices[tag] = {.name = std::move(name), .isReporting = true};
}

Value LocationService::kept() const {
    Dictionary all;
    for (const auto& [email, account] : accounts_) {
        Array reporting;
        for (const auto& [tag, device] : account.devices)
            if (device.isReporting) reporting.emplace_back(tag);
        // The stamp is kept along with the switches, so that after a restart it still agrees with
        // what the phones remember.
        all.emplace(email, Dictionary{{"history", account.hasHistory}, {"reporting", reporting}, {"changed", account.changed}});
    }
    return all;
}

void LocationService::restore(const Value& switches) {
    const auto* all = switches.getIf<Dictionary>();
    // Anything but a dictionary counts as empty and restores nothing.
    for (const auto& [email, kept] : all ? *all : Dictionary()) {
        Account& account = accounts_[email];
        account.hasHistory = kept["history"].boolean();
        account.changed = kept["changed"].int64();
        const auto* reporting = kept["reporting"].getIf<Array>();
        // Creates the device with its switch on and without a name; its next call brings the name.
        for (const Value& tag : reporting ? *reporting : Array()) account.devices[tag.int64()].isReporting = true;
    }
}

// A tag must be a number other than 0 that fits in 32 bits with its sign. 2147483648 would turn
// into -2147483648 in the cast, so it differs and is refused.
static bool isDeviceTag(const Value& tag) { return tag.getIf<Number>() && tag.int64() != 0 && tag.int64() == int32_t(tag.int64()); }

/// The first of what every call tells of its phone that is missing or wrong.
static std::string mistakeIn(const Value& params) {
    if (!isDeviceTag(params["deviceTag"])) return "deviceTag";
    if (params["nlpVersion"].int64() < 1) return "nlpVersion";
    if (split(params["platform"].string(), "/").size() != 5) return "platform";
    // One hint at the country is enough, whichever of the four it is. If all are missing, the
    // mistake goes by the name of the first.
    const bool hasCountry = !params["countryCode"].isNull() || !params["mobileCountryCode"].isNull() ||
                            !params["mobileNetworkCode"].isNull() || !params["previousServerLegalCountryCode"].isNull();
    return hasCountry ? "" : "countryCode";
}

Result<Value> LocationService::call(const std::string& email, const std::string& method, const Value& params) {
    if (const std::string mistake = mistakeIn(params); !mistake.empty()) return invalid(mistake);
    Account& account = accounts_[email];
    if (account.changed == 0) stamp(account);  // newer than what phones know from before a restart
    // A known device stays as it is; only a new one takes the account's default. The reference
    // remains good while other devices are added, since a map doesn't move its entries.
    Device& device =
        account.devices.try_emplace(params["deviceTag"].int64(), Device{.isReporting = account.reportsFromNewDevices}).first->second;
    device.name = params["devicePrettyName"].string();

    if (method == "reports.reportapibatch") return takeBatch(account, device, params);
    if (method == "settings.getapisettings") return settingsOf(account, device);
    if (method == "settings.setapisettings") return changeSettings(account, device, params);
    if (method == "usersettings.getapiusersettings") return userSettingsOf(account, device);
    if (method == "usersettings.setapiremotedevicesettings") return changeDevice(account, device, params);
    return unknownMethod();
}

// Locations

static bool isReading(const Value& reading) {
    const Value& location = reading["location"];
    // The reading's time is in milliseconds, the age in seconds. It may lie up to a second ahead
    // of the server's clock and less than two days behind it.
    const double age = Date::now().since1970() - reading["timestampMs"].real() / 1000;
    // Coordinates are degrees times ten million: 47.5 degrees is 475000000. Even the bound for the
    // longitude, 1800000000, fits in an int.
    return location["latitudeE7"].getIf<Number>() && std::abs(location["latitudeE7"].int64()) <= 90 * 10'000'000 &&
           location["longitudeE7"].getIf<Number>() && std::abs(location["longitudeE7"].int64()) <= 180 * 10'000'000 &&
           location["horizontalAccuracyMeters"].getIf<Number>() && reading["readingInfo"].getIf<Dictionary>() && age > -1 &&
           age < 2 * secondsOfADay;
}

Result<Value> LocationService::takeBatch(Account& account, Device& device, const Value& params) {
    const auto* readings = params["batch"]["locationReadings"].getIf<Array>();
    // One bad reading refuses the whole batch, so a batch is never stored in part.
    if (!readings || readings->empty() || readings->size() > largestBatch || !std::all_of(readings->begin(), readings->end(), isReading))
        return invalid("batch");
    // The phone's clock may be off by a day at most, which is 86400000 milliseconds.
    if (std::abs(params["deviceTimeMs"].int64() - millisecondsNow()) > 1000 * secondsOfADay) return invalid("deviceTimeMs");
    if (!params["settingsLastKnownTimestampMs"].getIf<Number>()) return invalid("settingsLastKnownTimestampMs");
    // From here on the call is well formed, but nothing is stored as long as a source is forced.
    // The reply then has settings and no count.
    if (!source_.empty()) return Value(Dictionary{{"settings", settingsOf(account, device, source_)}});
    // The phone believes that it may report, and the account says otherwise. The settings in the
    // reply put it right; for a restricted account settingsOf() replaces this source with
    // "restricted".
    if (!account.restriction.empty() || !device.isReporting)
        return Value(Dictionary{{"settings", settingsOf(account, device, "concurrentUpdate")}});

    // The insertion fails if the account has seen this ID before. The readings are then skipped,
    // but the reply counts them as stored, so a phone that missed the first answer can stop
    // sending.
    if (account.batches.insert(callID()).second) {
        for (const Value& reading : *readings) {
            Dictionary kept = *reading.getIf<Dictionary>();
            kept["deviceTag"] = params["deviceTag"];
            account.locations.push_back(std::move(kept));
        }
        device.lastReport = millisecondsNow();
        say(readings->size() == 1 ? "a location has come" : format("%d locations have come", readings->size()));
    }
    Dictionary reply{{"historicalLocationsStored", readings->size()}};
    // Settings are added only if the phone knows another stamp than the current one.
    if (params["settingsLastKnownTimestampMs"].int64() != account.changed) reply["settings"] = settingsOf(account, device);
    return Value(reply);
}

// Settings

Value LocationService::settingsOf(const Account& account, const Device& device, std::string source) const {
    Dictionary settings{{"lastModifiedTimestampMs", account.changed},
                        {"legalCountryCode", "us"},
                        {"source", source_.empty() ? std::move(source) : source_}};
    // With the source "noData" both switches are left out, even those that are on.
    for (const auto& [key, isOn] : {std::pair("reportingEnabled", device.isReporting), std::pair("historyEnabled", account.hasHistory)})
        if (isOn && source_ != "noData") settings.emplace(key, true);  // what is off may be left out
    // Comes last, because a restriction wins over the caller's source and the forced one alike.
    if (!account.restriction.empty()) {
        settings["source"] = "restricted";
        settings["userRestriction"] = account.restriction;
    }
    return settings;
}

/// A change is only taken from somebody who knows the settings as they are, or who says that he wants it whatever they are.
Result<Value> LocationService::changeSettings(Account& account, Device& device, const Value& params) {
    const Value& wanted = params["settings"];
    // Each row joins the name of a switch, the parameter that must say where its change came from,
    // and the place where it is stored.
    const std::pair<const char*, std::pair<const char*, bool*>> switches[] = {
        {"reportingEnabled", {"reportingSource", &device.isReporting}}, {"historyEnabled", {"historySource", &account.hasHistory}}};
    // A switch and its source come together or not at all. Both rows are checked before anything
    // is written, so a refused call changes neither switch.
    for (const auto& [key, place] : switches)
        if (wanted[key].isNull() != params[place.first].isNull()) return invalid(place.first);
    const int64_t known = wanted["lastModifiedTimestampMs"].int64();
    // The largest 64-bit number stands for "whatever they are". With any other outdated stamp the
    // phone gets the current settings back and can decide again.
    if (known != account.changed && known != std::numeric_limits<int64_t>::max()) return settingsOf(account, device, "concurrentUpdate");
    // Not an error: the answer names the restriction or the forced source, and the switches stay
    // as they were.
    if (!account.restriction.empty() || !source_.empty()) return settingsOf(account, device);

    for (const auto& [key, place] : switches)
        if (!wanted[key].isNull()) *place.second = wanted[key].boolean();
    // Must come before the answer is made, so that the phone learns the new stamp and its next
    // change isn't taken for an outdated one.
    stamp(account);
    ++changes_;
    return settingsOf(account, device);
}

// Devices

Value LocationService::userSettingsOf(const Account& account, const Device& asking) const {
    Array devices;
    // The asking device is in this list as well; its switch also appears in the settings beside
    // it.
    for (const auto& [tag, device] : account.devices)
        devices.push_back(Dictionary{{"deviceTag", tag},
                                     {"devicePrettyName", device.name},
                                     {"reportingEnabled", device.isReporting},
                                     {"isRestricted", false},
                                     {"lastModifiedTimestampMs", device.changed},
                                     {"lastReportTimestampMs", device.lastReport}});
    return Dictionary{{"settings", settingsOf(account, asking)}, {"remoteDeviceInfos", devices}};
}

Result<Value> LocationService::changeDevice(Account& account, const Device& asking, const Value& params) {
    // find() rather than [], which would create a device for a mistyped tag.
    const auto device = account.devices.find(params["targetDeviceTag"].int64());
    if (device == account.devices.end()) return notFound();
    // Without this check a missing value could pass for "off".
    if (!params["reportingEnabled"].getIf<Number>()) return invalid("reportingEnabled");
    device->second.isReporting = params["reportingEnabled"].boolean();
    stamp(account);
    // The device takes the account's new stamp, so this has to follow stamp().
    device->second.changed = account.changed;
    ++changes_;
    // If a device switches itself, "asking" is the same entry of the map, and the answer already
    // shows the change.
    return Value(Dictionary{{"userSettings", userSettingsOf(account, asking)}});
}

Value LocationService::report() const {
    // Counts what is stored, so a batch that was sent twice counts once.
    size_t locations = 0;
    for (const auto& [email, account] : accounts_) locations += account.locations.size();
    return Dictionary{{"locations", locations}, {"changes", changes_}};
}

}  // namespace dulm::services
