/*
 * Carries one HTTP request through its tries: the waits for the service and the authorizer, the
 * connection, redirects, challenges, the body and the end. beginFetchMayDelay copies the settings
 * under the lock, and begin either hands the fetch over or starts a connection, whose reports come
 * back through the delegate methods. Finish and failure lead to the retry timer, or to the
 * completion handler followed by stopFetchReleasingCallbacks. connection_ and hasConnectionEnded_
 * decide whether a report still counts, and isStopped_ lets a begin and a stop on different
 * threads notice each other.
 */
#include "fetcher/connection/http_fetcher.h"

#include "fetcher/connection/http_fetcher_log.h"
#include "fetcher/mime/gather_input_stream.h"
#include "fetcher/session/files.h"
#include "fetcher/session/session_fetcher.h"
#include "fetcher/session/waiting.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr double longestRetryIntervalOfGet = 60, longestRetryIntervalOfOthers = 600;  // seconds

struct BVKHTTPFetcher::ClassState : NSObject {
    std::atomic<uint32_t> downloads{0};
};

std::shared_ptr<BVKHTTPFetcher> BVKHTTPFetcher::fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) {
    return make<BVKHTTPFetcher>(request);
}

std::shared_ptr<BVKHTTPFetcher> BVKHTTPFetcher::fetcherWithURL(const NSURL& url) {
    return fetcherWithRequest(make<NSMutableURLRequest>(url));
}

std::shared_ptr<BVKHTTPFetcher> BVKHTTPFetcher::fetcherWithURLString(const std::string& url) {
    return fetcherWithURL(NSURL::fromString(url));
}

// Works on a copy, so the headers and the method that a try changes don't show in the caller's
// request. A null request is accepted here and fails in begin.
BVKHTTPFetcher::BVKHTTPFetcher(const std::shared_ptr<NSURLRequest>& request)
    : settings_{.request = request ? request->mutableCopy() : nullptr} {}

void BVKHTTPFetcher::didMake() {
    lastResort_.set(weakly(this, [this] {
        write(retryTimer_, nullptr);
        write(settings_.service, nullptr);
        releaseCallbacks();
    }));
}

// Beginning

bool BVKHTTPFetcher::beginFetchWithCompletionHandler(CompletionHandler completion) {
    if (isFetching()) {  // the fetch that runs goes on: only this caller is refused
        const NSError error(BVKHTTPFetcherErrorDomain, BVKHTTPFetcherErrorCannotBegin);
        if (completion) performLater(delegateQueue(), [completion, error] { completion({}, error); });
        return false;
    }
    // A stopFetching on another thread reads this after its cleanup; finding it false, it cleans
    // up once more. Cleared before the handler is stored, so that a stop in between isn't
    // forgotten.
    write(isStopped_, false);
    write(callbacks_.completionHandler, std::move(completion));
    return beginFetchMayDelay(true, true);
}

void BVKHTTPFetcher::performLater(const QueueRef& queue, Job job) {
    queue ? queue->async(std::move(job)) : RunLoop::current().perform(std::move(job));
}

void BVKHTTPFetcher::performOnStartThread(Job job) {
    const auto thread = read(thread_);
    if (delegateQueue() || !thread || thread.get() == &Thread::current())
        job();
    else
        thread->loop().perform(std::move(job));
}

bool BVKHTTPFetcher::beginFetchMayDelay(bool mayDelay, bool mayAuthorize) {
    const auto alive = strong(this);
    Settings settings;
    if (!take(settings)) return true;
    const bool hasBegun = begin(settings, mayDelay, mayAuthorize);
    // A stop that came before begin had stored connection_ found nothing to cancel; without this
    // check the connection would run on after stopFetching has returned.
    if (read(isStopped_)) stopFetchReleasingCallbacks(true);  // meanwhile: what it has got since then goes back
    return hasBegun;
}

/// What a try works with, at once: meanwhile anybody may change the settings, or stop the fetch. False when it runs already.
bool BVKHTTPFetcher::take(Settings& settings) {
    std::lock_guard guard(lock_);
    if (connection_) return false;
    thread_ = strong(&Thread::current());  // has to be known before somebody makes the fetch wait
    // Without loop modes, a thread other than the main one isn't expected to turn its loop, so its
    // callbacks go to the main queue. Set before the copy below, so that this try's connection
    // uses it too.
    if (!settings_.delegateQueue && runLoopModes_.empty() && !isMainThread()) settings_.delegateQueue = mainQueue();
    // Filled once and kept over retries: after a redirect from server A to server B the request
    // names B, but this still names A.
    if (!settings_.signedFor && settings_.request) settings_.signedFor = settings_.request->URL;
    settings = settings_;
    received_ = {};
    hasReceived_ = false;
    downloadedLength_ = 0;
    return true;
}

// The body is prepared before the authorizer is asked, which thus sees the final method. True says
// that nothing has failed so far, not that a connection exists: the service or the authorizer may
// have the fetch.
bool BVKHTTPFetcher::begin(const Settings& settings, bool mayDelay, bool mayAuthorizeNow) {
    const auto self = strong(this);
    const auto& request = settings.request;
    if (!request || !request->URL) return failToBegin({});
    const bool asksService = mayDelay && settings.service && servicePriority() != INT64_MIN;
    if (asksService && !settings.service->fetcherShouldBeginFetching(self)) return true;

    const bool isGet = prepareBody(settings);
    if (mayAuthorizeNow && mayAuthorize(settings) && !settings.authorizer->isAuthorizedRequest(request)) {
        settings.authorizer->authorizeRequest(request, [self](const NSError& error) {
            self->performOnStartThread([self, error] {
                if (!self->authorizer()) return;  // stopped meanwhile
                // Both flags are false: the service has had its say, and asking the authorizer
                // again could go round forever if the request still doesn't count as authorized.
                error ? self->failToBegin(error) : self->beginFetchMayDelay(false, false);
            });
        });
        return true;
    }
    if (const auto& history = settings.fetchHistory) {
        // A tag that the history added for an earlier try comes off first, or it would be taken
        // for the caller's. If there was no tag and the history adds one, hasAddedTag_ becomes
        // true; if the caller had set one, it stays false, and neither a retry nor a redirect
        // takes the tag off here.
        if (std::exchange(hasAddedTag_, false)) request->setValue({}, "If-None-Match");
        const bool isCallers = request->valueForHTTPHeaderField("If-None-Match").has_value();
        history->updateRequest(*request, isGet);
        hasAddedTag_ = !isCallers && request->valueForHTTPHeaderField("If-None-Match");
    }
    // Negative means not set. The choice is stored, so later tries keep it: 60 seconds for a plain
    // GET, 600 for one with a body, which prepareBody has made a POST.
    if (isRetryEnabled() && maxRetryInterval() < 0)
        setMaxRetryInterval(isGet || request->HTTPMethod == "HEAD" ? longestRetryIntervalOfGet : longestRetryIntervalOfOthers);
    if (!settings.downloadPath.empty())
        if (auto opened = openDownloadFile(); !opened) return failToBegin(opened.error());

    // The aliasing constructor gives a pointer to the private delegate base that counts as a
    // reference to the whole fetcher, so whoever holds it keeps the fetcher alive.
    const auto connection = make<NSURLConnection>(request, std::shared_ptr<NSURLConnectionDelegate>(self, this));
    connection->setDelegateQueue(settings.delegateQueue);
    {
        // All of this has to be set before start, since a report that arrives at once would
        // otherwise fail isCurrent and be dropped. hasReceived_ becomes true just for a body kept
        // in memory, and firstTryAt_ keeps the time of the first try over the retries.
        std::lock_guard guard(lock_);
        hasReceived_ = settings.downloadPath.empty();
        hasConnectionEnded_ = false;
        connection_ = connection;
        if (!firstTryAt_) firstTryAt_ = Process::current().engine.now();
        isStopNotificationNeeded_ = true;
    }
    connection->start();
    if (read(shouldFetchInBackground_)) beginBackgroundTask();
    NSNotificationCenter::defaultCenter().post(kBVKHTTPFetcherStartedNotification, self);
    return true;
}

/// Whether the request counts as a GET then.
bool BVKHTTPFetcher::prepareBody(const Settings& settings) {
    const auto& request = settings.request;
    // The override header outranks the real method: a POST that carries GET there, and has no
    // body, counts as a GET for the history and the retry limit.
    const std::string method = request->valueForHTTPHeaderField("X-HTTP-Method-Override").value_or(request->HTTPMethod);
    const bool isGet = method.empty() || method == "GET";
    if (!settings.bodyData && !settings.postStream) return isGet;
    if (isGet) request->HTTPMethod = "POST";
    if (settings.bodyData)
        request->HTTPBody = settings.bodyData;
    else
        request->HTTPBodyStream = shared<BVKHTTPFetcherLog>().loggedInputStreamForInputStream(*this, settings.postStream);
    return false;
}

/// Most streams can be read once.
bool BVKHTTPFetcher::canSendBodyAgain() const {
    const auto stream = postStream();
    return !stream || std::dynamic_pointer_cast<BVKGatherInputStream>(stream);
}

/// The caller's credentials are for the server that the caller has named: where a redirect has led, nobody signs.
bool BVKHTTPFetcher::mayAuthorize(const Settings& settings) {
    return settings.authorizer && settings.request && mayShareCredentials(settings.signedFor, settings.request->URL);
}

Result<> BVKHTTPFetcher::openDownloadFile() {
    // The counter keeps the fetchers of this process apart; the random part does so for processes
    // that share the folder.
    const std::string name = format("bvkhttpfetcher_%u_%u", ++shared<ClassState>().downloads, uint32_t(randomBits()));
    const std::string path = pathAppending(NSFileManager::defaultManager().temporaryFolder(), name);
    auto file = NSFileHandle::open(path, NSFileHandle::Open::UpdatingOrNew);
    if (!file) return file.error();
    write(temporaryDownloadPath_, path);
    write(downloadFileHandle_, *file);
    return {};
}

/// The callbacks hear it later. Always false.
bool BVKHTTPFetcher::failToBegin(NSError error) {
    if (!error) error = NSError(BVKHTTPFetcherErrorDomain, BVKHTTPFetcherErrorCannotBegin);
    // The handler has to run before releaseCallbacks empties it. The service is read first,
    // because the handler may set another one.
    auto end = [self = strong(this), error] {
        const auto fetcherService = self->service();
        self->invokeCallbacks({}, error);
        self->releaseCallbacks();
        if (fetcherService) fetcherService->fetcherDidStop(self);
        self->removeTemporaryFile();
    };
    performLater(delegateQueue(), end);
    return false;
}

// Waiting counts as fetching too, be it for a retry, the authorizer or the service. connection_ is
// cleared in stopFetchReleasingCallbacks, so a fetch whose connection has ended still counts while
// its completion handler runs.
bool BVKHTTPFetcher::isFetching() {
    const auto request = mutableRequest();
    const auto signer = authorizer();
    const auto fetcherService = service();
    if (read(connection_) || read(retryTimer_)) return true;
    if (!request) return false;
    return (signer && signer->isAuthorizingRequest(request)) || (fetcherService && fetcherService->isDelayingFetcher(strong(this)));
}

// What the connection reports

std::shared_ptr<NSURLRequest> BVKHTTPFetcher::willSendRequest(const Connection& connection, const std::shared_ptr<NSURLRequest>& proposed,
                                                              const std::shared_ptr<NSURLResponse>& redirectResponse) {
    if (!redirectResponse || !proposed || !isCurrent(connection)) return proposed;
    const auto current = mutableRequest();
    // Starts from our own request, so that its method, body and headers are kept; the proposed one
    // gives the address and those headers that it sets itself.
    const auto next = current->mutableCopy();
    const std::string_view scheme = current->URL.scheme(), newScheme = proposed->URL.scheme();
    const bool becomesSafer = equalIgnoringAsciiCase(scheme, "http") && equalIgnoringAsciiCase(newScheme, "https");
    // The server chooses the address but can't weaken the scheme: a redirect from https to http
    // stays on https, one from http to https is followed.
    next->URL = proposed->URL.withScheme(becomesSafer ? newScheme : scheme);
    if (!mayShareCredentials(current->URL, next->URL)) next->allHTTPHeaderFields.removeCredentials();
    for (auto& [name, value] : proposed->allHTTPHeaderFields) next->setValue(value, name);
    if (std::exchange(hasAddedTag_, false)) next->setValue({}, "If-None-Match");  // it is of another address
    write(response_, redirectResponse);
    // Logged before the request is replaced, so that the entry pairs the redirect's response with
    // the address that gave it.
    logWithError({});
    write(settings_.request, next->mutableCopy());
    return next;
}

void BVKHTTPFetcher::didReceiveAuthenticationChallenge(const Connection& connection, const NSURLAuthenticationChallenge& challenge,
                                                       const NSURLSessionDelegate::ChallengeCompletion& completion) {
    auto& space = challenge.protectionSpace;
    if (space.authenticationMethod == NSURLAuthenticationMethodServerTrust)
        return completion(NSURLSessionAuthChallengePerformDefaultHandling, nullptr);
    // After a redirect to a server that may not share the caller's credentials, its challenge is
    // refused and the try ends with an error.
    const bool isMeant = space.isProxy || mayShareCredentials(read(settings_.signedFor), mutableRequest()->URL);
    const auto credential = space.isProxy && read(proxyCredential_) ? read(proxyCredential_) : read(credential_);
    if (credential && isMeant && challenge.previousFailureCount < mostTriesOfACredential)
        return completion(NSURLSessionAuthChallengeUseCredential, credential);
    completion(NSURLSessionAuthChallengeCancelAuthenticationChallenge, nullptr);
    endWithError(connection, NSError(BVKHTTPFetcherErrorDomain, BVKHTTPFetcherErrorChallengeRefused, {{"challenge", toValue(challenge)}}));
}

std::shared_ptr<NSInputStream> BVKHTTPFetcher::needNewBodyStream(const Connection&, const std::shared_ptr<NSURLRequest>&) {
    return postStream() && canSendBodyAgain() ? shared<BVKHTTPFetcherLog>().loggedInputStreamForInputStream(*this, postStream()) : nullptr;
}

void BVKHTTPFetcher::didSendBodyData(const Connection&, int64_t now, int64_t total, int64_t expected) {
    if (const auto report = read(callbacks_.sentDataBlock)) report(now, total, expected);
}

void BVKHTTPFetcher::didReceiveResponse(const Connection& connection, const std::shared_ptr<NSURLResponse>& response) {
    if (!isCurrent(connection)) return;
    std::lock_guard guard(lock_);
    // A connection may report more than one response. Each begins a new body, so what came for the
    // one before is dropped.
    received_ = {};
    if (downloadFileHandle_) (void)downloadFileHandle_->truncate(0);
    downloadedLength_ = 0;
    response_ = response;
}

void BVKHTTPFetcher::didReceiveData(const Connection& connection, const Data& data) {
    if (!isCurrent(connection)) return;
    Result<> written;
    {
        std::lock_guard guard(lock_);
        if (downloadFileHandle_)
            written = downloadFileHandle_->write(data);
        else
            received_.append(data.view());
        downloadedLength_ += data.size();
    }
    if (!written)
        return endWithError(connection, NSError(BVKHTTPFetcherStatusDomain, BVKHTTPFetcherErrorFileWriteFailed,
                                                {{NSError::localizedDescriptionKey, written.error().localizedDescription()}}));
    // Hands over the whole body so far, not the new piece: after pieces of 3 and 4 bytes the block
    // has been given 3 and then 7. When the body goes to a file, the block gets empty data.
    if (const auto report = read(callbacks_.receivedDataBlock)) report(downloadedData().value_or(Data()));
}

// The end of a try

void BVKHTTPFetcher::connectionDidFinishLoading(const Connection& connection) {
    const auto alive = strong(this);
    if (!isCurrent(connection)) return;
    write(hasConnectionEnded_, true);
    int64_t status = statusCode();
    if (const auto history = fetchHistory()) {
        const auto request = mutableRequest();
        // Read before the history is changed below, which may drop the very entry that a 304
        // refers to.
        const auto cached = status == 304 && history->shouldCacheETaggedData() ? history->cachedDataForRequest(*request) : std::nullopt;
        if (read(downloadFileHandle_))
            history->removeCachedDataForRequest(*request);
        else
            history->updateFetchHistoryWithRequest(*request, response(), downloadedData());
        if (cached) {
            logWithError({});
            write(hasLoggedError_, true);
            // Just the local status becomes 200: response_ and statusCode() still say 304, as does
            // the entry logged above. If the file can't be rewritten, the 304 stays and is treated
            // as a failure below.
            if (substituteCachedData(cached)) status = 200;
        }
    }
    NSError error;
    bool willRetry = false;
    if (status >= 300) {
        if (!read(hasLoggedError_)) logWithError({});
        write(hasLoggedError_, true);
        willRetry = shouldRetryNowForStatus(status, {});
        if (!willRetry) error = statusError(status);
    } else if (read(downloadFileHandle_)) {
        // Moved before the handler runs, which then finds the file at downloadPath; a failed move
        // turns the good status into an error.
        error = keepDownload().error();
    }
    if (willRetry) beginRetryTimer();
    postStopNotificationIfNeeded();
    if (!willRetry) {
        invokeCallbacks(downloadedData(), error);
        stopFetchReleasingCallbacks(true);
    }
    if (!read(shouldDeferResponseBodyLogging_) && !read(hasLoggedError_)) logWithError({});
}

/// The server says that what we have is still right.
bool BVKHTTPFetcher::substituteCachedData(const std::optional<Data>& cached) {
    std::lock_guard guard(lock_);
    downloadedLength_ = cached->size();
    if (!downloadFileHandle_) {
        received_ = {};
        received_.append(cached->view());
        return true;
    }
    return downloadFileHandle_->truncate(0) && downloadFileHandle_->write(*cached);
}

Result<> BVKHTTPFetcher::keepDownload() {
    // The handle is let go before the move. The path is forgotten only when the move has worked;
    // otherwise removeTemporaryFile still finds it and deletes the leftover.
    write(downloadFileHandle_, nullptr);
    auto kept = moveOver(temporaryDownloadPath(), downloadPath());
    if (kept) write(temporaryDownloadPath_, "");
    return kept;
}

void BVKHTTPFetcher::didFailWithError(const Connection& connection, const NSError& error) { endWithError(connection, error); }

// The common end for a failed connection, a refused challenge and a failed write. If two of them
// come for one connection, the first sets hasConnectionEnded_ before it cancels, and isCurrent
// turns the second away.
void BVKHTTPFetcher::endWithError(const Connection& connection, const NSError& error) {
    const auto alive = strong(this);
    if (!isCurrent(connection)) return;
    write(hasConnectionEnded_, true);
    connection->cancel();  // it may not know yet
    logWithError(error);
    postStopNotificationIfNeeded();
    if (shouldRetryNowForStatus(0, error)) return beginRetryTimer();
    invokeCallbacks({}, error);
    stopFetchReleasingCallbacks(true);
}

// The caller's blocks

void BVKHTTPFetcher::invokeCallbacks(const std::optional<Data>& data, const NSError& error) {
    if (const auto completion = read(callbacks_.completionHandler)) completion(data, error);
    Dictionary info;
    if (data) info.emplace("data", *data);
    if (error) info.emplace("error", error);
    mainQueue()->async([self = strong(this), info] {
        NSNotificationCenter::defaultCenter().post(kBVKHTTPFetcherCompletionInvokedNotification, self, info);
    });
}

// Whoever still needs the handler, the queue or the authorizer has to copy it before. An empty
// handler lets waitForCompletionWithTimeout finish, and a missing authorizer tells a late
// authorization answer that the fetch was stopped.
void BVKHTTPFetcher::releaseCallbacks() {
    write(callbacks_, {});
    write(settings_.delegateQueue, nullptr);
    write(settings_.authorizer, nullptr);
}

void BVKHTTPFetcher::postStopNotificationIfNeeded() {
    {
        std::lock_guard guard(lock_);
        if (!std::exchange(isStopNotificationNeeded_, false)) return;
    }
    NSNotificationCenter::defaultCenter().post(kBVKHTTPFetcherStoppedNotification, strong(this));
}

void BVKHTTPFetcher::stopFetching() {
    do {
        // Set before the cleanup: a begin that stores its connection after the cleanup sees the
        // flag in beginFetchMayDelay and stops itself.
        write(isStopped_, true);
        stopFetchReleasingCallbacks(true);
    } while (!read(isStopped_));  // somebody has begun it meanwhile, and half of its callbacks are gone
}

void BVKHTTPFetcher::stopFetchReleasingCallbacks(bool release) {
    const auto self = strong(this);
    destroyRetryTimer();
    const Settings settings = read(settings_);
    std::shared_ptr<NSURLConnection> connection;
    {
        std::lock_guard guard(lock_);
        // Swapped out under the lock, so that two stops can't both cancel it; one that has already
        // ended needs no cancelling.
        connection.swap(connection_);
        if (hasConnectionEnded_) connection = nullptr;
    }
    if (connection) connection->cancel();
    postStopNotificationIfNeeded();
    if (settings.authorizer && settings.request) settings.authorizer->stopAuthorizationForRequest(settings.request);
    if (release) releaseCallbacks();
    removeTemporaryFile();
    if (settings.service) settings.service->fetcherDidStop(self);
    endBackgroundTask();
}

void BVKHTTPFetcher::removeTemporaryFile() {
    write(downloadFileHandle_, nullptr);
    std::string path;
    {
        std::lock_guard guard(lock_);
        path.swap(temporaryDownloadPath_);
    }
    if (!path.empty()) (void)NSFileManager::defaultManager().remove(path);
}

bool BVKHTTPFetcher::waitForCompletionWithTimeout(double timeout) {
    // Both conditions are needed: after failToBegin nothing is fetching any more, but the handler
    // is still queued, and the wait has to last until it has run.
    return waitUntil([this] { return !read(callbacks_.completionHandler) && !isFetching(); }, timeout, isMainThread() || !delegateQueue());
}

// Time to finish after the user has left

void BVKHTTPFetcher::beginBackgroundTask() {
    write(backgroundTask_, BVKSessionFetcher::fetcherUIApplication().beginBackgroundTask("BVKHTTPFetcher", [weak = weak(this)] {
        if (const auto self = weak.lock()) self->performOnStartThread([self] { self->backgroundFetchExpired(); });
    }));
}

void BVKHTTPFetcher::endBackgroundTask() {
    UIApplication::BackgroundTask task = UIApplication::UIBackgroundTaskInvalid;
    {
        std::lock_guard guard(lock_);
        std::swap(task, backgroundTask_);
    }
    if (task != UIApplication::UIBackgroundTaskInvalid) BVKSessionFetcher::fetcherUIApplication().endBackgroundTask(task);
}

void BVKHTTPFetcher::backgroundFetchExpired() {
    // The handler and the queue are copied before stopFetching, which clears both; afterwards
    // nobody could be told that the time ran out.
    auto tell = [self = strong(this), completion = read(callbacks_.completionHandler)] {
        if (completion) completion({}, NSError(BVKHTTPFetcherErrorDomain, BVKHTTPFetcherErrorBackgroundExpired));
    };
    const QueueRef queue = delegateQueue();
    stopFetching();
    queue ? queue->async(tell) : tell();
}

// What there is to know

std::optional<Data> BVKHTTPFetcher::downloadedData() const {
    // No value before a connection exists, nor for a download to a file; an empty body in memory
    // gives empty data instead.
    std::lock_guard guard(lock_);
    return hasReceived_ ? std::optional(received_.data()) : std::nullopt;
}

HTTPHeaderFields BVKHTTPFetcher::responseHeaders() const {
    const auto answer = std::dynamic_pointer_cast<NSHTTPURLResponse>(response());
    return answer ? answer->allHeaderFields : HTTPHeaderFields();
}

void BVKHTTPFetcher::addPropertiesFromDictionary(const Dictionary& more) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : more) properties_[key] = value;
}

void BVKHTTPFetcher::setProperty(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    if (value.isNull())
        properties_.erase(key);
    else
        properties_[key] = value;
}

std::string BVKHTTPFetcher::description() const {
    const auto request = mutableRequest();
    return format("%@ %p (%@)", isa(), static_cast<const void*>(this), request ? request->URL.description() : "");
}

void BVKHTTPFetcher::logWithError(const NSError& error) { shared<BVKHTTPFetcherLog>().logFetchWithError(*this, error); }

void BVKHTTPFetcher::setShouldDeferResponseBodyLogging(bool defer) {
    {
        std::lock_guard guard(lock_);
        // Logs just when deferring goes from true to false and no entry was made for an error or a
        // 304. Setting false twice logs once.
        if (std::exchange(shouldDeferResponseBodyLogging_, defer) == defer || defer || hasLoggedError_) return;
    }
    mainQueue()->async([self = strong(this)] { self->logWithError({}); });
}

}  // namespace dulm
