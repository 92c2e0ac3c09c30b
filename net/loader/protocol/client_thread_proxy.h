#pragma once
#include <deque>

#include "net/loader/clients/network_client.h"
#include "net/runtime/time.h"
#include "platform/dispatch/run_loop.h"
#include "platform/url/url_protocol.h"

namespace net {

/// The end of every chain of network clients. What it hears on the network thread, the phone's loader hears on the thread that started the
/// load, in the same order. While it is paused, it keeps everything for later.
class YKDHTTPProtocolHandlerProxy : public YKDNetworkClientProtocol, public std::enable_shared_from_this<YKDHTTPProtocolHandlerProxy> {
public:
    /// On the client thread.
    explicit YKDHTTPProtocolHandlerProxy(std::weak_ptr<dulm::NSURLProtocol> protocol, const dulm::NSURL& url);

    // On the client thread, too.
    void invalidate();  // the loader hears nothing more
    void pause() { is_paused_ = true; }
    void resume();

    // On the network thread.
    /// Whether so much waits for the loader that no more should come. `roomAgain` is called, on the client thread, after that.
    bool hasEnough() const { return unheard_ > kMostUnheard; }
    void callWhenThereIsRoom(std::function<void()> roomAgain) { room_again_ = std::move(roomAgain); }
    void didSendBody(int64_t sent, int64_t expected);

private:
    using Report = std::function<void(dulm::NSURLProtocolClient& client)>;

    void didFailWithNSErrorCode(int64_t system_code, int net_error) override;
    void didLoadData(const dulm::Data& data) override;
    void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) override;
    void wasRedirectedToRequest(const std::shared_ptr<dulm::NSURLRequest>& request, URLRequest*,
                                const std::shared_ptr<dulm::NSHTTPURLResponse>& redirect_response) override;
    void didFinishLoading() override;
    void didCreateNativeRequest(URLRequest*) override {}
    void didRecieveAuthChallenge(const AuthChallengeInfo&, URLRequest*, const AuthCallback& callback) override {
        callback(false, u"", u"");
    }
    void cancelAuthRequest() override {}
    void setUnderlyingClient(std::shared_ptr<YKDNetworkClientProtocol>) override {}

    void PostToClientThread(Report report);
    void RunQueue();
    void NoteHeard(int64_t bytes);

    static constexpr int64_t kMostUnheard = 1 << 20;

    const std::string url_;
    const Time creation_time_ = Time::Now();
    const std::weak_ptr<dulm::Thread> client_thread_;

    std::atomic<int64_t> unheard_ = 0;  // bytes of the body
    std::function<void()> room_again_;  // set before there are any

    // The client thread's.
    std::weak_ptr<dulm::NSURLProtocol> protocol_;
    std::deque<Report> queue_;
    bool is_paused_ = false;
};

/// As the phone's loader knows it, with the stack's own error below.
dulm::NSError MakeNetworkNSError(int64_t system_code, int net_error, const std::string& url, Time creation_time);

}  // namespace net
