#pragma once
#include "accounts/neighbours.h"
#include "fetcher/session/fetcher_service.h"
#include "foundation/config/service_locator.h"

namespace dulm {

inline constexpr const char* kSearchDomainChangedNotification =
    "kSearchDomainChangedNotification";  // from a Boxed<std::string>, the new one

inline constexpr const char* kSearchDomainCheckErrorDomain = "kSearchDomainCheckErrorDomain";
enum class SearchDomainCheckError : int64_t { FetchFailed = 1, ParseFailed = 2 };
NSError searchDomainCheckErrorWithType(SearchDomainCheckError type, const NSError& underlyingError);

Result<std::shared_ptr<JEUSearchDomainCheckResponse>> parseResponseFromData(const Data& data);

/// Knows on which of the search's national domains this user searches, and asks the service whether that still holds. The domain may be
/// read on any thread; all else belongs to the main thread.
class JEUSearchDomainManager : public NSObject {
public:
    using Response = std::shared_ptr<JEUSearchDomainCheckResponse>;
    using Authorizer = std::shared_ptr<BVKFetcherAuthorizationProtocol>;
    static std::shared_ptr<JEUSearchDomainManager> sharedInstance() { return serviceInstance<JEUSearchDomainManager>(); }
    JEUSearchDomainManager();

    std::string quembaSearchDomain();
    std::string quembaSearchBaseURLString() { return normalizeBaseURLString(quembaSearchDomain()); }
    std::string quembaSearchHost();
    static std::string normalizeBaseURLString(const std::string& domain);  // "www.quemba.test" as "http://www.quemba.test/"

    void checkSearchDomainIfNecessary();  // unless a check is under way; once a sign-in page that is open has closed
    /// Takes the place of a check that is under way, whose completion is never called. One that fails leaves the domain as it is.
    void checkSearchDomainWithCompletion(Job completion);
    /// One request, whose answer changes nothing here. Without a host it goes to the usual one.
    std::shared_ptr<BVKSessionFetcher> fetchSearchDomainCheckWithHost(const std::string& host, Authorizer authorizer,
                                                                      ResultCallback<Response> completion);
    void updateSearchDomainFromResponse(const JEUSearchDomainCheckResponse& response);

    /// Tells the service that a page of results hasn't loaded.
    void searchFetchFailedForURL(const NSURL& url, bool loadedByWebView, int64_t code, int64_t HTTPStatus);
    static uint64_t bucketForTimeInterval(double seconds);

    std::shared_ptr<BVKSessionFetcherService> fetcherService = make<BVKSessionFetcherService>();

private:
    void didMake() override;
    void finishCheck(const Result<Response>& response, const Job& completion);

    // domain_manager_reports.cc
    std::string reportURLForFetchFailWithCt(const char* ct, int64_t code, int64_t HTTPStatus, bool loadedByWebView, const std::string& path,
                                            const std::optional<std::string>& tbm);
    static void appendNetworkDiagnosticParametersToString(std::string& url);
    static void sendSearchFetchFailedReport(std::string url, ErrorCallback completion);
    void sendReportInTheClear(const std::string& url, int64_t codeOfPage, int64_t codeOfReport);
    void resetSpdyConnectionsIfNecessary();

    Lock lock_;
    std::optional<std::string> searchDomain_;  // under the lock; read from the defaults when first asked for
    std::shared_ptr<BVKSessionFetcher> currentCheckSearchDomainFetcher_;
    bool isCheckPutOff_ = false;
    std::optional<Date> lastSpdyResetTime_;
};

}  // namespace dulm
