#include "sdch/vcdiff/log.h"

#include "platform/base/fail.h"

namespace net::vcdiff {

// The network stack has no log of its own yet; the platform's takes every line whatever its severity.
void LogError(const std::string& text) { dulm::complain(text); }
void LogWarning(const std::string& text) { dulm::complain(text); }

}  // namespace net::vcdiff
