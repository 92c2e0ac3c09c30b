#pragma once
#include <cryptohi.h>
#include <sechash.h>

#include <string>
#include <string_view>

#include "net/crypto/nss_pointers.h"

namespace net {

/// Tells whether data that comes piece by piece was signed with a key. For one thread at a time.
///
///     if (!verifier.Begin(algorithm, signature, public_key_info)) return false;
///     verifier.Update(data);
///     return verifier.Finish();
class SignatureVerifier {
public:
    enum HashAlgorithm { SHA1, SHA256 };

    // False for what can't be checked, and while a verification is under way, which goes on. Algorithm and key are in DER form.
    bool Begin(std::string_view signature_algorithm, std::string_view signature, std::string_view public_key_info);
    bool BeginRSAPSS(HashAlgorithm hash, HashAlgorithm mask_hash, uint32_t salt_length, std::string_view signature,
                     std::string_view public_key_info);
    void Update(std::string_view data);
    bool Finish();
    void Reset();

private:
    bool IsUnderWay() const { return context_ || hash_context_; }
    bool FinishRSAPSS();

    std::string signature_;
    struct DestroyContext {
        void operator()(VFYContext* context) const { VFY_DestroyContext(context, PR_TRUE); }
    };
    std::unique_ptr<VFYContext, DestroyContext> context_;
    // For RSA-PSS.
    HashAlgorithm hash_ = SHA1, mask_hash_ = SHA1;
    uint32_t salt_length_ = 0;
    NSSPublicKey public_key_;
    NSSPointer<HASHContext, HASH_Destroy> hash_context_;
};

}  // namespace net
