#pragma once
#include <openssl/evp.h>

#include <memory>
#include <string_view>

/// For the core's own files: OpenSSL's objects with an owner.
namespace dulm::sm {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

inline const unsigned char* unsignedBytes(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

}  // namespace dulm::sm
