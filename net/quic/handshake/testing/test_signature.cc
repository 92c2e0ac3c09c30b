/*
 * Signs a labelled configuration with SHA-256 and the given key, so that tests can play the
 * server.
 */
#include "net/quic/handshake/testing/test_signature.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <memory>

namespace net {

std::string SignServerConfigForTest(const std::string& labelled_config, EVP_PKEY* key, bool pads_as_pss) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Belongs to the context, so it isn't freed here.
    EVP_PKEY_CTX* options = nullptr;
    EVP_DigestSignInit(context.get(), &options, EVP_sha256(), nullptr, key);
    if (EVP_PKEY_get_base_id(key) == EVP_PKEY_RSA && pads_as_pss) {
        EVP_PKEY_CTX_set_rsa_padding(options, RSA_PKCS1_PSS_PADDING);
        EVP_PKEY_CTX_set_rsa_pss_saltlen(options, 32);
    }
    // This size is only an upper bound: ECDSA signatures vary in length, so the result is cut to
    // what was written.
    std::string signature(size_t(EVP_PKEY_get_size(key)), '\0');
    size_t size = signature.size();
    EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size,
                   reinterpret_cast<const unsigned char*>(labelled_config.data()), labelled_config.size());
    return signature.substr(0, size);
}

}  // namespace net
