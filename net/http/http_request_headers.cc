/*
 * Keeps a request's headers in a vector and turns them into text or log parameters. Lookups by
 * name go through LocateHeader, a linear search that ignores ASCII case. A new name is added only
 * by PutHeader, and only when that search finds nothing, which keeps the names unique.
 */
#include "net/http/http_request_headers.h"

#include <algorithm>

#include "net/http/header_logging.h"
#include "net/runtime/strings.h"

namespace net {

HttpRequestHeaders::HeaderVector::const_iterator HttpRequestHeaders::LocateHeader(std::string_view name) const {
    return std::find_if(headers_.begin(), headers_.end(), [&](const auto& header) { return EqualsIgnoringAsciiCase(header.name, name); });
}

bool HttpRequestHeaders::FindHeaderValue(std::string_view name, std::string& value) const {
    const auto found = LocateHeader(name);
    if (found == headers_.end()) return false;
    value = found->value;
    return true;
}

void HttpRequestHeaders::PutHeader(std::string_view name, std::string_view value) {
    const auto found = LocateHeader(name);
    // LocateHeader returns a const iterator, so an existing value is written through its index.
    if (found == headers_.end())
        headers_.push_back({std::string(name), std::string(value)});
    else
        headers_[size_t(found - headers_.begin())].value = value;
}

void HttpRequestHeaders::PutHeaderIfAbsent(std::string_view name, std::string_view value) {
    if (!HasHeader(name)) PutHeader(name, value);
}

void HttpRequestHeaders::DropHeader(std::string_view name) {
    const auto found = LocateHeader(name);
    if (found != headers_.end()) headers_.erase(found);
}

void HttpRequestHeaders::AbsorbFrom(const HttpRequestHeaders& other) {
    // Names that only the other has go to the end, in its order; shared ones take its value.
    for (const auto& [name, value] : other) PutHeader(name, value);
}

std::string HttpRequestHeaders::FormatAsText() const {
    std::string text;
    // An empty value gets no space after the colon: "X-A" with "" becomes "X-A:".
    for (const auto& [name, value] : headers_) text.append(name).append(value.empty() ? ":" : ": ").append(value).append("\r\n");
    return text + "\r\n";
}

DictValue HttpRequestHeaders::MakeLogParameters(std::string_view request_line, NetLogDetailLevel detail_level) const {
    ArrayValue lines;
    for (const auto& [name, value] : headers_) lines.push_back(name + ": " + StripSensitiveHeaderValueForLog(detail_level, name, value));
    DictValue parameters;
    parameters.Set("line", request_line);
    parameters.Set("headers", std::move(lines));
    return parameters;
}

}  // namespace net
