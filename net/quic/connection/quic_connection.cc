/*
 * Ties the codec, bundler, sent-packet tracker and alarms to the connection, applies the config to
 * them, and takes them down again. An alarm calls back into the connection, which looks at its
 * present state before it acts, since much may have changed after the alarm was set. Closing with
 * a reason first sends the close packet and then goes through CloseConnection, which takes effect
 * once. The visitor has to be set before pings are armed or the connection closes, as both use it
 * unchecked.
 */
#include "net/quic/connection/quic_connection.h"

#include "net/runtime/logging.h"

// How a connection is set up, its alarms, and its end.

namespace net {
namespace {

using namespace std::chrono_literals;

constexpr size_t kServerMaxPacketSize = 1000;  // until a client has shown that more gets through
constexpr size_t kMtuDiscoveryTargetHigh = 1450, kMtuDiscoveryTargetLow = 1430;
constexpr QuicTimeDelta kPingTimeout = 15s;
constexpr QuicTimeDelta kServerIdleExtra = 3s, kClientIdleLess = 1s;  // so that the client closes first
constexpr size_t kMaxCloseDetailsLength = 500;                        // they have to fit into a packet

}  // namespace

// Members are built in the order of their declaration: clock_ comes before the parts that read it,
// and writer_ last, because its factory is handed a connection whose other members must exist by
// then. The helper itself isn't kept, but its clock and random generator are and must outlive the
// connection.
QuicConnection::QuicConnection(QuicConnectionId connection_id, const IPAndPort& peer_address, const QuicConnectionHelper* helper,
                               const QuicPacketWriterFactory& writer_factory, Perspective perspective, bool is_secure,
                               QuicVersionList supported_versions)
    : clock_(helper->GetClock()),
      random_generator_(helper->GetRandomGenerator()),
      connection_id_(connection_id),
      codec_(std::move(supported_versions), clock_->ApproximateTime(), perspective),
      bundler_(connection_id, &codec_, random_generator_, this),
      sent_packets_(perspective, clock_, &counters_, kCubic, kNack, is_secure),
      peer_address_(peer_address),
      time_of_last_received_packet_(clock_->ApproximateTime()),
      time_of_first_unanswered_packet_(clock_->ApproximateTime()),
      ack_alarm_(helper->CreateAlarm([this] { SendAckNow(); })),
      retransmission_alarm_(helper->CreateAlarm([this] { HandleRetransmissionTimeout(); })),
      send_alarm_(helper->CreateAlarm([this] { WriteIfUnblocked(); })),
      resume_writes_alarm_(helper->CreateAlarm([this] { WriteIfUnblocked(); })),
      timeout_alarm_(helper->CreateAlarm([this] { CheckTimeouts(); })),
      ping_alarm_(helper->CreateAlarm([this] { SendPing(); })),
      mtu_discovery_alarm_(helper->CreateAlarm([this] { ProbeMtu(); })),
      fec_alarm_(helper->CreateAlarm([this] { bundler_.OnFecTimeout(); })),
      writer_(writer_factory(this)) {
    counters_.connection_creation_time = clock_->ApproximateTime();
    codec_.set_visitor(this);
    codec_.set_entropy_source(&received_packets_);
    sent_packets_.set_sending_change_observer(this);
    if (perspective == Perspective::kServer) SetMaxPacketLength(kServerMaxPacketSize);
}

QuicConnection::~QuicConnection() = default;

void QuicConnection::SetFromConfig(const QuicConfig& config) {
    if (config.negotiated()) {
        // The infinite span lifts the overall limit that the handshake was under.
        SetTimeouts(kInfiniteSpan, config.IdleConnectionStateLifetime());
        if (config.silent_close.Get() != 0) silent_close_enabled_ = true;
    } else {
        SetTimeouts(config.max_time_before_crypto_handshake, config.max_idle_time_before_crypto_handshake);
    }
    sent_packets_.SetFromConfig(config);
    if (config.bytes_for_connection_id.HasReceivedValue()) {
        bundler_.builder().SetConnectionIdLength(config.bytes_for_connection_id.GetReceivedValue());
    }
    max_undecryptable_packets_ = config.max_undecryptable_packets;
    const auto has_client_sent = [&](QuicTag option) { return config.HasClientSentConnectionOption(option, perspective()); };
    if (has_client_sent("FSPA"_tag)) bundler_.set_fec_send_policy(FecSendPolicy::kAlarmTrigger);
    if (has_client_sent("MTUH"_tag)) mtu_discovery_target_ = kMtuDiscoveryTargetHigh;
    // With both options given, the lower target wins, as it is set last.
    if (has_client_sent("MTUL"_tag)) mtu_discovery_target_ = kMtuDiscoveryTargetLow;
}

void QuicConnection::ResumeNetworkParameters(const CachedNetworkState& state, bool max_bandwidth_resumption) {
    if (debug_visitor_) debug_visitor_->OnResumeConnectionState(state);
    sent_packets_.ResumeNetworkParameters(state, max_bandwidth_resumption);
}

const QuicConnectionCounters& QuicConnection::GetCounters() {
    const RttStats& rtt = sent_packets_.GetRttStats();
    // A minimum of zero means that nothing has been measured yet.
    const QuicTimeDelta min_rtt = rtt.min_rtt() == QuicTimeDelta() ? rtt.initial_rtt() : rtt.min_rtt();
    counters_.min_rtt_us = min_rtt.InMicroseconds();
    counters_.smoothed_rtt_us = rtt.SmoothedOrInitialRtt().InMicroseconds();
    counters_.estimated_bandwidth = sent_packets_.BandwidthEstimate();
    counters_.max_packet_size = MaxPacketLength();
    counters_.max_received_packet_size = largest_received_packet_size_;
    return counters_;
}

// Alarms

void QuicConnection::SetTimeouts(QuicTimeDelta overall_timeout, QuicTimeDelta idle_timeout) {
    // This is logged and no more: both limits are still applied, and the earlier one ends the
    // connection.
    if (overall_timeout < idle_timeout) {
        LogRecord(kLogError) << "idle_timeout:" << idle_timeout.InMicroseconds() << " overall_timeout:" << overall_timeout.InMicroseconds();
    }
    // With 30 s agreed, the server waits 33 s and the client 29 s. A client's timeout of 1 s or
    // less stays as it is, or it would fall to zero or below.
    if (perspective() == Perspective::kServer) {
        idle_timeout += kServerIdleExtra;
    } else if (idle_timeout > kClientIdleLess) {
        idle_timeout -= kClientIdleLess;
    }
    overall_connection_timeout_ = overall_timeout;
    idle_network_timeout_ = idle_timeout;
    ArmTimeoutAlarm();
}

// Takes the earlier limit: with creation at 0 s, 10 s overall, 5 s idle and the last activity at 7
// s, that is 10 s, not 12 s.
void QuicConnection::ArmTimeoutAlarm() {
    QuicTime deadline = LastActivity() + idle_network_timeout_;
    if (overall_connection_timeout_ < kInfiniteSpan) {
        deadline = std::min(deadline, counters_.connection_creation_time + overall_connection_timeout_);
    }
    timeout_alarm_->Set(deadline);
}

// Activity since the alarm was set only puts off the end: with 29 s idle and a packet at 20 s, the
// alarm of 29 s finds 9 s of silence and is set to 49 s.
void QuicConnection::CheckTimeouts() {
    const QuicTime now = clock_->ApproximateTime();
    // Looked at first, so when both limits are due the idle error is reported, the one that a
    // silent close keeps from the peer.
    if (now - LastActivity() >= idle_network_timeout_) return SendConnectionClose(QUIC_CONNECTION_TIMED_OUT);
    if (overall_connection_timeout_ < kInfiniteSpan && now - counters_.connection_creation_time >= overall_connection_timeout_) {
        return SendConnectionClose(QUIC_CONNECTION_OVERALL_TIMED_OUT);
    }
    ArmTimeoutAlarm();
}

void QuicConnection::ArmPingAlarm() {
    if (perspective() == Perspective::kServer) return;
    if (visitor_->HasOpenDataStreams()) {
        // A deadline that moves by less than 1 s leaves the timer alone, so frequent calls cost
        // little and a ping may come slightly early.
        ping_alarm_->Update(clock_->ApproximateTime() + kPingTimeout, 1s);
    } else {
        ping_alarm_->Cancel();
    }
}

void QuicConnection::SendPing() {
    // While that alarm is set, packets still wait for their acks, and a ping would add nothing.
    if (!retransmission_alarm_->IsSet()) bundler_.AddControlFrame(PingFrameRecord());
}

// A null time, when there is nothing to wait for, cancels the alarm.
void QuicConnection::ArmRetransmissionAlarm() { retransmission_alarm_->Update(sent_packets_.GetRetransmissionTime(), 1ms); }

void QuicConnection::HandleRetransmissionTimeout() {
    if (!sent_packets_.HasUnackedPackets()) return;
    sent_packets_.OnRetransmissionTimeout();
    WriteIfUnblocked();
    // The write may have failed and closed the connection.
    if (!connected_) return;
    // The tracker is asked for a tail loss probe only now, after the write above had its chance to
    // send; a probe needs a write of its own.
    if (sent_packets_.MaybeRetransmitTailLossProbe()) WriteIfUnblocked();
    // Nothing may have gone out: what is still under way needs an alarm all the same.
    if (connected_ && !retransmission_alarm_->IsSet()) ArmRetransmissionAlarm();
}

// The end

void QuicConnection::CloseWithErrorDetails(QuicErrorCode error, const std::string& details) {
    // The packet has to go first, while the connection still counts as connected. If writing it
    // closes the connection, that error stands and the call below does nothing.
    SendConnectionClosePacket(error, details);
    CloseConnection(error, false);
}

void QuicConnection::SendConnectionClosePacket(QuicErrorCode error, const std::string& details) {
    if (error == QUIC_CONNECTION_TIMED_OUT && silent_close_enabled_) return;
    PacketBundlingScope scope(this, PacketBundlingScope::kSendAck);
    bundler_.AddControlFrame(ConnectionCloseFrameRecord{error, details.substr(0, kMaxCloseDetailsLength)});
    bundler_.FlushAllQueuedFrames();
}

void QuicConnection::CloseConnection(QuicErrorCode error, bool from_peer) {
    // Cleared before anyone is told, so a close from inside a callback returns here and the
    // visitor hears of one end only.
    if (!std::exchange(connected_, false)) return;
    // All eight alarms are listed; a new one has to be added, or it could fire after the end.
    for (const auto& alarm : {&ack_alarm_, &ping_alarm_, &fec_alarm_, &resume_writes_alarm_, &retransmission_alarm_, &send_alarm_,
                              &timeout_alarm_, &mtu_discovery_alarm_}) {
        (*alarm)->Cancel();
    }
    if (debug_visitor_) debug_visitor_->OnConnectionClosed(error, from_peer);
    visitor_->OnConnectionClosed(error, from_peer);
}

}  // namespace net
