/*
 * Turns the record of one request into histogram samples. The pattern is counted first, and a
 * request that was not covered adds nothing more. The total time is then filed by whether a
 * request went to the network. If one did, the time before sending is recorded too, both as a
 * duration and as a share of the total.
 */
#include "net/http/cache/cache_access_record.h"

#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

HistogramSite Percentage(const char* name) { return HistogramSite::Linear(name, 1, 101, 102); }

// The 7 is the number of patterns, kUndefined to kEntryCantConditionalize; another pattern has to
// raise it.
const HistogramSite kPattern = HistogramSite::Enumeration("HttpCache.Pattern", 7);
const HistogramSite kDone = HistogramSite::Times("HttpCache.AccessToDone");
const HistogramSite kDoneUsed = HistogramSite::Times("HttpCache.AccessToDone.Used");
const HistogramSite kDoneSent = HistogramSite::Times("HttpCache.AccessToDone.SentRequest");

/// What comes before the request is sent: the cost of the cache where it doesn't help.
const struct {
    CacheAccessRecord::Pattern pattern;  // undefined: any
    HistogramSite time, percent;
} kBeforeSend[] = {
    {CacheAccessRecord::kUndefined, HistogramSite::Times("HttpCache.BeforeSend"), Percentage("HttpCache.PercentBeforeSend")},
    {CacheAccessRecord::kEntryNotCached, HistogramSite::Times("HttpCache.BeforeSend.NotCached"),
     Percentage("HttpCache.PercentBeforeSend.NotCached")},
    {CacheAccessRecord::kEntryValidated, HistogramSite::Times("HttpCache.BeforeSend.Validated"),
     Percentage("HttpCache.PercentBeforeSend.Validated")},
    {CacheAccessRecord::kEntryUpdated, HistogramSite::Times("HttpCache.BeforeSend.Updated"),
     Percentage("HttpCache.PercentBeforeSend.Updated")},
    {CacheAccessRecord::kEntryCantConditionalize, HistogramSite::Times("HttpCache.BeforeSend.CantConditionalize"),
     Percentage("HttpCache.PercentBeforeSend.CantConditionalize")},
};

}  // namespace

void CacheAccessRecord::WriteHistograms() const {
    kPattern.Add(pattern);
    if (pattern == kNotCovered) return;
    const Duration total = TimeTicks::Now() - first_access;
    kDone.AddTime(total);
    if (sent.IsNull()) return kDoneUsed.AddTime(total);
    kDoneSent.AddTime(total);
    const Duration before = sent - first_access;
    for (const auto& [one, time, percent] : kBeforeSend) {
        // The row with kUndefined takes in whatever was sent, and a pattern with its own row is
        // recorded there as well. kEntryUsed has no row, so it reaches the first one only.
        if (one != kUndefined && one != pattern) continue;
        time.AddTime(before);
        // A total of zero can't be divided by and counts as 0 percent. With 30 ms before sending
        // out of 120 ms, the result is 30 * 100 / 120 = 25.
        percent.Add(total == Duration() ? 0 : before * 100 / total);
    }
}

}  // namespace net
