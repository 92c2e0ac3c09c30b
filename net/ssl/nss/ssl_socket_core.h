#pragma once
#include <optional>

#include "net/base/host_port_pair.h"
#include "net/cert/x509_certificate.h"
#include "net/runtime/task_runner.h"
#include "net/socket/socket.h"
#include "net/ssl/ssl_settings.h"

struct PRFileDesc;

namespace net {

class MemioState;

/// What a handshake has shown.
struct TLSHandshakeState {
    NextProtocolStatus protocol_status = NextProtocolStatus::kUnsupported;
    std::string protocol;  // by its name
    NegotiationExtension protocol_extension = NegotiationExtension::kNone;
    std::vector<std::string> peer_chain;  // in DER form, as the server sent it, the leaf first
    X509CertificateRef peer_cert;         // the same; null when it can't be read
    std::string tls_sct_list, ocsp_response;
    bool was_resumed = false;
    int connection_status = 0;  // see ssl_connection_status.h
};

/// The half of a TLS socket that talks to NSS: it carries bytes between NSS and the transport, shakes hands, encrypts and decrypts.
///
/// NSS may have a task runner of its own. Then whatever touches the socket's own thread (the transport, the event log, the callbacks) and
/// whatever touches NSS are two sides that only post to each other; here both are one thread, and every step just goes on. The fields say
/// whose they are. A core that is detached finishes nothing any more, but lives until both sides have let go of it.
class SSLSocketCore : public std::enable_shared_from_this<SSLSocketCore> {
public:
    /// The transport stays until `Detach`.
    SSLSocketCore(std::shared_ptr<TaskRunner> network_task_runner, std::shared_ptr<TaskRunner> nss_task_runner, ByteStreamSocket* transport,
                  const HostPortPair& host_and_port, const SSLSettings& settings);
    ~SSLSocketCore();
    SSLSocketCore(const SSLSocketCore&) = delete;

    // For the socket, on its own thread.

    /// Takes the descriptor, whose options are set but for those that the core answers itself.
    bool Init(PRFileDesc* tls_fd);
    int Connect(CompletionCallback callback);
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback);
    void Detach();
    /// Nobody may resume the session, now or later.
    void RefuseSession();

    PRFileDesc* tls_fd() const { return tls_fd_; }
    const TLSHandshakeState& handshake() const { return network_side_state_; }
    bool HasPendingOperation() const { return read_in_flight_ || write_in_flight_; }
    bool HasUnreadData() const { return !tls_closed_ && tls_buffered_bytes_ > 0; }
    bool HasCarriedData() const { return ever_used_; }

private:
    struct Transfer {
        std::shared_ptr<IOBuffer> buffer;
        int length = 0;
        CompletionCallback callback;
        bool IsPending() const { return buffer != nullptr; }
    };
    struct DeferredResult {
        int result;
        int nss_error;
    };

    bool IsOnNetworkSide() const { return network_task_runner_->RunsTasksOnCurrentThread(); }
    bool IsOnNSSSide() const { return nss_task_runner_->RunsTasksOnCurrentThread(); }
    /// Does it on the network's side, unless the core is detached by then.
    template <class Task>
    void OnNetworkSide(Task task);

    // On NSS's side
    int RunHandshake();
    int DoHandshake();
    void HandshakeSucceeded(bool is_first);
    void CollectPeerCertificates();
    void CollectStapledData();
    void CollectConnectionStatus();
    void CollectNegotiatedProtocol();
    bool IsRenegotiationPermitted() const;

    bool PumpTransport();
    int BufferSend();
    int BufferRecv();
    void CommitReceived(const IOBuffer& buffer, int result);
    void AfterTransport(int read_result);

    int RunTransfer(int (SSLSocketCore::*attempt)());
    int DoPayloadRead();
    int DoPayloadWrite();
    void FinishRead(int result, const CompletionCallback& callback);
    void FinishWrite(int result, const CompletionCallback& callback);
    void TellBufferedBytes();
    void LogResult(NetLogEventType error_event, int result, int nss_error);
    void LogBytes(NetLogEventType event, const std::shared_ptr<IOBuffer>& buffer, int count);

    // On the network's side
    int DoBufferSend(const std::shared_ptr<IOBuffer>& buffer, int length);
    int DoBufferRecv(const std::shared_ptr<IOBuffer>& buffer, int length);
    void NoteReadDone(int result);
    void NoteWriteDone(int result);

    // Wherever the transport has finished
    void BufferSendComplete(int result);
    void BufferRecvComplete(const std::shared_ptr<IOBuffer>& buffer, int result);

    struct NSSCallbacks;

    const std::shared_ptr<TaskRunner> network_task_runner_, nss_task_runner_;
    const HostPortPair host_and_port_;
    const SSLSettings settings_;

    // The network's side
    ByteStreamSocket* transport_;
    const BoundNetLog net_log_;  // the transport's
    bool is_detached_ = false;
    TLSHandshakeState network_side_state_;
    int tls_buffered_bytes_ = 0;  // received, but not read yet
    bool read_in_flight_ = false, write_in_flight_ = false;
    bool tls_closed_ = false, ever_used_ = false;

    // NSS's side
    PRFileDesc* tls_fd_ = nullptr;
    MemioState* nss_bufs_ = nullptr;  // the descriptor's
    TLSHandshakeState tls_side_state_;
    bool is_handshaking_ = false, handshake_done_seen_ = false, did_false_start_ = false, is_session_refused_ = false;
    bool transport_read_busy_ = false, transport_read_eof_ = false, transport_write_busy_ = false;
    CompletionCallback connect_callback_;
    Transfer pending_read_, pending_write_;
    std::optional<DeferredResult> deferred_read_result_;  // what came after the bytes that the last read gave
};

}  // namespace net
