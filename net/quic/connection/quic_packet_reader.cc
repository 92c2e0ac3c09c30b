/*
 * Keeps one read at a time on a socket and gives each datagram to the visitor, whose answer
 * decides whether the next read starts. Results that are there at once are handled in the same
 * call, later ones through the callback, and both end in OnReadComplete.
 */
#include "net/quic/connection/quic_packet_reader.h"

#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/task_runner.h"

namespace net {

// Bounds the stack too, as OnReadComplete and StartReading call each other: 32 results are handled
// nested, the 33rd is posted.
constexpr int kMaxPacketsReadInARow = 32;
static const HistogramSite kAsyncRead = HistogramSite::Boolean("Net.QuicSession.AsyncRead");

void QuicPacketReader::StartReading() {
    if (std::exchange(read_pending_, true)) return;
    const CompletionCallback on_read = weak_.GetWeakPtr().Bind([this](int later) { OnReadComplete(later); });
    const int result = socket_->Read(read_buffer_, read_buffer_->size(), on_read);
    kAsyncRead.Add(result == ERR_IO_PENDING);
    if (result == ERR_IO_PENDING) {
        packets_read_ = 0;
    } else if (packets_read_++ < kMaxPacketsReadInARow) {
        OnReadComplete(result);
    } else {
        packets_read_ = 0;
        GetCurrentThreadTaskRunner()->PostTask([on_read, result] { on_read(result); });
    }
}

void QuicPacketReader::OnReadComplete(int result) {
    read_pending_ = false;
    if (result == 0) result = ERR_CONNECTION_CLOSED;
    if (result < 0) return visitor_->OnReadError(result);
    IPAndPort local_address, peer_address;
    socket_->GetLocalAddress(local_address);
    socket_->GetPeerAddress(peer_address);
    // The visitor may destroy the reader during the call, so this is asked before any member is
    // used again.
    const WeakPtr<QuicPacketReader> weak = weak_.GetWeakPtr();
    const SealedPacket packet(std::string_view(read_buffer_->data(), size_t(result)));
    if (visitor_->OnDatagramRead(packet, local_address, peer_address) && weak) StartReading();
}

}  // namespace net
