/*
 * Carries the data of URL loading: errors with a text for the user, header fields, requests that
 * can be copied, and responses. Header names are ordered by IgnoringCase, so lookups, replacements
 * and additions agree on what counts as one field. A response reads its type, encoding and length
 * out of the fields while it is constructed and is constant from then on.
 */
#include "platform/url/request.h"

#include "net/url/credential_sharing.h"
#include "platform/base/format.h"
#include "platform/storage/file_manager.h"
#include "platform/url/doubtful_date.h"

namespace dulm {

/// What its user is told of it; empty where only the code says more.
static const char* textForUser(int64_t code) {
    switch (code) {
        case NSURLErrorCancelled:
            return "cancelled";
        case NSURLErrorTimedOut:
            return "The request timed out.";
        case NSURLErrorCannotFindHost:
            return "The server can't be found.";
        case NSURLErrorCannotConnectToHost:
            return "Could not connect to the server.";
        case NSURLErrorNetworkConnectionLost:
            return "The network connection was lost.";
        case NSURLErrorNotConnectedToInternet:
            return "The Internet connection appears to be offline.";
        case NSURLErrorBadServerResponse:
            return "The server gave an answer that makes no sense.";
        case NSURLErrorSecureConnectionFailed:
            return "A secure connection to the server cannot be made.";
        case NSURLErrorServerCertificateUntrusted:
            return "The server can't prove that it is the one it claims to be.";
        // With an empty text, urlError() leaves the description out altogether.
        default:
            return "";
    }
}

NSError urlError(NSURLError code, const NSURL& failing, const std::string& reason, Dictionary userInfo) {
    if (failing) {
        userInfo.emplace(NSURLErrorFailingURLStringErrorKey, failing.absoluteString());
        userInfo.emplace(NSURLErrorFailingURLErrorKey, failing.absoluteString());
    }
    // A passing error is built so that urlErrorCode() can pick the code whose text is looked up.
    // userInfo is copied for it and moved only in the return, because the description has still to
    // be added.
    std::string text = reason.empty() ? textForUser(urlErrorCode(NSError(NSURLErrorDomain, code, userInfo))) : reason;
    // This also applies to a reason that the caller gave, not only to the text from the table.
    if (code == NSURLErrorServerCertificateUntrusted) text = unlessDateIsWrong(text);
    if (!text.empty()) userInfo.emplace(NSError::localizedDescriptionKey, text);
    return NSError(NSURLErrorDomain, code, std::move(userInfo));
}

// Only A to Z are shifted, by 32, as from 'A' (65) to 'a' (97); other bytes are compared as they
// are, whatever the locale. The map takes two names for the same when neither comes before the
// other, as with "ETag" and "etag".
bool IgnoringCase::operator()(std::string_view a, std::string_view b) const {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return lower(x) < lower(y); });
}

// The value is a copy. A field that is there but empty gives an empty string, not nullopt.
std::optional<std::string> HTTPHeaderFields::value(std::string_view name) const {
    const auto found = find(name);
    return found == end() ? std::nullopt : std::optional(found->second);
}

void HTTPHeaderFields::set(const std::string& name, const std::optional<std::string>& value) {
    erase(name);  // the new spelling counts
    if (value) emplace(name, *value);
}

void HTTPHeaderFields::add(const std::string& name, const std::string& value) {
    // For a name that is there, emplace changes nothing and gives its place, so the first spelling
    // stays: adding "a" to "Accept" and then "b" to "accept" leaves "Accept" with "a, b".
    const auto [place, isNew] = emplace(name, value);
    if (!isNew) place->second += ", " + value;
}

void HTTPHeaderFields::removeCredentials() {
    for (const char* name : net::kCredentialHeaders) erase(name);
    erase("Referer");                                                                  // whole, with what its query tells
    // Only an Origin that is there is replaced; a request without one doesn't get one.
    if (const auto origin = find("Origin"); origin != end()) origin->second = "null";  // it no longer comes straight from there
}

// Copies field by field, so a new field of the class needs a line here. The body stream is shared,
// not duplicated: what one request reads from it is gone for the other.
std::shared_ptr<NSMutableURLRequest> NSMutableURLRequest::mutableCopy() const {
    auto copy = make<NSMutableURLRequest>(URL, timeoutInterval);
    copy->mainDocumentURL = mainDocumentURL;
    copy->HTTPMethod = HTTPMethod;
    copy->allHTTPHeaderFields = allHTTPHeaderFields;
    copy->HTTPBody = HTTPBody;
    copy->HTTPBodyStream = HTTPBodyStream;
    copy->HTTPShouldHandleCookies = HTTPShouldHandleCookies;
    copy->cachePolicy = cachePolicy;
    copy->properties = properties;
    return copy;
}

std::string NSMutableURLRequest::description() const {
    return format("<NSURLRequest %p> { URL: %@ }", static_cast<const void*>(this), URL.description());
}

/// "text/html" and "utf-8" of "text/html; charset=utf-8", both in lower case.
static std::pair<std::string, std::string> mimeTypeAndEncoding(const HTTPHeaderFields& fields) {
    // Lower case comes first, so that "Charset=UTF-8" is found as well.
    const auto pieces = split(lowercaseAscii(fields.value("Content-Type").value_or("")), ";");
    std::string encoding;
    // The 8 is the length of "charset=". Quotes around the value are trimmed: charset="UTF-8"
    // gives utf-8. When there are several, the last one counts.
    for (auto& piece : pieces)
        if (const std::string parameter = trim(piece); parameter.starts_with("charset=")) encoding = trim(parameter.substr(8), " \"'");
    return {trim(pieces.front()), encoding};
}

// Digits alone are accepted, so "-5" gives -1, and so does "12, 12", which add() makes of a
// repeated field. With a Content-Encoding the header counts the encoded bytes, which says nothing
// of the decoded length.
static int64_t contentLength(const HTTPHeaderFields& fields) {
    const auto length = fields.value("Content-Length");
    const bool isNumber = length && !length->empty() && length->find_first_not_of("0123456789") == std::string::npos;
    return isNumber && !fields.contains("Content-Encoding") ? integerFromText(*length) : -1;  // the length of what comes out
}

// The base class is initialised before the members, so the fields are read there before the last
// line moves them away.
NSHTTPURLResponse::NSHTTPURLResponse(NSURL url, int64_t status, std::string httpVersion, HTTPHeaderFields fields)
    : NSURLResponse(std::move(url), mimeTypeAndEncoding(fields).first, contentLength(fields), mimeTypeAndEncoding(fields).second),
      statusCode(status),
      HTTPVersion(std::move(httpVersion)),
      allHeaderFields(std::move(fields)) {}

std::string NSHTTPURLResponse::description() const {
    return format("<NSHTTPURLResponse %p> { URL: %@ } { status code: %ld }", static_cast<const void*>(this), URL.description(), statusCode);
}

// dynamic_cast gives null both for a null pointer and for a response of another kind, so one test
// covers both.
int64_t statusCodeOf(const std::shared_ptr<const NSURLResponse>& response) {
    auto* http = dynamic_cast<const NSHTTPURLResponse*>(response.get());
    return http ? http->statusCode : 0;
}

}  // namespace dulm
