/*
 * Carries a connection's parameters into our hello and takes the peer's out of its own. Negotiable
 * numbers start from our maximum and default, and settle on the smaller of our maximum and the
 * peer's value; fixed values are kept apart as sent and received, without any bargaining.
 * QuicConfig passes hellos on to its entries, and the first one with a fault ends the reading with
 * a code and a text that names the tag. Setters for what we send have to run before
 * ToHandshakeMessage, which writes what is set at that moment.
 */
#include "net/quic/protocol/quic_config.h"

#include "net/runtime/logging.h"

namespace net {
namespace {

constexpr uint32_t kMinimumFlowControlWindow = 16384;

/// Says what was wrong with a value of the peer's hello.
QuicErrorCode DescribeFault(QuicErrorCode error, QuicTag tag, std::string* error_details) {
    if (error == QUIC_NO_ERROR) return error;
    *error_details = (error == QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND ? "Missing " : "Bad ") + TagToText(tag);
    return error;
}

void SetWindowToSend(uint32_t bytes, const char* whose, QuicFixedUint32* window) {
    // Too small a window is raised, not refused: 1000 bytes are logged as an error and sent as
    // 16384.
    if (bytes < kMinimumFlowControlWindow) {
        LogRecord(kLogError) << "Initial " << whose << " flow control receive window (" << bytes << ") cannot be set lower than default ("
                             << kMinimumFlowControlWindow << ").";
        bytes = kMinimumFlowControlWindow;
    }
    window->SetSendValue(bytes);
}

// Capped, since a bare cast would wrap: 4294967296 seconds would turn into 0, but give 4294967295
// here.
uint32_t ToHelloSeconds(QuicTimeDelta span) { return uint32_t(std::min<int64_t>(span.InSeconds(), UINT32_MAX)); }

QuicErrorCode ReadHelloValue(const CryptoHandshakeMessage& hello, QuicTag tag, uint32_t* value) { return hello.GetUint32(tag, value); }
QuicErrorCode ReadHelloValue(const CryptoHandshakeMessage& hello, QuicTag tag, QuicTagVector* value) {
    return hello.GetTaglist(tag, value);
}

template <class Value>
const Value& ValueOrComplaint(const std::optional<Value>& value, const char* complaint, QuicTag tag) {
    // Callers get a reference, so the empty value has to outlive the call.
    static const Value empty{};
    if (!value) LogError(complaint + TagToText(tag));
    return value ? *value : empty;
}

}  // namespace

QuicErrorCode QuicNegotiableUint32::ProcessPeerHello(const CryptoHandshakeMessage& hello, HelloType type, std::string* error_details) {
    uint32_t value;
    QuicErrorCode error = hello.GetUint32(tag_, &value);
    // An optional number that is left out counts as our default, so it is settled all the same:
    // silent_close, as first set up, becomes 0.
    if (error == QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND && presence_ == PRESENCE_OPTIONAL) {
        value = default_;
        error = QUIC_NO_ERROR;
    }
    if (error != QUIC_NO_ERROR) return DescribeFault(error, tag_, error_details);
    // A client's hello may ask for more and is cut down: 250 against a maximum of 100 gives 100. A
    // server answers with a number already settled, so one above our maximum is an error.
    if (type == HelloType::kServer && value > max_) {
        *error_details = "Invalid value received for " + TagToText(tag_);
        return QUIC_INVALID_NEGOTIATED_VALUE;
    }
    negotiated_ = std::min(value, max_);
    return QUIC_NO_ERROR;
}

template <class Value>
const Value& QuicFixedValue<Value>::GetSendValue() const {
    return ValueOrComplaint(send_,
                            std::is_same_v<Value, uint32_t> ? "No send value to get for tag:" : "No send values to get for tag:", tag_);
}

template <class Value>
const Value& QuicFixedValue<Value>::GetReceivedValue() const {
    return ValueOrComplaint(received_, "No receive value to get for tag:", tag_);
}

template <class Value>
void QuicFixedValue<Value>::ToHandshakeMessage(CryptoHandshakeMessage* message) const {
    if (!send_) return;
    if constexpr (std::is_same_v<Value, uint32_t>) {
        message->SetValue(tag_, *send_);
    } else {
        message->SetVector(tag_, *send_);
    }
}

template <class Value>
QuicErrorCode QuicFixedValue<Value>::ProcessPeerHello(const CryptoHandshakeMessage& hello, std::string* error_details) {
    Value value;
    const QuicErrorCode error = ReadHelloValue(hello, tag_, &value);
    // The peer needn't tell this, so its absence is no fault, and received_ stays as it was.
    if (error == QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND) return QUIC_NO_ERROR;
    if (error == QUIC_NO_ERROR) received_ = std::move(value);
    return DescribeFault(error, tag_, error_details);
}

// The templates' bodies are only in this file, so a further value type needs its own line here,
// and a ReadHelloValue for it.
template class QuicFixedValue<uint32_t>;
template class QuicFixedValue<QuicTagVector>;

QuicConfig::QuicConfig() {
    // Both windows have a value from the start, so a hello carries them even if no setter is
    // called.
    initial_stream_flow_control_window_.SetSendValue(kMinimumFlowControlWindow);
    initial_session_flow_control_window_.SetSendValue(kMinimumFlowControlWindow);
}

void QuicConfig::SetIdleConnectionStateLifetime(QuicTimeDelta max, QuicTimeDelta default_value) {
    idle_connection_state_lifetime_seconds_.Set(ToHelloSeconds(max), ToHelloSeconds(default_value));
}

QuicTimeDelta QuicConfig::IdleConnectionStateLifetime() const {
    return std::chrono::seconds(idle_connection_state_lifetime_seconds_.Get());
}

void QuicConfig::SetInitialStreamFlowControlWindowToSend(uint32_t bytes) {
    SetWindowToSend(bytes, "stream", &initial_stream_flow_control_window_);
}

void QuicConfig::SetInitialSessionFlowControlWindowToSend(uint32_t bytes) {
    SetWindowToSend(bytes, "session", &initial_session_flow_control_window_);
}

bool QuicConfig::HasClientSentConnectionOption(QuicTag option, Perspective perspective) const {
    if (perspective == Perspective::kClient) {
        // Asking first keeps GetSendValue from logging an error when no options were set.
        return connection_options.HasSendValue() && ContainsTag(connection_options.GetSendValue(), option);
    }
    return connection_options.HasReceivedValue() && ContainsTag(connection_options.GetReceivedValue(), option);
}

void QuicConfig::ToHandshakeMessage(CryptoHandshakeMessage* message) const {
    idle_connection_state_lifetime_seconds_.ToHandshakeMessage(message);
    silent_close.ToHandshakeMessage(message);
    max_streams_per_connection.ToHandshakeMessage(message);
    bytes_for_connection_id.ToHandshakeMessage(message);
    initial_round_trip_time_us.ToHandshakeMessage(message);
    initial_stream_flow_control_window_.ToHandshakeMessage(message);
    initial_session_flow_control_window_.ToHandshakeMessage(message);
    socket_receive_buffer.ToHandshakeMessage(message);
    connection_options.ToHandshakeMessage(message);
}

// Entries before the faulty one keep what they took, so callers must go by the returned code and
// not by negotiated().
QuicErrorCode QuicConfig::ProcessPeerHello(const CryptoHandshakeMessage& hello, HelloType type, std::string* error_details) {
    for (QuicNegotiableUint32* entry : {&idle_connection_state_lifetime_seconds_, &silent_close, &max_streams_per_connection}) {
        if (const QuicErrorCode error = entry->ProcessPeerHello(hello, type, error_details); error != QUIC_NO_ERROR) return error;
    }
    for (QuicFixedUint32* entry : {&bytes_for_connection_id, &initial_round_trip_time_us, &initial_stream_flow_control_window_,
                                   &initial_session_flow_control_window_, &socket_receive_buffer}) {
        if (const QuicErrorCode error = entry->ProcessPeerHello(hello, error_details); error != QUIC_NO_ERROR) return error;
    }
    return connection_options.ProcessPeerHello(hello, error_details);
}

}  // namespace net
