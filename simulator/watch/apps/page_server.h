#pragma once
#include "platform/sockets/tcp_socket.h"

namespace dulm {

/// A web server on this machine, with one page, so that a watch has something to fetch.
class PageServer : public NSObject, public TcpSocketDelegate {
public:
    explicit PageServer(std::string page) : page_(std::move(page)) {}
    uint16_t port() const { return listener_ ? listener_->port : 0; }

    void socketDidConnect(TcpSocket& socket) override { socket.readData(10000, 10s, 0); }
    void socketDidReadData(TcpSocket& socket, const Data&, int64_t) override {
        socket.writeData(Data("HTTP/1.0 200 OK\r\nContent-Type: text/plain\r\n\r\n" + page_), 10s, 0);
        socket.disconnectAfterWriting();
    }
    void socketDidDisconnect(TcpSocket& socket, const NSError&) override {
        std::erase_if(sockets_, [&](auto& one) { return one.get() == &socket; });
    }

protected:
    void didMake() override {
        auto listener =
            Network::current()->listen(0, mainQueue(), weakly(this, [this](const std::shared_ptr<NetworkConnection>& connection) {
                                           sockets_.push_back(make<TcpSocket>(weak(this), mainQueue()));
                                           sockets_.back()->begin(connection);
                                       }));
        if (listener) listener_ = *listener;
    }

private:
    const std::string page_;
    std::shared_ptr<NetworkListener> listener_;
    std::vector<std::shared_ptr<TcpSocket>> sockets_;
};

}  // namespace dulm
