/*
 * Takes a client connection from a raw transport to a judged TLS channel in a chain of steps:
 * transport, NSS descriptor, handshake in the core, verdict on the certificate. Each step hands
 * its result directly to the next or returns ERR_IO_PENDING; then a callback enters the chain at
 * the following step and ends in FinishConnect. The verdict sets completed_handshake_, which lets
 * Read and Write through to the core. Disconnect drops what the connection left behind and puts in
 * a fresh core, so that the object can connect again.
 */
#include "net/ssl/nss/ssl_client_socket_nss.h"

#include <prerror.h>
#include <prnetdb.h>
#include <ssl.h>

#include <algorithm>
#include <string_view>

#include "net/cert/nss_http_client.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/ssl/nss/memio.h"
#include "net/ssl/nss/ssl_errors.h"
#include "net/ssl/nss/ssl_library.h"
#include "net/ssl/ssl_connection_status.h"
#include "net/ssl/ssl_settings_service.h"

namespace net {

// A ring keeps one byte free, so it holds at most 17407 bytes: 16384 of plaintext, the most a TLS
// record carries, and 1023 for what the record adds.
constexpr int kMemioRingSize = 17408;  // a record of TLS, and a little

const HistogramSite kProtocolNegotiation = HistogramSite::Sparse("Net.SSLProtocolNegotiation");
// The bound 6 lies just above the highest value recorded, kNoService = 5.
const HistogramSite kChannelIDSupport = HistogramSite::Enumeration("DomainBoundCerts.Support", 6);
const HistogramSite kVerificationTime = HistogramSite::Times("Net.SSLCertVerificationTime");
const HistogramSite kVerificationTimeError = HistogramSite::Times("Net.SSLCertVerificationTimeError");

// The initialisers run in the order in which the header declares the members. net_log_ needs
// transport_, and NewCore reads the runners, the transport, the address and the settings, so core_
// must stay declared after them.
SSLClientSocketNSS::SSLClientSocketNSS(std::shared_ptr<TaskRunner> nss_task_runner, std::unique_ptr<ClientSocketHandle> transport,
                                       const HostPortPair& host_and_port, const SSLSettings& settings,
                                       const SSLClientSocketContext& context)
    : network_task_runner_(GetCurrentThreadTaskRunner()),
      nss_task_runner_(std::move(nss_task_runner)),
      transport_(std::move(transport)),
      host_and_port_(host_and_port),
      settings_(settings),
      context_(context),
      net_log_(transport_->socket()->GetNetLog()),
      core_(NewCore()) {}

std::shared_ptr<SSLSocketCore> SSLClientSocketNSS::NewCore() const {
    return std::make_shared<SSLSocketCore>(network_task_runner_, nss_task_runner_, transport_->socket(), host_and_port_, settings_);
}

void SSLClientSocketNSS::CheckThread() const { Check(network_task_runner_->RunsTasksOnCurrentThread(), "CalledOnValidThread()"); }

// The callback is kept only for ERR_IO_PENDING. Otherwise the caller gets the result as the return
// value, the callback is dropped, and the log event ends here instead of in FinishConnect.
int SSLClientSocketNSS::Connect(CompletionCallback callback) {
    CheckThread();
    net_log_.LogBegin(NetLogEventType::SSL_CONNECT);
    // It isn't connected when this is the second time.
    int result = transport().IsConnected() ? int(OK) : transport().Connect([this](int later) { FinishConnect(AfterTransport(later)); });
    result = AfterTransport(result);
    if (result == ERR_IO_PENDING)
        connect_callback_ = std::move(callback);
    else
        net_log_.LogEndWithErrorParameter(NetLogEventType::SSL_CONNECT, result);
    return result;
}

// Anything but OK goes straight back, ERR_IO_PENDING included, so a transport that is still
// connecting gets no descriptor yet. Its callback enters here again later.
int SSLClientSocketNSS::AfterTransport(int result) {
    if (result == OK) result = ConfigureTLSDescriptor();
    if (result != OK) return result;
    return AfterHandshake(core_->Connect([this](int later) { FinishConnect(AfterHandshake(later)); }));
}

// ERR_IO_PENDING means that a later step is now waiting and will call this again, so the event
// stays open and the caller isn't told yet.
void SSLClientSocketNSS::FinishConnect(int result) {
    if (result == ERR_IO_PENDING) return;
    net_log_.LogEndWithErrorParameter(NetLogEventType::SSL_CONNECT, result);
    // The member is emptied before the callback runs, so that a Connect made from inside it can
    // store a new one.
    std::exchange(connect_callback_, nullptr)(result);
}

void SSLClientSocketNSS::Disconnect() {
    CheckThread();
    // Also true when no certificate has come. It is false for a chain received without a verdict,
    // and then the core must refuse the session. For a bad verdict AfterVerification has done so
    // already.
    const bool is_verified = completed_handshake_ || core_->handshake().peer_chain.empty();
    if (!is_verified) core_->RefuseSession();
    core_->Detach();
    // The verifier was given the address of verify_result_, so the request has to go before that
    // result is cleared.
    verify_request_.reset();
    transport().Disconnect();
    connect_callback_ = nullptr;
    verify_result_ = {};
    ct_result_ = {};
    pinning_failure_log_.clear();
    completed_handshake_ = false;
    // The old core still holds the state of the last handshake, which the getters would go on
    // reading.
    core_ = NewCore();
}

// Before the handshake

/// The descriptor belongs to the core as soon as it is complete.
int SSLClientSocketNSS::ConfigureTLSDescriptor() {
    PRFileDesc* const model = ssl::GetTLSModelSocket();
    if (settings_.cert_io_enabled) EnsureNSSHttpIOInit();
    PRFileDesc* const memio = CreateMemioLayer(kMemioRingSize, kMemioRingSize);
    if (!memio) return ERR_OUT_OF_MEMORY;
    // On success the new descriptor has memio beneath it and closes it along with itself. On
    // failure memio still belongs to this method.
    PRFileDesc* const tls_fd = SSL_ImportFD(model, memio);
    if (!tls_fd) {
        // Logged before PR_Close, which may replace the error that the log reads.
        ssl::LogNSSFunctionFailure(net_log_, "SSL_ImportFD");
        PR_Close(memio);
        return ERR_OUT_OF_MEMORY;
    }
    std::unique_ptr<PRFileDesc, PRStatus (*)(PRFileDesc*)> owned(tls_fd, PR_Close);

    // Timestamps can also arrive inside a stapled OCSP response, which
    // CheckCertificateTransparency passes on. So wanting them turns stapling on even if the
    // certificate verifier has no use for it.
    const bool wants_timestamps = settings_.signed_cert_timestamps_enabled;
    const struct {
        PRInt32 option;
        const char* name;
        PRIntn value;
        bool is_required;
    } options[] = {
        {SSL_SECURITY, "SSL_SECURITY", PR_TRUE, true},
        {SSL_ENABLE_SSL2, "SSL_ENABLE_SSL2", PR_FALSE, true},
        {SSL_V2_COMPATIBLE_HELLO, "SSL_V2_COMPATIBLE_HELLO", PR_FALSE, true},
        {SSL_ENABLE_FALLBACK_SCSV, "SSL_ENABLE_FALLBACK_SCSV", settings_.version_fallback, false},
        {SSL_ENABLE_SESSION_TICKETS, "SSL_ENABLE_SESSION_TICKETS", PR_TRUE, false},
        {SSL_ENABLE_FALSE_START, "SSL_ENABLE_FALSE_START", settings_.false_start_enabled, false},
        {SSL_ENABLE_RENEGOTIATION, "SSL_ENABLE_RENEGOTIATION", SSL_RENEGOTIATE_NEVER, false},
        {SSL_CBC_RANDOM_IV, "SSL_CBC_RANDOM_IV", PR_TRUE, false},
        {SSL_ENABLE_OCSP_STAPLING, "SSL_ENABLE_OCSP_STAPLING", wants_timestamps || context_.cert_verifier->SupportsOCSPStapling(), false},
        {SSL_ENABLE_SIGNED_CERT_TIMESTAMPS, "SSL_ENABLE_SIGNED_CERT_TIMESTAMPS", wants_timestamps, false},
        {SSL_HANDSHAKE_AS_CLIENT, "SSL_HANDSHAKE_AS_CLIENT", PR_TRUE, true},
    };
    // A refused option ends the setup only where its row says it is required, such as switching
    // SSL 2 off. For the others, such as session tickets, the failure is logged and the setup goes
    // on.
    for (const auto& [option, name, value, is_required] : options) {
        if (SSL_OptionSet(tls_fd, option, value) == SECSuccess) continue;
        ssl::LogNSSFunctionFailure(net_log_, "SSL_OptionSet", name);
        if (is_required) return ERR_UNEXPECTED;
    }
    if (const int result = ChooseVersionsAndCiphers(tls_fd); result != OK) return result;
    if (const int result = SetSessionPeer(tls_fd); result != OK) return result;

    // Ownership passes before the answer of Init is known, so nothing is closed here when it
    // fails. tls_fd serves below as a plain pointer.
    if (!core_->Init(owned.release())) return ERR_UNEXPECTED;
    SSL_SetURL(tls_fd, host_and_port_.host.c_str());
    // PR_FALSE asks for the client's role. This only readies the handshake; core_->Connect drives
    // it, so the options have to be set by now.
    SSL_ResetHandshake(tls_fd, PR_FALSE);
    return OK;
}

int SSLClientSocketNSS::ChooseVersionsAndCiphers(PRFileDesc* tls_fd) const {
    const SSLVersionRange versions{settings_.min_version, settings_.max_version};
    // NSS refuses, for example, a minimum of TLS 1.2 with a maximum of TLS 1.1.
    if (SSL_VersionRangeSet(tls_fd, &versions) != SECSuccess) {
        ssl::LogNSSFunctionFailure(net_log_, "SSL_VersionRangeSet");
        return ERR_NO_SSL_VERSIONS_ENABLED;
    }
    // Suites are only switched off here: one that the model has off stays off. With require_ecdhe
    // a suite with RSA key exchange goes, whether the settings list it or not.
    ssl::ForEachImplementedCipherSuite([&](const SSLCipherSuiteInfo& suite) {
        const auto& disabled = settings_.disabled_cipher_suites;
        if ((settings_.require_ecdhe && std::string_view(suite.keaTypeName) != "ECDHE") ||
            std::find(disabled.begin(), disabled.end(), suite.cipherSuite) != disabled.end())
            SSL_CipherPrefSet(tls_fd, suite.cipherSuite, PR_FALSE);
    });
    return OK;
}

/// Connections that differ in any of this never resume each other's sessions.
static std::string SessionKey(const HostPortPair& host_and_port, const std::string& shard, const SSLSettings& settings) {
    // A maximum of kTLS11 gives a key that ends in "/tls1.1". A session made under that limit is
    // thus not offered by a connection that may use TLS 1.2.
    const char* version = "";
    if (settings.max_version == kTLS10) version = "tls1";
    if (settings.max_version == kTLS11) version = "tls1.1";
    if (settings.max_version == kTLS12) version = "tls1.2";
    return host_and_port.Text() + "/" + shard + "/" + version;
}

// NSS looks up client sessions by peer address and port as well as by this ID. The memory
// descriptor has no peer of its own, so the transport's address is written into its state; the
// transport must be connected by then.
int SSLClientSocketNSS::SetSessionPeer(PRFileDesc* tls_fd) const {
    IPAndPort peer;
    if (const int result = transport().GetPeerAddress(peer); result != OK) return result;
    const bool is_v4 = peer.address.size() == 4;
    // Besides telling the families apart, the length check keeps the copy below within the address
    // field.
    if (!is_v4 && peer.address.size() != 16) return ERR_ADDRESS_INVALID;
    PRNetAddr& address = MemioStateOf(tls_fd).peer_address;
    // PR_IpAddrNull sets family and port and leaves the address to the copy that follows.
    PR_SetNetAddr(PR_IpAddrNull, is_v4 ? PR_AF_INET : PR_AF_INET6, peer.port, &address);
    std::copy(peer.address.begin(), peer.address.end(),
              is_v4 ? reinterpret_cast<uint8_t*>(&address.inet.ip) : reinterpret_cast<uint8_t*>(&address.ipv6.ip));
    const std::string key = SessionKey(host_and_port_, context_.ssl_session_cache_shard, settings_);
    if (SSL_SetSockPeerID(tls_fd, key.c_str()) != SECSuccess) ssl::LogNSSFunctionFailure(net_log_, "SSL_SetSockPeerID", key);
    return OK;
}

// After the handshake

int SSLClientSocketNSS::AfterHandshake(int result) {
    if (result == ERR_IO_PENDING) return result;
    const TLSHandshakeState& handshake = core_->handshake();
    // Noted before the result is looked at, so that they are known for a failed handshake too.
    tls_scts_received_ = !handshake.tls_sct_list.empty();
    ocsp_stapled_ = !handshake.ocsp_response.empty();
    protocol_extension_ = handshake.protocol_extension;
    if (result != OK) return result;
    // With a maximum of TLS 1.1 and a fallback minimum of TLS 1.2, even a successful handshake
    // ends here. No verdict is reached, so completed_handshake_ stays false.
    if (settings_.version_fallback && settings_.max_version < settings_.fallback_min_version)
        return ERR_SSL_FALLBACK_BEYOND_MINIMUM_VERSION;
    RecordStatistics();
    return VerifyCertificate();
}

void SSLClientSocketNSS::RecordStatistics() const {
    if (protocol_extension_ != NegotiationExtension::kNone && core_->handshake().protocol_status != NextProtocolStatus::kUnsupported)
        kProtocolNegotiation.Add(GetNegotiatedProtocol());

    // NSS can't offer them, so no server asks.
    enum { kDisabled = 0, kNotSupported = 3, kNoService = 5 };
    // Resumed handshakes aren't counted. Disabled gives 0, enabled with a service 3, enabled
    // without one 5.
    if (!core_->handshake().was_resumed)
        kChannelIDSupport.Add(!settings_.channel_id_enabled ? kDisabled : context_.channel_id_service ? kNotSupported : kNoService);
}

int SSLClientSocketNSS::VerifyCertificate() {
    const TLSHandshakeState& handshake = core_->handshake();
    // front() is undefined on an empty chain, hence the test before it.
    const CertStatus* accepted = handshake.peer_chain.empty() ? nullptr : settings_.FindAllowedBadCert(handshake.peer_chain.front());
    if (accepted) {
        LogRecord(LogSeverity(-1)) << "Received an expected bad cert with status: " << *accepted;
        verify_result_ = {};
        // The result is OK but the status keeps its error bits, so GetSSLInfo still shows them.
        // Pins are checked for such a certificate as well.
        verify_result_.cert_status = *accepted;
        verify_result_.verified_cert = handshake.peer_cert;
        return AfterVerification(OK);
    }
    if (!handshake.peer_cert) {
        verify_result_ = {};
        verify_result_.cert_status = CERT_STATUS_INVALID;
        return AfterVerification(ERR_CERT_INVALID);
    }
    // The two shortcuts above don't set this, as they have no verification to time.
    verify_start_time_ = TimeTicks::Now();
    const auto finish = [this](int result) { FinishConnect(AfterVerification(result)); };
    // The result and the request are members because they must last until finish is called. An
    // immediate answer goes through the same AfterVerification, but out by the return value.
    return AfterVerification(context_.cert_verifier->Verify(handshake.peer_cert, host_and_port_.host, handshake.ocsp_response,
                                                            CertVerifyFlagsFromSSLSettings(settings_), GetCRLSet(), &verify_result_, finish,
                                                            &verify_request_, net_log_));
}

int SSLClientSocketNSS::AfterVerification(int result) {
    if (result == ERR_IO_PENDING) return result;
    verify_request_.reset();
    // A default TimeTicks means that nothing was timed. The exchange restores it, so one start is
    // counted once.
    if (verify_start_time_ != TimeTicks())
        (result == OK ? kVerificationTime : kVerificationTimeError).AddTime(TimeTicks::Now() - std::exchange(verify_start_time_, {}));

    // A pin failure replaces OK or a minor certificate error. After a graver error the pins aren't
    // checked, and that error stays the result.
    if (context_.transport_security_state && (result == OK || IsMinorCertError(result, verify_result_.cert_status)) &&
        !context_.transport_security_state->VerifyPublicKeyPins(host_and_port_.host, verify_result_.is_issued_by_known_root,
                                                                verify_result_.public_key_hashes, pinning_failure_log_))
        result = ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN;
    if (result == OK)
        CheckCertificateTransparency();
    else
        core_->RefuseSession();
    // Set for a bad verdict too, so a caller who accepts the certificate error can go on with this
    // connection.
    completed_handshake_ = true;
    return result;
}

void SSLClientSocketNSS::CheckCertificateTransparency() {
    if (!context_.cert_transparency_verifier) return;
    const X509Certificate& certificate = *verify_result_.verified_cert;
    const TLSHandshakeState& handshake = core_->handshake();
    // The outcome is kept for GetSSLInfo and the policy check below. It doesn't change what
    // Connect answers.
    context_.cert_transparency_verifier->Verify(certificate, handshake.ocsp_response, handshake.tls_sct_list, &ct_result_, net_log_);

    if (!context_.cert_policy_enforcer || !(verify_result_.cert_status & CERT_STATUS_IS_EV)) return;
    const EVCertificateWhitelistRef whitelist = GetEVCertificateWhitelist();
    if (context_.cert_policy_enforcer->CheckEVCertificateCTPolicy(certificate, whitelist.get(), ct_result_, net_log_)) return;
    LogRecord(LogSeverity(-1)) << "EV certificate for " << certificate.subject().GetDisplayName()
                               << " does not conform to CT policy, removing EV status.";
    // Failing the policy costs the EV bit alone; the other status bits stay.
    verify_result_.cert_status &= ~CERT_STATUS_IS_EV;
}

// Connected

bool SSLClientSocketNSS::IsConnected() const {
    // Unread data counts as connected, so that what came before the transport closed can still be
    // read.
    return completed_handshake_ && (core_->HasPendingOperation() || core_->HasUnreadData() || transport().IsConnected());
}

bool SSLClientSocketNSS::IsConnectedAndIdle() const {
    // Here unread data counts the other way: a connection with bytes left over isn't idle.
    return completed_handshake_ && !core_->HasPendingOperation() && !core_->HasUnreadData() && transport().IsConnectedAndIdle();
}

int SSLClientSocketNSS::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return completed_handshake_ ? core_->Read(std::move(buffer), length, std::move(callback)) : int(ERR_SOCKET_NOT_CONNECTED);
}

int SSLClientSocketNSS::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return completed_handshake_ ? core_->Write(std::move(buffer), length, std::move(callback)) : int(ERR_SOCKET_NOT_CONNECTED);
}

NextProtocolStatus SSLClientSocketNSS::GetNegotiationResult(std::string& protocol) const {
    protocol = core_->handshake().protocol;
    return core_->handshake().protocol_status;
}

NextProtocol SSLClientSocketNSS::GetNegotiatedProtocol() const {
    return WasProtocolNegotiated() ? NextProtocolFromName(core_->handshake().protocol) : kProtocolUnknown;
}

static int SecurityBits(uint16_t suite) {
    // The strength comes from the effective key bits; -1 stands for a suite that NSS can't
    // describe.
    if (const auto info = ssl::GetCipherSuiteInfo(suite)) return info->effectiveKeyBits;
    LogRecord(kLogError) << "SSL_GetCipherSuiteInfo returned " << PR_GetError() << " for cipherSuite " << suite;
    return -1;
}

bool SSLClientSocketNSS::GetSSLInfo(SSLInfo& info) {
    // Cleared first, so that a false answer leaves nothing from an earlier connection in it.
    info.Reset();
    const TLSHandshakeState& handshake = core_->handshake();
    if (handshake.peer_chain.empty()) return false;
    info.cert_status = verify_result_.cert_status;
    info.cert = verify_result_.verified_cert;
    info.unverified_cert = handshake.peer_cert;
    const auto add = [&](const std::vector<SignedCertificateTimestampRef>& timestamps, SCTVerifyStatus status) {
        for (const auto& timestamp : timestamps) info.signed_certificate_timestamps.push_back({timestamp, status});
    };
    add(ct_result_.valid, SCT_STATUS_OK);
    add(ct_result_.invalid, SCT_STATUS_INVALID);
    add(ct_result_.from_unknown_logs, SCT_STATUS_LOG_UNKNOWN);
    info.connection_status = handshake.connection_status;
    info.public_key_hashes = verify_result_.public_key_hashes;
    info.is_issued_by_known_root = verify_result_.is_issued_by_known_root;
    info.client_cert_sent = settings_.send_client_cert && settings_.client_cert;
    info.pinning_failure_log = pinning_failure_log_;
    info.security_bits = SecurityBits(CipherSuiteOfConnectionStatus(handshake.connection_status));
    info.handshake_type = handshake.was_resumed ? SSLInfo::HANDSHAKE_RESUME : SSLInfo::HANDSHAKE_FULL;
    return true;
}

void SSLClientSocketNSS::GetSSLCertRequestInfo(SSLCertRequestInfo& info) { info.host_and_port = host_and_port_; }

int SSLClientSocketNSS::ExportKeyingMaterial(std::string_view label, std::optional<std::string_view> context, std::string& output,
                                             size_t output_length) {
    if (!IsConnected()) return ERR_SOCKET_NOT_CONNECTED;
    // An absent context and an empty one give different keys, so has_value() is passed along with
    // the bytes.
    const std::string_view given = context.value_or("");
    output.resize(output_length);
    if (SSL_ExportKeyingMaterial(core_->tls_fd(), label.data(), unsigned(label.size()), context.has_value(),
                                 reinterpret_cast<const unsigned char*>(given.data()), unsigned(given.size()),
                                 reinterpret_cast<unsigned char*>(output.data()), unsigned(output_length)) == SECSuccess)
        return OK;
    // Fetched before the logging, which might change NSPR's last error.
    const int nss_error = PR_GetError();
    ssl::LogNSSFunctionFailure(net_log_, "SSL_ExportKeyingMaterial");
    return ssl::MapNSSErrorToNetError(nss_error);
}

/// NSS doesn't give away what the binding is made of.
int SSLClientSocketNSS::GetChannelBinding(std::string&) { return IsConnected() ? ERR_NOT_IMPLEMENTED : ERR_SOCKET_NOT_CONNECTED; }

}  // namespace net
