/*
 * Takes in addresses, stores them, and sends what is stored. A hit first passes the rate limiter
 * and the wrapper into store_; a dispatch fetches the due ones, hands them to network_, and
 * settle() then deletes each or marks it as failed. The timer exists only while the interval, the
 * network and hasHits allow it, and a change of any of the three has it reconsidered.
 */
#include "tag_manager/hits/dispatcher.h"

#include "tag_manager/base/value_escape_util.h"

namespace dulm {

constexpr Duration usualTagDispatchInterval = 120s;
constexpr Duration firstTagDispatchAfter = 1s;
constexpr Duration giveUpAHitAfter = 14'400s;  // counted from its first failure
constexpr uint64_t maxRequestsPerDispatch = 40;
constexpr double mostHitsInABurst = 60;
constexpr Duration oneMoreHitEvery = 2s;

TAGDispatcher::TAGDispatcher() : rateLimiter_(mostHitsInABurst, oneMoreHitEvery), dispatchInterval_(usualTagDispatchInterval) {}

void TAGDispatcher::didMake() {
    // The properties may change on other threads, but the timer belongs to this one, so each
    // change is brought over first.
    auto changed = [this](auto&&...) { TAGDispatchUtil::thread().perform(weakly(this, [this] { rescheduleDispatch(); })); };
    store_->hasHits.watch(this, changed);
    network_->isReachable.watch(this, changed);
    dispatchInterval_.watch(this, changed);
    changed();
    TAGDispatchUtil::thread().loop().after(firstTagDispatchAfter, weakly(this, [this] { timerFired(); }));
}

void TAGDispatcher::sendHitToUrl(std::string url, std::string name, TAGDataProvider::Stored completion) {
    if (!rateLimiter_.tokenAvailable(Date::now())) {
        if (const auto logger = logger_.get().lock()) logger->warning("Excessive tracking detected and throttled.");
        if (completion) completion(false);
        return;
    }
    // Encoded, so that an & in the hit's own address doesn't start another parameter. The wrapped
    // address is what gets stored: a later change of wrapper leaves waiting hits alone.
    if (const auto wrapper = wrapper_.get())
        url = format("%@?%@=%@", wrapper->url, wrapper->queryParameter, TAGValueEscapeUtil::urlEncode(url));
    TAGLog::verbose("Dispatch url: " + url);
    store_->addHitWithURLString(std::move(url), std::move(name), std::move(completion));
}

// The timer

void TAGDispatcher::rescheduleDispatch() {
    const Duration wanted = canScheduleDispatch() ? dispatchInterval() : 0s;
    // A running timer with the right interval is left alone; starting it anew at every change
    // would keep pushing the next dispatch back.
    if (wanted == timerInterval_) return;
    if (timer_) timer_->invalidate();
    timerInterval_ = wanted;
    timer_ = wanted > 0s ? TAGDispatchUtil::thread().loop().after(wanted, weakly(this, [this] { timerFired(); }), wanted) : nullptr;
}

void TAGDispatcher::timerFired() {
    if (canScheduleDispatch()) dispatch();
}

// Sending

void TAGDispatcher::dispatchWithCallback(Completion completion) {
    // With a single hit, a caller's completion is called once rather than once for each of forty.
    const uint64_t limit = completion ? 1 : maxRequestsPerDispatch;
    if (!completion) completion = [](TAGDispatchResult) {};
    auto sendAll = weakly(this, [this, completion](const TAGDataProvider::Hits& hits) {
        if (hits.empty()) completion(TAGDispatchResult::NoData);
        for (const auto& hit : hits) send(hit, completion);
    });
    TAGDispatchUtil::thread().perform(weakly(this, [this, limit, completion, sendAll] {
        // Hits stay in the store until they are settled, so a fetch while requests are under way
        // would send the same ones twice.
        if (!network_->isIdle() || !canDispatch()) return completion(TAGDispatchResult::NoData);
        store_->fetchNotRecentlyAttemptedHitsWithLimit(limit, sendAll);
    }));
}

void TAGDispatcher::send(const TAGHit& hit, const Completion& completion) {
    network_->sendURL(NSURL::fromString(hit.dispatchURL),
                      weakly(this, [this, hit, completion](const TAGNetOperation& operation) { completion(settle(hit, operation)); }));
}

TAGDispatchResult TAGDispatcher::settle(const TAGHit& hit, const TAGNetOperation& operation) {
    const int64_t status = statusCodeOf(operation.response());
    const bool wasSent = status >= 200 && status <= 299;
    if (wasSent) TAGLog::verbose("Successfully sent hit: " + hit.dispatchURL);
    // dispatchTime is empty at the first failure, so a hit is never given up then. One that first
    // failed at 10:00 is deleted by a failure after 14:00, even without a network.
    if (wasSent || (hit.dispatchTime && Date::now() - *hit.dispatchTime > seconds(giveUpAHitAfter))) {
        store_->deleteHits({hit});
        return TAGDispatchResult::Good;
    }
    // Not the hit's fault: no failure is noted, so it needn't sit out the pause once the network
    // is back.
    if (operation.isCancelled() || !network_->isReachable) return TAGDispatchResult::NoData;
    TAGLog::verbose(hit.dispatchURL.empty() ? "Failed to send hit: (missing URL)" : "Failed to send hit: " + hit.dispatchURL);
    store_->updateFailedHits({hit});
    return TAGDispatchResult::Error;
}

}  // namespace dulm
