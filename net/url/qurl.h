#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "net/url/url_util.h"

namespace net {

/// A URL in its canonical form: two of them are the same when their texts are. Any text makes one; what isn't valid keeps a
/// readable text, to be shown.
///
///     const QURL url = QURL::FromText("HTTP://Example.com:80/a/../b");     // http://example.com/b
///     if (url.IsValid()) fetch(url.ResolveRelative("c?d"));
class QURL {
public:
    QURL() = default;  // empty, and not valid
    static QURL FromText(std::string_view text);

    bool IsValid() const { return is_valid_; }
    bool IsEmpty() const { return spec_.empty(); }
    /// The text of a valid URL; nothing else ever goes out.
    const std::string& SpecOrEmpty() const;
    const std::string& PossiblyInvalidSpec() const { return spec_; }  // to show, not to load
    const Parsed& Parts() const { return parsed_; }
    std::string_view Part(URLPart part) const { return parsed_[part].In(spec_); }
    bool Has(URLPart part) const { return parsed_[part].IsPresent(); }
    /// Of a filesystem URL, the URL of what holds the files.
    std::optional<QURL> InnerURL() const;

    // These give the empty URL where there is no answer.
    QURL ResolveRelative(std::string_view reference) const;
    QURL WithReplacedParts(const URLReplacements& replacements) const;
    QURL OriginOnly() const;  // scheme, host and port
    QURL AsReferrer() const;  // of a page on the web: without user, password and ref
    QURL StripCredentialsAndRef() const;
    /// For request lines and cache keys.
    std::string SpecWithoutCredentialsAndRef() const { return StripCredentialsAndRef().SpecOrEmpty(); }

    bool HasScheme(std::string_view lowercase) const;
    bool IsHTTPOrHTTPS() const { return HasScheme("http") || HasScheme("https"); }
    bool IsWebSocketScheme() const { return HasScheme("ws") || HasScheme("wss"); }
    bool IsSecureScheme() const { return HasScheme("https") || HasScheme("wss"); }
    bool IsSecureSchemeOrInner() const;

    int PortOrSchemeDefault() const;  // kPortUnspecified where the scheme has none
    std::string PathAndQuery() const;
    std::string HostWithoutBrackets() const;
    bool HostIsIPLiteral() const;
    /// Whether the host is the domain or lies below it. The domain is in lower case.
    bool MatchesDomain(std::string_view domain) const;

    friend bool operator==(const QURL& a, const QURL& b) { return a.spec_ == b.spec_; }
    friend auto operator<=>(const QURL& a, const QURL& b) { return a.spec_ <=> b.spec_; }

private:
    template <class Write>
    static QURL Written(size_t expected_length, Write write);

    std::string spec_;
    bool is_valid_ = false;
    Parsed parsed_;
};

/// The text from which the phone's URL object is made; it refuses some characters that are canonical here.
std::optional<std::string> NSURLTextFromQURL(const QURL& url);

/// What a cookie remembers of where it came from: the host, whatever the port, and whether it came safely.
std::string CookieSourceOfURL(const QURL& url);

}  // namespace net

template <>
struct std::hash<net::QURL> {
    size_t operator()(const net::QURL& url) const { return std::hash<std::string>()(url.PossiblyInvalidSpec()); }
};
