/*
 * Limits how many bytes may be in flight and how fast they go out. OnPacketSent() records the
 * marks by which old losses are told from new ones; OnCongestionEvent() then moves the window,
 * first for losses, then for acks. An ack can add a packet in slow start, while Cubic or Reno sets
 * the growth afterwards, and during recovery the rate reduction decides when data goes out.
 * Windows are kept in one unit, packets or bytes, and the getters turn them into bytes.
 */
#include "net/quic/congestion/cubic_congestion_sender.h"

#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {
namespace {

constexpr size_t kMinWindow = 2, kMaxWindow = 170;  // packets
constexpr size_t kMinResumedWindow = 10, kMaxResumedWindow = 200;
constexpr int64_t kMaxCachedStateAgeSeconds = 3600;
constexpr size_t kMaxBurstBytes = 3 * kTcpSegmentSize;
constexpr size_t kSmallWindowBytes = 4 * kTcpSegmentSize;
constexpr float kSlowStartPacing = 2, kUsualPacing = 1.25;

const HistogramSite kFinalWindow = HistogramSite::Counts("Net.QuicSession.FinalTcpCwnd");

}  // namespace

// Gives null for kBBR and for a type not listed, so the result must be checked.
std::unique_ptr<SendAlgorithmInterface> CreateSendAlgorithm(const QuicClock* clock, const RttStats* rtt, CongestionControlType type,
                                                            QuicConnectionCounters* counters, size_t initial_window) {
    switch (type) {
        case kCubic:
        case kCubicBytes:
        case kReno:
        case kRenoBytes: {
            const auto unit = type == kCubicBytes || type == kRenoBytes ? CubicWindow::kBytes : CubicWindow::kPackets;
            const bool reno = type == kReno || type == kRenoBytes;
            return std::make_unique<CubicCongestionSender>(clock, rtt, unit, reno, initial_window, kMaxWindow, counters);
        }
        case kBBR:
            LogError("BbrTcpSender is not supported.");
            return nullptr;
    }
    return nullptr;
}

// The clock, the round-trip statistics and the counters are not owned and must outlive the sender.
// The threshold starts at the maximum, so a smaller initial window begins in slow start.
CubicCongestionSender::CubicCongestionSender(const QuicClock* clock, const RttStats* rtt, CubicWindow::Unit unit, bool reno,
                                             size_t initial_window, size_t max_window, QuicConnectionCounters* counters)
    : segment_(unit == CubicWindow::kBytes ? kTcpSegmentSize : 1),
      unit_size_(kTcpSegmentSize / segment_),
      cubic_(clock, unit),
      rtt_(rtt),
      counters_(counters),
      clock_(clock),
      reno_(reno),
      window_(initial_window * segment_),
      min_window_(kMinWindow * segment_),
      max_window_(max_window * segment_),
      slow_start_threshold_(max_window_) {}

CubicCongestionSender::~CubicCongestionSender() {
    // The histogram counts packets, and byte windows would distort it.
    if (CountsBytes()) return;
    kFinalWindow.Add(int64_t(window_));
}

CongestionControlType CubicCongestionSender::GetCongestionControlType() const {
    if (CountsBytes()) return reno_ ? kRenoBytes : kCubicBytes;
    return reno_ ? kReno : kCubic;
}

void CubicCongestionSender::SetFromConfig(const QuicConfig& config, Perspective perspective) {
    if (perspective != Perspective::kServer || !config.connection_options.HasReceivedValue()) return;
    const QuicTagVector& options = config.connection_options.GetReceivedValue();
    constexpr std::pair<QuicTag, size_t> initial_windows[] = {{"IW03"_tag, 3}, {"IW10"_tag, 10}, {"IW20"_tag, 20}, {"IW50"_tag, 50}};
    // The last match wins: IW10 together with IW50 gives 50 packets. In bytes only IW10 has an
    // effect.
    for (const auto& [option, packets] : initial_windows) {
        if (ContainsTag(options, option) && (!CountsBytes() || option == "IW10"_tag)) window_ = packets * segment_;
    }
    // MIN4 lowers the minimum to one packet as MIN1 does, and also lets TimeUntilSend() pass data
    // beyond a full window.
    small_window_mode_ = small_window_mode_ || ContainsTag(options, "MIN4"_tag);
    if (small_window_mode_ || ContainsTag(options, "MIN1"_tag)) min_window_ = segment_;
}

void CubicCongestionSender::SetEmulatedConnections(int count) {
    // Beta() divides by the count, so zero must not get through.
    emulated_connections_ = std::max(count, 1);
    cubic_.SetEmulatedConnections(emulated_connections_);
}

// Only growth looks at this limit: a window already above it isn't cut but stops growing.
void CubicCongestionSender::SetMaxCongestionWindow(size_t bytes) { max_window_ = CountsBytes() ? bytes : bytes / kMaxPacketSize; }

void CubicCongestionSender::OnCongestionEvent(bool rtt_updated, size_t bytes_in_flight, const AckedOrLostPackets& acked,
                                              const AckedOrLostPackets& lost) {
    if (rtt_updated && InSlowStart() && hybrid_slow_start_.ShouldExitSlowStart(rtt_->latest_rtt(), rtt_->min_rtt(), window_ / segment_)) {
        // A threshold equal to the window ends slow start without shrinking anything.
        slow_start_threshold_ = window_;
    }
    // Losses go first: a cutback moves the recovery mark, so acks in the same event for packets
    // sent before it no longer enlarge the window.
    for (const AckedOrLostPacket& packet : lost) OnPacketLost(packet.number, bytes_in_flight);
    for (const AckedOrLostPacket& packet : acked) OnPacketAcked(packet, bytes_in_flight);
}

// Cuts the window once for all packets sent before the cutback. If 20 was the last one sent by
// then, a loss of 15 can only change a counter, while a loss of 21 cuts again.
void CubicCongestionSender::OnPacketLost(QuicSequenceNumber number, size_t bytes_in_flight) {
    if (number <= largest_sent_at_last_cutback_) {  // sent before we reacted
        if (last_cutback_exited_slow_start_) ++counters_->slowstart_packets_lost;
        return;
    }
    ++counters_->tcp_loss_events;
    // Must be read before the window and the threshold change, since InSlowStart() compares them.
    last_cutback_exited_slow_start_ = InSlowStart();
    if (InSlowStart()) ++counters_->slowstart_packets_lost;
    rate_reduction_.OnPacketLost(bytes_in_flight);
    window_ = reno_ ? size_t(float(window_) * cubic_.Beta()) : cubic_.WindowAfterLoss(window_);
    // Taken before the minimum is applied, so it may lie below the window but not above it; slow
    // start is over either way.
    slow_start_threshold_ = window_;
    window_ = std::max(window_, min_window_);
    largest_sent_at_last_cutback_ = largest_sent_;
    acks_since_reno_increase_ = 0;
}

void CubicCongestionSender::OnPacketAcked(const AckedOrLostPacket& packet, size_t bytes_in_flight) {
    largest_acked_ = std::max(largest_acked_, packet.number);
    if (InRecovery()) {
        rate_reduction_.OnPacketAcked(packet.bytes_sent);
        return;
    }
    MaybeIncreaseWindow(packet.bytes_sent, bytes_in_flight);
    hybrid_slow_start_.OnPacketAcked(packet.number, InSlowStart());
}

// A window that wasn't needed proves nothing about the path, so it may grow only when nearly full.
// For 10 segments that is 7 in flight, or more than 5 in slow start.
bool CubicCongestionSender::IsWindowInUse(size_t bytes_in_flight) const {
    const size_t window = GetCongestionWindow();
    if (bytes_in_flight >= window) return true;
    const bool is_slow_start_limited = InSlowStart() && bytes_in_flight > window / 2;
    return is_slow_start_limited || window - bytes_in_flight <= kMaxBurstBytes;
}

void CubicCongestionSender::MaybeIncreaseWindow(size_t acked_bytes, size_t bytes_in_flight) {
    if (!IsWindowInUse(bytes_in_flight) || window_ >= max_window_) return;
    if (InSlowStart()) {
        window_ += segment_;
    } else if (!reno_) {
        window_ = std::min(max_window_, cubic_.WindowAfterAck(acked_bytes, window_, rtt_->min_rtt()));
    } else if (++acks_since_reno_increase_ * size_t(emulated_connections_) >= window_ / segment_) {
        // With a window of 10 packets and two emulated connections, the fifth ack gets here.
        window_ += segment_;
        acks_since_reno_increase_ = 0;
    }
}

bool CubicCongestionSender::OnPacketSent(QuicTime, size_t, QuicSequenceNumber number, size_t bytes, bool has_retransmittable_data) {
    if (InSlowStart()) ++counters_->slowstart_packets_sent;
    if (!has_retransmittable_data) return false;
    if (InRecovery()) rate_reduction_.OnPacketSent(bytes);
    largest_sent_ = number;
    hybrid_slow_start_.OnPacketSent(number);
    return true;
}

void CubicCongestionSender::OnRetransmissionTimeout(bool packets_retransmitted) {
    // Ends recovery and lets the next loss cut the window, even if that packet was sent before the
    // last cutback.
    largest_sent_at_last_cutback_ = 0;
    if (!packets_retransmitted) return;
    cubic_.Reset();
    hybrid_slow_start_.Restart();
    // Has to come before the window collapses: from 40 packets, slow start runs again up to 20.
    slow_start_threshold_ = window_ / 2;
    window_ = CountsBytes() ? kMinWindow * segment_ : min_window_;
}

// Zero means send now; kInfiniteSpan means that waiting alone won't help, only a change such as an
// ack.
QuicTimeDelta CubicCongestionSender::TimeUntilSend(QuicTime, size_t bytes_in_flight, bool has_retransmittable_data) {
    if (!has_retransmittable_data) return {};
    if (InRecovery()) return rate_reduction_.TimeUntilSend(GetCongestionWindow(), bytes_in_flight, GetSlowStartThreshold());
    if (GetCongestionWindow() > bytes_in_flight) return {};
    if (small_window_mode_ && bytes_in_flight < kSmallWindowBytes) return {};
    return kInfiniteSpan;
}

QuicBitRate CubicCongestionSender::PacingRate() const {
    return QuicBitRate::FromBytesAndSpan(GetCongestionWindow(), rtt_->SmoothedOrInitialRtt())
        .Scale(InSlowStart() ? kSlowStartPacing : kUsualPacing);
}

QuicBitRate CubicCongestionSender::BandwidthEstimate() const {
    return QuicBitRate::FromBytesAndSpan(GetCongestionWindow(), rtt_->smoothed_rtt());
}

bool CubicCongestionSender::HasReliableBandwidthEstimate() const {
    return !InSlowStart() && !InRecovery() && rtt_->smoothed_rtt() != QuicTimeDelta();
}

// A smoothed 100 ms with a mean deviation of 10 ms gives 140 ms. Zero means no sample yet.
QuicTimeDelta CubicCongestionSender::RetransmissionDelay() const {
    if (rtt_->smoothed_rtt() == QuicTimeDelta()) return {};
    return rtt_->smoothed_rtt() + 4 * rtt_->mean_deviation();
}

bool CubicCongestionSender::ResumeConnectionState(const CachedNetworkState& state, bool max_bandwidth_resumption) {
    if (clock_->WallNow() - state.timestamp > kMaxCachedStateAgeSeconds) return false;
    const QuicBitRate rate = QuicBitRate::FromBytesPerSecond(max_bandwidth_resumption ? state.max_bandwidth_estimate_bytes_per_second
                                                                                      : state.bandwidth_estimate_bytes_per_second);
    // Bandwidth times the shortest round trip is what the path holds: 1,000,000 bytes per second
    // over 50 ms are 50,000 bytes. A negative product would turn into a huge size_t, hence the
    // zero.
    const size_t bytes = size_t(std::max<int64_t>(0, rate.ToBytesPerPeriod(std::chrono::milliseconds(state.min_rtt_ms))));
    window_ = std::clamp(CountsBytes() ? bytes : bytes / kMaxPacketSize, kMinResumedWindow * segment_, kMaxResumedWindow * segment_);
    return true;
}

}  // namespace net
