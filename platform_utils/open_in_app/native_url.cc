/*
 * Decides what a link becomes outside the application and whether something on the phone takes it.
 * A link that is no web link is kept; a web link goes through the wanted rewriting rules in order,
 * and the first that gives a URL wins. The constructor then looks the scheme up among the phone's
 * own handlers and asks the system about the rest.
 */
#include "platform_utils/open_in_app/native_url.h"

#include "foundation/config/hosts.h"
#include "foundation/web/url_classification.h"
#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/system/device.h"

namespace dulm {

constexpr const char *videoHosts[] = {"strovia.", "www.strovia."}, *makersMapsPrefix = "maps.quemba.", *makersLabel = "quemba.";

std::optional<VRNNativeURL> VRNNativeURL::nativeURL(const NSURL& url, unsigned rewriteURLsForURLTypes) {
    if (!url) return std::nullopt;
    if (!isWebLink(url)) return VRNNativeURL(url);
    // The order settles a link that two rules would take: maps before video before the store. A
    // rule whose bit isn't set isn't run.
    const std::pair<URLTypes, NSURL (*)(const NSURL&)> rules[] = {{MapsURLs, mapsURL}, {VideoURLs, stroViaURL}, {StoreURLs, iTunesURL}};
    for (const auto& [type, rewritten] : rules)
        if (const NSURL native = rewriteURLsForURLTypes & type ? rewritten(url) : NSURL()) return VRNNativeURL(native);
    return std::nullopt;
}

NSURL VRNNativeURL::mapsURL(const NSURL& url) {
    if (url.scheme() == "maps") return url;
    if (url.scheme() != "http" && url.scheme() != "https") return {};
    const std::string path = url.path();
    const bool onMapsHost = url.host().starts_with(makersMapsPrefix) && (path == "/maps" || path == "/" || path.empty());
    const bool onMakersHost = url.host().find(makersLabel) != std::string_view::npos && (path == "/local" || path == "/maps");
    // The query is carried over unchanged: "?q=cafe" becomes "maps:q=cafe", and no query leaves
    // "maps:".
    return onMapsHost || onMakersHost ? NSURL::fromString("maps:" + std::string(url.query())) : NSURL();
}

NSURL VRNNativeURL::stroViaURL(const NSURL& url) {
    if (url.scheme() == "strovia") return url;
    const bool onVideoHost =
        std::any_of(std::begin(videoHosts), std::end(videoHosts), [&](auto* host) { return url.host().starts_with(host); });
    if (url.scheme() != "http" || !onVideoHost || url.path() != "/watch") return {};
    const std::string_view query = url.query();
    const size_t at = query.find("v=");
    if (at == std::string_view::npos) return {};
    const std::string_view id = query.substr(at + 2);
    // For "feature=x&v=abc123&t=5" the rest after "v=" is "abc123&t=5", cut at "&" to "abc123".
    // With no separator, npos makes substr take it whole.
    return NSURL::fromString("strovia:" + std::string(id.substr(0, id.find_first_of("&;"))));
}

NSURL VRNNativeURL::iTunesURL(const NSURL& url) { return isAppStorePage(url) ? url : NSURL(); }

bool VRNNativeURL::isMediaURL(const NSURL& url) {
    constexpr const char* endings[] = {".3g2", ".3gp", ".amr", ".mov", ".mp3", ".mp4", ".wav"};
    const std::string path = url.path();
    return std::any_of(std::begin(endings), std::end(endings), [&](auto* ending) { return path.ends_with(ending); });
}

std::map<std::string, std::string, std::less<>> VRNNativeURL::applicationHandlers() {
    std::map<std::string, std::string, std::less<>> names{
        {"http", "Safari"},  {"https", "Safari"}, {"file", "Safari"}, {"tel", "Phone"},        {"maps", "Maps"},
        {"sms", "Messages"}, {"mms", "Messages"}, {"mailto", "Mail"}, {"itms-apps", "iTunes"}, {"itmss", "iTunes"},
    };
    // Below version 6 StroVia counts as the phone's own; later its scheme has to be asked about
    // like that of another application.
    if (realFromText(UIDevice::current().systemVersion) < 6) names["strovia"] = "StroVia";
    return names;
}

VRNNativeURL::VRNNativeURL(const NSURL& url) : url(url) {
    const auto handlers = applicationHandlers();
    const auto known = handlers.find(url.scheme());
    if (known != handlers.end()) applicationName = known->second;
    // A hit among the handlers spares the question to the system. The answer is taken once, so an
    // application installed later doesn't change it.
    hasRegisteredHandler = known != handlers.end() || UIApplication::sharedApplication().canOpenURL(url.absoluteString());
}

}  // namespace dulm
