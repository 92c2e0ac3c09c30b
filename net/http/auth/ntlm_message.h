#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "net/http/auth/auth_credentials.h"

// The messages of NTLM, in its first version: the client greets, the server challenges, and the client answers with what only the password
// can turn the challenge into. The password's older and weaker digest is never sent.

namespace net {

struct NtlmIdentity {
    std::u16string domain;
    AuthCredentials credentials;  // without the domain
};

/// Without a message from the server, the greeting. ERR_UNEXPECTED when the message is no challenge, or when there is no host name.
int GetNextNtlmToken(const std::optional<std::string>& server_message, const NtlmIdentity& identity, std::string_view host_name,
                     std::string_view client_nonce, std::string& token);
constexpr size_t kNtlmNonceSize = 8;

/// 24 bytes, from the password's digest and 8 bytes of challenge.
std::string NtlmChallengeResponse(std::string_view hash, std::string_view challenge);
/// The 8 bytes that DES wants for a key of 56 bits: each with a bit that makes its number of ones odd.
std::string ExpandDesKey(std::string_view seven_bytes);

}  // namespace net
