#include <ctime>

#include "fetcher/session/retry.h"
#include "fetcher/session/session_fetcher.h"
#include "net/cookies/cookie_rules.h"

namespace dulm {

double BVKSessionFetcher::minRetryInterval() const {
    std::lock_guard guard(lock_);
    if (minRetryInterval_ == 0) minRetryInterval_ = 1 + double(randomBelow(65535)) / 65535.0;
    return minRetryInterval_;
}

void BVKSessionFetcher::setRetryEnabled(bool enabled) {
    std::lock_guard guard(lock_);
    if (enabled && !retryEnabled_) {
        minRetryInterval_ = 0;
        maxRetryInterval_ = -1;
        retryFactor_ = defaultRetryFactor;
        lastRetryInterval_ = 0;
    }
    retryEnabled_ = enabled;
}

void BVKSessionFetcher::setMinRetryInterval(double seconds) { write(minRetryInterval_, std::max(seconds, 0.0)); }

bool BVKSessionFetcher::isRetryError(const NSError& error) {
    if (error.domain() == BVKSessionFetcherStatusDomain)
        return error.code() == 408 || error.code() == 502 || error.code() == 503 || error.code() == 504;
    const int64_t code = urlErrorCode(error);
    return code == NSURLErrorTimedOut || code == NSURLErrorNetworkConnectionLost;
}

NSError BVKSessionFetcher::statusError(int64_t status) const {
    Dictionary info;
    if (auto data = downloadedData(); data && !data->empty()) info.emplace(BVKSessionFetcherStatusDataKey, *data);
    return NSError(BVKSessionFetcherStatusDomain, status, std::move(info));
}

// How long to wait

/// What a busy server asks for, in seconds; none when it says nothing, or asks for no wait at all: then the usual rules hold.
std::optional<double> BVKSessionFetcher::askedInterval() const {
    const HTTPHeaderFields fields = responseHeaders();
    const auto text = statusCodeUnsynchronized() == 503 ? fields.value("Retry-After") : std::nullopt;
    if (!text) return {};
    const net::Time date = net::ParseCookieDate(*text), saidAt = net::ParseCookieDate(fields.value("Date").value_or(""));
    const Date now = saidAt.IsNull() ? Date::now() : saidAt.ToDate();  // by the server's clock, if it tells: ours may be wrong
    const double wait = date.IsNull() ? double(integerFromText(*text)) : date.ToDate() - now;
    return wait > 0 ? std::optional(wait) : std::nullopt;
}

double BVKSessionFetcher::nextRetryInterval() const {
    std::lock_guard guard(lock_);
    return nextRetryIntervalUnsynchronized();
}

/// A server that is busy may ask for more than the ceiling.
double BVKSessionFetcher::nextRetryIntervalUnsynchronized() const {
    if (const auto asked = askedInterval()) return *asked;
    const double interval = std::max(lastRetryInterval_ * retryFactor_, minRetryInterval());
    return maxRetryInterval_ > 0 ? std::min(interval, maxRetryInterval_) : interval;
}

// Whether to try again

void BVKSessionFetcher::shouldRetryNow(int64_t status, const NSError& taskError, bool forceAssumeRetry,
                                       std::function<void(bool)> response) {
    if (read(userStoppedFetching_)) return response(false);
    bool willSignAgain = false;
    const auto signer = authorizer();
    const auto request = mutableRequest();
    if (status == 401 && signer && request && mayHaveCredentials(request->URL) && !read(hasAttemptedAuthRefresh_) &&
        signer->replaceRefused(request)) {
        write(hasAttemptedAuthRefresh_, true);
        request->setValue({}, "Authorization");
        willSignAgain = true;
    }
    bool isWindowOpen = false;
    {
        std::lock_guard guard(lock_);
        const double next = nextRetryIntervalUnsynchronized(), elapsed = secondsSinceFirstTry();
        const bool comesInTime = askedInterval() ? elapsed + next <= ceilingsUntilGivingUp * maxRetryInterval_
                                                 : next < maxRetryInterval_ && elapsed <= ceilingsUntilGivingUp * maxRetryInterval_;
        isWindowOpen = retryEnabled_ && comesInTime;
    }
    if (!isWindowOpen && !forceAssumeRetry && !willSignAgain) return response(false);
    const NSError ofStatus = statusError(status);
    const NSError error = taskError ? taskError : ofStatus;
    const bool suggested = willSignAgain || forceAssumeRetry || isRetryError(error) || isRetryError(ofStatus);
    const RetryBlock decide = retryBlock();
    if (!decide) return response(suggested);
    invokeOnCallbackQueue(AfterStop::Skip, [decide, suggested, error, response] { decide(suggested, error, response); });
}

void BVKSessionFetcher::beginRetryTimer() {
    if (!isMainThread()) return callbackGroup_->async(process_.main, [self = strong(this)] { self->beginRetryTimer(); });
    destroyRetryTimer();
    {
        std::lock_guard guard(lock_);
        if (userStoppedFetching_) return;
        lastRetryInterval_ = nextRetryIntervalUnsynchronized();
        const auto retry = weakly(this, [this] {
            destroyRetryTimer();
            {
                std::lock_guard countGuard(lock_);
                ++retryCount_;
            }
            sessionDelegateQueue()->async([self = strong(this)] { self->retryFetch(); });
        });
        process_.hold(strong(this));  // not by its own timer: if the process ended first, the two would keep each other for ever
        retryTimer_ = RunLoop::current().after(durationFromSeconds(lastRetryInterval_), retry);
    }
    postOnMainThread(kBVKSessionFetcherRetryDelayStartedNotification);
    if (const auto fetcherService = service()) fetcherService->fetcherDidBeginRetryDelay(strong(this));
}

void BVKSessionFetcher::destroyRetryTimer() {
    std::shared_ptr<BVKSessionFetcher> self;
    std::shared_ptr<Timer> timer;
    {
        std::lock_guard guard(lock_);
        timer.swap(retryTimer_);
        if (!timer) return;
        self = strong(this);
        process_.letGo(this);
    }
    timer->invalidate();
    postOnMainThread(kBVKSessionFetcherRetryDelayStoppedNotification);
}

/// Begins like any other: others may have its place by now.
void BVKSessionFetcher::retryFetch() {
    if (read(userStoppedFetching_)) return;
    stopFetchReleasingCallbacks(false);
    {
        std::lock_guard guard(lock_);
        if (!sessionIdentifier_.empty() && didCreateSessionIdentifier_) {
            forgetSessionIdentifier();
            settings_.configuration = nullptr;
        }
        if (canShareSession_) session_ = nullptr;
    }
    BVKSessionFetcher::beginFetchWithCompletionHandler(completionHandler());
}

// Who signs

/// The caller's credentials are for the server that the caller has named: where a redirect has led, nobody signs or logs in.
bool BVKSessionFetcher::mayHaveCredentials(const NSURL& url) const {
    std::lock_guard guard(lock_);
    return !settings_.meantFor || mayShareCredentials(settings_.meantFor, url);
}

}  // namespace dulm
