#pragma once
#include <deque>

#include "net/base/load_timing_info.h"
#include "net/url/qurl.h"

namespace net {

/// What the monitor needs to know of a request.
class ObservedRequest {
public:
    virtual ~ObservedRequest() = default;
    virtual const QURL& Url() const = 0;
    virtual TimeTicks CreationTime() const = 0;
    virtual bool HasHeadersFromNetwork() const = 0;  // it has a response's headers, and not from the cache
    virtual bool RefreshesQualityEstimate() const = 0;
    virtual LoadTimingInfo LoadTiming() const = 0;
};

/// Learns from responses how long a round trip takes and how fast bytes come, and records how good its estimate was. Lives on the network
/// thread.
class NetworkQualityMonitor {
public:
    struct Observation {
        int32_t value;
        TimeTicks time;
    };
    struct Observed {  // on the present connection
        Duration fastest_rtt = Duration::Max();
        int32_t peak_kbps = 0;
        std::deque<Observation> rtt_milliseconds, kbps;  // the last 300, the oldest first
    };

    explicit NetworkQualityMonitor(bool allow_localhost = false, bool allow_small_responses = false)
        : allow_localhost_(allow_localhost), allow_small_responses_(allow_small_responses) {}

    /// After each read of a response's body; the cumulative count includes it.
    void OnBodyBytesRead(const ObservedRequest& request, int64_t cumulative_bytes, int64_t bytes_read);
    /// Forgets all, and from now on ignores the requests that are under way. 0 unknown, 1 Ethernet, 2 WiFi, 3 to 5 2G to 4G, 6 none,
    /// 7 Bluetooth.
    void OnConnectionTypeChanged(int connection_type);

    const Observed& observed() const { return observed_; }

private:
    bool Counts(const ObservedRequest& request) const;
    Duration MedianRoundTrip() const;
    void ObserveRoundTrip(Duration rtt, TimeTicks now);
    void ObserveThroughput(int64_t bytes, Duration elapsed, TimeTicks now);
    void RecordEstimateAccuracy(int64_t estimated_ms, int64_t actual_ms) const;
    void Record(const char* name, int32_t maximum, int64_t sample) const;

    const bool allow_localhost_, allow_small_responses_;
    TimeTicks last_connection_change_;
    int connection_type_ = 0;
    Observed observed_;
    Duration rtt_estimate_ = Duration::Max();  // none
};

}  // namespace net
