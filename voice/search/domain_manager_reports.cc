// Reports of search pages that haven't loaded. They tell the service whether it is TLS alone that a network breaks.
#include "analytics/gateway/analytics.h"
#include "analytics/gateway/network_monitor.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/logging/app_version.h"
#include "foundation/web/url_manipulation.h"
#include "net/loader/vidud.h"
#include "voice/search/domain_manager.h"

namespace dulm {

constexpr double leastSecondsBetweenSpdyResets = 600;
constexpr uint64_t secondsOfABucket = 10;

// Only pages under "/search" are reported. If the report itself fails, it is tried once more: in
// plain HTTP with another ct for a page that was secure, or with "iostlmhttpfailed2" for one that
// wasn't.
void JEUSearchDomainManager::searchFetchFailedForURL(const NSURL& url, bool loadedByWebView, int64_t code, int64_t HTTPStatus) {
    if (url.path() != "/search") return;
    const bool wasSecure = url.scheme() == "https";
    const char* ct = wasSecure ? "iostlmsslfailedssl" : "iostlmhttpfailed";
    const std::string report =
        reportURLForFetchFailWithCt(ct, code, HTTPStatus, loadedByWebView, url.path(), queryValueWithKey(url, "tbm"));
    sendSearchFetchFailedReport(report, weakly(this, [this, report, wasSecure, code](const NSError& error) {
                                    if (!error) return;
                                    if (wasSecure) return sendReportInTheClear(report, code, error.code());
                                    sendSearchFetchFailedReport(replaceAll(report, "iostlmhttpfailed", "iostlmhttpfailed2"),
                                                                [](const NSError&) {});
                                }));
}

void JEUSearchDomainManager::sendReportInTheClear(const std::string& url, int64_t codeOfPage, int64_t codeOfReport) {
    std::string report = replaceAll(replaceAll(url, "https://", "http://"), "iostlmsslfailedssl", "iostlmsslfailed");
    // The code of the failed report is added only where it differs from the page's: a page that
    // failed with -1001 and a report with -1200 give "&sslCode=-1200".
    if (codeOfReport != codeOfPage) report += format("&sslCode=%zd", codeOfReport);
    sendSearchFetchFailedReport(report, weakly(this, [this](const NSError& error) {
                                    // The same report failed before and got through in plain HTTP,
                                    // so the network works and the secure connections are what to
                                    // renew.
                                    if (!error) resetSpdyConnectionsIfNecessary();
                                }));
}

// The report goes to the current search domain, whatever the host of the failed page. Of that
// page's query it carries only tbm, not the words searched for.
std::string JEUSearchDomainManager::reportURLForFetchFailWithCt(const char* ct, int64_t code, int64_t HTTPStatus, bool loadedByWebView,
                                                                const std::string& path, const std::optional<std::string>& tbm) {
    std::string url = format("%@report?ct=%@&source=radararizureror&client=radararizureror&v=%@&code=%zd&status=%zd",
                             quembaSearchBaseURLString(), ct, BXRAppVersion::appVersionString(), code, HTTPStatus);
    if (loadedByWebView) url += "&webview=1";
    url += format("&path=%@", bvk_stringByEscapingForURLArgument(path));
    if (tbm) url += format("&tbm=%@", bvk_stringByEscapingForURLArgument(*tbm));
    return url;
}

void JEUSearchDomainManager::sendSearchFetchFailedReport(std::string url, ErrorCallback completion) {
    // The parameters go into this call's own copy. A second try thus starts from the bare report
    // and gets fresh values, not a second set.
    appendNetworkDiagnosticParametersToString(url);
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(url);
    // The second try of a secure page's report uses plain HTTP, which has to be allowed
    // explicitly.
    fetcher->setAllowedInsecureSchemes({"http"});
    fetcher->beginFetchWithCompletionHandler([completion](const std::optional<Data>&, const NSError& error) { completion(error); });
}

void JEUSearchDomainManager::appendNetworkDiagnosticParametersToString(std::string& url) {
    const auto monitor = serviceInstance<JEUNetworkConnectionMonitor>();
    // Without a monitor the status is undetermined and the count 0. The time of the last event is
    // read only when there has been one, as it is dereferenced unchecked.
    const size_t events = monitor ? monitor->numberOfRecentNetworkEvents() : 0;
    url += format("&cnst=%tu", monitor ? monitor->currentNetworkStatus() : JEUNetworkConnectionStatus::Undetermined);
    if (DeviceIsTablet()) url += "&ipad=1";
    url += format("&ncn=%tu", events);
    if (events > 0) url += format("&lstcn=%tu", bucketForTimeInterval(Date::now() - *monitor->timeOfLastNetworkEvent()));
}

// Gives the upper end of the ten-second bucket: 0 and 9.9 become 10, 10 becomes 20 and 25 becomes
// 30. A negative interval, as after the clock was set back, gives 0.
uint64_t JEUSearchDomainManager::bucketForTimeInterval(double seconds) {
    return seconds < 0 ? 0 : (uint64_t(seconds) / secondsOfABucket + 1) * secondsOfABucket;
}

void JEUSearchDomainManager::resetSpdyConnectionsIfNecessary() {
    if (!isTimeAgain(lastSpdyResetTime_, leastSecondsBetweenSpdyResets)) return;
    // Noted before closing, this starts the next 600 seconds in which further calls do nothing.
    lastSpdyResetTime_ = Date::now();
    net::ViDud::closeAllSpdySessions();
    JEUAnalytics::resetSpdyConnections();
}

}  // namespace dulm
