#pragma once
#include <string>

#include "net/quic/crypto/crypto_handshake_message.h"
#include "net/quic/protocol/quic_protocol.h"

namespace net {

enum class HelloType { kClient = 0, kServer = 1 };  // whose hello it is

/// A number on which both ends agree: the smaller one of what they accept.
class QuicNegotiableUint32 {
public:
    enum Presence { PRESENCE_OPTIONAL, PRESENCE_REQUIRED };  // whether the peer may leave it out
    QuicNegotiableUint32(QuicTag tag, Presence presence, uint32_t max, uint32_t default_value)
        : tag_(tag), presence_(presence), max_(max), default_(default_value) {}

    void Set(uint32_t max, uint32_t default_value) {
        max_ = max;
        default_ = default_value;
    }
    bool negotiated() const { return negotiated_.has_value(); }
    uint32_t Get() const { return negotiated_.value_or(default_); }
    void ToHandshakeMessage(CryptoHandshakeMessage* message) const { message->SetValue(tag_, negotiated_.value_or(max_)); }
    QuicErrorCode ProcessPeerHello(const CryptoHandshakeMessage& hello, HelloType type, std::string* error_details);

private:
    QuicTag tag_;
    Presence presence_;
    uint32_t max_, default_;
    std::optional<uint32_t> negotiated_;
};

/// What each end tells of itself, if it wants to. Who asks for a value that isn't there gets an empty one, and a line in the log.
template <class Value>
class QuicFixedValue {
public:
    explicit QuicFixedValue(QuicTag tag) : tag_(tag) {}

    void SetSendValue(Value value) { send_ = std::move(value); }
    bool HasSendValue() const { return send_.has_value(); }
    const Value& GetSendValue() const;
    bool HasReceivedValue() const { return received_.has_value(); }
    const Value& GetReceivedValue() const;

    void ToHandshakeMessage(CryptoHandshakeMessage* message) const;
    QuicErrorCode ProcessPeerHello(const CryptoHandshakeMessage& hello, std::string* error_details);

private:
    QuicTag tag_;
    std::optional<Value> send_, received_;
};
using QuicFixedUint32 = QuicFixedValue<uint32_t>;
using QuicFixedTagVector = QuicFixedValue<QuicTagVector>;

/// The parameters of a connection: what we want, then what both ends have agreed on in their hellos.
class QuicConfig {
public:
    // What isn't told to the peer.
    QuicTimeDelta max_time_before_crypto_handshake = std::chrono::seconds(10);
    QuicTimeDelta max_idle_time_before_crypto_handshake = std::chrono::seconds(5);
    size_t max_undecryptable_packets = 10;  // kept until there is a key for them

    QuicFixedTagVector connection_options{"COPT"_tag};
    QuicNegotiableUint32 silent_close{"SCLS"_tag, QuicNegotiableUint32::PRESENCE_OPTIONAL, 1, 0};
    QuicNegotiableUint32 max_streams_per_connection{"MSPC"_tag, QuicNegotiableUint32::PRESENCE_REQUIRED, 100, 100};
    QuicFixedUint32 bytes_for_connection_id{"TCID"_tag};
    QuicFixedUint32 initial_round_trip_time_us{"IRTT"_tag};
    QuicFixedUint32 socket_receive_buffer{"SRBF"_tag};

    QuicConfig();

    // After this long without a packet the connection ends.
    void SetIdleConnectionStateLifetime(QuicTimeDelta max, QuicTimeDelta default_value);
    QuicTimeDelta IdleConnectionStateLifetime() const;

    // How many bytes the peer may send before it hears from us: at least 16 kB.
    void SetInitialStreamFlowControlWindowToSend(uint32_t bytes);
    void SetInitialSessionFlowControlWindowToSend(uint32_t bytes);
    const QuicFixedUint32& initial_stream_flow_control_window() const { return initial_stream_flow_control_window_; }
    const QuicFixedUint32& initial_session_flow_control_window() const { return initial_session_flow_control_window_; }

    /// Whether the client has asked for it, seen from either end.
    bool HasClientSentConnectionOption(QuicTag option, Perspective perspective) const;

    void ToHandshakeMessage(CryptoHandshakeMessage* message) const;
    /// Stops at the first fault and tells what is wrong.
    QuicErrorCode ProcessPeerHello(const CryptoHandshakeMessage& hello, HelloType type, std::string* error_details);
    bool negotiated() const { return idle_connection_state_lifetime_seconds_.negotiated() && max_streams_per_connection.negotiated(); }

private:
    QuicNegotiableUint32 idle_connection_state_lifetime_seconds_{"ICSL"_tag, QuicNegotiableUint32::PRESENCE_REQUIRED, 600, 30};
    QuicFixedUint32 initial_stream_flow_control_window_{"SFCW"_tag};
    QuicFixedUint32 initial_session_flow_control_window_{"CFCW"_tag};
};

}  // namespace net
