/*
 * Creates, imports, copies, exports and signs with P-256 key pairs held by NSS. Generate and
 * ImportEncrypted go through InternalSlot, which starts NSS; the other methods need an existing
 * key and so can rely on that. Each way of making a key hands both halves to the private
 * constructor, which takes them over. Failures inside NSS come back as null or nullopt.
 */
#include "net/crypto/ec_private_key.h"

#include <cryptohi.h>
#include <secerr.h>
#include <secoid.h>

#include "net/crypto/nss_util.h"
#include "net/runtime/logging.h"
#include "platform/system/security.h"

namespace net {

constexpr SECOidTag kP256 = SEC_OID_ANSIX962_EC_PRIME256V1;
// Used for writing only: encrypted key info names its own algorithm, and import goes by that.
constexpr SECOidTag kKeyEncryption = SEC_OID_PKCS12_V2_PBE_WITH_SHA1_AND_3KEY_TRIPLE_DES_CBC;
constexpr size_t kCoordinateSize = 32;

static NSSSlot InternalSlot() {
    InitializeNSSOnce();
    return NSSSlot(PK11_GetInternalSlot());
}

bool NSSSupportsECKeys() {
    const NSSSlot slot = InternalSlot();
    return slot && PK11_DoesMechanism(slot.get(), CKM_EC_KEY_PAIR_GEN) && PK11_DoesMechanism(slot.get(), CKM_ECDSA);
}

ECPrivateKey::ECPrivateKey(NSSPrivateKey private_key, NSSPublicKey public_key)
    : private_key_(std::move(private_key)), public_key_(std::move(public_key)) {
    // This must read the member, as the parameter has already been moved from. Both halves have to
    // be non-null by now.
    Check(SECKEY_GetPublicKeyType(public_key_.get()) == ecKey, "ecKey == SECKEY_GetPublicKeyType(public_key_)");
}

std::unique_ptr<ECPrivateKey> ECPrivateKey::Generate() {
    const NSSSlot slot = InternalSlot();
    const SECOidData* const curve = SECOID_FindOIDByTag(kP256);
    if (!slot || !curve) return nullptr;
    // The length is written as a single byte below, a form that DER allows up to 127. The curve's
    // identifier has 8 bytes, which makes parameters 10 bytes long.
    Check(curve->oid.len <= 127, "oid_data->oid.len <= 127U");
    // NSS wants the curve as a complete DER object identifier, but its table holds the contents
    // alone, so the tag and length go in front.
    std::string parameters{SEC_ASN1_OBJECT_ID, char(curve->oid.len)};
    parameters += BytesOfNSSItem(curve->oid);
    // The item only points into parameters, which must therefore stay unchanged until the keys are
    // made.
    SECItem item = NSSItemOver(parameters, siDEROID);

    SECKEYPublicKey* public_key = nullptr;
    // The two PR_FALSE keep the pair out of permanent storage and leave the private half unmarked
    // as sensitive.
    NSSPrivateKey private_key(PK11_GenerateKeyPair(slot.get(), CKM_EC_KEY_PAIR_GEN, &item, &public_key, PR_FALSE, PR_FALSE, nullptr));
    NSSPublicKey owned(public_key);
    if (!private_key) return nullptr;
    return std::unique_ptr<ECPrivateKey>(new ECPrivateKey(std::move(private_key), std::move(owned)));
}

std::unique_ptr<ECPrivateKey> ECPrivateKey::ImportEncrypted(std::string_view password, std::string_view encrypted_private_key_info,
                                                            std::string_view subject_public_key_info) {
    const NSSSlot slot = InternalSlot();
    if (!slot) return nullptr;
    const SECItem encoded = NSSItemOver(subject_public_key_info);
    const NSSPublicKeyInfo info(SECKEY_DecodeDERSubjectPublicKeyInfo(&encoded));
    NSSPublicKey public_key(info ? SECKEY_ExtractPublicKey(info.get()) : nullptr);
    // The key's details are in a union, so u.ec may be read further down only because other kinds
    // of key end here.
    if (!public_key || SECKEY_GetPublicKeyType(public_key.get()) != ecKey) return nullptr;

    const NSSArena arena = NewNSSArena();
    SECKEYEncryptedPrivateKeyInfo encrypted{};
    const SECItem der = NSSItemOver(encrypted_private_key_info);
    // The quick decoder leaves its results pointing into the input, so encrypted is good only as
    // long as encrypted_private_key_info and the arena are.
    if (SEC_QuickDERDecodeItem(arena.get(), &encrypted, SEC_ASN1_GET(SECKEY_EncryptedPrivateKeyInfoTemplate), &der) != SECSuccess)
        return nullptr;
    SECItem password_item = NSSItemOver(password);
    SECKEYPrivateKey* imported = nullptr;
    // The imported key is a session object too, and may be used for signing only.
    const SECStatus status =
        PK11_ImportEncryptedPrivateKeyInfoAndReturnKey(slot.get(), &encrypted, &password_item, nullptr, &public_key->u.ec.publicValue,
                                                       PR_FALSE, PR_FALSE, ecKey, KU_DIGITAL_SIGNATURE, &imported, nullptr);
    // Owned before the status is looked at, so that no path leaks it.
    NSSPrivateKey private_key(imported);
    if (status != SECSuccess || !private_key) return nullptr;
    return std::unique_ptr<ECPrivateKey>(new ECPrivateKey(std::move(private_key), std::move(public_key)));
}

std::unique_ptr<ECPrivateKey> ECPrivateKey::Duplicate() const {
    NSSPrivateKey private_key(SECKEY_CopyPrivateKey(private_key_.get()));
    NSSPublicKey public_key(SECKEY_CopyPublicKey(public_key_.get()));
    if (!private_key || !public_key) return nullptr;
    return std::unique_ptr<ECPrivateKey>(new ECPrivateKey(std::move(private_key), std::move(public_key)));
}

std::optional<std::string> ECPrivateKey::WriteEncryptedPrivateKeyInfo(std::string_view password, int iterations) const {
    SECItem password_item = NSSItemOver(password);
    // The destroy function takes a second argument, hence the lambda; PR_TRUE frees the structure
    // along with its contents.
    const NSSPointer<SECKEYEncryptedPrivateKeyInfo,
                     [](SECKEYEncryptedPrivateKeyInfo* i) { SECKEY_DestroyEncryptedPrivateKeyInfo(i, PR_TRUE); }>
        info(PK11_ExportEncryptedPrivKeyInfo(nullptr, kKeyEncryption, &password_item, private_key_.get(), iterations, nullptr));
    if (!info) return std::nullopt;
    const NSSArena arena = NewNSSArena();
    const SECItem* const der = SEC_ASN1EncodeItem(arena.get(), nullptr, info.get(), SEC_ASN1_GET(SECKEY_EncryptedPrivateKeyInfoTemplate));
    if (!der) return std::nullopt;
    // The encoded bytes live in the arena, which goes away on return, so they are copied out.
    return std::string(BytesOfNSSItem(*der));
}

std::optional<std::string> ECPrivateKey::WritePublicKeyInfo() const {
    const NSSItem der(SECKEY_EncodeDERSubjectPublicKeyInfo(public_key_.get()));
    if (!der) return std::nullopt;
    return std::string(BytesOfNSSItem(*der));
}

std::optional<std::string> ECPrivateKey::WriteRawPublicPoint() const {
    const std::string_view point = BytesOfNSSItem(public_key_->u.ec.publicValue);
    constexpr char kUncompressed = 4;
    // An uncompressed point is the byte 4, then X and Y: 1 + 2 * 32 = 65 bytes. Other forms are
    // refused, and dropping the first byte leaves 64.
    if (point.size() != 1 + 2 * kCoordinateSize || point.front() != kUncompressed) return std::nullopt;
    return std::string(point.substr(1));
}

std::optional<std::string> ECDSASigner::Sign(std::string_view data) const {
    if (SECKEY_GetPrivateKeyType(key_.private_key()) != ecKey) {
        PORT_SetError(SEC_ERROR_INVALID_ARGS);
        return std::nullopt;
    }
    const std::string digest = dulm::sha256(data);
    const SECItem digest_item = NSSItemOver(digest);
    // PK11_Sign writes the two numbers of the signature here side by side at fixed width, 64 bytes
    // for P-256. DER, made from them below, varies in length.
    std::string numbers(size_t(PK11_SignatureLen(key_.private_key())), '\0');
    SECItem raw = NSSItemOver(numbers);
    if (PK11_Sign(key_.private_key(), &raw, &digest_item) != SECSuccess) return std::nullopt;

    SECItem der{};
    if (DSAU_EncodeDerSigWithLen(&der, &raw, raw.len) != SECSuccess) return std::nullopt;
    const std::string signature(BytesOfNSSItem(der));
    // PR_FALSE because der itself is on the stack and only its data was allocated.
    SECITEM_FreeItem(&der, PR_FALSE);
    return signature;
}

}  // namespace net
