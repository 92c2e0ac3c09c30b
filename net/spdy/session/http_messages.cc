/*
 * Translates between HTTP/1.1-style messages and the header blocks that SPDY and HTTP/2 send, and
 * prepares such blocks for the log. The version decides the names: below SPDY3 the protocol's own
 * fields are bare, from SPDY3 on they start with a colon, and HTTP2 has :authority in place of
 * :host and no version field. A block holds one entry for a name, so AppendSpdyHeaderValue joins
 * repeated values with NUL and BuildResponseFromSpdyHeaders splits them into separate lines again.
 */
#include "net/spdy/session/http_messages.h"

#include <algorithm>

#include "net/base/hosts_and_ports.h"
#include "net/http/header_logging.h"
#include "platform/base/text.h"

namespace net {

namespace {

/// And not the request: for that the protocol has its own ways, and peers refuse these.
bool DescribesTheConnection(std::string_view name) {
    // The comparison is exact, so the name has to come in lowercase.
    constexpr std::string_view kNames[] = {"connection", "host", "keep-alive", "proxy-connection", "te", "transfer-encoding", "upgrade"};
    return std::find(std::begin(kNames), std::end(kNames), name) != std::end(kNames);
}

std::string HostAndNamedPort(const QURL& url) {
    std::string text(url.Part(kHost));
    if (url.Has(kPort)) text.append(":").append(url.Part(kPort));
    return text;
}

}  // namespace

void BuildSpdyHeaderBlockFromRequest(const HttpRequestInfo& info, const HttpRequestHeaders& headers, SpdyMajorVersion version, bool direct,
                                     SpdyHeaderBlock& block) {
    for (const auto& [name, value] : headers) {
        const std::string lowercase = dulm::lowercaseAscii(name);
        // What the protocol itself says counts, whatever the caller's headers pretend.
        if (!lowercase.starts_with(':') && !DescribesTheConnection(lowercase)) AppendSpdyHeaderValue(lowercase, value, block);
    }
    const QURL& url = info.url;
    const std::string host = HostAndNamedPort(url);
    const std::string endpoint = std::string(url.Part(kHost)) + ":" + std::to_string(url.PortOrSchemeDefault());
    const bool is_connect = info.method == "CONNECT";
    if (version < SPDY3) {
        // Assigned after the loop, so a caller's header named "method" or "url" is replaced; in
        // this version no colon sets the protocol's names apart.
        block["version"] = "HTTP/1.1";
        block["method"] = info.method;
        block["host"] = host;
        if (!is_connect) block["scheme"] = url.Part(kScheme);
        // A forwarding proxy needs the whole URL, the server itself just path and query, and
        // CONNECT just host and port.
        block["url"] = is_connect ? endpoint : direct ? url.PathAndQuery() : url.SpecWithoutCredentialsAndRef();
        return;
    }
    block[":method"] = info.method;
    if (version < HTTP2) {
        block[":version"] = "HTTP/1.1";
        block[":host"] = host;
        if (is_connect) block[":path"] = endpoint;
    } else {
        block[":authority"] = is_connect ? endpoint : host;
    }
    // A tunnel gets no scheme, and its target is already in :path or :authority.
    if (is_connect) return;
    block[":scheme"] = url.Part(kScheme);
    block[":path"] = url.PathAndQuery();
}

void AppendSpdyHeaderValue(std::string_view name, std::string_view value, SpdyHeaderBlock& block) {
    const auto [place, is_new] = block.try_emplace(std::string(name), value);
    // try_emplace leaves an existing value alone, so "1" followed by "2" ends up as "1", NUL, "2".
    if (!is_new) place->second.append(1, '\0').append(value);
}

bool BuildResponseFromSpdyHeaders(const SpdyHeaderBlock& block, SpdyMajorVersion version, HttpResponseInfo& response) {
    const bool has_colons = version >= SPDY3;
    const auto status = block.find(has_colons ? ":status" : "status");
    if (status == block.end()) return false;
    std::string raw = "HTTP/1.1";
    if (version < HTTP2) {
        const auto spoken = block.find(has_colons ? ":version" : "version");
        if (spoken == block.end()) return false;
        raw = spoken->second;
    }
    raw += ' ' + status->second + '\0';
    for (const auto& [name, values] : block) {
        // The bool counts as 1 or 0 characters to cut, so ":status" becomes an ordinary "status"
        // line.
        const std::string_view plain_name = std::string_view(name).substr(has_colons && name.starts_with(':'));
        // With <= an empty value still gives one line, and a NUL at the very end gives one more,
        // empty line.
        for (size_t begin = 0; begin <= values.size();) {
            const size_t end = std::min(values.find('\0', begin), values.size());
            raw.append(plain_name).append(":").append(values, begin, end - begin) += '\0';
            begin = end + 1;
        }
    }
    response.headers = std::make_shared<HttpResponseHeaders>(raw);
    response.over_spdy = true;
    return true;
}

QURL BuildUrlFromSpdyHeaders(const SpdyHeaderBlock& block, SpdyMajorVersion version) {
    const auto scheme = block.find(":scheme");
    const auto host = block.find(version >= HTTP2 ? ":authority" : ":host");
    const auto path = block.find(":path");
    if (scheme == block.end() || host == block.end() || path == block.end()) return {};
    // The path brings its own leading slash, so nothing is put between it and the host.
    return QURL::FromText(scheme->second + "://" + host->second + path->second);
}

DictValue SpdyHeadersLogParameters(const SpdyHeaderBlock& block, NetLogDetailLevel detail_level) {
    DictValue shown, parameters;
    for (const auto& [name, value] : block) shown.Set(name, StripSensitiveHeaderValueForLog(detail_level, name, value));
    parameters.Set("headers", std::move(shown));
    return parameters;
}

ArrayValue DescribeSpdyHeaders(const SpdyHeaderBlock& block, NetLogDetailLevel detail_level) {
    ArrayValue lines;
    for (const auto& [name, value] : block) lines.push_back(name + ": " + StripSensitiveHeaderValueForLog(detail_level, name, value));
    return lines;
}

}  // namespace net
