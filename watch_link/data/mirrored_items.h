#pragma once
#include "watch_link/data/data_item.h"

namespace dulm {

// How the phone puts something on the watch, in the name of the watch's home application:
//
//     mirrorItem("/fitness/settings", *bundle);
//
// What is there already isn't sent again. What the disk refuses is written once there is room, unless something newer has taken its place.
// Before the link is brought up nothing is written or kept. Main thread.

void mirrorItem(const BXRDataItemInternal::Ref& item);
void mirrorItem(const std::string& path, const BFZDataBundle& bundle);
void removeMirroredItem(const std::string& path);

/// For who wants to tell the user: an error while the last of these calls for `path` waits for room.
Result<> mirroredItemIsWritten(const std::string& path);

/// Makes the phone's items below `area` ("/contacts2/contact/") just these, by the last part of their path.
void mirrorItems(const std::string& area, const std::map<std::string, Data>& payloads);

/// Posted when what the phone has put on the watch is no longer known. Until it is mirrored again, nothing can be taken off the watch.
inline constexpr const char* kBXRMirroredItemsWereLost = "kBXRMirroredItemsWereLost";

void writeRefusedItems();                          // now
void forgetRefusedItems(const std::string& area);  // which nobody shall have any more

/// "dulm://1a2b3c4d/fitness/settings" for "/fitness/settings". The calls above take either.
std::string addressOfPhonesItem(const std::string& path);

}  // namespace dulm
