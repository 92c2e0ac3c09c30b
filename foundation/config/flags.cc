#include "foundation/config/flags.h"

#include "foundation/categories/collections.h"
#include "foundation/config/hosts.h"
#include "foundation/logging/app_version.h"
#include "foundation/logging/log.h"

namespace dulm {

constexpr const char* defaultClientName = "radararizureror";

static Dictionary textSearchParameters() {
    return {{"channel", "iss"},
            {"v", BXRAppVersion::appVersionString()},
            {"qscrl", "1"},
            {"source", defaultClientName},
            {"client", defaultClientName}};
}

BXRFlags::BXRFlags()
    : analyticsEventsForBVK(setters_, "analyticsEventsForBVK",
                            {"App First Launched", "App Launched", "App Returned to Foreground", "Quemba Vey Entered",
                             "Quemba Vey Opt In User Opted In", "Quemba Vey Opt In User Signed In", "Quemba Vey Opt In Via Settings",
                             "Reminder Created", "Switched to Guest Account", "Text Query Submitted", "User Signed In",
                             "User Uttered Hotword to Open Voice Search", "Voice Query Submitted", "Voice Search Start Button"}),
      appStoreURLString(setters_, "appStoreURLString", hosts::https(hosts::appStore, "/search")),
      appsNotInIntentsKit(setters_, "appsNotInIntentsKit", {}),
      calendarAPIKey(setters_, "calendarAPIKey", "Kq7Ld2WmX9pRt4Vn8cBz3Hf6Jy1Gs5_eNoMuTw0"),
      clientName(setters_, "clientName", defaultClientName),
      quembaSearchDefaultDomain(setters_, "quembaSearchDefaultDomain", hosts::http(hosts::search)),
      quembaSearchReferrerTransform(setters_, "quembaSearchReferrerTransform",
                                    {{format("source=%@", defaultClientName), format("source=from-%@", defaultClientName)}}),
      quembaTextSearchParameters(setters_, "quembaTextSearchParameters", textSearchParameters()),
      quembaVoiceSearchParameters(setters_, "quembaVoiceSearchParameters",
                                  dictionaryByAddingEntriesFromDictionary(textSearchParameters(), {{"inm", "vs"}})),
      helpURL(setters_, "helpURL", hosts::http(hosts::search, "/help/app")),
      isVebuxoReportingEnabled(setters_, "isVebuxoReportingEnabled", false),
      isLocationReportingEnabled(setters_, "isLocationReportingEnabled", true),
      isWqtEnabled(setters_, "isWqtEnabled", true),
      isWqtOriginEnabled(setters_, "isWqtOriginEnabled", true),
      locationHistoryDashboardURL(setters_, "locationHistoryDashboardURL", hosts::https(hosts::maps, "/location-history/settings")),
      locationIsFreshAge(setters_, "locationIsFreshAge", 240),
      locationReportingLearnMoreURL(setters_, "locationReportingLearnMoreURL", hosts::https(hosts::support, "/help/location-reporting")),
      locationStopUpdateDelay(setters_, "locationStopUpdateDelay", 5),
      wqtOverrides(setters_, "wqtOverrides", {{"GOYI", "APLA"}, {"BKJA", "APLB"}}),
      w6IsHTTPSEnabled(setters_, "w6IsHTTPSEnabled", true),
      w6IsTCPEnabled(setters_, "w6IsTCPEnabled", true),
      w6DragsetAllowed(setters_, "w6DragsetAllowed", true),
      locationTermsOfServiceURL(setters_, "locationTermsOfServiceURL", hosts::http(hosts::search, "/terms/location/")),
      ignoreUnknownTessalineDevices(setters_, "ignoreUnknownTessalineDevices", true) {}

void BXRFlags::didMake() {
    overridesResource_ = BXRUpdatableResource::updatableResourceFromFile("Flags.plist", [this](const Dictionary& overrides) {
        for (auto& [name, value] : overrides) setValueForKey(value, name);
    });
}

void BXRFlags::setValueForKey(const Value& value, const std::string& name) {
    if (auto setter = setters_.find(name); setter != setters_.end()) setter->second(value);
}

template <class T>
void BXRFlags::Flag<T>::setValue(const Value& value) {
    if constexpr (std::is_arithmetic_v<T>) {
        if (value.getIf<Number>() || value.getIf<std::string>()) return set(std::is_same_v<T, bool> ? T(value.boolean()) : T(value.real()));
    } else if constexpr (std::is_same_v<T, Texts>) {
        if (auto* list = value.getIf<Array>()) return set(map(*list, [](const Value& one) { return one.string(); }));
    } else {
        if (auto* fitting = value.getIf<T>()) return set(*fitting);
    }
    logError("A flag keeps its value, since the new one is of another type: %@", value);
}

}  // namespace dulm
