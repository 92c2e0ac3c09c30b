/*
 * Judges a server's certificate step by step. Host name and dates are only noted in the status at
 * first. FindChain then looks for a way to a trusted authority, and the chain it returns is
 * described in the result and held against the stapled OCSP answer, NSS's revocation checks and
 * the CRL set. A step that refuses the chain ends the run through Refuse, which turns the NSS
 * error into a net error and adds it to the status. NSS is asked only about a chain that is
 * already found, for revocation and for extended validation.
 */
#include "net/cert/cert_verify_proc_nss.h"

#include <prerror.h>
#include <secerr.h>
#include <secoid.h>
#include <sslerr.h>

#include <algorithm>

#include "net/cert/chain_search.h"
#include "net/cert/decoded_certificate.h"
#include "net/cert/nss_http_client.h"
#include "net/cert/ocsp_response.h"
#include "net/cert/trust_anchors.h"
#include "net/crypto/nss_certificates.h"
#include "net/crypto/nss_util.h"
#include "platform/system/security.h"

namespace net {

// Many NSS errors share one net error, so the exact reason survives only in the log line that
// Refuse writes. An error without a case here, such as SEC_ERROR_NO_MEMORY from the chain search,
// becomes ERR_FAILED.
int CertVerifyProcNSS::MapNSSErrorToNetError(int nss_error) {
    switch (nss_error) {
        case SSL_ERROR_BAD_CERT_DOMAIN:
            return ERR_CERT_COMMON_NAME_INVALID;
        case SEC_ERROR_INVALID_ARGS:
            return ERR_INVALID_ARGUMENT;
        case SEC_ERROR_INVALID_TIME:
        case SEC_ERROR_EXPIRED_CERTIFICATE:
        case SEC_ERROR_EXPIRED_ISSUER_CERTIFICATE:
            return ERR_CERT_DATE_INVALID;
        case SEC_ERROR_BAD_DER:
        case SEC_ERROR_BAD_SIGNATURE:
        case SEC_ERROR_CERT_NOT_VALID:
        case SEC_ERROR_EXTENSION_VALUE_INVALID:
        case SEC_ERROR_PATH_LEN_CONSTRAINT_INVALID:
        case SEC_ERROR_CERT_USAGES_INVALID:
        case SEC_ERROR_UNKNOWN_CRITICAL_EXTENSION:
        case SEC_ERROR_INADEQUATE_KEY_USAGE:
        case SEC_ERROR_INADEQUATE_CERT_TYPE:
        case SEC_ERROR_POLICY_VALIDATION_FAILED:
            return ERR_CERT_INVALID;
        case SEC_ERROR_REVOKED_CERTIFICATE:
        case SEC_ERROR_UNTRUSTED_CERT:
            return ERR_CERT_REVOKED;
        case SEC_ERROR_UNKNOWN_ISSUER:
        case SEC_ERROR_UNTRUSTED_ISSUER:
        case SEC_ERROR_CA_CERT_INVALID:
        case SEC_ERROR_APPLICATION_CALLBACK_ERROR:
            return ERR_CERT_AUTHORITY_INVALID;
        case SEC_ERROR_OCSP_BAD_HTTP_RESPONSE:
        case SEC_ERROR_OCSP_SERVER_ERROR:
            return ERR_CERT_UNABLE_TO_CHECK_REVOCATION;
        case SEC_ERROR_CERT_NOT_IN_NAME_SPACE:
            return ERR_CERT_NAME_CONSTRAINT_VIOLATION;
        case SEC_ERROR_CERT_SIGNATURE_ALGORITHM_DISABLED:
            return ERR_CERT_WEAK_SIGNATURE_ALGORITHM;
        case PR_DIRECTORY_LOOKUP_ERROR:
            return ERR_NAME_NOT_RESOLVED;
        default:
            LogRecord(kLogWarning) << "Unknown error " << nss_error << " mapped to net::ERR_FAILED";
            return ERR_FAILED;
    }
}

namespace {

using Chain = std::vector<CertificateHandle>;  // from the leaf to the root that is trusted

using CertificatePolicies = NSSPointer<CERTCertificatePolicies, CERT_DestroyCertificatePoliciesExtension>;

// Null when the certificate has no such extension, and also when its content can't be decoded;
// callers can't tell the two apart.
CertificatePolicies GetCertificatePolicies(CERTCertificate* certificate) {
    SECItem extension{};
    if (CERT_FindCertExtension(certificate, SEC_OID_X509_CERTIFICATE_POLICIES, &extension) != SECSuccess) return nullptr;
    CertificatePolicies policies(CERT_DecodeCertificatePoliciesExtension(&extension));
    // NSS allocated the bytes but the item itself is on the stack, hence PR_FALSE: free the
    // content, not the item. The decoded policies have an arena of their own and don't need it.
    SECITEM_FreeItem(&extension, PR_FALSE);
    return policies;
}

/// SEC_OID_UNKNOWN when it has none.
SECOidTag FirstPolicy(CERTCertificate* certificate) {
    const CertificatePolicies policies = GetCertificatePolicies(certificate);
    // The infos are an array that ends with a null pointer, so an empty one must be caught before
    // the first is read.
    if (!policies || !policies->policyInfos || !*policies->policyInfos) return SEC_OID_UNKNOWN;
    const CERTPolicyInfo& first = **policies->policyInfos;
    // CERT_PKIXVerifyCert takes policies as tags. One that NSS has no tag for must be registered
    // before it can be asked about.
    return first.oid != SEC_OID_UNKNOWN ? first.oid : RegisterOIDWithNSS(first.policyID, "a certificate policy");
}

// Takes the first policy in the certificate's own order that some EV root uses. Whether it belongs
// to the root of this chain is checked later, in VerifyInternal. Unlike in FirstPolicy, a policy
// without a tag is skipped, not registered.
SECOidTag FirstEVPolicy(const std::string& der, const EVRootCAMetadata& ev_roots) {
    const CertificatePolicies policies = GetCertificatePolicies(DecodedCertificate(der).get());
    for (CERTPolicyInfo** policy = policies ? policies->policyInfos : nullptr; policy && *policy; ++policy)
        if ((*policy)->oid != SEC_OID_UNKNOWN && ev_roots.IsEVPolicy((*policy)->oid)) return (*policy)->oid;
    return SEC_OID_UNKNOWN;
}

/// What to ask NSS about a chain that is known to be good.
struct PKIXQuestion {
    // Only a reference, so the chain must outlive the question.
    const Chain& chain;
    bool checks_revocation = false;
    // Counts only together with checks_revocation, and only when no policy is set: RevocationFlags
    // looks at the policy first and then has stricter rules of its own.
    bool fails_without_revocation_news = false;
    SECOidTag policy = SEC_OID_UNKNOWN;  // under which the chain must be valid; unknown: any
};

/// The flags must outlive the parameters, which point into them.
struct RevocationFlags {
    PRUint64 of_methods[cert_revocation_method_count];
    CERTRevocationMethodIndex preferred;
    CERTRevocationFlags flags;

    // There are three cases. Without checks_revocation no method is switched on. With it, missing
    // news is tolerated by default, but not if the question names a policy or sets
    // fails_without_revocation_news. Both methods, CRL and OCSP, get the same flags, and OCSP is
    // preferred when there is something to check.
    explicit RevocationFlags(const PKIXQuestion& question) {
        PRUint64 method = CERT_REV_M_IGNORE_IMPLICIT_DEFAULT_SOURCE;
        PRUint64 overall = CERT_REV_MI_TEST_ALL_LOCAL_INFORMATION_FIRST;
        if (question.checks_revocation && question.policy != SEC_OID_UNKNOWN) {
            method |= CERT_REV_M_REQUIRE_INFO_ON_MISSING_SOURCE;
            overall |= CERT_REV_MI_REQUIRE_SOME_FRESH_INFO_AVAILABLE;
        } else if (question.checks_revocation && question.fails_without_revocation_news) {
            method |= CERT_REV_M_FAIL_ON_MISSING_FRESH_INFO;
            overall |= CERT_REV_MI_REQUIRE_SOME_FRESH_INFO_AVAILABLE;
        }
        if (question.checks_revocation) method |= CERT_REV_M_TEST_USING_THIS_METHOD;
        std::fill(std::begin(of_methods), std::end(of_methods), method);
        preferred = question.checks_revocation ? cert_revocation_method_ocsp : cert_revocation_method_crl;
        const CERTRevocationTests tests{cert_revocation_method_count, of_methods, 1, &preferred, overall};
        // The first set of tests is for the leaf, the second for the rest of the chain. Both point
        // into this object's array and its preferred method.
        flags = {tests, tests};
    }
    // A copy would still point to the members of the object it was copied from.
    RevocationFlags(const RevocationFlags&) = delete;
};

/// 0, or what speaks against the chain.
int AskNSS(const PKIXQuestion& question) {
    const CommonNSSCertificates common(question.chain);
    // VerifyInternal takes this error for missing news, not for a revocation, so it refuses the
    // chain only where news is demanded.
    if (!common.IsComplete()) return SEC_ERROR_REUSED_ISSUER_AND_SERIAL;
    const NSSCertificateList anchors(CERT_NewCertList());
    // The list takes over the reference it is given and drops it when destroyed. The duplicate
    // keeps the root alive for its other holder.
    CERT_AddCertToListTail(anchors.get(), CERT_DupCertificate(common.root()));

    const RevocationFlags revocation(question);
    SECOidTag policy = question.policy;
    // Captures the policy by reference and builds its input anew, so that a second call asks with
    // whatever policy is set by then.
    const auto verify = [&] {
        std::vector<CERTValInParam> input;
        // The reference is good only until the next call, which may move the vector's content.
        // Each value must be filled in before another is added.
        const auto add = [&](CERTValParamInType type) -> CERTValParamInValue& {
            return input.emplace_back(CERTValInParam{type, {}}).value;
        };
        add(cert_pi_revocationFlags).pointer.revocation = &revocation.flags;
        if (policy != SEC_OID_UNKNOWN) {
            CERTValParamInValue& value = add(cert_pi_policyOID);
            value.array.oids = &policy;
            value.arraySize = 1;
        }
        add(cert_pi_trustAnchors).pointer.chain = anchors.get();
        // NSS may also end the chain at a root that it trusts itself, not only at the one in the
        // list.
        add(cert_pi_useOnlyTrustAnchors).scalar.b = PR_FALSE;
        add(cert_pi_date).scalar.time = BaseTimeToPRTime(Time::Now());  // else NSS looks at a clock of its own
        add(cert_pi_end);
        CERTValOutParam output[] = {{cert_po_end, {}}};
        int error = 0;
        if (CERT_PKIXVerifyCert(common.leaf(), certificateUsageSSLServer, input.data(), output, nullptr) != SECSuccess) {
            error = PORT_GetError();
            if (error == 0) error = SEC_ERROR_LIBRARY_FAILURE;  // a failure without a reason is still one
        }
        RethrowFromNSSCallbacks();
        return error;
    };
    const int error = verify();

    // Some authorities demand that a policy is named; then the leaf's own will do.
    if (error != SEC_ERROR_POLICY_VALIDATION_FAILED || policy != SEC_OID_UNKNOWN) return error;
    policy = FirstPolicy(common.leaf());
    // The first error stands if the leaf names no policy or if the second try fails as well.
    return policy != SEC_OID_UNKNOWN && verify() == 0 ? 0 : error;
}

enum CRLSetChainResult { kChainIsFine, kChainIsRevoked, kChainIsUndecided };

// Walks from the root down, because a serial number is looked up together with the key of its
// issuer. The root has no issuer here and is checked by its key alone.
CRLSetChainResult CheckChainAgainstCRLSet(const Chain& chain, const CRLSet* crl_set) {
    if (!crl_set) return kChainIsUndecided;
    std::string issuer_key;
    bool is_covered = false;
    for (auto certificate = chain.rbegin(); certificate != chain.rend(); ++certificate) {  // issuers come before what they issue
        DecodedCertificate fields(**certificate);
        const std::string key = dulm::sha256(fields.SubjectPublicKeyInfo());
        CRLSet::Result result = crl_set->CheckSPKI(key);
        if (result != CRLSet::REVOKED && !issuer_key.empty())
            result = crl_set->CheckSerial(BytesOfNSSItem(fields->serialNumber), issuer_key);
        if (result == CRLSet::REVOKED) return kChainIsRevoked;
        // Overwritten on each turn, so the leaf decides in the end. If the intermediate is covered
        // but the leaf is unknown to the set, the chain stays undecided.
        is_covered = result == CRLSet::NOT_REVOKED;
        issuer_key = key;
    }
    // An expired set can still revoke, but no longer clear a chain.
    return is_covered && !crl_set->IsExpired() ? kChainIsFine : kChainIsUndecided;
}

// Flags are set and never cleared, so they add up over the chain. Other algorithms, such as those
// with SHA-256, leave no trace.
void NoteSignatureAlgorithm(const CERTCertificate& certificate, CertificateVerifyResult* result) {
    switch (SECOID_FindOIDTag(&certificate.signature.algorithm)) {
        case SEC_OID_PKCS1_MD2_WITH_RSA_ENCRYPTION:
            result->has_md2 = true;
            break;
        case SEC_OID_PKCS1_MD4_WITH_RSA_ENCRYPTION:
            result->has_md4 = true;
            break;
        case SEC_OID_PKCS1_MD5_WITH_RSA_ENCRYPTION:
            result->has_md5 = true;
            break;
        case SEC_OID_PKCS1_SHA1_WITH_RSA_ENCRYPTION:
        case SEC_OID_ANSIX9_DSA_SIGNATURE_WITH_SHA1_DIGEST:
        case SEC_OID_ANSIX962_ECDSA_SHA1_SIGNATURE:
        case SEC_OID_ISO_SHA1_WITH_RSA_SIGNATURE:
            result->has_sha1 = true;
            break;
        default:
            break;
    }
}

// The chain must not be empty. An additional anchor counts only if its bytes equal those of the
// root; another certificate for the same key doesn't.
void DescribeChain(const Chain& chain, const std::vector<X509CertificateRef>& additional_trust_anchors, CertificateVerifyResult* result) {
    result->is_issued_by_known_root = IsBuiltInRoot(*chain.back());
    result->is_issued_by_additional_trust_anchor =
        std::any_of(additional_trust_anchors.begin(), additional_trust_anchors.end(),
                    [&](const X509CertificateRef& anchor) { return *anchor->cert_handle() == *chain.back(); });
    for (const CertificateHandle& certificate : chain) {
        DecodedCertificate fields(*certificate);
        // The order is leaf to root, SHA-1 before SHA-256: a chain of three gives six values, the
        // leaf's at 0 and 1.
        result->public_key_hashes.push_back({HASH_VALUE_SHA1, dulm::sha1(fields.SubjectPublicKeyInfo())});
        result->public_key_hashes.push_back({HASH_VALUE_SHA256, dulm::sha256(fields.SubjectPublicKeyInfo())});
        if (certificate != chain.back()) NoteSignatureAlgorithm(*fields.get(), result);  // nobody looks at a root's own signature
    }
    result->verified_cert = X509Certificate::CreateFromHandles(chain);
}

/// The error that the caller gets for NSS's; it goes into the status, too.
int Refuse(int nss_error, const std::string& host, CertStatus& status) {
    LogRecord(kLogError) << "CERT_PKIXVerifyCert for " << host << " failed err=" << nss_error;
    // The general error hides the reason. If the dates are already known to be wrong, the caller
    // hears of them instead.
    if (nss_error == SEC_ERROR_CERT_NOT_VALID && status & CERT_STATUS_DATE_INVALID) nss_error = SEC_ERROR_EXPIRED_CERTIFICATE;
    const int error = CertVerifyProcNSS::MapNSSErrorToNetError(nss_error);
    const CertStatus found = CertStatusFromNetError(error);
    status |= found;
    // If the error has a status bit, the answer is drawn from all bits collected so far, including
    // a wrong host noted earlier. If it has none, the error itself is returned, as the status
    // wouldn't show it.
    return found ? NetErrorFromCertStatus(status) : error;
}

}  // namespace

int CertVerifyProcNSS::VerifyInternal(const X509Certificate& certificate, const std::string& host, const std::string& ocsp_response,
                                      int flags, const CRLSet* crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
                                      CertificateVerifyResult* result) const {
    RegisterNSSHttpClient();
    TrustAuthoritiesOfMachine();
    CertStatus& status = result->cert_status;
    if (!certificate.MatchesHost(host, result->common_name_fallback_used)) status |= CERT_STATUS_COMMON_NAME_INVALID;
    // Neither a wrong host nor a wrong date returns here. The chain is still built, described and
    // checked for revocation, and the noted faults are answered after that.
    if (!IsValidNow(*certificate.cert_handle())) status |= CERT_STATUS_DATE_INVALID;

    const bool may_fetch = flags & CERT_VERIFY_NETWORK_FETCH;
    ChainSources sources{
        .sent = certificate.intermediate_ca_certs(),
        .trusted = [&](std::string_view name) { return FindTrustedAuthorities(name, additional_trust_anchors); },
        .is_distrusted = IsDistrustedByNSS,
    };
    // Left empty, this keeps ChainSearch from making its second round.
    if (may_fetch) sources.download = [&](const std::string& url) { return DownloadCertificates(url, result->lacks_an_answer); };
    const auto [chain, search_error] = FindChain(certificate.cert_handle(), sources);
    if (search_error != 0) return Refuse(search_error, host, status);
    DescribeChain(chain, additional_trust_anchors, result);
    // An OCSP answer is matched by the issuer too, so a chain of one can't use it. It can only
    // condemn: otherwise the checks below go on as if there were none.
    if (!ocsp_response.empty() && chain.size() > 1 && IsRevokedByOCSPResponse(ocsp_response, *chain[0], *chain[1]))
        return Refuse(SEC_ERROR_REVOKED_CERTIFICATE, host, status);

    const bool checks_revocation = may_fetch && flags & CERT_VERIFY_REVOCATION;
    // Doesn't depend on may_fetch, so a chain to a root that isn't built in can be refused for
    // missing news even when fetching is off.
    const bool demands_news = flags & CERT_VERIFY_LOCAL_ANCHOR_REVOCATION && !result->is_issued_by_known_root;
    if (checks_revocation || demands_news) {
        status |= CERT_STATUS_REV_CHECKING_ENABLED;
        const int nss_error = AskNSS({chain, true, demands_news});
        // Any error but a revocation counts as missing news. SEC_ERROR_OCSP_SERVER_ERROR, for
        // example, is passed over with CERT_VERIFY_REVOCATION alone, but refuses the chain when
        // news is demanded.
        const bool is_revoked = nss_error == SEC_ERROR_REVOKED_CERTIFICATE, lacks_news = nss_error != 0 && !is_revoked;
        result->lacks_an_answer = lacks_news && demands_news;
        if (is_revoked || result->lacks_an_answer) return Refuse(nss_error, host, status);
    }
    const CRLSetChainResult crl_result = CheckChainAgainstCRLSet(chain, crl_set);
    if (crl_result == kChainIsRevoked) return Refuse(SEC_ERROR_REVOKED_CERTIFICATE, host, status);
    // Comes after the revocation checks, so that a revoked certificate is reported as such even if
    // its host or date is wrong too.
    if (status & CERT_STATUS_ALL_ERRORS) return NetErrorFromCertStatus(status);

    const SECOidTag ev_policy = flags & CERT_VERIFY_EV ? FirstEVPolicy(*chain.front(), ev_roots_) : SEC_OID_UNKNOWN;
    if (ev_policy == SEC_OID_UNKNOWN) return OK;
    // A CRL set that clears the chain spares the check that CERT_VERIFY_EV_REVOCATION asks for,
    // but not the one for CERT_VERIFY_REVOCATION.
    const bool checks_ev = checks_revocation || (may_fetch && flags & CERT_VERIFY_EV_REVOCATION && crl_result != kChainIsFine);
    if (checks_ev) status |= CERT_STATUS_REV_CHECKING_ENABLED;
    // The root must be listed for this very policy before NSS is asked. A failure here only
    // withholds the EV bit; the certificate stays accepted.
    if (ev_roots_.RootHasEVPolicy(dulm::sha1(*chain.back()), ev_policy) && AskNSS({chain, checks_ev, true, ev_policy}) == 0)
        status |= CERT_STATUS_IS_EV;
    return OK;
}

}  // namespace net
