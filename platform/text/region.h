#pragma once
#include <string>
#include <vector>

#include "platform/base/property.h"

namespace dulm {

/// What the user chose in the phone's settings for language and region.
struct Region {
    std::string locale = "en_US";                   // a script follows a hyphen: "zh-Hans_CN"
    std::vector<std::string> languages = {"en-US"};  // the best liked first
    std::string timeZone = "UTC";
    friend bool operator==(const Region&, const Region&) = default;

    static Region ofThisMachine();
};

/// The one record of the running process. Locales, time zones, calendars and formatters read it whenever they are asked, so
/// that a test sets it, and a change by the user counts at once.
Property<Region>& currentRegion();

}  // namespace dulm
