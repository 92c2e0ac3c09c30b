#pragma once
#include "net/base/net_errors.h"
#include "net/runtime/weak_ptr.h"
#include "platform/sockets/network.h"

namespace net {

/// The read and the write that wait for one of the platform's sockets: each is tried again whenever the socket is ready, until it
/// gets on. When both can, the write is told first. Lives on the socket's thread.
class PendingTransfers {
public:
    using Attempt = std::function<int()>;  // ERR_IO_PENDING when it would have to wait; holds the buffer

    // The socket stays until `Drop`. Now and then a read waits although it could get on, so that others have their turn.
    int Read(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback);
    int Write(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback);
    /// Makes the first attempt only when the socket is ready.
    int WaitForWrite(dulm::NetworkSocket& socket, Attempt attempt, CompletionCallback callback);
    void Drop();  // no callback runs

private:
    struct Transfer {
        Attempt attempt;
        CompletionCallback callback;
    };
    void WatchForRead();
    void WatchForWrite();
    void OnReadable();
    void OnWritable();

    dulm::NetworkSocket* socket_ = nullptr;
    Transfer read_, write_;
    int reads_at_once_ = 0;
    WeakPtrMaker<PendingTransfers> weak_{this};
};

/// Of what a socket of the platform has answered.
int MapSocketResult(const dulm::Result<>& result);
int MapSocketError(const dulm::NSError& error);

}  // namespace net
