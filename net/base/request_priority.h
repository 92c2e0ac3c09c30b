/*
 * Orders priorities from 0 for IDLE to 4 for HIGHEST and names them, with a fixed text for numbers
 * outside.
 */
#pragma once

namespace net {

/// How urgent a request is.
enum PriorityLevel : int { IDLE, LOWEST, LOW, MEDIUM, HIGHEST };
constexpr int kPriorityLevelCount = HIGHEST + 1;

constexpr const char* PriorityLevelName(PriorityLevel level) {
    constexpr const char* names[kPriorityLevelCount] = {"IDLE", "LOWEST", "LOW", "MEDIUM", "HIGHEST"};
    return level >= IDLE && level <= HIGHEST ? names[level] : "UNKNOWN_PRIORITY";
}

}  // namespace net
