/*
 * Picks a colour for a page's address and works out colours that go with it. Theme colours are
 * kept as text in a small persistent cache under the page's host, and webHeaderColorForURL looks
 * there first, then in the list from the updatable resource, and at last takes the standard
 * colour. The text form is written by stringForCache and read by colorFromCachedString, so the two
 * must change together.
 */
#include "ui/framework/web/header_colors.h"

#include <charconv>
#include <cmath>

#include "foundation/drawing/web_colors.h"
#include "foundation/web/url_manipulation.h"
#include "platform/base/text.h"

namespace dulm {

constexpr uint64_t themeColorCacheCapacity = 1500;  // bytes, in memory and on the disk
constexpr const char* standardHeaderColor = "4285F4";

void JEUWebHeaderColors::didMake() {
    NSObject::didMake();
    // Each call replaces the whole map; data without a "Colors" dictionary leaves it empty.
    const auto update = [this](const Dictionary& data) {
        const auto colors = data.find("Colors");
        const auto* map = colors == data.end() ? nullptr : colors->second.getIf<Dictionary>();
        domainToColorMap_ = map ? *map : Dictionary();
    };
    resource_ = BXRUpdatableResource::updatableResourceFromFile("WebHeaderColors.plist", update);
    domainThemeColorCache_ = VRNPersistentCache::sharedCacheWithName("DomainThemeColors");
    domainThemeColorCache_->setMemoryCapacity(themeColorCacheCapacity);
    domainThemeColorCache_->setDiskCapacity(themeColorCacheCapacity);
}

UIColor webHeaderColorForURL(const NSURL& url) {
    const auto& colors = JEUWebHeaderColors::sharedInstance();
    const UIColor standard = bxr_colorFromHexString(standardHeaderColor).value();
    const auto domains = bxr_subdomains(url);
    // The cache is asked for all the domains before the list is asked for one, so a cached colour
    // of a parent domain wins over a listed colour of the host itself. An entry that can't be read
    // gives the standard colour and ends the search.
    for (const std::string& domain : domains)
        if (const auto kept = colors.domainThemeColorCache()->cachedDataForKey(domain))
            return colorFromCachedString(kept->string()).value_or(standard);
    for (const std::string& domain : domains)
        if (const auto listed = colors.domainToColorMap().find(domain); listed != colors.domainToColorMap().end())
            return bxr_colorFromHexString(listed->second.string()).value_or(standard);
    return standard;
}

void cacheThemeColor(const UIColor& color, const NSURL& forURL) {
    const auto text = stringForCache(color);
    const std::string host(forURL.host());
    if (text && !host.empty()) JEUWebHeaderColors::sharedInstance().domainThemeColorCache()->storeCachedData(Data(*text), host);
}

double jeu_luminance(const UIColor& color) {
    if (const auto white = color.getWhite()) return white->white;
    const auto rgb = color.getRed();
    // The weights add up to 1, so components from 0 to 1 give a result in that range. A colour
    // with neither form counts as black.
    return rgb ? 0.3 * rgb->red + 0.59 * rgb->green + 0.11 * rgb->blue : 0;
}

UIColor progressBarColor(const UIColor& onColor) {
    constexpr double darkest = 0.15;
    // Black on all but very dark colours: the standard 4285F4 has about 0.49 and gets black, pure
    // blue has 0.11 and gets white.
    return UIColor::colorWithWhite(jeu_luminance(onColor) > darkest ? 0 : 1);
}

std::optional<std::string> stringForCache(const UIColor& color) {
    const auto rgb = color.getRed();
    if (!rgb) return std::nullopt;
    // Rounds to the nearest, so 0.5 becomes 128 and is read back as about 0.502.
    const auto byte = [](double component) { return std::lround(component * 255); };
    return format("%ld,%ld,%ld,%ld", byte(rgb->red), byte(rgb->green), byte(rgb->blue), byte(rgb->alpha));
}

std::optional<UIColor> colorFromCachedString(const std::string& text) {
    const auto parts = split(text, ",");
    if (parts.size() != 4) return std::nullopt;
    double components[4];
    for (size_t i = 0; i < 4; ++i) {
        int number = 0;
        const char* end = parts[i].data() + parts[i].size();
        // Refuses parts with other characters after the number, such as "12a". An empty part needs
        // its own check, because there the parser stops at the end at once.
        if (std::from_chars(parts[i].data(), end, number).ptr != end || parts[i].empty()) return std::nullopt;
        components[i] = number / 255.0;
    }
    return UIColor::colorWithRed(components[0], components[1], components[2], components[3]);
}

}  // namespace dulm
