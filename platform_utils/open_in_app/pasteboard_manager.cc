#include "platform_utils/open_in_app/pasteboard_manager.h"

#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"

namespace dulm {

constexpr const char *metadataKey = "Metadata", *dataKey = "Data";
constexpr const char *ownerKey = "Owner", *changeCountKey = "LastChangeCount", *timestampKey = "LastChangeTimestamp";
constexpr const char *versionKey = "Version-1", *preferenceKey = "com.quemba.preferences.vastel.openinvastel";

static Dictionary memberOf(const Dictionary& content, const char* key) {
    const Value whole(content);
    const auto* member = whole[key].getIf<Dictionary>();
    return member ? *member : Dictionary();
}

std::optional<Dictionary> VRNPasteboardManager::pasteboardContent(const std::string& pasteboardName) {
    const auto pasteboard = UIPasteboard::pasteboardWithName(pasteboardName, false);
    const auto bytes = pasteboard ? pasteboard->dataForPasteboardType(pasteboardType) : std::nullopt;
    const auto content = bytes ? dictionaryFromPropertyList(*bytes) : Result<Dictionary>(Dictionary());
    return bytes && content ? std::optional(*content) : std::nullopt;
}

int64_t VRNPasteboardManager::pasteboardChangeCount() {
    const auto current = pasteboard();
    return current ? current->changeCount() : 0;
}

void VRNPasteboardManager::updateCache() {
    const int64_t now = pasteboardChangeCount();
    if (std::exchange(changeCount_, now) == now) return;
    const Dictionary content = pasteboardContent(pasteboardName_).value_or(Dictionary());
    metadata_ = memberOf(content, metadataKey);
    data_ = memberOf(content, dataKey);
}

void VRNPasteboardManager::updatePasteboard() {
    const bool isNew = !pasteboard();
    const auto current = UIPasteboard::pasteboardWithName(pasteboardName_, true);
    if (isNew) metadata_[ownerKey] = NSBundle::mainBundle().bundleIdentifier;
    current->setPersistent(true);
    metadata_[changeCountKey] = current->changeCount();
    metadata_[timestampKey] = Date::now().since1970();
    const auto bytes = propertyListFromValue(Dictionary{{metadataKey, metadata_}, {dataKey, data_}});
    if (bytes) current->setData(*bytes, pasteboardType);
    changeCount_ = current->changeCount();
}

Dictionary VRNPasteboardManager::data() {
    updateCache();
    return data_;
}

void VRNPasteboardManager::setData(Dictionary data) {
    updateCache();
    data_ = std::move(data);
    updatePasteboard();
}

Value VRNPasteboardManager::objectForKey(const std::string& key) { return Value(data())[key]; }

void VRNPasteboardManager::setObject(const Value& value, const std::string& forKey) {
    updateCache();
    data_[forKey] = value;
    updatePasteboard();
}

std::string VRNPasteboardManager::owner() {
    updateCache();
    return Value(metadata_)[ownerKey].string();
}

Date VRNPasteboardManager::lastChangeTimestamp() {
    updateCache();
    return Date::since1970(Value(metadata_)[timestampKey].real());
}

void VRNPasteboardManager::removePasteboard() {
    UIPasteboard::removePasteboardWithName(pasteboardName_);
    changeCount_ = -1;
    metadata_.clear();
    data_.clear();
}

std::string VRNPasteboardManager::description() const {
    const auto current = pasteboard();
    const auto content = pasteboardContent(pasteboardName_);
    return format("- Memory Cache\nChange Count: %ld\nData = %@\nMetadata = %@\n\n- UIPasteboard\nName: %@\nChange Count: %ld\n%@\n",
                  changeCount_, Value(data_), Value(metadata_), pasteboardName_, current ? current->changeCount() : 0,
                  content ? Value(*content).description() : "Pasteboard is empty.");
}

int32_t VRNSharedPreferences::preferenceIn(const Dictionary& data) {
    return int32_t(Value(memberOf(data, versionKey))[preferenceKey].int64());
}

void VRNSharedPreferences::setOpenInVastelPreference(int32_t preference) {
    vastelPasteboardManager_->setObject(Dictionary{{preferenceKey, preference}, {timestampKey, Date::now().since1970()}}, versionKey);
}

}  // namespace dulm
