#pragma once
#include <span>

#include "platform/base/format.h"

namespace dulm {

enum class LogLevel : int32_t { Unknown, Debug, Info, Error, Assert };
std::optional<std::string> LogLevelName(LogLevel level);  // "Error"; none for any other number

/// The text of a log call, as `format()` takes it, and the name of the function that logs, which nobody writes: the
/// compiler fills it in.
struct LogFormat {
    LogFormat(const char* f, const char* calledFrom = __builtin_FUNCTION()) : format(f), function(calledFrom) {}
    const char* format;
    const char* function;
};

/// Whether a line of this level has any chance to be written.
bool logs(LogLevel level);
void logWith(LogLevel level, const LogFormat& format, std::span<const FormatArgument> arguments);

template <class... A>
void logAtLevel(LogLevel level, const LogFormat& format, const A&... arguments) {
    if (!logs(level)) return;
    const std::array<FormatArgument, sizeof...(A)> all{FormatArgument(arguments)...};
    logWith(level, format, all);
}

/// `logError("Connecting %@ #ble", name)`, from any thread, through the process's shared logger. Nearly every line is an
/// error line, what merely happens included: only those reach the log file that users send with their reports. What happens
/// all day long, such as each write of the watch's, is information. A hash tag names the line's area, so that it can be silenced.
template <class... A>
void logError(LogFormat format, const A&... arguments) {
    logAtLevel(LogLevel::Error, format, arguments...);
}
template <class... A>
void logInfo(LogFormat format, const A&... arguments) {
    logAtLevel(LogLevel::Info, format, arguments...);
}
template <class... A>
void logDebug(LogFormat format, const A&... arguments) {
    logAtLevel(LogLevel::Debug, format, arguments...);
}
template <class... A>
void logAssert(LogFormat format, const A&... arguments) {
    logAtLevel(LogLevel::Assert, format, arguments...);
}

}  // namespace dulm
