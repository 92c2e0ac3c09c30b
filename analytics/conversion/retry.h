#pragma once
#include <deque>

#include "analytics/conversion/pinger.h"

namespace dulm {

// How pings wait for their next attempt. All of it lives on the main thread.

/// The pings that aren't done with, in the user defaults by their addresses. Every change goes to the disk at once.
class ULBPingerStore {
public:
    static constexpr size_t maxEntries = 500;  // with that many, not even a stored one is written again
    ULBPingerStore();

    void addPinger(const ULBPinger& pinger);
    void removePinger(const ULBPinger& pinger);
    std::vector<std::shared_ptr<ULBPinger>> allPingers() const;

private:
    void persistStore() const;
    Dictionary transientStore_;
};

class ULBPingRetryQueue {
public:
    static constexpr size_t maxEntries = 500;  // one more waits in the store for the next launch
    size_t maxPingsPerBatch = 50;

    void addPinger(std::shared_ptr<ULBPinger> pinger);
    size_t count() const { return pingerQueue_.size(); }
    void retry();  // the next batch; an address that is twice in it goes once

private:
    std::deque<std::shared_ptr<ULBPinger>> pingerQueue_;
};

/// Sends a batch at its start and then every three minutes.
class ULBPingRetryScheduler : public NSObject {
public:
    ULBPingRetryQueue retryQueue;
    Duration timeBetweenBatches = 180s;

    void startScheduling();
    void stopScheduling();
    bool isScheduling() const { return nextBatch_ != nullptr; }

private:
    void startBatch();
    std::shared_ptr<Timer> nextBatch_;
};

}  // namespace dulm
