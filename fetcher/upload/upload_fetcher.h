#pragma once
#include "fetcher/session/fetcher_service.h"
#include "platform/storage/file_handle.h"

namespace dulm {

/// Posted on the thread that learns it, with the fetcher as sender: from now on another one can go on with this upload.
inline constexpr const char* kBVKSessionFetcherUploadLocationObtainedNotification = "kBVKSessionFetcherUploadLocationObtainedNotification";

enum class UploadStatus { None = 0, Active = 1, Final = 2, Cancelled = 3 };

/// Uploads a body of any size in chunks, and survives what happens on the way: after a failure it asks the server how much
/// has arrived, and goes on from there. To its caller it is one fetch with one completion.
///
///     auto fetcher = BVKSessionUploadFetcher::uploadFetcherWithRequest(request, "video/mp4", chunkSize, service);
///     fetcher->setUploadFileURL(file);
///     fetcher->beginFetchWithCompletionHandler([](auto& data, auto& error) { … });
///
/// The chunks of a file are sent by background sessions, which go on when the program has ended. `uploadLocationURL` is
/// worth keeping: with it, `uploadFetcherWithLocation` takes up an upload whose fetcher is gone. Whoever knows it can write
/// to the upload, so it belongs into no log.
class BVKSessionUploadFetcher : public BVKSessionFetcher {
public:
    using Service = std::shared_ptr<BVKSessionFetcherServiceProtocol>;
    using DataResponse = std::function<void(const std::optional<Data>& data, const NSError& error)>;
    /// Makes the bytes of one chunk and hands them over once, on whatever thread.
    using DataProvider = std::function<void(int64_t offset, int64_t length, const DataResponse& response)>;

    static std::shared_ptr<BVKSessionUploadFetcher> uploadFetcherWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                             const std::string& uploadMIMEType, int64_t chunkSize,
                                                                             const Service& service = nullptr);
    static std::shared_ptr<BVKSessionUploadFetcher> uploadFetcherWithLocation(const NSURL& location, const std::string& uploadMIMEType,
                                                                              int64_t chunkSize, const Service& service = nullptr);
    using BVKSessionFetcher::BVKSessionFetcher;

    // What to upload: one of these. The length of provided data has to be known.

    std::optional<Data> uploadData() const { return read(uploadData_); }
    void setUploadData(std::optional<Data> data);
    std::shared_ptr<NSFileHandle> uploadFileHandle() const { return read(uploadFileHandle_); }
    void setUploadFileHandle(std::shared_ptr<NSFileHandle> file);
    NSURL uploadFileURL() const { return read(uploadFileURL_); }
    void setUploadFileURL(NSURL file);
    DataProvider uploadDataProvider() const { return read(uploadDataProvider_); }
    void setUploadDataLength(int64_t length, DataProvider provider);
    std::string uploadMIMEType() const { return read(uploadMIMEType_); }
    void setUploadMIMEType(std::string type) { write(uploadMIMEType_, std::move(type)); }
    int64_t fullUploadLength();

    // How it goes

    void beginFetchWithCompletionHandler(CompletionHandler completion) override;
    void pauseFetching();
    void resumeFetching();
    void stopFetching() override;  // the server forgets the upload
    bool waitForCompletionWithTimeout(double seconds) override;
    bool isPaused() const { return read(isPaused_); }
    bool isRestartedUpload() const { return read(isRestartedUpload_); }
    NSURL uploadLocationURL() const { return read(uploadLocationURL_); }
    void setUploadLocationURL(NSURL location) { write(uploadLocationURL_, std::move(location)); }
    int64_t chunkSize() const { return read(chunkSize_); }
    void setChunkSize(int64_t size) { write(chunkSize_, size); }
    int64_t currentOffset() const { return read(currentOffset_); }
    int64_t uploadGranularity() const { return read(uploadGranularity_); }  // chunks are multiples of it; 0: as they like
    std::shared_ptr<NSURLRequest> lastChunkRequest() const { return read(lastChunkRequest_); }
    /// The one whose request is under way; this fetcher itself when there is none.
    std::shared_ptr<BVKSessionFetcher> activeFetcher();
    HTTPHeaderFields responseHeaders() const override;  // of the latest chunk
    static UploadStatus uploadStatusFromResponseHeaders(const HTTPHeaderFields& headers);

    /// An upload that was taken up after a restart has nobody to tell until these are set.
    void setCompletionHandler(CompletionHandler completion) override { write(delegateCompletionHandler_, std::move(completion)); }
    void setDelegateCallbackQueue(QueueRef queue) { write(delegateCallbackQueue_, std::move(queue)); }

    // Background sessions

    bool useBackgroundSession() const override { return read(useBackgroundSessionOnChunkFetchers_); }
    void setUseBackgroundSession(bool use) override;
    Dictionary uploadSessionIdentifierMetadata();
    static std::shared_ptr<BVKSessionUploadFetcher> uploadFetcherForSessionIdentifierMetadata(const Dictionary& metadata);
    /// All uploads with a chunk in a background session; those of the program before this one are taken up again.
    static std::vector<std::shared_ptr<BVKSessionUploadFetcher>> uploadFetchersForBackgroundSessions();
    static std::shared_ptr<BVKSessionUploadFetcher> uploadFetcherForSessionIdentifier(const std::string& identifier);

    void didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;

protected:
    bool canFetchWithBackgroundSession() const override { return false; }
    bool shouldReleaseCallbacksUponCompletion() const override { return false; }
    void stopFetchReleasingCallbacks(bool release) override;
    int64_t statusCodeUnsynchronized() const override;

private:
    using Fetcher = std::shared_ptr<BVKSessionFetcher>;
    enum class Kind { Chunk, Query, Cancel };
    enum class Location { Keep, Forget };

    static std::shared_ptr<BVKSessionUploadFetcher> uploadFetcher(const std::shared_ptr<NSURLRequest>& request, const Service& service);
    void setLocationURL(const NSURL& location, const std::string& uploadMIMEType, int64_t chunkSize);
    template <class T>
    void setSource(T& field, std::type_identity_t<T> source) {
        write(field, std::move(source));
        setupRequestHeaders();
    }
    void setupRequestHeaders();
    void startFetchFinished(const std::optional<Data>& data, const NSError& error);
    void retrieveUploadChunkGranularityFromResponseHeaders(const HTTPHeaderFields& headers);

    struct Chunk {
        int64_t offset, length;
        bool isLast;
    };
    Chunk chunkAt(int64_t offset);
    void uploadNextChunkWithOffset(int64_t offset, const Dictionary& properties);
    void generateChunkSubdataWithOffset(int64_t offset, int64_t length, const DataResponse& response);
    Result<Data> readFile(int64_t offset, int64_t length);
    void chunkSubdataGenerated(const Fetcher& fetcher, int64_t offset, int64_t length, std::optional<Data> data, NSError error);
    void beginChunkFetcher(const Fetcher& fetcher, int64_t offset);
    void handleResult(const Fetcher& fetcher, Kind kind, const std::optional<Data>& data, const NSError& error);

    void sendQueryForUploadOffsetWithFetcherProperties(const Dictionary& properties);
    void queryFetcherFinished(const Fetcher& fetcher, const std::optional<Data>& data, const NSError& error);
    void queryAfterFailure(const Fetcher& fetcher, const std::optional<Data>& data, const NSError& error);
    void noteReached(int64_t offset);

    Fetcher makeFetcher(Kind kind, const Dictionary& properties);
    void attachToChunkFetcher(const Fetcher& fetcher);
    void begin(const Fetcher& fetcher, Kind kind);
    CompletionHandler resultHandler(const Fetcher& fetcher, Kind kind);
    void takeUp(const Fetcher& chunkFetcher);
    void reportSent(int64_t now, int64_t total, int64_t expected);
    void stopWork();
    void destroyChunkFetcher();
    void invokeFinalCallbackWithData(const std::optional<Data>& data, const NSError& error, Location location);
    void releaseUploadCallbacks();

    // All guarded by the fetcher's lock.
    NSURL uploadLocationURL_, uploadFileURL_;
    std::optional<Data> uploadData_;
    std::shared_ptr<NSFileHandle> uploadFileHandle_;
    DataProvider uploadDataProvider_;
    int64_t uploadFileLength_ = -1;  // -1: not known yet
    std::string uploadMIMEType_;
    int64_t chunkSize_ = 0, uploadGranularity_ = 0, currentOffset_ = 0;
    bool isRestartedUpload_ = false, useBackgroundSessionOnChunkFetchers_ = false;
    CompletionHandler delegateCompletionHandler_;
    QueueRef delegateCallbackQueue_;

    bool isUnderWay_ = false;  // begun, and its end is yet to come
    bool isPaused_ = false, isStopped_ = false;
    // Fetchers keep themselves alive, and with them this one, while they have work to do.
    std::weak_ptr<BVKSessionFetcher> fetcherInFlight_;  // for a chunk, a query or a cancellation
    std::weak_ptr<BVKSessionFetcher> chunkFetcher_;     // the same one, when it is for a chunk
    std::weak_ptr<BVKSessionFetcher> waitingForData_;   // the next one, while its bytes are being made
    bool shouldInitiateOffsetQuery_ = false;            // what the latest request failed with is worth another try
    std::optional<HTTPHeaderFields> recentChunkResponseHeaders_;
    int64_t recentChunkStatusCode_ = -1;  // of the last chunk
    std::shared_ptr<NSURLRequest> lastChunkRequest_;

    int64_t furthestOffset_ = 0;  // that the server has confirmed
    std::optional<Duration> stalledSince_;
    double lastQueryInterval_ = 0;
    std::shared_ptr<Timer> queryTimer_;

    Lock readingFile_;  // a handle has one position
};

/// The upload that a chunk's fetcher belongs to; null for any other.
std::shared_ptr<BVKSessionUploadFetcher> parentUploadFetcher(const BVKSessionFetcher& fetcher);

}  // namespace dulm
