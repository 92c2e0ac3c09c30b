/*
 * Gives the process one NSS socket with settled defaults, from which other sockets copy their
 * cipher suites and order. IsOfferedByDefault picks the suites, CipherSuitesByPreference orders
 * them for the processor at hand, and both feed the model socket. NSS must be initialized before
 * its defaults are changed, and the defaults must be changed before the model is made, since a new
 * socket takes them over at that moment.
 */
#include "net/ssl/nss/ssl_library.h"

#include <nss.h>
#include <pk11pub.h>
#include <sslexp.h>
#include <sslproto.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "net/crypto/nss_pointers.h"
#include "net/crypto/nss_util.h"
#include "net/ssl/nss/memio.h"
#include "net/ssl/ssl_settings.h"

namespace net {

uint16_t MaxSupportedTLSVersion() {
    InitializeNSSOnce();
    const NSSSlot slot(PK11_GetInternalSlot());
    return PK11_DoesMechanism(slot.get(), CKM_NSS_TLS_MASTER_KEY_DERIVE_DH_SHA256) ? kTLS12 : kTLS11;
}

}  // namespace net

namespace net::ssl {

static bool IsOfferedByDefault(const SSLCipherSuiteInfo& suite) {
    // ECDH and ECDHE share one keaType in NSS, so the name has to tell them apart. 3DES passes
    // with plain RSA key exchange alone.
    return suite.effectiveKeyBits >= 80 && suite.symCipher != ssl_calg_camellia && suite.symCipher != ssl_calg_seed &&
           suite.symCipher != ssl_calg_rc4 && suite.authAlgorithm != ssl_auth_dsa &&
           (suite.symCipher != ssl_calg_3des || suite.keaType == ssl_kea_rsa) && suite.macAlgorithm != ssl_hmac_sha256 &&
           suite.macAlgorithm != ssl_hmac_sha384 && !suite.nonStandard && std::string_view(suite.keaTypeName) != "ECDH";
}

/// Without help from the processor, AES is slow and leaks through its timing.
std::vector<uint16_t> CipherSuitesByPreference(const ProcessorInfo& processor) {
    std::vector<uint16_t> order{TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256, TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256,
                                TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256, TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256,
                                TLS_DHE_RSA_WITH_AES_128_GCM_SHA256};
    // The rotation by 2 puts the three AES-GCM suites first and the two ChaCha20 ones in places
    // four and five.
    if (processor.has_aesni && processor.has_avx) std::rotate(order.begin(), order.begin() + 2, order.end());
    ForEachImplementedCipherSuite([&](const SSLCipherSuiteInfo& suite) {
        // The search keeps the five suites above from being listed twice; the others follow in
        // NSS's own order.
        if (IsOfferedByDefault(suite) && std::find(order.begin(), order.end(), suite.cipherSuite) == order.end())
            order.push_back(suite.cipherSuite);
    });
    return order;
}

static PRFileDesc* MakeModelSocket() {
    InitializeNSSOnce();
    NSS_SetDomesticPolicy();
    ForEachImplementedCipherSuite(
        [](const SSLCipherSuiteInfo& suite) { SSL_CipherPrefSetDefault(suite.cipherSuite, IsOfferedByDefault(suite)); });
    SSL_OptionSetDefault(SSL_SECURITY, PR_TRUE);

    // The model carries no bytes, so the smallest buffers will do.
    PRFileDesc* layer = CreateMemioLayer(1, 1);
    if (!layer) return nullptr;
    PRFileDesc* socket = SSL_ImportFD(nullptr, layer);
    const std::vector<uint16_t> order = CipherSuitesByPreference(ProbeProcessor());
    if (socket && SSL_CipherSuiteOrderSet(socket, order.data(), uint16_t(order.size())) == SECSuccess) return socket;
    // NSPR keeps the caller's pointer on top of the stack, so this closes the TLS layer too if it
    // was pushed.
    PR_Close(layer);
    return nullptr;
}

PRFileDesc* GetTLSModelSocket() {
    // Made once, even if threads race for it; a null result is kept as well and not tried again.
    static PRFileDesc* const model = MakeModelSocket();
    return model;
}

std::optional<SSLCipherSuiteInfo> GetCipherSuiteInfo(uint16_t suite) {
    SSLCipherSuiteInfo info;
    if (SSL_GetCipherSuiteInfo(suite, &info, sizeof info) != SECSuccess) return std::nullopt;
    return info;
}

void ForEachImplementedCipherSuite(const std::function<void(const SSLCipherSuiteInfo&)>& call) {
    const uint16_t* suites = SSL_GetImplementedCiphers();
    std::for_each(suites, suites + SSL_GetNumImplementedCiphers(), [&](uint16_t suite) {
        if (const auto info = GetCipherSuiteInfo(suite)) call(*info);
    });
}

bool SupportsHTTP2Ciphers() {
    return PK11_TokenExists(CKM_AES_GCM) && (PK11_TokenExists(CKM_DH_PKCS_DERIVE) || PK11_TokenExists(CKM_ECDH1_DERIVE));
}

void ClearTLSSessionCache() {
    // Before NSS is initialized there is no session to forget, and asking must not start it.
    if (NSS_IsInitialized()) SSL_ClearSessionCache();
}

}  // namespace net::ssl
