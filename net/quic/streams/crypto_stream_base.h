#pragma once
#include "net/quic/crypto/crypto_framer.h"
#include "net/quic/handshake/crypto_client_config.h"
#include "net/quic/streams/quic_stream_base.h"

namespace net {

/// The stream on which both ends exchange the messages of their handshake. Each end derives its part from it.
class QuicCryptoStreamBase : public QuicStreamBase, CryptoFramerVisitor {
public:
    explicit QuicCryptoStreamBase(QuicSession* session);

    bool encryption_established() const { return encryption_established_; }  // it may be with somebody else
    bool handshake_confirmed() const { return handshake_confirmed_; }
    const QuicCryptoNegotiatedParameters& negotiated_parameters() const { return negotiated_parameters_; }

    size_t ProcessRawData(std::string_view data) override;
    uint32_t EffectivePriority() const override { return 0; }

protected:
    void OnError(CryptoFramer*) override {}
    /// Derived classes call this first.
    void OnHandshakeMessage(const CryptoHandshakeMessage& message) override;
    void SendHandshakeMessage(const CryptoHandshakeMessage& message, std::shared_ptr<AckNotifierDelegate> delegate = nullptr);

    bool encryption_established_ = false, handshake_confirmed_ = false;
    QuicCryptoNegotiatedParameters negotiated_parameters_;

private:
    CryptoFramer framer_;
    uint64_t messages_received_ = 0;
};

}  // namespace net
