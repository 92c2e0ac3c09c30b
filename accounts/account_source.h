#pragma once
#include <cstdint>

namespace dulm {

/// Why the current account changes. Analytics knows the numbers.
enum class JEUAccountSource : int32_t {
    PairingFlow = 0,
    AuthenticationDialog = 1,
    HomePage = 2,
    WebView = 3,
    Settings = 4,
    AccountPrompt = 5,
    ExternalAuthentication = 6,
    AutoSignIn = 7,
    IdentityRemoved = 8,
    InvalidGrant = 9,
    Tests = 10,
};

}  // namespace dulm
