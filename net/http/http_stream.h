#pragma once
#include <cstdint>
#include <memory>

#include "net/base/io_buffer.h"
#include "net/base/load_timing_info.h"
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/base/request_priority.h"

namespace net {

class HttpRequestHeaders;
class ResponseBodyDrainers;
struct HttpRequestInfo;
struct HttpResponseInfo;
struct SSLCertRequestInfo;
struct SSLInfo;

struct UploadProgress {
    uint64_t position = 0, size = 0;
};

/// What is known of a request whose stream has failed.
enum class RequestFate {
    kUnknown,    // the server may have carried it out
    kUntouched,  // it hasn't come so far
    kWaited,     // nor was it refused: the connection ended before its turn, as old ones do
};

/// Sends one request and reads its response, whatever carries them. Lives on the network thread.
class HttpStreamBase {
public:
    virtual ~HttpStreamBase() = default;

    // In this order. Each answers at once, or ERR_IO_PENDING and calls back. Request and response must outlive it, unless it drains.
    virtual int InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                                 CompletionCallback callback) = 0;
    virtual int SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) = 0;
    virtual int ReadResponseHeaders(CompletionCallback callback) = 0;
    virtual int ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;  // 0 at the end
    virtual void Close(bool not_reusable) = 0;

    virtual bool IsResponseBodyComplete() const = 0;
    virtual bool CanFindEndOfResponse() const = 0;  // other than by the end of the connection
    virtual bool IsConnectionReused() const = 0;
    virtual void SetConnectionReused() = 0;
    virtual bool IsConnectionReusable() const = 0;
    virtual bool IsSpdyHttpStream() const = 0;

    virtual RequestFate FateOfRequest() const { return RequestFate::kUnknown; }
    virtual int64_t GetTotalReceivedBytes() const = 0;
    virtual UploadProgress GetUploadProgress() const = 0;
    virtual bool GetLoadTimingInfo(LoadTimingInfo& timing) const = 0;
    virtual void GetSSLInfo(SSLInfo& info) = 0;
    virtual void GetSSLCertRequestInfo(SSLCertRequestInfo& info) = 0;

    /// Reads and drops the rest of the body, so that the connection can serve again. The stream is handed itself, and ends by itself.
    virtual void Drain(std::unique_ptr<HttpStreamBase> self, ResponseBodyDrainers& drainers) = 0;
    virtual void SetPriority(PriorityLevel priority) = 0;
    /// A fresh stream on the same connection, for the next round of authentication; null where there can be none.
    virtual std::unique_ptr<HttpStreamBase> RenewStreamForAuth() = 0;
};

}  // namespace net
