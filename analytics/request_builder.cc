/*
 * Writes a hit out as an encoded query string, and wraps such a string in a GET or POST request.
 * The encoding is done in `parametersForHit`, and the request methods take the payload as it
 * stands. The queue time is counted up to the moment of that call, so it falls behind if the
 * string is kept.
 */
#include "analytics/request_builder.h"

#include "analytics/compression_util.h"
#include "analytics/fields.h"
#include "analytics/hit_util.h"
#include "analytics/log.h"
#include "analytics/string_util.h"

namespace dulm {

static void appendEncodedParameter(std::vector<std::string>& pairs, const std::string& key, const Value& value) {
    // Other kinds of value are left out whole, name and all.
    if (!value.getIf<std::string>() && !value.getIf<Number>()) return;
    const std::string name = DZWStringUtil::percentEncode(DZWStringUtil::stripLeadingAmpersand(key));
    const std::string text = value.string();
    // The key "&t" with "event" gives "t=event", and with an empty text just "t".
    pairs.push_back(text.empty() ? name : name + "=" + DZWStringUtil::percentEncode(text));
}

// Put together once, so a later change of language doesn't show in it.
DZWRequestBuilder::DZWRequestBuilder() : userAgent(DZWHitUtil::userAgentString(kDZWProduct, kDZWVersion)) {}

std::string DZWRequestBuilder::parametersForHit(const DZWHit& hit) {
    std::vector<std::string> pairs;
    Value cacheBuster;
    // Other keys go out only with a leading ampersand; the cache buster is caught first and set
    // aside.
    for (const auto& [key, value] : hit.parameters)
        if (key == kDZWCacheBuster)
            cacheBuster = value;
        else if (key.starts_with('&'))
            appendEncodedParameter(pairs, key, value);
    appendEncodedParameter(pairs, kDZWHitTime, DZWHitUtil::millisecondsElapsedFrom(Date::since1970(0), hit.timestamp));
    // A wait of less than a millisecond, or a negative one after the clock was set back, sends no
    // queue time.
    if (const int64_t waited = DZWHitUtil::millisecondsElapsedFrom(hit.timestamp, Date::now()); waited >= 1)
        appendEncodedParameter(pairs, kDZWQueueTime, waited);
    appendEncodedParameter(pairs, kDZWCacheBuster, cacheBuster);
    return join(pairs, "&");
}

std::shared_ptr<NSMutableURLRequest> DZWRequestBuilder::baseRequest(const std::string& url) const {
    auto request = make<NSMutableURLRequest>(NSURL::fromString(url));
    request->setValue("application/x-www-form-urlencoded; charset=UTF-8", "Content-Type");
    request->setValue(userAgent, "User-Agent");
    request->cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    return request;
}

std::shared_ptr<NSURLRequest> DZWRequestBuilder::requestGetUrl(const std::string& endpoint, const std::string& payload) const {
    dzw::verbose("building URLRequest for %@", endpoint);
    return baseRequest(endpoint + "?" + payload);
}

std::shared_ptr<NSURLRequest> DZWRequestBuilder::requestPostUrl(const std::string& endpoint, const std::string& payload,
                                                                DZWCompression compression) const {
    dzw::verbose("building URLRequest for %@", endpoint);
    auto request = baseRequest(endpoint);
    request->HTTPMethod = "POST";
    request->HTTPBody = Data(payload);
    // HTTP's "deflate" means the zlib format, hence the two names.
    if (const bool gzip = compression == DZWCompression::Gzip; gzip || compression == DZWCompression::Deflate) {
        if (auto packed =
                DZWCompressionUtil::dzw_dataByCompressing(*request->HTTPBody, gzip ? CompressionFormat::Gzip : CompressionFormat::Zlib)) {
            // Body and header change together, so a body that couldn't be packed isn't labelled as
            // if it were.
            request->HTTPBody = packed;
            request->setValue(gzip ? "gzip" : "deflate", "Content-Encoding");
        }
    }
    // Counted last, so that it is the size after packing.
    request->setValue(std::to_string(request->HTTPBody->size()), "Content-Length");
    return request;
}

}  // namespace dulm
