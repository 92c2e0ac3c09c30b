/*
 * Turns a request into the exchange that goes out, and reads from a response what should follow:
 * cookies to keep, a redirect to take, a password or a trust decision to ask for. The functions
 * keep no state between calls and leave it to the caller to act on the results. Both ways of
 * preparing a request share `attachBody`, so they choose the same body.
 */
#include "platform/url/loading/http_rules.h"

#include "net/cookies/cookie_rules.h"
#include "net/url/credential_sharing.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/process_info.h"

namespace dulm {

// The first that applies wins: the stream, the upload's file, the upload's data, the request's own
// HTTPBody. With GET or HEAD the upload's file and data are passed over, but a stream or an
// HTTPBody still counts.
static Result<> attachBody(ExchangeRequest& exchange, NSURLRequest& request, const UploadBody& body,
                           const std::shared_ptr<NSInputStream>& stream) {
    const bool mayHaveBody = exchange.method != "GET" && exchange.method != "HEAD";
    if (stream) {
        // A stream can be read only once, so a second call gives null. The file and data variants
        // below make a new stream at each call.
        exchange.openBody = [stream, opened = false]() mutable { return std::exchange(opened, true) ? nullptr : stream; };
        // Nothing else tells how long a stream is, so this has to be read before the field is
        // erased below.
        if (auto length = exchange.fields.value("Content-Length")) exchange.bodyLength = integerFromText(*length);
    } else if (!body.file.empty() && mayHaveBody) {
        const auto attributes = NSFileManager::defaultManager().attributes(body.file);
        if (!attributes) return attributes.error();
        exchange.openBody = [file = body.file] { return NSInputStream::fromFile(file); };
        exchange.bodyLength = int64_t(attributes->size);
    } else if (auto data = body.data && mayHaveBody ? body.data : request.HTTPBody) {
        exchange.openBody = [data] { return NSInputStream::fromData(*data); };
        exchange.bodyLength = int64_t(data->size());
    }
    // From here on the length is in `bodyLength`; a field set by the caller could contradict it.
    exchange.fields.erase("Content-Length");
    if (exchange.openBody && exchange.method == "POST") exchange.fields.emplace("Content-Type", "application/x-www-form-urlencoded");
    return {};
}

Result<ExchangeRequest> exchangeForRequest(NSURLRequest& request, const UploadBody& body, const std::shared_ptr<NSInputStream>& stream,
                                           const std::vector<NSHTTPCookie>& cookies) {
    ExchangeRequest exchange{request.HTTPMethod.empty() ? "GET" : request.HTTPMethod, request.URL, request.allHTTPHeaderFields};
    // Passes 0x21 to 0x7e. An empty method would pass too, but has become GET above.
    if (!std::all_of(exchange.method.begin(), exchange.method.end(), [](char c) { return c > ' ' && c < 0x7f; }))
        return urlError(NSURLErrorBadURL, request.URL, "bad method");  // a blank or a line end in it would make another request
    if (const auto attached = attachBody(exchange, request, body, stream); !attached) return attached.error();
    if (!cookies.empty()) exchange.fields.set("Cookie", NSHTTPCookie::requestHeader(cookies));
    exchange.fields.emplace("Accept", "*/*");
    exchange.fields.emplace("User-Agent", processName() + "/" + NSBundle::mainBundle().bundleVersion);
    return exchange;
}

Result<std::shared_ptr<NSMutableURLRequest>> requestWithBody(NSURLRequest& request, const UploadBody& body,
                                                             const std::shared_ptr<NSInputStream>& stream) {
    const auto whole = request.mutableCopy();
    if (!stream && !body.data && body.file.empty()) return whole;
    // A throwaway that only serves to choose the body: what `attachBody` does to its fields never
    // reaches `whole`.
    ExchangeRequest exchange{.method = request.HTTPMethod};
    if (const auto attached = attachBody(exchange, request, body, stream); !attached) return attached.error();
    if (exchange.openBody) {
        // The chosen body replaces the copied one, so that the request doesn't carry two. If a
        // stream was given, the copy now holds that very stream.
        whole->HTTPBody.reset();
        whole->HTTPBodyStream = exchange.openBody();
    }
    return whole;
}

std::vector<NSHTTPCookie> cookiesOfHead(const ExchangeHead& head, const NSURL& url) {
    std::optional<Date> serverTime;
    std::vector<std::string_view> lines;
    // Lines are gathered first because Date may come after them, and each cookie is to be read
    // with the server's time. The views point into `head`, which outlives them.
    for (auto& [name, value] : head.fields) {
        if (equalIgnoringAsciiCase(name, "Set-Cookie")) lines.push_back(value);
        if (!equalIgnoringAsciiCase(name, "Date")) continue;
        if (const net::Time date = net::ParseCookieDate(value); !date.IsNull()) serverTime = date.ToDate();
    }
    std::vector<NSHTTPCookie> cookies;
    for (auto line : lines)
        if (auto cookie = NSHTTPCookie::fromSetCookie(url, line, serverTime)) cookies.push_back(*cookie);
    return cookies;
}

std::shared_ptr<NSMutableURLRequest> redirectedRequest(NSURLRequest& request, const NSHTTPURLResponse& response) {
    const int64_t status = response.statusCode;
    const auto location = response.allHeaderFields.value("Location");
    if (!location || (status != 301 && status != 302 && status != 303 && status != 307 && status != 308)) return nullptr;
    const NSURL target = request.URL.resolve(*location);
    if (!target) return nullptr;
    auto next = request.mutableCopy();
    next->URL = target;
    // A POST becomes a GET on 301, 302 and 303. A PUT does so only on 303 and is repeated on 301
    // and 302. 307 and 308 keep method and body, and HEAD stays HEAD.
    if ((status == 303 && request.HTTPMethod != "HEAD") || (status < 303 && request.HTTPMethod == "POST")) {
        next->HTTPMethod = "GET";
        next->HTTPBody.reset();
        next->HTTPBodyStream = nullptr;
        for (const char* name : net::kHeadersOfBody) next->setValue({}, name);
    }
    // Compares with `request.URL`, since `next` already has the new address. Without this, a login
    // set for one server would go to whichever one it names in Location.
    if (!mayShareCredentials(request.URL, target)) next->allHTTPHeaderFields.removeCredentials();
    return next;
}

static std::string realmOf(const std::string& line) {
    constexpr std::string_view mark = "realm=\"";
    // Searches a lowercase copy but cuts from the original, so the realm keeps its case; lowering
    // ASCII moves no offsets. In `Basic realm="Staff"` the mark is at 6, the text begins at 13 and
    // the quote at 18 ends it. Without a closing quote the rest of the line is taken.
    const size_t at = lowercaseAscii(line).find(mark);
    if (at == std::string::npos) return "";
    const size_t begin = at + mark.size();
    return line.substr(begin, line.find('"', begin) - begin);
}

std::optional<NSURLAuthenticationChallenge> passwordChallenge(const NSURL& url, const std::shared_ptr<NSHTTPURLResponse>& response) {
    const bool isProxy = response->statusCode == 407;
    if (response->statusCode != 401 && !isProxy) return {};
    const std::string asked = response->allHeaderFields.value(isProxy ? "Proxy-Authenticate" : "WWW-Authenticate").value_or("");
    const auto offers = [scheme = lowercaseAscii(asked)](const char* name) { return scheme.find(name) != std::string::npos; };
    // Digest wins below when both are offered, as it doesn't send the password itself.
    if (!offers("digest ") && !offers("basic")) return {};
    return NSURLAuthenticationChallenge{.protectionSpace = {.host = std::string(url.host()),
                                                            .port = url.port().value_or(0),
                                                            .protocol = std::string(url.scheme()),
                                                            .realm = realmOf(asked),
                                                            .authenticationMethod = offers("digest ") ? NSURLAuthenticationMethodHTTPDigest
                                                                                                      : NSURLAuthenticationMethodHTTPBasic,
                                                            .isProxy = isProxy},
                                        .failureResponse = response};
}

// Carries the trust and the error where `passwordChallenge` has a response. 443 is the port of
// https when the URL names none.
NSURLAuthenticationChallenge trustChallenge(const NSURL& url, const std::shared_ptr<SecTrust>& trust, const NSError& error) {
    return {.protectionSpace = {.host = std::string(url.host()),
                                .port = url.port().value_or(443),
                                .protocol = "https",
                                .authenticationMethod = NSURLAuthenticationMethodServerTrust,
                                .serverTrust = trust},
            .error = error};
}

}  // namespace dulm
