/*
 * Searches depth first for a chain from a server's certificate to a trusted authority. At each
 * certificate it tries the trusted authorities with the issuer's name, then what the server sent,
 * then downloads. The first round goes without downloads; a second one with them follows only if
 * it fails and the sources can download. A step up needs a signature that verifies, and a way that
 * reaches a trusted end is judged by Judge, which leaves all but the dates to OpenSSL. Limits on
 * length, signatures and downloads keep the search finite.
 */
#include "net/cert/chain_search.h"

#include <secerr.h>

#include <algorithm>
#include <list>
#include <optional>

#include "net/cert/decoded_certificate.h"
#include "net/crypto/openssl_pointers.h"

namespace net {

// Counts the way without its trusted end, which is still tried at this length: a chain may have 21
// certificates.
constexpr size_t kLongestChain = 20;
// Holds for one round, and Run refills it for the second. What OpenSSL verifies again in Judge
// isn't counted.
constexpr int kMostSignatures = 100;  // that are checked for one server
constexpr int kMostDownloads = 5;

namespace {

std::string IssuerNameOf(const X509* certificate) {
    const uint8_t* bytes = nullptr;
    size_t size = 0;
    if (!X509_NAME_get0_der(X509_get_issuer_name(certificate), &bytes, &size)) return "";
    return {reinterpret_cast<const char*>(bytes), size};
}

/// Where the issuer's certificate can be had, as the certificate says.
std::vector<std::string> IssuerURLsOf(const X509* certificate) {
    std::vector<std::string> urls;
    const OpenSSLPointer<AUTHORITY_INFO_ACCESS, AUTHORITY_INFO_ACCESS_free> places(
        static_cast<AUTHORITY_INFO_ACCESS*>(X509_get_ext_d2i(certificate, NID_info_access, nullptr, nullptr)));
    // The list is null if the extension is absent or unreadable. Its count is then -1, and the
    // loop doesn't run.
    for (int i = 0; i < sk_ACCESS_DESCRIPTION_num(places.get()); ++i) {
        const ACCESS_DESCRIPTION* const place = sk_ACCESS_DESCRIPTION_value(places.get(), i);
        if (OBJ_obj2nid(place->method) != NID_ad_ca_issuers || place->location->type != GEN_URI) continue;
        const ASN1_IA5STRING* const url = place->location->d.uniformResourceIdentifier;
        urls.emplace_back(reinterpret_cast<const char*>(ASN1_STRING_get0_data(url)), size_t(ASN1_STRING_length(url)));
    }
    return urls;
}

int NSSErrorOf(int error, bool is_of_authority) {
    switch (error) {
        case X509_V_ERR_INVALID_PURPOSE:
            return is_of_authority ? SEC_ERROR_CA_CERT_INVALID : SEC_ERROR_INADEQUATE_CERT_TYPE;
        case X509_V_ERR_INVALID_CA:
            return SEC_ERROR_CA_CERT_INVALID;
        case X509_V_ERR_PERMITTED_VIOLATION:
        case X509_V_ERR_EXCLUDED_VIOLATION:
            return SEC_ERROR_CERT_NOT_IN_NAME_SPACE;
        default:
            return SEC_ERROR_CERT_NOT_VALID;
    }
}

bool ServesEveryPurpose(X509* certificate) {
    // The flag must be tested first: without the extension OpenSSL reports all usages as set, and
    // the certificate would seem to name every purpose.
    return X509_get_extension_flags(certificate) & EXFLAG_XKUSAGE && X509_get_extended_key_usage(certificate) & XKU_ANYEKU;
}

/// A root is trusted as it is, whatever its certificate says. Of other authorities, OpenSSL wants to hear that they are for servers.
int JudgeFault(int is_good, X509_STORE_CTX* context) {
    const int error = X509_STORE_CTX_get_error(context), depth = X509_STORE_CTX_get_error_depth(context);
    // Faults of the leaf, at depth 0, are never excused. In a chain of three the root is at depth
    // 2.
    if (is_good || depth == 0) return is_good;
    const bool is_root = depth == sk_X509_num(X509_STORE_CTX_get0_chain(context)) - 1;
    if (error == X509_V_ERR_INVALID_PURPOSE) return is_root || ServesEveryPurpose(X509_STORE_CTX_get_current_cert(context));
    return is_root && error == X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION;
}

bool IsNamedAsIssuer(const X509* authority, const X509* certificate) {
    return X509_NAME_cmp(X509_get_subject_name(authority), X509_get_issuer_name(certificate)) == 0;
}

/// By whichever of its certificates.
bool IsSameAuthority(const X509* one, const X509* other) {
    // Name and key decide, not the bytes, so cross-signed certificates of one authority count as
    // one and can't lead the search in a circle.
    return X509_NAME_cmp(X509_get_subject_name(one), X509_get_subject_name(other)) == 0 &&
           EVP_PKEY_eq(X509_get0_pubkey(one), X509_get0_pubkey(other)) == 1;
}

/// Nothing else decides: what a certificate says of its issuer's key and number may be of an earlier one.
int HasSigned(X509_STORE_CTX*, X509* certificate, X509* authority) {
    // Serves both OpenSSL, as its test for an issuer, and HasSignedLast, which passes no context.
    EVP_PKEY* const key = X509_get0_pubkey(authority);
    return key && IsNamedAsIssuer(authority, certificate) && X509_verify(certificate, key) == 1;
}

/// Goes up from the leaf, one signature at a time, and back where a way ends.
class ChainSearch {
public:
    ChainSearch(const CertificateHandle& leaf, const ChainSources& sources) : leaf_(leaf), sources_(sources) {
        for (const CertificateHandle& certificate : sources.sent) authorities_.emplace_back(certificate);
    }

    FoundChain Run() {
        if (!leaf_.x509) return {{}, SEC_ERROR_BAD_DER};
        if (sources_.is_distrusted(*leaf_.handle)) return {{}, SEC_ERROR_UNTRUSTED_CERT};
        bool is_found = GoOn();
        if (!is_found && sources_.download) {
            // A failed round has taken back all its steps, so the way holds only the leaf again.
            downloads_left_ = kMostDownloads;
            signatures_left_ = kMostSignatures;
            is_found = GoOn();
        }
        if (!is_found) return {{}, error_ ? error_ : SEC_ERROR_UNKNOWN_ISSUER};
        FoundChain chain;
        for (const Link* link : way_) chain.certificates.push_back(link->handle);
        return chain;
    }

private:
    struct Link {
        explicit Link(const CertificateHandle& handle) : handle(handle), x509(X509FromDER(*handle)) {}
        CertificateHandle handle;
        X509Pointer x509;
    };

    /// Whether the way so far leads on to somebody who is trusted.
    bool GoOn() {
        const X509* const last = way_.back()->x509.get();
        for (const CertificateHandle& authority : sources_.trusted(IssuerNameOf(last)))
            if (IsGoodEnd(authority)) return true;
        if (way_.size() == kLongestChain) return false;
        for (const Link& authority : authorities_)  // a list: it may grow meanwhile
            if (GoOnWith(authority)) return true;
        for (const std::string& url : downloads_left_ > 0 ? IssuerURLsOf(last) : std::vector<std::string>()) {
            // Tested again for each URL, because the search further up may have used the rest
            // meanwhile.
            if (downloads_left_-- <= 0) break;
            // What is downloaded stays in the list even if it leads nowhere now, and can be tried
            // at other places.
            for (const CertificateHandle& certificate : sources_.download(url))
                if (GoOnWith(authorities_.emplace_back(certificate))) return true;
        }
        return false;
    }

    bool GoOnWith(const Link& authority) {
        const auto is_circle = [&](const Link* link) { return IsSameAuthority(link->x509.get(), authority.x509.get()); };
        // The cheap tests come first. A signature is verified only for a readable authority that
        // isn't yet on the way.
        if (!authority.x509 || std::any_of(way_.begin(), way_.end(), is_circle) || !HasSignedLast(authority)) return false;
        if (sources_.is_distrusted(*authority.handle)) {
            // Replaces an earlier error, unlike in IsGoodEnd, and no later one displaces it.
            error_ = SEC_ERROR_UNTRUSTED_ISSUER;
            return false;
        }
        way_.push_back(&authority);
        if (GoOn()) return true;
        way_.pop_back();
        return false;
    }

    bool IsGoodEnd(const CertificateHandle& authority) {
        end_.emplace(authority);
        if (!HasSignedLast(*end_)) return false;
        const int error = Judge();
        // A trusted certificate that is already last on the way isn't added twice, so a trusted
        // self-signed server gives a chain of one. The pointer stays good because success ends the
        // search and nothing replaces end_ any more.
        if (error == 0 && *authority != *way_.back()->handle) way_.push_back(&*end_);  // else the server itself is trusted
        if (error != 0 && error_ == 0) error_ = error;
        return error == 0;
    }

    bool HasSignedLast(const Link& authority) {
        X509* const last = way_.back()->x509.get();
        // The name is compared before the count goes down, so only real signature checks use it
        // up.
        if (!authority.x509 || !IsNamedAsIssuer(authority.x509.get(), last) || signatures_left_ == 0) return false;
        --signatures_left_;
        return HasSigned(nullptr, last, authority.x509.get());
    }

    /// 0, or what is wrong with the way to the end.
    int Judge() const {
        // The leaf is left out: VerifyInternal notes its dates itself, and an outdated leaf still
        // gets its chain.
        const auto is_outdated = [this](const Link* link) { return *link->handle != *leaf_.handle && !IsValidNow(*link->handle); };
        if (is_outdated(&*end_) || std::any_of(way_.begin(), way_.end(), is_outdated)) return SEC_ERROR_EXPIRED_ISSUER_CERTIFICATE;

        const X509Stack links(sk_X509_new_null()), trusted(sk_X509_new_null());
        for (const Link* link : way_) sk_X509_push(links.get(), link->x509.get());
        sk_X509_push(trusted.get(), end_->x509.get());
        const X509Store store(X509_STORE_new());
        const OpenSSLPointer<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new());
        if (!store || !context) return SEC_ERROR_NO_MEMORY;
        X509_STORE_set_check_issued(store.get(), HasSigned);
        if (!X509_STORE_CTX_init(context.get(), store.get(), leaf_.x509.get(), links.get())) return SEC_ERROR_NO_MEMORY;
        // Makes this one authority the only trusted one for OpenSSL, in place of what a store
        // would hold.
        X509_STORE_CTX_set0_trusted_stack(context.get(), trusted.get());
        X509_STORE_CTX_set_verify_cb(context.get(), JudgeFault);
        X509_VERIFY_PARAM* const rules = X509_STORE_CTX_get0_param(context.get());
        X509_VERIFY_PARAM_set_purpose(rules, X509_PURPOSE_SSL_SERVER);
        X509_VERIFY_PARAM_set_auth_level(rules, 0);  // weak keys and digests are judged elsewhere
        // The trusted end need not be self-signed, hence the partial chain. Time is left out
        // because the dates were checked above.
        X509_VERIFY_PARAM_set_flags(rules, X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
        if (X509_verify_cert(context.get()) == 1) return 0;
        return NSSErrorOf(X509_STORE_CTX_get_error(context.get()), X509_STORE_CTX_get_error_depth(context.get()) > 0);
    }

    const Link leaf_;
    const ChainSources& sources_;
    // The way keeps pointers to these links. A list doesn't move its elements when downloads are
    // added, as a vector would.
    std::list<Link> authorities_;
    std::vector<const Link*> way_{&leaf_};
    std::optional<Link> end_;  // the trusted authority that is being tried
    int signatures_left_ = kMostSignatures, downloads_left_ = 0;
    int error_ = 0;  // of the first way that had an end
};

}  // namespace

FoundChain FindChain(const CertificateHandle& leaf, const ChainSources& sources) { return ChainSearch(leaf, sources).Run(); }

}  // namespace net
