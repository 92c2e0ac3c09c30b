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
      request_(request ? request->mutableCopy() : nullptr),
      configuration_(std::move(configuration)),
      callbackQueue_(process_.main),
      delegateQueue_(process_.main) {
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
    write(completionHandler_, std::move(completion));
    beginFetchMayDelay(true, true);
}

NSError BVKSessionFetcher::beginError(BVKSessionFetcherError code) const {
    const auto request = mutableRequest();
    const std::string url = request && request->URL ? request->URL.absoluteString() : "(missing URL)";
    return NSError(BVKSessionFetcherErrorDomain, code, {{NSURLErrorFailingURLStringErrorKey, url}});
}

/// An error when there is nothing to fetch, or nothing to send.
NSError BVKSessionFetcher::whatForbidsBeginning() {
    const auto request = mutableRequest();
    const bool hasAim = (request && request->URL) || downloadResumeData() || !sessionIdentifier().empty();
    if (!hasAim) return beginError(BVKSessionFetcherErrorCannotBegin);
    const NSURL file = bodyFileURL();
    const NSError error = file ? NSFileManager::defaultManager().attributes(file.path()).error() : NSError();
    if (error) NSLog(format("Body file is unreachable: %@\n  %@", file.path(), error));
    return error;
}

/// False when it runs already.
bool BVKSessionFetcher::noteBeginning(const NSURL& url) {
    std::lock_guard guard(lock_);
    if (!initialBeginFetchDate_) {
        initialBeginFetchDate_ = Date::now();
        if (const auto fetcherService = service()) timesStoppedAllBefore_ = fetcherService->timesStoppedAllFetchers();
    }
    if (sessionTask_) return false;
    if (!meantFor_) meantFor_ = url;
    return true;
}

void BVKSessionFetcher::beginFetchMayDelay(bool mayDelay, bool mayAuthorizeNow) {
    const auto alive = strong(this);
    const auto request = mutableRequest();
    const NSURL url = request ? request->URL : NSURL();
    if (!noteBeginning(url)) return;
    if (const NSError error = whatForbidsBeginning()) return failToBeginFetchWithError(error);
    usingBackgroundSession_ = useBackgroundSession() && canFetchWithBackgroundSession();
    const bool isDataRequest = url.scheme() == "data";
    if (isDataRequest && !sessionIdentifier().empty()) {
        write(sessionIdentifier_, "");
        usingBackgroundSession_ = false;
    }
    if (!cookieStorage()) setCookieStorage(class_->cookieStorage);

    const bool isRestoring = !sessionIdentifier().empty() && !request;
    findSession(isRestoring);
    if (isRestoring) return checkRestoredSession();
    resetReceived();

    const auto fetcherService = service();
    if (mayDelay && fetcherService && servicePriority() != INT64_MIN && !fetcherService->fetcherShouldBeginFetching(alive)) {
        if (canShareSession()) setSession(nullptr);
        return;  // the service begins it when there is room
    }

    const auto method = request ? request->valueForHTTPHeaderField("X-HTTP-Method-Override").value_or(request->HTTPMethod) : "";
    bool isGet = method.empty() || method == "GET";
    const bool needsUpload = useUploadTask() || bodyFileURL() || bodyStreamProvider();
    if (request) prepareBody(isGet, needsUpload);
    if (mayAuthorizeNow && !isDataRequest && mayAuthorize() && !authorizer()->isAuthorizedRequest(request)) {
        if (canShareSession()) setSession(nullptr);
        return authorizeRequest();
    }
    {
        std::lock_guard guard(lock_);
        if (retryEnabled_ && maxRetryInterval_ <= 0)
            maxRetryInterval_ = isGet || method == "HEAD" ? longestRetryIntervalOfGet : longestRetryIntervalOfOthers;
    }

    beginTask(isDataRequest, needsUpload);
}

void BVKSessionFetcher::beginTask(bool isDataRequest, bool needsUpload) {
    std::string complaint;
    auto task = makeTask(isDataRequest, needsUpload, complaint);
    for (int tries = 0; !task && canShareSession() && tries < mostGivenUpSessions; ++tries) {  // given up in this very moment
        setSession(nullptr);
        findSession(false);
        task = makeTask(isDataRequest, needsUpload, complaint);
    }
    if (task) return startTask(task);
    NSLog(complaint);
    failToBeginFetchWithError(beginError(BVKSessionFetcherErrorNoTask));
}

void BVKSessionFetcher::startTask(const std::shared_ptr<NSURLSessionTask>& task) {
    setSessionTask(task);
    {
        std::lock_guard guard(lock_);
        hasDownloaded_ = !accumulateDataBlock_ && !std::dynamic_pointer_cast<NSURLSessionDownloadTask>(task);
        if (!taskDescription_.empty()) task->setTaskDescription(taskDescription_);
        if (taskPriority_ >= 0) task->setPriority(taskPriority_);
        std::lock_guard classGuard(class_->lock);
        if (!testBlock_) testBlock_ = class_->globalTestBlock;
        isUsingTestBlock_ = testBlock_ != nullptr;
    }
    if (!skipBackgroundTask() && !isUsingBackgroundSession()) beginBackgroundTask();
    sendStopNotificationIfNeeded();
    addPersistedBackgroundSessionToDefaults();
    {
        std::lock_guard guard(lock_);
        if (!initialRequestDate_) initialRequestDate_ = Date::now();
        isStopNotificationNeeded_ = true;
    }
    postOnMainThread(kBVKSessionFetcherStartedNotification);
    if (const auto fetcherService = service()) fetcherService->fetcherDidBeginFetching(strong(this));
    if (read(userStoppedFetching_)) return stopFetchReleasingCallbacks(true);  // meanwhile, when there was no task to stop yet
    if (read(isUsingTestBlock_))
        simulateFetchForTestBlock();
    else
        task->resume();
}

/// The service's shared session where that will do, else one of its own.
void BVKSessionFetcher::findSession(bool isRestoring) {
    const bool mayShare = !isRestoring && !isUsingBackgroundSession() && sessionIdentifier().empty();
    write(canShareSession_, mayShare);
    if (session()) return;
    const auto fetcherService = service();
    BVKSessionFetcherServiceProtocol::SharedSession shared;
    if (mayShare && fetcherService) shared = fetcherService->sessionForFetcherCreation();
    if (shared.session) return setSession(shared.session);

    if (!configuration()) {
        if (mayShare) {
            setConfiguration(NSURLSessionConfiguration::ephemeralSessionConfiguration());
        } else {
            const std::string identifier = sessionIdentifier().empty() ? createSessionIdentifierWithMetadata() : sessionIdentifier();
            {
                std::lock_guard guard(class_->lock);
                class_->fetchersByIdentifier[identifier] = weak(this);
            }
            setConfiguration(NSURLSessionConfiguration::backgroundSessionConfigurationWithIdentifier(identifier));
            usingBackgroundSession_ = true;
        }
    }
    const auto adjusted = configuration()->copy();  // others may use the same one
    adjusted->HTTPCookieStorage = cookieStorage();
    if (auto adjust = configurationBlock()) adjust(*this, *adjusted);
    std::shared_ptr<NSURLSessionDelegate> delegate = strong(this);
    if (shared.creation) delegate = shared.creation->dispatcher;
    setSession(make<NSURLSession>(adjusted, delegate, sessionDelegateQueue()));
    write(shouldInvalidateSession_, !shared.creation);
    if (fetcherService) fetcherService->fetcherDidCreateSession(strong(this));
}

void BVKSessionFetcher::prepareBody(bool& isGet, bool needsUpload) {
    const auto request = mutableRequest();
    const auto data = bodyData();
    if (!data && !bodyFileURL() && !bodyStreamProvider() && !request->HTTPBodyStream) return;
    if (isGet) {
        request->HTTPMethod = "POST";
        isGet = false;
    }
    if (data && !needsUpload) request->HTTPBody = data;
    std::shared_ptr<BVKSessionFetcherLogging> logging;
    {
        std::lock_guard guard(class_->lock);
        logging = class_->logging;
    }
    if (!data && request->HTTPBodyStream && logging) request->HTTPBodyStream = logging->loggedInputStream(*this, request->HTTPBodyStream);
}

/// Null when the session makes none; the complaint then says with what.
std::shared_ptr<NSURLSessionTask> BVKSessionFetcher::makeTask(bool isDataRequest, bool needsUpload, std::string& complaint) {
    const auto from = session();
    const auto request = mutableRequest();
    const auto checked = [&](std::shared_ptr<NSURLSessionTask> task, std::string_view message, const auto&... parts) {
        if (!task) complaint = format(message, parts...);
        return task;
    };
    if (auto resumeData = downloadResumeData())
        return checked(from->downloadTaskWithResumeData(*resumeData), "Failed downloadTaskWithResumeData for %@, resume data %tu bytes",
                       from, resumeData->size());
    if (!isDataRequest && destinationFileURL())
        return checked(from->downloadTaskWithRequest(request), "Failed downloadTaskWithRequest for %@, %@", from, request);
    if (!needsUpload) return checked(from->dataTaskWithRequest(request), "Failed dataTaskWithRequest for %@, %@", from, request);
    if (const NSURL file = bodyFileURL())
        return checked(from->uploadTaskWithRequest(request, file), "Failed uploadTaskWithRequest for %@, %@, file %@", from, request,
                       file.path());
    if (bodyStreamProvider())
        return checked(from->uploadTaskWithStreamedRequest(request), "Failed uploadTaskWithStreamedRequest for %@, %@", from, request);
    if (!bodyData()) NSLog(format("Upload task needs body data, %@", request));
    const Data data = bodyData().value_or(Data());
    return checked(from->uploadTaskWithRequest(request, data), "Failed uploadTaskWithRequest for %@, %@, body data %tu bytes", from,
                   request, data.size());
}

void BVKSessionFetcher::setSessionTask(std::shared_ptr<NSURLSessionTask> task) {
    std::lock_guard guard(lock_);
    if (sessionTask_ == task) return;
    sessionTask_ = std::move(task);
    if (!sessionTask_ || request_) return;
    request_ = sessionTask_->originalRequest()->mutableCopy();
    meantFor_ = request_->URL;
}

void BVKSessionFetcher::resetReceived() {
    std::vector<Data> dropped;  // dies outside the lock
    std::lock_guard guard(lock_);
    dropped.swap(downloaded_);
    hasDownloaded_ = false;
    downloadedLength_ = 0;
    response_ = nullptr;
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
    if (hasFailed && !shouldRetry) {
        handOverResumeData(taskError);
        error = withCountOfRetries(taskError ? taskError : statusError(statusCode()));
    } else if (!hasFailed) {
        error = moveDataToDestination();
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

/// What a download that broke off can go on from.
void BVKSessionFetcher::handOverResumeData(const NSError& taskError) {
    if (!taskError) return;
    ResumeDataBlock block;
    {
        std::lock_guard guard(lock_);
        block.swap(resumeDataBlock_);
    }
    const Value info(taskError.userInfo());
    if (auto* resumeData = info[NSURLSessionDownloadTaskResumeData].getIf<Data>(); resumeData && block)
        invokeOnCallbackQueue(AfterStop::Run, [block, found = *resumeData] { block(found); });
}

NSError BVKSessionFetcher::withCountOfRetries(const NSError& error) const {
    std::lock_guard guard(lock_);
    if (retryCount_ == 0) return error;
    Dictionary info = error.userInfo();
    info[kBVKSessionFetcherElapsedIntervalWithRetriesKey] = initialRequestDate_ ? -initialRequestDate_->sinceNow() : 0.0;
    info[kBVKSessionFetcherNumberOfRetriesDoneKey] = retryCount_;
    return NSError(error.domain(), error.code(), std::move(info));
}

/// A body that came without a download, such as that of a "data" URL.
NSError BVKSessionFetcher::moveDataToDestination() {
    const NSURL destination = destinationFileURL();
    const std::optional<Data> data = destination ? downloadedData() : std::nullopt;
    if (!data || data->empty()) return {};
    auto& files = NSFileManager::defaultManager();
    Result<> written = files.makeFolder(parentOfPath(destination.path()));
    if (written) written = files.write(*data, destination.path());
    if (written) {
        setDownloadedData({});
        return {};
    }
    write(downloadFinishedError_, written.error());
    return written.error();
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
        fetcherService = service_;
        request = request_;
        stopped = authorizer_;
        if (const auto task = std::exchange(sessionTask_, nullptr)) {
            if (!isUsingTestBlock_) response_ = task->response();
            if (task->state() != NSURLSessionTask::NSURLSessionTaskStateCompleted) {
                const auto download = std::dynamic_pointer_cast<NSURLSessionDownloadTask>(task);
                if (download && resumeDataBlock_) {
                    callbackGroup_->enter();
                    download->cancelByProducingResumeData(
                        [this, alive, block = std::exchange(resumeDataBlock_, nullptr), queue = callbackQueue_](auto& data) {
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
        request = request_;
        signer = authorizer_;
        fetcherService = service_;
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

void BVKSessionFetcher::releaseCallbacks() {
    write(callbackQueue_, nullptr);
    write(completionHandler_, nullptr);
    write(configurationBlock_, nullptr);
    write(didReceiveResponseBlock_, nullptr);
    write(willRedirectBlock_, nullptr);
    write(sendProgressBlock_, nullptr);
    write(receivedProgressBlock_, nullptr);
    write(downloadProgressBlock_, nullptr);
    write(accumulateDataBlock_, nullptr);
    write(willCacheURLResponseBlock_, nullptr);
    write(retryBlock_, nullptr);
    write(testBlock_, nullptr);
    write(resumeDataBlock_, nullptr);
}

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
    if (bodyData_) return bodyLength_ = int64_t(bodyData_->size());
    if (!bodyFileURL_) return bodyLength_;
    if (auto attributes = NSFileManager::defaultManager().attributes(bodyFileURL_.path())) bodyLength_ = int64_t(attributes->size);
    return bodyLength_;
}

void BVKSessionFetcher::setBodyData(std::optional<Data> data) { write(bodyData_, std::move(data)); }

void BVKSessionFetcher::setMutableRequest(std::shared_ptr<NSMutableURLRequest> request) {
    write(meantFor_, NSURL());
    write(request_, std::move(request));
}

void BVKSessionFetcher::setDestinationFileURL(NSURL url) {
    const NSURL old = destinationFileURL();
    if (old == url) return;
    if (!sessionIdentifier().empty())
        NSLog(format("%@: Destination File URL changed from (%@) to (%@) after session identifier has been created.", isa(),
                     old.absoluteString(), url.absoluteString()));
    write(destinationFileURL_, std::move(url));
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
                     : method == 3 ? make<BVKSessionCookieStorage>()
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
    std::shared_ptr<BVKSessionFetcherLogging> logging;
    {
        std::lock_guard guard(class_->lock);
        logging = class_->logging;
    }
    if (logging) logging->logFetchWithError(*this, error);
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
