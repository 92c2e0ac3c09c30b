#pragma once
#include <set>

#include "platform/base/result.h"

namespace dulm {

// Small property lists in the application's library folder, by name. A name that would lead anywhere else is no file's.

Dictionary libraryDictionary(const std::string& name);  // empty when the file is missing or can't be read
Result<> setLibraryDictionary(const Dictionary& dictionary, const std::string& name);
/// All whose names begin so, but for those to keep.
void removeLibraryFiles(const std::string& prefix, const std::set<std::string>& kept = {});

}  // namespace dulm
