#pragma once
#include <prerror.h>
#include <prio.h>

#include <span>
#include <string>
#include <string_view>

// NSS wants a descriptor to speak TLS over, and the stack's sockets have none. So NSS gets one that leads to two rings of bytes in
// memory, and whoever holds the real socket carries the bytes between it and them. For one thread at a time.

namespace net {

/// One byte always stays free, so that full and empty differ.
class MemioRing {
public:
    explicit MemioRing(int capacity) : bytes_(size_t(capacity), '\0') {}

    // What lies together from where the next byte comes or goes: there may be more from the start on.
    std::span<char> FreeRun() { return {bytes_.data() + put_index_, FreeRunLength()}; }
    std::string_view FilledRun() const { return {bytes_.data() + take_index_, (HasWrapped() ? bytes_.size() : put_index_) - take_index_}; }
    std::string_view WrappedRun() const { return {bytes_.data(), HasWrapped() ? put_index_ : 0}; }

    void AdvancePut(size_t count) { put_index_ = (put_index_ + count) % bytes_.size(); }
    /// An empty ring begins anew: what comes next is received in one piece, not in one and a last byte.
    void AdvanceTake(size_t count) {
        take_index_ = (take_index_ + count) % bytes_.size();
        if (take_index_ == put_index_) take_index_ = put_index_ = 0;
    }

    // As many bytes as there are, or as fit.
    int Take(char* buffer, int length);
    int Put(const char* buffer, int length);

    PRErrorCode sticky_error = 0;  // of the real socket; stays

private:
    bool HasWrapped() const { return put_index_ < take_index_; }
    size_t FreeRunLength() const {
        return HasWrapped() ? take_index_ - put_index_ - 1 : bytes_.size() - put_index_ - (take_index_ == 0 ? 1 : 0);
    }

    std::string bytes_;
    size_t take_index_ = 0, put_index_ = 0;
};

/// The rings behind one descriptor, from the real socket's side.
class MemioState {
public:
    MemioState(int read_size, int write_size) : received_(read_size), to_send_(write_size) {}

    // What the socket receives goes into the space; then its result is committed: a count, 0 for the end, or an NSPR error.
    std::span<char> ReceiveSpace() { return received_.FreeRun(); }
    void CommitReceived(int result);
    int ReceivedBytes() const { return int(received_.FilledRun().size()); }  // that NSS hasn't taken yet, as far as they lie together
    int WantedReadLength() const { return wanted_read_length_; }             // not 0: NSS waits for bytes

    // What is to be sent lies in two pieces, unless there was an error. A count or an NSPR error is committed.
    struct Pending {
        PRErrorCode error;
        std::string_view first, second;
    };
    Pending PendingSend() const;
    void CommitSent(int result);

    PRNetAddr peer_address{};  // as NSS sees it

    // What NSS calls.
    PRInt32 Receive(char* buffer, PRInt32 length);
    PRInt32 Send(const char* buffer, PRInt32 length);

private:
    MemioRing received_, to_send_;
    bool end_of_stream_ = false;
    int wanted_read_length_ = 0;
};

/// Closing the descriptor frees the state. Null when NSPR has no memory.
PRFileDesc* CreateMemioLayer(int read_size, int write_size);
/// Also when TLS lies on top of it.
MemioState& MemioStateOf(PRFileDesc* descriptor);

}  // namespace net
