#pragma once
#include <string>
#include <vector>

#include "platform/base/property.h"

namespace dulm {

/// What the user chose in the phone's settings for language and region.
struct Region {
    std::string locale = "en_US";                 // a script follows a hyphen: "zh-Hans_CN"
    std::vector<std::string> languages = {"en"};  // the best liked first; with a script or country only where it matters: "zh-Hans"
    std::string timeZone = "UTC";
    friend bool operator==(const Region&, const Region&) = default;

    static Region ofThisMachine();  // its time zone; the program speaks English wherever it runs
    static Region current();        // the defaults where no process runs, as in a test of plain functions
};

/// The record of the running process: `currentRegion() = Region{.locale = "de_CH"}`. Locales, time zones, calendars and
/// formatters read it whenever they are asked, so that a change by the user counts at once. Who has shown or sent what they said hears of
/// it by these notifications, on the thread that has made the change.
Property<Region>& currentRegion();
inline constexpr const char* NSCurrentLocaleDidChangeNotification = "NSCurrentLocaleDidChangeNotification";  // or the languages
inline constexpr const char* NSSystemTimeZoneDidChangeNotification = "NSSystemTimeZoneDidChangeNotification";

}  // namespace dulm
