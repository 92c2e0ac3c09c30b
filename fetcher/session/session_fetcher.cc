#include "fetcher/session/session_fetcher.h"

#include "fetcher/session/class_state.h"
#include "fetcher/session/session_delegate_dispatcher.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"
#include "platform/system/system_log.h"

namespace dulm {

constexpr int mostGivenUpSessions = 5;
constexpr double longestRetryIntervalOfGet = 60, longestRetryIntervalOfOthers = 600;  // seconds

std::shared_ptr<BVKSessionFetcher::ClassState> BVKSessionFetcher::classState() { return strong(&shared<ClassState>()); }

std::shared_ptr<BVKSessionFetcher> BVKSessionFetcher::fetcherWithRequest(const std::shared_ptr<NSURLRequest>& request) {
    return make<BVKSessionFetcher>(request);
}

std::shared_ptr<BVKSessionFetcher> BVKSessionFetcher::fetcherWithURL(const NSURL& url) {
    return fetcherWithRequest(make<NSMutableURLRequest>(url));
}

std::shared_ptr<BVKSessionFetcher> BVKSessionFetcher::fetcherWithURLString(const std::string& url) {
    return fetcherWithURL(NSURL::fromString(url));
}

std::shared_ptr<BVKSessionFetcher> BVKSessionFetcher::fetcherWithDownloadResumeData(const Data& resumeData) {
    auto fetcher = make<BVKSessionFetcher>();
    fetcher->setComment("Resuming download");
    fetcher->setDownloadResumeData(resumeData);
    return fetcher;
}

BVKSessionFetcher::BVKSessionFetcher(const std::shared_ptr<NSURLRequest>& request, std::shared_ptr<NSURLSessionConfiguration> configuration)
    : process_(Process::current()),
      class_(classState()),
      settings_{
          .request = request ? request->mutableCopy() : nullptr, .configuration = std::move(configuration), .delegateQueue = process_.main},
      callbacks_{.queue = process_.main} {
    if (request && request->HTTPBody) bodyLength_ = int64_t(request->HTTPBody->size());
}

BVKSessionFetcher::~BVKSessionFetcher() {
    if (sessionIdentifier_.empty()) return;
    std::lock_guard guard(class_->lock);
    const auto known = class_->fetchersByIdentifier.find(sessionIdentifier_);
    if (known != class_->fetchersByIdentifier.end() && known->second.expired()) class_->fetchersByIdentifier.erase(known);
}

// Beginning

void BVKSessionFetcher::beginFetchWithCompletionHandler(CompletionHandler completion) {
    if (isFetching() && sessionIdentifier().empty()) {  // the fetch that runs goes on: only this caller is refused
        const NSError error = beginError(BVKSessionFetcherErrorCannotBegin);
        if (completion) invokeOnCallbackQueue(AfterStop::Skip, [completion, error] { completion({}, error); });
        return;
    }
    write(callbacks_.completionHandler, std::move(completion));
    beginFetchMayDelay(true, true);
}

NSError BVKSessionFetcher::beginError(BVKSessionFetcherError code) const {
    const auto request = mutableRequest();
    const std::string url = request && request->URL ? request->URL.absoluteString() : "(missing URL)";
    return NSError(BVKSessionFetcherErrorDomain, code, {{NSURLErrorFailingURLStringErrorKey, url}});
}

/// What a try works with, taken at once when it begins: meanwhile anybody may change the settings, or stop the fetch.
struct BVKSessionFetcher::Try : Settings {
    std::string sessionIdentifier;
    ConfigurationBlock configurationBlock;
    std::shared_ptr<NSURLSession> session;
    bool canShareSession = false;
    std::shared_ptr<NSURLSessionTask> task;
    TestBlock testBlock;

    bool isDataRequest() const { return request && request->URL.scheme() == "data"; }
    bool needsUpload() const { return useUploadTask || bodyFileURL || bodyStreamProvider; }
};

void BVKSessionFetcher::beginFetchMayDelay(bool mayDelay, bool mayAuthorize) {
    const auto alive = strong(this);
    Try next;
    if (!take(next)) return;
    prepare(next, mayDelay, mayAuthorize);
    if (read(userStoppedFetching_)) return stopFetchReleasingCallbacks(true);  // what it has got since then goes back
    if (!next.task) return;
    next.testBlock ? simulateFetch(next.testBlock) : next.task->resume();
}

/// False when it runs already.
bool BVKSessionFetcher::take(Try& next) {
    std::vector<Data> dropped;  // dies outside the lock
    std::lock_guard guard(lock_);
    if (!initialBeginFetchDate_) {
        initialBeginFetchDate_ = Date::now();
        if (settings_.service) timesStoppedAllBefore_ = settings_.service->timesStoppedAllFetchers();
    }
    if (sessionTask_) return false;
    if (!settings_.meantFor && settings_.request) settings_.meantFor = settings_.request->URL;
    static_cast<Settings&>(next) = settings_;
    usingBackgroundSession_ = useBackgroundSession() && canFetchWithBackgroundSession();
    if (next.isDataRequest() && !sessionIdentifier_.empty()) {
        sessionIdentifier_.clear();
        usingBackgroundSession_ = false;
    }
    next.sessionIdentifier = sessionIdentifier_;
    next.configurationBlock = callbacks_.configurationBlock;
    next.session = session_;
    dropped.swap(downloaded_);
    hasDownloaded_ = false;
    downloadedLength_ = 0;
    response_ = nullptr;
    return true;
}

/// An error when there is nothing to fetch, or nothing to send.
NSError BVKSessionFetcher::whatForbids(const Try& next) const {
    const bool hasAim = (next.request && next.request->URL) || next.downloadResumeData || !next.sessionIdentifier.empty();
    if (!hasAim) return beginError(BVKSessionFetcherErrorCannotBegin);
    const std::string file = next.bodyFileURL.path();
    const NSError error = file.empty() ? NSError() : NSFileManager::defaultManager().attributes(file).error();
    if (error) NSLog(format("Body file is unreachable: %@\n  %@", file, error));
    return error;
}

/// As far as it comes for now: a service may make it wait, and who signs may need time.
void BVKSessionFetcher::prepare(Try& next, bool mayDelay, bool mayAuthorize) {
    if (const NSError error = whatForbids(next)) return failToBeginFetchWithError(error);
    const bool isRestoring = !next.sessionIdentifier.empty() && !next.request;
    findSession(next);
    if (isRestoring) return checkRestoredSession(*next.session);

    const bool asksService = mayDelay && next.service && servicePriority() != INT64_MIN;
    if (asksService && !next.service->fetcherShouldBeginFetching(strong(this))) {  // the service begins it when there is room
        if (next.canShareSession) setSession(nullptr);
        return;
    }
    const bool isSmall = prepareBody(next);
    const bool isSigned = !mayAuthorize || !next.authorizer || !next.request || next.isDataRequest() ||
                          !mayHaveCredentials(next.request->URL) || next.authorizer->isAuthorizedRequest(next.request);
    if (!isSigned) {
        if (next.canShareSession) setSession(nullptr);
        return next.authorizer->authorizeRequest(next.request, [self = strong(this)](const NSError& error) {
            error ? self->failToBeginFetchWithError(error) : self->beginFetchMayDelay(false, false);
        });
    }
    {
        std::lock_guard guard(lock_);
        if (retryEnabled_ && maxRetryInterval_ <= 0) maxRetryInterval_ = isSmall ? longestRetryIntervalOfGet : longestRetryIntervalOfOthers;
    }
    makeTask(next);
}

void BVKSessionFetcher::makeTask(Try& next) {
    std::string complaint;
    next.task = taskOf(next, complaint);
    for (int tries = 0; !next.task && next.canShareSession && tries < mostGivenUpSessions; ++tries) {  // given up in this very moment
        next.session = nullptr;
        findSession(next);
        next.task = taskOf(next, complaint);
    }
    if (next.task) return startTask(next);
    if (read(userStoppedFetching_)) return;
    NSLog(complaint);
    failToBeginFetchWithError(beginError(BVKSessionFetcherErrorNoTask));
}

void BVKSessionFetcher::startTask(Try& next) {
    if (!next.taskDescription.empty()) next.task->setTaskDescription(next.taskDescription);
    if (next.taskPriority >= 0) next.task->setPriority(next.taskPriority);
    bool isStopUntold = false;  // of the try before
    {
        std::lock_guard guard(lock_);
        setSessionTask(next.task);
        hasDownloaded_ = !callbacks_.accumulateDataBlock && !std::dynamic_pointer_cast<NSURLSessionDownloadTask>(next.task);
        if (!callbacks_.testBlock) {
            std::lock_guard classGuard(class_->lock);
            callbacks_.testBlock = class_->globalTestBlock;
        }
        next.testBlock = callbacks_.testBlock;
        isUsingTestBlock_ = next.testBlock != nullptr;
        if (!firstTryAt_) firstTryAt_ = process_.engine.now();
        isStopUntold = std::exchange(isStopNotificationNeeded_, true);
    }
    if (!next.skipBackgroundTask && !isUsingBackgroundSession()) beginBackgroundTask();
    addPersistedBackgroundSessionToDefaults();
    if (isStopUntold) postOnMainThread(kBVKSessionFetcherStoppedNotification);
    postOnMainThread(kBVKSessionFetcherStartedNotification);
    if (next.service) next.service->fetcherDidBeginFetching(strong(this));
}

/// The service's shared session where that will do, else one of its own.
void BVKSessionFetcher::findSession(Try& next) {
    next.canShareSession = !isUsingBackgroundSession() && next.sessionIdentifier.empty();
    write(canShareSession_, next.canShareSession);
    if (next.session) return;
    BVKSessionFetcherServiceProtocol::SharedSession shared;
    if (next.canShareSession && next.service) shared = next.service->sessionForFetcherCreation();
    next.session = shared.session;
    if (next.session) return setSession(next.session);

    if (!next.configuration) {
        if (next.canShareSession) {
            next.configuration = NSURLSessionConfiguration::ephemeralSessionConfiguration();
        } else {
            if (next.sessionIdentifier.empty()) next.sessionIdentifier = createSessionIdentifierWithMetadata();
            {
                std::lock_guard guard(class_->lock);
                class_->fetchersByIdentifier[next.sessionIdentifier] = weak(this);
            }
            next.configuration = NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier(next.sessionIdentifier);
            usingBackgroundSession_ = true;
        }
        setConfiguration(next.configuration);
    }
    const auto adjusted = next.configuration->copy();  // others may use the same one
    adjusted->HTTPCookieStorage = next.cookieStorage;
    if (next.configurationBlock) next.configurationBlock(*this, *adjusted);
    std::shared_ptr<NSURLSessionDelegate> delegate = strong(this);
    if (shared.creation) delegate = shared.creation->dispatcher;
    next.session = make<NSURLSession>(adjusted, delegate, next.delegateQueue);
    {
        std::lock_guard guard(lock_);
        session_ = next.session;
        shouldInvalidateSession_ = !shared.creation;
    }
    if (next.service) next.service->fetcherDidCreateSession(strong(this));
}

/// Whether it is a request that brings no body: those are given up sooner.
bool BVKSessionFetcher::prepareBody(const Try& next) {
    const auto& request = next.request;
    if (!request) return true;
    const std::string method = request->valueForHTTPHeaderField("X-HTTP-Method-Override").value_or(request->HTTPMethod);
    const bool isGet = method.empty() || method == "GET";
    const bool hasBody = next.bodyData || next.bodyFileURL || next.bodyStreamProvider || request->HTTPBodyStream;
    if (isGet && hasBody) request->HTTPMethod = "POST";
    if (next.bodyData && !next.needsUpload()) request->HTTPBody = next.bodyData;
    if (!next.bodyData && request->HTTPBodyStream)
        if (const auto logging = class_->currentLogging())
            request->HTTPBodyStream = logging->loggedInputStream(*this, request->HTTPBodyStream);
    return method == "HEAD" || (isGet && !hasBody);
}

/// Null when the session makes none; the complaint then says with what.
std::shared_ptr<NSURLSessionTask> BVKSessionFetcher::taskOf(const Try& next, std::string& complaint) const {
    const auto& from = next.session;
    const auto& request = next.request;
    const auto checked = [&](std::shared_ptr<NSURLSessionTask> task, std::string_view message, const auto&... parts) {
        if (!task) complaint = format(message, parts...);
        return task;
    };
    if (auto& resumeData = next.downloadResumeData)
        return checked(from->downloadTaskWithResumeData(*resumeData), "Failed downloadTaskWithResumeData for %@, resume data %tu bytes",
                       from, resumeData->size());
    if (!next.isDataRequest() && next.destinationFileURL)
        return checked(from->downloadTaskWithRequest(request), "Failed downloadTaskWithRequest for %@, %@", from, request);
    if (!next.needsUpload()) return checked(from->dataTaskWithRequest(request), "Failed dataTaskWithRequest for %@, %@", from, request);
    if (const NSURL& file = next.bodyFileURL)
        return checked(from->uploadTaskWithRequest(request, file), "Failed uploadTaskWithRequest for %@, %@, file %@", from, request,
                       file.path());
    if (next.bodyStreamProvider)
        return checked(from->uploadTaskWithStreamedRequest(request), "Failed uploadTaskWithStreamedRequest for %@, %@", from, request);
    if (!next.bodyData) NSLog(format("Upload task needs body data, %@", request));
    const Data data = next.bodyData.value_or(Data());
    return checked(from->uploadTaskWithRequest(request, data), "Failed uploadTaskWithRequest for %@, %@, body data %tu bytes", from,
                   request, data.size());
}

void BVKSessionFetcher::setSessionTask(std::shared_ptr<NSURLSessionTask> task) {
    std::lock_guard guard(lock_);
    if (sessionTask_ == task) return;
    sessionTask_ = std::move(task);
    if (!sessionTask_ || settings_.request) return;
    settings_.request = sessionTask_->originalRequest()->mutableCopy();
    settings_.meantFor = settings_.request->URL;
}

void BVKSessionFetcher::failToBeginFetchWithError(NSError error) {
    if (!error) error = NSError(BVKSessionFetcherErrorDomain, BVKSessionFetcherErrorCannotBegin);
    invokeFetchCallbacks({}, error);
    setAuthorizer(nullptr);  // it has nothing to stop
    BVKSessionFetcher::stopFetchReleasingCallbacks(true);
}

// The end of a try

void BVKSessionFetcher::finishWithError(const NSError& taskError, bool shouldRetry) {
    const auto alive = strong(this);
    removePersistedBackgroundSessionFromDefaults();
    const bool hasFailed = taskError || statusCode() >= 300;
    if (hasFailed && !hasLoggedError()) {
        logNowWithError(taskError);
        setHasLoggedError(true);
    }
    const bool logsLater = deferResponseBodyLogging();

    NSError error = taskError;
    handOverResumeData(taskError, shouldRetry);
    if (hasFailed && !shouldRetry) {
        error = withCountOfRetries(taskError ? taskError : statusError(statusCode()));
    } else if (!hasFailed) {
        error = moveDataToDestination().error();
    }
    std::optional<Data> data = downloadedData();
    if (data && data->empty() && (hasFailed || destinationFileURL())) data.reset();

    if (shouldRetry) beginRetryTimer();
    sendStopNotificationIfNeeded();
    if (!shouldRetry) {
        invokeFetchCallbacks(data, error);
        stopFetchReleasingCallbacks(shouldReleaseCallbacksUponCompletion());
    }
    if (!logsLater && !hasLoggedError()) logNowWithError(error);
}

/// A download that broke off leaves a part, and a note that leads to it. Without anybody who has the note, the part is of no use.
void BVKSessionFetcher::handOverResumeData(const NSError& taskError, bool willRetry) {
    const Value info(taskError.userInfo());
    const auto* resumeData = info[NSURLSessionDownloadTaskResumeData].getIf<Data>();
    if (!resumeData) return;
    ResumeDataBlock block;
    bool isKnown = false;
    {
        std::lock_guard guard(lock_);
        if (!willRetry) block.swap(callbacks_.resumeDataBlock);
        isKnown = settings_.downloadResumeData.has_value();  // the next try goes on with the same part, or the caller can
    }
    if (block) return invokeOnCallbackQueue(AfterStop::Run, [block, found = *resumeData] { block(found); });
    if (!isKnown) NSURLSession::removeDownload(*resumeData);
}

NSError BVKSessionFetcher::withCountOfRetries(const NSError& error) const {
    std::lock_guard guard(lock_);
    if (retryCount_ == 0) return error;
    Dictionary info = error.userInfo();
    info[kBVKSessionFetcherElapsedIntervalWithRetriesKey] = secondsSinceFirstTry();
    info[kBVKSessionFetcherNumberOfRetriesDoneKey] = retryCount_;
    return NSError(error.domain(), error.code(), std::move(info));
}

/// A body that came without a download, such as that of a "data" URL.
Result<> BVKSessionFetcher::moveDataToDestination() {
    const NSURL destination = destinationFileURL();
    const std::optional<Data> data = destination ? downloadedData() : std::nullopt;
    if (!data || data->empty()) return {};
    auto& files = NSFileManager::defaultManager();
    Result<> written = files.makeFolder(parentOfPath(destination.path()));
    if (written) written = files.write(*data, destination.path());
    if (written)
        setDownloadedData({});
    else
        write(downloadFinishedError_, written.error());
    return written;
}

void BVKSessionFetcher::stopFetching() {
    write(userStoppedFetching_, true);
    stopFetchReleasingCallbacks(true);
}

void BVKSessionFetcher::stopFetchReleasingCallbacks(bool release) {
    const auto alive = strong(this);
    removePersistedBackgroundSessionFromDefaults();
    destroyRetryTimer();
    std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService;
    std::shared_ptr<NSMutableURLRequest> request;
    std::shared_ptr<BVKFetcherAuthorizationProtocol> stopped;
    std::shared_ptr<NSURLSession> finished;
    const bool systemWaits = systemCompletionHandler() != nullptr;
    {
        std::lock_guard guard(lock_);
        fetcherService = settings_.service;
        request = settings_.request;
        stopped = settings_.authorizer;
        if (const auto task = std::exchange(sessionTask_, nullptr)) {
            if (!isUsingTestBlock_) response_ = task->response();
            if (task->state() != NSURLSessionTask::NSURLSessionTaskStateCompleted) {
                const auto download = std::dynamic_pointer_cast<NSURLSessionDownloadTask>(task);
                if (download && callbacks_.resumeDataBlock) {
                    callbackGroup_->enter();
                    download->cancelByProducingResumeData(
                        [this, alive, block = std::exchange(callbacks_.resumeDataBlock, nullptr), queue = callbacks_.queue](auto& data) {
                            if (data) invokeOnQueue(queue, AfterStop::Run, [block, data] { block(*data); });
                            callbackGroup_->leave();
                        });
                } else {
                    task->cancel();
                }
            }
        }
        if (session_ && shouldInvalidateSession_ && !systemWaits) {
            finished.swap(session_);
            shouldInvalidateSession_ = false;
        }
    }
    if (finished) finished->finishTasksAndInvalidate();
    sendStopNotificationIfNeeded();
    if (stopped && request) stopped->stopAuthorizationForRequest(request);
    if (release) {
        releaseCallbacks();
        setAuthorizer(nullptr);
    }
    if (fetcherService) fetcherService->fetcherDidStop(alive);
    endBackgroundTask();
}

bool BVKSessionFetcher::isFetching() {
    std::shared_ptr<NSMutableURLRequest> request;
    std::shared_ptr<BVKFetcherAuthorizationProtocol> signer;
    std::shared_ptr<BVKSessionFetcherServiceProtocol> fetcherService;
    {
        std::lock_guard guard(lock_);
        if (sessionTask_ || retryTimer_) return true;
        request = settings_.request;
        signer = settings_.authorizer;
        fetcherService = settings_.service;
    }
    if (!request) return false;
    return (signer && signer->isAuthorizingRequest(request)) || (fetcherService && fetcherService->isDelayingFetcher(strong(this)));
}

// The caller's blocks

void BVKSessionFetcher::invokeFetchCallbacks(const std::optional<Data>& data, const NSError& error) {
    const CompletionHandler completion = completionHandler();
    if (!completion) return;
    invokeOnCallbackQueue(AfterStop::Skip, [this, completion, data, error] {
        completion(data, error);
        Dictionary info;
        if (data) info.emplace("data", *data);
        if (error) info.emplace("error", error);
        postOnMainThread(kBVKSessionFetcherCompletionInvokedNotification, info);
    });
}

void BVKSessionFetcher::invokeOnQueue(const QueueRef& queue, AfterStop afterStop, Job block) {
    if (!queue) return;
    callbackGroup_->async(queue, [self = strong(this), afterStop, block = std::move(block)] {
        if (afterStop == AfterStop::Skip) {
            const auto fetcherService = self->service();
            std::lock_guard guard(self->lock_);
            if (self->userStoppedFetching_) return;
            if (fetcherService && self->initialBeginFetchDate_ && fetcherService->timesStoppedAllFetchers() > self->timesStoppedAllBefore_)
                return;
        }
        block();
    });
}

void BVKSessionFetcher::releaseCallbacks() { write(callbacks_, {}); }

void BVKSessionFetcher::postOnMainThread(const std::string& name, const Dictionary& userInfo) {
    auto post = [self = strong(this), name, userInfo] { NSNotificationCenter::defaultCenter().post(name, self, userInfo); };
    isMainThread() ? post() : process_.main->async(post);
}

void BVKSessionFetcher::sendStopNotificationIfNeeded() {
    {
        std::lock_guard guard(lock_);
        if (!std::exchange(isStopNotificationNeeded_, false)) return;
    }
    postOnMainThread(kBVKSessionFetcherStoppedNotification);
}

// What there is to know

std::optional<Data> BVKSessionFetcher::downloadedData() const {
    std::lock_guard guard(lock_);
    if (!hasDownloaded_) return {};
    if (downloaded_.size() == 1) return downloaded_.front();
    std::string whole;
    whole.reserve(size_t(downloadedLength_));
    for (auto& piece : downloaded_) whole += piece.view();
    return Data(std::move(whole));
}

void BVKSessionFetcher::setDownloadedData(std::optional<Data> data) {
    std::vector<Data> pieces;
    std::lock_guard guard(lock_);
    hasDownloaded_ = data.has_value();
    if (data) pieces.push_back(std::move(*data));
    downloaded_.swap(pieces);
}

int64_t BVKSessionFetcher::bodyLength() {
    std::lock_guard guard(lock_);
    if (bodyLength_ != NSURLSessionTransferSizeUnknown) return bodyLength_;
    if (settings_.bodyData) return bodyLength_ = int64_t(settings_.bodyData->size());
    if (!settings_.bodyFileURL) return bodyLength_;
    if (auto attributes = NSFileManager::defaultManager().attributes(settings_.bodyFileURL.path())) bodyLength_ = int64_t(attributes->size);
    return bodyLength_;
}

void BVKSessionFetcher::setBodyData(std::optional<Data> data) { write(settings_.bodyData, std::move(data)); }

void BVKSessionFetcher::setMutableRequest(std::shared_ptr<NSMutableURLRequest> request) {
    write(settings_.meantFor, NSURL());
    write(settings_.request, std::move(request));
}

void BVKSessionFetcher::setDestinationFileURL(NSURL url) {
    const NSURL old = destinationFileURL();
    if (old == url) return;
    if (!sessionIdentifier().empty())
        NSLog(format("%@: Destination File URL changed from (%@) to (%@) after session identifier has been created.", isa(),
                     old.absoluteString(), url.absoluteString()));
    write(settings_.destinationFileURL, std::move(url));
}

std::shared_ptr<NSURLResponse> BVKSessionFetcher::response() const {
    std::lock_guard guard(lock_);
    const auto current = sessionTask_ && !isUsingTestBlock_ ? sessionTask_->response() : nullptr;
    return current ? current : response_;
}

int64_t BVKSessionFetcher::statusCode() const {
    std::lock_guard guard(lock_);
    return statusCodeUnsynchronized();
}

int64_t BVKSessionFetcher::statusCodeUnsynchronized() const { return statusCodeOf(response()); }

HTTPHeaderFields BVKSessionFetcher::responseHeaders() const {
    const auto answer = std::dynamic_pointer_cast<NSHTTPURLResponse>(response());
    return answer ? answer->allHeaderFields : HTTPHeaderFields();
}

void BVKSessionFetcher::setCookieStorageMethod(int64_t method) {
    if (method == 1) return;
    setCookieStorage(method == 2   ? NSHTTPCookieStorage::sharedHTTPCookieStorage()
                     : method == 3 ? make<NSHTTPCookieStorage>()
                                   : std::shared_ptr<NSHTTPCookieStorage>());
}

Value BVKSessionFetcher::propertyForKey(const std::string& key) const { return Value(properties())[key]; }

void BVKSessionFetcher::setProperty(const Value& value, const std::string& key) {
    std::lock_guard guard(lock_);
    if (value.isNull())
        properties_.erase(key);
    else
        properties_[key] = value;
}

void BVKSessionFetcher::addPropertiesFromDictionary(const Dictionary& more) {
    std::lock_guard guard(lock_);
    for (auto& [key, value] : more) properties_[key] = value;
}

std::string BVKSessionFetcher::description() const {
    const auto request = mutableRequest();
    const std::string url = request ? request->URL.description() : "";
    const std::string what = !url.empty()                        ? url
                             : downloadResumeData()              ? "<download resume data>"
                             : wasCreatedFromBackgroundSession() ? "<from bg session>"
                                                                 : "<no request>";
    return format("%@ %p (%@)", isa(), static_cast<const void*>(this), what);
}

// The record for developers

void BVKSessionFetcher::setLogging(std::shared_ptr<BVKSessionFetcherLogging> logging) {
    auto& state = *classState();
    std::lock_guard guard(state.lock);
    state.logging = std::move(logging);
}

void BVKSessionFetcher::logNowWithError(const NSError& error) {
    if (const auto logging = class_->currentLogging()) logging->logFetchWithError(*this, error);
}

void BVKSessionFetcher::setDeferResponseBodyLogging(bool defer) {
    {
        std::lock_guard guard(lock_);
        if (std::exchange(deferResponseBodyLogging_, defer) == defer || defer || hasLoggedError_) return;
    }
    sessionDelegateQueue()->async([self = strong(this)] { self->logNowWithError({}); });
}

void BVKSessionFetcher::appendLoggedStreamData(std::string_view bytes) {
    std::lock_guard guard(lock_);
    loggedStreamData_ += bytes;
}

}  // namespace dulm
