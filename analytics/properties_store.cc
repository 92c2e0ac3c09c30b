#include "analytics/properties_store.h"

#include "analytics/log.h"
#include "platform/base/text.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* propertiesTable = "properties";
constexpr struct {
    const char *name, *type;
} propertiesTableColumns[] = {
    {"tid", "TEXT PRIMARY KEY NOT NULL"},         {"cid", "TEXT NOT NULL"},
    {"hit_number", "INTEGER NOT NULL"},           {"last_modified_time_since_1970", "REAL NOT NULL"},
    {"checked_iad_campaign", "INTEGER NOT NULL"},
};

/// The pattern is given each column's name and type.
static std::string listOfPropertyColumns(const char* pattern) {
    std::vector<std::string> pieces;
    for (const auto& column : propertiesTableColumns) pieces.push_back(format(pattern, column.name, column.type));
    return join(pieces, ", ");
}

void DZWAnalyticsPropertiesStore::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, DZWSqlStoreDidOpenDatabaseNotification, nullptr, [this](auto&) {
        if (!createOrValidatePropertiesTable()) dzw::error("Failed to create table");
    });
}

bool DZWAnalyticsPropertiesStore::createOrValidatePropertiesTable() {
    if (sqlStore_->tableExists(propertiesTable)) {
        if (hasValidPropertyColumns()) return true;
        dzw::error("Columns of %@ table are not valid. Table will be dropped and created new.", propertiesTable);
        sqlStore_->dropTableWithName(propertiesTable);
    }
    return createPropertiesTable();
}

bool DZWAnalyticsPropertiesStore::createPropertiesTable() {
    const std::string sql = format("CREATE TABLE IF NOT EXISTS %@ (%@);", propertiesTable, listOfPropertyColumns("'%@' %@"));
    if (sqlStore_->executeSql(sql) == SQLiteDone) return true;
    dzw::error("Failed to create properties database");
    sqlStore_->closeDatabase();
    return false;
}

bool DZWAnalyticsPropertiesStore::hasValidPropertyColumns() {
    const auto query = sqlStore_->prepareSql(format("PRAGMA table_info('%@');", propertiesTable));
    if (!query) {
        dzw::error("Failed to construct 'table info' sql statement");
        return false;
    }
    std::set<std::string> names;
    while (query->stepRowWithTimeout() == SQLiteRow) names.insert(query->resultStringAtPosition(1).value_or(""));
    for (const auto& column : propertiesTableColumns) {
        if (names.contains(column.name)) continue;
        dzw::error(names.empty() ? "No columns found in properties table" : "Column not found in properties table");
        return false;
    }
    return true;
}

bool DZWAnalyticsPropertiesStore::isOpen() {
    const bool open = sqlStore_->ensureOpenDatabase();
    if (!open) dzw::error("Failed to open database");
    return open;
}

std::optional<std::string> DZWAnalyticsPropertiesStore::nextHitNumberForTrackingId(const std::string& trackingId,
                                                                                   const std::string& clientId) {
    if (trackingId.empty() || clientId.empty()) {
        dzw::error("Received empty tracking id or client id");
        return std::nullopt;
    }
    auto record = propertyRecordForTrackingId(trackingId);
    if (record && record->clientId.empty()) {
        dzw::error("Record is missing client ID");
    } else if (record && record->clientId != clientId) {
        clearPropertiesTable();
        record.reset();
    }
    if (record) {
        if (record->hitNumber < 0) dzw::error("Record has negative hit number");
        if (record->hitNumber < 0 || record->hitNumber >= INT32_MAX) return std::nullopt;
        ++record->hitNumber;
    } else {
        record = Record{trackingId, clientId};
    }
    if (!upsertPropertyRecord(*record)) return std::nullopt;
    return std::to_string(record->hitNumber);
}

bool DZWAnalyticsPropertiesStore::setCheckedIAdCampaignForTrackingId(const std::string& trackingId) {
    auto record = propertyRecordForTrackingId(trackingId);
    if (!record) dzw::error("Attempted to set iAd flag for tracking ID with no record");
    if (!record || record->checkedIAdCampaign) return false;
    record->checkedIAdCampaign = true;
    return upsertPropertyRecord(*record);
}

std::optional<DZWAnalyticsPropertiesStore::Record> DZWAnalyticsPropertiesStore::propertyRecordForTrackingId(const std::string& trackingId) {
    if (trackingId.empty()) dzw::error("Received empty tracking id");
    if (trackingId.empty() || !isOpen()) return std::nullopt;
    const std::string sql = format("SELECT * FROM %@ WHERE %@=?", propertiesTable, "tid");
    const auto query = sqlStore_->statementForQuery(sql);
    if (!query) {
        dzw::error("Failed to construct 'select' sql statement");
        return std::nullopt;
    }
    if (query->bindStringAtPosition(1, trackingId) != SQLiteOk) {
        dzw::error("Failed to bind text '%@' to select statement", trackingId);
        sqlStore_->removeStatementForQuery(sql);
        return std::nullopt;
    }
    std::optional<Record> record;
    if (query->stepRowWithTimeout() == SQLiteRow)
        record = Record{trackingId, query->resultStringAtPosition(1).value_or(""), query->resultLongLongAtPosition(2),
                        query->resultDoubleAtPosition(3), query->resultLongLongAtPosition(4) != 0};
    else
        dzw::info("Record for tracking id %@ not found", trackingId);
    query->reset();
    return record;
}

static bool bindPropertyRecord(BVKSQLiteStatement& upsert, const DZWAnalyticsPropertiesStore::Record& record, double now) {
    const int codes[] = {upsert.bindStringAtPosition(1, record.trackingId), upsert.bindStringAtPosition(2, record.clientId),
                         upsert.bindLongLongAtPosition(3, record.hitNumber), upsert.bindDoubleAtPosition(4, now),
                         upsert.bindLongLongAtPosition(5, record.checkedIAdCampaign)};
    for (size_t i = 0; i < std::size(codes); ++i) {
        if (codes[i] == SQLiteOk) continue;
        dzw::error("Failed to bind parameter %@ to sql statement", propertiesTableColumns[i].name);
        return false;
    }
    return true;
}

bool DZWAnalyticsPropertiesStore::upsertPropertyRecord(Record& record) {
    if (!isOpen()) return false;
    if (isPropertiesTableFull()) {
        dzw::warning("Reached properties storage limit");
        return false;
    }
    const std::string sql =
        format("INSERT OR REPLACE INTO %@ (%@) VALUES (%@);", propertiesTable, listOfPropertyColumns("%@"), listOfPropertyColumns("?"));
    const auto upsert = sqlStore_->statementForQuery(sql);
    if (!upsert) dzw::error("Failed to construct 'insert/update' sql statement");
    const double now = Date::now().since1970();
    if (!upsert || !bindPropertyRecord(*upsert, record, now)) {
        sqlStore_->removeStatementForQuery(sql);
        return false;
    }
    const bool written = upsert->stepRowWithTimeout() == SQLiteDone;
    if (written)
        record.lastModifiedSince1970 = now;
    else
        dzw::error("Failed to insert/update hit number: %@", sqlStore_->errorMessage());
    upsert->reset();
    return written;
}

bool DZWAnalyticsPropertiesStore::clearPropertiesTable() {
    if (!isOpen()) return false;
    const auto clear = sqlStore_->statementForQuery(format("DELETE FROM %@", propertiesTable));
    if (!clear) {
        dzw::error("Failed to construct 'delete' sql statement");
        return false;
    }
    const bool cleared = clear->stepRowWithTimeout() == SQLiteDone;
    clear->reset();
    return cleared;
}

uint64_t DZWAnalyticsPropertiesStore::trackerIdCount() { return sqlStore_->rowCountForTableWithName(propertiesTable); }

}  // namespace dulm
