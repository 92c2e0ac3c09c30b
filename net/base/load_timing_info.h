#pragma once
#include <cstdint>

#include "net/runtime/time.h"

namespace net {

struct ConnectTiming {
    TimeTicks dns_start, dns_end;
    TimeTicks connect_start, connect_end;
    TimeTicks ssl_start, ssl_end;
    friend bool operator==(const ConnectTiming&, const ConnectTiming&) = default;
};

/// When each phase of loading one response happened; each layer fills in its own. Null where it didn't.
struct LoadTimingInfo {
    bool socket_reused = false;  // then the connect timing is null
    uint32_t socket_log_id = 0;  // the socket's source in the event log

    Time request_start_time;  // the same moment on both clocks
    TimeTicks request_start;
    TimeTicks proxy_resolve_start, proxy_resolve_end;
    ConnectTiming connect_timing;
    TimeTicks send_start, send_end;
    TimeTicks headers_received;
    friend bool operator==(const LoadTimingInfo&, const LoadTimingInfo&) = default;
};

}  // namespace net
