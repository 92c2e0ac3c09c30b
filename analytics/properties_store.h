#pragma once
#include "foundation/data/sqlite_tables.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Numbers the hits of each tracking id, from run to run, and remembers whether its campaign hit has gone. A new client id begins the
/// numbering anew for all. What it has given out reaches the disk at `save`, or when the store goes. Its file opens when it is needed, and
/// is made anew when it is damaged or has vanished; while it can't be read or written, hits go without a number. Lives on the library's
/// thread.
class DZWAnalyticsPropertiesStore : public NSObject {
public:
    static constexpr const char* fileName = "quembaanalytics-aux-v4.sql";
    static constexpr int64_t storageLimit = 1000;  // with that many rows nothing is written any more, not even to one of them
    static DZWAnalyticsPropertiesStore& sharedInstance() { return shared<DZWAnalyticsPropertiesStore>(); }

    ~DZWAnalyticsPropertiesStore() { (void)save(); }
    std::optional<std::string> nextHitNumberForTrackingId(const std::string& trackingId, const std::string& clientId);  // "0" at first
    bool setCheckedIAdCampaignForTrackingId(const std::string& trackingId);  // true only the first time; saves
    Result<> save() { return file_ ? file_->save() : Result<>(); }

private:
    using Record = std::optional<SQLiteTables::Row>;
    Result<> ensureOpenDatabase();
    Result<Record> propertyRecordForTrackingId(const std::string& trackingId);
    Result<> upsertPropertyRecord(const Record& record, Dictionary values);
    Result<int64_t> takeNextHitNumber(const std::string& trackingId, const std::string& clientId);

    std::shared_ptr<SQLiteTables> file_;
};

}  // namespace dulm
