#pragma once
#include "platform/base/result.h"

namespace dulm {

/// Keeps a value in a small file of the watch link, and says so when the disk refuses.
Result<> saveLinkFile(const Value& value, const std::string& key);
Value loadLinkFile(const std::string& key);  // null when there is none, and when it is damaged

}  // namespace dulm
