#include "net/url/qurl.h"

#include "net/runtime/strings.h"
#include "net/url/percent_escape.h"

namespace net {

template <class Write>
QURL QURL::Written(size_t expected_length, Write write) {
    QURL url;
    url.spec_.reserve(expected_length + 32);
    CanonicalizerOutput output(url.spec_);
    url.is_valid_ = write(output, url.parsed_);
    return url;
}

QURL QURL::FromText(std::string_view text) {
    return Written(text.size(), [&](auto& output, auto& parsed) { return CanonicalizeURL(text, output, parsed); });
}

const std::string& QURL::SpecOrEmpty() const {
    static const std::string& none = *new std::string;
    return is_valid_ ? spec_ : none;
}

std::optional<QURL> QURL::InnerURL() const {
    if (!is_valid_ || !parsed_.inner) return {};
    const int32_t begin = parsed_.inner->scheme.begin;
    return FromText(std::string_view(spec_).substr(begin, parsed_.inner->SpecLength() - begin));
}

QURL QURL::ResolveRelative(std::string_view reference) const {
    if (!is_valid_) return {};
    QURL url =
        Written(spec_.size(), [&](auto& output, auto& parsed) { return ResolveRelativeURL(spec_, parsed_, reference, output, parsed); });
    return url.is_valid_ ? url : QURL();
}

QURL QURL::WithReplacedParts(const URLReplacements& replacements) const {
    if (!is_valid_) return {};
    return Written(spec_.size(),
                   [&](auto& output, auto& parsed) { return ReplaceURLComponents(spec_, parsed_, replacements, output, parsed); });
}

QURL QURL::OriginOnly() const {
    if (!is_valid_ || !IsStandardScheme(Part(kScheme))) return {};
    if (const auto inner = InnerURL()) return inner->OriginOnly();
    return WithReplacedParts(URLReplacements().Clear(kUsername).Clear(kPassword).Clear(kPath).Clear(kQuery).Clear(kRef));
}

QURL QURL::StripCredentialsAndRef() const { return WithReplacedParts(URLReplacements().Clear(kUsername).Clear(kPassword).Clear(kRef)); }

QURL QURL::AsReferrer() const { return IsHTTPOrHTTPS() ? StripCredentialsAndRef() : QURL(); }

bool QURL::HasScheme(std::string_view lowercase) const { return Has(kScheme) && EqualsLowercaseLiteral(Part(kScheme), lowercase); }

bool QURL::IsSecureSchemeOrInner() const {
    if (IsSecureScheme()) return true;
    const auto inner = InnerURL();
    return inner && inner->IsSecureScheme();
}

int QURL::PortOrSchemeDefault() const {
    const int port = ParsePortNumber(Part(kPort));
    return port == kPortUnspecified ? DefaultPortOfScheme(Part(kScheme)) : port;
}

std::string QURL::PathAndQuery() const {
    if (!Has(kPath)) return {};
    const int32_t begin = parsed_.path.begin;
    return spec_.substr(begin, (Has(kQuery) ? parsed_.query : parsed_.path).End() - begin);
}

std::string QURL::HostWithoutBrackets() const {
    std::string_view host = Part(kHost);
    if (host.size() >= 2 && host.front() == '[' && host.back() == ']') host = host.substr(1, host.size() - 2);
    return std::string(host);
}

bool QURL::HostIsIPLiteral() const {
    std::string ignored;
    CanonicalizerOutput output(ignored);
    return is_valid_ && CanonIPAddress(Part(kHost), output).IsIPAddress();
}

bool QURL::MatchesDomain(std::string_view domain) const {
    if (!is_valid_ || domain.empty()) return false;
    if (const auto inner = InnerURL()) return inner->MatchesDomain(domain);
    std::string_view host = Part(kHost);
    if (host.ends_with('.') && !domain.ends_with('.')) host.remove_suffix(1);
    if (!EndsWithText(host, domain, MatchCase::kIgnoreAscii)) return false;
    return host.size() == domain.size() || domain[0] == '.' || host[host.size() - domain.size() - 1] == '.';
}

std::optional<std::string> NSURLTextFromQURL(const QURL& url) {
    if (!url.IsValid()) return {};
    std::string escaped[kURLPartCount];
    URLReplacements replacements;
    for (URLPart part : {kPath, kQuery, kRef}) {
        escaped[part] = PercentEscapeForURL(url.Part(part));
        if (!escaped[part].empty()) replacements.Set(part, escaped[part]);
    }
    return url.WithReplacedParts(replacements).PossiblyInvalidSpec();
}

std::string CookieSourceOfURL(const QURL& url) {
    if (url.HasScheme("file")) return url.SpecOrEmpty();
    URLReplacements replacements;
    replacements.Clear(kPort);
    if (url.IsSecureScheme()) replacements.Set(kScheme, "http");
    return url.OriginOnly().WithReplacedParts(replacements).SpecOrEmpty();
}

}  // namespace net
