/*
 * Converts proxy servers between their text forms and a scheme with an endpoint. Both directions
 * rest on one table, kProxySchemes: FromURI finds a scheme by its name, while AsURI and AsPacItem
 * find its prefix by its value. Text that can't be read yields an invalid server.
 */
#include "net/proxy/proxy_server.h"

#include "net/base/split_host_and_port.h"
#include "net/runtime/strings.h"

namespace net {
namespace {

using namespace std::string_view_literals;

struct ProxySchemeFacts {
    ProxyServer::Scheme scheme;
    std::string_view name, uri_prefix, pac_prefix;
    int default_port;
};

// The first row doubles as the answer for an unknown scheme value. A default port of -1 marks a
// scheme without an endpoint. HTTP can do without a URI prefix because FromURI assumes HTTP by
// default.
constexpr ProxySchemeFacts kProxySchemes[] = {
    {ProxyServer::SCHEME_INVALID, "", "", "", -1},
    {ProxyServer::SCHEME_DIRECT, "direct", "direct://", "DIRECT", -1},
    {ProxyServer::SCHEME_HTTP, "http", "", "PROXY ", 80},
    {ProxyServer::SCHEME_SOCKS4, "socks4", "socks4://", "SOCKS ", 1080},
    {ProxyServer::SCHEME_SOCKS5, "socks5", "socks5://", "SOCKS5 ", 1080},
    {ProxyServer::SCHEME_HTTPS, "https", "https://", "HTTPS ", 443},
    {ProxyServer::SCHEME_QUIC, "quic", "quic://", "QUIC ", 443},
};

const ProxySchemeFacts& FactsOfProxyScheme(ProxyServer::Scheme scheme) {
    for (const auto& facts : kProxySchemes)
        if (facts.scheme == scheme) return facts;
    return kProxySchemes[0];
}

bool ProxySchemeHasEndpoint(ProxyServer::Scheme scheme) { return FactsOfProxyScheme(scheme).default_port >= 0; }

ProxyServer::Scheme ProxySchemeFromName(std::string_view name) {
    // A bare "socks" in a URI means version 5, though the PAC word SOCKS in the table stands for
    // version 4.
    if (EqualsIgnoringAsciiCase(name, "socks")) return ProxyServer::SCHEME_SOCKS5;
    for (const auto& facts : kProxySchemes)
        if (EqualsIgnoringAsciiCase(name, facts.name)) return facts.scheme;
    return ProxyServer::SCHEME_INVALID;
}

// The sv suffix keeps the NUL as a third character to trim; a plain C string would end before it.
std::string_view TrimProxyText(std::string_view text) { return TrimPieceCharacters(text, " \t\0"sv); }

ProxyServer ProxyServerFromSchemeHostAndPort(ProxyServer::Scheme scheme, std::string_view text) {
    text = TrimProxyText(text);
    if (!ProxySchemeHasEndpoint(scheme)) return text.empty() ? ProxyServer(scheme, {}) : ProxyServer();
    std::string host;
    int port = 0;
    if (!SplitHostAndPort(text, host, port)) return {};
    return {scheme, {host, uint16_t(port == kPortUnspecified ? ProxyServer::DefaultPortForScheme(scheme) : port)}};
}

}  // namespace

ProxyServer::ProxyServer(Scheme scheme, HostPortPair endpoint) : scheme_(scheme) {
    if (ProxySchemeHasEndpoint(scheme)) endpoint_ = std::move(endpoint);
}

ProxyServer ProxyServer::FromURI(std::string_view text, Scheme default_scheme) {
    text = TrimProxyText(text);
    const size_t colon = text.find(':');
    if (colon == text.npos || !text.substr(colon).starts_with("://")) return ProxyServerFromSchemeHostAndPort(default_scheme, text);
    return ProxyServerFromSchemeHostAndPort(ProxySchemeFromName(text.substr(0, colon)), text.substr(colon + 3));
}

int ProxyServer::DefaultPortForScheme(Scheme scheme) { return FactsOfProxyScheme(scheme).default_port; }

std::string ProxyServer::AsURI() const {
    return std::string(FactsOfProxyScheme(scheme_).uri_prefix) + (ProxySchemeHasEndpoint(scheme_) ? endpoint_.Text() : "");
}

std::string ProxyServer::AsPacItem() const {
    return std::string(FactsOfProxyScheme(scheme_).pac_prefix) + (ProxySchemeHasEndpoint(scheme_) ? endpoint_.Text() : "");
}

}  // namespace net
