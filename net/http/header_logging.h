#pragma once
#include <string>
#include <string_view>

#include "net/base/log/net_log.h"

namespace net {

/// A header's value as an observer of the event log may see it: cookies and credentials become "[7 bytes were stripped]" unless its level
/// includes them. No header goes into the log by another way.
std::string StripSensitiveHeaderValueForLog(NetLogDetailLevel detail_level, std::string_view name, std::string_view value);

}  // namespace net
