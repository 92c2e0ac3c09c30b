#pragma once
#include "net/loader/clients/network_client.h"
#include "net/runtime/timer.h"
#include "net/url_request/url_request_context_getter.h"

namespace net {

class YKDHTTPProtocolHandlerProxy;

/// One request of the phone's URL loading as a request of the stack, and what becomes of it told to a chain of network clients. It follows
/// no redirect itself: the phone's loader asks its user, and makes a new request. Made on any thread; all else happens on the network
/// thread, where it also dies.
class HttpProtocolHandlerCore : public RequestDelegate, public std::enable_shared_from_this<HttpProtocolHandlerCore> {
public:
    static std::shared_ptr<HttpProtocolHandlerCore> Create(dulm::NSURLRequest& request, std::shared_ptr<URLRequestContextGetter> context);
    ~HttpProtocolHandlerCore() override;

    /// The proxy stands at the end of the chain.
    void Start(std::shared_ptr<YKDHTTPProtocolHandlerProxy> proxy);
    void Cancel() { StopNetRequest(); }
    /// For the end of the calling thread's request context: no request may outlive it.
    static void StopAllOnThisThread();

private:
    struct BodyReading;
    HttpProtocolHandlerCore(dulm::NSURLRequest& request, std::shared_ptr<URLRequestContextGetter> context);

    void RedirectArrived(URLRequest* request, const RedirectRecord& redirect, bool& defer) override;
    void CredentialsWanted(URLRequest* request, const AuthChallengeInfo& challenge) override;
    void ClientCertificateWanted(URLRequest* request, const SSLCertRequestInfo& wanted) override;
    void CertificateErrorSeen(URLRequest* request, const SSLInfo& ssl_info, bool is_fatal) override;
    void ResponseBegun(URLRequest* request) override;
    void BodyReadDone(URLRequest* request, int bytes_read) override;

    void PushClient(std::shared_ptr<YKDNetworkClientProtocol> client);
    void CopyRequestHeaders();
    int LoadFlagsOfRequest() const;
    void ReadBodyStream();
    void BodyStreamEnded(BodyReading& reading);
    void StartWithBody(std::string body);

    Closure ReadingOn();
    void GiveUpWhenNothingMoves();
    void TellHowMuchIsSent();

    void Fail(int64_t system_code, int net_error);
    void FailWithMapping();
    void StopNetRequest();

    const std::shared_ptr<URLRequestContextGetter> context_getter_;
    std::shared_ptr<dulm::NSMutableURLRequest> request_;  // null after a redirect
    std::shared_ptr<YKDNetworkClientProtocol> top_client_;
    std::shared_ptr<YKDHTTPProtocolHandlerProxy> proxy_;
    const std::shared_ptr<IOBuffer> read_buffer_;
    std::shared_ptr<BodyReading> body_reading_;  // while the request's stream is read
    std::unique_ptr<URLRequest> net_request_;    // null before the start and after the end
    int kept_bytes_ = 0;                         // in the read buffer, for later

    /// What changes when the server, or the way to it, or whoever writes the body does something.
    struct Movement {
        size_t read = 0;  // of the body's stream
        uint64_t sent = 0;
        int64_t received = 0;
        LoadState state = LoadState::IDLE;
        bool operator==(const Movement&) const = default;
    } last_movement_;
    int looks_without_movement_ = 0;  // no time: the phone may sleep, and finds the answer when it wakes
    RepeatingTimer watch_;
    uint64_t told_sent_ = 0;       // bytes of the body, that the proxy knows of
    RepeatingTimer upload_watch_;  // while there are more
};

}  // namespace net
