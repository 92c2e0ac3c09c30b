#pragma once
#include "platform/base/date.h"
#include "platform/base/result.h"

namespace dulm {

/// Keeps a value in a small file of the watch link, and says so when the disk refuses. Without being flushed it may be damaged after a
/// power cut, and is written a hundred times faster.
Result<> saveLinkFile(const Value& value, const std::string& key, bool flushed = true);
/// Null when there is none, and when it is damaged. An error when there is one that can't be read now.
Result<Value> loadLinkFile(const std::string& key);

}  // namespace dulm
