/*
 * Keeps a server's chain as shared DER strings and answers questions about it. The factories meet
 * in CreateFromHandles, which refuses incomplete chains and parts the leaf from its intermediates.
 * The constructor decodes the leaf once and keeps its names, dates, number and fingerprints; other
 * facts are decoded from the bytes when asked for. Equal certificates share one string through a
 * cache that doesn't keep them alive. Matching a host works on plain names, so it can be used
 * without a certificate object.
 */
#include "net/cert/x509_certificate.h"

#include <algorithm>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/cert/decoded_certificate.h"
#include "net/url/url_canon.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/system/security.h"

namespace net {

constexpr size_t kPEMLineLength = 64;

namespace {

/// Keeps equal certificates together: chains share their intermediates.
class CertificateHandleCache : public dulm::NSObject {
public:
    // Search and insertion happen under one lock, so two threads that bring the same bytes at once
    // get the same string.
    CertificateHandle Insert(std::string_view der) {
        std::lock_guard guard(mutex_);
        const auto found = handles_.find(der);
        if (found != handles_.end()) {
            if (CertificateHandle handle = found->second.lock()) return handle;
            handles_.erase(found);  // its last holder is just letting go
        }
        // The deleter holds the cache, which therefore outlives its handles. The entry is removed
        // before the bytes are freed, because its key points into them.
        const CertificateHandle handle(new std::string(der), [self = dulm::strong(this)](const std::string* bytes) {
            self->Remove(*bytes);
            delete bytes;
        });
        // The key views the new string and not the caller's bytes, which may be gone after the
        // call.
        handles_.emplace(*handle, handle);
        return handle;
    }

private:
    void Remove(const std::string& der) {
        std::lock_guard guard(mutex_);
        const auto found = handles_.find(der);
        // The address decides, not the content. Between the last release and this call, another
        // thread may have inserted a new string with equal bytes, and its entry has to stay.
        if (found != handles_.end() && found->first.data() == der.data()) handles_.erase(found);
    }

    std::mutex mutex_;
    std::unordered_map<std::string_view, std::weak_ptr<const std::string>> handles_;  // by the bytes that they hold
};

}  // namespace

CertificateHandle CreateCertificateHandle(std::string_view der) {
    if (!DecodedCertificate(der)) return nullptr;
    return dulm::shared<CertificateHandleCache>().Insert(der);
}

std::string CertificatePrincipal::GetDisplayName() const {
    if (!common_name.empty()) return common_name;
    if (!organization_names.empty()) return organization_names.front();
    if (!organization_unit_names.empty()) return organization_unit_names.front();
    return "";
}

X509CertificateRef X509Certificate::CreateFromDERCertChain(const std::vector<std::string_view>& der_certificates) {
    std::vector<CertificateHandle> handles;
    // What can't be decoded leaves a null here, for which CreateFromHandles refuses the whole
    // chain.
    for (const std::string_view der : der_certificates) handles.push_back(CreateCertificateHandle(der));
    return CreateFromHandles(std::move(handles));
}

X509CertificateRef X509Certificate::CreateFromHandles(std::vector<CertificateHandle> chain) {
    if (chain.empty() || std::count(chain.begin(), chain.end(), nullptr)) return nullptr;
    // The leaf is moved out before its place is erased; what remains are the intermediates in
    // their order.
    CertificateHandle leaf = std::move(chain.front());
    chain.erase(chain.begin());
    return std::make_shared<X509Certificate>(std::move(leaf), std::move(chain));
}

X509CertificateRef X509Certificate::CreateFromPickle(PickleReader& reader, PickleLayout layout) {
    std::vector<CertificateHandle> handles;
    const auto read = [&] {
        std::string_view der;
        if (!reader.ReadData(der)) return false;
        handles.push_back(CreateCertificateHandle(der));
        return handles.back() != nullptr;
    };
    // 64 bits hold the signed and the unsigned count alike. The single layout keeps the 1; a count
    // after the leaf leaves the leaf out, while a count at the start includes it.
    int64_t left = 1;
    int32_t count = 0;
    uint32_t intermediates = 0;
    if (layout == kCountFirst) {
        if (!reader.ReadInt(count)) return nullptr;
        left = count;
    }
    if (layout == kCountAfterLeaf) {
        if (!read() || !reader.ReadUInt32(intermediates)) return nullptr;
        left = intermediates;
    }
    // A count of zero or less reads nothing, and the empty chain then gives null. Nothing is
    // reserved for the count, so one that is far too large just fails at the first missing
    // certificate.
    for (; left > 0; --left)
        if (!read()) return nullptr;
    return CreateFromHandles(std::move(handles));
}

void X509Certificate::WriteToPickle(Pickle& pickle) const {
    // The leaf is counted, too: with two intermediates this writes 3, as kCountFirst expects.
    pickle.WriteInt(int32_t(intermediate_ca_certs_.size() + 1));
    pickle.WriteString(*cert_handle_);
    for (const CertificateHandle& certificate : intermediate_ca_certs_) pickle.WriteString(*certificate);
}

X509Certificate::X509Certificate(CertificateHandle leaf, std::vector<CertificateHandle> intermediates)
    : cert_handle_(std::move(leaf)), intermediate_ca_certs_(std::move(intermediates)) {
    // Bytes that can't be decoded leave these fields at their defaults. The handle itself must not
    // be null.
    if (DecodedCertificate fields(*cert_handle_); fields) {
        subject_ = ParseCertPrincipal(fields->subject);
        issuer_ = ParseCertPrincipal(fields->issuer);
        valid_start_ = ParseCertDate(fields->validity.notBefore);
        valid_expiry_ = ParseCertDate(fields->validity.notAfter);
        serial_number_ = BytesOfNSSItem(fields->serialNumber);
    }
    fingerprint_ = dulm::sha1(*cert_handle_);
    std::string authorities;
    // The order counts: the same intermediates in another order give another fingerprint.
    for (const CertificateHandle& certificate : intermediate_ca_certs_) authorities += *certificate;
    ca_fingerprint_ = dulm::sha1(authorities);
}

std::string X509Certificate::CalculateSHA256Fingerprint() const { return dulm::sha256(*cert_handle_); }

SubjectAltNames X509Certificate::GetSubjectAltNames() const {
    DecodedCertificate fields(*cert_handle_);
    return fields ? GetNSSSubjectAltName(fields.get()) : SubjectAltNames();
}

std::vector<std::string> X509Certificate::CollectDNSNames() const {
    std::vector<std::string> names = GetSubjectAltNames().dns_names;
    // The result is never empty: without a common name it holds one empty string.
    if (names.empty()) names = {subject_.common_name};
    return names;
}

bool X509Certificate::MatchesHost(std::string_view host, bool& common_name_fallback_used) const {
    return HostMatchesNames(host, subject_.common_name, GetSubjectAltNames(), common_name_fallback_used);
}

namespace {

// Splits at the first dot: x.w.test gives x and .w.test, and a name without a dot has an empty
// domain. `label` has to be declared first, since `domain` is cut by its size. Both view the name,
// which must outlive them.
struct LabelAndDomain {
    std::string_view label, domain;  // the domain with its dot
    explicit LabelAndDomain(std::string_view name) : label(name.substr(0, name.find('.'))), domain(name.substr(label.size())) {}
};

std::string_view WithoutLastDot(std::string_view name) { return name.substr(0, name.size() - name.ends_with('.')); }

/// A name directly below a registry shares its domain with strangers.
bool AllowsWildcards(std::string_view host, std::string_view domain) {
    // Neither a name of a single label nor one made of digits and dots can be matched by a
    // wildcard.
    if (domain.empty() || host.find_first_not_of("0123456789.") == host.npos) return false;
    const size_t registry = RegistryLengthOfCanonicalHost(host, UnlistedSuffixFilter::kInclude, PrivateRegistryFilter::kExclude);
    // For bank.co.uk the registry co.uk has 5 characters and the domain .co.uk has 6, which is 5 +
    // 1, so wildcards are refused. A longer domain, or a host without a registry, allows them.
    return registry == 0 || domain.size() != registry + 1;
}

bool NameMatches(const std::string& name, const LabelAndDomain& host, bool allows_wildcards) {
    // A zero byte could make the name look shorter to code that stops there, so such a name
    // matches nothing.
    if (name.empty() || name.find('\0') != name.npos) return false;
    const std::string lowercase = dulm::lowercaseAscii(name);
    const LabelAndDomain pattern(WithoutLastDot(lowercase));
    // The star has to be the whole first label and stands for exactly one: *.w.test fits x.w.test
    // but not a.x.w.test, whose domain is .x.w.test.
    return pattern.domain == host.domain && (pattern.label == host.label || (pattern.label == "*" && allows_wildcards));
}

}  // namespace

bool X509Certificate::HostMatchesNames(std::string_view host, const std::string& common_name, const SubjectAltNames& names,
                                       bool& common_name_fallback_used) {
    // Set before the first return, so callers can rely on it after a failure. Names of either kind
    // rule out the subject: a certificate with just an address never matches a host by its common
    // name.
    common_name_fallback_used = names.dns_names.empty() && names.ip_addresses.empty();
    HostCanonInfo info;
    const bool is_ipv6 = host.find(':') != host.npos;
    // An IPv6 address needs brackets to be read as a host. `text` has to live to the end, as the
    // views below point into it.
    const std::string text = CanonicalizeHostName(is_ipv6 ? "[" + std::string(host) + "]" : std::string(host), info);
    const std::string_view canonical = WithoutLastDot(text);
    if (canonical.empty()) return false;

    if (info.IsIPAddress()) {
        const bool is_ipv4 = info.family == HostFamily::kIPv4;
        // The subject may answer for an IPv4 address, by its exact text. For IPv6 the search below
        // goes through an empty list and fails.
        if (is_ipv4 && common_name_fallback_used) return canonical == common_name;
        const std::string address(info.address.begin(), info.address.begin() + (is_ipv4 ? 4 : 16));
        return std::count(names.ip_addresses.begin(), names.ip_addresses.end(), address) > 0;
    }

    const LabelAndDomain wanted(canonical);
    const bool allows_wildcards = AllowsWildcards(canonical, wanted.domain);
    const auto matches = [&](const std::string& name) { return NameMatches(name, wanted, allows_wildcards); };
    if (common_name_fallback_used) return matches(common_name);
    return std::any_of(names.dns_names.begin(), names.dns_names.end(), matches);
}

bool X509Certificate::IsIssuedByEncoded(const std::vector<std::string>& issuer_names) const {
    // The decoded names use memory of the arena and point into `issuer_names`, so both must last
    // until the comparisons are done.
    const NSSArena arena = NewNSSArena();
    std::vector<CERTName> names(issuer_names.size());
    for (size_t i = 0; i < names.size(); ++i) {
        const SECItem der = NSSItemOver(issuer_names[i]);
        if (SEC_QuickDERDecodeItem(arena.get(), &names[i], SEC_ASN1_GET(CERT_NameTemplate), &der) != SECSuccess) return false;
    }
    const auto is_issued_by_one = [&](const CertificateHandle& certificate) {
        DecodedCertificate fields(*certificate);
        return fields && std::any_of(names.begin(), names.end(),
                                     [&](const CERTName& name) { return CERT_CompareName(&fields->issuer, &name) == SECEqual; });
    };
    // The intermediates' issuers count as well, so a root is recognized even if the chain stops
    // just below it.
    return is_issued_by_one(cert_handle_) || std::any_of(intermediate_ca_certs_.begin(), intermediate_ca_certs_.end(), is_issued_by_one);
}

std::string EncodeDERAsPEM(std::string_view der) {
    const std::string body = dulm::base64FromBytes(der);
    std::string text = "-----BEGIN CERTIFICATE-----\n";
    // The last line may be shorter: a body of 100 characters gives lines of 64 and 36.
    for (size_t at = 0; at < body.size(); at += kPEMLineLength) text += body.substr(at, kPEMLineLength) + "\n";
    return text + "-----END CERTIFICATE-----\n";
}

std::vector<std::string> X509Certificate::EncodeChainAsPEM() const {
    std::vector<std::string> texts{EncodeDERAsPEM(*cert_handle_)};
    for (const CertificateHandle& certificate : intermediate_ca_certs_) texts.push_back(EncodeDERAsPEM(*certificate));
    return texts;
}

PublicKeyFacts GetCertificatePublicKeyInfo(const CertificateHandle& certificate) {
    DecodedCertificate fields(*certificate);
    // Without a readable certificate the answer is a size of 0 and an unknown type.
    return fields ? GetNSSPublicKeyInfo(*fields.get()) : PublicKeyFacts();
}

DictValue MakeCertificateChainLogParameters(const X509Certificate& certificate) {
    ArrayValue texts;
    // The texts are a temporary that lives as long as the loop, so they can be moved out of it.
    for (std::string& text : certificate.EncodeChainAsPEM()) texts.emplace_back(std::move(text));
    DictValue parameters;
    parameters.Set("certificates", std::move(texts));
    return parameters;
}

}  // namespace net
