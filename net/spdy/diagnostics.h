#pragma once
#include <string>

#include "platform/base/fail.h"

namespace net {

enum class LogSeverity { WARNING, ERROR };

/// One diagnostic line of the codecs. `source` names the module: "net/spdy/spdy_framer".
inline void Log(LogSeverity severity, const char* source, const std::string& text) {
    dulm::complain(std::string(severity == LogSeverity::ERROR ? "ERROR" : "WARNING") + ":" + source + ": " + text);
}

/// Guards what only a wrong caller can break; input never does. Stops the process.
inline void Check(bool condition, const char* text) {
    if (!condition) dulm::fail(std::string("Check failed: ") + text);
}

}  // namespace net
