/*
 * Verifies a signature over data that arrives in pieces: a Begin function, then Update as often as
 * needed, then Finish. Begin leaves both hashing and checking to an NSS verify context, while
 * BeginRSAPSS only hashes and has the digest checked at the end. Whichever context is set tells
 * Update and Finish which way to go. Finish clears everything, so the object can begin again.
 */
#include "net/crypto/signature_verifier.h"

#include <secerr.h>

#include "net/crypto/nss_util.h"

namespace net {

// Null when the bytes don't decode or hold no usable key. The extracted key stands on its own, so
// info may go.
static NSSPublicKey PublicKeyOfInfo(std::string_view der) {
    const SECItem item = NSSItemOver(der);
    const NSSPublicKeyInfo info(SECKEY_DecodeDERSubjectPublicKeyInfo(&item));
    return NSSPublicKey(info ? SECKEY_ExtractPublicKey(info.get()) : nullptr);
}

bool SignatureVerifier::Begin(std::string_view signature_algorithm, std::string_view signature, std::string_view public_key_info) {
    if (IsUnderWay()) return false;
    InitializeNSSOnce();
    signature_ = signature;
    const NSSPublicKey key = PublicKeyOfInfo(public_key_info);
    if (!key) return false;
    const NSSArena arena = NewNSSArena();
    SECAlgorithmID algorithm{};
    const SECItem der = NSSItemOver(signature_algorithm);
    if (SEC_QuickDERDecodeItem(arena.get(), &algorithm, SEC_ASN1_GET(SECOID_AlgorithmIDTemplate), &der) != SECSuccess) return false;
    const SECItem signature_item = NSSItemOver(signature_);
    context_.reset(VFY_CreateContextWithAlgorithmID(key.get(), &signature_item, &algorithm, nullptr, nullptr));
    if (context_ && VFY_Begin(context_.get()) == SECSuccess) return true;
    // A context that was made but couldn't begin must not stay, or Update would feed it.
    Reset();
    return false;
}

bool SignatureVerifier::BeginRSAPSS(HashAlgorithm hash, HashAlgorithm mask_hash, uint32_t salt_length, std::string_view signature,
                                    std::string_view public_key_info) {
    if (IsUnderWay()) return false;
    InitializeNSSOnce();
    signature_ = signature;
    hash_ = hash;
    mask_hash_ = mask_hash;
    salt_length_ = salt_length;
    public_key_ = PublicKeyOfInfo(public_key_info);
    if (!public_key_) return false;
    hash_context_.reset(HASH_Create(hash == SHA1 ? HASH_AlgSHA1 : HASH_AlgSHA256));
    if (!hash_context_) return false;
    HASH_Begin(hash_context_.get());
    return true;
}

void SignatureVerifier::Update(std::string_view data) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(data.data());
    if (context_)
        VFY_Update(context_.get(), bytes, unsigned(data.size()));
    else if (hash_context_)
        HASH_Update(hash_context_.get(), bytes, unsigned(data.size()));
}

bool SignatureVerifier::Finish() {
    // With neither context set this is false, as after an earlier Finish.
    const bool is_valid = context_ ? VFY_End(context_.get()) == SECSuccess : hash_context_ && FinishRSAPSS();
    Reset();
    return is_valid;
}

bool SignatureVerifier::FinishRSAPSS() {
    // 20 bytes for SHA-1 and 32 for SHA-256.
    std::string digest(HASH_ResultLenContext(hash_context_.get()), '\0');
    unsigned length = 0;
    HASH_End(hash_context_.get(), reinterpret_cast<unsigned char*>(digest.data()), &length, unsigned(digest.size()));
    // An RSA signature is exactly as long as the modulus, so for a 1024-bit key anything but 128
    // bytes is refused here, with the error set by hand.
    if (signature_.size() != SECKEY_PublicKeyStrength(public_key_.get())) {
        PORT_SetError(SEC_ERROR_BAD_SIGNATURE);
        return false;
    }
    // The mechanism takes this struct as raw bytes, and the item below merely points at it, so it
    // must live until the call returns.
    CK_RSA_PKCS_PSS_PARAMS parameters{hash_ == SHA1 ? CKM_SHA_1 : CKM_SHA256,
                                      CK_RSA_PKCS_MGF_TYPE(mask_hash_ == SHA1 ? CKG_MGF1_SHA1 : CKG_MGF1_SHA256), salt_length_};
    const SECItem parameter_item = NSSItemOver({reinterpret_cast<const char*>(&parameters), sizeof parameters});
    const SECItem signature_item = NSSItemOver(signature_), digest_item = NSSItemOver(digest);
    return PK11_VerifyWithMechanism(public_key_.get(), CKM_RSA_PKCS_PSS, &parameter_item, &signature_item, &digest_item, nullptr) ==
           SECSuccess;
}

void SignatureVerifier::Reset() {
    context_.reset();
    hash_context_.reset();
    public_key_.reset();
    signature_.clear();
}

}  // namespace net
