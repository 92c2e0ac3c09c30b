#pragma once
#include "net/quic/protocol/quic_protocol.h"
#include "net/runtime/weak_ptr.h"
#include "net/socket/socket.h"

namespace net {

class QuicPacketReaderVisitor {
public:
    virtual ~QuicPacketReaderVisitor() = default;
    virtual void OnReadError(int error) = 0;
    /// The packet lives only for the call. False: no more, please.
    virtual bool OnDatagramRead(const SealedPacket& packet, const IPAndPort& local_address, const IPAndPort& peer_address) = 0;
};

/// Reads one datagram after the other, and lets others have their turn now and then.
class QuicPacketReader {
public:
    QuicPacketReader(ConnectedDatagramSocket* socket, QuicPacketReaderVisitor* visitor) : socket_(socket), visitor_(visitor) {}
    void StartReading();

private:
    void OnReadComplete(int result);

    ConnectedDatagramSocket* const socket_;
    QuicPacketReaderVisitor* const visitor_;
    bool read_pending_ = false;
    int packets_read_ = 0;  // in a row
    const std::shared_ptr<IOBufferWithSize> read_buffer_ = std::make_shared<IOBufferWithSize>(kMaxPacketSize);
    WeakPtrMaker<QuicPacketReader> weak_{this};
};

}  // namespace net
