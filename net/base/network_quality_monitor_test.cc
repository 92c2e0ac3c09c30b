/*
 * Feeds the monitor made-up requests in simulated time and checks the samples and histograms that
 * result. A Request dates its start back from now by the round trip, and is read at the same
 * simulated moment, so that round trip is also the elapsed time for throughput.
 */
#include "net/base/network_quality_monitor.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

/// Its headers have just come.
struct Request : ObservedRequest {
    explicit Request(Duration rtt, const char* text = "https://example.com/") : url(QURL::FromText(text)) {
        timing.headers_received = TimeTicks::Now();
        timing.send_start = timing.headers_received - rtt;
    }
    const QURL& Url() const override { return url; }
    TimeTicks CreationTime() const override { return timing.send_start; }
    bool HasHeadersFromNetwork() const override { return true; }
    bool RefreshesQualityEstimate() const override { return true; }
    LoadTimingInfo LoadTiming() const override { return timing; }

    QURL url;
    LoadTimingInfo timing;
};

TEST(NetworkQualityMonitor, ObservesRoundTripsAndLargeResponses) {
    dulm::SimulatedWorld world;
    StatisticsRecorder::Initialize();
    NetworkQualityMonitor monitor;
    monitor.OnConnectionTypeChanged(2);
    world.run(100ms);
    // The first began 100 ms before the connection changed, the second goes to a loopback host,
    // and the third isn't HTTP.
    for (const Request& ignored : {Request(200ms), Request(1ms, "http://[::1]/"), Request(1ms, "ftp://example.com/")})
        monitor.OnBodyBytesRead(ignored, 50000, 50000);
    // Too few bytes for throughput, but the round trip of 10 ms still counts.
    monitor.OnBodyBytesRead(Request(10ms), 5000, 5000);
    EXPECT_TRUE(monitor.observed().kbps.empty());
    // The counts differ, so no second round trip is added.
    monitor.OnBodyBytesRead(Request(10ms), 20000, 15000);
    EXPECT_EQ(monitor.observed().rtt_milliseconds.size(), 1u);
    EXPECT_EQ(monitor.observed().peak_kbps, 16000);

    // The first of these meets an estimate of 10 and is off by 3; then the median of 10 and 13 is
    // 13, and the other 299 are off by 0. The last pushes the 10 out of the deque, but not out of
    // fastest_rtt.
    for (int i = 0; i < 300; ++i) monitor.OnBodyBytesRead(Request(13ms), 1, 1);
    EXPECT_EQ(monitor.observed().rtt_milliseconds.front().value, 13);
    EXPECT_EQ(monitor.observed().fastest_rtt, 10ms);
    EXPECT_EQ(RecordedSamples("NQE.DifferenceRTTActualAndEstimated.WiFi"), (CountsByBucket{{3, 1}}));
    EXPECT_EQ(RecordedSamples("NQE.DifferenceRTTEstimatedAndActual.WiFi"), (CountsByBucket{{0, 299}}));
}

TEST(NetworkQualityMonitor, BearsAResponseThatTookNoTime) {
    dulm::SimulatedWorld world;
    NetworkQualityMonitor monitor(true, true);
    // 8 bits in half a second are 0.016 kbps, which is raised to 1.
    monitor.OnBodyBytesRead(Request(500ms), 1, 1);
    EXPECT_EQ(monitor.observed().peak_kbps, 1);
    monitor.OnBodyBytesRead(Request(0s), 1, 1);
    EXPECT_EQ(monitor.observed().peak_kbps, 2147483646);
}

}  // namespace
}  // namespace net
