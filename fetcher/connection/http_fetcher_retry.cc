#include "fetcher/connection/http_fetcher.h"
#include "fetcher/session/retry.h"
#include "platform/system/notification_center.h"

namespace dulm {

void BVKHTTPFetcher::setRetryEnabled(bool enabled) {
    std::lock_guard guard(lock_);
    if (enabled && !isRetryEnabled_) {
        minRetryInterval_ = drawMinRetryInterval();
        maxRetryInterval_ = -1;
        retryFactor_ = defaultRetryFactor;
        lastRetryInterval_ = 0;
    }
    isRetryEnabled_ = enabled;
}

void BVKHTTPFetcher::setMinRetryInterval(double seconds) { write(minRetryInterval_, seconds > 0 ? seconds : drawMinRetryInterval()); }

double BVKHTTPFetcher::nextRetryInterval() const {
    std::lock_guard guard(lock_);
    return std::max(std::min(lastRetryInterval_ * retryFactor_, maxRetryInterval_), minRetryInterval_);
}

bool BVKHTTPFetcher::isRetryError(const NSError& error) {
    if (error.domain() == BVKHTTPFetcherStatusDomain) return error.code() == 408 || error.code() == 503 || error.code() == 504;
    const int64_t code = urlErrorCode(error);
    return code == NSURLErrorTimedOut || code == NSURLErrorNetworkConnectionLost;
}

NSError BVKHTTPFetcher::statusError(int64_t status) const {
    Dictionary info;
    if (const auto data = downloadedData(); data && !data->empty()) info.emplace("data", *data);
    return NSError(BVKHTTPFetcherStatusDomain, status, std::move(info));
}

bool BVKHTTPFetcher::shouldRetryNowForStatus(int64_t status, const NSError& connectionError) {
    if (!canSendBodyAgain()) return false;
    bool suggested = false;
    const Settings settings = read(settings_);
    if (status == 401 && !read(hasAttemptedAuthRefresh_) && mayAuthorize(settings) &&
        settings.authorizer->replaceRefused(settings.request)) {
        write(hasAttemptedAuthRefresh_, true);
        settings.request->setValue({}, "Authorization");
        suggested = true;
    }
    bool isAllowed = false;
    {
        std::lock_guard guard(lock_);
        const double elapsed = firstTryAt_ ? seconds(Process::current().engine.now() - *firstTryAt_) : 0;
        isAllowed = isRetryEnabled_ && nextRetryInterval() < maxRetryInterval_ && elapsed <= ceilingsUntilGivingUp * maxRetryInterval_;
    }
    if (!suggested && !isAllowed) return false;
    const NSError error = connectionError ? connectionError : statusError(status);
    suggested = suggested || isRetryError(error);
    const auto decide = read(callbacks_.retryBlock);
    return decide ? decide(suggested, error) : suggested;
}

void BVKHTTPFetcher::beginRetryTimer() {
    if (delegateQueue() && !isMainThread()) return mainQueue()->async([self = strong(this)] { self->beginRetryTimer(); });
    destroyRetryTimer();
    {
        std::lock_guard guard(lock_);
        if (!connection_) return;  // stopped meanwhile
        lastRetryInterval_ = std::min(nextRetryInterval(), maxRetryInterval_);
        retryTimer_ = RunLoop::current().after(durationFromSeconds(lastRetryInterval_), [self = strong(this)] {
            self->destroyRetryTimer();
            {
                std::lock_guard inner(self->lock_);
                ++self->retryCount_;
            }
            self->retryFetch();
        });
    }
    NSNotificationCenter::defaultCenter().post(kBVKHTTPFetcherRetryDelayStartedNotification, strong(this));
}

void BVKHTTPFetcher::destroyRetryTimer() {
    std::shared_ptr<Timer> timer;
    {
        std::lock_guard guard(lock_);
        timer.swap(retryTimer_);
    }
    if (!timer) return;
    timer->invalidate();
    NSNotificationCenter::defaultCenter().post(kBVKHTTPFetcherRetryDelayStoppedNotification, strong(this));
}

/// Gives its place at the service back, and asks for one again.
void BVKHTTPFetcher::retryFetch() {
    stopFetchReleasingCallbacks(false);
    beginFetchMayDelay(true, true);
}

}  // namespace dulm
