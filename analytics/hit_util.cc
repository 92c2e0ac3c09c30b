/*
 * Shapes what the platform knows of the phone, its locale and its screen into strings for hits,
 * and makes ids, hashes and time spans. Nothing here keeps state, so the calls need no order; the
 * user agent takes in the language and country below.
 */
#include "analytics/hit_util.h"

#include "foundation/categories/locale_facts.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/system/device.h"
#include "platform/system/security.h"
#include "platform/text/unicode.h"

namespace dulm::DZWHitUtil {

std::string userAgentString(std::string_view product, std::string_view version) {
    const UIDevice& device = UIDevice::current();
    return format("%@/%@ (%@; U; CPU %@ %@ like Mac OS X; %@-%@)", product, version, device.model, device.systemName, device.systemVersion,
                  systemLanguage(), systemCountry());
}

std::string systemLanguage() {
    const std::string language = bxr_preferredLanguage();
    return language.empty() ? "en" : lowercaseAscii(language);
}

std::string systemCountry() { return lowercaseAscii(NSLocale::currentLocale().countryCode()); }

std::string deviceModelVersion() { return UIDevice::current().machine; }

std::string systemScreenResolution() {
    const UIDevice& device = UIDevice::current();
    // The native scale wins where the device has one. The sides are swapped only after scaling, so
    // 750 by 1334 turns into 1334x750 in landscape.
    const double scale = device.screenNativeScale.value_or(device.screenScale);
    int width = int(device.screenWidth * scale);
    int height = int(device.screenHeight * scale);
    if (UIApplication::sharedApplication().interfaceIsLandscape) std::swap(width, height);
    return format("%dx%d", width, height);
}

// Dates differ in seconds; the result is negative when `to` lies before `from`.
int64_t millisecondsElapsedFrom(Date from, Date to) { return Number((to - from) * 1000).int64(); }

// Runs from the last composed character to the first, each counted by its first UTF-16 unit alone.
// Bits 21 to 27 are folded back into the low ones; for "a" (97) they are empty, so 97 + (97 << 14)
// = 1589345 stays as it is.
uint32_t dzHash(std::string_view text) {
    if (text.empty()) return 1;
    std::vector<uint32_t> firstUnits;
    // Four bytes are enough for any one UTF-8 code point.
    for (size_t at = 0; at < text.size(); at += composedCharacterAt(text, at).length)
        firstUnits.push_back(utf16FromUtf8(text.substr(at, 4)).front());
    uint32_t hash = 0;
    for (auto unit = firstUnits.rbegin(); unit != firstUnits.rend(); ++unit) {
        hash = (hash << 6 & 0xfffffff) + *unit + (*unit << 14);
        hash ^= (hash & 0xfe00000) >> 21;
    }
    return hash;
}

std::string generateClientId() { return lowercaseAscii(makeUUID()); }

std::string hashIdfa(std::string_view idfa, std::string_view clientId) { return lowercaseHex(md5(format("%@:%@", idfa, clientId))); }

}  // namespace dulm::DZWHitUtil
