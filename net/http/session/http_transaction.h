#pragma once
#include "net/base/load_states.h"
#include "net/http/auth/auth_credentials.h"
#include "net/http/http_response_info.h"
#include "net/http/http_stream.h"
#include "net/socket/socket.h"

namespace net {

class HttpNetworkSession;
class ProxyResolution;
class QuicServerInfo;
class WebSocketStreamCreator;

/// One request and its response, from wherever it comes. What is ERR_IO_PENDING calls back once, unless the transaction is destroyed
/// before; the callback may destroy it. Lives on the network thread.
///
///     Start → the response, or a question that one of the retries answers → Read until it gives 0 or an error
class HttpTransactionBase {
public:
    virtual ~HttpTransactionBase() = default;

    virtual int Start(const HttpRequestInfo* request, CompletionCallback callback,
                      const BoundNetLog& net_log) = 0;  // the request outlives it

    // The response tells what is asked. Whoever doesn't want to answer reads the response as it is, or gives up.
    virtual int RetryIgnoringError(CompletionCallback callback) = 0;                                   // of the certificate
    virtual int RetryWithClientCert(X509CertificateRef certificate, CompletionCallback callback) = 0;  // null: go on without
    virtual int RetryWithCredentials(const AuthCredentials& credentials, CompletionCallback callback) = 0;
    virtual bool ReadyForAuthRetry() = 0;  // without asking anybody: with empty credentials

    virtual int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;

    virtual void StopStoring() = 0;
    virtual void FinishedReading() = 0;  // though there may be more

    virtual bool SentRequestHeaders(HttpRequestHeaders& headers) const = 0;
    virtual int64_t ReceivedByteCount() const = 0;
    virtual const HttpResponseInfo* Response() const = 0;
    virtual LoadState CurrentLoadState() const = 0;
    virtual UploadProgress UploadPosition() const = 0;
    virtual bool LoadTiming(LoadTimingInfo& timing) const = 0;
    virtual ConnectionAttempts ConnectionAttemptList() const = 0;
    virtual void SetPriority(PriorityLevel priority) = 0;

    // Before the start.
    virtual void AttachQuicServerInfo(QuicServerInfo* info) = 0;
    virtual void SetWebSocketStreamMaker(WebSocketStreamCreator* maker) = 0;
    using BeforeStreamHook = std::function<void(bool& defer)>;  // until `ResumeAfterHook`
    virtual void SetBeforeStreamHook(BeforeStreamHook hook) = 0;
    virtual int ResumeAfterHook() = 0;
    using ProxyHeadersHook = std::function<void(const ProxyResolution& proxies, HttpRequestHeaders& headers)>;
    virtual void SetProxyHeadersHook(ProxyHeadersHook hook) = 0;
};

class HttpTransactionFactoryBase {
public:
    virtual ~HttpTransactionFactoryBase() = default;
    virtual int CreateTransaction(PriorityLevel priority, std::unique_ptr<HttpTransactionBase>& transaction) = 0;
    virtual HttpNetworkSession* Session() = 0;
};

}  // namespace net
