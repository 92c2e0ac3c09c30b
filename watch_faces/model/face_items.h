#pragma once
#include "watch_link/data/data_service.h"

namespace dulm {

// What the watch says of its faces, in data items of its home application:
//
//     watch_face/<package>/<activity>    a face is installed
//     watch_face_current/…               which one is active
//     settings/sync_completed            it has said all that it had to say after the pairing

/// All of them that are stored, without their pictures.
Result<BXRDataService::Records> fetchWatchFaceDataItems(BXRDataService& data);
BXRDataItemRecord::Ref fetchWatchFaceDataItemForFace(BXRDataService& data, const std::string& componentName);  // null when there is none
BXRDataItemRecord::Ref fetchWatchFaceActivationDataItem(BXRDataService& data);                                 // the latest

/// What a face is known by.
inline std::string watchFaceComponentName(const std::string& package, const std::string& activity) { return package + "/" + activity; }

bool isWatchFaceData(const BXRDataItemRecord& record);  // any of the three
bool isWatchFaceActivation(const BXRDataItemRecord& record);
bool isInstalledWatchFace(const BXRDataItemRecord& record);
bool isInitialSyncCompletion(const BXRDataItemRecord& record);

// The face that is installed, or active.
std::optional<std::string> watchFacePackageName(const BXRDataItemRecord& record);
std::optional<std::string> watchFaceActivityName(const BXRDataItemRecord& record);
std::optional<std::string> watchFaceComponentName(const BXRDataItemRecord& record);

std::optional<std::string> activatedWatchFacePackageName(const BXRDataItemRecord& record);
std::optional<std::string> activatedWatchFaceActivityName(const BXRDataItemRecord& record);

std::optional<std::string> installedWatchFaceTitle(const BXRDataItemRecord& record);
double installedWatchFaceRank(const BXRDataItemRecord& record);  // the higher, the better liked; -1 for other items
std::shared_ptr<BXRAsset> installedWatchFacePreviewAsset(const BXRDataItemRecord& record);

}  // namespace dulm
