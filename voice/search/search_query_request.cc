// A query as the search gets it: address, parameters and headers.
#include <cmath>

#include "assistant/client/account_preferences.h"
#include "assistant/location/location_categories.h"
#include "assistant/location/location_manager.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "foundation/web/request_properties.h"
#include "foundation/web/url_manipulation.h"
#include "platform/system/advertising.h"
#include "platform/text/time_zone.h"
#include "platform/ui/accessibility.h"
#include "platform/ui/application.h"
#include "platform_utils/device/device.h"
#include "ui/framework/links/external_application_launcher.h"
#include "voice/search/domain_manager.h"
#include "voice/search/promotion_tracking.h"
#include "voice/search/sdch/sdch_manager.h"
#include "voice/search/search_query.h"
#include "voice/search/voice_preferences.h"
#include "voice/speech/session_config.h"

namespace dulm {

constexpr Duration searchRequestTimeout = 15s;
constexpr int64_t strictResultFilter = 1;

// Parameters

static void addLocaleToQueryParameters(Dictionary& parameters) {
    const std::string country = bxr_countryCode(NSLocale::currentLocale());
    for (const auto& [name, value] : {std::pair("hl", bxr_preferredLanguage()), std::pair("gl", country)}) {
        // Erased first, so that when the phone names no language or country, one left from the
        // address the query was read from doesn't stay.
        parameters.erase(name);
        if (!value.empty()) parameters[name] = value;
    }
    // A first guess by country: "1" for US, "0" elsewhere. It stands unless the account has a
    // server configuration with a choice of its own.
    parameters["fheit"] = country == "US" ? "1" : "0";
    const auto settings = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    if (!settings || !settings->hasServerConfiguration()) return;
    const Value chosen = settings->objectForKeyedSubscript(kJEUPrefQuembaVeyWeatherTemperature);
    if (!chosen.isNull()) parameters["fheit"] = chosen.string();
}

static void addScreenDimensionsToQueryParameters(Dictionary& parameters) {
    const UIApplication& application = UIApplication::sharedApplication();
    const CGSize statusBar = statusBarFrame(application).size();
    CGSize screen = VRNDevice::currentDevice().screenDimensions();
    // The device's sides are those of an upright screen, so a lying one swaps them: 375 by 667
    // becomes 667 by 375.
    if (application.interfaceIsLandscape) std::swap(screen.width, screen.height);
    parameters["biw"] = format("%.0f", screen.width);
    // The bar's shorter side is its thickness whichever way its frame is turned. With 20 points of
    // it, 667 gives 647.
    parameters["bih"] = format("%.0f", screen.height - std::min(statusBar.width, statusBar.height));
}

static bool searchesSafely() {
    return BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefResultFilter).int64() == strictResultFilter;
}

// Milliseconds, rounded: 1.2346 seconds are 1234.6 and become "1235", where a cast would give
// 1234.
static std::string qsubTsFromDate(Date date) { return format("%lld", std::llround(date.since1970() * 1000)); }

Dictionary JEUSearchQuery::suggestParameters() const {
    // Without the typed text the stats are left out too, even if they are set.
    if (!userTypedQuery) return {};
    Dictionary suggested{{"oq", *userTypedQuery}};
    if (assistedQueryStats) suggested["aqs"] = *assistedQueryStats;
    return suggested;
}

Dictionary JEUSearchQuery::quembaSearchParametersFromFlags() const {
    const BXRFlags& flags = BXRFlags::flags();
    return isVoiceSearchQuery ? flags.quembaVoiceSearchParameters() : flags.quembaTextSearchParameters();
}

// The order counts: the flags may replace what stands before them, and nothing that follows.
Dictionary JEUSearchQuery::quembaSearchQueryParameters() const {
    const auto& voice = JEUVoiceSearchPreferences::sharedPreferences();
    // Works on a copy: what is added here for phone and user doesn't enter the query itself, so it
    // affects neither equality nor archives and is asked anew at the next call.
    Dictionary all = parameters;
    const auto addAll = [&](const Dictionary& more) {
        for (const auto& [name, value] : more) all[name] = value;
    };

    addLocaleToQueryParameters(all);
    all["ie"] = "UTF-8";
    if (const auto spoken = voice.voiceSearchLocale(); spoken && isVoiceSearchQuery) all["spknlang"] = *spoken;
    if (submissionDate) all["qsubts"] = qsubTsFromDate(*submissionDate);
    if (!DeviceIsTablet() && searchesSafely()) all["safe"] = "active";
    if (!isPrefetch) addAll(suggestParameters());

    // These replace even the query's own parameters, q included, if a flag carries the same name.
    addAll(quembaSearchParametersFromFlags());

    all["vse"] = voice.isVoiceSearchAllowed() ? "1" : "0";
    if (const std::string wqt = JEUWQT::wqt().value_or(""); !wqt.empty()) all["wqt"] = wqt;
    all["ctzn"] = NSTimeZone::defaultTimeZone().name();
    if (!isVoiceSearchQuery) all["pbx"] = "1";
    if (requestSegmentedResponse) all["tch"] = "6";
    addScreenDimensionsToQueryParameters(all);
    addAll({{"noj", "1"}, {"ion", "0"}});
    if (JEUExternalApplicationLauncher::sharedLauncher().isMapsInstalled()) all["apps"] = "ma";
    if (UIAccessibilityIsVoiceOverRunning()) all["a11y"] = "1";
    return all;
}

// The address

NSURL JEUSearchQuery::queryURL() const {
    if (!isPrefetch) return queryURLWithPath("search");
    const NSURL url = queryURLWithPath("s");
    // Appended to the query part, so it lands before the fragment that queryURLWithPath has
    // already added. An empty address is passed through as it is.
    return url ? bxr_URLByAppendingToQuery(url, "pf=i&sns=1") : url;
}

NSURL JEUSearchQuery::queryURLWithPath(const std::string& path) const {
    // A missing q counts as empty here; a spoken query gets its address even so.
    if (isEmpty() && !isVoiceSearchQuery) return {};
    const NSURL base = bxr_baseURL(NSURL::fromString(JEUSearchDomainManager::sharedInstance()->quembaSearchBaseURLString()));
    std::string url = format("%@/%@?%@", base.absoluteString(), path, bvk_httpArgumentsString(quembaSearchQueryParameters()));
    // Joined on as it stands: escaping "a%20b" again would turn it into "a%2520b".
    if (fragment && !fragment->empty()) url += "#" + *fragment;
    return NSURL::fromString(url);
}

// The request

/// An old one would be taken for where the phone is now.
static std::shared_ptr<CLLocation> placeToTell() {
    const auto& manager = JEULocationManager::sharedLocationManager();
    return manager.hasFreshLocation() ? manager.currentLocation() : nullptr;
}

std::shared_ptr<NSMutableURLRequest> JEUSearchQuery::request() {
    auto request = make<NSMutableURLRequest>(queryURL(), searchRequestTimeout);
    // Any value but PreferCache, also an unknown number read from an archive, means loading anew.
    request->cachePolicy =
        cachePolicy == PreferCache ? NSMutableURLRequest::ReturnCacheDataElseLoad : NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    // Set at each request, to null if no place is known, so the field matches the X-Position
    // header of that request. fillFromQuery hands it to a later query, though that one's own
    // request replaces it.
    locationFromLastQueryHeader = explicitLocation ? explicitLocation : placeToTell();
    addHeadersToSearchRequest(*request, true, locationFromLastQueryHeader);
    if (requestFetcher) jeu_setSearchRequestFetcher(*request, requestFetcher);
    return request;
}

void JEUSearchQuery::addHeadersToSearchRequest(NSMutableURLRequest& request, bool includeSDCH) {
    addHeadersToSearchRequest(request, includeSDCH, placeToTell());
}

void JEUSearchQuery::addHeadersToSearchRequest(NSMutableURLRequest& request, bool includeSDCH,
                                               const std::shared_ptr<CLLocation>& location) {
    Dictionary headers = includeSDCH ? JEUSdchManager::sharedManager().additionalHeadersForRequestURL(request.URL) : Dictionary();
    headers["X-Speech-Cookie"] = PNTSessionConfig::installId();
    if (location) headers["X-Position"] = brimtaString(*location);
    // Needs both the flag and https; over plain http the identifier could be read on the way.
    if (BXRFlags::flags().isVebuxoReportingEnabled() && request.URL.scheme() == "https")
        headers["X-TLM-IAI"] = ASIdentifierManager::sharedManager().advertisingIdentifier.get();
    addHeaders(request, headers);
}

std::span<const char* const> JEUSearchQuery::relevantParams() {
    // canonicalRequestForRequest adds them in this order, so "tbm=isch&q=a" and "q=a&tbm=isch"
    // give one address. Reordering the list changes the canonical form, and a name missing from it
    // is dropped.
    static constexpr const char* names[] = {"a11y", "expnd", "filter", "nfpr", "q", "start", "stick", "tbm", "tbs"};
    return names;
}

Dictionary& JEUSearchQuery::standardQueryParameters() {
    struct StandardParameters : NSObject {
        Dictionary all;
    };
    // The caller gets a reference to the one dictionary, so a change made through it is seen by
    // later callers.
    return shared<StandardParameters>().all;
}

std::shared_ptr<NSMutableURLRequest> JEUSearchQuery::canonicalRequestForRequest(const NSURLRequest& request) {
    const std::string path = request.URL.path() == "/s" ? "/search" : request.URL.path();
    // For "//x/y" this resolves "/.//x/y", whose dot segment drops out and leaves the path "//x/y"
    // on the same host.
    NSURL url = bxr_baseURL(request.URL).resolve(path.starts_with("//") ? "/." + path : path);  // two slashes would name another host
    for (const char* name : relevantParams())
        if (const auto value = bxr_jesrValueWithKey(request.URL, name)) url = bxr_URLByAppendingQueryValue(url, *value, name);

    auto canonical = make<NSMutableURLRequest>(url);
    // Of the headers just these two stay, so requests that differ in cookies or agent still match,
    // while those from different places don't.
    for (const char* field : {"Host", "X-Position"}) canonical->setValue(request.valueForHTTPHeaderField(field), field);
    return canonical;
}

}  // namespace dulm
