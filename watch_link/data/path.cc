/*
 * Takes addresses of data items apart and puts them together again. Both kinds of path and
 * pathOfURI() go through parse(), which splits the text first and unescapes the path last. A
 * stream path is an ordinary path whose first data component is split once more, at its colons.
 */
#include "watch_link/data/path.h"

#include <algorithm>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

constexpr std::string_view scheme = "dulm";
constexpr std::string_view streamItem = "stream_item", absentTag = "null_tag";

namespace {
struct URI {
    std::optional<std::string> scheme;
    std::string host, path;
};
}  // namespace

// Collects the bytes before reading them as UTF-8, because one character may be spread over
// several escapes.
static std::optional<std::string> unescaped(std::string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            bytes += text[i];
            continue;
        }
        // For a "%" at the very end, substr() gives an empty text, which the second test turns
        // away.
        const auto byte = bytesFromHex(text.substr(i + 1, 2));
        if (!byte || byte->empty()) return std::nullopt;
        bytes += *byte;
        i += 2;
    }
    return textFromUtf8(bytes);
}

static bool mayStandInAddress(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("-._~:/?#[]@!$&'()*+,;=%").find(c) != std::string_view::npos;
}

static std::optional<URI> parse(std::string_view text) {
    if (!std::all_of(text.begin(), text.end(), mayStandInAddress)) return std::nullopt;
    URI uri;
    // Cut off first, so that a colon in the query isn't taken for the end of a scheme.
    text = text.substr(0, text.find_first_of("?#"));
    if (const size_t colon = text.find_first_of(":/"); colon != std::string_view::npos && text[colon] == ':') {
        if (colon == 0) return std::nullopt;
        uri.scheme = std::string(text.substr(0, colon));
        text.remove_prefix(colon + 1);
    }
    if (text.starts_with("//")) {
        text.remove_prefix(2);
        std::string_view host = text.substr(0, text.find('/'));
        text.remove_prefix(host.size());
        // Without "@", find() gives npos, and npos + 1 is 0, so nothing is removed.
        // "me@1a2b3c4d:80" becomes "1a2b3c4d".
        host.remove_prefix(host.find('@') + 1);  // a name and a port may stand around it
        uri.host = std::string(host.substr(0, host.find(':')));
    }
    auto path = unescaped(text);
    if (!path) return std::nullopt;
    uri.path = std::move(*path);
    return uri;
}

std::optional<std::string> pathOfURI(std::string_view text) {
    auto uri = parse(text);
    if (!uri) return std::nullopt;
    return std::move(uri->path);
}

std::shared_ptr<BXRPath> BXRPath::pathWithString(std::string_view text) {
    const auto uri = parse(text);
    if (!uri || (uri->scheme && uri->scheme != scheme) || !uri->path.starts_with("/")) return nullptr;
    auto components = split(std::string_view(uri->path).substr(1), "/");
    std::string app = components[0];
    components.erase(components.begin());
    return make<BXRPath>(uri->host, std::move(app), std::move(components));
}

std::string BXRPath::firstDataComponent() const {
    const auto all = data();
    return all.empty() ? "" : all[0];
}

// Asks data() and not data_, since a stream path leaves data_ empty and builds its component
// itself.
std::string BXRPath::stringValue() const {
    const std::string path = "/" + app_ + "/" + join(data(), "/");
    return nodeId_.empty() ? path : std::string(scheme) + "://" + nodeId_ + path;
}

std::string BXRPath::description() const { return format("<%@: %p %@>", isa(), this, stringValue()); }

std::shared_ptr<BXRStreamPath> BXRStreamPath::pathWithString(std::string_view text) {
    const auto path = BXRPath::pathWithString(text);
    if (!path) return nullptr;
    const auto fields = split(path->firstDataComponent(), ":");
    if (fields.size() < 5 || fields[0] != streamItem) return nullptr;
    // Numbers beyond 32 bits end at the nearest limit: 3000000000 becomes 2147483647.
    const int64_t id = std::clamp<int64_t>(integerFromText(fields[3]), INT32_MIN, INT32_MAX);
    return make<BXRStreamPath>(path->nodeId(), path->app(), fields[1], fields[2], int32_t(id), fields[4]);
}

// The separator is written already escaped, as stringValue() escapes nothing. parse() turns
// "stream_item%3Aa%3Ab%3A7%3At" back into five fields.
std::vector<std::string> BXRStreamPath::data() const {
    return {join({std::string(streamItem), streamNodeId, streamApp, std::to_string(streamNotificationId),
                  streamTag.value_or(std::string(absentTag))},
                 "%3A")};
}

}  // namespace dulm
