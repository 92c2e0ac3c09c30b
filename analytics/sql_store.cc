/*
 * Opens one SQLite file on demand, checks it, and runs statements against it. Calls that need a
 * connection go through ensureOpenDatabase, which replaces a damaged file once and leaves an
 * unreadable one alone. Statements from statementForQuery stay in a cache tied to the open
 * connection, so closing the database or changing its tables must empty that cache as well. Errors
 * are logged and come back as false, null, 0 or an SQLite code; the constructor alone throws.
 */
#include "analytics/sql_store.h"

#include <filesystem>

#include "analytics/data_store.h"
#include "analytics/log.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"

namespace dulm {

DZWSqlStore::DZWSqlStore(const std::string& databaseName) : databasePath(DZWDataStore::databaseFullPath(databaseName)) {
    if (databaseName.empty()) throw NSException(NSException::invalidArgument, "Received empty database name");
}

bool DZWSqlStore::ensureOpenDatabase() {
    // The handle alone proves nothing: SQLite can go on writing to a file that has been removed
    // from its folder, and those rows would be lost on closing.
    if (database_ && NSFileManager::defaultManager().exists(databasePath)) return true;
    closeDatabase();
    const auto opened = openAndValidateDatabase();
    if (opened || opened.error().code() != SQLiteCorrupt) return bool(opened);  // what can't be read now may be read later
    // The second opening isn't followed by a third, so a file that can't be made anew ends in
    // false rather than in a loop.
    return closeAndDeleteDatabase() && openAndValidateDatabase();
}

/// What a backup has brought back may be locked against writing.
bool DZWSqlStore::unlockFile() {
    namespace fs = std::filesystem;
    // A missing file needs no unlocking, since the opening that follows makes it.
    if (!NSFileManager::defaultManager().exists(databasePath)) return true;
    std::error_code error;
    const fs::perms permissions = fs::status(databasePath, error).permissions();
    if (error) {
        dzw::error("Failed to read database file attributes: %@", error.message());
        return false;
    }
    // The owner's write bit is added and the others stay: 0444 becomes 0644.
    if ((permissions & fs::perms::owner_write) == fs::perms::none)
        fs::permissions(databasePath, permissions | fs::perms::owner_write, error);
    if (error) dzw::error("Failed to unlock database file: %@", error.message());
    return !error;
}

Result<> DZWSqlStore::openAndValidateDatabase() {
    if (!unlockFile()) return NSError(BVKSQLiteDatabase::errorDomain, SQLiteCantOpen);
    const auto opened = BVKSQLiteDatabase::databaseWithPath(databasePath);
    if (!opened) {
        dzw::error("Failed to open database");
        return opened.error();
    }
    database_ = *opened;
    if (Process::current().engine.simulated()) database_->synchronousMode(false);  // such a world knows no power cut
    const auto checked = database_->check();
    if (checked) {
        // The database is set and checked by now, so an observer may use the store at once.
        NSNotificationCenter::defaultCenter().post(DZWSqlStoreDidOpenDatabaseNotification);
    } else {
        // Damage isn't logged here, because ensureOpenDatabase recognises it by its code and makes
        // the file anew.
        if (checked.error().code() != SQLiteCorrupt) dzw::error("Failed to construct 'quick check' sql statement");
        // Without this the next ensureOpenDatabase would find a handle and take the failed
        // database for an open one.
        closeDatabase();
    }
    return checked;
}

void DZWSqlStore::closeDatabase() {
    // The statements belong to the connection. Left in the cache, they would be handed out again
    // after a new opening.
    finalizeAndClearStatements();
    database_ = nullptr;
}

bool DZWSqlStore::closeAndDeleteDatabase() {
    closeDatabase();
    auto& files = NSFileManager::defaultManager();
    // Nothing to delete counts as success, which lets ensureOpenDatabase go on to create the file.
    if (!files.exists(databasePath)) return true;
    const auto removed = files.remove(databasePath);
    if (!removed) dzw::error("Failed to delete database: %@", removed.error().description());
    return bool(removed);
}

bool DZWSqlStore::isOpenForTable(const std::string& name) {
    if (name.empty()) {
        dzw::error("Received empty table name");
        return false;
    }
    const bool open = ensureOpenDatabase();
    if (!open) dzw::error("Failed to open database");
    return open;
}

bool DZWSqlStore::tableExists(const std::string& name) {
    if (name.empty() || !isOpenForTable(name)) return false;
    const Statement query = statementForQuery("SELECT name FROM sqlite_master WHERE type='table' AND name=?");
    if (!query) {
        dzw::error("Failed to construct 'table exists' sql statement");
        return false;
    }
    if (query->bindStringAtPosition(1, name) != SQLiteOk) {
        dzw::error("Failed to bind 'tableName' parameter");
        return false;
    }
    // The query names one table, so the first row settles it.
    const bool exists = query->stepRowWithTimeout() == SQLiteRow;
    // A cached statement left on its row would hold a read lock and start its next use from there.
    query->reset();
    return exists;
}

bool DZWSqlStore::dropTableWithName(const std::string& name) {
    if (!isOpenForTable(name)) return false;
    // A table that isn't there counts as dropped.
    if (!tableExists(name)) return true;
    // SQLite binds values but no table names, so the name goes into the text as it stands and must
    // read as an identifier there.
    const Statement drop = statementForQuery(format("DROP TABLE %@", name));
    if (!drop) {
        dzw::error("Failed to construct 'drop table' sql statement");
        return false;
    }
    const bool dropped = drop->stepRowWithTimeout() == SQLiteDone;
    finalizeAndClearStatements();
    return dropped;
}

uint64_t DZWSqlStore::rowCountForTableWithName(const std::string& name) {
    if (!isOpenForTable(name)) return 0;
    if (!tableExists(name)) {
        dzw::error("Table does not exist: %@", name);
        return 0;
    }
    const Statement query = statementForQuery(format("SELECT count(*) from %@;", name));
    if (!query) {
        dzw::error("Failed to construct 'count' sql statement");
        return 0;
    }
    uint64_t count = 0;
    // count(*) yields a row even for an empty table, so no row means a failure and not a count of
    // 0.
    if (query->stepRowWithTimeout() == SQLiteRow)
        count = query->resultLongLongAtPosition(0);
    else
        dzw::error("Failed to count rows from database: %@", errorMessage());
    query->reset();
    return count;
}

DZWSqlStore::Statement DZWSqlStore::statementForQuery(const std::string& sql) {
    // The key is the exact text. Callers with the same text share one statement, with its bindings
    // and its position.
    if (const auto kept = statementCache_.find(sql); kept != statementCache_.end()) return kept->second;
    const Statement statement = ensureOpenDatabase() ? prepareSql(sql) : nullptr;
    // A failed preparation isn't kept, so the next call tries again.
    if (statement) statementCache_[sql] = statement;
    return statement;
}

DZWSqlStore::Statement DZWSqlStore::prepareSql(const std::string& sql) {
    if (sql.empty()) dzw::error("Received empty sql string");
    if (sql.empty() || !database_) return nullptr;
    const auto statement = BVKSQLiteStatement::statementWithSQL(sql, database_);
    if (!statement) dzw::error("Failed to prepare sql statement: %@", errorMessage());
    return statement.valueOr(nullptr);
}

int DZWSqlStore::executeSql(const std::string& sql) {
    if (!ensureOpenDatabase()) return SQLiteError;
    // Cleared before the run, since the text may change tables that cached statements refer to.
    finalizeAndClearStatements();
    // Takes a single step: a command without rows gives SQLiteDone, a query that finds some gives
    // SQLiteRow.
    if (const Statement statement = prepareSql(sql)) return statement->stepRowWithTimeout();
    // Empty text has nothing to run. It gives SQLiteOk, which callers can tell from the SQLiteDone
    // of a finished command.
    if (sql.empty()) return SQLiteOk;
    dzw::error("Failed to construct sql statement: %@", errorMessage());
    return SQLiteError;
}

std::optional<std::string> DZWSqlStore::errorMessage() const {
    return database_ ? std::optional(database_->lastErrorString()) : std::nullopt;
}

}  // namespace dulm
