#pragma once
#include <curl/curl.h>

#include "platform/sockets/network.h"
#include "platform/url/transport.h"

namespace dulm {

/// The network itself: HTTP over TCP and TLS, by libcurl. Certificates are checked. Connections are kept for the next
/// request to their server.
class CurlTransport : public URLTransport {
public:
    explicit CurlTransport(QueueRef queue);
    ~CurlTransport() override;
    std::shared_ptr<Exchange> begin(ExchangeRequest request, std::weak_ptr<ExchangeListener> listener) override;

protected:
    void didMake() override;

private:
    class CurlExchange;
    using ExchangeRef = std::shared_ptr<CurlExchange>;
    struct Socket {
        std::shared_ptr<DescriptorWatch> reading, writing;
    };
    static int watchSocket(CURL*, curl_socket_t socket, int what, void* self, void*);
    static int noteConnection(void* self, curl_socket_t socket, curlsocktype);
    static int closeSocket(void* self, curl_socket_t socket);
    static int setTimer(CURLM*, long milliseconds, void* self);

    void callLibrary(Job job);
    void callLibrary();
    bool turnIsOver() const;
    void lookAtAll();
    void armTimer();
    void start(const ExchangeRef& exchange);
    void changeNetwork();
    void finish(CURL* handle, CURLcode code);
    void giveUpPlace(const std::string& server);

    const QueueRef queue_;
    CURLM* const multi_;
    std::map<curl_socket_t, Socket> sockets_;                                       // that the library waits for
    std::map<curl_socket_t, std::pair<SocketAddress, SocketAddress>> connections_;  // all that are open; both ends, once somebody has asked
    std::map<CURL*, ExchangeRef> running_;
    struct Server {
        int running = 0;
        std::list<ExchangeRef> waiting;
    };
    std::map<std::string, Server> servers_;  // those that somebody talks to
    std::deque<Job> calls_;                  // still to be made
    bool isCalling_ = false, hasClosedSocket_ = false;
    Duration turnBegan_{};         // of the queue's, which others need, too
    Duration networkBegan_ = -1h;  // when the phone came into the present one
    Duration due_ = never, armed_ = never;
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
