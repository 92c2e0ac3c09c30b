#pragma once
#include <string_view>

#include "net/base/request_priority.h"
#include "net/http/http_request_info.h"
#include "net/http/http_response_info.h"
#include "net/spdy/spdy_protocol.h"

// Where requests share a connection, messages travel as header blocks. Everything above sees them as HTTP/1.1, whatever the version.

namespace net {

/// `direct`: to the server itself, not to a proxy that forwards it.
void BuildSpdyHeaderBlockFromRequest(const HttpRequestInfo& info, const HttpRequestHeaders& headers, SpdyMajorVersion version, bool direct,
                                     SpdyHeaderBlock& block);
/// Next to the values that the name has.
void AppendSpdyHeaderValue(std::string_view name, std::string_view value, SpdyHeaderBlock& block);

/// False, and nothing changes, when there is no status line in the block.
bool BuildResponseFromSpdyHeaders(const SpdyHeaderBlock& block, SpdyMajorVersion version, HttpResponseInfo& response);

/// Of a request that the server has made up itself. Empty when a part of it is missing.
QURL BuildUrlFromSpdyHeaders(const SpdyHeaderBlock& block, SpdyMajorVersion version);

/// {"headers": {name: value}}, as an observer of the event log may see them.
DictValue SpdyHeadersLogParameters(const SpdyHeaderBlock& block, NetLogDetailLevel detail_level);
/// The same as a list: "name: value" each.
ArrayValue DescribeSpdyHeaders(const SpdyHeaderBlock& block, NetLogDetailLevel detail_level);

// On the wire 0 is the most urgent.
constexpr uint8_t SpdyPriorityFromPriorityLevel(PriorityLevel level) { return uint8_t(HIGHEST - level); }
constexpr PriorityLevel PriorityLevelFromSpdyPriority(uint8_t priority) {
    return priority <= HIGHEST ? PriorityLevel(HIGHEST - priority) : IDLE;
}

}  // namespace net
