#pragma once
#include "analytics/sql_store.h"

namespace dulm {

/// Numbers the hits of each tracking id, from run to run, and remembers whether its campaign hit has gone. A new client id begins the
/// numbering anew for all. Failures are logged. Lives on the library's thread.
class DZWAnalyticsPropertiesStore : public NSObject {
public:
    static constexpr uint64_t storageLimit = 1000;  // with that many rows nothing is written any more, not even to one of them
    static DZWAnalyticsPropertiesStore& sharedInstance() { return shared<DZWAnalyticsPropertiesStore>(); }

    std::optional<std::string> nextHitNumberForTrackingId(const std::string& trackingId, const std::string& clientId);  // "0" at first
    bool setCheckedIAdCampaignForTrackingId(const std::string& trackingId);  // true only the first time

    struct Record {
        std::string trackingId, clientId;
        int64_t hitNumber = 0;
        double lastModifiedSince1970 = 0;
        bool checkedIAdCampaign = false;
    };
    std::optional<Record> propertyRecordForTrackingId(const std::string& trackingId);
    bool upsertPropertyRecord(Record& record);  // dates it
    bool clearPropertiesTable();
    uint64_t trackerIdCount();
    bool isPropertiesTableFull() { return trackerIdCount() >= storageLimit; }

private:
    void didMake() override;
    bool createOrValidatePropertiesTable();
    bool createPropertiesTable();
    bool hasValidPropertyColumns();
    bool isOpen();

    const std::shared_ptr<DZWSqlStore> sqlStore_ = strong(&DZWSqlStore::sharedInstance());
};

}  // namespace dulm
