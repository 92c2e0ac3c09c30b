/*
 * Runs one TLS connection through NSS, which reads and writes buffers in memory while
 * PumpTransport moves their bytes to and from the real transport. Init hooks the core into the
 * descriptor and must succeed before Connect; Read and Write follow once that is done. Each of
 * these tries a step in NSS, pumps, and tries again while bytes move; when the transport finishes
 * later, AfterTransport takes the stepping up again. Results cross to the network's thread through
 * OnNetworkSide, and handshake results are gathered in tls_side_state_ and handed over as a copy,
 * so neither thread reads the other's.
 */
#include "net/ssl/nss/ssl_socket_core.h"

#include <prerror.h>
#include <ssl.h>
#include <sslerr.h>

#include <algorithm>
#include <mutex>

#include "net/base/ordered_containers.h"
#include "net/crypto/nss_pointers.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/ssl/cipher_suites.h"
#include "net/ssl/nss/memio.h"
#include "net/ssl/nss/ssl_errors.h"
#include "net/ssl/nss/ssl_library.h"
#include "net/ssl/ssl_client_socket.h"
#include "net/ssl/ssl_connection_status.h"

namespace net {

using ssl::MapErrorToNSS;
using ssl::MapNSSClientFailure;

// Bounds the chain cache in CompleteChainOfSession, which counts pairs of server and leaf
// certificate, not connections.
constexpr size_t kMostKeptChains = 500;
const HistogramSite kOCSPResponseStapled = HistogramSite::Boolean("Net.OCSPResponseStapled");

/// Runs inside the library's handshakes, reads and writes.
struct SSLSocketCore::NSSCallbacks {
    static SSLSocketCore& Core(void* core) { return *static_cast<SSLSocketCore*>(core); }

    /// Whoever made the connection judges the certificate later. It may not change then.
    static SECStatus CheckCertificate(void* core, PRFileDesc* socket, PRBool, PRBool) {
        // Until the first handshake is done, any certificate passes here. After that, a
        // renegotiation must show the same leaf, byte for byte, as the one kept in peer_chain; a
        // missing certificate or an empty chain fails.
        if (!Core(core).handshake_done_seen_) return SECSuccess;
        const NSSCertificate certificate(SSL_PeerCertificate(socket));
        const auto& chain = Core(core).tls_side_state_.peer_chain;
        if (certificate && !chain.empty() && BytesOfNSSItem(certificate->derCert) == chain.front()) return SECSuccess;
        // NSS leaves the reason for a hook's refusal to the thread's error code, which DoHandshake
        // or a payload step then reads and maps.
        PR_SetError(SSL_ERROR_WRONG_CERTIFICATE, 0);
        return SECFailure;
    }

    /// The handshake goes on without a certificate of ours; the server may end it then.
    static SECStatus GetClientCertificate(void* core, PRFileDesc*, CERTDistNames*, CERTCertificate**, SECKEYPrivateKey**) {
        LogWarning("Client auth is not supported");
        // The reference to net_log_ stays good in a posted task, because OnNetworkSide keeps the
        // core alive until the task has run.
        Core(core).OnNetworkSide([&net_log = Core(core).net_log_] {
            net_log.LogEvent(NetLogEventType::SSL_CLIENT_CERT_REQUESTED);
            net_log.LogEventWithParameters(NetLogEventType::SSL_CLIENT_CERT_PROVIDED, NetLog::MakeIntParameterCallback("cert_count", 0));
        });
        return SECFailure;
    }

    /// Whether we may speak before the server has shown that the handshake wasn't tampered with: only when nobody can have weakened it.
    static SECStatus DecideFalseStart(PRFileDesc* socket, void*, PRBool* can_false_start) {
        *can_false_start = PR_FALSE;
        PRBool has_negotiated = PR_FALSE;
        SSLChannelInfo channel;
        // An application protocol must have been agreed on, with TLS 1.2 or later and a cipher
        // suite fit for HTTP/2. The order matters: channel is read only after SSL_GetChannelInfo
        // has filled it.
        const bool may = SSL_HandshakeNegotiatedExtension(socket, ssl_app_layer_protocol_xtn, &has_negotiated) == SECSuccess &&
                         has_negotiated && SSL_GetChannelInfo(socket, &channel, sizeof channel) == SECSuccess &&
                         channel.protocolVersion >= kTLS12 && IsCipherSuiteAllowedForHTTP2(channel.cipherSuite);
        // A no is not a failure: SECSuccess with PR_FALSE lets the handshake go on and wait for
        // the server's Finished message. When our own conditions hold, NSS still has the last
        // word.
        return may ? SSL_RecommendedCanFalseStart(socket, can_false_start) : SECSuccess;
    }

    static void OnHandshakeDone(PRFileDesc* socket, void* core_pointer) {
        SSLSocketCore& core = Core(core_pointer);
        // Without a false start, this runs inside SSL_ForceHandshake and collects the results with
        // is_first true. After a false start, DoHandshake has collected them already, so the first
        // call here just clears did_false_start_. Later calls come from renegotiations and collect
        // again with is_first false.
        const bool is_first = !std::exchange(core.handshake_done_seen_, true);
        if (!std::exchange(core.did_false_start_, false)) core.HandshakeSucceeded(is_first);
        if (core.is_session_refused_) SSL_InvalidateSession(socket);  // it has just been stored
    }
};

SSLSocketCore::SSLSocketCore(std::shared_ptr<TaskRunner> network_task_runner, std::shared_ptr<TaskRunner> nss_task_runner,
                             ByteStreamSocket* transport, const HostPortPair& host_and_port, const SSLSettings& settings)
    : network_task_runner_(std::move(network_task_runner)),
      nss_task_runner_(std::move(nss_task_runner)),
      host_and_port_(host_and_port),
      settings_(settings),
      transport_(transport),
      net_log_(transport->GetNetLog()) {}

SSLSocketCore::~SSLSocketCore() {
    // Init takes the descriptor over before anything in it can fail, so one whose Init failed is
    // closed here as well. The hooks hold a bare pointer to the core and end with the descriptor.
    if (tls_fd_) PR_Close(tls_fd_);
}

// A task may capture this or a member by reference, since the posted wrapper holds the core.
// is_detached_ is looked at when the task runs, not when it is posted, because the socket may
// detach in between.
template <class Task>
void SSLSocketCore::OnNetworkSide(Task task) {
    if (IsOnNetworkSide()) {
        if (!is_detached_) task();
    } else {
        network_task_runner_->PostTask([self = shared_from_this(), task = std::move(task)]() mutable {
            if (!self->is_detached_) task();
        });
    }
}

bool SSLSocketCore::Init(PRFileDesc* tls_fd) {
    Check(!tls_fd_, "a socket connects once, until it is disconnected");
    tls_fd_ = tls_fd;
    // The buffers belong to the descriptor, so this pointer is good for as long as tls_fd_ is
    // open.
    nss_bufs_ = &MemioStateOf(tls_fd);
    if (!settings_.next_protocols.empty()) {
        // The second argument is true only if the settings go beyond TLS 1.1 and NSS has the
        // ciphers that HTTP/2 asks for. With max_version at kTLS11 it is false, whatever NSS can
        // do.
        const std::string offer =
            EncodeProtocolList(settings_.next_protocols, settings_.max_version > kTLS11 && ssl::SupportsHTTP2Ciphers());
        // A failure here is logged and no more, as a connection can do without an agreed protocol.
        // The hooks below are different: without them Init fails.
        if (SSL_SetNextProtoNego(tls_fd, reinterpret_cast<const unsigned char*>(offer.data()), unsigned(offer.size())) != SECSuccess)
            ssl::LogNSSFunctionFailure(net_log_, "SSL_SetNextProtoNego");
        if (SSL_OptionSet(tls_fd, SSL_ENABLE_ALPN, PR_TRUE) != SECSuccess)
            ssl::LogNSSFunctionFailure(net_log_, "SSL_OptionSet", "SSL_ENABLE_ALPN");
    }
    const auto must = [&](SECStatus status, const char* function) {
        if (status != SECSuccess) ssl::LogNSSFunctionFailure(net_log_, function);
        return status == SECSuccess;
    };
    // The chain stops at the first hook that can't be set. The core relies on all four: without
    // the handshake callback, for one, handshake_done_seen_ would stay false and every finished
    // handshake would be taken for a false start.
    return must(SSL_AuthCertificateHook(tls_fd, NSSCallbacks::CheckCertificate, this), "SSL_AuthCertificateHook") &&
           must(SSL_GetClientAuthDataHook(tls_fd, NSSCallbacks::GetClientCertificate, this), "SSL_GetClientAuthDataHook") &&
           must(SSL_SetCanFalseStartCallback(tls_fd, NSSCallbacks::DecideFalseStart, this), "SSL_SetCanFalseStartCallback") &&
           must(SSL_HandshakeCallback(tls_fd, NSSCallbacks::OnHandshakeDone, this), "SSL_HandshakeCallback");
}

// Belongs to the network's thread and leaves NSS's fields alone, as the other thread may be using
// them. Results still on their way are dropped in OnNetworkSide, and their callbacks are not
// called.
void SSLSocketCore::Detach() {
    is_detached_ = true;
    transport_ = nullptr;
    network_side_state_ = {};
}

void SSLSocketCore::RefuseSession() {
    const auto refuse = [self = shared_from_this()] {
        // The flag is needed besides the call below: after a false start or in a renegotiation,
        // NSS may store a session later, and OnHandshakeDone then invalidates that one too.
        self->is_session_refused_ = true;
        SSL_InvalidateSession(self->tls_fd_);
    };
    if (IsOnNSSSide())
        refuse();
    else
        nss_task_runner_->PostTask(refuse);
}

// The handshake

int SSLSocketCore::Connect(CompletionCallback callback) {
    if (!IsOnNSSSide()) {
        // The posted call's return value is lost, so that call reports through the callback. If
        // posting fails, ERR_ABORTED is the whole answer and the callback is not called.
        const bool is_posted = nss_task_runner_->PostTask([self = shared_from_this(), callback] { self->Connect(callback); });
        return is_posted ? ERR_IO_PENDING : ERR_ABORTED;
    }
    is_handshaking_ = true;
    const int result = RunHandshake();
    if (result == ERR_IO_PENDING) {
        // AfterTransport calls it when the handshake ends.
        connect_callback_ = std::move(callback);
        return ERR_IO_PENDING;
    }
    // With one thread for both sides, the caller gets the result as the return value, and the
    // callback must stay silent or the result would be told twice.
    if (IsOnNetworkSide()) return result;
    OnNetworkSide([callback = std::move(callback), result] { callback(result); });
    return ERR_IO_PENDING;
}

int SSLSocketCore::RunHandshake() {
    for (;;) {
        const int result = DoHandshake();
        const bool has_moved = PumpTransport();  // at the end, too: what is left to say may be an alert
        if (result != ERR_IO_PENDING) is_handshaking_ = false;
        // Another round makes sense only if bytes moved. Say the first step leaves a hello to send
        // and the transport takes it at once: that counts as movement, so NSS is asked again. If
        // it is still waiting and the transport has nothing yet, the loop ends with
        // ERR_IO_PENDING.
        if (result != ERR_IO_PENDING || !has_moved) return result;
    }
}

int SSLSocketCore::DoHandshake() {
    if (SSL_ForceHandshake(tls_fd_) == SECSuccess) {
        // NSS reports success before OnHandshakeDone has run when it makes a false start. The
        // results are collected here then, since the caller may use the connection from now on.
        if (!handshake_done_seen_) {
            did_false_start_ = true;
            HandshakeSucceeded(true);
        }
        return OK;
    }
    // Read at once, because the next NSPR or NSS call on this thread may overwrite it.
    const int nss_error = PR_GetError();
    const int result = MapNSSClientFailure(nss_error);
    if (result != ERR_IO_PENDING) LogResult(NetLogEventType::SSL_HANDSHAKE_ERROR, result, nss_error);
    return result;
}

void SSLSocketCore::HandshakeSucceeded(bool is_first) {
    // The order counts. The status comes first because it sets was_resumed, which decides how the
    // chain is completed; the protocol must be known before IsRenegotiationPermitted is asked; and
    // the copy goes out last, when everything is in it.
    CollectConnectionStatus();
    CollectPeerCertificates();
    CollectStapledData();
    CollectNegotiatedProtocol();
    if (is_first && IsRenegotiationPermitted() &&
        SSL_OptionSet(tls_fd_, SSL_ENABLE_RENEGOTIATION, SSL_RENEGOTIATE_TRANSITIONAL) != SECSuccess)
        LogWarning("Renegotiation stays off");
    // The state is copied on this side, before any posting, and goes out ahead of the result of
    // Connect.
    OnNetworkSide([this, state = tls_side_state_] { network_side_state_ = state; });
}

/// Of a session, NSS keeps only the server's own certificate. It will be judged again, which takes the others.
static void CompleteChainOfSession(const std::string& server, bool was_resumed, std::vector<std::string>& chain) {
    using Key = std::pair<std::string, std::string>;
    static std::mutex mutex;  // the whole program's, as the sessions are
    static RecentlyUsedCache<Key, std::vector<std::string>> chains(kMostKeptChains);
    // An empty chain has no leaf to make a key from.
    if (chain.empty()) return;
    const std::lock_guard guard(mutex);
    // The leaf is part of the key, so a server that has changed its certificate doesn't get the
    // old one's chain. A full handshake showing leaf and intermediate stores both; a resumed one
    // that shows the leaf alone gets both back. If the entry has been pushed out of the cache, the
    // chain stays as NSS gave it.
    const Key key(server, chain.front());
    if (!was_resumed)
        chains.Put(key, chain);
    else if (const auto known = chains.GetAndTouch(key); known != chains.end())
        chain = known->second;
}

void SSLSocketCore::CollectPeerCertificates() {
    std::vector<std::string>& shown = tls_side_state_.peer_chain;
    // A renegotiation comes through here again, and its certificates must not be added to the
    // earlier ones.
    shown.clear();
    if (const NSSCertificateList chain{SSL_PeerCertificateChain(tls_fd_)})
        for (CERTCertListNode* node = CERT_LIST_HEAD(chain); !CERT_LIST_END(node, chain); node = CERT_LIST_NEXT(node))
            shown.emplace_back(BytesOfNSSItem(node->cert->derCert));
    CompleteChainOfSession(host_and_port_.Text(), tls_side_state_.was_resumed, shown);

    // These are views into shown, which must not change until the certificate has been made.
    const std::vector<std::string_view> der(shown.begin(), shown.end());
    const X509CertificateRef certificate = der.empty() ? nullptr : X509Certificate::CreateFromDERCertChain(der);
    tls_side_state_.peer_cert = certificate;
    if (!certificate || !net_log_.IsCapturing()) return;
    OnNetworkSide([&net_log = net_log_, certificate] {
        net_log.LogEventWithParameters(NetLogEventType::SSL_CERTIFICATES_RECEIVED,
                                       [&](NetLogDetailLevel) { return MakeCertificateChainLogParameters(*certificate); });
    });
}

void SSLSocketCore::CollectStapledData() {
    if (const SECItem* timestamps = SSL_PeerSignedCertTimestamps(tls_fd_); timestamps && timestamps->len > 0)
        tls_side_state_.tls_sct_list = BytesOfNSSItem(*timestamps);

    // Connections that didn't ask for a stapled response are left out of the histogram, so its
    // share is that of servers that were asked.
    PRIntn asked_for_ocsp = 0;
    if (SSL_OptionGet(tls_fd_, SSL_ENABLE_OCSP_STAPLING, &asked_for_ocsp) != SECSuccess || !asked_for_ocsp) return;
    const SECItemArray* responses = SSL_PeerStapledOCSPResponses(tls_fd_);
    const bool is_stapled = responses && responses->len > 0;
    kOCSPResponseStapled.Add(is_stapled);
    if (is_stapled) tls_side_state_.ocsp_response = BytesOfNSSItem(responses->items[0]);
}

void SSLSocketCore::CollectConnectionStatus() {
    int& status = tls_side_state_.connection_status;
    // Cleared first, as the flags below are added bit by bit and a renegotiation would otherwise
    // inherit old ones.
    status = 0;
    SSLChannelInfo channel;
    // The length shows that the library filled the whole structure, not a shorter one it knows. A
    // cipher suite of 0 means that none is in use, so there is nothing to pack into the status.
    if (SSL_GetChannelInfo(tls_fd_, &channel, sizeof channel) == SECSuccess && channel.length == sizeof channel &&
        channel.cipherSuite != 0) {
        status = MakeConnectionStatus(channel.cipherSuite, channel.compressionMethod, channel.protocolVersion);
        tls_side_state_.was_resumed = channel.resumed;
    }
    PRBool has_renegotiation_info = PR_FALSE;
    // The flag is set only when NSS answers that the extension is missing; if the question itself
    // fails, nothing is claimed about the server.
    if (SSL_HandshakeNegotiatedExtension(tls_fd_, ssl_renegotiation_info_xtn, &has_renegotiation_info) == SECSuccess &&
        !has_renegotiation_info) {
        LogRecord(LogSeverity(-1)) << "The server " << host_and_port_.Text() << " does not support the TLS renegotiation_info extension.";
        status |= kConnectionNoRenegotiationExtension;
    }
    if (settings_.version_fallback) status |= kConnectionVersionFallback;
}

void SSLSocketCore::CollectNegotiatedProtocol() {
    // ALPN gives a name's length in one byte, so a name has at most 255 bytes and fits.
    unsigned char name[256];
    unsigned length = 0;
    SSLNextProtoState state;
    if (SSL_GetNextProto(tls_fd_, &state, name, &length, sizeof name) == SECSuccess) {
        tls_side_state_.protocol.assign(name, name + length);
        // Whatever is neither missing support nor missing overlap counts as negotiated.
        tls_side_state_.protocol_status = state == SSL_NEXT_PROTO_NO_SUPPORT   ? NextProtocolStatus::kUnsupported
                                          : state == SSL_NEXT_PROTO_NO_OVERLAP ? NextProtocolStatus::kNoOverlap
                                                                               : NextProtocolStatus::kNegotiated;
    }
    PRBool is_alpn = PR_FALSE;
    if (SSL_HandshakeNegotiatedExtension(tls_fd_, ssl_app_layer_protocol_xtn, &is_alpn) == SECSuccess && is_alpn)
        tls_side_state_.protocol_extension = NegotiationExtension::kALPN;
}

bool SSLSocketCore::IsRenegotiationPermitted() const {
    // Without protocol negotiation there is no name to look up, so the general setting decides;
    // otherwise the protocol has to be in the list of those allowed.
    if (tls_side_state_.protocol_status == NextProtocolStatus::kUnsupported) return settings_.renegotiation_allowed_by_default;
    const auto& allowed = settings_.renegotiation_allowed_protocols;
    return std::find(allowed.begin(), allowed.end(), NextProtocolFromName(tls_side_state_.protocol)) != allowed.end();
}

// Between NSS and the transport

/// Whether anything moved, and so whether NSS may get on.
bool SSLSocketCore::PumpTransport() {
    bool has_moved = false;
    // BufferSend gives the bytes sent, OK when there is nothing to send, or an error. With 1200
    // and then 0, the loop runs twice and has_moved is true. An error counts as movement too,
    // since NSS has to be asked again to notice it.
    for (int sent = 1; sent > 0;) {
        sent = BufferSend();
        if (sent != OK && sent != ERR_IO_PENDING) has_moved = true;
    }
    // One read per call is enough, as the callers loop while something moves. The end of the
    // stream counts as movement once; after that the transport is not read again.
    if (!transport_read_eof_ && BufferRecv() != ERR_IO_PENDING) has_moved = true;
    return has_moved;
}

int SSLSocketCore::BufferSend() {
    // One write at a time: the bytes stay in NSS's buffer until CommitSent, so a second write now
    // would send them twice.
    if (transport_write_busy_) return ERR_IO_PENDING;
    const auto [error, first, second] = nss_bufs_->PendingSend();
    if (error != 0 || first.empty()) return OK;
    // What is pending can lie in two pieces. Joining them in a copy gives the transport one run of
    // bytes that it can read on its own thread while this side goes on using the buffer.
    std::string bytes(first);
    bytes += second;
    const int length = int(bytes.size());
    const std::shared_ptr<IOBuffer> buffer = std::make_shared<StringIOBuffer>(std::move(bytes));

    int result = ERR_IO_PENDING;
    if (IsOnNetworkSide())
        result = DoBufferSend(buffer, length);
    else if (!network_task_runner_->PostTask([self = shared_from_this(), buffer, length] { self->DoBufferSend(buffer, length); }))
        result = ERR_ABORTED;
    // A result known at once is committed here; otherwise BufferSendComplete does it. That runs
    // later on this same thread, so it can't clear the flag before it has been set.
    if (result == ERR_IO_PENDING)
        transport_write_busy_ = true;
    else
        nss_bufs_->CommitSent(MapErrorToNSS(result));
    return result;
}

int SSLSocketCore::BufferRecv() {
    // The transport is read only when NSS has asked for bytes, and by one read at a time.
    if (transport_read_busy_ || nss_bufs_->WantedReadLength() == 0) return ERR_IO_PENDING;
    // Asks for as much as fits in one run, not just for what NSS wanted. The bytes land in a
    // buffer of their own first, because NSS's may be touched on its own thread only.
    const int length = int(nss_bufs_->ReceiveSpace().size());
    if (length == 0) return ERR_IO_PENDING;
    const auto buffer = std::make_shared<IOBuffer>(size_t(length));

    int result = ERR_IO_PENDING;
    if (IsOnNetworkSide())
        result = DoBufferRecv(buffer, length);
    else if (!network_task_runner_->PostTask([self = shared_from_this(), buffer, length] { self->DoBufferRecv(buffer, length); }))
        result = ERR_ABORTED;
    if (result == ERR_IO_PENDING)
        transport_read_busy_ = true;
    else
        CommitReceived(*buffer, result);
    return result;
}

void SSLSocketCore::CommitReceived(const IOBuffer& buffer, int result) {
    if (result > 0) {
        const std::span<char> space = nss_bufs_->ReceiveSpace();
        // The read was made for no more than the space there was, and the bytes have to fit before
        // they are copied in.
        Check(space.size() >= size_t(result), "nb >= result");
        std::copy_n(buffer.data(), result, space.data());
    }
    // Zero bytes mean that the other end has closed. NSS is told as well, so that its own reads
    // come to an end.
    if (result == 0) transport_read_eof_ = true;
    nss_bufs_->CommitReceived(MapErrorToNSS(result));
}

int SSLSocketCore::DoBufferSend(const std::shared_ptr<IOBuffer>& buffer, int length) {
    if (is_detached_) return ERR_ABORTED;
    const int result = transport_->Write(buffer, length, [self = shared_from_this()](int later) { self->BufferSendComplete(later); });
    // With two threads, the posted call's return value reaches nobody, so a result known at once
    // has to travel back through BufferSendComplete. With one thread, BufferSend takes the return
    // value, and a completion here would commit it twice.
    if (result != ERR_IO_PENDING && !IsOnNSSSide()) BufferSendComplete(result);
    return result;
}

int SSLSocketCore::DoBufferRecv(const std::shared_ptr<IOBuffer>& buffer, int length) {
    if (is_detached_) return ERR_ABORTED;
    const int result =
        transport_->Read(buffer, length, [self = shared_from_this(), buffer](int later) { self->BufferRecvComplete(buffer, later); });
    if (result != ERR_IO_PENDING && !IsOnNSSSide()) BufferRecvComplete(buffer, result);
    return result;
}

void SSLSocketCore::BufferSendComplete(int result) {
    if (!IsOnNSSSide()) {
        if (!is_detached_) nss_task_runner_->PostTask([self = shared_from_this(), result] { self->BufferSendComplete(result); });
        return;
    }
    nss_bufs_->CommitSent(MapErrorToNSS(result));
    // Must be cleared before AfterTransport, whose pumping would otherwise find the transport busy
    // and leave the next bytes lying.
    transport_write_busy_ = false;
    // A failed write is not passed on here: it is committed to the buffers, where DoPayloadWrite
    // finds it.
    AfterTransport(OK);
}

void SSLSocketCore::BufferRecvComplete(const std::shared_ptr<IOBuffer>& buffer, int result) {
    if (!IsOnNSSSide()) {
        if (!is_detached_)
            nss_task_runner_->PostTask([self = shared_from_this(), buffer, result] { self->BufferRecvComplete(buffer, result); });
        return;
    }
    CommitReceived(*buffer, result);
    transport_read_busy_ = false;
    // A count becomes 0 and an error stays: 1400 gives 0, -2 gives -2. The end of the stream also
    // gives 0, and NSS reports it by itself.
    AfterTransport(std::min(result, int(OK)));
}

/// Goes on with whatever waited for the transport.
void SSLSocketCore::AfterTransport(int transport_read_error) {
    const auto alive = shared_from_this();  // whoever is told may destroy the socket
    if (is_handshaking_) {
        const int result = RunHandshake();
        if (result == ERR_IO_PENDING) return;
        // The callback is taken out before it is called, so it can't run a second time.
        OnNetworkSide([callback = std::exchange(connect_callback_, nullptr), result] { callback(result); });
        return;
    }

    // Only a step of both tells whether one of them is stuck: a write may wait for what is to be read.
    int read_result = transport_read_error < 0 ? transport_read_error : int(ERR_IO_PENDING), write_result = ERR_IO_PENDING;
    // A transport error already stands in read_result, so such a read ends with that very error
    // and NSS isn't asked.
    const auto is_reading = [&] { return pending_read_.IsPending() && read_result == ERR_IO_PENDING; };
    const auto is_writing = [&] { return pending_write_.IsPending() && write_result == ERR_IO_PENDING; };
    do {
        if (is_reading()) read_result = DoPayloadRead();
        if (is_writing()) write_result = DoPayloadWrite();
    } while (PumpTransport() && (is_reading() || is_writing()));

    // Empties the transfer and gives its callback, or gives none if the transfer is absent or
    // still waiting.
    const auto finish = [](Transfer& transfer, int result) {
        return transfer.IsPending() && result != ERR_IO_PENDING ? std::exchange(transfer, {}).callback : nullptr;
    };
    if (!pending_read_.IsPending()) TellBufferedBytes();  // what comes while nobody reads
    // Both are taken before either is called: a read callback may start a new write, and the old
    // write_result must not be given to that one.
    const CompletionCallback read_callback = finish(pending_read_, read_result), write_callback = finish(pending_write_, write_result);
    if (read_callback) FinishRead(read_result, read_callback);
    if (write_callback) FinishWrite(write_result, write_callback);
}

// Reading and writing

int SSLSocketCore::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!IsOnNSSSide()) {
        // The flag belongs to this thread; the posted call, on the other one, leaves it alone.
        // NoteReadDone clears it when the result is back.
        read_in_flight_ =
            nss_task_runner_->PostTask([self = shared_from_this(), buffer, length, callback] { self->Read(buffer, length, callback); });
        if (!read_in_flight_) tls_closed_ = true;
        return read_in_flight_ ? ERR_IO_PENDING : ERR_ABORTED;
    }
    // Set before the attempt, because DoPayloadRead takes its buffer and length from here.
    pending_read_ = {std::move(buffer), length, std::move(callback)};
    const int result = RunTransfer(&SSLSocketCore::DoPayloadRead);
    if (result == ERR_IO_PENDING) {
        if (IsOnNetworkSide()) read_in_flight_ = true;
        return ERR_IO_PENDING;
    }
    // Freed before the result goes out, so that the caller may start the next read at once.
    callback = std::exchange(pending_read_, {}).callback;
    if (IsOnNetworkSide()) {
        NoteReadDone(result);
        return result;
    }
    FinishRead(result, callback);
    return ERR_IO_PENDING;
}

int SSLSocketCore::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!IsOnNSSSide()) {
        write_in_flight_ =
            nss_task_runner_->PostTask([self = shared_from_this(), buffer, length, callback] { self->Write(buffer, length, callback); });
        if (!write_in_flight_) tls_closed_ = true;
        return write_in_flight_ ? ERR_IO_PENDING : ERR_ABORTED;
    }
    // Goes the way of Read: a result on a shared thread is returned, any other comes through the
    // callback.
    pending_write_ = {std::move(buffer), length, std::move(callback)};
    const int result = RunTransfer(&SSLSocketCore::DoPayloadWrite);
    if (result == ERR_IO_PENDING) {
        if (IsOnNetworkSide()) write_in_flight_ = true;
        return ERR_IO_PENDING;
    }
    callback = std::exchange(pending_write_, {}).callback;
    if (IsOnNetworkSide()) {
        NoteWriteDone(result);
        return result;
    }
    FinishWrite(result, callback);
    return ERR_IO_PENDING;
}

int SSLSocketCore::RunTransfer(int (SSLSocketCore::*attempt)()) {
    int result;
    // The pump runs after a successful attempt too, as a write has just left its encrypted bytes
    // in the buffer. A read that is waiting tries again for as long as bytes come in.
    do result = (this->*attempt)();
    while (PumpTransport() && result == ERR_IO_PENDING);
    return result;
}

/// Fills the buffer as far as it can. What ended it comes with the next read, so that the bytes are seen first.
int SSLSocketCore::DoPayloadRead() {
    // An end or error held back by the last read is given now, once, without asking NSS again.
    if (deferred_read_result_) {
        const auto [result, nss_error] = *std::exchange(deferred_read_result_, std::nullopt);
        if (result == 0)
            LogBytes(NetLogEventType::SSL_SOCKET_BYTES_RECEIVED, pending_read_.buffer, 0);
        else
            LogResult(NetLogEventType::SSL_READ_ERROR, result, nss_error);
        return result;
    }
    int total = 0, last;
    // One PR_Read may give less than there is, so it goes on until the buffer is full or NSS has
    // no more. With room for 4096, 1000 bytes and then 0 give a result of 1000, and the 0 is kept
    // for the next read.
    do {
        last = PR_Read(tls_fd_, pending_read_.buffer->data() + total, pending_read_.length - total);
        total += std::max(last, 0);
    } while (last > 0 && total < pending_read_.length);
    const int nss_error = last < 0 ? PR_GetError() : 0;
    const int end = last < 0 ? int(MapNSSClientFailure(nss_error)) : last;
    TellBufferedBytes();

    if (total > 0) {
        // Having to wait is not kept, since more bytes may have come by the next read.
        if (last <= 0 && end != ERR_IO_PENDING) deferred_read_result_ = {end, nss_error};
        LogBytes(NetLogEventType::SSL_SOCKET_BYTES_RECEIVED, pending_read_.buffer, total);
        return total;
    }
    if (end == 0)
        LogBytes(NetLogEventType::SSL_SOCKET_BYTES_RECEIVED, pending_read_.buffer, 0);
    else if (end != ERR_IO_PENDING)
        LogResult(NetLogEventType::SSL_READ_ERROR, end, nss_error);
    return end;
}

int SSLSocketCore::DoPayloadWrite() {
    const int buffered = nss_bufs_->ReceivedBytes();
    // PR_Write counts bytes as written once they are in memory, so a transport failure shows up at
    // a later write. It is looked for first, and then nothing more is encrypted.
    const PRErrorCode transport_error = nss_bufs_->PendingSend().error;
    const int count = transport_error ? -1 : PR_Write(tls_fd_, pending_write_.buffer->data(), pending_write_.length);
    const int nss_error = transport_error ? transport_error : count < 0 ? PR_GetError() : 0;
    if (nss_bufs_->ReceivedBytes() != buffered) TellBufferedBytes();  // a renegotiation took some
    if (count >= 0) {
        LogBytes(NetLogEventType::SSL_SOCKET_BYTES_SENT, pending_write_.buffer, count);
        return count;
    }
    const int result = MapNSSClientFailure(nss_error);
    if (result != ERR_IO_PENDING) LogResult(NetLogEventType::SSL_WRITE_ERROR, result, nss_error);
    return result;
}

void SSLSocketCore::FinishRead(int result, const CompletionCallback& callback) {
    OnNetworkSide([this, result, callback] {
        // Noted before the callback, which may start another read; the other way round, that
        // read's flag would be cleared.
        NoteReadDone(result);
        callback(result);
    });
}

void SSLSocketCore::FinishWrite(int result, const CompletionCallback& callback) {
    OnNetworkSide([this, result, callback] {
        NoteWriteDone(result);
        callback(result);
    });
}

void SSLSocketCore::NoteReadDone(int result) {
    // Bytes mark the connection as used; 0, the end of the stream, closes it just as an error
    // does.
    read_in_flight_ = false;
    (result > 0 ? ever_used_ : tls_closed_) = true;
}

void SSLSocketCore::NoteWriteDone(int result) {
    write_in_flight_ = false;
    // A write of 0 bytes says nothing either way, unlike a read of 0.
    if (result != 0) (result > 0 ? ever_used_ : tls_closed_) = true;
}

void SSLSocketCore::TellBufferedBytes() {
    // SSL_DataPending can give -1, which must not lower the sum. With 300 bytes still encrypted
    // and 500 decrypted but unread, the socket is told 800.
    const int decrypted = std::max(SSL_DataPending(tls_fd_), 0);  // a record can hold more than was asked for
    OnNetworkSide([this, bytes = nss_bufs_->ReceivedBytes() + decrypted] { tls_buffered_bytes_ = bytes; });
}

void SSLSocketCore::LogResult(NetLogEventType error_event, int result, int nss_error) {
    // The error code comes as an argument because NSPR keeps it per thread, and the network's
    // thread would read its own.
    OnNetworkSide([this, error_event, result, nss_error] {
        net_log_.LogEventWithParameters(error_event, [&](NetLogDetailLevel) { return ssl::NetLogSSLErrorParams(result, nss_error); });
    });
}

void SSLSocketCore::LogBytes(NetLogEventType event, const std::shared_ptr<IOBuffer>& buffer, int count) {
    // Asked first, so that nothing is posted when nobody listens. The task shares the buffer,
    // which keeps the bytes there until they are logged.
    if (!net_log_.IsCapturing()) return;
    OnNetworkSide([this, event, buffer, count] { net_log_.LogBytesTransferred(event, count, buffer->data()); });
}

}  // namespace net
