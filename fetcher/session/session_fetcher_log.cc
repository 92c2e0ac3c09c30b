#include "fetcher/session/session_fetcher_log.h"

#include "fetcher/mime/read_monitor_input_stream.h"
#include "fetcher/session/secrets.h"
#include "platform/storage/file_manager.h"

namespace dulm {

constexpr int64_t longestResponseFile = 19999, longestRequestFile = 49999;  // bytes; of longer ones only the length is logged

void BVKSessionFetcherLog::setLoggingEnabled(bool enabled) {
    BVKFetchLog::setLoggingEnabled(enabled);
    BVKSessionFetcher::setLogging(enabled ? strong(this) : nullptr);
}

static std::string wordsForStatus(int64_t status) {
    static const std::map<int64_t, const char*> words{{200, "no error"},
                                                      {201, "created"},
                                                      {202, "accepted"},
                                                      {204, "no content"},
                                                      {206, "partial content"},
                                                      {301, "moved permanently"},
                                                      {302, "found"},
                                                      {303, "see other"},
                                                      {304, "not modified"},
                                                      {307, "temporarily redirected"},
                                                      {400, "bad request"},
                                                      {401, "unauthorized"},
                                                      {403, "forbidden"},
                                                      {404, "not found"},
                                                      {405, "method not allowed"},
                                                      {408, "request timed out"},
                                                      {409, "conflict"},
                                                      {410, "no longer exists"},
                                                      {412, "precondition failed"},
                                                      {500, "internal server error"},
                                                      {501, "unimplemented"},
                                                      {502, "bad gateway"},
                                                      {503, "service unavailable"},
                                                      {504, "gateway timed out"}};
    if (const auto found = words.find(status); found != words.end()) return found->second;
    return status < 200   ? "informational"
           : status < 300 ? "success"
           : status < 400 ? "redirected"
           : status < 500 ? "client error"
                          : "server error";
}

static std::optional<Data> shortFile(const NSURL& file, int64_t atMost, uint64_t& length) {
    auto& files = NSFileManager::defaultManager();
    const auto attributes =
        file ? files.attributes(file.path()) : Result<FileAttributes>(NSError(NSURLErrorDomain, NSURLErrorFileDoesNotExist));
    length = attributes ? attributes->size : 0;
    if (length < 1 || length > uint64_t(atMost)) return {};
    const auto data = files.read(file.path());
    return data ? std::optional(*data) : std::nullopt;
}

void BVKSessionFetcherLog::logFetchWithError(BVKSessionFetcher& fetcher, const NSError& error) {
    const auto request = fetcher.mutableRequest();
    if (!request || !isReady()) return;
    const auto began = fetcher.initialBeginFetchDate();
    const double elapsed = began ? -began->sinceNow() : 0;
    Record record{.comment = fetcher.comment(),
                  .redirectedFrom = fetcher.redirectedFromURL().absoluteString(),
                  .elapsedInHTML = format("elapsed: %5.3fsec<br>", elapsed),
                  .elapsedInText = format("  elapsed: %5.3fsec", elapsed),
                  .request = request,
                  .unknownRequestType = "(no type)",
                  .response = fetcher.response(),
                  .responseLength = uint64_t(std::max<int64_t>(fetcher.downloadedLength(), 0)),
                  .responseData = fetcher.downloadedData(),
                  .responseBody = fetcher.logResponseBody(),
                  .unknownResponseType = "(no response type)",
                  .error = error};
    fetcher.setRedirectedFromURL(request->URL);

    std::optional<Data> sent = fetcher.bodyData() ? fetcher.bodyData() : request->HTTPBody;
    if (const std::string streamed = fetcher.loggedStreamData(); !streamed.empty()) sent = Data(streamed);
    record.requestLength = sent ? sent->size() : 0;
    if (record.requestLength == 0) sent = shortFile(fetcher.bodyFileURL(), longestRequestFile, record.requestLength);
    record.requestBody = fetcher.logRequestBody();
    if (record.requestLength > 0) fetcher.setLogRequestBody("");
    if (record.requestBody.empty() && sent)
        record.requestBody = stringFromStreamData(*sent, request->valueForHTTPHeaderField("Content-Type").value_or(""));

    const int64_t status = statusCodeOf(record.response);
    record.status = format("%ld %@", status, wordsForStatus(status));
    const NSURL destination = fetcher.destinationFileURL();
    uint64_t ignored = 0;
    if (!record.responseData && destination) record.responseData = shortFile(destination, longestResponseFile, ignored);
    if (fetcher.propertyForKey(kBVKSessionFetcherResponseIsSecretKey).boolean()) record.responseData.reset();
    record.responseBodyWords = format("<<%lld bytes>>", record.responseLength);
    if (destination) record.responseBodyWords += format("  to file %@", destination.path());
    if (record.response && record.responseLength > 0) fetcher.setLogResponseBody("");
    fetcher.setLog(writeRecord(record));
}

// What is read from streams, so that it can be logged later

std::shared_ptr<NSInputStream> BVKSessionFetcherLog::loggedInputStream(BVKSessionFetcher& fetcher, std::shared_ptr<NSInputStream> stream) {
    if (!stream || !isLoggingEnabled()) return stream;
    fetcher.clearLoggedStreamData();
    return make<BVKReadMonitorInputStream>(std::move(stream), [weak = weak(&fetcher)](auto&, std::string_view bytes) {
        if (const auto alive = weak.lock()) alive->appendLoggedStreamData(bytes);
    });
}

BVKSessionFetcherLogging::BodyStreamProvider BVKSessionFetcherLog::loggedStreamProvider(BVKSessionFetcher& fetcher,
                                                                                        BodyStreamProvider provider) {
    if (!provider || !isLoggingEnabled()) return provider;
    return [this, alive = strong(this), fetcher = strong(&fetcher), provider = std::move(provider)](auto completion) {
        provider([this, alive, fetcher, completion](auto stream) { completion(loggedInputStream(*fetcher, stream)); });
    };
}

}  // namespace dulm
