/*
 * Keeps a row for each tracking id with its client id, last hit number and campaign flag. Both
 * public calls defined here first go through `propertyRecordForTrackingId`, which opens the file
 * when needed, and then write through `upsertPropertyRecord`, which relies on that file being
 * open. Errors travel up as results; at the public edge the caller just gets no number, or false.
 */
#include "analytics/properties_store.h"

#include <filesystem>

#include "analytics/data_store.h"
#include "analytics/log.h"
#include "analytics/util.h"
#include "platform/storage/file_manager.h"

namespace dulm {

constexpr const char* propertiesTable = "properties";

// Name, type, indexed, optional.
static std::vector<SQLiteTables::Table> propertiesModel() {
    return {{propertiesTable,
             {{"tid", SQLiteTables::Text, true, false},
              {"cid", SQLiteTables::Text, false, false},
              {"hit_number", SQLiteTables::Integer, false, false},
              {"last_modified_time_since_1970", SQLiteTables::Real, false, false},
              {"checked_iad_campaign", SQLiteTables::Integer, false, false}}}};
}

Result<> DZWAnalyticsPropertiesStore::ensureOpenDatabase() {
    const std::string path = DZWDataStore::databaseFullPath(fileName);
    // A file deleted while it was open is noticed here, and the code below opens one in its place.
    if (file_ && NSFileManager::defaultManager().exists(path)) return {};
    file_ = nullptr;
    std::error_code ignored;  // what a backup has brought back may be locked against writing
    std::filesystem::permissions(path, std::filesystem::perms::owner_write, std::filesystem::perm_options::add, ignored);
    const auto opened =
        SQLiteTables::open(path, propertiesModel(), [](auto& error) { dzw::error("The numbers of hits are lost: %@", error); });
    // A failure leaves `file_` null, so the next call tries to open it again.
    file_ = opened.valueOr(nullptr);
    return opened.error();
}

Result<DZWAnalyticsPropertiesStore::Record> DZWAnalyticsPropertiesStore::propertyRecordForTrackingId(const std::string& trackingId) {
    if (const auto opened = ensureOpenDatabase(); !opened) return opened.error();
    auto rows = file_->fetch(propertiesTable, {.where = "tid = ?", .arguments = {trackingId}, .limit = 1});
    if (!rows) return rows.error();
    // No row is a success with an empty record, which keeps it apart from a failed read.
    return rows->empty() ? Record() : Record(std::move(rows->front()));
}

Result<> DZWAnalyticsPropertiesStore::upsertPropertyRecord(const Record& record, Dictionary values) {
    const auto count = file_->count(propertiesTable);
    if (!count) return count.error();
    // Checked for updates as well as inserts: at 999 rows one more goes in, at 1000 both are
    // refused.
    if (*count >= storageLimit) return DZWError::errorWithCode(-1, "Reached properties storage limit");
    values["last_modified_time_since_1970"] = Date::now().since1970();
    return record ? file_->update(propertiesTable, record->id, values) : file_->insert(propertiesTable, values).error();
}

Result<int64_t> DZWAnalyticsPropertiesStore::takeNextHitNumber(const std::string& trackingId, const std::string& clientId) {
    if (trackingId.empty() || clientId.empty()) return DZWError::errorWithCode(-1, "Received empty tracking id or client id");
    auto record = propertyRecordForTrackingId(trackingId);
    if (!record) return record.error();
    if (*record && (*record)->values["cid"] != clientId) {
        // The empty selection takes the rows of all tracking ids, and dropping the record makes
        // the code below insert a fresh row.
        if (const auto cleared = file_->removeSelected(propertiesTable, {}); !cleared) return cleared.error();
        *record = std::nullopt;
    }
    Dictionary values{{"tid", trackingId}, {"cid", clientId}, {"hit_number", 0}, {"checked_iad_campaign", 0}};
    // A row that stands at 41 gives 42, and its client id and flag aren't among the values
    // written; a new row starts at 0 with the flag cleared.
    if (*record) values = {{"hit_number", (*record)->values["hit_number"].int64() + 1}};
    const int64_t number = values["hit_number"].int64();
    // INT32_MAX itself is still given out. The check comes before the write, so the stored number
    // goes no higher.
    if (number > INT32_MAX) return DZWError::errorWithCode(-1, "All hit numbers are used up");
    const auto written = upsertPropertyRecord(*record, values);
    return written ? Result<int64_t>(number) : written.error();
}

std::optional<std::string> DZWAnalyticsPropertiesStore::nextHitNumberForTrackingId(const std::string& trackingId,
                                                                                   const std::string& clientId) {
    const auto number = takeNextHitNumber(trackingId, clientId);
    if (number) return std::to_string(*number);
    dzw::error("A hit goes without a number: %@", number.error());
    return std::nullopt;
}

bool DZWAnalyticsPropertiesStore::setCheckedIAdCampaignForTrackingId(const std::string& trackingId) {
    const auto record = propertyRecordForTrackingId(trackingId);
    if (!record || !*record) dzw::error("Attempted to set iAd flag for tracking ID with no record");
    if (!record || !*record || (*record)->values.at("checked_iad_campaign").int64() != 0) return false;
    // True needs both the update and the save; if either fails, the caller gets the same false as
    // for a flag that was already set.
    return upsertPropertyRecord(*record, {{"checked_iad_campaign", 1}}) && save();
}

}  // namespace dulm
