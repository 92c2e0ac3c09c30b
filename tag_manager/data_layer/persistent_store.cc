/*
 * Keeps entries with their time of expiry in an SQLite table, where a higher ID means a later
 * save. Saving, loading and clearing each run as one block on the operation queue, with a
 * DataLayerTable of their own. A save archives the values on the caller's thread; its block then
 * drops expired rows, makes room and inserts. A load drops expired rows and hands over the others
 * in order of ID. When the database can't be opened, a save or clearing is given up, but a load
 * still answers, with an empty list.
 */
#include "tag_manager/data_layer/persistent_store.h"

#include "foundation/data/sqlite.h"
#include "platform/base/text.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"
#include "tag_manager/base/boolean.h"
#include "tag_manager/base/log.h"

namespace dulm {

constexpr size_t mostIdsInOneDeletion = 500;  // older versions of SQLite take no more than 999 markers

namespace {

// An entry whose value is already archived, so that the queue only has bytes to write.
struct TAGKeyAndSerialized {
    std::string key;
    Data serialized;
};

/// The table "datalayer", for the length of one operation. Failures are logged, and the operation goes on where it can.
class DataLayerTable {
public:
    // Must have returned true before any other method is called: they use the database and the
    // prepared statements without checking them.
    bool openDatabaseAndInitStatements(const std::string& databaseName);

    void deleteExpiredEntries();
    std::vector<TAGKeyValue> loadEntries();
    void makeRoomForEntries(int64_t count, int64_t limit);
    void writeEntriesToDatabase(const std::vector<TAGKeyAndSerialized>& entries, uint64_t lifetimeInMillis);
    void clearKeysWithPrefix(const std::string& prefix);

private:
    using Statement = std::shared_ptr<BVKSQLiteStatement>;

    // Wall clock time, in the unit of the "expires" column, so entries also run out while the
    // program isn't running.
    static int64_t currentTimeInMilliseconds() { return int64_t(Date::now().since1970() * 1000); }
    Statement prepareSql(const std::string& sql, const char* description);
    bool perform(const Statement& statement, const char* failure);
    bool createTableIfMissing();
    int64_t numStoredEntries();
    std::vector<int64_t> peekEntryIds(int64_t count);
    void deleteEntries(std::span<const int64_t> ids);

    // Declared before the statements, so it is released after them.
    std::shared_ptr<BVKSQLiteDatabase> database_;
    Statement queryNumberEntriesStmt_, deleteOlderThanStmt_, insertAnEntryStmt_, queryEntryIdsStmt_, queryAllEntriesStmt_;
};

// Logs a failure and returns null, which perform accepts and treats as a failed step.
DataLayerTable::Statement DataLayerTable::prepareSql(const std::string& sql, const char* description) {
    const auto statement = BVKSQLiteStatement::statementWithSQL(sql, database_);
    if (!statement) TAGLog::error(format("Error: Failed to prepare %@ statement: %d", description, statement.error().code()));
    return statement.valueOr(nullptr);
}

// For statements that return no rows: one step must finish them. The error text is read before the
// reset, and the reset lets the same statement be bound and run again. "failure" needs one
// placeholder, for that text.
bool DataLayerTable::perform(const Statement& statement, const char* failure) {
    const bool done = statement && statement->stepRow() == SQLiteDone;
    if (!done) TAGLog::error(format(failure, database_->lastErrorString()));
    if (statement) statement->reset();
    return done;
}

bool DataLayerTable::createTableIfMissing() {
    const auto check = prepareSql("SELECT name FROM sqlite_master WHERE type='table' AND name='datalayer'", "table exists");
    if (check && check->stepRow() == SQLiteRow) return true;
    // "STRING" gives the keys numeric affinity: "1.50" comes back as "1.5". Existing files have it so.
    const auto create = prepareSql(
        "CREATE TABLE IF NOT EXISTS datalayer ( 'ID' INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, 'key' STRING NOT NULL, "
        "'value' BLOB NOT NULL, 'expires' INTEGER NOT NULL);",
        "create maps table");
    return perform(create, "Error initializing BVK database: %s");
}

bool DataLayerTable::openDatabaseAndInitStatements(const std::string& databaseName) {
    const std::string path = pathAppending(NSFileManager::defaultManager().libraryFolder(), databaseName);
    database_ = BVKSQLiteDatabase::soundDatabaseWithPath(path).valueOr({});
    if (!database_) {
        TAGLog::error("Unable to open BVK database");
        return false;
    }
    // Has to come before the statements below, because SQLite can't prepare a statement for a
    // table that doesn't exist.
    if (!createTableIfMissing()) return false;
    queryNumberEntriesStmt_ = prepareSql("SELECT COUNT(*) FROM datalayer", "query number of stored entries");
    deleteOlderThanStmt_ = prepareSql("DELETE from datalayer WHERE expires <= ?;", "delete old Entries");
    insertAnEntryStmt_ = prepareSql("INSERT INTO datalayer (key, value, expires) VALUES (?, ?, ?)", "insert an entry");
    queryEntryIdsStmt_ = prepareSql("SELECT ID FROM datalayer ORDER BY ID ASC Limit ?", "fetch entryIds");
    queryAllEntriesStmt_ = prepareSql("SELECT key, value FROM datalayer ORDER BY ID", "query data");
    if (queryNumberEntriesStmt_ && deleteOlderThanStmt_ && insertAnEntryStmt_ && queryEntryIdsStmt_ && queryAllEntriesStmt_) return true;
    TAGLog::error(format("Error initializing BVK database: %s", database_->lastErrorString()));
    return false;
}

void DataLayerTable::deleteExpiredEntries() {
    // An entry is gone as soon as its time is reached: saved at 1,000 for 500 milliseconds, it is
    // deleted at 1,500.
    deleteOlderThanStmt_->bindLongLongAtPosition(1, currentTimeInMilliseconds());
    perform(deleteOlderThanStmt_, "Error: Failed to delete older entries: %s");
}

std::vector<TAGKeyValue> DataLayerTable::loadEntries() {
    std::vector<TAGKeyValue> entries;
    // In order of ID, so that when a key has several rows the last one saved is replayed last and
    // wins.
    while (queryAllEntriesStmt_->stepRow() == SQLiteRow) {
        const auto key = queryAllEntriesStmt_->resultStringAtPosition(0);
        const auto value = NSKeyedUnarchiver::unarchivedObject(queryAllEntriesStmt_->resultBlobDataAtPosition(1).value_or(Data()));
        // A row whose value can't be unarchived is passed over and the others still load. It stays
        // in the table until it expires, is cleared or has to make room.
        if (key && value) entries.push_back({*key, *value});
    }
    queryAllEntriesStmt_->reset();
    return entries;
}

int64_t DataLayerTable::numStoredEntries() {
    // Stays 0 when the count fails, so makeRoomForEntries then reckons with the new entries alone.
    int64_t count = 0;
    if (queryNumberEntriesStmt_->stepRow() == SQLiteRow)
        count = queryNumberEntriesStmt_->resultLongLongAtPosition(0);
    else
        TAGLog::error(format("Error: Failed to retrieve number of entries from database: %s", database_->lastErrorString()));
    queryNumberEntriesStmt_->reset();
    return count;
}

// The lowest IDs are the oldest rows. The result is shorter than asked when the table has fewer
// rows.
std::vector<int64_t> DataLayerTable::peekEntryIds(int64_t count) {
    std::vector<int64_t> ids;
    queryEntryIdsStmt_->bindLongLongAtPosition(1, count);
    while (queryEntryIdsStmt_->stepRow() == SQLiteRow) ids.push_back(queryEntryIdsStmt_->resultLongLongAtPosition(0));
    queryEntryIdsStmt_->reset();
    return ids;
}

void DataLayerTable::deleteEntries(std::span<const int64_t> ids) {
    const std::string questionMarks = join(std::vector<std::string>(ids.size(), "?"), ", ");
    // Prepared anew for each batch, since the number of markers depends on the number of IDs.
    const auto deletion = prepareSql(format("DELETE from datalayer WHERE ID IN (%@);", questionMarks), "delete old Entries");
    if (!deletion) return;
    // SQLite counts markers from 1, the span from 0.
    for (size_t i = 0; i < ids.size(); ++i) deletion->bindLongLongAtPosition(int(i) + 1, ids[i]);
    perform(deletion, "Error: Failed to delete entries from database: %s");
}

void DataLayerTable::makeRoomForEntries(int64_t count, int64_t limit) {
    // With 1200 rows stored, 1 to come and a limit of 10, the excess is 1191, deleted in batches
    // of 500, 500 and 191. Only stored rows are deleted: a single save larger than the limit is
    // written whole, and the next save trims it.
    const int64_t excess = numStoredEntries() + count - limit;
    if (excess < 1) return;
    const auto ids = peekEntryIds(excess);
    TAGLog::info(format("DataLayer store full, deleting %lu entries to make room.", ids.size()));
    for (size_t done = 0; done < ids.size(); done += mostIdsInOneDeletion)
        deleteEntries(std::span(ids).subspan(done, std::min(mostIdsInOneDeletion, ids.size() - done)));
}

void DataLayerTable::writeEntriesToDatabase(const std::vector<TAGKeyAndSerialized>& entries, uint64_t lifetimeInMillis) {
    const int64_t now = currentTimeInMilliseconds();
    // The lifetime is cut to what still fits above the current time. One of INT64_MAX thus expires
    // at INT64_MAX, where a plain sum would overflow to a time in the past.
    const int64_t expireTime = now + int64_t(std::min<uint64_t>(lifetimeInMillis, INT64_MAX - now));
    database_->beginDeferredTransaction();  // or the disk is waited for after every row
    for (const auto& entry : entries) {
        insertAnEntryStmt_->bindStringAtPosition(1, entry.key);
        insertAnEntryStmt_->bindBlobAtPosition(2, entry.serialized);
        insertAnEntryStmt_->bindLongLongAtPosition(3, expireTime);
        // A row that fails is logged and the loop goes on, so the remaining entries still get
        // their chance.
        perform(insertAnEntryStmt_, "Failed to insert data: %s");
    }
    if (!database_->commit()) TAGLog::error(format("Failed to insert data: %s", database_->lastErrorString()));
}

void DataLayerTable::clearKeysWithPrefix(const std::string& prefix) {
    // LIKE ignores case and takes "_" for any character: clearing "a_c" forgets "ABC.x" too.
    const auto deletion = prepareSql("DELETE from datalayer WHERE key = ? or key like ?;", "delete entries with key prefix");
    if (!deletion) return;
    deletion->bindStringAtPosition(1, prefix);
    // The dot keeps to whole components: clearing "a" deletes "a" and "a.b" but not "ab".
    deletion->bindStringAtPosition(2, prefix + ".%");
    perform(deletion, "Error: Failed to delete entries from database: %s");
}

}  // namespace

TAGDataLayerPersistentStoreImpl::TAGDataLayerPersistentStoreImpl(std::string databaseName, int64_t maxNumStoredItems)
    : databaseName_(std::move(databaseName)), maxNumStoredItems_(maxNumStoredItems) {
    // Archived flags carry this class name, so it has to be known before loadEntries unarchives
    // the first of them.
    NSKeyedUnarchiver::setClass<TAGBoolean>({"TAGBoolean"});
}

void TAGDataLayerPersistentStoreImpl::saveKeyValues(const std::vector<TAGKeyValue>& keyValues, uint64_t lifetimeInMillis) {
    // A value that can't be archived is logged and left out, and the rest are saved without it.
    std::vector<TAGKeyAndSerialized> entries;
    for (const auto& [key, value] : keyValues) {
        if (const auto serialized = NSKeyedArchiver::archivedData(value))
            entries.push_back({key, *serialized});
        else
            TAGLog::error(format("Failed to insert data: %s", serialized.error().localizedDescription()));
    }
    // The block owns the entries and a strong reference to the store, so both outlive the call.
    operationQueue_->async([self = strong(this), entries = std::move(entries), lifetimeInMillis] {
        DataLayerTable table;
        if (!table.openDatabaseAndInitStatements(self->databaseName_)) return;
        // The order matters: expired rows must not count towards the limit, and room is made
        // before the insertion so that the new rows aren't among those deleted.
        table.deleteExpiredEntries();
        table.makeRoomForEntries(std::ssize(entries), self->maxNumStoredItems_);
        table.writeEntriesToDatabase(entries, lifetimeInMillis);
    });
}

void TAGDataLayerPersistentStoreImpl::loadSaved(Callback onKeyValuesLoaded) {
    operationQueue_->async([self = strong(this), onKeyValuesLoaded = std::move(onKeyValuesLoaded)] {
        // The table lives only inside this lambda, so its statements are gone before the callback
        // runs listeners, which may take long.
        const auto load = [&] {
            DataLayerTable table;
            if (!table.openDatabaseAndInitStatements(self->databaseName_)) return std::vector<TAGKeyValue>();
            table.deleteExpiredEntries();
            return table.loadEntries();
        };
        // Called also when nothing could be loaded. The data layer lets no other thread push until
        // this answer has come.
        onKeyValuesLoaded(resultOf(load).valueOr({}));
    });
}

void TAGDataLayerPersistentStoreImpl::clearKeysWithPrefix(const std::string& prefix) {
    // Takes its turn behind saves asked for earlier, so it deletes their rows too, while rows
    // saved afterwards remain.
    operationQueue_->async([self = strong(this), prefix] {
        DataLayerTable table;
        if (table.openDatabaseAndInitStatements(self->databaseName_)) table.clearKeysWithPrefix(prefix);
    });
}

}  // namespace dulm
