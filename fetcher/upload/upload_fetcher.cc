/*
 * Uploads data in chunks that can be resumed. A start request obtains a location, chunks are sent
 * there one after another, and after a failure or a pause a query asks the server from which
 * offset to go on. Each request runs in a fetcher of its own, whose result comes back through
 * resultHandler and leads to the next chunk, a query or the final callback. The state shared by
 * these steps is guarded by lock_, while fetchers are begun and stopped outside it. A result
 * counts only while its fetcher is still the one in flight.
 */
#include "fetcher/upload/upload_fetcher.h"

#include "fetcher/session/files.h"
#include "fetcher/session/retry.h"
#include "fetcher/session/user_agent.h"
#include "fetcher/session/waiting.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr int64_t largestChunk = 10485760, smallestTail = 2500;  // bytes
constexpr double longestQueryInterval = 600, defaultQueryFactor = 2;
// The prefix decides what may be deleted: destroyChunkFetcher removes a body file only if its name
// starts with it, so a caller's own file survives.
constexpr const char *parentKey = "_uploadFetcherChunkParent", *stagedFilePrefix = "BVKUpload_temp_", *userAgentMarker = "(BVKSUF/1)";

constexpr const char *protocolHeader = "X-Quvo-Upload-Protocol", *commandHeader = "X-Quvo-Upload-Command",
                     *contentTypeHeader = "X-Quvo-Upload-Content-Type", *contentLengthHeader = "X-Quvo-Upload-Content-Length",
                     *offsetHeader = "X-Quvo-Upload-Offset", *statusHeader = "X-Quvo-Upload-Status", *locationHeader = "X-Quvo-Upload-URL",
                     *granularityHeader = "X-Quvo-Upload-Chunk-Granularity", *sizeReceivedHeader = "X-Quvo-Upload-Size-Received";

using Parent = std::weak_ptr<BVKSessionUploadFetcher>;

std::shared_ptr<BVKSessionUploadFetcher> parentUploadFetcher(const BVKSessionFetcher& fetcher) {
    // The property boxes a weak pointer, so it does not itself keep the upload alive; once the
    // upload has gone the result is null.
    const auto parent = fetcher.propertyForKey(parentKey).object<Boxed<Parent>>();
    return parent ? parent->value.lock() : nullptr;
}

static NSError unavailable(const std::string& description) {
    return NSError(BVKSessionFetcherErrorDomain, BVKSessionFetcherErrorChunkBytesUnavailable, {{"description", description}});
}

/// The server has ended or refused the upload, or nobody there knows of it.
static NSError prematureFailure(const std::optional<Data>& answer) {
    Dictionary info;
    if (answer && !answer->empty()) info.emplace(BVKSessionFetcherStatusDataKey, *answer);
    // The request itself may have succeeded, so there may be no failing HTTP status to pass on;
    // 501 is supplied in its place.
    return NSError(BVKSessionFetcherStatusDomain, 501, std::move(info));
}

// The comparison is exact, so a missing header, an unknown word or other capitals all give None.
// Callers treat None as neither finished nor confirmed active.
UploadStatus BVKSessionUploadFetcher::uploadStatusFromResponseHeaders(const HTTPHeaderFields& headers) {
    const std::string status = headers.value(statusHeader).value_or("");
    return status == "active"      ? UploadStatus::Active
           : status == "final"     ? UploadStatus::Final
           : status == "cancelled" ? UploadStatus::Cancelled
                                   : UploadStatus::None;
}

// What to upload

std::shared_ptr<BVKSessionUploadFetcher> BVKSessionUploadFetcher::uploadFetcher(const std::shared_ptr<NSURLRequest>& request,
                                                                                const Service& service) {
    // A service of another type gives a null cast, and the upload is then made without a service.
    const auto ours = std::dynamic_pointer_cast<BVKSessionFetcherService>(service);
    auto fetcher = ours ? ours->fetcherWithRequest<BVKSessionUploadFetcher>(request) : make<BVKSessionUploadFetcher>(request);
    fetcher->setUseBackgroundSession(true);
    return fetcher;
}

std::shared_ptr<BVKSessionUploadFetcher> BVKSessionUploadFetcher::uploadFetcherWithRequest(const std::shared_ptr<NSURLRequest>& request,
                                                                                           const std::string& uploadMIMEType,
                                                                                           int64_t chunkSize, const Service& service) {
    auto fetcher = uploadFetcher(request, service);
    fetcher->setLocationURL({}, uploadMIMEType, chunkSize);
    return fetcher;
}

std::shared_ptr<BVKSessionUploadFetcher> BVKSessionUploadFetcher::uploadFetcherWithLocation(const NSURL& location,
                                                                                            const std::string& uploadMIMEType,
                                                                                            int64_t chunkSize, const Service& service) {
    auto fetcher = uploadFetcher(nullptr, service);
    fetcher->setLocationURL(location, uploadMIMEType, chunkSize);
    return fetcher;
}

void BVKSessionUploadFetcher::setLocationURL(const NSURL& location, const std::string& uploadMIMEType, int64_t chunkSize) {
    std::lock_guard guard(lock_);
    uploadLocationURL_ = location;
    // Whether a location is given here decides how the upload begins: with one, the start request
    // is skipped and the server is first asked for its offset.
    isRestartedUpload_ = bool(location);
    uploadMIMEType_ = uploadMIMEType;
    chunkSize_ = chunkSize;
}

void BVKSessionUploadFetcher::setUploadData(std::optional<Data> data) { setSource(uploadData_, std::move(data)); }
void BVKSessionUploadFetcher::setUploadFileHandle(std::shared_ptr<NSFileHandle> file) { setSource(uploadFileHandle_, std::move(file)); }
void BVKSessionUploadFetcher::setUploadFileURL(NSURL file) { setSource(uploadFileURL_, std::move(file)); }

void BVKSessionUploadFetcher::setUploadDataLength(int64_t length, DataProvider provider) {
    // A provider cannot be measured, so the length given here is the one that counts. A negative
    // one makes uploadNextChunkWithOffset end the upload with an error.
    write(uploadFileLength_, length);
    setSource(uploadDataProvider_, std::move(provider));
}

// Data in memory come first, then a length that is already known or belongs to a provider, then
// the file handle, then the file. A measured length is remembered, but a file whose attributes
// cannot be read counts as 0 for this call only and is measured again next time.
int64_t BVKSessionUploadFetcher::fullUploadLength() {
    std::lock_guard guard(lock_);
    if (uploadData_) return int64_t(uploadData_->size());
    if (uploadFileLength_ >= 0 || uploadDataProvider_) return uploadFileLength_;
    if (uploadFileHandle_) {
        // Finding the end moves the handle's position, which would disturb a seek and read going
        // on in readFile.
        std::lock_guard reading(readingFile_);
        return uploadFileLength_ = int64_t(uploadFileHandle_->seekToEnd().valueOr(0));
    }
    const auto attributes = NSFileManager::defaultManager().attributes(uploadFileURL_.path());
    return attributes ? uploadFileLength_ = int64_t(attributes->size) : 0;
}

void BVKSessionUploadFetcher::setupRequestHeaders() {
    const auto request = mutableRequest();
    if (!request) return;  // it goes on with an upload that has begun
    const std::string type = uploadMIMEType();
    request->setValue("resumable", protocolHeader);
    request->setValue("start", commandHeader);
    request->setValue(type.empty() ? std::nullopt : std::optional(type), contentTypeHeader);
    request->setValue(std::to_string(fullUploadLength()), contentLengthHeader);
    // The start carries its meaning in headers and cannot be a GET, so an empty method or GET in
    // any capitals becomes POST. Other methods are kept.
    if (request->HTTPMethod.empty() || equalIgnoringAsciiCase(request->HTTPMethod, "GET")) request->HTTPMethod = "POST";
    std::string userAgent = request->valueForHTTPHeaderField("User-Agent").value_or("");
    // A second pass over the same request finds the marker and does not append it again. Headers
    // that must be set on each pass have to come before this return.
    if (userAgent.find(userAgentMarker) != std::string::npos) return;
    if (userAgent.empty()) userAgent = StandardUserAgent();
    request->setValue(userAgent + " " + userAgentMarker, "User-Agent");
}

// The start: the server says where the chunks are to go

void BVKSessionUploadFetcher::beginFetchWithCompletionHandler(CompletionHandler completion) {
    {
        std::lock_guard guard(lock_);
        if (isUnderWay_) {  // it goes on: only this caller is refused
            const NSError error(BVKSessionFetcherErrorDomain, BVKSessionFetcherErrorCannotBegin);
            if (completion) invokeOnCallbackQueue(AfterStop::Skip, [completion, error] { completion({}, error); });
            return;
        }
        isUnderWay_ = true;
        // The queue is noted at the beginning, so progress and completion go there even if the
        // callback queue is changed during the upload.
        delegateCallbackQueue_ = callbackQueue();
    }
    setCompletionHandler(std::move(completion));
    // The base class sends only the start request, and its answer goes to startFetchFinished
    // instead of ending the upload. An upload with a location asks for the offset; if it is paused
    // nothing is sent, because resumeFetching makes that query itself.
    if (!isRestartedUpload())
        BVKSessionFetcher::beginFetchWithCompletionHandler([this](auto& data, auto& error) { startFetchFinished(data, error); });
    else if (!isPaused())
        sendQueryForUploadOffsetWithFetcherProperties(properties());
}

void BVKSessionUploadFetcher::startFetchFinished(const std::optional<Data>& data, const NSError& error) {
    // Under a test block no chunk is sent. The source is still asked once for all its bytes, from
    // 0 to the full length, so that a provider is exercised; the bytes are ignored and the test's
    // own answer is delivered.
    if (testBlock())
        return generateChunkSubdataWithOffset(0, fullUploadLength(), [self = strong(this), data, error](auto&, auto&) {
            self->invokeFinalCallbackWithData(data, error, Location::Forget);
        });
    if (error) return invokeFinalCallbackWithData({}, error, Location::Forget);
    const HTTPHeaderFields headers = responseHeaders();
    retrieveUploadChunkGranularityFromResponseHeaders(headers);
    const UploadStatus status = uploadStatusFromResponseHeaders(headers);
    const NSURL location = NSURL::fromString(headers.value(locationHeader).value_or(""));
    // A status of None is let through as long as there is a location; only final, cancelled or a
    // missing location ends the upload here.
    if (status == UploadStatus::Final || status == UploadStatus::Cancelled || !location)
        return invokeFinalCallbackWithData({}, prematureFailure(data), Location::Forget);
    setUploadLocationURL(location);
    // The location is stored before the notification goes out, so an observer can already read it
    // from the upload.
    NSNotificationCenter::defaultCenter().post(kBVKSessionFetcherUploadLocationObtainedNotification, strong(this));
    uploadNextChunkWithOffset(0, properties());
}

void BVKSessionUploadFetcher::retrieveUploadChunkGranularityFromResponseHeaders(const HTTPHeaderFields& headers) {
    // Each answer replaces the former value. A missing or negative granularity becomes 0, which
    // chunkAt takes as no restriction.
    write(uploadGranularity_, std::max<int64_t>(integerFromText(headers.value(granularityHeader).value_or("0")), 0));
}

// Chunks

/// Background sessions send files only.
static void stage(const Data& data, BVKSessionFetcher& fetcher) {
    auto& files = NSFileManager::defaultManager();
    const std::string staged = pathAppending(files.temporaryFolder(), stagedFilePrefix + makeUUID());
    // If writing fails the body file stays unset; chunkSubdataGenerated then sends the bytes from
    // memory, and beginChunkFetcher creates no background session for them.
    if (files.write(data, staged, false)) fetcher.setBodyFileURL(NSURL::fileURL(staged));
}

/// From about there on. A short rest goes with the last chunk.
BVKSessionUploadFetcher::Chunk BVKSessionUploadFetcher::chunkAt(int64_t offset) {
    const int64_t full = fullUploadLength(), granularity = uploadGranularity();
    int64_t length = chunkSize();
    // A file that fits into one chunk from its beginning may exceed the largest chunk, because it
    // can be sent from disk without being read into memory.
    const bool isWholeFile = uploadFileURL() && offset == 0 && length >= full;
    if (length < 1 || (length > largestChunk && !isWholeFile)) length = largestChunk;
    // Length and offset are both rounded down to the granularity, but the length to no less than
    // one unit. With granularity 256, chunk size 1000 and offset 300 this gives 768 bytes from
    // 256. At the very end the offset stays as it is, otherwise bytes the server already has would
    // be sent again instead of a bare finalize.
    if (granularity > 0 && offset < full) {
        length = std::max(length - length % granularity, granularity);
        offset -= offset % granularity;
    }
    const int64_t remaining = full - offset;
    // With a length of 1000, 3400 remaining bytes go as one last chunk, since 3400 - 2500 is less
    // than 1000; of 3500 bytes only 1000 are sent now. A last chunk can therefore be up to 2499
    // bytes longer than the chosen length. When nothing remains, the result is a last chunk of
    // length 0.
    const bool isLast = length >= remaining || remaining - smallestTail < length;
    return {offset, isLast ? remaining : length, isLast};
}

void BVKSessionUploadFetcher::uploadNextChunkWithOffset(int64_t from, const Dictionary& properties) {
    const int64_t full = fullUploadLength();
    if (full < 0) return invokeFinalCallbackWithData({}, unavailable("The length of the upload is not known"), Location::Forget);
    // The offset can be lower than the one asked for, so the code below has to use this one and
    // not from.
    const auto [offset, length, isLast] = chunkAt(from);

    const Fetcher fetcher = makeFetcher(Kind::Chunk, properties);
    const auto request = fetcher->mutableRequest();
    // A last chunk without bytes still has to be sent, as finalize alone, for the server to close
    // the upload.
    request->setValue(!isLast ? "upload" : length > 0 ? "upload, finalize" : "finalize", commandHeader);
    // handleResult reads this header back to learn how many bytes the chunk carried, so it must
    // match the body exactly.
    request->setValue(std::to_string(length), "Content-Length");
    request->setValue(std::to_string(offset), offsetHeader);
    const std::string ownComment = comment();
    // The range in the comment includes its last byte: 768 bytes from 256 are shown as 256-1023.
    // For an empty upload the lower bound of 0 avoids showing -1.
    fetcher->setCommentWithFormat("%@ (%lld-%lld)", ownComment.empty() ? "upload" : ownComment, offset,
                                  std::max<int64_t>(offset + length - 1, 0));
    {
        // Checking and registering under one lock leaves no gap for a pause: either it came first
        // and nothing is begun, or stopWork clears waitingForData_ and the bytes are dropped when
        // they arrive.
        std::lock_guard guard(lock_);
        if (isPaused_ || isStopped_) return;
        waitingForData_ = fetcher;
    }
    const NSURL file = uploadFileURL();
    // A provider or data in memory take precedence over the file, as they do in
    // generateChunkSubdataWithOffset.
    const bool comesFromFile = file && !uploadDataProvider() && !uploadData();
    if (comesFromFile) {
        const auto attributes = NSFileManager::defaultManager().attributes(file.path());
        if (!attributes) return invokeFinalCallbackWithData({}, attributes.error(), Location::Forget);
        // The caller's file is sent directly if it still has the expected size on disk. If it has
        // changed, the bytes are read instead and checked against the length before sending.
        if (offset == 0 && length >= full && int64_t(attributes->size) == length) {
            fetcher->setBodyFileURL(file);
            return beginChunkFetcher(fetcher, offset);
        }
    }
    generateChunkSubdataWithOffset(
        offset, length,
        [self = strong(this), fetcher, offset = offset, length = length, comesFromFile](std::optional<Data> data, NSError error) {
            // Staging happens here, on the queue that read the file, so the main queue does not
            // have to write it. The closure holds the fetcher, because waitingForData_ is only a
            // weak reference.
            if (comesFromFile && data) stage(*data, *fetcher);
            mainQueue()->async([=] { self->chunkSubdataGenerated(fetcher, offset, length, data, error); });
        });
}

// The response may be called before this returns, as with data in memory, or later from the global
// queue when a file is read. Callers must cope with both.
void BVKSessionUploadFetcher::generateChunkSubdataWithOffset(int64_t offset, int64_t length, const DataResponse& response) {
    if (const DataProvider provider = uploadDataProvider()) return provider(offset, length, response);
    if (const auto data = uploadData()) {
        const auto size = int64_t(data->size());
        // Ten bytes asked for offset 8 and length 4 fail, since 12 lies beyond the end; data in
        // memory are not cut short.
        if (size < offset + length)
            return response({}, unavailable(format("Range invalid for upload data.  offset: %lld\tlength: %lld\tdataLength: %lld", offset,
                                                   length, size)));
        return response(data->subdata(size_t(offset), size_t(length)), {});
    }
    Process::current().global->async([self = strong(this), offset, length, response] {
        const auto bytes = resultOf([&] { return self->readFile(offset, length); });
        response(bytes ? std::optional(*bytes) : std::nullopt, bytes.error());
    });
}

Result<Data> BVKSessionUploadFetcher::readFile(int64_t offset, int64_t length) {
    // A file handle has a single position, so seek and read must not be interleaved with another
    // reader or with fullUploadLength measuring the same handle.
    std::lock_guard guard(readingFile_);
    auto file = uploadFileHandle();
    // A file URL wins over a handle and is opened anew for each chunk. The read can return fewer
    // bytes than asked for near the end of the file; chunkSubdataGenerated finds that out.
    if (const NSURL url = uploadFileURL()) {
        auto opened = NSFileHandle::open(url.path(), NSFileHandle::Open::Reading);
        if (!opened) return opened.error();
        file = *opened;
    }
    if (!file) return unavailable("There is nothing to upload");
    if (auto moved = file->seek(uint64_t(offset)); !moved) return unavailable(moved.error().localizedDescription());
    auto bytes = file->read(size_t(length));
    return bytes ? bytes : Result<Data>(unavailable(bytes.error().localizedDescription()));
}

void BVKSessionUploadFetcher::chunkSubdataGenerated(const Fetcher& fetcher, int64_t offset, int64_t length, std::optional<Data> data,
                                                    NSError error) {
    bool isWanted = false;
    {
        std::lock_guard guard(lock_);
        // Comparing with the waiting fetcher, and not just testing for one, also rejects bytes
        // that arrive late for an earlier chunk after the upload was paused and resumed.
        isWanted = waitingForData_.lock() == fetcher;  // else somebody has paused or stopped the upload meanwhile
        if (isWanted) waitingForData_.reset();
    }
    if (data && int64_t(data->size()) != length) {  // the server would wait for the rest, or miss it
        error = unavailable(format("The chunk has %tu bytes in place of %lld", data->size(), length));
        data.reset();
    }
    // A fetcher that will not begin leaves its staged file to be removed here. The caller hears of
    // a failure only if the chunk was still wanted; after a pause or stop the bytes are dropped
    // silently.
    if (!isWanted || !data) {
        if (const NSURL staged = fetcher->bodyFileURL()) (void)NSFileManager::defaultManager().remove(staged.path());
        if (isWanted) invokeFinalCallbackWithData({}, error ? error : unavailable("chunkData is nil"), Location::Forget);
        return;
    }
    if (!fetcher->bodyFileURL()) fetcher->setBodyData(data);
    beginChunkFetcher(fetcher, offset);
}

void BVKSessionUploadFetcher::beginChunkFetcher(const Fetcher& fetcher, int64_t offset) {
    // The offset must be written before the session identifier is made, because the metadata in it
    // include currentOffset, from which a rebuilt upload goes on.
    write(currentOffset_, offset);
    if (fetcher->bodyFileURL() && useBackgroundSession()) fetcher->createSessionIdentifierWithMetadata(uploadSessionIdentifierMetadata());
    begin(fetcher, Kind::Chunk);
}

void BVKSessionUploadFetcher::handleResult(const Fetcher& fetcher, Kind kind, const std::optional<Data>& data, const NSError& error) {
    // Three ways lead on from here: a failure or an inconclusive answer goes to a query or ends
    // the upload, a final or cancelled status ends it, and otherwise the offset advances and the
    // next chunk follows.
    const UploadStatus status = uploadStatusFromResponseHeaders(fetcher->responseHeaders());
    const auto request = fetcher->mutableRequest();
    const int64_t length = request ? integerFromText(request->valueForHTTPHeaderField("Content-Length").value_or("0")) : 0;
    const bool isOver = status == UploadStatus::Final || status == UploadStatus::Cancelled;
    // A request without bytes, such as a bare finalize, proves nothing unless the server says the
    // upload is over, so its offset is asked for. A query that failed is left out, or it would
    // call for another query each time.
    const bool needsQuery = length <= 0 && !isOver && !(kind == Kind::Query && error);
    if (error || needsQuery) {
        // A 4xx other than 404 with status active means that the server still has the upload but
        // did not take this chunk, for instance because of its offset. A query can then put things
        // right.
        const bool isRefused = error.domain() == BVKSessionFetcherStatusDomain && error.code() >= 400 && error.code() < 500 &&
                               error.code() != 404 && status == UploadStatus::Active && length > 0;
        bool isWorthATry = needsQuery || isRefused;
        {
            std::lock_guard guard(lock_);
            // The flag was set by the retry block for this failure. Taking it out here keeps it
            // from applying to a later one.
            if (std::exchange(shouldInitiateOffsetQuery_, false)) isWorthATry = true;
        }
        if (isWorthATry) return queryAfterFailure(fetcher, data, error);
        // The location is kept after such a failure, unlike after a final or cancelled status,
        // where it is of no more use.
        invokeFinalCallbackWithData(data, error, Location::Keep);
        return destroyChunkFetcher();
    }
    if (isOver) {
        if (status == UploadStatus::Final) {
            setDownloadedData(data);
            write(recentChunkStatusCode_, fetcher->statusCode());
        }
        destroyChunkFetcher();
        // If a query brought the final status there may be no chunk fetcher, and
        // destroyChunkFetcher then returns without saving headers. They are written here for both
        // cases.
        write(recentChunkResponseHeaders_, fetcher->responseHeaders());
        return status == UploadStatus::Final ? invokeFinalCallbackWithData(data, {}, Location::Forget)
                                             : invokeFinalCallbackWithData({}, prematureFailure(data), Location::Forget);
    }
    // The whole body counts as received: offset 256 plus 768 bytes gives 1024. If the last chunk
    // succeeds without a final status, the offset reaches the full length and the next request is
    // a bare finalize.
    const int64_t offset = currentOffset() + length;
    write(currentOffset_, offset);
    if (status == UploadStatus::Active) noteReached(offset);
    // The properties are copied first because destroyChunkFetcher strips them from the fetcher.
    const Dictionary properties = fetcher->properties();
    destroyChunkFetcher();
    uploadNextChunkWithOffset(offset, properties);
}

// After a failure the server knows best how far it has come

void BVKSessionUploadFetcher::sendQueryForUploadOffsetWithFetcherProperties(const Dictionary& properties) {
    const Fetcher fetcher = makeFetcher(Kind::Query, properties);
    begin(fetcher, Kind::Query);
}

void BVKSessionUploadFetcher::queryFetcherFinished(const Fetcher& fetcher, const std::optional<Data>& data, const NSError& error) {
    if (error) return handleResult(fetcher, Kind::Query, data, error);
    const HTTPHeaderFields headers = fetcher->responseHeaders();
    const UploadStatus status = uploadStatusFromResponseHeaders(headers);
    if (status == UploadStatus::Final) return handleResult(fetcher, Kind::Query, data, {});
    const auto received = headers.value(sizeReceivedHeader);
    const int64_t offset = integerFromText(received.value_or("0")), full = fullUploadLength();
    // The server's count decides, whether it lies before or after our own offset. Without the
    // header, or with a count outside 0 to the full length, there is no place to go on from.
    const bool isNonsense = !received || offset < 0 || offset > full;  // nobody who knows this upload says so
    if (status == UploadStatus::Cancelled || isNonsense) return handleResult(fetcher, Kind::Query, data, prematureFailure(data));
    retrieveUploadChunkGranularityFromResponseHeaders(headers);
    noteReached(offset);
    uploadNextChunkWithOffset(offset, properties());
}

void BVKSessionUploadFetcher::noteReached(int64_t offset) {
    std::lock_guard guard(lock_);
    // Going over the same bytes again is no progress. After 5000 has been reached, an answer of
    // 4096 leaves the stall running, and only an offset above 5000 ends it.
    if (offset <= furthestOffset_) return;
    furthestOffset_ = offset;
    stalledSince_.reset();
}

/// At once when bytes have arrived since the failure before this one; else after longer and longer waits, and in the end no more.
void BVKSessionUploadFetcher::queryAfterFailure(const Fetcher& fetcher, const std::optional<Data>& data, const NSError& error) {
    const Dictionary properties = fetcher->properties();
    // Status, headers and properties are read before destroyChunkFetcher lets go of the fetcher.
    // Only a 503 with Retry-After lengthens the wait.
    const bool isAskedToWait = fetcher->statusCode() == 503 && fetcher->responseHeaders().value("Retry-After");
    const double asked = isAskedToWait ? fetcher->nextRetryInterval() : 0;
    destroyChunkFetcher();
    const Duration now = Process::current().engine.now();
    const double ceiling = maxRetryInterval() > 0 ? maxRetryInterval() : longestQueryInterval;
    const double factor = retryFactor() > 0 ? retryFactor() : defaultQueryFactor;
    double wait = 0, stalled = 0;
    {
        std::lock_guard guard(lock_);
        // The first failure after progress waits 0 and notes the time. With a minimum of 1, a
        // factor of 2 and a ceiling of 600, the next waits are 1, 2, 4 and so on up to 512.
        if (stalledSince_) {
            wait = std::max(std::min(lastQueryInterval_ * factor, ceiling), minRetryInterval());
            stalled = seconds(now - *stalledSince_);
        } else {
            stalledSince_ = now;
        }
        lastQueryInterval_ = wait;
    }
    // In that example the following wait would be 1024, is cut to 600 and so ends the upload. A
    // stall that lasts too long, counting the time the server asks for, ends it too.
    if (wait >= ceiling || stalled + asked > ceilingsUntilGivingUp * ceiling)
        return invokeFinalCallbackWithData(data, error ? error : prematureFailure(data), Location::Keep);
    // The server's wait is not stored in lastQueryInterval_, so it does not speed up the growth of
    // our own waits.
    wait = std::max(wait, asked);
    if (wait == 0) return sendQueryForUploadOffsetWithFetcherProperties(properties);
    // The check and the storing of the timer share one lock, so a pause either prevents the timer
    // or finds it in queryTimer_ and invalidates it.
    std::lock_guard guard(lock_);
    if (isPaused_ || isStopped_) return;
    queryTimer_ = mainQueue()->after(durationFromSeconds(wait), [self = strong(this), properties] {
        self->write(self->queryTimer_, nullptr);
        self->sendQueryForUploadOffsetWithFetcherProperties(properties);
    });
}

// The fetchers that do the work

BVKSessionUploadFetcher::Fetcher BVKSessionUploadFetcher::makeFetcher(Kind kind, const Dictionary& properties) {
    const auto own = mutableRequest();
    const auto request = make<NSMutableURLRequest>(uploadLocationURL());
    request->HTTPMethod = "PUT";
    // An upload made from a location has no request of its own, so there is no user agent or
    // timeout to copy.
    if (own) {
        const std::string userAgent = own->valueForHTTPHeaderField("User-Agent").value_or("");
        if (!userAgent.empty()) request->setValue(userAgent, "User-Agent");
        request->timeoutInterval = own->timeoutInterval;
    }
    const Fetcher fetcher = BVKSessionFetcher::fetcherWithRequest(request);
    // These settings are copied for each new fetcher; a change made on the upload during a chunk
    // takes effect with the next request.
    fetcher->setCallbackQueue(callbackQueue());
    fetcher->setSessionUserInfo(sessionUserInfo());
    fetcher->setConfigurationBlock(configurationBlock());
    fetcher->setAllowedInsecureSchemes(allowedInsecureSchemes());
    fetcher->setAllowLocalhostRequest(allowLocalhostRequest());
    fetcher->setAllowInvalidServerCertificates(allowInvalidServerCertificates());
    fetcher->setProperties(properties);
    // The parent is set after the other properties, so that the given dictionary cannot replace
    // it.
    fetcher->setProperty(toValue(Parent(strong(this))), parentKey);
    if (kind == Kind::Chunk) {
        fetcher->setUseUploadTask(true);
    } else {
        const std::string ownComment = comment();
        fetcher->setCommentWithFormat(kind == Kind::Query ? "%@ (query offset)" : "%@ (cancel)",
                                      ownComment.empty() ? "upload" : ownComment);
        fetcher->setBodyData(Data());
        fetcher->mutableRequest()->setValue(kind == Kind::Query ? "query" : "cancel", commandHeader);
    }
    attachToChunkFetcher(fetcher);
    write(lastChunkRequest_, fetcher->mutableRequest());
    return fetcher;
}

/// Lets it report how many bytes it has sent, and ask whether its failure is worth another try. It never tries again itself.
void BVKSessionUploadFetcher::attachToChunkFetcher(const Fetcher& fetcher) {
    // Retrying is enabled so that the fetcher asks the block below at all. The answer it gets is
    // false each time: part of the body may have arrived, so a new query has to find the offset
    // instead of the same bytes being sent again.
    fetcher->setRetryEnabled(true);
    fetcher->setMaxRetryInterval(maxRetryInterval());
    fetcher->setRetryBlock([self = strong(this)](bool suggested, const NSError& error, std::function<void(bool)> response) {
        auto decide = [self, response](bool willRetry) {
            // The flag must be set before the response, since that lets the fetch end and
            // handleResult reads the flag.
            if (willRetry) self->write(self->shouldInitiateOffsetQuery_, true);
            response(false);
        };
        if (!self->isRetryEnabled()) return decide(false);
        const RetryBlock own = self->retryBlock();
        own ? own(suggested, error, decide) : decide(suggested);
    });
    fetcher->setSendProgressBlock([self = strong(this)](int64_t now, int64_t total, int64_t) {
        // A start body of unknown length counts as 0. With a start body of 100, a chunk at 768
        // with 200 bytes sent and 10000 bytes in full, the report is 1068 of 10100.
        const int64_t start = std::max<int64_t>(self->bodyLength(), 0);
        self->reportSent(now, start + self->currentOffset() + total, start + self->fullUploadLength());
    });
}

void BVKSessionUploadFetcher::begin(const Fetcher& fetcher, Kind kind) {
    {
        std::lock_guard guard(lock_);
        // A cancel request must get through here, because stopFetching has already marked the
        // upload as stopped when it sends one.
        if (kind != Kind::Cancel && (isPaused_ || isStopped_)) return;
        shouldInitiateOffsetQuery_ = false;
        waitingForData_.reset();
        // The fetcher is noted before it begins, since its handler ignores a result that does not
        // come from the fetcher in flight.
        fetcherInFlight_ = fetcher;
        if (kind == Kind::Chunk) chunkFetcher_ = fetcher;
    }
    fetcher->beginFetchWithCompletionHandler(resultHandler(fetcher, kind));
}

BVKSessionFetcher::CompletionHandler BVKSessionUploadFetcher::resultHandler(const Fetcher& fetcher, Kind kind) {
    // The handler belongs to the fetcher, so it refers to it weakly to avoid a cycle, but holds
    // the upload strongly until the result is there. The result of a cancel matches neither kind
    // below and is ignored.
    return [self = strong(this), weak = std::weak_ptr(fetcher), kind](auto& data, auto& error) {
        const Fetcher finished = weak.lock();
        {
            std::lock_guard guard(self->lock_);
            if (!finished || self->fetcherInFlight_.lock() != finished) return;  // given up meanwhile
            self->fetcherInFlight_.reset();
        }
        if (kind == Kind::Chunk) self->handleResult(finished, kind, data, error);
        if (kind == Kind::Query) self->queryFetcherFinished(finished, data, error);
    };
}

void BVKSessionUploadFetcher::reportSent(int64_t now, int64_t total, int64_t expected) {
    const ProgressBlock report = sendProgressBlock();
    if (report)
        invokeOnQueue(read(delegateCallbackQueue_), AfterStop::Skip, [report, now, total, expected] { report(now, total, expected); });
}

void BVKSessionUploadFetcher::didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) {
    // The full upload is added to the expected bytes of the start request, so the total matches
    // the one reported during the chunks.
    reportSent(now, total, expected + fullUploadLength());
}

// Pausing, stopping, waiting

void BVKSessionUploadFetcher::pauseFetching() {
    {
        std::lock_guard guard(lock_);
        if (isStopped_) return;
        isPaused_ = true;
    }
    // The start request is not among the work stopped here. Its answer still stores the location,
    // but uploadNextChunkWithOffset sends nothing while the upload is paused.
    stopWork();
}

void BVKSessionUploadFetcher::resumeFetching() {
    {
        std::lock_guard guard(lock_);
        // Resuming an upload that is not paused does nothing, so two calls in a row send one
        // query.
        if (!std::exchange(isPaused_, false) || !uploadLocationURL_) return;  // the start's answer goes on by itself
        // The time spent paused must not count as a stall, or the next failure could end the
        // upload at once.
        stalledSince_.reset();
    }
    sendQueryForUploadOffsetWithFetcherProperties(properties());
}

void BVKSessionUploadFetcher::stopFetching() {
    NSURL location;
    {
        std::lock_guard guard(lock_);
        // Only the first stop takes the location, so repeated calls do not send a second cancel.
        if (!std::exchange(isStopped_, true)) location = uploadLocationURL_;
    }
    if (location) {
        stopWork();
        // makeFetcher addresses the cancel to the stored location, which is why that is cleared
        // only afterwards.
        begin(makeFetcher(Kind::Cancel, properties()), Kind::Cancel);
        setUploadLocationURL({});
    }
    BVKSessionFetcher::stopFetching();
}

/// Ends whatever is under way for the chunks; nobody hears of it.
void BVKSessionUploadFetcher::stopWork() {
    // This comes first because it also saves the chunk's headers and removes its staged file; what
    // is left in flight after it is a query or a cancel.
    destroyChunkFetcher();
    Fetcher inFlight;
    std::shared_ptr<Timer> timer;
    {
        std::lock_guard guard(lock_);
        // The pointer is emptied before the fetcher is stopped, so a result that still comes in is
        // taken as given up.
        inFlight = std::exchange(fetcherInFlight_, {}).lock();
        timer.swap(queryTimer_);
        waitingForData_.reset();
    }
    if (inFlight) inFlight->stopFetching();
    if (timer) timer->invalidate();
}

void BVKSessionUploadFetcher::destroyChunkFetcher() {
    Fetcher fetcher;
    {
        std::lock_guard guard(lock_);
        fetcher = std::exchange(chunkFetcher_, {}).lock();
        if (!fetcher) return;
        if (fetcherInFlight_.lock() == fetcher) fetcherInFlight_.reset();
    }
    // Headers are read before the fetcher is stopped and kept for responseHeaders, which no longer
    // finds a chunk to ask.
    const HTTPHeaderFields headers = fetcher->responseHeaders();
    fetcher->stopFetching();
    write(recentChunkResponseHeaders_, headers);
    const std::string file = fetcher->bodyFileURL().path();
    if (file.find(std::string("/") + stagedFilePrefix) != std::string::npos) (void)NSFileManager::defaultManager().remove(file);
    // The parent stays, so parentUploadFetcher still works for a chunk that has ended.
    fetcher->setProperties({{parentKey, fetcher->propertyForKey(parentKey)}});
}

void BVKSessionUploadFetcher::stopFetchReleasingCallbacks(bool release) {
    BVKSessionFetcher::stopFetchReleasingCallbacks(release);
    if (release) releaseUploadCallbacks();
}

void BVKSessionUploadFetcher::invokeFinalCallbackWithData(const std::optional<Data>& data, const NSError& error, Location location) {
    CompletionHandler completion;
    QueueRef queue;
    {
        std::lock_guard guard(lock_);
        if (location == Location::Forget) uploadLocationURL_ = {};
        // Handler and queue are copied under the lock because both are released below, possibly
        // before the callback runs. A second call finds no handler and reports nothing.
        completion = delegateCompletionHandler_;
        queue = delegateCallbackQueue_;
    }
    if (completion) invokeOnQueue(queue, AfterStop::Skip, [completion, data, error] { completion(data, error); });
    releaseUploadCallbacks();
    releaseCallbacks();
}

void BVKSessionUploadFetcher::releaseUploadCallbacks() {
    // From here on the upload can be begun again. A data provider is dropped as well and has to be
    // set anew for that.
    write(isUnderWay_, false);
    write(waitingForData_, {});
    write(delegateCallbackQueue_, nullptr);
    write(delegateCompletionHandler_, nullptr);
    write(uploadDataProvider_, nullptr);
}

bool BVKSessionUploadFetcher::waitForCompletionWithTimeout(double timeout) {
    const Duration began = Process::current().engine.now();
    auto isOver = [this] {
        std::lock_guard guard(lock_);
        // Between two chunks or during a wait for a query nothing is in flight, so isUnderWay_
        // must also be false, unless the upload is paused.
        return fetcherInFlight_.expired() && (!isUnderWay_ || isPaused_);
    };
    if (!waitUntil(isOver, timeout, isMainThread())) return false;
    // The base class gets what is left of the time: 6 of 10 seconds if 4 have passed. A paused
    // upload counts as waited for.
    return isPaused() || BVKSessionFetcher::waitForCompletionWithTimeout(timeout - seconds(Process::current().engine.now() - began));
}

// What there is to know

std::shared_ptr<BVKSessionFetcher> BVKSessionUploadFetcher::activeFetcher() {
    const Fetcher fetcher = read(fetcherInFlight_).lock();
    // During the start, or while a query is being waited for, no other fetcher is at work and the
    // upload stands for itself.
    return fetcher ? fetcher : strong(this);
}

HTTPHeaderFields BVKSessionUploadFetcher::responseHeaders() const {
    // The current chunk answers first, then the headers saved from the last one, and the start
    // request's only when there has been neither.
    if (const Fetcher chunk = read(chunkFetcher_).lock()) return chunk->responseHeaders();
    const auto recent = read(recentChunkResponseHeaders_);
    return recent ? *recent : BVKSessionFetcher::responseHeaders();
}

int64_t BVKSessionUploadFetcher::statusCodeUnsynchronized() const {
    // The value -1 marks that no final answer has been recorded; until then the status is that of
    // the start request.
    return recentChunkStatusCode_ != -1 ? recentChunkStatusCode_ : BVKSessionFetcher::statusCodeUnsynchronized();
}

}  // namespace dulm
