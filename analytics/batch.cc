/*
 * Works out how many hits from the front of a queue go into one request body. hitsInBatch() adds
 * up the lengths and takes all hits if they fit; else endOfOverlongBatch() lets the strategy
 * choose an earlier end, where pauses and sessions are looked for just among the hits that fit.
 */
#include "analytics/batch.h"

#include "analytics/fields.h"
#include "analytics/hit_util.h"
#include "analytics/log.h"

namespace dulm {

static size_t batchByTimeGap(std::span<const DZWEncodedHit> hits) {
    size_t end = hits.size();
    int64_t largestGap = 0;
    for (size_t i = 1; i < hits.size(); ++i) {
        const int64_t gap = DZWHitUtil::millisecondsElapsedFrom(hits[i - 1].timestamp, hits[i].timestamp);
        // Of equal pauses the later wins, for a longer batch: hits at 0, 5, 6 and 11 ms have gaps
        // of 5, 1 and 5, and the batch ends after three.
        if (gap < largestGap) continue;
        largestGap = gap;
        end = i;
    }
    return end;
}

static size_t batchBySessionSplit(std::span<const DZWEncodedHit> hits) {
    for (size_t end = hits.size(); end > 1; --end) {
        const auto& parameters = hits[end - 1].parameters;
        const auto control = parameters.find(kDZWSessionControl);
        if (control == parameters.end()) continue;
        // A start opens the next batch, an end closes this one: found in the third hit, a start
        // gives 2 and an end 3.
        if (control->second == "start") return end - 1;
        if (control->second == "end") return end;
    }
    return hits.size();
}

static size_t endOfOverlongBatch(std::span<const DZWEncodedHit> hits, const std::vector<size_t>& totals, DZWBatchingStrategy strategy,
                                 size_t maxBodySize) {
    auto within = [&](size_t bytes) { return size_t(std::upper_bound(totals.begin(), totals.end(), bytes) - totals.begin()); };
    const size_t fitting = within(maxBodySize);
    switch (strategy) {
        case DZWBatchingStrategy::AsManyAsFit:
            return fitting;
        case DZWBatchingStrategy::TimeGap:
            return batchByTimeGap(hits.first(fitting));
        case DZWBatchingStrategy::HalfTheBytes:
            return totals.back() >= 2 * maxBodySize ? fitting : std::max<size_t>(within(totals.back() / 2), 1) - 1;
        case DZWBatchingStrategy::HalfTheHits:
            return std::min(fitting, hits.size() / 2);
        case DZWBatchingStrategy::Session:
            return batchBySessionSplit(hits.first(fitting));
        default:
            dzw::error("unexpected batch strategy: %lu", strategy);
            return 1;
    }
}

size_t hitsInBatch(std::span<const DZWEncodedHit> hits, DZWBatchingStrategy strategy, size_t maxBodySize) {
    if (hits.empty() || strategy == DZWBatchingStrategy::None) return 1;
    std::vector<size_t> totals;
    // Running totals with the line ends between: texts of 3, 4 and 5 bytes give 3, 8 and 14, so a
    // limit of 8 lets two hits in.
    for (const auto& hit : hits) totals.push_back(hit.text.size() + (totals.empty() ? 0 : totals.back() + 1));
    if (maxBodySize == 0 || totals.back() <= maxBodySize) return hits.size();
    return std::max<size_t>(endOfOverlongBatch(hits, totals, strategy, maxBodySize), 1);
}

}  // namespace dulm
