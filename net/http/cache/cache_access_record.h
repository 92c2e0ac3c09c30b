#pragma once
#include "net/runtime/time.h"

namespace net {

/// What use the cache was to one request, and how long that took; for statistics.
struct CacheAccessRecord {
    enum Pattern { kUndefined, kNotCovered, kEntryNotCached, kEntryUsed, kEntryValidated, kEntryUpdated, kEntryCantConditionalize };

    void Note(Pattern next) {
        if (pattern != kNotCovered) pattern = next;
    }
    void WriteHistograms() const;

    Pattern pattern = kUndefined;
    TimeTicks first_access;  // to an entry
    TimeTicks sent;          // the request to the network, if there was one
};

}  // namespace net
