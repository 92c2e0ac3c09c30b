#pragma once
#include "foundation/data/sqlite_tables.h"
#include "platform/base/property.h"
#include "platform/base/retry.h"
#include "tag_manager/hits/dispatch_util.h"

namespace dulm {

/// A pixel that waits to be sent.
struct TAGHit {
    SQLiteTables::RowId id;
    std::string dispatchURL;
    std::optional<Date> dispatchTime;  // of the first attempt that failed
};

/// Keeps hits in a file until they are sent, too old or too many. May be called on any thread; works and answers on the tag manager's.
/// A file that can't be used is made anew; when that fails too, hits are dropped without a word until one
/// can be opened.
class TAGDataProvider : public NSObject {
public:
    using Hits = std::vector<TAGHit>;
    using Completion = std::function<void(const Hits&)>;
    using Stored = std::function<void(bool isStored)>;
    static constexpr Duration pauseAfterFailure = 120s;

    /// A limit of 0 is none.
    explicit TAGDataProvider(uint64_t maxHitCount = 2000, Duration maxHitAge = 30 * 24h)
        : maxHitCount_(maxHitCount), maxHitAge_(maxHitAge) {}

    /// While one with that name waits, there is no second one; an empty name is none.
    void addHitWithURLString(std::string url, std::string name = "", Stored completion = nullptr);
    // Oldest first; a limit of 0 is none.
    void fetchHitsWithLimit(uint64_t limit, Completion completion);
    void fetchNotRecentlyAttemptedHitsWithLimit(uint64_t limit, Completion completion);
    void deleteHits(Hits hits);
    void updateFailedHits(Hits hits);

    /// Whether it is worth fetching. A fetch that finds only hits that failed a moment ago makes it false until the first is due again.
    Property<bool> hasHits = false;

private:
    void didMake() override;
    void open();
    void change(std::function<Result<>()> edit, Stored completion = nullptr);
    Result<> save();
    void deleteExcessHits();
    std::vector<SQLiteTables::Row> rows(const SQLiteTables::Selection& selection);
    Hits fetch(const SQLiteTables::Selection& selection);
    void wakeUpWhenAHitIsDue();

    const uint64_t maxHitCount_;
    const Duration maxHitAge_;
    std::shared_ptr<SQLiteTables> context_;
    std::shared_ptr<Timer> wakeUp_;
    Retry retry_{Retry::disk};
};

}  // namespace dulm
