#pragma once
#include <optional>

/// How the core tells of failures. Only fixed texts are ever written, so no key can reach a log.
namespace dulm::sm {

std::nullopt_t CoreLogError(const char* message);  // `return CoreLogError("…");`
[[noreturn]] void CoreLogErrorAndStop(const char* message);

/// Answers the condition, and logs when it doesn't hold.
inline bool holdsOrLog(bool condition, const char* message) {
    if (!condition) CoreLogError(message);
    return condition;
}

/// For what no input can bring about.
inline void holdsOrStop(bool condition, const char* message) {
    if (!condition) CoreLogErrorAndStop(message);
}

}  // namespace dulm::sm
