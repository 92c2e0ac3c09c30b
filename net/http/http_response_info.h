#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "net/base/host_port_pair.h"
#include "net/base/io_buffer.h"
#include "net/base/next_protocol.h"
#include "net/http/http_request_info.h"
#include "net/http/http_response_headers.h"
#include "net/runtime/pickle.h"
#include "net/runtime/time.h"
#include "net/ssl/ssl_info.h"

namespace net {

struct AuthChallengeInfo;

/// What carried a response. Files hold the numbers.
enum class ConnectionKind : int32_t {
    kUnknown = 0,
    kHTTP1 = 1,
    kSPDY2 = 2,
    kSPDY3 = 3,
    kHTTP2 = 4,
    kQUIC1SPDY3 = 5,
    kHTTP2Draft14 = 6,
    kOther = 7,  // read, but never written
};
ConnectionKind ConnectionKindFromProtocol(NextProtocol protocol);

/// A digest of those request headers on which a response depends, so that it is given again only to requests that are alike.
class HttpVaryData {
public:
    /// False, and it isn't valid, when the response depends on nothing, or on more than headers ("Vary: *").
    bool ComputeDigest(const HttpRequestInfo& request, const HttpResponseHeaders& response);
    /// Whether a new request may get the response that is stored with this digest.
    bool DigestMatches(const HttpRequestInfo& request, const HttpResponseHeaders& cached_response) const;

    bool ReadDigest(PickleReader& reader);
    void WriteDigest(Pickle& pickle) const;
    bool is_valid() const { return is_valid_; }

private:
    std::array<char, 16> digest_{};
    bool is_valid_ = false;
};

/// What a request got back, and by which way. The cache stores most of it beside the body.
struct HttpResponseInfo {
    bool from_cache = false;
    bool network_used = false;
    bool over_spdy = false;            // or HTTP/2
    bool protocol_negotiated = false;  // in the TLS handshake
    bool through_proxy = false;
    HostPortPair proxy_address;
    bool sent_http_auth = false;  // the request carried credentials in a header
    bool prefetched_unused = false;
    HostPortPair socket_address;      // of the other end of the connection
    std::string negotiated_protocol;  // by its name
    ConnectionKind connection_kind = ConnectionKind::kUnknown;
    Time request_time;
    Time response_time;                                       // when the headers came
    std::shared_ptr<AuthChallengeInfo> auth_challenge;        // of a 401 or 407
    std::shared_ptr<SSLCertRequestInfo> client_cert_request;  // the server wants to know who asks
    SSLInfo ssl_info;
    std::shared_ptr<HttpResponseHeaders> headers;
    HttpVaryData vary_data;
    std::shared_ptr<IOBufferWithSize> metadata;  // stored beside the response by whoever uses it

    /// What `Persist` wrote. After a failure the record is of no use.
    bool InitFromPickle(const Pickle& pickle, bool& is_truncated);
    void Persist(Pickle& pickle, bool skip_transient_headers, bool is_truncated) const;
};

}  // namespace net
