#pragma once
#include <string_view>

/// What every party to secure messages and offline codes must have alike. None of it is secret.
namespace dulm::secure_constants {

/// Of every key that is derived for a scheme, and in front of all that a private key signs.
inline constexpr std::string_view salt =
    "\x5d\xc1\x27\x9e\x74\x0b\xe8\x36\xaf\x52\x19\xd4\x6c\x83\xf0\x4a\x2e\xb7\x95\x61\x08\xdb\x3f\xc6\x7a\x14\xe9\x50\x8d\x23\xbc\x47";
static_assert(salt.size() == 32);

// Each ends in its scheme's number on the wire.
inline constexpr std::string_view encryptionInfo = "cipher/2";
inline constexpr std::string_view signingInfo = "mac/1";

inline constexpr std::string_view offlineCodeSaltLabel = "DulmOfflineCodes";  // its SHA-256 is the salt
inline constexpr std::string_view offlineCodeInfo = "codes";

}  // namespace dulm::secure_constants
