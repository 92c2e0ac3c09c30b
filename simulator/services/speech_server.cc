#include "simulator/services/speech_server.h"

#include "foundation/config/hosts.h"
#include "platform/sockets/tcp_socket.h"
#include "platform/streams/tls_connection.h"
#include "platform/system/network_settings.h"
#include "simulator/services/speech_service.h"

namespace dulm::services {

constexpr const char* keyOfSpeechClients = "kel_e307-6d5f-b19a-92e7";
constexpr size_t mostSpeechAtOnce = 64 << 10;

/// A conversation, and the connection by which its answers leave, once that has come.
struct SpeechServer::Talk {
    SpeechService::Conversation conversation;
    std::weak_ptr<Visitor> listener;
    std::string unsent;
};

class SpeechServer::Visitor : public NSObject, public TcpSocketDelegate {
public:
    Visitor(SpeechServer& server, std::shared_ptr<NetworkConnection> connection, bool speaksHTTP)
        : server_(server),
          secure_(TLSConnection::asServer(server.tls_.get(), std::move(connection), server.queue_)),
          speaksHTTP_(speaksHTTP) {}

    void welcome() {
        secure_->shakeHands(weakly(this, [this](const NSError& error) {
            if (error) return leave();
            (void)secure_->setOption(NetworkSocket::Option::NoDelay, 1);
            socket_ = make<TcpSocket>(weak(this), server_.queue_);
            socket_->begin(secure_);
            socket_->readData(mostSpeechAtOnce, never, 0);
            if (!speaksHTTP_) listenTo(talk_ = newTalk(server_, "TCP"));
        }));
    }

    static std::shared_ptr<Talk> newTalk(SpeechServer& server, const char* way) {
        return std::make_shared<Talk>(Talk{{server.services_.get<SpeechService>().service, way}});
    }

private:
    void socketDidDisconnect(TcpSocket&, const NSError&) override { leave(); }
    void leave() { server_.visitors_.remove(strong(this)); }

    void socketDidReadData(TcpSocket& socket, const Data& bytes, int64_t) override {
        socket.readData(mostSpeechAtOnce, never, 0);
        if (!speaksHTTP_) return hear(bytes.view());
        input_ += bytes.view();
        if (!hasHeardHead_) readHead();
        while (talk_ && readChunk()) {}
    }

    void readHead() {
        const size_t end = input_.find("\r\n\r\n");
        if (end == std::string::npos) return;
        hasHeardHead_ = true;
        const std::string head = input_.substr(0, end + 2);
        input_.erase(0, end + 4);

        const auto words = split(head, " ");
        Request request({.method = words[0], .target = words.size() > 1 ? words[1] : ""});
        const bool hasBody = head.find("\r\nTransfer-Encoding: chunked\r\n") != std::string::npos;
        const std::string pair = request.query["pair"];
        if (request.method != "POST" || request.query["sky"] != keyOfSpeechClients) return refuse("403 Forbidden");
        if (request.path == "/m/voice-search/up" && hasBody && !pair.empty()) {
            talk_ = server_.talkOfPair(pair);
        } else if (request.path == "/m/voice-search/down" && !hasBody && !pair.empty()) {
            listenTo(talk_ = server_.talkOfPair(pair));
        } else if (request.path == "/m/voice-search/fallback" && hasBody) {
            listenTo(talk_ = newTalk(server_, "HTTP"));
        } else {
            refuse("404 Not Found");
        }
    }

    bool readChunk() {
        const size_t endOfLine = input_.find("\r\n");
        if (endOfLine == std::string::npos) return false;
        const size_t size = uint32_t(std::strtoul(input_.c_str(), nullptr, 16));
        if (input_.size() < endOfLine + size + 4) return false;
        hear(std::string_view(input_).substr(endOfLine + 2, size));
        input_.erase(0, endOfLine + size + 4);
        if (size == 0 && talk_->listener.lock().get() != this) write("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        return true;
    }

    void hear(std::string_view bytes) {
        if (talk_->conversation.isOver()) return;
        {
            const auto held = server_.services_.get<SpeechService>();
            talk_->unsent += talk_->conversation.hear(bytes);
        }
        if (const auto listener = talk_->listener.lock()) listener->passOnAnswers();
    }

    void listenTo(const std::shared_ptr<Talk>& talk) {
        talk->listener = weak(this);
        if (speaksHTTP_) write("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
        passOnAnswers();
    }

    // Hanging up is left to the phone: sound that is still on its way would reset the connection, and the last answers with it.
    void passOnAnswers() {
        const std::string answers = std::exchange(talk_->unsent, {});
        if (answers.empty()) return;
        write(speaksHTTP_ ? format("%tx\r\n", answers.size()) + answers + "\r\n" : answers);
        if (speaksHTTP_ && talk_->conversation.isOver()) write("0\r\n\r\n");
    }

    void refuse(const std::string& status) { write("HTTP/1.1 " + status + "\r\nContent-Length: 0\r\n\r\n"); }
    void write(const std::string& bytes) { socket_->writeData(Data(bytes), never, 0); }

    SpeechServer& server_;
    const std::shared_ptr<TLSConnection> secure_;
    const bool speaksHTTP_;
    std::shared_ptr<TcpSocket> socket_;
    std::string input_;
    bool hasHeardHead_ = false;
    std::shared_ptr<Talk> talk_;
};

SpeechServer::SpeechServer(Services& services, CertificateAuthority authority, Ports wanted)
    : services_(services),
      authority_(std::move(authority)),
      streamDoor_(openDoor(wanted.stream, false)),
      webDoor_(openDoor(wanted.web, true)) {}

SpeechServer::~SpeechServer() {
    queue_->sync([this] {
        streamDoor_ = webDoor_ = nullptr;
        visitors_.clear();
    });
}

std::shared_ptr<NetworkListener> SpeechServer::openDoor(uint16_t port, bool speaksHTTP) {
    const auto accept = [this, speaksHTTP](std::shared_ptr<NetworkConnection> connection) {
        visitors_.emplace_back(make<Visitor>(*this, std::move(connection), speaksHTTP))->welcome();
    };
    if (const auto door = Network::current()->listen(port, queue_, accept)) return *door;
    return *Network::current()->listen(0, queue_, accept);
}

std::shared_ptr<SpeechServer::Talk> SpeechServer::talkOfPair(const std::string& pairingId) {
    std::erase_if(pairs_, [](const auto& pair) { return pair.second.expired(); });
    auto talk = pairs_[pairingId].lock();
    if (!talk) pairs_[pairingId] = talk = Visitor::newTalk(*this, "HTTP");
    return talk;
}

void SpeechServer::leadPhoneTo(Ports ports, const std::string& address) {
    NetworkSettings::current().lead(hosts::speechStream, 14259, {address, ports.stream});
    NetworkSettings::current().lead(hosts::speechWeb, 443, {address, ports.web});
}

}  // namespace dulm::services
