#pragma once
#include <map>
#include <memory>
#include <optional>

#include "platform/base/date.h"
#include "platform/base/text.h"
#include "platform/storage/input_stream.h"
#include "platform/url/url_error.h"

namespace dulm {

struct IgnoringCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

/// Names and values of a header. Names are found in any case and keep their spelling.
class HTTPHeaderFields : public std::map<std::string, std::string, IgnoringCase> {
public:
    using map::map;
    std::optional<std::string> value(std::string_view name) const;
    /// No value removes the field.
    void set(const std::string& name, const std::optional<std::string>& value);
    void add(const std::string& name, const std::string& value);  // behind what is there, after a comma
    /// What is meant for one server alone, such as "Authorization", "Cookie" and "Referer": it must not reach another.
    void removeCredentials();
};

/// What to load, and how. A request that others may still change is an NSMutableURLRequest; who gets an NSURLRequest gets
/// one that stays as it is. Never change a request that a task has been made from: `mutableCopy()` first.
class NSMutableURLRequest : public NSObject {
public:
    enum CachePolicy {
        UseProtocolCachePolicy = 0,
        ReloadIgnoringLocalCacheData = 1,
        ReturnCacheDataElseLoad = 2,
        ReturnCacheDataDontLoad = 3,
        ReloadIgnoringLocalAndRemoteCacheData = 4,
        ReloadRevalidatingCacheData = 5
    };

    explicit NSMutableURLRequest(NSURL url, Duration timeout = 60s) : URL(std::move(url)), timeoutInterval(timeout) {}
    std::shared_ptr<NSMutableURLRequest> mutableCopy() const;
    std::string description() const override;

    std::optional<std::string> valueForHTTPHeaderField(std::string_view name) const { return allHTTPHeaderFields.value(name); }
    void setValue(const std::optional<std::string>& value, const std::string& field) { allHTTPHeaderFields.set(field, value); }

    NSURL URL;
    NSURL mainDocumentURL;
    std::string HTTPMethod = "GET";
    HTTPHeaderFields allHTTPHeaderFields;
    std::optional<Data> HTTPBody;
    std::shared_ptr<NSInputStream> HTTPBodyStream;  // can be read once: see needNewBodyStream
    bool HTTPShouldHandleCookies = true;
    CachePolicy cachePolicy = UseProtocolCachePolicy;
    Duration timeoutInterval;  // without a byte either way
    Dictionary properties;     // notes of whoever makes or loads the request; never sent
};
using NSURLRequest = const NSMutableURLRequest;

/// What the response of a server or a file begins with.
class NSURLResponse : public NSObject {
public:
    NSURLResponse(NSURL url, std::string mimeType, int64_t expectedContentLength, std::string textEncodingName = "")
        : URL(std::move(url)),
          MIMEType(std::move(mimeType)),
          expectedContentLength(expectedContentLength),
          textEncodingName(std::move(textEncodingName)) {}

    const NSURL URL;
    const std::string MIMEType;
    const int64_t expectedContentLength;  // -1: not known
    const std::string textEncodingName;
};

class NSHTTPURLResponse : public NSURLResponse {
public:
    NSHTTPURLResponse(NSURL url, int64_t statusCode, std::string httpVersion = "HTTP/1.1", HTTPHeaderFields fields = {});
    std::string description() const override;

    const int64_t statusCode;
    const std::string HTTPVersion;
    const HTTPHeaderFields allHeaderFields;
};

/// 0 for a response without one, and for none.
int64_t statusCodeOf(const std::shared_ptr<const NSURLResponse>& response);

}  // namespace dulm
