#pragma once
#include "analytics/data_store.h"

namespace dulm {

/// Where a batch ends when its hits don't all fit into one request.
enum class DZWBatchingStrategy : unsigned {
    None,  // one hit a request, always
    AsManyAsFit,
    TimeGap,       // before the longest pause
    HalfTheBytes,  // so that two requests are about as long, where two will do
    HalfTheHits,
    Session,  // where the last session begins or ends
};

/// A hit with its text, made once: its time in the queue grows, and with it its length.
struct DZWEncodedHit : DZWHit {
    std::string text;
};

/// How many of the hits go together; at least one. The line ends between them count. A size of 0 is no limit.
size_t hitsInBatch(std::span<const DZWEncodedHit> hits, DZWBatchingStrategy strategy, size_t maxBodySize);

}  // namespace dulm
