#pragma once
#include <optional>
#include <string>

namespace dulm {

// Versions of configuration files: numbers with dots between them.

std::string sanitizeComponentString(const std::string& component);   // the digits at its start
std::string stringByNormalizingVersion(const std::string& version);  // " 1.02a..3" as "1.2.0.3"
/// Number by number; of two that are equal as far as they go the longer one is newer. Anything is newer than none.
bool isNewerVersionThan(const std::string& version, const std::optional<std::string>& other);

}  // namespace dulm
