#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "net/crypto/nss_pointers.h"

namespace net {

using NSSSymmetricKey = NSSPointer<PK11SymKey, PK11_FreeSymKey>;
NSSSymmetricKey ImportAES128Key(std::string_view key);  // 16 bytes

/// What AES-GCM is told besides the key. Never twice the same nonce with one key.
struct GCMParameters {
    std::string_view nonce;
    std::string_view additional_data;  // is vouched for, but not encrypted
    size_t tag_size = 16;
};
// The tag stands behind the encrypted bytes.
std::optional<std::string> AES128GCMEncrypt(PK11SymKey* key, const GCMParameters& parameters, std::string_view plain);
std::optional<std::string> AES128GCMDecrypt(PK11SymKey* key, const GCMParameters& parameters, std::string_view sealed);

}  // namespace net
