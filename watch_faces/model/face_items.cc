/*
 * Turns data items into facts about watch faces, and finds the stored items to ask. The kind of an
 * item follows from its path alone. An installed face has its package and activity in the path and
 * its title, rank and preview in the data bundle, while an activation names its face in the
 * bundle. Nothing is kept between calls, so each answer holds only for the record given.
 */
#include "watch_faces/model/face_items.h"

#include <cmath>

#include "platform/base/text.h"
#include "watch_link/messages/data_bundle.h"

namespace dulm {

Result<BXRDataService::Records> fetchWatchFaceDataItems(BXRDataService& data) {
    return data.dataItemStorage()->itemsOf({"/watch_face/", "/watch_face_current/", "/settings/sync_completed/"});
}

BXRDataItemRecord::Ref fetchWatchFaceDataItemForFace(BXRDataService& data, const std::string& componentName) {
    // Inflated because a face object may be built straight from this record, and that reads the
    // bytes of the preview.
    const auto records = data.inflated(data.itemsOf({"/watch_face/" + componentName + "/"}));
    return records.empty() ? nullptr : records[0];
}

BXRDataItemRecord::Ref fetchWatchFaceActivationDataItem(BXRDataService& data) {
    const auto records = data.itemsOf({"/watch_face_current/"});
    // Several activations may be stored, and the highest seqId wins: of 4, 9 and 7 it is 9. With
    // no records max_element returns end, hence the check below.
    const auto latest = std::ranges::max_element(records, {}, [](const auto& record) { return record->seqId(); });
    return latest == records.end() ? nullptr : *latest;
}

// The path watch_face/com.a/Main gives watch_face at 0, the package com.a at 1 and the activity
// Main at 2.
static std::vector<std::string> componentsAfterNode(const BXRDataItemRecord& record) {
    return split(record.dataItem()->relativePath(), "/");
}

static BXRDataBundleUtil::FieldValue faceField(const BXRDataItemRecord& record, const char* name) {
    const auto bundle = record.dataItem()->dataBundle();
    return bundle ? BXRDataBundleUtil::extractFieldFromDataBundle(*bundle, name) : nullptr;
}

static std::optional<std::string> faceText(const BXRDataItemRecord& record, const char* name) {
    const auto field = faceField(record, name);
    return field ? std::optional(field->valueString()) : std::nullopt;
}

bool isWatchFaceData(const BXRDataItemRecord& record) {
    return isWatchFaceActivation(record) || isInstalledWatchFace(record) || isInitialSyncCompletion(record);
}

bool isWatchFaceActivation(const BXRDataItemRecord& record) { return isItemOf(record, "/watch_face_current/"); }

// The three components required here keep the indexes 1 and 2 in range for the package and
// activity getters. Check this before reading either from a path.
bool isInstalledWatchFace(const BXRDataItemRecord& record) {
    return isItemOf(record, "/watch_face/") && componentsAfterNode(record).size() >= 3;
}

bool isInitialSyncCompletion(const BXRDataItemRecord& record) { return isItemOf(record, "/settings/sync_completed/"); }

std::optional<std::string> watchFacePackageName(const BXRDataItemRecord& record) {
    if (isInstalledWatchFace(record)) return componentsAfterNode(record)[1];
    return isWatchFaceActivation(record) ? activatedWatchFacePackageName(record) : std::nullopt;
}

std::optional<std::string> watchFaceActivityName(const BXRDataItemRecord& record) {
    if (isInstalledWatchFace(record)) return componentsAfterNode(record)[2];
    return isWatchFaceActivation(record) ? activatedWatchFaceActivityName(record) : std::nullopt;
}

// Needs both halves. An installed face has them by its path, so callers may dereference the result
// after isInstalledWatchFace; an activation may lack a field, and a sync completion names no face.
std::optional<std::string> watchFaceComponentName(const BXRDataItemRecord& record) {
    const auto package = watchFacePackageName(record);
    const auto activity = watchFaceActivityName(record);
    return package && activity ? std::optional(watchFaceComponentName(*package, *activity)) : std::nullopt;
}

std::optional<std::string> activatedWatchFacePackageName(const BXRDataItemRecord& record) {
    return faceText(record, "KEY_WATCH_FACE_PACKAGE");
}

std::optional<std::string> activatedWatchFaceActivityName(const BXRDataItemRecord& record) {
    return faceText(record, "KEY_WATCH_FACE_ACTIVITY");
}

std::optional<std::string> installedWatchFaceTitle(const BXRDataItemRecord& record) {
    return isInstalledWatchFace(record) ? faceText(record, "KEY_WATCH_FACE_DISPLAYED_NAME") : std::nullopt;
}

double installedWatchFaceRank(const BXRDataItemRecord& record) {
    if (!isInstalledWatchFace(record)) return -1;
    // A missing rank and NaN both become 0. NaN compares false with everything, which would break
    // the strict ordering that std::sort demands.
    const auto rank = faceField(record, "KEY_WATCH_FACE_RANK");
    return rank && !std::isnan(rank->valueDouble()) ? rank->valueDouble() : 0;  // faces are sorted by it
}

std::shared_ptr<BXRAsset> installedWatchFacePreviewAsset(const BXRDataItemRecord& record) {
    if (!isInstalledWatchFace(record)) return nullptr;
    return BXRDataItemUtils::extractAssetFromDataItem(*record.dataItem(), "KEY_WATCH_FACE_PREVIEW");
}

}  // namespace dulm
