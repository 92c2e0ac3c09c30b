/*
 * Stores hits in one SQLite file and small named values in an older one, with the file work done
 * on the library's thread. Making the store queues setUp, which tries again until both files are
 * open; until then hit calls fail with an error and properties live in memory alone. New hits go
 * to the current file, while fetching and trimming use the old one as long as servesOldHits_ is
 * set. save trims, writes both files and clears that flag once the old hits are gone.
 */
#include "analytics/data_store.h"

#include "analytics/exception_handler.h"
#include "analytics/fields.h"
#include "analytics/hit_util.h"
#include "analytics/log.h"
#include "analytics/properties_store.h"
#include "analytics/thread.h"
#include "analytics/util.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* hitTable = "DZWHit";
constexpr const char* propertyTable = "DZWProperty";
// Thirty days, as 30 times 86400 seconds; applied when the old file is opened.
constexpr double oldHitsLastSeconds = 2592000;

std::string DZWDataStore::databaseFullPath(const std::string& name) {
    return pathAppending(NSFileManager::defaultManager().libraryFolder(), name);
}

// Name, type, indexed, optional.
std::vector<SQLiteTables::Table> DZWDataStore::model() {
    return {{hitTable, {{"timestamp", SQLiteTables::Time, true, true}, {"parameters", SQLiteTables::Archived, false, true}}}};
}

std::vector<SQLiteTables::Table> DZWDataStore::oldModel() {
    return {{propertyTable,
             {{"name", SQLiteTables::Text, true, false},
              {"string", SQLiteTables::Text, false, true},
              {"number", SQLiteTables::Integer, false, true},
              {"dzwVersion", SQLiteTables::Text, true, false}}},
            {hitTable,
             {{"timestamp", SQLiteTables::Time, true, false},
              {"parametersData", SQLiteTables::Archived, false, false},
              {"dispatchUrl", SQLiteTables::Text, true, false},
              {"dzwVersion", SQLiteTables::Text, true, false}}}};
}

static std::shared_ptr<SQLiteTables> openHitFile(const char* name, const std::vector<SQLiteTables::Table>& model) {
    const std::string path = DZWDataStore::databaseFullPath(name);
    const auto file =
        SQLiteTables::open(path, model, [=](auto& error) { dzw::warning("Corrupted database with URL %@: %@", path, error); });
    if (!file) dzw::error("Error creating database with URL %@: %@", path, file.error());
    return file.valueOr(nullptr);
}

static void logStoreFailure(const Result<>& result) {
    if (!result) dzw::error("Datastore error: %@", result.error());
}

/// A row that can't be read becomes a hit too old to be sent, so that it is deleted.
static DZWHit hitOfRow(SQLiteTables::Row& row, bool inOldStore) {
    DZWHit hit{Date::distantPast(), {}, {inOldStore, row.id}};
    const auto* time = row.values["timestamp"].getIf<Date>();
    const auto* parameters = row.values[inOldStore ? "parametersData" : "parameters"].getIf<Dictionary>();
    if (!time || !parameters) return hit;
    hit.timestamp = *time;
    // Old rows hold bare names, so cd becomes &cd; names in current rows are taken as they are.
    for (const auto& [name, value] : *parameters) hit.parameters[inOldStore ? "&" + name : name] = value;
    if (!inOldStore) return hit;
    // An https: address doesn't match this prefix, so just plain http hits get the setting.
    if (row.values["dispatchUrl"].string().starts_with("http:")) hit.parameters[kDZWUseSecure] = "0";
    hit.parameters[kDZWStoredVersion] = row.values["dzwVersion"];
    return hit;
}

template <class Work>
std::invoke_result_t<Work> DZWDataStore::withFiles(Work work) {
    // The strong reference keeps the store alive until the work has run. Both files must be open,
    // even for work on one. Work may call other functions that use withFiles, as save does through
    // deleteExcessHits and hitCount, since it is on the thread already.
    return DZWThread::get().performAndWait([self = strong(this), work]() -> std::invoke_result_t<Work> {
        if (!self->file_ || !self->oldFile_) return DZWError::errorWithCode(-1, "The hit store is not open.");
        try {
            return work();
        } catch (const NSException& exception) {
            // An exception becomes an error result, so callers have one kind of failure to handle.
            return NSError("NSSQLiteErrorDomain", -1, {{"exception", DZWExceptionParser::exceptionDescription(exception.name(), {})}});
        }
    });
}

void DZWDataStore::didMake() {
    for (const char* name : {UIApplicationWillResignActiveNotification, UIApplicationWillTerminateNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this](auto&) { onExit(); });
    DZWThread::get().perform(weakly(this, [this] { setUp(); }));
}

void DZWDataStore::setUp() {
    // close may come before this has run or while a retry waits; the files must stay shut then.
    if (closed_) return;
    // Just a missing file is opened, so a retry leaves alone the one that worked.
    if (!file_) file_ = openHitFile(fileName, model());
    if (!oldFile_) openOldFile();
    if (file_ && oldFile_) return;
    dzw::error("Can not setup Core Data stack");
    // The wait is on the main queue, the work on the library's thread. Both steps hold the store
    // weakly, so a pending retry doesn't keep it alive.
    retry_.later(mainQueue(), weakly(this, [this] { DZWThread::get().perform(weakly(this, [this] { setUp(); })); }));
}

/// Without the file there is no client: a made-up one would begin the numbers of all hits anew.
void DZWDataStore::openOldFile() {
    oldFile_ = openHitFile(oldFileName, oldModel());
    if (!oldFile_) return;
    properties_.clear();  // what was set while there was no client
    for (auto& row : oldFile_->fetch(propertyTable, {}).valueOr({}))
        properties_[row.values["name"].string()] = row.values["string"].isNull() ? row.values["number"] : row.values["string"];
    // Set before the cleanup, because save clears it again if the removal leaves nothing. That
    // save needs the current file too, which is why setUp opens it first.
    servesOldHits_ = oldFile_->count(hitTable).valueOr(0) > 0;
    if (servesOldHits_) {
        logStoreFailure(oldFile_->removeSelected(hitTable, {.where = "timestamp <= ?", .arguments = {Date::now() - oldHitsLastSeconds}}));
        logStoreFailure(save());
    }
    // oldFile_ is set by now, so the new id is written to disk and not just kept in memory.
    if (clientId().empty()) setClientId(DZWHitUtil::generateClientId());
}

void DZWDataStore::onExit() { logStoreFailure(save()); }

void DZWDataStore::close() {
    // Set at once, so that a waiting setUp returns early. The files are released on the thread,
    // where no other work can be using them.
    closed_ = true;
    NSNotificationCenter::defaultCenter().removeObserver(this);
    DZWThread::get().perform([self = strong(this)] { self->file_ = self->oldFile_ = nullptr; });
}

Result<> DZWDataStore::addHit(const DZWHit& hit) {
    return withFiles([this, hit]() -> Result<> {
        return file_->insert(hitTable, {{"timestamp", hit.timestamp}, {"parameters", hit.parameters}}).error();
    });
}

Result<std::vector<DZWHit>> DZWDataStore::fetchHitsWithLimit(uint64_t limit) {
    return withFiles([this, limit]() -> Result<std::vector<DZWHit>> {
        // Reads one file per call: with 5 old hits left, a limit of 20 gives those 5, and the
        // newer ones wait until the old file is empty.
        auto rows = currentFile().fetch(hitTable, {.orderBy = "timestamp", .limit = limit});
        if (!rows) return rows.error();
        std::vector<DZWHit> hits;
        for (auto& row : *rows) hits.push_back(hitOfRow(row, servesOldHits_));
        return hits;
    });
}

Result<int64_t> DZWDataStore::hitCount() {
    return withFiles([this]() -> Result<int64_t> {
        // Covers both files, unlike a fetch: 5 current and 3 old hits count as 8.
        const auto current = file_->count(hitTable);
        if (!current || !servesOldHits_) return current;
        const auto old = oldFile_->count(hitTable);
        return old ? Result<int64_t>(*old + *current) : old;
    });
}

Result<> DZWDataStore::deleteHitsWithIds(const std::vector<DZWHit::Id>& ids) {
    return withFiles([this, ids]() -> Result<> {
        // Each id names its file, as the file being served may have changed since the fetch. A
        // failure in one file doesn't stop the other, and the last failure is returned.
        Result<> removed;
        for (const bool inOldStore : {false, true}) {  // both: what the disk keeps isn't served again
            std::vector<SQLiteTables::RowId> rows;
            for (const auto& id : ids)
                if (id.inOldStore == inOldStore) rows.push_back(id.row);
            if (rows.empty()) continue;
            if (auto done = (inOldStore ? oldFile_ : file_)->remove(hitTable, rows); !done) removed = done;
        }
        return removed;
    });
}

Result<> DZWDataStore::deleteAllHits() {
    return withFiles([this] {
        // Both files are cleared even if the first fails; an error from the old one is returned
        // first.
        const auto old = oldFile_->removeSelected(hitTable, {});
        const auto current = file_->removeSelected(hitTable, {});
        return old ? current : old;
    });
}

Result<> DZWDataStore::save() {
    return withFiles([this]() -> Result<> {
        logStoreFailure(DZWAnalyticsPropertiesStore::sharedInstance().save());  // first: a number must not be given again
        if (!file_->hasChanges() && !oldFile_->hasChanges()) return {};
        // The list is evaluated in order and in full. Trimming comes first so that its deletions
        // reach the disk with this save, and a failing step doesn't keep the later ones from
        // running.
        const Result<> steps[] = {deleteExcessHits(), file_->save(), oldFile_->save()};
        // A count that fails gives -1 and not 0, so the old file stays in use.
        if (servesOldHits_ && oldFile_->count(hitTable).valueOr(-1) == 0) servesOldHits_ = false;
        for (const auto& step : steps)
            if (!step) return step;
        return {};
    });
}

Result<> DZWDataStore::deleteExcessHits() {
    const uint64_t most = maxHitCount;
    const auto count = hitCount();
    // Within the limit the count's error is empty, which means success. With 2030 hits and a limit
    // of 2000, up to 30 of the oldest in the file being served go.
    if (!count || most == 0 || uint64_t(*count) <= most) return count.error();
    dzw::verbose("Deleting excess hits.");
    return currentFile().removeSelected(hitTable, {.orderBy = "timestamp", .limit = *count - most});
}

Value DZWDataStore::property(const std::string& name) {
    return DZWThread::get().performAndWait([self = strong(this), name] { return self->properties_[name]; });
}

void DZWDataStore::setProperty(const std::string& name, const Value& value) {
    DZWThread::get().performAndWait([self = strong(this), name, value] {
        self->properties_[name] = value;
        // Without the old file the value is held in memory, and openOldFile will clear it.
        if (self->oldFile_) logStoreFailure(self->writeProperty(name, value));
    });
}

Result<> DZWDataStore::writeProperty(const std::string& name, const Value& value) {
    // Reading prefers the string column and an update touches just the chosen one, so a name has
    // to keep to one kind of value, as ClientId does to text and numChanges to numbers.
    const char* column = value.getIf<Number>() ? "number" : "string";
    const auto rows = oldFile_->fetch(propertyTable, {.where = "name = ?", .arguments = {name}, .limit = 1});
    if (!rows) return rows.error();
    const NSError error = rows->empty()
                              ? oldFile_->insert(propertyTable, {{"name", name}, {"dzwVersion", kDZWVersion}, {column, value}}).error()
                              : oldFile_->update(propertyTable, rows->front().id, {{column, value}}).error();
    // This saves the whole file, so waiting deletions of old hits go to disk with it.
    return error ? error : oldFile_->save();
}

}  // namespace dulm
