/*
 * Translates error numbers between NSS with NSPR and the network stack, and builds the event log's
 * entries for them. Each direction searches its own constant table from the top and has a fallback
 * for numbers that aren't listed, so a caller gets some error for any failure. The tables aren't
 * inverses: ERR_CONNECTION_TIMED_OUT becomes PR_IO_TIMEOUT_ERROR on the way to NSS and comes back
 * as ERR_TIMED_OUT.
 */
#include "net/ssl/nss/ssl_errors.h"

#include <prerror.h>
#include <secerr.h>
#include <sslerr.h>

#include "net/runtime/logging.h"

namespace net::ssl {

// Several NSS errors may share one net error, but an NSS error should have a single row, since the
// first match wins. PR_WOULD_BLOCK_ERROR is no failure: as ERR_IO_PENDING it tells the caller to
// wait.
constexpr struct {
    int nss_error;
    NetError net_error;
} kFromNSS[] = {
    {SSL_ERROR_NO_CYPHER_OVERLAP, ERR_SSL_VERSION_OR_CIPHER_MISMATCH},
    {SSL_ERROR_UNSUPPORTED_VERSION, ERR_SSL_VERSION_OR_CIPHER_MISMATCH},
    {SSL_ERROR_WRONG_CERTIFICATE, ERR_SSL_SERVER_CERT_CHANGED},
    {SSL_ERROR_BAD_MAC_ALERT, ERR_SSL_BAD_RECORD_MAC_ALERT},
    {SSL_ERROR_SSL_DISABLED, ERR_NO_SSL_VERSIONS_ENABLED},
    {SSL_ERROR_HANDSHAKE_UNEXPECTED_ALERT, ERR_SSL_PROTOCOL_ERROR},
    {SSL_ERROR_DECOMPRESSION_FAILURE_ALERT, ERR_SSL_DECOMPRESSION_FAILURE_ALERT},
    {SSL_ERROR_HANDSHAKE_FAILURE_ALERT, ERR_SSL_PROTOCOL_ERROR},
    {SSL_ERROR_ILLEGAL_PARAMETER_ALERT, ERR_SSL_PROTOCOL_ERROR},
    {SSL_ERROR_SIGN_HASHES_FAILURE, ERR_SSL_CLIENT_AUTH_SIGNATURE_FAILED},
    {SSL_ERROR_EXTRACT_PUBLIC_KEY_FAILURE, ERR_SSL_BAD_PEER_PUBLIC_KEY},
    {SSL_ERROR_HANDSHAKE_NOT_COMPLETED, ERR_SSL_HANDSHAKE_NOT_COMPLETED},
    {SSL_ERROR_DECRYPT_ERROR_ALERT, ERR_SSL_DECRYPT_ERROR_ALERT},
    {SSL_ERROR_PROTOCOL_VERSION_ALERT, ERR_SSL_VERSION_OR_CIPHER_MISMATCH},
    {SSL_ERROR_UNRECOGNIZED_NAME_ALERT, ERR_SSL_UNRECOGNIZED_NAME_ALERT},
    {SSL_ERROR_WEAK_SERVER_EPHEMERAL_DH_KEY, ERR_SSL_WEAK_SERVER_EPHEMERAL_DH_KEY},
    {SSL_ERROR_INAPPROPRIATE_FALLBACK_ALERT, ERR_SSL_INAPPROPRIATE_FALLBACK},
    {SEC_ERROR_LIBRARY_FAILURE, ERR_UNEXPECTED},
    {SEC_ERROR_INVALID_ARGS, ERR_INVALID_ARGUMENT},
    {SEC_ERROR_BAD_DER, ERR_SSL_BAD_PEER_PUBLIC_KEY},
    {SEC_ERROR_BAD_SIGNATURE, ERR_SSL_PROTOCOL_ERROR},
    {SEC_ERROR_BAD_KEY, ERR_SSL_BAD_PEER_PUBLIC_KEY},
    {SEC_ERROR_NO_MEMORY, ERR_OUT_OF_MEMORY},
    {SEC_ERROR_NO_KEY, ERR_SSL_CLIENT_AUTH_CERT_NO_PRIVATE_KEY},
    {SEC_ERROR_INVALID_KEY, ERR_SSL_CLIENT_AUTH_SIGNATURE_FAILED},
    {SEC_ERROR_UNSUPPORTED_KEYALG, ERR_SSL_BAD_PEER_PUBLIC_KEY},
    {SEC_ERROR_EXTRA_INPUT, ERR_SSL_BAD_PEER_PUBLIC_KEY},
    {PR_WOULD_BLOCK_ERROR, ERR_IO_PENDING},
    {PR_NOT_IMPLEMENTED_ERROR, ERR_NOT_IMPLEMENTED},
    {PR_IO_TIMEOUT_ERROR, ERR_TIMED_OUT},
    {PR_INVALID_ARGUMENT_ERROR, ERR_INVALID_ARGUMENT},
    {PR_ADDRESS_NOT_AVAILABLE_ERROR, ERR_ADDRESS_INVALID},
    {PR_ADDRESS_NOT_SUPPORTED_ERROR, ERR_ACCESS_DENIED},
    {PR_CONNECT_REFUSED_ERROR, ERR_CONNECTION_REFUSED},
    {PR_NETWORK_UNREACHABLE_ERROR, ERR_ADDRESS_UNREACHABLE},
    {PR_NOT_CONNECTED_ERROR, ERR_SOCKET_NOT_CONNECTED},
    {PR_NO_ACCESS_RIGHTS_ERROR, ERR_ACCESS_DENIED},
    {PR_CONNECT_RESET_ERROR, ERR_CONNECTION_RESET},
    {PR_NETWORK_DOWN_ERROR, ERR_NETWORK_CHANGED},
    {PR_END_OF_FILE_ERROR, ERR_CONNECTION_CLOSED},
    {PR_CONNECT_ABORTED_ERROR, ERR_CONNECTION_ABORTED},
    {PR_HOST_UNREACHABLE_ERROR, ERR_ADDRESS_UNREACHABLE},
};

// Distinct net errors can merge here, as both ERR_NETWORK_ACCESS_DENIED and ERR_ACCESS_DENIED
// become PR_NO_ACCESS_RIGHTS_ERROR. ERR_NAME_NOT_RESOLVED has no way back: its NSPR number isn't
// in kFromNSS and would return as ERR_FAILED.
constexpr struct {
    NetError net_error;
    int nspr_error;
} kToNSPR[] = {
    {ERR_NETWORK_ACCESS_DENIED, PR_NO_ACCESS_RIGHTS_ERROR},
    {ERR_CONNECTION_TIMED_OUT, PR_IO_TIMEOUT_ERROR},
    {ERR_ADDRESS_UNREACHABLE, PR_HOST_UNREACHABLE_ERROR},
    {ERR_ADDRESS_INVALID, PR_ADDRESS_NOT_AVAILABLE_ERROR},
    {ERR_INTERNET_DISCONNECTED, PR_NETWORK_UNREACHABLE_ERROR},
    {ERR_NAME_NOT_RESOLVED, PR_DIRECTORY_LOOKUP_ERROR},
    {ERR_CONNECTION_ABORTED, PR_CONNECT_ABORTED_ERROR},
    {ERR_CONNECTION_REFUSED, PR_CONNECT_REFUSED_ERROR},
    {ERR_CONNECTION_RESET, PR_CONNECT_RESET_ERROR},
    {ERR_NETWORK_CHANGED, PR_NETWORK_DOWN_ERROR},
    {ERR_SOCKET_NOT_CONNECTED, PR_NOT_CONNECTED_ERROR},
    {ERR_NOT_IMPLEMENTED, PR_NOT_IMPLEMENTED_ERROR},
    {ERR_ACCESS_DENIED, PR_NO_ACCESS_RIGHTS_ERROR},
    {ERR_TIMED_OUT, PR_IO_TIMEOUT_ERROR},
    {ERR_IO_PENDING, PR_WOULD_BLOCK_ERROR},
};

// Never answers OK: even 0, which is in neither the table nor the TLS range, becomes ERR_FAILED.
// So call it only once something has failed.
NetError MapNSSErrorToNetError(int nss_error) {
    for (const auto& known : kFromNSS) {
        if (known.nss_error != nss_error) continue;
        // Two NSS errors lead to this one, so the log keeps the original number, and the operating
        // system's error with it.
        if (known.net_error == ERR_SSL_CLIENT_AUTH_SIGNATURE_FAILED)
            LogRecord(kLogError) << "ERR_SSL_CLIENT_AUTH_SIGNATURE_FAILED: NSS error " << nss_error << ", OS error " << PR_GetOSError();
        return known.net_error;
    }
    // The range includes SSL_ERROR_BASE and excludes SSL_ERROR_LIMIT. An unlisted number inside it
    // is at least known to come from TLS, which gives the more telling ERR_SSL_PROTOCOL_ERROR.
    const bool is_tls_error = nss_error >= SSL_ERROR_BASE && nss_error < SSL_ERROR_LIMIT;
    // Null for a number that NSPR has no name for, and a null pointer must not reach the stream.
    const char* name = PR_ErrorToName(nss_error);
    LogRecord(kLogWarning) << (is_tls_error ? "Unknown SSL error " : "Unknown error ") << nss_error << " (" << (name ? name : "") << ")"
                           << " mapped to net::" << (is_tls_error ? "ERR_SSL_PROTOCOL_ERROR" : "ERR_FAILED");
    return is_tls_error ? ERR_SSL_PROTOCOL_ERROR : ERR_FAILED;
}

// None of these alerts has a row in kFromNSS, so the plain mapping would turn them into
// ERR_SSL_PROTOCOL_ERROR and hide that the client's certificate was turned down.
NetError MapNSSClientFailure(int nss_error) {
    switch (nss_error) {
        case SSL_ERROR_BAD_CERT_ALERT:
        case SSL_ERROR_REVOKED_CERT_ALERT:
        case SSL_ERROR_EXPIRED_CERT_ALERT:
        case SSL_ERROR_UNSUPPORTED_CERT_ALERT:
        case SSL_ERROR_CERTIFICATE_UNKNOWN_ALERT:
        case SSL_ERROR_UNKNOWN_CA_ALERT:
        case SSL_ERROR_ACCESS_DENIED_ALERT:
            return ERR_BAD_SSL_CLIENT_AUTH_CERT;
        default:
            return MapNSSErrorToNetError(nss_error);
    }
}

int MapErrorToNSS(int result) {
    // NSPR's errors are negative as well, so the sign still separates counts from errors
    // afterwards: 512 stays 512, 0 stays the end of the stream, and ERR_IO_PENDING becomes
    // PR_WOULD_BLOCK_ERROR.
    if (result >= 0) return result;
    for (const auto& known : kToNSPR)
        if (known.net_error == result) return known.nspr_error;
    LogRecord(kLogWarning) << "MapErrorToNSS " << result << " mapped to PR_UNKNOWN_ERROR";
    return PR_UNKNOWN_ERROR;
}

DictValue NetLogSSLErrorParams(int net_error, int nss_error) {
    DictValue parameters;
    parameters.Set("net_error", net_error);
    // 0 means that NSS had no part in the failure, so the entry is left out.
    if (nss_error != 0) parameters.Set("ssl_lib_error", nss_error);
    return parameters;
}

DictValue NetLogNSSFunctionFailureParams(const std::string& function, const std::string& param, int nss_error) {
    DictValue parameters;
    parameters.Set("function", function);
    if (!param.empty()) parameters.Set("param", param);
    parameters.Set("ssl_lib_error", nss_error);
    return parameters;
}

void LogNSSFunctionFailure(const BoundNetLog& net_log, const std::string& function, const std::string& param) {
    // Read first, before another call on this thread can replace it. For the same reason this
    // function has to be called right after the one that failed.
    const int nss_error = PR_GetError();
    net_log.LogEventWithParameters(NetLogEventType::SSL_NSS_ERROR,
                                   [&](NetLogDetailLevel) { return NetLogNSSFunctionFailureParams(function, param, nss_error); });
}

}  // namespace net::ssl
