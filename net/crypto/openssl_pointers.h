#pragma once
#include <openssl/ocsp.h>
#include <openssl/x509v3.h>

#include <memory>
#include <string>

// Owners of what OpenSSL hands out.

namespace net {

template <auto release>
struct OpenSSLReleaser {
    void operator()(auto* object) const { release(object); }
};
template <class T, auto release>
using OpenSSLPointer = std::unique_ptr<T, OpenSSLReleaser<release>>;

using X509Pointer = OpenSSLPointer<X509, X509_free>;
using X509Store = OpenSSLPointer<X509_STORE, X509_STORE_free>;
/// Owns the list, not what is in it.
using X509Stack = OpenSSLPointer<STACK_OF(X509), [](STACK_OF(X509) * stack) { sk_X509_free(stack); }>;

/// Null for what is no certificate.
inline X509Pointer X509FromDER(const std::string& der) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(der.data());
    return X509Pointer(d2i_X509(nullptr, &bytes, long(der.size())));
}

}  // namespace net
