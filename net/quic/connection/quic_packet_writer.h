#pragma once
#include <functional>
#include <memory>
#include <string_view>

#include "net/base/ip_address.h"
#include "net/base/net_errors.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class ConnectedDatagramSocket;
class QuicConnection;

struct QuicWriteResult {
    enum Status { kOk, kBlocked, kError };
    Status status = kOk;
    int value = 0;  // the bytes written, or an error of the network stack
};

/// Where a connection's packets go out.
class QuicPacketWriter {
public:
    virtual ~QuicPacketWriter() = default;
    virtual QuicWriteResult WritePacket(std::string_view packet, const IPAndPort& self_address, const IPAndPort& peer_address) = 0;
    virtual bool IsWriteBlockedDataBuffered() const = 0;  // a packet that couldn't go at once will go by itself
    virtual bool IsWriteBlocked() const = 0;
    virtual void SetWritable() = 0;
};
/// A connection asks for its writer when it is made. Several may share one.
using QuicPacketWriterFactory = std::function<std::shared_ptr<QuicPacketWriter>(QuicConnection* connection)>;

/// Writes to a connected socket, which outlives it, and tells the connection when more may come.
class QuicSocketPacketWriter : public QuicPacketWriter {
public:
    QuicSocketPacketWriter(ConnectedDatagramSocket* socket, QuicConnection* connection) : socket_(socket), connection_(connection) {}

    QuicWriteResult WritePacket(std::string_view packet, const IPAndPort& self_address, const IPAndPort& peer_address) override;
    bool IsWriteBlockedDataBuffered() const override { return true; }
    bool IsWriteBlocked() const override { return write_blocked_; }
    void SetWritable() override { write_blocked_ = false; }

private:
    void OnWriteComplete(int result);

    ConnectedDatagramSocket* const socket_;
    QuicConnection* const connection_;
    bool write_blocked_ = false;
    WeakPtrMaker<QuicSocketPacketWriter> weak_{this};
};

}  // namespace net
