#pragma once
#include "net/http/session/network_transaction_factory.h"
#include "net/http/session/testing/session_world.h"
#include "net/runtime/numbers.h"
#include "net/ssl/default_client_socket_factory.h"
#include "net/url_request/request_job_factory.h"
#include "net/url_request/url_request.h"
#include "net/url_request/url_request_context.h"

namespace net {

/// Answers whatever is asked on the ports 80 and 443 of the simulated network, and keeps what was asked. A response without a length ends
/// with its connection, as does one that says so.
class PageServer {
public:
    std::function<std::string(const std::string& request)> answer = [](const std::string&) { return "HTTP/1.1 404 Nothing\r\n\r\n"; };
    std::vector<std::string> requests;  // with their bodies

    void Listen() {
        for (const uint16_t port : {80, 443})
            listeners_.push_back(*dulm::Network::current()->listen(port, dulm::mainQueue(), [this](auto peer) {
                connections_.push_back(std::make_unique<Connection>(std::move(peer)));
                Serve(*connections_.back());
            }));
    }

private:
    struct Connection {
        explicit Connection(std::shared_ptr<dulm::NetworkConnection> peer) : peer(std::move(peer)) {}
        std::shared_ptr<dulm::NetworkConnection> peer;
        std::string received, to_send;
        bool closes = false;
    };
    void Serve(Connection& connection) {
        connection.peer->whenReadable([this, &connection] {
            const auto bytes = connection.peer->read(100000);
            if (!bytes) return connection.peer->close();
            connection.received += bytes->view();
            while (TakeRequest(connection)) continue;
            Serve(connection);
        });
    }
    bool TakeRequest(Connection& connection) {
        std::string& received = connection.received;
        const size_t end = received.find("\r\n\r\n");
        const size_t length_at = received.find("Content-Length: ");
        size_t size = end + 4;
        if (length_at < end) size += size_t(std::atoi(received.c_str() + length_at + 16));
        if (end == received.npos || received.size() < size) return false;
        requests.push_back(received.substr(0, size));
        received.erase(0, size);
        const std::string response = answer(requests.back());
        connection.to_send += response;
        connection.closes = response.find("Content-Length:") == response.npos || response.find("Connection: close") != response.npos;
        Send(connection);
        return true;
    }
    void Send(Connection& connection) {
        const auto count = connection.peer->write(connection.to_send);
        if (!count) return;
        connection.to_send.erase(0, *count);
        if (!connection.to_send.empty()) return connection.peer->whenWritable([this, &connection] { Send(connection); });
        if (connection.closes) connection.peer->close();
    }

    std::vector<std::unique_ptr<Connection>> connections_;
    std::vector<std::shared_ptr<dulm::NetworkListener>> listeners_;
};

/// TCP over the simulated network; TLS hides nothing there, and follows a script.
struct NetworkSockets : ScriptedSocketFactory {
    std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                  const NetLogSource& source) override {
        return DefaultSocketFactoryInstance().CreateTransportClientSocket(addresses, net_log, source);
    }
};

/// A network thread with a request context, and a server.
///
///     RequestWorld world;
///     world.server.answer = [](auto&) { return "HTTP/1.1 200 OK\r\n\r\nhello"; };
///     EXPECT_EQ(LoggingRequest(world, "http://10.0.0.1/").Run(), "begun 200 \"hello\" done");
struct RequestWorld : SessionWorld {
    explicit RequestWorld(int seed = 0) : SessionWorld("", seed) {
        settings.socket_factory = &network_sockets;
        context.net_log = &log;
        context.job_factory = &schemes;
        server.Listen();
    }
    /// The session is as it is set up by then.
    std::unique_ptr<URLRequest> NewRequest(std::string_view url, RequestDelegate* delegate) {
        if (!context.http_transaction_factory) {
            transactions = NetworkTransactions();
            context.http_transaction_factory = transactions.get();
        }
        return context.NewRequest(QURL::FromText(url), MEDIUM, delegate);
    }

    std::unique_ptr<HttpTransactionFactoryBase> NetworkTransactions() {
        session();
        return std::make_unique<NetworkTransactionFactory>(std::move(made_session));
    }

    NetworkSockets network_sockets;
    PageServer server;
    SchemeJobFactory schemes;
    std::unique_ptr<HttpTransactionFactoryBase> transactions;
    URLRequestContext context;
};

/// Writes down what it is told, and reads the body. In one of its calls it can cancel or destroy the request.
class LoggingRequest : public RequestDelegate {
public:
    enum Action { kGoOn, kAbort, kDestroy };
    LoggingRequest(RequestWorld& world, std::string_view url) : request(world.NewRequest(url, this)), world_(world) {}

    std::unique_ptr<URLRequest> request;
    std::string log, body;
    size_t calls = 0;
    bool has_ended = false;

    // What to do.
    int buffer_size = 1000;
    size_t call_to_act_in = SIZE_MAX;  // counted from 0
    Action action = kGoOn;
    std::function<void(URLRequest&)> answer;  // to questions; otherwise the default

    /// Until it has ended, and a while longer: nothing may follow.
    std::string Run() {
        request->Start();
        world_.runUntil([this] { return has_ended || !request; });
        world_.run(std::chrono::seconds(1));
        return log;
    }

    void RedirectArrived(URLRequest*, const RedirectRecord& redirect, bool&) override {
        Note("redirect " + redirect.new_method + " " + redirect.new_url.SpecOrEmpty());
        GoesOn();
    }
    void CredentialsWanted(URLRequest* asking, const AuthChallengeInfo& challenge) override {
        Note("credentials " + challenge.realm);
        if (GoesOn()) answer ? answer(*asking) : RequestDelegate::CredentialsWanted(asking, challenge);
    }
    void ClientCertificateWanted(URLRequest* asking, const SSLCertRequestInfo& wanted) override {
        Note("certificate wanted");
        if (GoesOn()) answer ? answer(*asking) : RequestDelegate::ClientCertificateWanted(asking, wanted);
    }
    void CertificateErrorSeen(URLRequest* asking, const SSLInfo& ssl_info, bool is_fatal) override {
        Note(is_fatal ? "fatal certificate" : "bad certificate");
        if (GoesOn()) answer ? answer(*asking) : RequestDelegate::CertificateErrorSeen(asking, ssl_info, is_fatal);
    }
    void NetworkStartPending(URLRequest*, bool&) override { GoesOn(); }
    void ResponseBegun(URLRequest*) override {
        if (!request->status().IsSuccess()) return End(NetErrorShortName(request->status().error));
        Note("begun " + std::to_string(request->ResponseStatusCode()));
        if (GoesOn()) Read();
    }
    void BodyReadDone(URLRequest*, int bytes_read) override {
        if (bytes_read < 0) return End(NetErrorShortName(request->status().error));
        if (Take(bytes_read) && GoesOn()) Read();
    }

private:
    void Note(const std::string& text) {
        EXPECT_FALSE(has_ended) << log << ", and then " << text;
        log += (log.empty() ? "" : " ") + text;
    }
    void End(const std::string& how) {
        if (!body.empty()) Note(body.size() > 100 ? std::to_string(body.size()) + " bytes" : "\"" + body + "\"");
        Note(how);
        has_ended = true;
        GoesOn();
    }
    bool GoesOn() {
        if (calls++ != call_to_act_in) return true;
        if (action == kAbort) request->Abort();
        if (action == kDestroy) request.reset();
        return action == kGoOn;
    }
    void Read() {
        const auto buffer = buffer_ = std::make_shared<IOBuffer>(size_t(buffer_size));
        for (int count = 0; request->ReadBody(buffer, buffer_size, count);)
            if (!Take(count)) return;
    }
    bool Take(int count) {
        body.append(buffer_->data(), size_t(count));
        if (count == 0) End("done");
        return count > 0;
    }

    RequestWorld& world_;
    std::shared_ptr<IOBuffer> buffer_;
};

}  // namespace net
