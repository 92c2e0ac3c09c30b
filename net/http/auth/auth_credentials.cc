#include "net/http/auth/auth_credentials.h"

namespace net {

void AuthCredentials::Zap() {
    // Volatile, because a compiler may leave out writes to what nobody reads again.
    for (volatile char16_t& unit : password) unit = 0;
}

}  // namespace net
