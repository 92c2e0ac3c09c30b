/*
 * Reads and rewrites the size options that a picture's address carries, working on the address as
 * text rather than on decoded parts. DOKUArgumentsString() and DOKUURLWithArguments() first decide
 * between the two forms: isLegacyDOKUURL() counts path segments, and what it accepts is handled by
 * segment through LegacyImageURL, the rest by the last "=". The functions that request a size only
 * build a list of options, which DOKUURLWithArguments() puts in place.
 */
#include "platform_utils/images/image_service_url.h"

#include <cfloat>

#include "foundation/config/hosts.h"
#include "platform/base/text.h"
#include "platform/text/regular_expression.h"
#include "platform/text/scanner.h"

namespace dulm {

constexpr double largestSideInPixels = 3200;
constexpr size_t segmentsOfPictureId = 4;

namespace {
/// An address of the older form, as it is written: four segments, then perhaps the options, then perhaps a file's name.
struct LegacyImageURL {
    explicit LegacyImageURL(const NSURL& url) {
        const std::string& text = url.absoluteString();
        const size_t pathEnd = std::min(text.find_first_of("?#"), text.size());
        const size_t authority = text.find("//");
        // A "//" inside the query or fragment isn't taken for the start of a host; without one in
        // front, the path begins at 0.
        const size_t pathStart = std::min(authority < pathEnd ? text.find('/', authority + 2) : 0, pathEnd);
        origin = text.substr(0, pathStart);
        rest = text.substr(pathEnd);
        segments = split(text.substr(pathStart, pathEnd - pathStart), "/");
        // Read before the empty segments are erased, since the one behind a final slash is what
        // tells.
        endsInSlash = segments.back().empty();
        std::erase(segments, "");
    }
    bool beginsWith(std::string_view segment) const { return !segments.empty() && segments.front() == segment; }
    /// How many segments follow the four; negative when those aren't all there.
    int64_t extraSegments() const { return int64_t(segments.size()) - beginsWith("image") - int64_t(segmentsOfPictureId); }
    // A single extra segment is a file's name in "a/b/c/d/p.jpg" but the options in
    // "a/b/c/d/s100/": only the final slash tells them apart.
    bool hasFileName() const { return extraSegments() == 2 || (extraSegments() == 1 && !endsInSlash); }
    bool hasOptions() const { return extraSegments() == 2 || (extraSegments() == 1 && endsInSlash); }
    size_t placeOfOptions() const { return segmentsOfPictureId + beginsWith("image"); }

    std::string origin, rest;
    std::vector<std::string> segments;
    bool endsInSlash;
};
}  // namespace

bool isDOKUUrl(const NSURL& url) {
    // The host itself, and those below it that share its load.
    static const NSRegularExpression ofTheService(R"(\A(https?:)?//([a-z0-9-]+\.)*\Q)" + std::string(hosts::content) + R"(\E/)");
    // The pattern is tied to the start and needs the slash behind the host, so the host's name in
    // a query, or as the front of a longer one, doesn't match.
    return ofTheService.firstMatchInString(url.absoluteString()).has_value();
}

bool isLegacyDOKUURL(const NSURL& url) {
    const LegacyImageURL parts(url);
    // A leading "public" is taken off too: "public/a/b/c" gives 4 - 4 - 1, below 0, and so isn't
    // of the older form.
    const int64_t extra = parts.extraSegments() - parts.beginsWith("public");
    return extra >= 0 && extra <= 2;
}

// Reading

std::optional<std::string> legacyDOKUArgumentsString(const NSURL& url) {
    const LegacyImageURL parts(url);
    if (!parts.hasOptions()) return std::nullopt;
    return parts.segments[parts.placeOfOptions()];
}

std::optional<std::string> DOKUArgumentsString(const NSURL& url) {
    if (isLegacyDOKUURL(url)) return legacyDOKUArgumentsString(url);
    const size_t sign = url.absoluteString().rfind('=');
    if (sign == std::string::npos) return std::nullopt;
    return url.absoluteString().substr(sign + 1);
}

CGSize maximumDOKUImageSize(const NSURL& url) {
    CGSize size{DBL_MAX, DBL_MAX};
    // "w200-h100-s150-sw5" gives 150 by 100: s limits both sides, the smaller limit wins, and "sw"
    // is none of the three letters. A letter without a number sets no limit.
    for (auto& option : split(DOKUArgumentsString(url).value_or(""), "-")) {
        NSScanner scanner(option);
        const auto letters = scanner.scanCharactersFromSet(NSCharacterSet::letterCharacterSet());
        const double limit = scanner.scanDouble().value_or(DBL_MAX);
        if (letters == "s" || letters == "w") size.width = std::min(size.width, limit);
        if (letters == "s" || letters == "h") size.height = std::min(size.height, limit);
    }
    return size;
}

// Writing

NSURL URLByRemovingDOKUInfo(const NSURL& url) { return NSURL::fromString(url.absoluteString().substr(0, url.absoluteString().rfind('='))); }

NSURL URLByAppendingTrailingSlash(const NSURL& url) {
    return !url || url.absoluteString().ends_with('/') ? url : NSURL::fromString(url.absoluteString() + "/");
}

NSURL DOKULegacyURLWithArgumentsString(const NSURL& url, const std::string& options) {
    const LegacyImageURL parts(url);
    if (parts.extraSegments() < 0 || parts.extraSegments() > 2) return {};
    std::vector<std::string> segments = parts.segments;
    segments.resize(parts.placeOfOptions());
    if (!options.empty()) segments.push_back(options);
    // An empty last segment makes the joined path end in a slash, without which the options would
    // be read back as a file's name.
    segments.push_back(parts.hasFileName() ? parts.segments.back() : "");
    return NSURL::fromString(parts.origin + "/" + join(segments, "/") + parts.rest);
}

NSURL DOKUURLWithArguments(const NSURL& url, const std::vector<std::string>& options) {
    if (isLegacyDOKUURL(url)) return DOKULegacyURLWithArgumentsString(url, join(options, "-"));
    const NSURL plain = URLByRemovingDOKUInfo(url);
    return !plain || options.empty() ? plain : NSURL::fromString(plain.absoluteString() + "=" + join(options, "-"));
}

static std::string sizeOption(const char* letter, double pixels) {
    // The limits come before the conversion, as a double beyond int64_t can't be converted; NaN
    // comes out of fmax as 0. 150.2 gives 151, and 5000 gives 3200.
    return format("%@%zd", letter, int64_t(std::fmin(std::fmax(std::ceil(pixels), 0), largestSideInPixels)));
}

static NSURL withDimensions(const NSURL& url, CGSize size, std::vector<std::string> options) {
    options.insert(options.begin(), {sizeOption("w", size.width), sizeOption("h", size.height)});
    return DOKUURLWithArguments(url, options);
}

NSURL DOKUURLRequestingMaxSize(const NSURL& url, double size) { return DOKUURLWithArguments(url, {sizeOption("s", size)}); }
NSURL DOKUURLRequestingSmartCropToMaxSize(const NSURL& url, double size) { return DOKUURLWithArguments(url, {sizeOption("s", size), "p"}); }
NSURL DOKUURLRequestingDimensions(const NSURL& url, CGSize size) { return withDimensions(url, size, {}); }
NSURL DOKUURLRequestingExactDimensions(const NSURL& url, CGSize size) { return withDimensions(url, size, {"n"}); }
NSURL DOKUURLRequestingSmartCropToDimensions(const NSURL& url, CGSize size) { return withDimensions(url, size, {"p", "nu"}); }
NSURL DOKUURLRequestingCenteredCropToDimensions(const NSURL& url, CGSize size) { return withDimensions(url, size, {"c", "nu"}); }

}  // namespace dulm
