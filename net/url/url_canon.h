#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "net/url/url_parse.h"

// Writes the one canonical text of a URL, component by component. Something readable is always written, for broken input
// too; the result tells whether it is valid.

namespace net {

/// Where canonical text goes. It holds no more than the limit: what comes after is dropped, and the URL isn't valid.
class CanonicalizerOutput {
public:
    static constexpr int32_t kLimit = 1 << 30;
    explicit CanonicalizerOutput(std::string& text, int32_t limit = kLimit) : text_(text), limit_(limit) {}

    void Append(std::string_view more) {
        if (Fits(more.size())) text_ += more;
    }
    void Append(char c) {
        if (Fits(1)) text_ += c;
    }
    void AppendEscaped(unsigned char byte);
    void AppendEscapedUTF8(char32_t code_point);
    void CutBackTo(int32_t length) { text_.resize(length); }

    int32_t Length() const { return int32_t(text_.size()); }
    std::string_view View() const { return text_; }
    std::string_view From(int32_t begin) const { return View().substr(begin); }
    bool Overflowed() const { return overflowed_; }

private:
    bool Fits(size_t more) {
        if (text_.size() + more > size_t(limit_)) overflowed_ = true;
        return !overflowed_;
    }
    std::string& text_;
    const int32_t limit_;
    bool overflowed_ = false;
};

/// The text of one component, or nothing where it is absent.
using ComponentSource = std::optional<std::string_view>;

/// What a URL is written from. The components may come from different texts.
struct URLComponentSources {
    URLComponentSources(std::string_view text, const Parsed& parsed);

    ComponentSource& operator[](URLPart part) { return parts[part]; }
    const ComponentSource& operator[](URLPart part) const { return parts[part]; }

    std::array<ComponentSource, kURLPartCount> parts;
    std::string_view inner_text;
    std::shared_ptr<const Parsed> inner;
};

enum class HostFamily : int32_t { kNeutral, kBroken, kIPv4, kIPv6 };
struct HostCanonInfo {
    HostFamily family = HostFamily::kNeutral;
    int ipv4_components = 0;
    Component host;                     // in the output
    std::array<uint8_t, 16> address{};  // in network order; the first four for IPv4

    bool IsIPAddress() const { return family == HostFamily::kIPv4 || family == HostFamily::kIPv6; }
};

// Each writes one component with its separator and sets where it lies in the output.
bool CanonScheme(ComponentSource source, CanonicalizerOutput& output, Component& scheme);
void CanonUserInfo(ComponentSource username, ComponentSource password, CanonicalizerOutput& output, Parsed& parsed);
bool CanonHost(ComponentSource source, CanonicalizerOutput& output, Component& host);
HostCanonInfo CanonHostVerbose(ComponentSource source, CanonicalizerOutput& output);
/// The canonical form of a host that stands alone; empty when it is none.
std::string CanonicalizeHostName(std::string_view host, HostCanonInfo& info);
bool CanonPort(ComponentSource source, int default_port, CanonicalizerOutput& output, Component& port);
bool CanonPath(ComponentSource source, CanonicalizerOutput& output, Component& path);
/// Goes on with a path whose beginning stands in the output already; ".." can remove that, but for its first slash.
bool CanonPartialPath(std::string_view source, int32_t path_begin, CanonicalizerOutput& output);
void CanonQuery(ComponentSource source, CanonicalizerOutput& output, Component& query);
void CanonRef(ComponentSource source, CanonicalizerOutput& output, Component& ref);

/// Writes the canonical address when the host is one: 127.0.0.1, [::1].
HostCanonInfo CanonIPAddress(std::string_view host, CanonicalizerOutput& output);
/// One to four numbers, decimal, octal or hexadecimal; the last fills what is left. Neutral when it is a name instead.
HostFamily ParseIPv4Literal(std::string_view host, uint8_t address[4], int& component_count);
bool ParseIPv6Literal(std::string_view bracketed, uint8_t address[16]);
void AppendIPv4Address(const uint8_t address[4], CanonicalizerOutput& output);
void AppendIPv6Address(const uint8_t address[16], CanonicalizerOutput& output);  // without brackets

bool CanonStandardURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed);
bool CanonFileURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed);
bool CanonFilesystemURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed);
bool CanonMailtoURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed);
bool CanonOpaqueURL(const URLComponentSources& sources, CanonicalizerOutput& output, Parsed& parsed);

/// Schemes whose URLs have a host and a hierarchical path, such as "http".
bool IsStandardScheme(std::string_view scheme);
int DefaultPortOfScheme(std::string_view scheme);  // -1 for none; exact comparison
bool IsSchemeCharacter(char c);

/// In a file URL without a host, one slash begins the path: more would be read as one again.
void CollapseLeadingSlashes(int32_t path_begin, CanonicalizerOutput& output);

}  // namespace net
