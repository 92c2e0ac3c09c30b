/*
 * Changes a user's account from a second device. Location and assistant changes are built as the
 * requests a device would send, with a token for the user, and handed directly to the service's
 * answer method. Pictures and plans are set on the service objects themselves. A refused request
 * ends in fail, so a caller doesn't mistake it for a change made.
 */
#include "simulator/services/testing/other_device.h"

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "platform/storage/json.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/assistant_service.h"
#include "simulator/services/calendar_service.h"
#include "simulator/services/location_service.h"
#include "simulator/services/people_service.h"

namespace dulm::services {

// Sent with each location call as this device's own tag, and used by others to leave it out of the
// account's list.
constexpr int ownTag = 4711;

/// Straight to the service, past the faults that lie in between.
template <class S>
static std::string postFromElsewhere(Services& services, const User& user, const std::string& scope, const char* path, const char* type,
                                     std::string body) {
    // The token is for this one scope, which must be the one the called service expects.
    const std::string token = services.get<AccountsService>()->accessTokenFor(user, hosts::https(hosts::apis, "/auth/" + scope));
    const Request request({.method = "POST",
                           .target = path,
                           .fields = {{"Content-Type", type}, {"Authorization", "Bearer " + token}},
                           .body = std::move(body),
                           .host = hosts::apis,
                           .isSecure = true});
    const ServerAnswer answer = services.get<S>()->answer(request);
    if (answer.status != 200) fail("the other device is refused: " + answer.body);
    return answer.body;
}

// Locations

Value OtherDevice::callLocations(const std::string& method, Dictionary params) {
    // What each location call carries to identify the device, added here so that callers give only
    // their method's own parameters.
    params.insert({{"deviceTag", ownTag},
                   {"devicePrettyName", user_.givenName + "'s tablet"},
                   {"nlpVersion", 1},
                   {"platform", "Tablet/1/2/3/4"},
                   {"countryCode", "us"}});
    const Dictionary call{
        {"jsonrpc", "2.0"}, {"id", "elsewhere"}, {"apiVersion", "v1"}, {"method", "userlocation." + method}, {"params", params}};
    const std::string answer =
        postFromElsewhere<LocationService>(services_, user_, "userlocation.reporting", "/rpc", "application/json", *jsonFromValue(call));
    const Value result = (*valueFromJson(answer))["result"];
    // JSON-RPC can report an error inside an answer with status 200, so the result is checked as
    // well.
    if (result.isNull()) fail("the other device's call fails: " + answer);
    return result;
}

void OtherDevice::setLocationSwitch(const std::string& name, bool on) {
    // The name makes the keys: "history" gives historyEnabled here and historySource below. With
    // the largest time stamp there is, no other change can be dated later.
    const Dictionary settings{{name + "Enabled", on}, {"lastModifiedTimestampMs", std::numeric_limits<int64_t>::max()}};
    callLocations("settings.setapisettings", {{"settings", settings}, {name + "Source", "tablet"}});
}

std::vector<Value> OtherDevice::others() {
    std::vector<Value> devices;
    const Value all = callLocations("usersettings.getapiusersettings", {});
    for (const Value& device : *all["remoteDeviceInfos"].getIf<Array>())
        if (device["deviceTag"] != Value(ownTag)) devices.push_back(device);
    return devices;
}

void OtherDevice::setReportingOfOthers(bool on) {
    // One call for each device, as listed when the loop begins.
    for (const Value& device : others())
        callLocations("usersettings.setapiremotedevicesettings", {{"targetDeviceTag", device["deviceTag"]}, {"reportingEnabled", on}});
}

bool OtherDevice::doOthersReport() {
    // One reporting device is enough; with no others listed the answer is false.
    return std::ranges::any_of(others(), [](const Value& device) { return device["reportingEnabled"].boolean(); });
}

// The assistant

void OtherDevice::askAssistant(HXBRequestPayload& payload) {
    // Fills the common fields into the caller's own payload, so callers set only what they want
    // changed.
    payload.clientDescription()->setSessionId("elsewhere");
    payload.sensorSignals()->setLocale("en_US");
    postFromElsewhere<AssistantService>(services_, user_, "quembavey", "/tarnwell/v1/request", "application/x-protobuf",
                                        payload.data().string());
}

void OtherDevice::setOptedIn(bool on) {
    const auto payload = make<HXBRequestPayload>();
    payload->configurationQuery()->setOptInToTarnwell(on);
    askAssistant(*payload);
}

void OtherDevice::setWeatherCard(bool on) {
    if (!services_.get<AssistantService>()->isOptedIn(user_)) return;  // then there is no such switch
    const auto payload = make<HXBRequestPayload>();
    const auto setting = make<HXBTarnwellConfiguration_Setting>();
    setting->setKey(kJEUPrefQuembaVeyWeather);
    setting->setBoolValue(on);
    payload->configurationQuery()->tarnwellConfiguration()->settingArray().add(setting);
    askAssistant(*payload);
}

// On a web page

void OtherDevice::setPictures(bool on) { services_.get<PeopleService>()->hasPictures = on; }

// The set holds those without plans, so switching on erases the address and switching off inserts
// it. The casts give both arms of the conditional the same type.
void OtherDevice::setPlans(bool on) {
    auto calendar = services_.get<CalendarService>();
    on ? void(calendar->withoutPlans.erase(user_.email)) : void(calendar->withoutPlans.insert(user_.email));
}

}  // namespace dulm::services
