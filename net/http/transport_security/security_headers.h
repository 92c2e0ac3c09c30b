#pragma once
#include <string_view>

#include "net/cert/hash_value.h"
#include "net/runtime/time.h"

// The two headers by which a server asks for more safety from now on. One that isn't valid as a whole is ignored: the parsers are then
// false, and leave their output alone.

namespace net {

struct StrictTransportSecurity {
    Duration max_age;  // at most a year
    bool include_subdomains = false;
};
/// "max-age=31536000; includeSubDomains"
bool ParseStrictTransportSecurityHeader(std::string_view text, StrictTransportSecurity& result);

struct PublicKeyPinning {
    Duration max_age;
    bool include_subdomains = false;
    HashValueVector pins;
};
/// `max-age=600; pin-sha256="..."; pin-sha256="..."`. One pin has to be among the keys of the connection's chain, or the host would lock
/// itself out; another one not, so that it has a key left when it loses that one.
bool ParsePublicKeyPinsHeader(std::string_view text, const HashValueVector& chain_hashes, PublicKeyPinning& result);

}  // namespace net
