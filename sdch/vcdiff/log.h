#pragma once
#include <string>

namespace net::vcdiff {

/// The decoder's callers only learn that a delta is bad; why, stands in the diagnostic log.
void LogError(const std::string& text);
void LogWarning(const std::string& text);

}  // namespace net::vcdiff
