/*
 * Feeds the bytes of the handshake stream to a framer and passes each finished message to the
 * session. OnHandshakeMessage counts the messages, and ProcessRawData goes by that count to see
 * whether another pass is worthwhile.
 */
#include "net/quic/streams/crypto_stream_base.h"

#include "net/quic/streams/quic_session.h"

namespace net {

QuicCryptoStreamBase::QuicCryptoStreamBase(QuicSession* session) : QuicStreamBase(kCryptoStreamId, session) {
    framer_.set_visitor(this);
    LeaveConnectionFlowControl();
}

size_t QuicCryptoStreamBase::ProcessRawData(std::string_view data) {
    std::string_view rest = data;
    // The complement never equals the counter, so the first pass gets past that test. Later passes
    // feed no new bytes and only drain what the framer holds, until one yields no message or the
    // connection is gone.
    for (uint64_t before = ~messages_received_; before != messages_received_ && session()->connection().connected(); rest = {}) {
        before = messages_received_;
        if (framer_.ProcessInput(rest)) continue;  // one message at a time: another may be there
        CloseConnection(framer_.error());
        return 0;
    }
    return data.size();
}

void QuicCryptoStreamBase::OnHandshakeMessage(const CryptoHandshakeMessage& message) {
    // Without this step ProcessRawData would take the pass as fruitless and stop before the next
    // message.
    ++messages_received_;
    session()->OnCryptoHandshakeMessageReceived(message);
}

void QuicCryptoStreamBase::SendHandshakeMessage(const CryptoHandshakeMessage& message, std::shared_ptr<AckNotifierDelegate> delegate) {
    session()->OnCryptoHandshakeMessageSent(message);
    if (const std::string* const serialized = message.GetSerialized()) WriteOrQueueData(*serialized, false, std::move(delegate));
}

}  // namespace net
