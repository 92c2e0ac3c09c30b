#pragma once
#include "platform/url/url.h"

namespace dulm {

// What all conversion pings stand on: the phone's facts, the log, and the forms of their addresses. For any thread.

namespace ULBDevice {
bool hasIDFA();
std::optional<std::string> resettableDeviceID();  // says in the log when there is none
bool limitsAdTracking();
}  // namespace ULBDevice

namespace ULBLog {
void logPublicMessage(const std::string& message);
void logPublicMessage(const std::string& message, Class prefixingClass);
}  // namespace ULBLog

/// Names in the order of a dictionary. A list gives a pair for each element; what is neither text nor number is left out.
std::string ulb_queryParametersJoinedByString(const Dictionary& parameters, std::string_view separator);
Dictionary ulb_formattedCustomPixelDataDictionary(const Dictionary& parameters);  // "data." in front of each name
std::string ulb_percentEscape(std::string_view text);                             // a blank is "%20"
/// The first of that name; a piece with a second "=" doesn't count, and "+" stays "+".
std::optional<std::string> ulb_decodedValueForQueryParameterKey(const NSURL& url, std::string_view name);
Dictionary ulb_clickURLReferrerComponents(const NSURL& url);  // the pairs inside its "referrer"

/// The click on an advertisement that opened the application, kept for all later pings of its conversion id.
struct ULBClickReferrer {
    std::string clickID, clickString;

    static bool saveReferrerComponents(const Dictionary& components);  // false when one is missing, or a hundred ids have one already
    static std::optional<ULBClickReferrer> forKeySuffix(const std::string& suffix);
};

}  // namespace dulm
