#include "simulator/services/service.h"

#include <zlib.h>

#include "platform/base/encoding.h"
#include "platform/storage/json.h"
#include "simulator/services/services.h"

namespace dulm::services {

constexpr size_t largestUnpackedBody = 64 << 20;

static std::string unescapedParameter(std::string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto escaped = text[i] == '%' && i + 2 < text.size() ? bytesFromHex(text.substr(i + 1, 2)) : std::nullopt;
        if (escaped) {
            bytes += *escaped;
            i += 2;
        } else {
            bytes += text[i] == '+' ? ' ' : text[i];
        }
    }
    return bytes;
}

Parameters parametersFrom(std::string_view text) {
    Parameters parameters;
    for (const std::string& pair : split(text, "&")) {
        if (pair.empty()) continue;
        const size_t sign = pair.find('=');
        parameters[unescapedParameter(pair.substr(0, sign))] = sign == std::string::npos ? "" : unescapedParameter(pair.substr(sign + 1));
    }
    return parameters;
}

/// Empty when it is damaged, or packed in another way than its label says.
static std::string unpackedBody(std::string packed, const std::string& encoding) {
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_in = uInt(packed.size());
    constexpr int withGzipHeader = 16;
    std::string bytes;
    int status = inflateInit2(&stream, MAX_WBITS + (encoding == "gzip" ? withGzipHeader : 0));
    while (status == Z_OK && bytes.size() < largestUnpackedBody) {
        char piece[16 << 10];
        stream.next_out = reinterpret_cast<Bytef*>(piece);
        stream.avail_out = sizeof piece;
        status = inflate(&stream, Z_NO_FLUSH);
        bytes.append(piece, sizeof piece - stream.avail_out);
    }
    inflateEnd(&stream);
    return status == Z_STREAM_END ? bytes : "";
}

Request::Request(ServerRequest heard) : ServerRequest(std::move(heard)) {
    const size_t mark = target.find('?');
    path = target.substr(0, mark);
    if (mark != std::string::npos) query = parametersFrom(target.substr(mark + 1));
    const auto encoding = fields.value("Content-Encoding");
    if (encoding == "gzip" || encoding == "deflate") body = unpackedBody(std::move(body), *encoding);
}

Value Request::json() const { return valueFromJson(body).valueOr(Value()); }

std::optional<std::string> Request::bearerToken() const {
    constexpr std::string_view scheme = "Bearer ";
    const std::string authorization = fields.value("Authorization").value_or("");
    if (!authorization.starts_with(scheme)) return std::nullopt;
    return authorization.substr(scheme.size());
}

std::optional<std::string> Request::cookie(std::string_view name) const {
    const std::string beginning = std::string(name) + "=";
    for (const std::string& piece : split(fields.value("Cookie").value_or(""), ";"))
        if (const std::string one = trim(piece); one.starts_with(beginning)) return one.substr(beginning.size());
    return std::nullopt;
}

ServerAnswer textAnswer(int status, std::string text, std::string type) {
    return {.status = status, .fields = {{"Content-Type", std::move(type)}}, .body = std::move(text)};
}

ServerAnswer jsonAnswer(int status, const Value& json) {
    const auto text = jsonFromValue(json);
    if (!text) fail("a service's answer is no JSON: " + text.error().description());
    return textAnswer(status, *text, "application/json; charset=UTF-8");
}

std::optional<Fault> Service::takeFault(const Request& request) {
    const auto next =
        std::find_if(faults_.begin(), faults_.end(), [&](const Fault& fault) { return request.path.starts_with(fault.path); });
    if (next == faults_.end()) return std::nullopt;
    const Fault fault = *next;
    if (--next->times <= 0) faults_.erase(next);
    return fault;
}

void Service::say(const std::string& what) const {
    if (all_.onEvent) all_.onEvent(name + ": " + what);
}

}  // namespace dulm::services
