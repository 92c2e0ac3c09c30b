#include "net/cert/cert_verify_proc_nss.h"

#include <prerror.h>
#include <secerr.h>
#include <secoid.h>
#include <sslerr.h>

#include <algorithm>

#include "net/cert/nss_http_client.h"
#include "net/cert/trust_anchors.h"
#include "net/crypto/nss_pointers.h"
#include "net/crypto/nss_util.h"
#include "platform/system/security.h"

namespace net {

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

/// NSS knows no two certificates of the same issuer and number: null while it holds another one.
NSSCertificate KnownToNSS(std::string_view der) {
    SECItem item = NSSItemOver(der, siDERCertBuffer);
    return NSSCertificate(CERT_NewTempCertificate(CERT_GetDefaultCertDB(), &item, nullptr, PR_FALSE, PR_TRUE));
}

NSSCertificateList ListForNSS(const std::vector<X509CertificateRef>& certificates) {
    if (certificates.empty()) return nullptr;
    NSSCertificateList list(CERT_NewCertList());
    for (const X509CertificateRef& certificate : certificates)
        if (NSSCertificate known = KnownToNSS(*certificate->cert_handle())) CERT_AddCertToListTail(list.get(), known.release());
    return list;
}

bool IsBuiltInRoot(const CERTCertificate* root) {
    return root && root->slot && std::string_view(PK11_GetSlotName(root->slot)) == "NSS Builtin Objects";
}

/// A chain that NSS has built, from the leaf up to the root that is trusted.
struct BuiltChain {
    NSSCertificateList list;
    NSSCertificate trust_anchor;

    std::vector<const CERTCertificate*> AllCertificates() const {
        std::vector<const CERTCertificate*> all;
        if (list)
            for (const CERTCertListNode* node = CERT_LIST_HEAD(list); !CERT_LIST_END(node, list); node = CERT_LIST_NEXT(node))
                all.push_back(node->cert);
        if (trust_anchor) all.push_back(trust_anchor.get());
        return all;
    }
};

using CertificatePolicies = NSSPointer<CERTCertificatePolicies, CERT_DestroyCertificatePoliciesExtension>;

CertificatePolicies GetCertificatePolicies(CERTCertificate* certificate) {
    SECItem extension{};
    if (CERT_FindCertExtension(certificate, SEC_OID_X509_CERTIFICATE_POLICIES, &extension) != SECSuccess) return nullptr;
    CertificatePolicies policies(CERT_DecodeCertificatePoliciesExtension(&extension));
    SECITEM_FreeItem(&extension, PR_FALSE);
    return policies;
}

/// SEC_OID_UNKNOWN when it has none.
SECOidTag FirstPolicy(CERTCertificate* certificate) {
    const CertificatePolicies policies = GetCertificatePolicies(certificate);
    if (!policies || !policies->policyInfos || !*policies->policyInfos) return SEC_OID_UNKNOWN;
    const CERTPolicyInfo& first = **policies->policyInfos;
    return first.oid != SEC_OID_UNKNOWN ? first.oid : RegisterOIDWithNSS(first.policyID, "a certificate policy");
}

SECOidTag FirstEVPolicy(CERTCertificate* certificate, const EVRootCAMetadata& ev_roots) {
    const CertificatePolicies policies = GetCertificatePolicies(certificate);
    for (CERTPolicyInfo** policy = policies ? policies->policyInfos : nullptr; policy && *policy; ++policy)
        if ((*policy)->oid != SEC_OID_UNKNOWN && ev_roots.IsEVPolicy((*policy)->oid)) return (*policy)->oid;
    return SEC_OID_UNKNOWN;
}

/// What to ask NSS about a leaf.
struct PKIXQuestion {
    CERTCertificate* leaf;
    const CERTCertList* anchors;  // besides those that NSS trusts; or null
    bool may_fetch;
    bool checks_revocation = false;
    bool fails_without_revocation_news = false;
    SECOidTag policy = SEC_OID_UNKNOWN;  // under which the chain must be valid; unknown: any
};

/// The flags must outlive the parameters, which point into them.
struct RevocationFlags {
    PRUint64 of_methods[cert_revocation_method_count];
    CERTRevocationMethodIndex preferred;
    CERTRevocationFlags flags;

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
        flags = {tests, tests};
    }
    RevocationFlags(const RevocationFlags&) = delete;
};

/// A call of NSS, to which parameters can be added. On success it fills the chain.
class PKIXCall {
public:
    explicit PKIXCall(const PKIXQuestion& question) : question_(question), revocation_(question) {
        Add(cert_pi_revocationFlags).pointer.revocation = &revocation_.flags;
        if (question.policy != SEC_OID_UNKNOWN) AddPolicy(question.policy);
        if (question.anchors) {
            Add(cert_pi_trustAnchors).pointer.chain = question.anchors;
            Add(cert_pi_useOnlyTrustAnchors).scalar.b = PR_FALSE;
        }
        Add(cert_pi_date).scalar.time = BaseTimeToPRTime(Time::Now());  // else NSS looks at a clock of its own
    }
    void AddPolicy(SECOidTag policy) {
        policy_ = policy;
        CERTValParamInValue& value = Add(cert_pi_policyOID);
        value.array.oids = &policy_;
        value.arraySize = 1;
    }
    void AddFetchingOfIssuers() { Add(cert_pi_useAIACertFetch).scalar.b = PR_TRUE; }

    /// 0, or why there is no such chain.
    int Run(BuiltChain& chain) {
        std::vector<CERTValInParam> input = input_;
        input.push_back({cert_pi_end, {}});
        CERTValOutParam output[] = {{cert_po_certList, {}}, {cert_po_trustAnchor, {}}, {cert_po_end, {}}};
        int error = 0;
        if (CERT_PKIXVerifyCert(question_.leaf, certificateUsageSSLServer, input.data(), output, nullptr) != SECSuccess) {
            error = PORT_GetError();
            if (error == 0) error = SEC_ERROR_LIBRARY_FAILURE;  // a failure without a reason is still one
        }
        chain.list.reset(output[0].value.pointer.chain);
        chain.trust_anchor.reset(output[1].value.pointer.cert);
        RethrowFromNSSCallbacks();
        return error;
    }

private:
    CERTValParamInValue& Add(CERTValParamInType type) { return input_.emplace_back(CERTValInParam{type, {}}).value; }

    const PKIXQuestion& question_;
    const RevocationFlags revocation_;
    SECOidTag policy_ = SEC_OID_UNKNOWN;
    std::vector<CERTValInParam> input_;
};

/// Whether another answer could still come of it, after issuers were fetched in vain.
bool IsWorthAnotherTry(int nss_error) {
    switch (nss_error) {
        case SEC_ERROR_INVALID_ARGS:
        case SEC_ERROR_UNKNOWN_AIA_LOCATION_TYPE:
        case SEC_ERROR_BAD_HTTP_RESPONSE:
        case SEC_ERROR_BAD_LDAP_RESPONSE:
        case SEC_ERROR_BAD_INFO_ACCESS_LOCATION:
            return false;
        default:
            return nss_error >= SEC_ERROR_BASE && nss_error < SEC_ERROR_BASE + 1000;
    }
}

/// 0 for a chain that holds; else NSS's reason why there is none.
int RunPKIXVerification(const PKIXQuestion& question, BuiltChain& chain) {
    PKIXCall call(question);
    int error = call.Run(chain);

    if (question.may_fetch && (error == SEC_ERROR_BAD_SIGNATURE || error == SEC_ERROR_UNKNOWN_ISSUER)) {
        call.AddFetchingOfIssuers();
        const int later_error = call.Run(chain);
        if (later_error != 0 && !IsWorthAnotherTry(later_error)) return error;
        error = later_error;
    }

    // Some authorities demand that a policy is named; then the leaf's own will do.
    if (question.policy == SEC_OID_UNKNOWN && error == SEC_ERROR_POLICY_VALIDATION_FAILED) {
        if (const SECOidTag policy = FirstPolicy(question.leaf); policy != SEC_OID_UNKNOWN) {
            call.AddPolicy(policy);
            if (call.Run(chain) == 0) return 0;
        }
    }
    return error;
}

enum CRLSetChainResult { kChainIsFine, kChainIsRevoked, kChainIsUndecided };

CRLSetChainResult CheckChainAgainstCRLSet(const BuiltChain& chain, const CRLSet* crl_set) {
    if (!crl_set) return kChainIsUndecided;
    std::vector<const CERTCertificate*> certificates = chain.AllCertificates();
    std::reverse(certificates.begin(), certificates.end());  // from the root, as issuers come before what they issue
    std::string issuer_key;
    bool is_covered = false;
    for (const CERTCertificate* certificate : certificates) {
        const std::string key = dulm::sha256(BytesOfNSSItem(certificate->derPublicKey));
        CRLSet::Result result = crl_set->CheckSPKI(key);
        if (result != CRLSet::REVOKED && !issuer_key.empty())
            result = crl_set->CheckSerial(BytesOfNSSItem(certificate->serialNumber), issuer_key);
        if (result == CRLSet::REVOKED) return kChainIsRevoked;
        is_covered = result == CRLSet::NOT_REVOKED;
        issuer_key = key;
    }
    return is_covered && !crl_set->IsExpired() ? kChainIsFine : kChainIsUndecided;
}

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

/// The list may end in a root that is the trust anchor once more, in another certificate for the same key.
bool IsRootAgain(const CERTCertificate* certificate, const CERTCertificate* next) {
    return certificate->isRoot && next && BytesOfNSSItem(certificate->derPublicKey) == BytesOfNSSItem(next->derPublicKey);
}

void DescribeChain(const BuiltChain& chain, const std::vector<X509CertificateRef>& additional_trust_anchors,
                   CertificateVerifyResult* result) {
    const CERTCertificate* const root = chain.trust_anchor.get();
    result->is_issued_by_known_root = IsBuiltInRoot(root);
    result->is_issued_by_additional_trust_anchor =
        root && std::any_of(additional_trust_anchors.begin(), additional_trust_anchors.end(),
                            [&](const X509CertificateRef& anchor) { return *anchor->cert_handle() == BytesOfNSSItem(root->derCert); });

    const std::vector<const CERTCertificate*> all = chain.AllCertificates();
    std::vector<CertificateHandle> handles;
    for (size_t i = 0; i < all.size(); ++i) {
        const std::string_view key = BytesOfNSSItem(all[i]->derPublicKey);
        result->public_key_hashes.push_back({HASH_VALUE_SHA1, dulm::sha1(key)});
        result->public_key_hashes.push_back({HASH_VALUE_SHA256, dulm::sha256(key)});

        const bool is_anchor = root && i + 1 == all.size();
        if (i > 0 && !is_anchor && IsRootAgain(all[i], i + 1 < all.size() ? all[i + 1] : nullptr)) continue;
        if (!is_anchor) NoteSignatureAlgorithm(*all[i], result);
        handles.push_back(CreateCertificateHandle(BytesOfNSSItem(all[i]->derCert)));
    }
    if (X509CertificateRef built = X509Certificate::CreateFromHandles(std::move(handles))) result->verified_cert = std::move(built);
}

/// The error that the caller gets for NSS's; it goes into the status, too.
int Refuse(int nss_error, const std::string& host, CertStatus& status) {
    LogRecord(kLogError) << "CERT_PKIXVerifyCert for " << host << " failed err=" << nss_error;
    if (nss_error == SEC_ERROR_CERT_NOT_VALID && status & CERT_STATUS_DATE_INVALID) nss_error = SEC_ERROR_EXPIRED_CERTIFICATE;
    const int error = CertVerifyProcNSS::MapNSSErrorToNetError(nss_error);
    const CertStatus found = CertStatusFromNetError(error);
    status |= found;
    return found ? NetErrorFromCertStatus(status) : error;
}

/// Whether there is also a chain under the question's policy, to a root that may vouch for it.
bool HasExtendedValidation(const PKIXQuestion& question, const CRLSet* crl_set, const EVRootCAMetadata& ev_roots) {
    BuiltChain chain;
    return RunPKIXVerification(question, chain) == 0 && chain.trust_anchor && CheckChainAgainstCRLSet(chain, crl_set) != kChainIsRevoked &&
           ev_roots.RootHasEVPolicy(dulm::sha1(BytesOfNSSItem(chain.trust_anchor->derCert)), question.policy);
}

}  // namespace

int CertVerifyProcNSS::VerifyInternal(const X509Certificate& certificate, const std::string& host, const std::string&, int flags,
                                      const CRLSet* crl_set, const std::vector<X509CertificateRef>& additional_trust_anchors,
                                      CertificateVerifyResult* result) const {
    RegisterNSSHttpClient();
    TrustAuthoritiesOfMachine();
    CertStatus& status = result->cert_status;
    const NSSCertificate leaf = KnownToNSS(*certificate.cert_handle());
    if (!leaf) {
        status |= CERT_STATUS_INVALID;
        return ERR_CERT_INVALID;
    }
    std::vector<NSSCertificate> intermediates;  // it is enough that NSS knows them
    for (const CertificateHandle& intermediate : certificate.intermediate_ca_certs()) intermediates.push_back(KnownToNSS(*intermediate));

    if (!certificate.MatchesHost(host, result->common_name_fallback_used)) status |= CERT_STATUS_COMMON_NAME_INVALID;
    if (CERT_CheckCertValidTimes(leaf.get(), BaseTimeToPRTime(Time::Now()), PR_TRUE) != secCertTimeValid)
        status |= CERT_STATUS_DATE_INVALID;

    const NSSCertificateList anchors = ListForNSS(additional_trust_anchors);
    const bool may_fetch = flags & CERT_VERIFY_NETWORK_FETCH;
    const bool checks_revocation = may_fetch && flags & CERT_VERIFY_REVOCATION;
    if (checks_revocation) status |= CERT_STATUS_REV_CHECKING_ENABLED;
    PKIXQuestion question{leaf.get(), anchors.get(), may_fetch, checks_revocation};
    BuiltChain chain;
    int nss_error = RunPKIXVerification(question, chain);
    if (nss_error == 0 && flags & CERT_VERIFY_LOCAL_ANCHOR_REVOCATION && !IsBuiltInRoot(chain.trust_anchor.get())) {
        status |= CERT_STATUS_REV_CHECKING_ENABLED;
        question.checks_revocation = question.fails_without_revocation_news = true;
        nss_error = RunPKIXVerification(question, chain);
    }
    if (nss_error != 0) return Refuse(nss_error, host, status);

    DescribeChain(chain, additional_trust_anchors, result);
    const CRLSetChainResult crl_result = CheckChainAgainstCRLSet(chain, crl_set);
    if (crl_result == kChainIsRevoked) return Refuse(SEC_ERROR_REVOKED_CERTIFICATE, host, status);
    if (status & CERT_STATUS_ALL_ERRORS) return NetErrorFromCertStatus(status);

    const SECOidTag ev_policy = flags & CERT_VERIFY_EV ? FirstEVPolicy(leaf.get(), ev_roots_) : SEC_OID_UNKNOWN;
    if (ev_policy == SEC_OID_UNKNOWN) return OK;
    const bool checks_ev = checks_revocation || (may_fetch && flags & CERT_VERIFY_EV_REVOCATION && crl_result != kChainIsFine);
    if (checks_ev) status |= CERT_STATUS_REV_CHECKING_ENABLED;
    if (HasExtendedValidation({leaf.get(), anchors.get(), may_fetch, checks_ev, true, ev_policy}, crl_set, ev_roots_))
        status |= CERT_STATUS_IS_EV;
    return OK;
}

}  // namespace net
