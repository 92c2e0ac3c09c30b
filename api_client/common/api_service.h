#pragma once
#include "api_client/common/api_object.h"
#include "api_client/common/upload_parameters.h"
#include "fetcher/session/fetcher_service.h"

namespace dulm {

/// The settings that the services of both clients have, and how they become requests and fetchers. May be used on any thread; a call
/// goes by the settings as they are when it begins.
class APIService : public NSObject, protected Guarded {
public:
    using Authorizer = std::shared_ptr<BVKFetcherAuthorizationProtocol>;
    using Request = std::shared_ptr<NSMutableURLRequest>;
    static constexpr uint64_t standardUploadChunkSize = 4194304;  // bytes

    Authorizer authorizer() const { return fetcherService()->authorizer(); }
    void setAuthorizer(Authorizer authorizer) { fetcherService()->setAuthorizer(std::move(authorizer)); }
    std::string APIKey() const { return read(APIKey_); }
    void setAPIKey(std::string key) { write(APIKey_, std::move(key)); }
    HTTPHeaderFields additionalHTTPHeaders() const { return read(additionalHTTPHeaders_); }
    void setAdditionalHTTPHeaders(HTTPHeaderFields headers) { write(additionalHTTPHeaders_, std::move(headers)); }
    bool shouldFetchNextPages() const { return read(shouldFetchNextPages_); }
    void setShouldFetchNextPages(bool fetch) { write(shouldFetchNextPages_, fetch); }
    bool isRetryEnabled() const { return read(retryEnabled_); }
    void setRetryEnabled(bool enabled) { write(retryEnabled_, enabled); }
    double maxRetryInterval() const { return read(maxRetryInterval_); }  // seconds; 0: the fetcher's own
    void setMaxRetryInterval(double seconds) { write(maxRetryInterval_, seconds); }
    bool allowInsecureQueries() const { return read(allowInsecureQueries_); }
    void setAllowInsecureQueries(bool allow) { write(allowInsecureQueries_, allow); }
    Dictionary serviceProperties() const { return read(serviceProperties_); }  // the caller's own; each ticket starts with them
    void setServiceProperties(Dictionary properties) { write(serviceProperties_, std::move(properties)); }
    std::shared_ptr<BVKSessionFetcherService> fetcherService() const { return read(fetcherService_); }
    void setFetcherService(std::shared_ptr<BVKSessionFetcherService> service) { write(fetcherService_, std::move(service)); }
    QueueRef parseQueue() const { return read(parseQueue_); }
    void setParseQueue(QueueRef queue) { write(parseQueue_, std::move(queue)); }

    std::string userAgent() const { return read(userAgent_); }  // the application's part; empty: its identifier and version
    void setUserAgent(std::string_view userAgent);              // cleaned of what can't stand in a header
    void setExactUserAgent(std::string userAgent) { write(userAgent_, std::move(userAgent)); }
    std::string userAgentAddition() const { return read(userAgentAddition_); }
    void setUserAgentAddition(std::string addition) { write(userAgentAddition_, std::move(addition)); }
    std::string requestUserAgent() const;

    Request requestForURL(const NSURL& url, const std::string& ETag, const std::string& httpMethod) const;

protected:
    APIService(int clientVersion, QueueRef parseQueue) : clientVersion_(clientVersion), parseQueue_(std::move(parseQueue)) {}
    static constexpr const char* mockServiceURL = "https://example.invalid/";  // leads nowhere
    static std::string ETagOf(const APIObject& object) { return object.JSONValueForKey("etag").value_or(Value()).string(); }
    static Result<Data> bodyOfObject(const APIObject& object, bool isWrapped);  // wrapped: in {"data": …}
    /// The service's headers, then the given ones.
    void addHeaders(NSMutableURLRequest& request, const HTTPHeaderFields& headers) const;
    static void setContentHeaders(NSMutableURLRequest& request, const std::string& accept, const std::string& contentType);

    Dictionary serviceProperties_;

private:
    const int clientVersion_;
    std::string APIKey_, userAgent_, userAgentAddition_;
    HTTPHeaderFields additionalHTTPHeaders_;
    bool shouldFetchNextPages_ = false, retryEnabled_ = false, allowInsecureQueries_ = false;
    double maxRetryInterval_ = 0;
    std::shared_ptr<BVKSessionFetcherService> fetcherService_ = make<BVKSessionFetcherService>();
    QueueRef parseQueue_;
};

/// Not yet begun.
std::shared_ptr<BVKSessionFetcher> uploadFetcherWithRequest(const APIService::Request& request,
                                                            const std::shared_ptr<BVKSessionFetcherService>& fetcherService,
                                                            const UploadParameters& upload, uint64_t chunkSize);

/// How a fetch ended.
struct FetchedReply {
    FetchedReply(const BVKSessionFetcher& fetcher, const std::optional<Data>& data, NSError error);
    Data body;
    std::string contentType;
    NSError error;

    bool isJSON() const { return contentType.starts_with("application/json"); }
    /// The failure, told as well as the server's words allow. A JSON body goes to `errorFromJSON`.
    NSError explainedError(const std::function<NSError(const Value& json)>& errorFromJSON) const;
};

/// The progress that a canned reply pretends: three steps up to the length of the body and the upload.
void simulateUploadProgress(const Data& body, const UploadParameters* upload, const std::function<void(uint64_t, uint64_t)>& report);

/// What an API's error object says, as an error that carries the object under `structuredErrorKey`.
NSError errorFromErrorObject(const std::shared_ptr<APIObject>& object, const char* domain, const char* structuredErrorKey);

}  // namespace dulm
