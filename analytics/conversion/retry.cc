/*
 * Keeps unfinished pings for another attempt, on disk by address and in a queue that is sent in
 * batches. The store reads its dictionary once, when it is made, then works on that copy and
 * writes it out whole. The scheduler owns the queue and drives it by timer; store and queue don't
 * call each other, so their user has to fill both.
 */
#include "analytics/conversion/retry.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* pingStoreKey = "quemba_ping_descriptor_store";

ULBPingerStore::ULBPingerStore()
    : transientStore_(NSUserDefaults::standardUserDefaults().dictionaryForKey(pingStoreKey).value_or(Dictionary())) {}

void ULBPingerStore::addPinger(const ULBPinger& pinger) {
    const Value parameters = pinger.parameters();
    if (transientStore_.size() >= maxEntries || parameters.isNull()) return;
    // A new address starts as null and so differs from its parameters; storing equal ones again
    // costs no disk write.
    if (std::exchange(transientStore_[pinger.requestString()], parameters) != parameters) persistStore();
}

void ULBPingerStore::removePinger(const ULBPinger& pinger) {
    transientStore_.erase(pinger.requestString());
    persistStore();
}

void ULBPingerStore::persistStore() const {
    NSUserDefaults::standardUserDefaults().setObject(transientStore_, pingStoreKey);
    NSUserDefaults::standardUserDefaults().synchronize();
}

std::vector<std::shared_ptr<ULBPinger>> ULBPingerStore::allPingers() const {
    std::vector<std::shared_ptr<ULBPinger>> pingers;
    for (const auto& [address, parameters] : transientStore_)
        if (NSURL::fromString(address)) pingers.push_back(make<ULBPinger>(address, parameters));
    return pingers;
}

void ULBPingRetryQueue::addPinger(std::shared_ptr<ULBPinger> pinger) {
    if (count() < maxEntries) pingerQueue_.push_back(std::move(pinger));
}

void ULBPingRetryQueue::retry() {
    std::set<std::string> sent;
    // The size is fixed beforehand: a ping that returns to the queue while the batch runs waits
    // for a later one.
    for (size_t left = std::min(count(), maxPingsPerBatch); left > 0; --left) {
        const auto pinger = std::move(pingerQueue_.front());
        pingerQueue_.pop_front();
        if (sent.insert(pinger->requestString()).second) pinger->ping();
    }
}

void ULBPingRetryScheduler::startScheduling() {
    if (!isScheduling()) startBatch();
}

void ULBPingRetryScheduler::stopScheduling() {
    if (const auto timer = std::exchange(nextBatch_, nullptr)) timer->invalidate();
}

void ULBPingRetryScheduler::startBatch() {
    // The timer is set before sending, so a stop called during the batch cancels the next.
    nextBatch_ = mainQueue()->after(timeBetweenBatches, weakly(this, [this] { startBatch(); }));
    retryQueue.retry();
}

}  // namespace dulm
