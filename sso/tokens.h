#pragma once
#include "platform/base/date.h"
#include "sso/utilities.h"

namespace dulm {

struct SSOAccessToken {
    std::string token;
    Date expirationDate;  // a little before the server's
};

/// For another client to trade for tokens of its own. One of the two may be empty.
struct SSOAuthorizationCode {
    std::string code, consent;
};

}  // namespace dulm
