#pragma once
#include "analytics/data_store.h"
#include "platform/url/request.h"

namespace dulm {

enum class DZWCompression { None, Deflate, Gzip };

/// Turns stored hits into what goes over the wire.
class DZWRequestBuilder {
public:
    DZWRequestBuilder();
    std::string userAgent;

    /// "t=event&ec=a+b&ht=…&qt=…&z=…": its parameters, its time, how long it has waited, and last the cache buster.
    static std::string parametersForHit(const DZWHit& hit);

    std::shared_ptr<NSURLRequest> requestGetUrl(const std::string& endpoint, const std::string& payload) const;
    /// What can't be compressed goes as it is.
    std::shared_ptr<NSURLRequest> requestPostUrl(const std::string& endpoint, const std::string& payload, DZWCompression compression) const;

private:
    std::shared_ptr<NSMutableURLRequest> baseRequest(const std::string& url) const;
};

}  // namespace dulm
