#pragma once
#include "foundation/data/sqlite.h"
#include "watch_link/data/data_item.h"

namespace dulm {

/// Keeps the records of all data items in one SQLite table, a row for each owner and path. Only the data service uses it, on
/// its thread. What fails is logged, and the error is the answer: no rows and no answer are different things.
class BXRPersistentDataItemStorage : public NSObject {
public:
    using Record = BXRDataItemRecord::Ref;
    using Records = std::vector<Record>;
    using Statement = std::shared_ptr<BVKSQLiteStatement>;

    BXRPersistentDataItemStorage() { allowDataItemsInArchives(); }
    const std::shared_ptr<BVKSQLiteDatabase>& db();  // opened on first use; null when it can't be

    /// On the disk when it returns; or else, which is a hundred times faster, safe from the program's end, and after `flush` also from a
    /// power cut.
    Result<> saveDataItemRecord(const Record& record, bool flushed = true);
    Result<> flush();  // and nothing stays that was removed or replaced
    /// In batches. `saved` says how many are stored, from the first on: all of them, unless the disk refuses.
    Result<> saveDataItemRecords(const Records& records, size_t& saved);
    Result<> clearStorage();
    /// What only the watch before this one needed.
    Result<> clearItemsFromOldDevice(const std::string& ownNodeId);
    Result<Records> fetchItemsOfWatches(const std::string& ownNodeId);  // live ones, without what holds for any watch
    std::vector<std::string> summaries();                               // a line for each row, those of the most frequent kind first

    Result<Record> fetchDataItemWithKey(const std::string& key);  // null when there is none
    Result<Record> fetchDataItemWithPath(const std::string& path, const BFZAppKeyProto& appKey) {
        return fetchDataItemWithKey(buildKeyForAppKey(appKey, path));
    }
    Result<std::map<std::string, Record>> fetchDataItemsWithPaths(const std::vector<std::string>& paths, const BFZAppKeyProto& appKey);
    Result<Records> fetchNonDeletedDataItemsHavingAssets();
    Result<Records> fetchNonDeletedDataItemsSortedBySeqId();
    Result<Records> fetchNonDeletedDataItemsFromSeqId(int64_t seqId);
    Result<Records> fetchDeletedDataItemsInDescOrderFromSeqId(int64_t seqId, int32_t limit);
    /// What changed after a number, in that order: live items, and tombstones from another number on.
    Result<Records> fetchDataItemsAfterSeqId(int64_t seqId, int64_t firstTombstone, int32_t limit);
    Result<int64_t> fetchMaxSeqId();
    int32_t getNonDeletedDataItemsCount();
    Statement fetchDataItemsCursorOrderedByPackageName();            // record and package name; null when it fails
    static Record recordInRow(const BVKSQLiteStatement& statement);  // null when it is damaged

    Result<Record> fetchCapabilityDataItem(const std::string& capability);  // null when no node has it

    /// Those for which `isItemOf` is true of any of these areas, in the name of the watch's home application.
    Result<Records> itemsOf(const std::vector<std::string>& areas, bool includingDeleted = false);

    /// Told when the file turns out to be damaged while it is in use. What it held is lost, and the next call begins another.
    std::function<void()> onDamage;
    bool lacksItems() const { return lacksItems_; }  // since its file was damaged

    static std::string buildKeyForAppKey(const BFZAppKeyProto& appKey, const std::string& path);
    static std::string buildKeyForDataItemRecord(const BXRDataItemRecord& record) {
        return buildKeyForAppKey(*record.appKey(), record.dataItem()->path());
    }

private:
    using Arguments = std::vector<Value>;  // texts and whole numbers
    void openDatabase();
    void prepareTable();
    NSError failure(const char* message, const std::string& about = "");
    Result<Statement> statement(const std::string& sql, const Arguments& arguments);
    Result<> execute(const char* intent, const std::string& sql, const Arguments& arguments = {});
    Result<> save(const Record* records, size_t count, const char* intent);
    Result<Records> records(const std::string& sql, const Arguments& arguments = {});

    std::shared_ptr<BVKSQLiteDatabase> db_;
    bool lacksItems_ = false;
    std::map<std::string, Statement> prepared_;  // by their text
};

}  // namespace dulm
