/*
 * Observes itself: what is logged comes back through OnAddEntry, is added to a list under a lock,
 * and Entries hands out a copy of that list.
 */
#pragma once
#include <vector>

#include "net/base/log/net_log.h"

namespace net {

/// A log that keeps its entries for a test to look at.
class RecordingNetLog : public NetLog, private NetLogObserverBase {
public:
    struct Entry {
        NetLogEventType type;
        NetLogSource source;
        NetLogEventPhase phase;
        std::string parameters;  // as JSON; empty for none
    };

    // Attached in the body, when the lock and the list below are already made.
    explicit RecordingNetLog(NetLogDetailLevel level = NetLogDetailLevel::Default()) { AttachObserver(this, level); }
    ~RecordingNetLog() override { DetachObserver(this); }

    std::vector<Entry> Entries() const {
        AutoLock guard(entries_lock_);
        return entries_;
    }

private:
    void OnAddEntry(const NetLogEntry& entry) override {
        std::string json;
        // Written out before the lock is taken, so that the lock covers the list only.
        if (auto parameters = entry.Parameters()) WriteValueAsJSON(std::move(*parameters), json);
        AutoLock guard(entries_lock_);
        entries_.push_back({entry.type, entry.source, entry.phase, json});
    }

    mutable Lock entries_lock_;
    std::vector<Entry> entries_;
};

}  // namespace net
