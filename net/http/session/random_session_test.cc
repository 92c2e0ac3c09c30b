/*
 * Sends forty requests per seed over a simulated network to a server that answers at random, and
 * checks that each of them ends once and with nothing but bytes of its own answer. A Caller drives
 * one transaction from Start through the retries to the last Read, going on at once or from a
 * callback. MoodyServer builds each body from the number in the URL, so bytes of a foreign answer
 * show. MoodySockets adds TLS failures, and the test itself resets connections, changes the
 * address and cancels callers.
 */
#include <gtest/gtest.h>

#include "net/http/session/testing/session_world.h"
#include "net/runtime/numbers.h"
#include "net/ssl/default_client_socket_factory.h"

// Many requests at a time to a server that does whatever comes to its mind, straight, with TLS and through a proxy that is no better, while
// callers lose their patience and the network changes.

namespace net {
namespace {

using namespace std::literals;

bool Chance(uint32_t percent) { return dulm::randomBelow(100) < percent; }

/// Its sockets are on the simulated network. TLS sockets hide nothing, and some of them fail.
struct MoodySockets : ScriptedSocketFactory {
    std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                  const NetLogSource& source) override {
        return DefaultSocketFactoryInstance().CreateTransportClientSocket(addresses, net_log, source);
    }
    std::unique_ptr<SecureClientSocket> CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle> transport, const HostPortPair& server,
                                                              const SSLSettings& settings, const SSLClientSocketContext& context) override {
        constexpr int kFaults[] = {ERR_CERT_DATE_INVALID, ERR_CONNECTION_RESET, ERR_SSL_PROTOCOL_ERROR};
        // The fault has to be set before the call below makes the socket. Only the first is a
        // certificate error, which a caller can answer with RetryIgnoringError.
        if (Chance(10)) NextSSL().connect_result = kFaults[dulm::randomBelow(std::size(kFaults))];
        return ScriptedSocketFactory::CreateSSLClientSocket(std::move(transport), server, settings, context);
    }
};

/// Answers "GET /NUMBER", or an order, with that number, again and again, in one of many good and bad ways. It is a proxy, too.
class MoodyServer {
public:
    MoodyServer() {
        for (const uint16_t port : {80, 443, 3128})
            listeners_.push_back(
                *dulm::Network::current()->listen(port, dulm::mainQueue(), [this](std::shared_ptr<dulm::NetworkConnection> peer) {
                    if (Chance(5)) return peer->close();
                    auto connection = std::make_shared<Connection>();
                    connection->peer = std::move(peer);
                    connections_.push_back(connection);
                    Listen(connection);
                }));
    }
    // Number 1000 gives "1000;" two hundred times, which is 1000 bytes. A body that was cut is a
    // prefix of this, and bytes of another answer are not.
    static std::string BodyFor(const std::string& number) {
        std::string body;
        for (int i = 0; i < 200; ++i) body += number + ";";
        return body;
    }
    int answered = 0;
    std::map<std::string, int> orders;  // by their numbers: how often each was heard, and not refused
    bool says_too_much = false;         // adds answers that nobody has asked for

private:
    struct Connection {
        std::shared_ptr<dulm::NetworkConnection> peer;
        std::string received;
    };

    void Listen(const std::shared_ptr<Connection>& connection) {
        // The connection owns the peer, and the peer keeps this handler, so a shared pointer in it
        // would let the two keep each other alive. connections_ does the owning.
        connection->peer->whenReadable([this, weak = std::weak_ptr(connection)] {
            const auto connection = weak.lock();
            if (!connection) return;
            const auto bytes = connection->peer->read(100000);
            if (!bytes) return connection->peer->close();
            connection->received += bytes->view();
            // A read may bring half a head or several. Each whole one is answered in turn, and the
            // rest waits in `received` for more bytes. Nothing here skips a request body, so
            // requests have to come without one.
            for (size_t end; (end = connection->received.find("\r\n\r\n")) != std::string::npos;) {
                const std::string head = connection->received.substr(0, end);
                connection->received.erase(0, end + 4);
                if (!Answer(*connection->peer, head)) return connection->peer->close();
            }
            Listen(connection);
        });
    }

    /// False to hang up.
    bool AnswerConnect(dulm::NetworkConnection& peer, bool is_signed_in) {
        if (Chance(5)) return false;
        if (!is_signed_in && Chance(50)) {
            const bool stays = Chance(70);
            (void)peer.write("HTTP/1.1 407 Who\r\nProxy-Authenticate: Basic realm=p\r\nContent-Length: 4\r\n" +
                             std::string(stays ? "" : "Connection: close\r\n") + "\r\nevil");
            return stays;
        }
        (void)peer.write(Chance(5)   ? "HTTP/1.1 502 Bad\r\nContent-Length: 4\r\n\r\nevil"
                         : Chance(5) ? "HTTP/1.1 302 Go\r\nLocation: http://evil/\r\nContent-Length: 4\r\n\r\nevil"
                                     : "HTTP/1.1 200 Go on\r\n\r\n");
        // Refusals leave the connection open, too. After a 200 the requests arrive here as plain
        // heads, because the TLS sockets hide nothing, and go to Answer.
        return true;
    }
    bool Answer(dulm::NetworkConnection& peer, const std::string& head) {
        const bool knows_proxy = head.find("Proxy-Authorization: Basic YTpi") != std::string::npos;
        if (head.starts_with("CONNECT")) return AnswerConnect(peer, knows_proxy);
        const std::string target = head.substr(0, head.find(" HTTP/"));
        const std::string number = target.substr(target.rfind('/') + 1), body = BodyFor(number);
        // The newline in front keeps "Proxy-Authorization" from counting as the server's own
        // header.
        const bool is_signed_in = head.find("\nAuthorization: Basic YTpi") != std::string::npos;
        ++answered;

        std::string answer;
        if (Chance(15)) answer += "HTTP/1.1 102 Wait\r\n\r\n";
        const bool is_proxy = target.find("://") != std::string::npos && !knows_proxy && Chance(50);
        // A refusal carries the usual body, because a caller that doesn't answer the challenge
        // reads it to the end and is checked like the others.
        if ((is_proxy || !is_signed_in) && Chance(15)) {
            answer += is_proxy ? "HTTP/1.1 407 Who\r\nProxy-Authenticate" : "HTTP/1.1 401 Who\r\nWWW-Authenticate";
            answer += ": Basic realm=r\r\nContent-Length: " + std::to_string(body.size()) + "\r\n";
            if (Chance(30)) answer += "Connection: close\r\n";
            answer += "\r\n" + body;
        } else if (head.starts_with("POST") && ++orders[number] > 1) {
            // The condition has already counted the order, and a first one falls through to the
            // answers below. Refusals aren't counted, so a POST may be repeated with credentials,
            // but not after the server has heard it and hung up.
            ADD_FAILURE() << "an order has arrived twice: " << number;
        } else if (Chance(30)) {
            answer += "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
            char size[16];
            std::snprintf(size, sizeof size, "%zx\r\n", body.size());
            // The size is in hex: a body of 1000 bytes is sent after "3e8", and the chunk of size
            // 0 ends it.
            answer += size + body + "\r\n0\r\n\r\n";
        } else if (Chance(15)) {
            (void)peer.write(answer + "HTTP/1.0 200 OK\r\n\r\n" + body);  // the end of the connection is its end
            return false;
        } else {
            answer += "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
        }
        if (says_too_much && Chance(20)) answer += "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil";
        if (Chance(10)) return false;
        const bool is_cut = Chance(10);  // within the body: headers are taken for whole wherever they end
        // Five characters, such as "1000;", find the body and not the "1000" of Content-Length.
        // With 1000 bytes of body, a cut answer keeps the head and 0 to 999 bytes of what follows.
        const size_t head_size = answer.find(body.substr(0, 5));
        (void)peer.write(is_cut ? answer.substr(0, head_size + dulm::randomBelow(uint32_t(body.size()))) : answer);
        return !is_cut && !Chance(10);
    }

    std::vector<std::shared_ptr<Connection>> connections_;
    std::vector<std::shared_ptr<dulm::NetworkListener>> listeners_;
};

/// One caller. It may give up at any callback, or between them.
struct Caller {
    Caller(SessionWorld& world, const std::string& scheme, int number) : number(std::to_string(number)) {
        request = GetRequest(scheme + "://10.0.0.1/" + this->number, Chance(30) ? "POST" : "GET");
        transaction = std::make_unique<HttpNetworkTransaction>(PriorityLevel(dulm::randomBelow(5)), &world.session());
        Take(transaction->Start(&request, Callback(), {}));
    }
    CompletionCallback Callback() {
        ++expected_calls;
        // Each operation has its number. When a callback comes for an operation that has already
        // ended and been followed by another, its number is too low; after End, the missing
        // transaction tells.
        return [this, call = expected_calls](int result) {
            EXPECT_EQ(call, expected_calls) << "an operation has ended twice";
            EXPECT_TRUE(transaction) << "a cancelled request was called back";
            Take(result);
        };
    }
    void Take(int result) {
        while (result != ERR_IO_PENDING) {
            EXPECT_FALSE(is_done);
            // This may destroy the transaction within its own callback, which it has to bear.
            // Nothing may touch it afterwards, hence the return.
            if (Chance(4)) return End("cancelled");
            if (IsCertificateError(result) && Chance(80)) {
                result = transaction->RetryIgnoringError(Callback());
                continue;
            }
            if (result < 0) return End(NetErrorShortName(result));
            const int code = transaction->Response()->headers->response_code();
            // Some callers don't answer, and others have neither a challenge nor credentials at
            // hand: they read the refusal as if it were the answer.
            if (!is_reading && (code == 401 || code == 407) && Chance(90)) {
                if (transaction->Response()->auth_challenge || transaction->ReadyForAuthRetry()) {
                    result = transaction->RetryWithCredentials({u"a", u"b"}, Callback());
                    continue;
                }
            }
            // Before is_reading, a 0 means that the headers have come; afterwards it is the end of
            // the body.
            if (is_reading && result == 0) return End("done");
            if (is_reading) body.append(buffer->data(), size_t(result));
            is_reading = true;
            result = transaction->Read(buffer, 1 + int(dulm::randomBelow(1000)), Callback());
        }
    }
    void End(const std::string& how) {
        outcome = how;
        is_done = true;
        transaction = nullptr;
    }

    const std::string number;
    // Declared before the transaction and so destroyed after it, because the request has to
    // outlive it.
    HttpRequestInfo request;
    std::unique_ptr<HttpNetworkTransaction> transaction;
    const std::shared_ptr<IOBuffer> buffer = std::make_shared<IOBuffer>(size_t(1000));
    int expected_calls = 0;
    bool is_reading = false, is_done = false;
    std::string body, outcome;
};

TEST(Session, EveryRequestEndsOnceAndWithItsOwnAnswer) {
    std::map<std::string, int> outcomes;
    for (int seed = 0; seed < dulm::seeds(100); ++seed) {
        // The order of these locals matters: the world points to the sockets, the server listens
        // on the world's network, and the callers are destroyed first, while their session still
        // lives.
        MoodySockets sockets;
        // Seeds 0 and 1 go straight, by http and https, 2 and 3 do the same through the proxy, and
        // so on in fours.
        SessionWorld world(seed % 4 < 2 ? "" : "10.0.0.9:3128", seed);
        const std::string scheme = seed % 2 ? "https" : "http";
        world.network->jitter = 30ms;
        world.settings.socket_factory = &sockets;
        MoodyServer server;
        // What is too much has to come with the answer: nobody can tell it from the next answer once the next request is on its way.
        server.says_too_much = Chance(50);
        if (!server.says_too_much) world.network->segmentSize = 1 + dulm::randomBelow(2000);
        // A list, because callbacks point to the callers, which must not move when more are added.
        std::list<Caller> callers;
        for (int number = 1000; number < 1040; ++number) {
            callers.emplace_back(world, scheme, number);
            if (Chance(50)) world.run(std::chrono::milliseconds(dulm::randomBelow(Chance(10) ? 1000 : 100)));
            if (Chance(10)) world.session().CloseIdleConnections();
            if (Chance(5)) world.network->resetConnections();
            if (Chance(2)) world.notifier.ChangeIPAddress();
            for (Caller& caller : callers)
                if (!caller.is_done && Chance(1)) caller.End("cancelled");
        }
        EXPECT_TRUE(
            world.runUntil([&] { return std::all_of(callers.begin(), callers.end(), [](auto& one) { return one.is_done; }); }, 60s));
        for (const Caller& caller : callers) {
            const std::string whole = MoodyServer::BodyFor(caller.number);
            // This has to hold for failed and cancelled callers as well; only "done" promises the
            // whole body.
            EXPECT_TRUE(whole.starts_with(caller.body)) << seed << ": " << caller.number << " got " << caller.body;
            EXPECT_TRUE(caller.outcome != "done" || caller.body == whole) << seed << ": " << caller.number << " is cut";
            ++outcomes[caller.outcome];
        }
        if (testing::Test::HasFailure()) return;
    }
    // Without these the test could pass although hardly a request succeeds. The second shows that
    // bodies shorter than their Content-Length do occur and are noticed.
    EXPECT_GT(outcomes["done"], outcomes["cancelled"]);
    EXPECT_GT(outcomes["ERR_CONTENT_LENGTH_MISMATCH"], 0);
}

}  // namespace
}  // namespace net
