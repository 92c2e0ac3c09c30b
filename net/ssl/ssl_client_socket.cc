/*
 * Decides whether a connect result may be used despite a certificate error, and builds the
 * length-prefixed protocol list for the handshake.
 */
#include "net/ssl/ssl_client_socket.h"

#include "net/base/load_flags.h"

namespace net {

bool IgnoreCertError(int result, int load_flags) {
    return result == OK || ((load_flags & LOAD_IGNORE_ALL_CERT_ERRORS) && IsCertificateError(result));
}

std::string EncodeProtocolList(const std::vector<NextProtocol>& protocols, bool allow_http2) {
    std::string encoded;
    for (const NextProtocol protocol : protocols) {
        // Relies on the enum's order: what lies between the two bounds counts as HTTP/2.
        if (!allow_http2 && protocol >= kProtocolHTTP2Draft14 && protocol <= kProtocolHTTP2) continue;
        const std::string_view name = NextProtocolName(protocol);
        encoded += char(name.size());
        encoded += name;
    }
    return encoded;
}

}  // namespace net
