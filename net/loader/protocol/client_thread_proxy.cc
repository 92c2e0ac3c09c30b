/*
 * Carries the reports of a load from the network thread to the client thread. Each callback packs
 * its arguments into a report and posts it; over there it joins queue_, and RunQueue hands the
 * reports on in order unless the proxy is paused. Bytes of the body are counted when they are
 * posted and taken off once the loader has heard them, which lets the reading side hold back.
 */
#include "net/loader/protocol/client_thread_proxy.h"

#include "platform/url/url_error.h"

namespace net {

/// Empty where the system's own words fit. An order that was sent may have arrived: whoever reads of no connection sends it again.
static std::string TextForUser(int net_error) {
    switch (net_error) {
        case ERR_CONNECTION_CLOSED:
        case ERR_CONNECTION_ABORTED:
        case ERR_EMPTY_RESPONSE:
        case ERR_SPDY_PING_FAILED:
        case ERR_SPDY_PROTOCOL_ERROR:
        case ERR_QUIC_PROTOCOL_ERROR:
        case ERR_RESPONSE_HEADERS_TRUNCATED:
        case ERR_CONTENT_LENGTH_MISMATCH:
        case ERR_INCOMPLETE_CHUNKED_ENCODING:
            return "The connection broke off before the server had answered.";
        case ERR_INVALID_RESPONSE:
        case ERR_INVALID_CHUNKED_ENCODING:
        case ERR_RESPONSE_HEADERS_TOO_BIG:
        case ERR_CONTENT_DECODING_FAILED:
            return dulm::urlError(dulm::NSURLErrorBadServerResponse).localizedDescription();
        default:
            return "";
    }
}

dulm::NSError MakeNetworkNSError(int64_t system_code, int net_error, const std::string& url, Time creation_time) {
    return dulm::urlError(dulm::NSURLError(system_code), {}, TextForUser(net_error),
                          {{dulm::NSURLErrorFailingURLStringErrorKey, url},
                           {"CreationDate", creation_time.ToDate()},
                           {dulm::NSError::underlyingErrorKey, dulm::NSError("net", net_error)}});
}

YKDHTTPProtocolHandlerProxy::YKDHTTPProtocolHandlerProxy(std::weak_ptr<dulm::NSURLProtocol> protocol, const dulm::NSURL& url)
    : url_(url.absoluteString()), client_thread_(dulm::weak(&dulm::Thread::current())), protocol_(std::move(protocol)) {}

// Reports that are posted but not yet queued still arrive after this; RunQueue then finds no
// protocol and drops them.
void YKDHTTPProtocolHandlerProxy::invalidate() {
    protocol_.reset();
    queue_.clear();
}

void YKDHTTPProtocolHandlerProxy::resume() {
    is_paused_ = false;
    RunQueue();
}

void YKDHTTPProtocolHandlerProxy::PostToClientThread(Report report) {
    // Once the client thread has ended, nobody is left to hear the report, so it is dropped.
    const auto thread = client_thread_.lock();
    if (!thread) return;
    thread->loop().perform([self = shared_from_this(), report = std::move(report)] {
        self->queue_.push_back(report);
        self->RunQueue();
    });
}

/// What a report leads to may pause this, invalidate it or run the queue again.
void YKDHTTPProtocolHandlerProxy::RunQueue() {
    // A report may make the loader let go of this, so the loop holds on to it.
    const auto self = shared_from_this();
    while (!is_paused_ && !queue_.empty()) {
        // It leaves the queue before it is called, so a nested run goes on with the next report
        // and doesn't repeat this one.
        const Report report = std::move(queue_.front());
        queue_.pop_front();
        const auto protocol = protocol_.lock();
        if (const auto client = protocol ? protocol->client() : nullptr) report(*client);
    }
}

void YKDHTTPProtocolHandlerProxy::didFailWithNSErrorCode(int64_t system_code, int net_error) {
    const dulm::NSError error = MakeNetworkNSError(system_code, net_error, url_, creation_time_);
    PostToClientThread([error](auto& client) { client.didFailWithError(error); });
}

void YKDHTTPProtocolHandlerProxy::didLoadData(const dulm::Data& data) {
    // Counted before posting, or the client thread could take the bytes off before they were
    // added.
    unheard_ += int64_t(data.size());
    PostToClientThread([this, data](auto& client) {
        client.didLoadData(data);
        NoteHeard(int64_t(data.size()));
    });
}

void YKDHTTPProtocolHandlerProxy::NoteHeard(int64_t bytes) {
    // fetch_sub gives the count from before. Room is announced only on crossing half of the limit,
    // 524288: from 600000, a piece of 100000 leaves 500000 and calls, while the next piece starts
    // below the half and doesn't. As hasEnough turns true only above 1048576, reading doesn't stop
    // and start with each piece.
    const int64_t before = unheard_.fetch_sub(bytes);
    if (before > kMostUnheard / 2 && before - bytes <= kMostUnheard / 2 && room_again_) room_again_();
}

void YKDHTTPProtocolHandlerProxy::didSendBody(int64_t sent, int64_t expected) {
    PostToClientThread([=](auto& client) { client.didSendBody(sent, expected); });
}

void YKDHTTPProtocolHandlerProxy::didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) {
    PostToClientThread([response](auto& client) { client.didReceiveResponse(response); });
}

void YKDHTTPProtocolHandlerProxy::wasRedirectedToRequest(const std::shared_ptr<dulm::NSURLRequest>& request, URLRequest*,
                                                         const std::shared_ptr<dulm::NSHTTPURLResponse>& redirect_response) {
    PostToClientThread([=](auto& client) { client.wasRedirectedToRequest(request, redirect_response); });
}

void YKDHTTPProtocolHandlerProxy::didFinishLoading() {
    PostToClientThread([](auto& client) { client.didFinishLoading(); });
}

}  // namespace net
