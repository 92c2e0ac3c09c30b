/*
 * Turns the timing of body reads into round-trip and throughput samples for the present
 * connection. A read that passes Counts may first refresh the estimate from the samples kept so
 * far; only then are new samples added. Each new round trip is compared with the estimate, and the
 * difference goes to histograms named after the connection type. A change of connection drops
 * samples and estimate together and sets the time before which requests are too old to count.
 */
#include "net/base/network_quality_monitor.h"

#include <algorithm>

#include "net/base/ip_address.h"
#include "net/runtime/metrics/histogram.h"

namespace net {

constexpr size_t kMostQualityObservations = 300;
constexpr int64_t kLeastBytesForThroughput = 10000;
constexpr Duration kLeastTimeForThroughput = std::chrono::milliseconds(1);
constexpr const char* kConnectionTypeSuffixes[] = {"Unknown", "Ethernet", "WiFi", "2G", "3G", "4G", "None", "Bluetooth"};

static void KeepQualityObservation(std::deque<NetworkQualityMonitor::Observation>& observations, int32_t value, TimeTicks now) {
    // One goes out before the next comes in, so a deque filled only here never passes 300.
    if (observations.size() == kMostQualityObservations) observations.pop_front();
    observations.push_back({value, now});
}

void NetworkQualityMonitor::OnBodyBytesRead(const ObservedRequest& request, int64_t cumulative_bytes, int64_t bytes_read) {
    if (!Counts(request)) return;
    // This comes before the new round trip is stored, so the estimate is judged by a sample it
    // doesn't contain. Without samples it becomes Max, and no accuracy is recorded.
    if (request.RefreshesQualityEstimate()) rtt_estimate_ = MedianRoundTrip();
    const LoadTimingInfo timing = request.LoadTiming();
    if (timing.send_start.IsNull() || timing.headers_received.IsNull()) return;
    const TimeTicks now = TimeTicks::Now();
    // The counts are equal only while no earlier read brought bytes, so later reads of the same
    // body add throughput but no second round trip.
    if (cumulative_bytes == bytes_read) ObserveRoundTrip(timing.headers_received - timing.send_start, now);
    ObserveThroughput(cumulative_bytes, now - timing.send_start, now);
}

void NetworkQualityMonitor::OnConnectionTypeChanged(int connection_type) {
    connection_type_ = connection_type;
    last_connection_change_ = TimeTicks::Now();
    observed_ = {};
    rtt_estimate_ = Duration::Max();
}

bool NetworkQualityMonitor::Counts(const ObservedRequest& request) const {
    const QURL& url = request.Url();
    if (!url.IsValid() || !url.IsHTTPOrHTTPS()) return false;
    if (!allow_localhost_ && IsLoopbackHost(url.HostWithoutBrackets())) return false;
    return request.HasHeadersFromNetwork() && request.CreationTime() >= last_connection_change_;
}

Duration NetworkQualityMonitor::MedianRoundTrip() const {
    if (observed_.rtt_milliseconds.empty()) return Duration::Max();
    std::vector<int32_t> values;
    for (const Observation& observation : observed_.rtt_milliseconds) values.push_back(observation.value);
    // For an even count this is the upper of the two middle values: 10 and 13 give 13.
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return std::chrono::milliseconds(*middle);
}

void NetworkQualityMonitor::ObserveRoundTrip(Duration rtt, TimeTicks now) {
    observed_.fastest_rtt = std::min(observed_.fastest_rtt, rtt);
    const auto milliseconds = int32_t(std::clamp<int64_t>(rtt.InMilliseconds(), 0, INT32_MAX));
    KeepQualityObservation(observed_.rtt_milliseconds, milliseconds, now);
    if (!rtt_estimate_.IsMax()) RecordEstimateAccuracy(rtt_estimate_.InMilliseconds(), milliseconds);
}

void NetworkQualityMonitor::ObserveThroughput(int64_t bytes, Duration elapsed, TimeTicks now) {
    if (!allow_small_responses_ && (bytes < kLeastBytesForThroughput || elapsed < kLeastTimeForThroughput)) return;
    if (bytes <= 0 || elapsed < Duration()) return;
    constexpr double fastest = INT32_MAX - 1;
    // 20000 bytes in 10 ms are 160 kilobits in 0.01 s, so 16000. No elapsed time takes the top
    // value instead of a division by zero.
    const double exact_kbps = elapsed == Duration() ? fastest : double(bytes) * 8 / 1000 / elapsed.InSecondsF();
    const auto kbps = int32_t(std::clamp(exact_kbps, 1.0, fastest));
    observed_.peak_kbps = std::max(observed_.peak_kbps, kbps);
    KeepQualityObservation(observed_.kbps, kbps, now);
}

void NetworkQualityMonitor::RecordEstimateAccuracy(int64_t estimated_ms, int64_t actual_ms) const {
    // Two histograms keep the sign of the error, so no sample is negative. An exact estimate goes
    // to the second one as 0.
    if (estimated_ms < actual_ms)
        Record("DifferenceRTTActualAndEstimated.", 10000, actual_ms - estimated_ms);
    else
        Record("DifferenceRTTEstimatedAndActual.", 10000, estimated_ms - actual_ms);
    Record("RTTObservations.", 10000, actual_ms);
    if (actual_ms != 0) Record("RatioEstimatedToActualRTT.", 1000, estimated_ms * 100 / actual_ms);
}

void NetworkQualityMonitor::Record(const char* name, int32_t maximum, int64_t sample) const {
    // The cast turns a negative type into a huge number, so one comparison catches both ends; such
    // types get no suffix.
    const char* suffix = size_t(connection_type_) < std::size(kConnectionTypeSuffixes) ? kConnectionTypeSuffixes[connection_type_] : "";
    AddSampleToHistogram(GetOrCreateHistogram(std::string("NQE.") + name + suffix, 1, maximum, 50, kUsualHistogramFlags), sample);
}

}  // namespace net
