/*
 * Puts the program's own rules around a chain verification that a subclass carries out. Verify
 * turns away blocked certificates first, lets VerifyInternal fill the result, and then checks the
 * policy, the keys and the signature algorithms. Status bits only add up from there, while the
 * error is worked out anew or kept, depending on the finding. Chains from a known root are also
 * held to limits on their life, and the sizes of their keys are recorded.
 */
#include "net/cert/cert_verify_proc.h"

#include "net/base/hosts_and_ports.h"
#include "net/cert/cert_verify_proc_nss.h"
#include "net/runtime/metrics/histogram.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

constexpr size_t kSmallestStrongKeyBits = 1024;
static const HistogramSite kFallback = HistogramSite::Boolean("Net.CertCommonNameFallback");
static const HistogramSite kPrivateFallback = HistogramSite::Boolean("Net.CertCommonNameFallbackPrivateCA");

std::shared_ptr<CertVerifyProc> CertVerifyProc::CreateDefault() { return std::make_shared<CertVerifyProcNSS>(); }

/// How long the keys of public certificates are, apart for those that must follow the authorities' common rules.
static void RecordKey(const PublicKeyFacts& key, const char* position, bool baseline_applies) {
    const char* type = "Unknown";
    const bool is_on_curve = key.type == PublicKeyType::kECDSA || key.type == PublicKeyType::kECDH;
    switch (key.type) {
        case PublicKeyType::kUnknown:
            break;
        case PublicKeyType::kRSA:
            type = "RSA";
            break;
        case PublicKeyType::kDSA:
            type = "DSA";
            break;
        case PublicKeyType::kECDSA:
            type = "ECDSA";
            break;
        case PublicKeyType::kDH:
            type = "DH";
            break;
        case PublicKeyType::kECDH:
            type = "ECDH";
            break;
    }
    // For example "CertificateType2.BR.Leaf.ECDSA". As the type is part of the name, no histogram
    // gets both sets of ranges below.
    const std::string name = std::string("CertificateType2.") + (baseline_applies ? "BR." : "NonBR.") + position + "." + type;
    const std::vector<int32_t> sizes = is_on_curve ? std::vector{163, 192, 224, 233, 256, 283, 384, 409, 521, 571}
                                                   : std::vector{512, 768, 1024, 1536, 2048, 3072, 4096, 8192, 16384};
    AddSampleToHistogram(GetOrCreateCustomHistogram(name, CustomRangesFromArray(sizes), kUsualHistogramFlags), int64_t(key.size_in_bits));
}

static bool HasWeakKey(const X509Certificate& chain, bool is_public) {
    const auto midnight = [](int year, int month) {
        return Time::FromCalendarFields({.year = year, .month = month, .day_of_month = 1}, false);
    };
    // Taken once from the chain's own dates, and used for the intermediates and the root as well.
    const bool baseline_applies = chain.valid_start() >= midnight(2012, 7) && chain.valid_expiry() >= midnight(2014, 1);
    const auto is_weak = [&](const CertificateHandle& certificate, const char* position) {
        const PublicKeyFacts key = GetCertificatePublicKeyInfo(certificate);
        if (is_public) RecordKey(key, position, baseline_applies);
        // Other types aren't measured by this limit: an ECDSA key of 256 bits is far below 1024
        // and still passes.
        return (key.type == PublicKeyType::kRSA || key.type == PublicKeyType::kDSA) && key.size_in_bits < kSmallestStrongKeyBits;
    };
    bool result = is_weak(chain.cert_handle(), "Leaf");
    const std::vector<CertificateHandle>& authorities = chain.intermediate_ca_certs();
    // No early exit on a weak key, as the remaining ones must still be recorded. The last in the
    // list counts as the root.
    for (const CertificateHandle& certificate : authorities)
        result |= is_weak(certificate, &certificate == &authorities.back() ? "Root" : "Intermediate");
    return result;
}

int CertVerifyProc::Verify(const X509CertificateRef& certificate, const std::string& host, const std::string& ocsp_response, int flags,
                           const CRLSetRef& crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
                           CertificateVerifyResult* result) const {
    *result = {};
    // Set ahead of the early return, so that a refused certificate is reported too.
    result->verified_cert = certificate;
    // A reference into the result, so the bits that VerifyInternal sets show up here.
    CertStatus& status = result->cert_status;
    if (policy_.IsBlacklisted(*certificate)) {
        status |= CERT_STATUS_REVOKED;
        return ERR_CERT_REVOKED;
    }

    if (flags & CERT_VERIFY_EV) flags |= CERT_VERIFY_EV_REVOCATION;
    int error = VerifyInternal(*certificate, host, ocsp_response, flags, crl_set.get(), additional_trust_anchors, result);
    kFallback.Add(result->common_name_fallback_used);
    if (!result->is_issued_by_known_root) kPrivateFallback.Add(result->common_name_fallback_used);

    // Some findings always count; others leave alone what is no matter of the certificate, or everything that was wrong before.
    const auto refuse = [&](CertStatus reason) {
        status |= reason;
        // The worst of all bits so far, not always this reason: a name violation after a blocked
        // key still gives ERR_CERT_REVOKED.
        error = NetErrorFromCertStatus(status);
    };
    const auto refuse_unless_it_failed = [&](CertStatus reason) {
        // After ERR_OUT_OF_MEMORY, say, the chain hasn't been judged, so that error stays and only
        // the bit is added.
        if (error == OK || IsCertificateError(error)) return refuse(reason);
        status |= reason;
    };
    const HashValueVector& keys = result->public_key_hashes;
    if (policy_.IsPublicKeyBlacklisted(keys)) refuse(CERT_STATUS_REVOKED);
    if (policy_.HasNameConstraintsViolation(keys, certificate->subject().common_name, certificate->GetSubjectAltNames()))
        refuse(CERT_STATUS_NAME_CONSTRAINT_VIOLATION);
    // Looks at the verified chain, whereas the names above come from the certificate as it was
    // passed in.
    if (policy_.IsLeafOutsideAuthorityAllowList(*result->verified_cert, keys)) refuse(CERT_STATUS_AUTHORITY_INVALID);
    if (HasWeakKey(*result->verified_cert, result->is_issued_by_known_root)) refuse_unless_it_failed(CERT_STATUS_WEAK_KEY);
    if (result->has_md2 || result->has_md4) refuse(CERT_STATUS_INVALID);
    if (result->has_md5) refuse_unless_it_failed(CERT_STATUS_WEAK_SIGNATURE_ALGORITHM);
    // Noted only; the error stays as it is.
    if (result->has_sha1) status |= CERT_STATUS_SHA1_SIGNATURE_PRESENT;
    if (result->is_issued_by_known_root) {
        if (IsNonUniqueHost(host)) status |= CERT_STATUS_NON_UNIQUE_NAME;
        if (HasExcessiveValidity(*certificate)) {
            status |= CERT_STATUS_VALIDITY_TOO_LONG;
            // Gives way to any earlier error: a chain that is out of date as well keeps
            // ERR_CERT_DATE_INVALID.
            if (error == OK) error = NetErrorFromCertStatus(status);
        }
    }
    return error;
}

}  // namespace net
