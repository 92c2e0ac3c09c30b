#pragma once
#include <string>
#include <vector>

#include "net/cert/cert_verifier.h"
#include "net/cert/ct/cert_policy_enforcer.h"
#include "net/socket/socket.h"
#include "net/ssl/ssl_info.h"
#include "net/ssl/ssl_settings.h"

namespace net {

class ChannelIDService;

/// What is known of a host's public keys before anybody connects to it.
class PublicKeyPins {
public:
    virtual ~PublicKeyPins() = default;
    /// False when the host has pins and none is among the chain's keys; then it says why.
    virtual bool VerifyPublicKeyPins(const std::string& host, bool is_issued_by_known_root, const HashValueVector& hashes,
                                     std::string& failure_log) = 0;
};

/// Whom a TLS socket asks. They outlive it, and all but the first may be null.
struct SSLClientSocketContext {
    CertVerifier* cert_verifier = nullptr;
    ChannelIDService* channel_id_service = nullptr;
    PublicKeyPins* transport_security_state = nullptr;
    CTVerifier* cert_transparency_verifier = nullptr;
    CertPolicyEnforcer* cert_policy_enforcer = nullptr;
    std::string ssl_session_cache_shard;  // sockets with other shards never resume each other's sessions
};

/// A socket whose certificate is in error has connected all the same, with that error: this says whether to go on with it.
bool IgnoreCertError(int result, int load_flags);

/// As the TLS extension has them: each name after its length.
std::string EncodeProtocolList(const std::vector<NextProtocol>& protocols, bool allow_http2);

}  // namespace net
