/*
 * Keeps data item records in one SQLite table, with the archived record in one column and what
 * queries need in others. The database is opened at the first use, salvaged if it is damaged, and
 * given up again by failure() when it can't go on, so that the next call opens it anew. Writes go
 * through save() and execute(), most reads through records(), and all statements with values
 * through statement(), which prepares and binds them. Conditions on paths are put together as
 * text, with their values collected alongside in the same order.
 */
#include "watch_link/data/data_item_storage.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "watch_link/data/path.h"

namespace dulm {

using Storage = BXRPersistentDataItemStorage;

constexpr const char* databaseName = "tessalinedataitems.db";
constexpr const char* schemaVersionKey = "TessalineDataItemsSchemaVersion";
// A higher number makes prepareTable drop the stored table at the next opening, with all its
// items.
constexpr int64_t schemaVersion = 3;
/// The column "user_id" stays empty. Earlier versions wrote there whose phone it was.
constexpr const char* createTable =
    "CREATE TABLE IF NOT EXISTS data_items (key TEXT, deleted INT_32, unix_time INT_32, data_item BLOB, user_id TEXT, path TEXT, "
    "seq_id INT_64, has_assets INT_32, package_name TEXT, PRIMARY KEY (key))";
/// What the watch lacks is asked for in steps, each from a number on. The second index has a row only for an item with assets.
constexpr const char* createIndexes =
    "CREATE INDEX IF NOT EXISTS data_items_by_seq_id ON data_items (seq_id);"
    "CREATE INDEX IF NOT EXISTS data_items_with_assets ON data_items (has_assets) WHERE deleted = 0 AND has_assets = 1";
// Has to agree with createTable, and with the placeholders and values in save().
constexpr size_t columns = 9;
// 500 records bind 500 * 9 = 4500 values, which has to stay below SQLite's limit for one
// statement.
constexpr size_t batch = 500;  // records written, or keys looked up, by one statement
constexpr const char *flushEachWrite = "PRAGMA synchronous = FULL", *flushAtCheckpoints = "PRAGMA synchronous = NORMAL";

// Opening

const std::shared_ptr<BVKSQLiteDatabase>& Storage::db() {
    // Stays null if opening fails, so the next call tries again.
    if (!db_) openDatabase();
    return db_;
}

/// All rows but those on the damaged page: from the first on, and from the last.
static Storage::Records readableRecords(const std::shared_ptr<BVKSQLiteDatabase>& damaged) {
    // The two passes meet most rows twice; under its key each record is kept once.
    std::map<std::string, Storage::Record> records;
    for (const char* order : {"ASC", "DESC"}) {
        const auto rows =
            BVKSQLiteStatement::statementWithSQL(format("SELECT data_item FROM data_items ORDER BY rowid %@", order), damaged);
        // A pass ends at the first row that can't be stepped to; the other pass then comes from
        // the far side.
        while (rows && (*rows)->stepRow() == SQLiteRow)
            if (const auto record = Storage::recordInRow(**rows)) records[Storage::buildKeyForDataItemRecord(*record)] = record;
    }
    Storage::Records all;
    for (const auto& [key, record] : records) all.push_back(record);
    return all;
}

/// What a damaged file has lost the watch gets once more, and sends again. But only of what is known it can lose something.
void Storage::openDatabase() {
    // Held in memory meanwhile, because the new table exists only after prepareTable.
    Records salvaged;
    const auto opened =
        BVKSQLiteDatabase::soundDatabaseWithPath(BXRFilePaths::filePaths().libraryPathWithName(databaseName), [&](const auto& damaged) {
            lacksItems_ = true;
            BXRFileManager::deleteFileOrDirectoryWithKey("peernodeinfo");  // also a program that is killed now is to ask for everything
            salvaged = readableRecords(damaged);
        });
    if (!opened) return logError("Unable to initialize database: %@", opened.error().localizedDescription());
    db_ = *opened;
    // One flush for each write instead of three, and what is written survives a power cut all the same.
    db_->executeSQL("PRAGMA journal_mode = WAL");
    db_->executeSQL(flushEachWrite);
    db_->executeSQL("PRAGMA secure_delete = ON");  // what was somebody's leaves the file, too
    prepareTable();
    // prepareTable may have set db_ to null. Saving would then call db() and open the file again
    // from within its own opening.
    if (size_t saved = 0; db_ && !salvaged.empty()) (void)saveDataItemRecords(salvaged, saved);
}

/// The settings say how old the table is. They reach the disk on their own, and may be lost, so the file knows it, too: a
/// table of the present form is never thrown away.
void Storage::prepareTable() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    int64_t version = defaults.integerForKey(schemaVersionKey);
    // 0 means that the settings know nothing. If the file then says 3, the table is kept; if it
    // says 0 as well, the table is dropped, which does nothing in a new file.
    if (version == 0) {
        const auto ofFile = BVKSQLiteStatement::statementWithSQL("PRAGMA user_version", db_);
        if (ofFile && (*ofFile)->stepRow() == SQLiteRow) version = (*ofFile)->resultInt32AtPosition(0);
    }
    if (version != schemaVersion) (void)execute("delete data item table", "DROP TABLE IF EXISTS data_items");
    if (!execute("create data item table", createTable)) return void(db_ = nullptr);  // a full disk; the next call opens it again
    db_->executeSQL(createIndexes);                                                   // without them it is only slower
    db_->executeSQL("UPDATE data_items SET user_id = NULL WHERE user_id IS NOT NULL");
    // Reached only when the table exists. After a failed creation neither the file nor the
    // settings are marked, so the next opening decides afresh.
    db_->executeSQL(format("PRAGMA user_version = %lld", schemaVersion));
    if (defaults.integerForKey(schemaVersionKey) != schemaVersion) defaults.setObject(schemaVersion, schemaVersionKey);
}

// Statements

NSError Storage::failure(const char* message, const std::string& about) {
    // Reason and code are fetched first, as they come from the connection that may be given up
    // below.
    const std::string reason = db_ ? db_->lastErrorString() : "there is no database";
    const int code = db_ ? db_->lastErrorCode() : SQLiteCantOpen;
    // A message has one place for the reason, or two when it also tells what was tried.
    about.empty() ? logError(message, reason) : logError(message, about, reason);
    const bool isDamaged = code == SQLiteCorrupt || code == SQLiteNotADatabase;
    if (isDamaged || code == SQLiteReadOnly) {  // the disk may take writes again, but not from who has opened the file before
        // The prepared statements belong to this connection, so they go before it does.
        prepared_.clear();
        db_ = nullptr;
    }
    // Runs later on the main queue and not within the failing call. A file that is merely
    // read-only doesn't lead here.
    if (isDamaged && onDamage) mainQueue()->async(onDamage);
    return NSError(BVKSQLiteDatabase::errorDomain, code, {{NSError::localizedDescriptionKey, reason}});
}

/// Short statements with values come again and again; they are prepared once. Whoever has stepped through one resets it.
Result<Storage::Statement> Storage::statement(const std::string& sql, const Arguments& arguments) {
    Statement statement;
    const auto known = prepared_.find(sql);
    if (known != prepared_.end()) {
        statement = known->second;
    } else {
        const auto made = BVKSQLiteStatement::statementWithSQL(sql, db());
        if (!made) return failure("Unable to create SQLite statement: %@");
        statement = *made;
        // One record with its 9 values is kept, a batch of 500 with 4500 is not, as its long text
        // would rarely come again. Statements without values aren't kept either, which lets a
        // cursor stay open without another caller getting the same one.
        if (!arguments.empty() && arguments.size() <= columns) prepared_[sql] = statement;
    }
    int position = 0;
    for (auto& argument : arguments) {
        // SQLite counts placeholders from 1. What is neither text, bytes nor number is bound as
        // NULL, and that also overwrites the value of an earlier use.
        ++position;
        int code;
        if (auto* text = argument.getIf<std::string>())
            code = statement->bindStringAtPosition(position, *text);
        else if (auto* bytes = argument.getIf<Data>())
            code = statement->bindBlobAtPosition(position, *bytes);
        else if (auto* number = argument.getIf<Number>())
            code = statement->bindLongLongAtPosition(position, number->int64());
        else
            code = statement->bindSQLNullAtPosition(position);
        if (code != SQLiteOk) return failure("Unable to bind query: %@");
    }
    return statement;
}

Result<> Storage::execute(const char* intent, const std::string& sql, const Arguments& arguments) {
    // Without values the text may contain several statements. If the database can't be opened,
    // failure() reports SQLiteCantOpen.
    if (arguments.empty()) return db() && db_->executeSQL(sql) == SQLiteOk ? Result<>() : failure("Unable to %@: %@", intent);
    const auto ready = statement(sql, arguments);
    if (!ready) return ready.error();
    // One step carries out a statement that returns no rows. Its code is kept, since the reset
    // comes before the check.
    const int code = (*ready)->stepRow();
    (*ready)->reset();  // only then the database knows what went wrong
    return code == SQLiteDone ? Result<>() : failure("Unable to %@: %@", intent);
}

// Writing

/// Stays the same on every device and in every version: the keys are stored.
static uint64_t stableHash(std::string_view text) {
    uint64_t hash = 0xcbf29ce484222325;
    // As unsigned char, bytes above 127 count the same whether or not plain char has a sign on the
    // platform. Overflow wraps around, as it is defined to for unsigned numbers.
    for (unsigned char byte : text) hash = (hash ^ byte) * 0x100000001b3;
    return hash;
}

std::string Storage::buildKeyForAppKey(const BFZAppKeyProto& appKey, const std::string& path) {
    return std::to_string(stableHash(appKey.packageName()) * 31 + stableHash(appKey.signatureDigest())) + "|" + path;
}

// Writes all the records with one statement, which SQLite carries out completely or not at all.
// There must be at least one, and each needs an app key and an item. A record with a key already
// stored replaces that row.
Result<> Storage::save(const Record* records, size_t count, const char* intent) {
    // Limited first, because converting a double that doesn't fit into int32_t is undefined.
    const double now = std::clamp<double>(Date::now().since1970(), INT32_MIN, INT32_MAX);
    std::string sql = "INSERT OR REPLACE INTO data_items VALUES ";
    Arguments values;
    values.reserve(count * columns);
    for (size_t i = 0; i < count; ++i) {
        const BXRDataItemRecord& record = *records[i];
        auto archive = NSKeyedArchiver::archivedData(records[i]);
        // One record that can't be archived stops the whole batch before anything of it is
        // written.
        if (!archive) {
            logError("Unable to %@: %@", intent, archive.error());
            return archive.error();
        }
        sql += i ? ", (?, ?, ?, ?, ?, ?, ?, ?, ?)" : "(?, ?, ?, ?, ?, ?, ?, ?, ?)";
        // The order is that of the columns in createTable, as the statement doesn't name them. The
        // empty Value is user_id.
        for (Value value : std::initializer_list<Value>{buildKeyForDataItemRecord(record), int(record.isDeleted()), int32_t(now),
                                                        std::move(*archive), Value(), pathOfURI(record.dataItem()->path()), record.seqId(),
                                                        int(!record.dataItem()->assets().empty()), record.appKey()->packageName()})
            values.push_back(std::move(value));
    }
    return execute(intent, sql, values);
}

Result<> Storage::saveDataItemRecords(const Records& records, size_t& saved) {
    // 1200 records are written as 500, 500 and 200. If the third statement fails, saved is 1000
    // and those records stay stored.
    for (saved = 0; saved < records.size();) {
        const size_t count = std::min(batch, records.size() - saved);
        if (auto done = save(&records[saved], count, "save a set of data item records"); !done) return done;
        saved += count;
    }
    return {};
}

Result<> Storage::saveDataItemRecord(const Record& record, bool flushed) {
    // In WAL mode this setting doesn't flush at each commit, so a power cut may take the latest
    // writes but leaves the file consistent. flush() makes them last.
    if (!flushed && db()) db_->executeSQL(flushAtCheckpoints);
    const auto saved = save(&record, 1, "add data item record");
    // Asks db_ and not db(): if the write has given up the connection, there is nothing to set
    // back, and a new one starts with the full flush anyway.
    if (!flushed && db_) db_->executeSQL(flushEachWrite);
    return saved;
}

// Copies the log into the database file and empties it, which also brings the writes made without
// a flush to the disk.
Result<> Storage::flush() { return execute("flush the data items", "PRAGMA wal_checkpoint(TRUNCATE)"); }

Result<> Storage::clearStorage() { return execute("delete all items", "DELETE FROM data_items"); }

// Reading

Storage::Record Storage::recordInRow(const BVKSQLiteStatement& statement) {
    // The archive is taken from the first column, so a query whose rows come here has to select
    // data_item first.
    const auto archive = statement.resultBlobDataAtPosition(0);
    const auto value = archive ? NSKeyedUnarchiver::unarchivedObject(*archive) : Result<Value>(Value());
    const auto record = value ? value->object<BXRDataItemRecord>() : nullptr;
    // Callers use app key and item unchecked, so a record lacking either counts as damaged.
    if (record && record->appKey() && record->dataItem()) return record;
    logError("A stored data item is damaged: %@", value.error());
    return nullptr;
}

// Damaged records are left out and the rest is returned. But if stepping ends with an error, the
// rows read so far are discarded, so that a partial result isn't taken for a whole one.
Result<Storage::Records> Storage::records(const std::string& sql, const Arguments& arguments) {
    const auto ready = statement(sql, arguments);
    if (!ready) return ready.error();
    Records records;
    int code;
    while ((code = (*ready)->stepRow()) == SQLiteRow)
        if (auto record = recordInRow(**ready)) records.push_back(std::move(record));
    (*ready)->reset();
    if (code != SQLiteDone) return failure("Unable to %@: %@", "read data items");
    return records;
}

static Result<Storage::Record> first(const Result<Storage::Records>& records) {
    if (!records) return records.error();
    // Nothing found is a success with a null record, and so differs from an error.
    return records->empty() ? nullptr : records->front();
}

Result<Storage::Record> Storage::fetchDataItemWithKey(const std::string& key) {
    // Deleted items are found as well, as tombstones; the caller has to look at isDeleted().
    return first(records("SELECT data_item FROM data_items WHERE key = ?", {key}));
}

Result<std::map<std::string, Storage::Record>> Storage::fetchDataItemsWithPaths(const std::vector<std::string>& paths,
                                                                                const BFZAppKeyProto& appKey) {
    std::map<std::string, Record> byPath;
    // Looks up 1200 paths in steps of 500, 500 and 200. Paths without a row are missing from the
    // result, and tombstones are included.
    for (size_t from = 0; from < paths.size(); from += batch) {
        std::string places;
        Arguments keys;
        for (size_t i = from; i < std::min(from + batch, paths.size()); ++i) {
            places += places.empty() ? "?" : ", ?";
            keys.push_back(buildKeyForAppKey(appKey, paths[i]));
        }
        const auto found = records("SELECT data_item FROM data_items WHERE key IN (" + places + ")", keys);
        if (!found) return found.error();
        for (auto& record : *found) byPath[record->dataItem()->path()] = record;
    }
    return byPath;
}

Result<Storage::Records> Storage::fetchNonDeletedDataItemsHavingAssets() {
    // Repeats the condition of the index data_items_with_assets with the same constants, so that
    // SQLite can use that index.
    return records("SELECT data_item FROM data_items WHERE deleted = 0 AND has_assets = 1");
}

Result<Storage::Records> Storage::fetchNonDeletedDataItemsSortedBySeqId() {
    return records("SELECT data_item FROM data_items WHERE deleted = 0 ORDER BY seq_id");
}

Result<Storage::Records> Storage::fetchNonDeletedDataItemsFromSeqId(int64_t seqId) {
    // Includes seqId itself, unlike fetchDataItemsAfterSeqId, and promises no order.
    return records("SELECT data_item FROM data_items WHERE deleted = 0 AND seq_id >= ?", {seqId});
}

Result<Storage::Records> Storage::fetchDeletedDataItemsInDescOrderFromSeqId(int64_t seqId, int32_t limit) {
    // Descending, so that the limit keeps the newest tombstones and cuts off the oldest.
    return records("SELECT data_item FROM data_items WHERE deleted = 1 AND seq_id >= ? ORDER BY seq_id DESC LIMIT ?", {seqId, limit});
}

Result<Storage::Records> Storage::fetchDataItemsAfterSeqId(int64_t seqId, int64_t firstTombstone, int32_t limit) {
    // After 10 with firstTombstone 15, a live item 11 is returned, a tombstone 12 is passed over,
    // and a tombstone 15 is returned again. In ascending order, the last number returned is where
    // the next step goes on.
    return records("SELECT data_item FROM data_items WHERE seq_id > ? AND (deleted = 0 OR seq_id >= ?) ORDER BY seq_id LIMIT ?",
                   {seqId, firstTombstone, limit});
}

Result<int64_t> Storage::fetchMaxSeqId() {
    const auto ready = statement("SELECT MAX(seq_id) FROM data_items", {});
    if (!ready) return ready.error();
    // An empty table still gives one row, whose NULL is read as 0. No reset is needed on this way
    // out: without values the statement isn't kept for another call.
    if ((*ready)->stepRow() == SQLiteRow) return (*ready)->resultLongLongAtPosition(0);
    (*ready)->reset();
    return failure("Unable to %@: %@", "read the last sequence number");
}

int32_t Storage::getNonDeletedDataItemsCount() {
    const auto ready = statement("SELECT COUNT(*) FROM data_items WHERE deleted = 0", {});
    // 0 stands for a failure, too, so it doesn't prove that the table is empty.
    if (!ready) return 0;
    const int32_t count = (*ready)->stepRow() == SQLiteRow ? (*ready)->resultInt32AtPosition(0) : 0;
    (*ready)->reset();
    return count;
}

Storage::Statement Storage::fetchDataItemsCursorOrderedByPackageName() {
    // The caller steps through the rows itself, and gets null if the statement can't be made.
    return statement("SELECT data_item, package_name FROM data_items ORDER BY package_name", {}).valueOr(nullptr);
}

std::vector<std::string> Storage::summaries() {
    std::vector<std::string> lines;
    // Puts the areas with the most rows first. For "/mutedapps/com.chat" the slash is at 10 in the
    // text after the first character, and the first 10 characters are "/mutedapps". Paths without
    // a second slash form one group.
    const auto ready = statement(
        "SELECT key, deleted, unix_time, path, seq_id, has_assets, package_name FROM data_items "
        "ORDER BY COUNT(*) OVER (PARTITION BY substr(path, 1, instr(substr(path, 2), '/'))) DESC, seq_id",
        {});
    while (ready && (*ready)->stepRow() == SQLiteRow) {
        const BVKSQLiteStatement& row = **ready;
        lines.push_back(format("key: %@, deleted: %d, unix_time: %d, path: %@, seqId: %ld, hasAssets: %d, packageName: %@",
                               row.resultStringAtPosition(0), row.resultInt32AtPosition(1) > 0, row.resultInt32AtPosition(2),
                               row.resultStringAtPosition(3), row.resultLongLongAtPosition(4), row.resultInt32AtPosition(5) > 0,
                               row.resultStringAtPosition(6)));
    }
    return lines;
}

// Reading by path

/// In a pattern "%" is any text and "_" any character.
static std::string escaped(const std::string& name) {
    std::string text;
    for (char c : name) {
        // The backslash is the escape character and so needs one itself. "home_info" becomes
        // "home\_info" and no longer matches "homeXinfo".
        if (c == '%' || c == '_' || c == '\\') text += '\\';
        text += c;
    }
    return text;
}

/// A condition, and its arguments.
static std::string isInAreas(const std::vector<std::string>& areas, std::vector<Value>& arguments) {
    std::string condition;
    for (auto& area : areas) {
        // The slash added to the path lets the area "/settings/home_info/" match the item of
        // exactly that path. There must be at least one area, as empty parentheses aren't a
        // condition.
        condition += (condition.empty() ? "" : " OR ") + std::string("path || '/' LIKE ? ESCAPE '\\'");
        arguments.push_back(escaped(area) + "%");
    }
    // The parentheses keep the ORs together when the caller puts AND or NOT in front.
    return "(" + condition + ")";
}

static std::string homePackage() { return appKeyProtoForHomeApp()->packageName(); }

Result<Storage::Records> Storage::itemsOf(const std::vector<std::string>& areas, bool includingDeleted) {
    // The package comes first because its placeholder does; isInAreas appends the areas behind it.
    Arguments arguments{homePackage()};
    const std::string condition = isInAreas(areas, arguments);
    return records(
        "SELECT data_item FROM data_items WHERE package_name = ? AND " + condition + (includingDeleted ? "" : " AND deleted = 0"),
        arguments);
}

Result<Storage::Record> Storage::fetchCapabilityDataItem(const std::string& capability) {
    // The middle "%" stands for the node, so the capability is found whichever one offers it.
    return first(records("SELECT data_item FROM data_items WHERE path LIKE ? ESCAPE '\\'", {"/capabilities/%/" + escaped(capability)}));
}

/// The user has chosen of which applications the watch tells; that holds for the next one, too.
static std::string belongsToWatch(const std::string& ownNodeId, std::vector<Value>& arguments) {
    arguments.push_back("%|dulm://" + escaped(ownNodeId) + "/%");
    return "key NOT LIKE ? ESCAPE '\\' AND NOT " +
           isInAreas({"/mutedapps/", "/NotificationTimeTracker/", "/friendlyappnames/", "/mute_reason/"}, arguments);
}

Result<> Storage::clearItemsFromOldDevice(const std::string& ownNodeId) {
    Arguments arguments{homePackage()};
    // Must be built before ofWatch, as both append to the same values and the statement has them
    // in this order. These areas of the home app go even if the phone itself wrote them.
    const std::string ofHome = isInAreas({"/watch_face/", "/watch_face_current/", "/package_manager/"}, arguments);
    const std::string ofWatch = belongsToWatch(ownNodeId, arguments);
    // Removes the rows entirely, leaving no tombstones.
    return execute("delete items from old device",
                   "DELETE FROM data_items WHERE (package_name = ? AND " + ofHome + ") OR (" + ofWatch + ")", arguments);
}

Result<Storage::Records> Storage::fetchItemsOfWatches(const std::string& ownNodeId) {
    Arguments arguments;
    // The same condition as in clearItemsFromOldDevice, but without the areas of the home app, so
    // the phone's own items there aren't among the results.
    const std::string ofWatch = belongsToWatch(ownNodeId, arguments);
    return records("SELECT data_item FROM data_items WHERE deleted = 0 AND " + ofWatch, arguments);
}

}  // namespace dulm
