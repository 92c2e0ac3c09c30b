/*
 * Reads certificates with NSS's decoder and turns the parts into the stack's own types.
 * DecodedCertificate does the decoding, and the free functions take NSS structures, from it or
 * from elsewhere, and copy out names, dates, alternative names and key facts. What they return
 * owns its bytes, so it may outlive the NSS structures. Missing or unreadable parts come back as
 * empty values, not as errors.
 */
#include "net/cert/decoded_certificate.h"

#include <secder.h>
#include <secoid.h>

#include "net/crypto/nss_util.h"

namespace net {

// The comma makes sure that NSS is initialized before the arena is requested. Without an arena the
// certificate just counts as invalid.
DecodedCertificate::DecodedCertificate(std::string_view der) : arena_((InitializeNSSOnce(), NewNSSArena())) {
    // The item points at the caller's bytes and the quick decoder doesn't copy them either, so the
    // fields refer to the same memory.
    fields_.derCert = NSSItemOver(der, siDERCertBuffer);
    is_valid_ = arena_ &&
                SEC_QuickDERDecodeItem(arena_.get(), &fields_, SEC_ASN1_GET(SEC_SignedCertificateTemplate), &fields_.derCert) == SECSuccess;
}

bool IsValidNow(const std::string& der) {
    DecodedCertificate fields(der);
    // What can't be decoded is not valid now, and its dates are never looked at.
    return fields && CERT_CheckCertValidTimes(fields.get(), BaseTimeToPRTime(Time::Now()), PR_TRUE) == secCertTimeValid;
}

// Null, as for an attribute that the name lacks, becomes an empty string.
static std::string TextOfNSS(char* text) {  // and frees it
    const std::string copy = text ? text : "";
    PORT_Free(text);
    return copy;
}

CertificatePrincipal ParseCertPrincipal(const CERTName& name) {
    CertificatePrincipal principal;
    // These attributes may occur several times, and each value is kept in the order found. The
    // four read at the end yield one value each.
    const std::pair<SECOidTag, std::vector<std::string>&> lists[] = {
        {SEC_OID_AVA_STREET_ADDRESS, principal.street_addresses},
        {SEC_OID_AVA_ORGANIZATION_NAME, principal.organization_names},
        {SEC_OID_AVA_ORGANIZATIONAL_UNIT_NAME, principal.organization_unit_names},
        {SEC_OID_AVA_DC, principal.domain_components},
    };
    // Both levels are arrays of pointers that end with a null.
    for (CERTRDN** part = name.rdns; part && *part; ++part) {
        for (CERTAVA** attribute = (*part)->avas; attribute && *attribute; ++attribute) {
            for (const auto& [tag, values] : lists) {
                if (CERT_GetAVATag(*attribute) != tag) continue;
                if (const NSSItem value{CERT_DecodeAVAValue(&(*attribute)->value)}) values.emplace_back(BytesOfNSSItem(*value));
            }
        }
    }
    principal.common_name = TextOfNSS(CERT_GetCommonName(&name));
    principal.locality_name = TextOfNSS(CERT_GetLocalityName(&name));
    principal.state_or_province_name = TextOfNSS(CERT_GetStateName(&name));
    principal.country_name = TextOfNSS(CERT_GetCountryName(&name));
    return principal;
}

Time ParseCertDate(const SECItem& der_time) {
    PRTime time = 0;
    if (DER_DecodeTimeChoice(&time, &der_time) != SECSuccess) return {};
    return PRTimeToBaseTime(time);
}

SubjectAltNames GetNSSSubjectAltName(CERTCertificate* certificate) {
    SubjectAltNames names;
    SECItem extension{};
    if (CERT_FindCertExtension(certificate, SEC_OID_X509_SUBJECT_ALT_NAME, &extension) != SECSuccess) return names;
    const NSSArena arena = NewNSSArena();
    const CERTGeneralName* const first = CERT_DecodeAltNameExtension(arena.get(), &extension);
    // The decoded names live in the arena, so the extension's bytes can go now. PR_FALSE spares
    // the item itself, which is on the stack.
    SECITEM_FreeItem(&extension, PR_FALSE);
    // A null first name skips the loop. Otherwise it ends on coming round to the first, as the
    // ring has no null to stop at.
    for (const CERTGeneralName* name = first; name;) {  // a ring
        if (name->type == certDNSName) names.dns_names.emplace_back(BytesOfNSSItem(name->name.other));
        if (name->type == certIPAddress) names.ip_addresses.emplace_back(BytesOfNSSItem(name->name.other));
        name = CERT_GetNextGeneralName(const_cast<CERTGeneralName*>(name));
        if (name == first) break;
    }
    return names;
}

PublicKeyFacts GetNSSPublicKeyInfo(const CERTCertificate& certificate) {
    const NSSPublicKey key(SECKEY_ExtractPublicKey(&certificate.subjectPublicKeyInfo));
    if (!key) return {};
    const size_t bits = SECKEY_PublicKeyStrengthInBits(key.get());
    switch (SECKEY_GetPublicKeyType(key.get())) {
        case rsaKey:
            return {bits, PublicKeyType::kRSA};
        case dsaKey:
            return {bits, PublicKeyType::kDSA};
        case dhKey:
            return {bits, PublicKeyType::kDH};
        case ecKey:
            return {bits, PublicKeyType::kECDSA};
        default:
            // Other key types lose their bit count too, and look the same as a key that couldn't
            // be extracted.
            return {};
    }
}

}  // namespace net
