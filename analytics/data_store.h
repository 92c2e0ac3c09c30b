#pragma once
#include "foundation/data/sqlite_tables.h"
#include "platform/base/retry.h"

namespace dulm {

struct DZWHit {
    struct Id {
        bool inOldStore = false;
        SQLiteTables::RowId row = 0;
    };
    Date timestamp;
    Dictionary parameters;
    Id objectID;  // once it has been read from the store
};

/// Keeps the hits that wait to be sent, and the few values that outlive a run. There are two files: the current one with the hits, and
/// that of an earlier version, with the values and perhaps hits of its own, which are served first. Changes to hits count at once and
/// reach the disk at `save`, or when the store goes; values are written as they are set.
///
/// Lives on the library's thread: a call from any other waits for it.
class DZWDataStore : public NSObject {
public:
    static constexpr const char* fileName = "quembaanalytics-v3.sql";
    static constexpr const char* oldFileName = "quembaanalytics-v2.sql";
    static std::string databaseFullPath(const std::string& name);
    static std::vector<SQLiteTables::Table> model();
    static std::vector<SQLiteTables::Table> oldModel();

    ~DZWDataStore() {
        if (file_) (void)file_->save();  // what was said while the process ended in order
    }
    Result<> addHit(const DZWHit& hit);
    Result<std::vector<DZWHit>> fetchHitsWithLimit(uint64_t limit);  // the oldest first; 0: all
    Result<int64_t> hitCount();
    Result<> deleteHitsWithIds(const std::vector<DZWHit::Id>& ids);
    Result<> deleteAllHits();
    Result<> save();  // also the hits' numbers; drops the oldest hits beyond `maxHitCount`
    void close();     // lets go of the files; from then on all fails

    std::atomic<uint64_t> maxHitCount = 2000;  // 0: no limit

    std::string clientId() { return property("ClientId").string(); }
    void setClientId(const std::string& id) { setProperty("ClientId", id); }
    std::string hashedIdfa() { return property("idfa").string(); }  // empty: none was seen yet
    void setHashedIdfa(const std::string& hash) { setProperty("idfa", hash); }
    int64_t idfaChangeCount() { return property("numChanges").int64(); }
    void setIdfaChangeCount(int64_t count) { setProperty("numChanges", count); }
    int64_t lastChangeTimeStamp() { return property("changeTS").int64(); }  // seconds since 1970
    void setLastChangeTimeStamp(int64_t time) { setProperty("changeTS", time); }

private:
    void didMake() override;
    void setUp();  // again later, should a file not open now
    void openOldFile();
    void onExit();
    template <class Work>
    std::invoke_result_t<Work> withFiles(Work work);
    SQLiteTables& currentFile() { return servesOldHits_ ? *oldFile_ : *file_; }
    Result<> deleteExcessHits();
    Value property(const std::string& name);
    void setProperty(const std::string& name, const Value& value);
    Result<> writeProperty(const std::string& name, const Value& value);

    std::atomic<bool> closed_ = false;
    std::shared_ptr<SQLiteTables> file_, oldFile_;
    bool servesOldHits_ = false;
    Dictionary properties_;
    Retry retry_{Retry::disk};
};

}  // namespace dulm
