/*
 * Hands packets to a connected socket and turns its results into a status for the connection. A
 * pending write blocks the writer until OnWriteComplete clears the flag, reports an error if there
 * was one and lets the connection go on.
 */
#include "net/quic/connection/quic_packet_writer.h"

#include "net/quic/connection/quic_connection.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/socket/socket.h"

namespace net {
namespace {

const HistogramSite kWriteError = HistogramSite::Sparse("Net.QuicSession.WriteError");
const HistogramSite kSynchronousWriteTime = HistogramSite::Times("Net.QuicSession.PacketWriteTime.Synchronous");
const HistogramSite kAsynchronousWriteTime = HistogramSite::Times("Net.QuicSession.PacketWriteTime.Asynchronous");

}  // namespace

QuicWriteResult QuicSocketPacketWriter::WritePacket(std::string_view packet, const IPAndPort&, const IPAndPort&) {
    const TimeTicks start = TimeTicks::Now();
    // The packet is copied because a pending write outlasts the caller's view of it.
    const int result = socket_->Write(std::make_shared<StringIOBuffer>(std::string(packet)), int(packet.size()),
                                      weak_.GetWeakPtr().Bind([this](int later) { OnWriteComplete(later); }));
    if (result >= 0) {
        kSynchronousWriteTime.AddTime(TimeTicks::Now() - start);
        return {QuicWriteResult::kOk, result};
    }
    if (result == ERR_IO_PENDING) {
        kAsynchronousWriteTime.AddTime(TimeTicks::Now() - start);
        write_blocked_ = true;
        // The socket has the packet and will send it, so the connection mustn't write it again.
        return {QuicWriteResult::kBlocked, result};
    }
    kWriteError.Add(-result);
    return {QuicWriteResult::kError, result};
}

void QuicSocketPacketWriter::OnWriteComplete(int result) {
    write_blocked_ = false;
    // Taken before OnWriteError, which may bring the end of this writer and of its connection_.
    const WeakPtr<QuicSocketPacketWriter> weak = weak_.GetWeakPtr();
    if (result < 0) connection_->OnWriteError();
    if (weak) connection_->OnCanWrite();
}

}  // namespace net
