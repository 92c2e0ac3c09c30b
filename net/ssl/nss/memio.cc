/*
 * Stands in for a socket beneath NSS: an NSPR layer whose reads and writes go to two ring buffers
 * in memory. NSS calls the layer's functions, which forward to the MemioState kept in
 * layer->secret. The owner does the real transfers: it fills received_ and reports with
 * CommitReceived, then drains what PendingSend shows and reports with CommitSent. Neither side
 * waits; an empty or full ring is answered with PR_WOULD_BLOCK_ERROR.
 */
#include "net/ssl/nss/memio.h"

#include <algorithm>

namespace net {

int MemioRing::Take(char* buffer, int length) {
    int total = 0;
    // The bytes may lie in two runs. With 6 and then 5 to be had, a Take of 10 copies 6 and 4, and
    // one byte remains.
    for (std::string_view run; total < length && !(run = FilledRun()).empty();) {
        const size_t count = run.copy(buffer + total, size_t(length - total));
        AdvanceTake(count);
        total += int(count);
    }
    return total;
}

int MemioRing::Put(const char* buffer, int length) {
    int total = 0;
    for (std::span<char> run; total < length && !(run = FreeRun()).empty();) {
        const size_t count = std::min(run.size(), size_t(length - total));
        std::copy_n(buffer + total, count, run.data());
        AdvancePut(count);
        total += int(count);
    }
    return total;
}

void MemioState::CommitReceived(int result) {
    if (result > 0)
        received_.AdvancePut(size_t(result));
    else if (result < 0)
        received_.sticky_error = result;
    else
        end_of_stream_ = true;
    wanted_read_length_ = 0;
}

MemioState::Pending MemioState::PendingSend() const {
    // No bytes are shown after an error, so that the owner has nothing more to write.
    if (to_send_.sticky_error != 0) return {to_send_.sticky_error, {}, {}};
    return {0, to_send_.FilledRun(), to_send_.WrappedRun()};
}

void MemioState::CommitSent(int result) {
    if (result > 0) to_send_.AdvanceTake(size_t(result));
    if (result < 0) to_send_.sticky_error = result;
}

PRInt32 MemioState::Receive(char* buffer, PRInt32 length) {
    const int count = received_.Take(buffer, length);
    wanted_read_length_ = 0;
    // What has arrived goes out first; only an empty ring shows the end of the stream, as 0, or
    // the error.
    if (count > 0 || end_of_stream_) return count;
    wanted_read_length_ = length;
    PR_SetError(received_.sticky_error != 0 ? received_.sticky_error : PR_WOULD_BLOCK_ERROR, 0);
    return -1;
}

/// NSS reads nothing more until it has sent what is left. So after an error it believes that it has; whoever writes asks PendingSend.
PRInt32 MemioState::Send(const char* buffer, PRInt32 length) {
    const int count = to_send_.sticky_error != 0 ? length : to_send_.Put(buffer, length);
    if (count > 0) return count;
    PR_SetError(PR_WOULD_BLOCK_ERROR, 0);
    return -1;
}

// What NSPR calls, given the layer itself.

static MemioState& StateOfLayer(PRFileDesc* layer) { return *reinterpret_cast<MemioState*>(layer->secret); }

static PRStatus CloseLayer(PRFileDesc* layer) {
    // dtor frees the layer, so the secret has to be dealt with first. References from MemioStateOf
    // are dead after this.
    delete &StateOfLayer(layer);
    layer->secret = nullptr;
    layer->dtor(layer);
    return PR_SUCCESS;
}

static PRInt32 ReceiveFromLayer(PRFileDesc* layer, void* buffer, PRInt32 length, PRIntn flags, PRIntervalTime) {
    // A flag such as peeking can't be honoured, since Take removes what it copies.
    if (flags != 0) {
        PR_SetError(PR_NOT_IMPLEMENTED_ERROR, 0);
        return -1;
    }
    return StateOfLayer(layer).Receive(static_cast<char*>(buffer), length);
}
static PRInt32 ReadFromLayer(PRFileDesc* layer, void* buffer, PRInt32 length) { return ReceiveFromLayer(layer, buffer, length, 0, 0); }

static PRInt32 SendToLayer(PRFileDesc* layer, const void* buffer, PRInt32 length, PRIntn, PRIntervalTime) {
    return StateOfLayer(layer).Send(static_cast<const char*>(buffer), length);
}
static PRInt32 WriteToLayer(PRFileDesc* layer, const void* buffer, PRInt32 length) { return SendToLayer(layer, buffer, length, 0, 0); }

static PRStatus ShutDownLayer(PRFileDesc*, PRIntn) { return PR_SUCCESS; }

static PRStatus GetPeerName(PRFileDesc* layer, PRNetAddr* address) {
    *address = StateOfLayer(layer).peer_address;
    return PR_SUCCESS;
}

static PRStatus GetSocketOption(PRFileDesc*, PRSocketOptionData* option) {
    if (option->option == PR_SockOpt_Nonblocking) {
        option->value.non_blocking = PR_TRUE;
        return PR_SUCCESS;
    }
    PR_SetError(PR_OPERATION_NOT_SUPPORTED_ERROR, 0);
    return PR_FAILURE;
}

static PRDescIdentity MemioIdentity() {
    // NSPR gives a new identity at each call, so the one that marks this layer has to be kept.
    static const PRDescIdentity identity = PR_GetUniqueIdentity("memio");
    return identity;
}

PRFileDesc* CreateMemioLayer(int read_size, int write_size) {
    // Static, because the layer keeps a pointer to the table.
    static const PRIOMethods methods = [] {
        PRIOMethods ours{};
        ours.file_type = PR_DESC_LAYERED;
        ours.close = CloseLayer;
        ours.read = ReadFromLayer;
        ours.write = WriteToLayer;
        ours.shutdown = ShutDownLayer;
        ours.recv = ReceiveFromLayer;
        ours.send = SendToLayer;
        ours.getpeername = GetPeerName;
        ours.getsocketoption = GetSocketOption;
        return ours;
    }();
    PRFileDesc* layer = PR_CreateIOLayerStub(MemioIdentity(), &methods);
    if (layer) layer->secret = reinterpret_cast<PRFilePrivate*>(new MemioState(read_size, write_size));
    return layer;
}

// Searches the stack, so the descriptor may have other layers, such as SSL, above. One of them
// must be memio's, or there is no state to return.
MemioState& MemioStateOf(PRFileDesc* descriptor) { return StateOfLayer(PR_GetIdentitiesLayer(descriptor, MemioIdentity())); }

}  // namespace net
