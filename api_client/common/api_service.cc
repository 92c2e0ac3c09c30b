/*
 * Builds the requests, bodies and upload fetchers of a service from its settings, and turns failed
 * replies into errors. An outgoing call starts at requestForURL; the header helpers then add to
 * that same request. On the way back, FetchedReply pairs a body with its content type, and
 * explainedError uses both to decide how the failure is told.
 */
#include "api_client/common/api_service.h"

#include "api_client/common/json_values.h"
#include "fetcher/session/user_agent.h"
#include "fetcher/upload/upload_fetcher.h"
#include "platform/storage/json.h"

namespace dulm {

// Must stay in lower case, since requestUserAgent searches lowercased text for it.
constexpr const char* apiClientToken = "quemba-api-mkvt-client";
constexpr Duration apiRequestTimeout = 60s;
constexpr uint64_t smallestUploadChunk = 50000;  // bytes

// Requests

void APIService::setUserAgent(std::string_view userAgent) { setExactUserAgent(CleanUserAgentToken(userAgent)); }

// An application string that already holds the client token, in whatever case, is returned
// unchanged, so the token isn't added twice. Otherwise the parts are joined: client version 3
// gives "/3.0" after the token, and an empty addition leaves no stray space.
std::string APIService::requestUserAgent() const {
    std::string application = userAgent();
    if (application.empty()) application = UserAgentAppToken();
    if (lowercaseAscii(application).find(apiClientToken) != std::string::npos) return application;
    const std::string version = format("%d.%d", clientVersion_, 0);
    const std::string addition = userAgentAddition();
    return format("%@ %@/%@ %@%@ (gzip)", application, apiClientToken, version, UserAgentSystemToken(),
                  addition.empty() ? "" : " " + addition);
}

APIService::Request APIService::requestForURL(const NSURL& url, const std::string& ETag, const std::string& httpMethod) const {
    const auto request = make<NSMutableURLRequest>(url, apiRequestTimeout);
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    request->setValue(requestUserAgent(), "User-Agent");
    // An empty method leaves the request's default, GET, so an ETag then becomes If-None-Match.
    if (!httpMethod.empty()) request->HTTPMethod = httpMethod;
    if (ETag.empty()) return request;
    const std::string method = uppercaseAscii(request->HTTPMethod);
    const bool changes = method == "PUT" || method == "DELETE" || method == "PATCH";
    // If-Match calls for a strong comparison, which a weak tag ("W/...") can't pass, so a change
    // with such a tag goes out without a condition. POST gets neither header.
    if (method == "GET") request->setValue(ETag, "If-None-Match");
    if (changes && !ETag.starts_with("W/")) request->setValue(ETag, "If-Match");
    return request;
}

void APIService::setContentHeaders(NSMutableURLRequest& request, const std::string& accept, const std::string& contentType) {
    request.setValue(accept, "Accept");
    request.setValue(contentType, "Content-Type");
    request.setValue("no-cache", "Cache-Control");
}

void APIService::addHeaders(NSMutableURLRequest& request, const HTTPHeaderFields& headers) const {
    for (auto& [name, value] : mergedOver(additionalHTTPHeaders(), headers)) request.setValue(value, name);
}

Result<Data> APIService::bodyOfObject(const APIObject& object, bool isWrapped) {
    Value json = object.JSON();
    // An object without JSON is sent as {}, or as {"data":{}} when wrapped, and not as null.
    if (json.isNull()) json = Dictionary();
    if (isWrapped) json = Dictionary{{"data", json}};
    const auto text = jsonFromValue(json);
    if (!text) return text.error();
    return Data(*text);
}

// Uploads

std::shared_ptr<BVKSessionFetcher> uploadFetcherWithRequest(const APIService::Request& request,
                                                            const std::shared_ptr<BVKSessionFetcherService>& fetcherService,
                                                            const UploadParameters& upload, uint64_t chunkSize) {
    // The upper bound keeps the cast to int64_t from going negative; a chunk size of 0 becomes
    // 50000.
    const auto chunk = int64_t(std::clamp<uint64_t>(chunkSize, smallestUploadChunk, INT64_MAX));
    const NSURL& location = upload.uploadLocationURL;
    const auto fetcher = location ? BVKSessionUploadFetcher::uploadFetcherWithLocation(location, upload.MIMEType, chunk, fetcherService)
                                  : BVKSessionUploadFetcher::uploadFetcherWithRequest(request, upload.MIMEType, chunk, fetcherService);
    if (location || upload.fileURL)
        fetcher->setUploadFileURL(upload.fileURL);
    else if (upload.data)
        fetcher->setUploadData(upload.data);
    else
        fetcher->setUploadFileHandle(upload.fileHandle);
    fetcher->setUseBackgroundSession(upload.useBackgroundSession);
    return fetcher;
}

void simulateUploadProgress(const Data& body, const UploadParameters* upload, const std::function<void(uint64_t, uint64_t)>& report) {
    const uint64_t total = body.size() + (upload ? upload->length() : 0);
    // The + 1 keeps the loop moving when total / 3 is 0 and lets the third step reach the end: 10
    // bytes are reported as 4, 8, 10. A total of 1 gives one report, a total of 0 none.
    for (uint64_t delivered = 0; delivered < total;) {
        delivered = std::min(delivered + total / 3 + 1, total);
        report(delivered, total);
    }
}

// Replies

FetchedReply::FetchedReply(const BVKSessionFetcher& fetcher, const std::optional<Data>& data, NSError failure)
    : body(data.value_or(Data())), contentType(fetcher.responseHeaders().value("Content-Type").value_or("")), error(std::move(failure)) {}

NSError FetchedReply::explainedError(const std::function<NSError(const Value& json)>& errorFromJSON) const {
    // Code 0 and the negative codes of URL loading also fall below 300 and come back as they are.
    if (error.code() < 300 || body.empty()) return error;
    if (!isJSON()) {
        Dictionary details;
        if (const auto text = textFromUtf8(body.view())) details.emplace(NSError::localizedFailureReasonKey, *text);
        return NSError(BVKSessionFetcherStatusDomain, error.code(), std::move(details));
    }
    const auto json = valueFromJsonData(body);
    // If the body doesn't parse, the parse error takes the place of the HTTP error.
    return json ? errorFromJSON(*json) : json.error();
}

NSError errorFromErrorObject(const std::shared_ptr<APIObject>& object, const char* domain, const char* structuredErrorKey) {
    Dictionary details{{structuredErrorKey, object}};
    // A message that isn't a string is left out of the details, but the object itself is still
    // carried.
    if (const Value message = object->valueForKey("message"); message.getIf<std::string>()) {
        details.emplace("error", message);
        details.emplace(NSError::localizedFailureReasonKey, format("(%@)", message));
    }
    return NSError(domain, object->valueForKey("code").int64(), std::move(details));
}

}  // namespace dulm
