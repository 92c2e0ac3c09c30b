/*
 * Keeps hits as rows of an SQLite table and hands them back oldest first. The public methods only
 * queue a closure on the TAGDispatchUtil thread, where context_ and the timer are used. Edits go
 * through change(), which saves after each one; save() trims the table and refreshes hasHits, the
 * property that tells others whether to fetch. Reads go through rows(), which finds nothing while
 * no file is open.
 */
#include "tag_manager/hits/data_provider.h"

#include "platform/base/unset_clock.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* tagHitTable = "TAGHit";

void TAGDataProvider::didMake() {
    for (const char* name : {UIApplicationWillResignActiveNotification, UIApplicationWillTerminateNotification}) {
        // Every change is saved as it is made: it only remains to wait for those that are queued.
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr,
                                                          [](auto&) { TAGDispatchUtil::thread().performAndWait([] {}); });
    }
    TAGDispatchUtil::thread().perform(weakly(this, [this] { open(); }));
}

void TAGDataProvider::open() {
    // Only address and timestamp must have a value: a new hit has neither dispatchTime nor
    // lastDispatchTime until it first fails.
    const SQLiteTables::Table hits{tagHitTable,
                                   {{.name = "dispatchURL", .type = SQLiteTables::Text, .indexed = true, .optional = false},
                                    {.name = "timestamp", .type = SQLiteTables::Time, .indexed = true, .optional = false},
                                    {.name = "dispatchTime", .type = SQLiteTables::Time, .indexed = true},
                                    {.name = "retryCount", .type = SQLiteTables::Integer},  // never used
                                    {.name = "lastDispatchTime", .type = SQLiteTables::Time, .indexed = true},
                                    {.name = "name", .type = SQLiteTables::Text}}};
    context_ = SQLiteTables::open(pathAppending(NSFileManager::defaultManager().libraryFolder(), "BVK.sql"), {hits}).valueOr(nullptr);
    // Only a guess, made even when opening failed: rows may be left from an earlier launch, so one
    // fetch is provoked, and fetch() then puts in what it found.
    hasHits = true;
    if (context_) return;
    retry_.later(mainQueue(), weakly(this, [this] { TAGDispatchUtil::thread().perform(weakly(this, [this] { open(); })); }));
}

// Changing

void TAGDataProvider::change(std::function<Result<>()> edit, Stored completion) {
    TAGDispatchUtil::thread().perform(weakly(this, [this, edit = std::move(edit), completion = std::move(completion)] {
        // Without a file both are false, and the completion still hears so. An edit that fails
        // halfway is saved as far as it came, but reported as not stored.
        const bool isEdited = context_ && edit();
        const bool isSaved = context_ && save();
        if (completion) completion(isEdited && isSaved);
    }));
}

Result<> TAGDataProvider::save() {
    // An edit that changed nothing counts as saved: a hit whose name is waiting already is
    // reported as stored.
    if (!context_->hasChanges()) return {};
    // Trimming comes before the save so that both reach the disk together, and the count below
    // sees what is left.
    deleteExcessHits();
    auto saved = context_->save();
    hasHits = context_->count(tagHitTable).valueOr(0) > 0;
    return saved;
}

void TAGDataProvider::deleteExcessHits() {
    if (maxHitAge_ != 0s) {
        const Date lastTooOld = Date::now() - seconds(maxHitAge_);
        // The lower bound spares hits stamped before firstLikelyDate, when the clock wasn't set:
        // their age is unknown, so only the limit on the number can remove them.
        std::ignore = context_->removeSelected(tagHitTable, {"timestamp BETWEEN ? AND ?", {firstLikelyDate, lastTooOld}});
    }
    const uint64_t count = context_->count(tagHitTable).valueOr(0);
    // Counted after the old ones have gone. With a limit of 3 and 4 rows, the limit here is 1 and
    // the oldest row goes.
    if (maxHitCount_ != 0 && count > maxHitCount_)
        std::ignore = context_->removeSelected(tagHitTable, {.orderBy = "timestamp", .limit = count - maxHitCount_});
}

void TAGDataProvider::addHitWithURLString(std::string url, std::string name, Stored completion) {
    auto insert = [this, url = std::move(url), name = std::move(name)]() -> Result<> {
        // Looked up within the queued edit, not in the caller's thread: otherwise two quick calls
        // with one name could both find nothing and both insert.
        if (!name.empty() && !rows({.where = "name = ?", .arguments = {name}, .limit = 1}).empty()) return {};
        return context_->insert(tagHitTable, {{"dispatchURL", url}, {"timestamp", Date::now()}, {"name", name}}).error();
    };
    change(std::move(insert), std::move(completion));
}

void TAGDataProvider::deleteHits(Hits hits) {
    std::vector<SQLiteTables::RowId> ids;
    for (const auto& hit : hits) ids.push_back(hit.id);
    change([this, ids] { return context_->remove(tagHitTable, ids); });
}

void TAGDataProvider::updateFailedHits(Hits hits) {
    change([this, hits = std::move(hits)] {
        const Date now = Date::now();
        for (const auto& hit : hits) {
            // The first failure is kept and the last one moves: after failures at 10:00 and 10:02
            // they are 10:00 and 10:02. If the clock is then set back and the hit fails at 9:00,
            // min pulls both to 9:00, so no first failure lies in the future.
            const auto updated = context_->update(
                tagHitTable, hit.id, {{"dispatchTime", std::min(hit.dispatchTime.value_or(now), now)}, {"lastDispatchTime", now}});
            if (!updated) return updated;
        }
        return Result<>();
    });
}

// Fetching

std::vector<SQLiteTables::Row> TAGDataProvider::rows(const SQLiteTables::Selection& selection) {
    if (!context_) return {};
    return context_->fetch(tagHitTable, selection).valueOr({});
}

TAGDataProvider::Hits TAGDataProvider::fetch(const SQLiteTables::Selection& selection) {
    Hits hits;
    for (const auto& row : rows(selection)) {
        const auto* firstFailure = row.values.at("dispatchTime").getIf<Date>();
        // A date from an unset clock is passed on as no date; otherwise the hit would seem to have
        // been failing for years and be given up at once.
        const bool isKnown = firstFailure && *firstFailure >= firstLikelyDate;
        hits.push_back({row.id, row.values.at("dispatchURL").string(), isKnown ? std::optional(*firstFailure) : std::nullopt});
    }
    // Speaks of this selection only: it turns false though rows that aren't due still wait, until
    // a save or wakeUp_ makes it true again.
    hasHits = !hits.empty();
    return hits;
}

void TAGDataProvider::fetchHitsWithLimit(uint64_t limit, Completion completion) {
    TAGDispatchUtil::thread().perform(
        weakly(this, [this, limit, completion] { completion(fetch({.orderBy = "timestamp", .limit = limit})); }));
}

void TAGDataProvider::fetchNotRecentlyAttemptedHitsWithLimit(uint64_t limit, Completion completion) {
    TAGDispatchUtil::thread().perform(weakly(this, [this, limit, completion] {
        const Date now = Date::now();
        // Due are hits that never failed, those that failed at least 120 seconds ago, and those
        // whose failure lies in the future because the clock was set back.
        const Hits due = fetch({"(lastDispatchTime IS NULL OR lastDispatchTime <= ? OR lastDispatchTime > ?)",  // as isTimeAgain has it
                                {now - seconds(pauseAfterFailure), now},
                                "timestamp",
                                limit});
        if (due.empty()) wakeUpWhenAHitIsDue();
        completion(due);
    }));
}

void TAGDataProvider::wakeUpWhenAHitIsDue() {
    if (wakeUp_) wakeUp_->invalidate();
    // SQLite sorts nulls first, but this runs when nothing was due, so the first row is the one
    // whose failure is the longest ago.
    const auto first = rows({.orderBy = "lastDispatchTime", .limit = 1});
    const Date* failedAt = first.empty() ? nullptr : first[0].values.at("lastDispatchTime").getIf<Date>();
    if (!failedAt) return;
    // A failure 50 seconds ago gives -50 + 120 = 70 seconds. The clamp below keeps a changed clock
    // from making the wait negative or longer than the pause.
    const Duration delay = durationFromSeconds(failedAt->sinceNow() + seconds(pauseAfterFailure));
    wakeUp_ = TAGDispatchUtil::thread().loop().after(std::clamp<Duration>(delay, 0s, pauseAfterFailure),
                                                     weakly(this, [this] { hasHits = true; }));
}

}  // namespace dulm
