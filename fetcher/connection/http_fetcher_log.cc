#include "fetcher/connection/http_fetcher_log.h"

#include "fetcher/mime/read_monitor_input_stream.h"
#include "platform/storage/file_manager.h"

namespace dulm {

void BVKHTTPFetcherLog::logFetchWithError(BVKHTTPFetcher& fetcher, const NSError& error) {
    const auto request = fetcher.mutableRequest();
    if (!request || !isReady()) return;
    const int64_t status = fetcher.statusCode();
    Record record{.comment = fetcher.comment(),
                  .redirectedFrom = std::string(fetcher.read(fetcher.redirectedFromURL_).host()),
                  .request = request,
                  .unknownRequestType = "<no type>",
                  .response = fetcher.response(),
                  .status = std::to_string(status),
                  .responseLength = fetcher.downloadedLength(),
                  .responseData = fetcher.downloadedData(),
                  .unknownResponseType = "(null)",
                  .error = error};
    fetcher.write(fetcher.redirectedFromURL_, request->URL);

    std::optional<Data> sent = fetcher.bodyData() ? fetcher.bodyData() : request->HTTPBody;
    if (const std::string streamed = fetcher.read(fetcher.loggedStreamData_); !streamed.empty()) sent = Data(streamed);
    if (sent && !sent->empty()) {
        record.requestLength = sent->size();
        record.requestBody = fetcher.read(fetcher.logRequestBody_);
        fetcher.setLogRequestBody("");
        if (record.requestBody.empty())
            record.requestBody = stringFromStreamData(*sent, request->valueForHTTPHeaderField("Content-Type").value_or(""));
    }
    record.responseBody = fetcher.read(fetcher.logResponseBody_);
    fetcher.setLogResponseBody("");
    record.responseBodyWords = format("<<%u bytes>>", record.responseLength);
    if (const std::string file = fetcher.temporaryDownloadPath(); status >= 400 && !file.empty()) {
        const auto text = formattedStringFromData(NSFileManager::defaultManager().read(file).valueOr(Data()), "").text;
        record.responseBodyWords = text && !text->empty() ? *text : format("<<%u bytes to file>>", record.responseLength);
    }
    fetcher.write(fetcher.log_, writeRecord(record));
}

std::shared_ptr<NSInputStream> BVKHTTPFetcherLog::loggedInputStreamForInputStream(BVKHTTPFetcher& fetcher,
                                                                                  std::shared_ptr<NSInputStream> stream) {
    if (!isLoggingEnabled()) return stream;
    fetcher.write(fetcher.loggedStreamData_, "");
    return make<BVKReadMonitorInputStream>(std::move(stream), [weak = weak(&fetcher)](auto&, std::string_view bytes) {
        const auto alive = weak.lock();
        if (!alive) return;
        std::lock_guard guard(alive->lock_);
        alive->loggedStreamData_ += bytes;
    });
}

}  // namespace dulm
