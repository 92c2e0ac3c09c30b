#pragma once
#include <string>

#include "net/base/host_port_pair.h"

namespace net {

struct AuthCredentials {
    std::u16string username, password;

    void Zap();  // writes zeros over the password, which keeps its length
    friend bool operator==(const AuthCredentials&, const AuthCredentials&) = default;
};

/// Who asks for credentials, and for what: to be shown to the user.
struct AuthChallengeInfo {
    bool is_proxy = false;
    HostPortPair challenger;
    std::string scheme;  // in lower case
    std::string realm;
    friend bool operator==(const AuthChallengeInfo&, const AuthChallengeInfo&) = default;
};

}  // namespace net
