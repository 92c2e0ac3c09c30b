#pragma once
#include "platform/base/date.h"
#include "platform/base/result.h"

namespace dulm {

inline constexpr Duration patienceWithDisk = 1min;  // until what it has refused is written again

/// Keeps a value in a small file of the watch link, and says so when the disk refuses.
Result<> saveLinkFile(const Value& value, const std::string& key);
/// Null when there is none, and when it is damaged. An error when there is one that can't be read now.
Result<Value> loadLinkFile(const std::string& key);

}  // namespace dulm
