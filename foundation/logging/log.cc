/*
 * Drops debug lines and formats all others for complain(), putting the function's name before
 * those that aren't errors.
 */
#include "foundation/logging/log.h"

#include "platform/base/fail.h"

namespace dulm {

bool logs(LogLevel level) { return level != LogLevel::Debug; }

void logWith(LogLevel level, const LogFormat& format, std::span<const FormatArgument> arguments) {
    std::string line = formatWith(format.format, arguments);
    if (level != LogLevel::Error) line = std::string(format.function) + "() " + line;
    complain(line);
}

}  // namespace dulm
