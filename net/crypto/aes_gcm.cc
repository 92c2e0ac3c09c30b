/*
 * Encrypts and decrypts with AES-128 in GCM mode through NSS. A caller imports the raw key once
 * and passes it to either function; both go through one template that builds the parameters and
 * sizes the output. Failure gives a null key or no value.
 */
#include "net/crypto/aes_gcm.h"

#include "net/crypto/nss_util.h"

namespace net {

// NSS takes pointers to non-const even for input. The result is valid only as long as the bytes it
// was made from.
static unsigned char* BytesForNSS(std::string_view bytes) { return reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data())); }

NSSSymmetricKey ImportAES128Key(std::string_view key) {
    InitializeNSSOnce();
    const NSSSlot slot(PK11_GetInternalSlot());
    SECItem item = NSSItemOver(key);
    // Any length but 16 bytes gives a null key.
    if (!slot || key.size() != 16) return nullptr;
    return NSSSymmetricKey(PK11_ImportSymKey(slot.get(), CKM_AES_GCM, PK11_OriginUnwrap, CKA_ENCRYPT, &item, nullptr));
}

/// Encrypting and decrypting differ only in the function.
template <auto transform>
static std::optional<std::string> TransformWithGCM(PK11SymKey* key, const GCMParameters& parameters, std::string_view input) {
    // NSS wants these sizes in bits: a 16-byte tag is passed as 128.
    CK_GCM_PARAMS_V3 gcm{BytesForNSS(parameters.nonce),           parameters.nonce.size(),           parameters.nonce.size() * 8,
                         BytesForNSS(parameters.additional_data), parameters.additional_data.size(), parameters.tag_size * 8};
    SECItem item = NSSItemOver({reinterpret_cast<const char*>(&gcm), sizeof gcm});
    // Room for the larger result, that of encrypting. With a 16-byte tag, 4 bytes become 20;
    // decrypting those 20 reserves 36, and the resize below cuts it to 4.
    std::string output(input.size() + parameters.tag_size, '\0');
    unsigned length = 0;
    if (transform(key, CKM_AES_GCM, &item, BytesForNSS(output), &length, unsigned(output.size()), BytesForNSS(input),
                  unsigned(input.size())) != SECSuccess)
        return std::nullopt;
    output.resize(length);
    return output;
}

std::optional<std::string> AES128GCMEncrypt(PK11SymKey* key, const GCMParameters& parameters, std::string_view plain) {
    return TransformWithGCM<PK11_Encrypt>(key, parameters, plain);
}

// Expects the tag at the end of the input, where encrypting puts it. If it doesn't match, there is
// no value rather than a partial text.
std::optional<std::string> AES128GCMDecrypt(PK11SymKey* key, const GCMParameters& parameters, std::string_view sealed) {
    return TransformWithGCM<PK11_Decrypt>(key, parameters, sealed);
}

}  // namespace net
