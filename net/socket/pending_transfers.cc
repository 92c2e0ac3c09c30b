#include "net/socket/pending_transfers.h"

#include "net/runtime/logging.h"

namespace net {

/// Whoever sends without end, and nothing that ends the reader's patience, would keep the thread from all others.
constexpr int kMostReadsAtOnce = 100;

int PendingTransfers::Read(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback) {
    Check(!read_.attempt, "read_callback_.is_null()");
    if (++reads_at_once_ < kMostReadsAtOnce)
        if (const int result = attempt(); result != ERR_IO_PENDING) return result;
    reads_at_once_ = 0;
    socket_ = &socket;
    read_ = {std::move(attempt), std::move(callback)};
    WatchForRead();
    return ERR_IO_PENDING;
}

int PendingTransfers::Write(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback) {
    Check(!write_.attempt, "write_callback_.is_null()");
    if (const int result = attempt(); result != ERR_IO_PENDING) return result;
    return WaitForWrite(socket, std::move(attempt), std::move(callback));
}

int PendingTransfers::WaitForWrite(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback) {
    socket_ = &socket;
    write_ = {std::move(attempt), std::move(callback)};
    WatchForWrite();
    return ERR_IO_PENDING;
}

void PendingTransfers::Drop() {
    weak_.InvalidateWeakPtrs();
    socket_ = nullptr;
    read_ = {};
    write_ = {};
}

void PendingTransfers::WatchForRead() {
    socket_->whenReadable(weak_.GetWeakPtr().Bind([this] { OnReadable(); }));
}

void PendingTransfers::WatchForWrite() {
    socket_->whenWritable(weak_.GetWeakPtr().Bind([this] { OnWritable(); }));
}

void PendingTransfers::OnReadable() {
    const auto alive = weak_.GetWeakPtr();
    OnWritable();
    if (!alive) return;
    const int result = read_.attempt();
    if (result == ERR_IO_PENDING) return WatchForRead();
    std::exchange(read_, {}).callback(result);
}

void PendingTransfers::OnWritable() {
    if (!write_.attempt) return;
    const int result = write_.attempt();
    if (result == ERR_IO_PENDING) return WatchForWrite();
    std::exchange(write_, {}).callback(result);
}

int MapSocketResult(const dulm::Result<>& result) { return result ? OK : MapSocketError(result.error()); }

int MapSocketError(const dulm::NSError& error) {
    // A socket that has to wait never says so by an error: this is bind or connect running out of ports, and nobody would call back.
    if (error.code() == EAGAIN) return ERR_INSUFFICIENT_RESOURCES;
    return MapPosixErrorToNetError(int(error.code()));
}

}  // namespace net
