#pragma once
#include "platform/base/value.h"

namespace dulm::TAGPropertyListUtil {

// Small property lists, each a file of the documents folder. For any thread: everything happens in the order in which it was asked
// for, so a reader sees what was written before, also when that didn't wait.

std::string plistFilePath(const std::string& name);
Value readPropertyList(const std::string& name);  // null when there is none
bool writePropertyList(const std::string& name, const Value& list);
void writePropertyListAsync(const std::string& name, Value list);
bool removePropertyList(const std::string& name);

}  // namespace dulm::TAGPropertyListUtil
