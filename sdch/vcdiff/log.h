#pragma once
#include <string>

namespace net::vcdiff {

/// The decoder's callers only learn that a delta is bad; why, stands in the diagnostic log.
void LogError(const std::string& text, const char* file = __builtin_FILE(), int line = __builtin_LINE());
void LogWarning(const std::string& text, const char* file = __builtin_FILE(), int line = __builtin_LINE());

/// For tests, and for fuzzers, whose inputs are nearly all bad. Null: the log again.
void SetLogListener(void (*listener)(const std::string& text));

}  // namespace net::vcdiff
