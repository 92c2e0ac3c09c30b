/*
 * Decides what follows when an attempt fails: another attempt, or the error. HandleIoError,
 * HandleTlsHandshakeError and HandleClientCertRequest share one contract: OK means that the old
 * stream is gone and next_state_ is kCreateStream, so the state loop can go on, while an error is
 * left for the caller. What an attempt has taught goes into the two SSLSettings and into the
 * session's caches, and uncaused_resends_ and has_connected_again_ limit the attempts that may
 * just meet the same error again.
 */
#include "net/base/hosts_and_ports.h"
#include "net/http/session/http_network_transaction.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/url/request_methods.h"

namespace net {

namespace {

constexpr int kMostUncausedResends = 3;

const HistogramSite kFallbackVersion = HistogramSite::Linear("Net.ConnectionUsedSSLVersionFallback2", 1, 4, 5);
const HistogramSite kFirstPartyFallbackVersion = HistogramSite::Linear("Net.QuembaConnectionUsedSSLVersionFallback2", 1, 4, 5);
const HistogramSite kFirstPartyInappropriate = HistogramSite::Boolean("Net.QuembaConnectionInappropriateFallback");
const HistogramSite kFallbackErrorCode = HistogramSite::Sparse("Net.SSLFallbackErrorCode");
const HistogramSite kFallbackFailureState = HistogramSite::Linear("Net.SSLFallbackFailureState", 1, 7, 8);

bool IsClientCertificateFailure(int error) {
    return error == ERR_BAD_SSL_CLIENT_AUTH_CERT || error == ERR_SSL_CLIENT_AUTH_PRIVATE_KEY_ACCESS_DENIED ||
           error == ERR_SSL_CLIENT_AUTH_CERT_NO_PRIVATE_KEY || error == ERR_SSL_CLIENT_AUTH_SIGNATURE_FAILED;
}

}  // namespace

// ---- A connection that was no good

int HttpNetworkTransaction::HandleIoError(int error) {
    ForgetClientCertOnError(error);
    if (!MaySendAgainAfter(error)) return error;
    net_log_.LogEventWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_RESTART_AFTER_ERROR, error);
    ResetConnectionForResend();
    return OK;
}

// Not a mere question: it narrows next_protocols, may mark QUIC as broken and counts
// uncaused_resends_, so call it just once for an error.
bool HttpNetworkTransaction::MaySendAgainAfter(int error) {
    // Without a stream nothing can have been sent. Once headers have arrived no method is sent
    // again, as the caller may have seen part of the answer. With kUnknown the method decides: a
    // PUT may go out again, a POST may not.
    const RequestFate fate = stream_ ? stream_->FateOfRequest() : RequestFate::kUntouched;
    // An order must not arrive twice.
    if (response_.headers || (fate == RequestFate::kUnknown && !IsIdempotent(request_->method))) return false;
    switch (error) {
        // These five say little about the request itself: on a connection that had served before
        // they lead to a new attempt, which isn't counted, while on a fresh one the error stands.
        case ERR_CONNECTION_RESET:
        case ERR_CONNECTION_CLOSED:
        case ERR_CONNECTION_ABORTED:
        case ERR_SOCKET_NOT_CONNECTED:
        case ERR_EMPTY_RESPONSE:
            // A server closes a connection that was idle for too long, also when a request is on its way.
            return stream_->IsConnectionReused();
        case ERR_HTTP_1_1_REQUIRED:
            server_ssl_settings_.next_protocols = {kProtocolHTTP11};
            break;
        case ERR_PROXY_HTTP_1_1_REQUIRED:
            proxy_ssl_settings_.next_protocols = {kProtocolHTTP11};
            break;
        case ERR_QUIC_PROTOCOL_ERROR:  // the server may have been started anew since the session began
            // Zero means that no resend has been counted yet: a first error just gets a new
            // connection, a later one also marks QUIC as broken.
            if (uncaused_resends_ > 0) GiveUpQuic();
            break;
        case ERR_NETWORK_CHANGED:
        case ERR_QUIC_HANDSHAKE_FAILED:
        case ERR_SPDY_PING_FAILED:
        case ERR_SPDY_SERVER_REFUSED_STREAM:
            break;
        default:
            return false;
    }
    // With kWaited the || skips the increment, so such a resend costs nothing. Otherwise the
    // counter goes 1, 2, 3 and allows the resend, and at 4 the error stands.
    return fate == RequestFate::kWaited || ++uncaused_resends_ <= kMostUncausedResends;
}

/// For this server, and a while.
void HttpNetworkTransaction::GiveUpQuic() {
    HttpServerProperties& properties = session_->http_server_properties();
    for (const AlternativeService& service : properties.FindAlternativeServices(HostPortPairOfURL(request_->url)))
        if (service.protocol == AlternateProtocol::kQUIC) properties.MarkAlternativeBroken(service);
}

// Drops the connection but keeps the TLS settings, the counters and the auth controllers. The
// response headers must go too, or MaySendAgainAfter would refuse each later resend.
void HttpNetworkTransaction::ResetConnectionForResend() {
    if (stream_) stream_->Close(true);
    stream_ = nullptr;
    response_.headers = nullptr;
    request_headers_.RemoveAll();  // there may have to be a tunnel now
    next_state_ = State::kCreateStream;
}

// ---- A server that speaks only old TLS

bool HttpNetworkTransaction::MayLowerTlsVersion(int error) const {
    const uint16_t version = server_ssl_settings_.max_version;
    // Each fallback lowers max_version by one, and here the descent ends: with both limits at
    // 0x303 there is no fallback at all.
    if (version <= server_ssl_settings_.min_version) return false;
    switch (error) {
        case ERR_CONNECTION_CLOSED:
        case ERR_SSL_PROTOCOL_ERROR:
        case ERR_SSL_VERSION_OR_CIPHER_MISMATCH:
            return version >= kTLS10;
        case ERR_CONNECTION_RESET:
        case ERR_SSL_BAD_RECORD_MAC_ALERT:
            return version >= kTLS11;
        default:
            return false;
    }
}

int HttpNetworkTransaction::HandleTlsHandshakeError(int error) {
    ForgetClientCertOnError(error);
    // fallback_error_ starts as this very error, so without an earlier fallback it is returned
    // unchanged.
    if (error == ERR_SSL_INAPPROPRIATE_FALLBACK) return fallback_error_;  // the server could do better: the first error counts

    // The request hasn't gone out yet, so once more does no harm. Often it was the network for a moment, and not the server's TLS.
    const bool was_cut_off = error == ERR_CONNECTION_RESET || error == ERR_CONNECTION_CLOSED;
    // The exchange runs just for a cut-off, so other errors leave the one free attempt unused.
    if (was_cut_off && !std::exchange(has_connected_again_, true)) {
        net_log_.LogEventWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_RESTART_AFTER_ERROR, error);
        ResetConnectionForResend();
        return OK;
    }
    if (!MayLowerTlsVersion(error)) return error;
    net_log_.LogEventWithParameters(NetLogEventType::SSL_VERSION_FALLBACK, [&](NetLogDetailLevel) {
        DictValue parameters;
        parameters.Set("host_and_port", FormatUrlHostAndPort(request_->url));
        parameters.Set("net_error", error);
        parameters.Set("ssl_failure_state", ssl_failure_state_);
        parameters.Set("version_before", int(server_ssl_settings_.max_version));
        parameters.Set("version_after", server_ssl_settings_.max_version - 1);
        return parameters;
    });
    fallback_error_ = error;
    fallback_failure_state_ = ssl_failure_state_;
    --server_ssl_settings_.max_version;
    server_ssl_settings_.version_fallback = true;
    ResetConnectionForResend();
    return OK;
}

// Needs the result as the handshake gave it: HandleTlsHandshakeError replaces
// ERR_SSL_INAPPROPRIATE_FALLBACK by an earlier error, which would be dropped here.
void HttpNetworkTransaction::RecordFallbackMetrics(int result) const {
    if (result != OK && result != ERR_SSL_INAPPROPRIATE_FALLBACK) return;
    const bool is_first_party = IsFirstPartyServiceHost(request_->url.Part(kHost), session_->settings().first_party_domain);
    if (is_first_party) kFirstPartyInappropriate.Add(result != OK);
    if (result != OK) return;

    const SSLSettings& used = server_ssl_settings_;
    // Gives 0 without a fallback, 2 for TLS 1.0 and 3 for TLS 1.1; 1 isn't used.
    const int version = !used.version_fallback ? 0 : used.max_version == kTLS10 ? 2 : used.max_version == kTLS11 ? 3 : 0;
    kFallbackVersion.Add(version);
    if (is_first_party) kFirstPartyFallbackVersion.Add(version);
    if (!used.version_fallback) return;
    kFallbackErrorCode.Add(-fallback_error_);
    kFallbackFailureState.Add(fallback_failure_state_);
}

// ---- A server that asks who we are

void HttpNetworkTransaction::ForgetClientCertOnError(int error) {
    // Without the flag neither a certificate nor the choice of none was offered, so the error must
    // have another cause and the cache stays as it is.
    if (server_ssl_settings_.send_client_cert && (error == ERR_SSL_PROTOCOL_ERROR || IsClientCertificateFailure(error)))
        session_->client_cert_cache().Remove(HostPortPairOfURL(request_->url));
}

int HttpNetworkTransaction::HandleClientCertRequest(int error) {
    if (stream_) {  // it asked in the middle of a connection, and a new one is needed anyway
        stream_->Close(true);
        ReplaceStream(nullptr);
    }
    stream_request_ = nullptr;
    const SSLCertRequestInfo& request = *response_.client_cert_request;
    X509CertificateRef certificate;
    // A miss means that no choice is remembered, so the error goes to the caller, who can answer
    // with RetryWithClientCert.
    if (!session_->client_cert_cache().Lookup(request.host_and_port, certificate)) return error;
    // A null entry is the remembered choice to send none and skips this check, and so does an
    // empty list of authorities.
    if (certificate && !request.cert_authorities.empty() && !certificate->IsIssuedByEncoded(request.cert_authorities)) return error;
    UseClientCert(std::move(certificate));
    return OK;
}

/// Or none, which is an answer, too.
void HttpNetworkTransaction::UseClientCert(X509CertificateRef certificate) {
    SSLSettings& settings = response_.client_cert_request->is_proxy ? proxy_ssl_settings_ : server_ssl_settings_;
    settings.send_client_cert = true;
    settings.client_cert = std::move(certificate);
    ResetForRestart();
    next_state_ = State::kCreateStream;
}

}  // namespace net
