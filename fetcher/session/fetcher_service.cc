/*
 * Decides when a fetcher may go to its host, and looks after the session that fetchers share. One
 * that asks to begin lands in its host's running or delayed list; when another stops or begins a
 * retry delay, changePlaces starts those that waited. The shared session belongs to a replaceable
 * dispatcher. One lock guards lists and settings, and it is let go before fetchers are started or
 * stopped, since these may call the service again.
 */
#include "fetcher/session/fetcher_service.h"

#include "fetcher/session/user_agent.h"

namespace dulm {

constexpr Duration waitingStep = 1ms;

BVKSessionFetcherService::BVKSessionFetcherService()
    : process_(Process::current()), callbackQueue_(process_.main), sessionDelegateQueue_(process_.main), userAgent_(StandardUserAgent()) {}

// Hands out weak references to this object, which is why it is apart from the constructor.
// Fetchers own the service and its lists own the fetchers; emptying the lists as a last resort
// opens that ring.
void BVKSessionFetcherService::didMake() {
    dispatcher_ = makeDispatcher();
    lastResort_.set(weakly(this, [this] {  // its fetchers own it
        write(delayedFetchersByHost_, {});
        write(runningFetchersByHost_, {});
        write(dispatcher_, nullptr);
    }));
}

BVKSessionFetcherService::~BVKSessionFetcherService() {
    detachAuthorizer();
    if (dispatcher_) dispatcher_->abandon();
}

// Holds the lock throughout, so that no setter comes in between and the fetcher gets settings of
// one moment. The fields are therefore read directly, not through the getters.
void BVKSessionFetcherService::setUp(BVKSessionFetcher& fetcher, const std::shared_ptr<NSURLRequest>& request) {
    std::lock_guard guard(lock_);
    fetcher.setCallbackQueue(callbackQueue_);
    fetcher.setSessionDelegateQueue(sessionDelegateQueue_);
    fetcher.setCredential(credential_);
    fetcher.setProxyCredential(proxyCredential_);
    fetcher.setAuthorizer(authorizer_);
    fetcher.setCookieStorage(cookieStorage_);
    fetcher.setAllowedInsecureSchemes(allowedInsecureSchemes_);
    fetcher.setAllowLocalhostRequest(allowLocalhostRequest_);
    fetcher.setAllowInvalidServerCertificates(allowInvalidServerCertificates_);
    fetcher.setConfigurationBlock(configurationBlock_);
    fetcher.setRetryEnabled(retryEnabled_);
    fetcher.setRetryBlock(retryBlock_);
    fetcher.setMaxRetryInterval(maxRetryInterval_);
    fetcher.setMinRetryInterval(minRetryInterval_);
    fetcher.setProperties(properties_);
    fetcher.setService(strong(this));
    if (cookieStorageMethod_ >= 0) fetcher.setCookieStorageMethod(cookieStorageMethod_);
    fetcher.setSkipBackgroundTask(skipBackgroundTask_);
    if (request && !userAgent_.empty() && !request->valueForHTTPHeaderField("User-Agent"))
        fetcher.mutableRequest()->setValue(userAgent_, "User-Agent");
    fetcher.setTestBlock(testBlock_);
}

// Who may fetch

/// Who fetches in the background takes no place, nor does who waits for another try.
bool BVKSessionFetcherService::hasRoomBeside(const std::vector<Fetcher>& running) const {
    // The caller holds the lock. With a limit of 10 and 12 in the list, of which one fetches in
    // the background and two are in a retry delay, 9 take a place, so one more may begin.
    const auto takesPlace = [&](auto& fetcher) { return !fetcher->isUsingBackgroundSession() && !inRetryDelay_.contains(fetcher.get()); };
    return maxRunningFetchersPerHost_ == 0 ||
           uint64_t(std::count_if(running.begin(), running.end(), takesPlace)) < maxRunningFetchersPerHost_;
}

// On false the fetcher has been put on the delayed list, and changePlaces starts it later. Without
// a host it may begin at once and is listed nowhere; file URLs without one share the name
// "localhost" and its limit.
bool BVKSessionFetcherService::fetcherShouldBeginFetching(const Fetcher& fetcher) {
    const auto request = fetcher->mutableRequest();
    const NSURL url = request ? request->URL : NSURL();
    const std::string host = url.host().empty() && url.isFileURL() ? "localhost" : std::string(url.host());
    if (host.empty()) return true;
    bool mayBegin = false;
    {
        std::lock_guard guard(lock_);
        auto& running = runningFetchersByHost_[host];
        // changePlaces lists a waiting fetcher as running before it starts it. When that one asks
        // here again, it must find itself instead of being counted twice or delayed anew.
        if (std::find(running.begin(), running.end(), fetcher) != running.end()) return true;
        mayBegin = fetcher->isUsingBackgroundSession() || hasRoomBeside(running);
        (mayBegin ? running : delayedFetchersByHost_[host]).push_back(fetcher);
        fetcher->setServiceHost(host);  // before anybody can start or stop it
    }
    return mayBegin;
}

void BVKSessionFetcherService::fetcherDidStop(const Fetcher& fetcher) {
    // The host noted at the beginning counts, not that of the present URL, which may differ by
    // now. Clearing it makes a second call return early, as for a fetcher that was never listed.
    const std::string host = fetcher->serviceHost();
    if (host.empty()) return;
    fetcher->setServiceHost("");
    if (auto dispatcher = delegateDispatcherForFetcher(fetcher)) dispatcher->removeFetcher(fetcher);
    changePlaces(host, [&] {
        if (stoppedFetchersToWaitFor_) stoppedFetchersToWaitFor_->push_back(fetcher);
        // The set holds bare pointers: were the entry left, a later fetcher at the same address
        // would seem to be in a retry delay.
        inRetryDelay_.erase(fetcher.get());
        std::erase(runningFetchersByHost_[host], fetcher);
        std::erase(delayedFetchersByHost_[host], fetcher);
    });
}

void BVKSessionFetcherService::fetcherDidBeginRetryDelay(const Fetcher& fetcher) {
    const std::string host = fetcher->serviceHost();
    changePlaces(host, [&] {
        const auto& running = runningFetchersByHost_[host];
        if (std::find(running.begin(), running.end(), fetcher) != running.end()) inRetryDelay_.insert(fetcher.get());
    });
}

/// Those that wait get the room before anybody new can take it.
void BVKSessionFetcherService::changePlaces(const std::string& host, const Job& change) {
    // Collected under the lock but started after it, because a fetcher that begins may call
    // fetcherShouldBeginFetching, which locks too.
    std::vector<Fetcher> next;
    {
        std::lock_guard guard(lock_);
        change();
        auto &running = runningFetchersByHost_[host], &delayed = delayedFetchersByHost_[host];
        while (!delayed.empty() && hasRoomBeside(running)) {
            // The lowest servicePriority goes first, and among equals the one listed first, as
            // min_element answers the first of them. With two places free and priorities 0, -1, 0
            // waiting in this order, the -1 starts, then the first 0.
            const auto first = std::min_element(delayed.begin(), delayed.end(),
                                                [](auto& a, auto& b) { return a->servicePriority() < b->servicePriority(); });
            next.push_back(*first);
            running.push_back(*first);
            delayed.erase(first);
        }
        // Indexing makes entries for hosts that had none. Empty ones go only here, after the last
        // use of the references into the maps.
        if (running.empty()) runningFetchersByHost_.erase(host);
        if (delayed.empty()) delayedFetchersByHost_.erase(host);
    }
    for (auto& one : next) one->beginFetchMayDelay(false, true);
}

bool BVKSessionFetcherService::isDelayingFetcher(const Fetcher& fetcher) {
    const auto request = fetcher->mutableRequest();
    std::lock_guard guard(lock_);
    const auto delayed = delayedFetchersByHost_.find(request ? std::string(request->URL.host()) : "");
    return delayed != delayedFetchersByHost_.end() &&
           std::find(delayed->second.begin(), delayed->second.end(), fetcher) != delayed->second.end();
}

// Empties both lists before the first fetcher stops. Otherwise a stop could hand its place to a
// waiting fetcher through changePlaces, and so start one that is about to be stopped.
void BVKSessionFetcherService::stopAllFetchers() {
    FetchersByHost delayed, running;
    {
        std::lock_guard guard(lock_);
        stoppedAllFetchersDate_ = Date::now();
        ++timesStoppedAllFetchers_;
        delayed.swap(delayedFetchersByHost_);
        running.swap(runningFetchersByHost_);
    }
    for (auto* all : {&delayed, &running})
        for (auto& [host, fetchers] : *all)
            for (auto& fetcher : fetchers) fetcher->stopFetching();
}

static size_t countOf(const BVKSessionFetcherService::FetchersByHost& fetchers) {
    size_t count = 0;
    for (auto& [host, list] : fetchers) count += list.size();
    return count;
}

size_t BVKSessionFetcherService::numberOfRunningFetchers() { return countOf(runningFetchersByHost()); }
size_t BVKSessionFetcherService::numberOfDelayedFetchers() { return countOf(delayedFetchersByHost()); }

std::vector<BVKSessionFetcherService::Fetcher> BVKSessionFetcherService::issuedFetchers() {
    std::vector<Fetcher> issued;
    std::lock_guard guard(lock_);
    for (auto* all : {&runningFetchersByHost_, &delayedFetchersByHost_})
        for (auto& [host, fetchers] : *all) issued.insert(issued.end(), fetchers.begin(), fetchers.end());
    return issued;
}

std::vector<BVKSessionFetcherService::Fetcher> BVKSessionFetcherService::issuedFetchersWithRequestURL(const NSURL& url) {
    auto issued = issuedFetchers();
    std::erase_if(issued, [&](auto& fetcher) { return url.host().empty() || fetcher->mutableRequest()->URL != url; });
    return issued;
}

// The shared session

BVKSessionFetcherService::Dispatcher BVKSessionFetcherService::makeDispatcher() {
    return make<BVKSessionFetcherSessionDelegateDispatcher>(weak(this), unusedSessionTimeout_);
}

BVKSessionFetcherService::Dispatcher BVKSessionFetcherService::delegateDispatcherForFetcher(const Fetcher& fetcher) {
    // Goes by the delegate of the fetcher's own session, so one that began before resetSession
    // still reaches its old dispatcher. Null without a session, or when its delegate is of another
    // class.
    const auto session = fetcher->session();
    return session ? std::dynamic_pointer_cast<BVKSessionFetcherSessionDelegateDispatcher>(session->delegate()) : nullptr;
}

std::shared_ptr<NSURLSession> BVKSessionFetcherService::session() {
    const auto dispatcher = read(dispatcher_);
    return dispatcher ? dispatcher->session() : nullptr;
}

// Has three answers: the shared session; no session but a turn, for the caller to make one; or
// neither, when sessions aren't shared. The service's lock isn't held during the wait.
BVKSessionFetcherServiceProtocol::SharedSession BVKSessionFetcherService::sessionForFetcherCreation() {
    while (const auto dispatcher = read(dispatcher_)) {
        dispatcher->startSessionUsage();
        dispatcher->sessionCreationSemaphore().wait();
        const auto turn = make<SessionCreation>(dispatcher);
        if (dispatcher != read(dispatcher_)) continue;  // it was given up while we waited
        const auto session = dispatcher->session();
        return {session, session ? nullptr : turn};
    }
    return {};
}

void BVKSessionFetcherService::fetcherDidCreateSession(const Fetcher& fetcher) {
    if (!fetcher->canShareSession()) return;
    if (auto dispatcher = delegateDispatcherForFetcher(fetcher)) dispatcher->setSession(fetcher->session());
}

void BVKSessionFetcherService::fetcherDidBeginFetching(const Fetcher& fetcher) {
    const auto dispatcher = delegateDispatcherForFetcher(fetcher);
    const auto task = fetcher->sessionTask();
    if (dispatcher && task) dispatcher->setFetcher(fetcher, task);
}

/// The old dispatcher waits for a fetcher that is just making its session, and that fetcher may need our lock.
void BVKSessionFetcherService::replaceDispatcher(bool wanted, bool onlyIfDifferent) {
    Dispatcher old;
    {
        std::lock_guard guard(lock_);
        // For setReuseSession a wish that is already met changes nothing, so true keeps the
        // present session. For resetSession there must be a dispatcher to replace; it doesn't
        // switch sharing on.
        if (onlyIfDifferent ? wanted == (dispatcher_ != nullptr) : !dispatcher_) return;
        old = std::exchange(dispatcher_, wanted ? makeDispatcher() : nullptr);
    }
    if (old) old->abandon();
}

void BVKSessionFetcherService::setReuseSession(bool reuse) { replaceDispatcher(reuse, true); }
void BVKSessionFetcherService::resetSession() { replaceDispatcher(true, false); }

void BVKSessionFetcherService::setUnusedSessionTimeout(double seconds) {
    std::lock_guard guard(lock_);
    unusedSessionTimeout_ = seconds;
    if (dispatcher_) dispatcher_->setDiscardInterval(seconds);
}

// Who signs

void BVKSessionFetcherService::setAuthorizer(std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer) {
    if (this->authorizer() != authorizer) detachAuthorizer();
    write(authorizer_, authorizer);
    if (authorizer) authorizer->setFetcherService(strong(this));
}

void BVKSessionFetcherService::detachAuthorizer() {
    const auto old = authorizer();
    // Another service may have taken the authorizer over since; its link then stays.
    if (old && old->fetcherService().get() == this) old->setFetcherService(nullptr);
}

// For tests

std::shared_ptr<BVKSessionFetcherService> BVKSessionFetcherService::mockFetcherServiceWithFakedData(std::optional<Data> data,
                                                                                                    NSError error) {
    auto service = make<BVKSessionFetcherService>();
    service->setAllowedInsecureSchemes({"http"});
    service->setTestBlock([data, error](auto&, auto& answer) {
        answer(make<NSHTTPURLResponse>(NSURL::fromString("http://faked.invalid/"), error ? 500 : 200), data, error);
    });
    return service;
}

// Answers false when time runs out, and for 0 seconds in any case, as the loop isn't entered then.
// Fetchers that stopped before the call aren't waited for.
bool BVKSessionFetcherService::waitForCompletionOfAllFetchersWithTimeout(double seconds) {
    const Duration deadline = process_.engine.now() + durationFromSeconds(seconds);
    write(stoppedFetchersToWaitFor_, std::vector<Fetcher>());
    bool isOver = false;
    while (!isOver && process_.engine.now() < deadline) {
        Fetcher first;
        {
            std::lock_guard guard(lock_);
            auto& stopped = *stoppedFetchersToWaitFor_;
            if (!stopped.empty()) {
                first = stopped.front();
                stopped.erase(stopped.begin());
            }
        }
        // Gives a stopped fetcher up to 10 ms to complete, without the lock. Such a round is never
        // the last.
        if (first) first->waitForCompletionWithTimeout(0.01);
        isOver = !first && numberOfFetchers() == 0;
        if (isOver) break;
        // The main thread must turn its run loop, since callbacks go to the main queue by default
        // and couldn't run while it is blocked. Elsewhere nobody signals this semaphore, so it is
        // a plain pause.
        if (isMainThread())
            RunLoop::current().run(waitingStep);
        else
            Semaphore().wait(waitingStep);
    }
    write(stoppedFetchersToWaitFor_, std::nullopt);
    return isOver;
}

}  // namespace dulm
