#include <gtest/gtest.h>

#include "net/http/session/testing/session_world.h"
#include "net/runtime/numbers.h"
#include "net/ssl/default_client_socket_factory.h"

// Many requests at a time to a server that does whatever comes to its mind, while callers lose their patience.

namespace net {
namespace {

using namespace std::literals;

bool Chance(uint32_t percent) { return dulm::randomBelow(100) < percent; }

/// Answers "GET /NUMBER" with that number, again and again, in one of many good and bad ways.
class MoodyServer {
public:
    MoodyServer() {
        listener_ = *dulm::Network::current()->listen(80, dulm::mainQueue(), [this](std::shared_ptr<dulm::NetworkConnection> peer) {
            if (Chance(5)) return peer->close();
            auto connection = std::make_shared<Connection>();
            connection->peer = std::move(peer);
            connections_.push_back(connection);
            Listen(connection);
        });
    }
    static std::string BodyFor(const std::string& number) {
        std::string body;
        for (int i = 0; i < 200; ++i) body += number + ";";
        return body;
    }
    int answered = 0;

private:
    struct Connection {
        std::shared_ptr<dulm::NetworkConnection> peer;
        std::string received;
    };

    void Listen(const std::shared_ptr<Connection>& connection) {
        connection->peer->whenReadable([this, weak = std::weak_ptr(connection)] {
            const auto connection = weak.lock();
            if (!connection) return;
            const auto bytes = connection->peer->read(100000);
            if (!bytes) return connection->peer->close();
            connection->received += bytes->view();
            for (size_t end; (end = connection->received.find("\r\n\r\n")) != std::string::npos;) {
                const std::string head = connection->received.substr(0, end);
                connection->received.erase(0, end + 4);
                if (!Answer(*connection->peer, head)) return connection->peer->close();
            }
            Listen(connection);
        });
    }

    /// False to hang up.
    bool Answer(dulm::NetworkConnection& peer, const std::string& head) {
        const size_t begin = head.find('/') + 1;
        const std::string number = head.substr(begin, head.find(' ', begin) - begin);
        const std::string body = BodyFor(number);
        const bool is_signed_in = head.find("Authorization: Basic YTpi") != std::string::npos;
        ++answered;

        std::string answer;
        if (Chance(15)) answer += "HTTP/1.1 102 Wait\r\n\r\n";
        if (!is_signed_in && Chance(15)) {
            answer += "HTTP/1.1 401 Who\r\nWWW-Authenticate: Basic realm=r\r\nContent-Length: " + std::to_string(body.size()) + "\r\n";
            if (Chance(30)) answer += "Connection: close\r\n";
            answer += "\r\n" + body;
        } else if (Chance(30)) {
            answer += "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
            char size[16];
            std::snprintf(size, sizeof size, "%zx\r\n", body.size());
            answer += size + body + "\r\n0\r\n\r\n";
        } else if (Chance(15)) {
            (void)peer.write(answer + "HTTP/1.0 200 OK\r\n\r\n" + body);  // the end of the connection is its end
            return false;
        } else {
            answer += "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
        }
        if (Chance(10)) answer += "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil";  // that nobody asked for
        if (Chance(10)) return false;
        const bool is_cut = Chance(10);  // within the body: headers are taken for whole wherever they end
        const size_t head_size = answer.find(body.substr(0, 5));
        (void)peer.write(is_cut ? answer.substr(0, head_size + dulm::randomBelow(uint32_t(body.size()))) : answer);
        return !is_cut && !Chance(10);
    }

    std::vector<std::shared_ptr<Connection>> connections_;
    std::shared_ptr<dulm::NetworkListener> listener_;
};

/// One caller. It may give up at any callback, or between them.
struct Caller {
    Caller(SessionWorld& world, int number) : number(std::to_string(number)) {
        request = GetRequest("http://10.0.0.1/" + this->number);
        transaction = std::make_unique<HttpNetworkTransaction>(PriorityLevel(dulm::randomBelow(5)), &world.session());
        Take(transaction->Start(&request, Callback(), {}));
    }
    CompletionCallback Callback() {
        ++expected_calls;
        return [this, call = expected_calls](int result) {
            EXPECT_EQ(call, expected_calls) << "an operation has ended twice";
            EXPECT_TRUE(transaction) << "a cancelled request was called back";
            Take(result);
        };
    }
    void Take(int result) {
        while (result != ERR_IO_PENDING) {
            EXPECT_FALSE(is_done);
            if (Chance(4)) return End("cancelled");
            if (result < 0) return End(NetErrorShortName(result));
            if (!is_reading && transaction->Response()->headers->response_code() == 401) {
                if (transaction->Response()->auth_challenge || transaction->ReadyForAuthRetry()) {
                    result = transaction->RetryWithCredentials({u"a", u"b"}, Callback());
                    continue;
                }
            }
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
        SessionWorld world("", seed);
        world.network->segmentSize = 1 + dulm::randomBelow(2000);
        world.network->jitter = 30ms;
        world.settings.socket_factory = &DefaultSocketFactoryInstance();
        MoodyServer server;
        std::list<Caller> callers;
        for (int number = 1000; number < 1040; ++number) {
            callers.emplace_back(world, number);
            if (Chance(50)) world.run(std::chrono::milliseconds(dulm::randomBelow(100)));
            if (Chance(10)) world.session().CloseIdleConnections();
            if (Chance(5)) world.network->resetConnections();
            for (Caller& caller : callers)
                if (!caller.is_done && Chance(1)) caller.End("cancelled");
        }
        EXPECT_TRUE(
            world.runUntil([&] { return std::all_of(callers.begin(), callers.end(), [](auto& one) { return one.is_done; }); }, 60s));
        for (const Caller& caller : callers) {
            const std::string whole = MoodyServer::BodyFor(caller.number);
            EXPECT_TRUE(whole.starts_with(caller.body)) << seed << ": " << caller.number << " got " << caller.body;
            EXPECT_TRUE(caller.outcome != "done" || caller.body == whole) << seed << ": " << caller.number << " is cut";
            ++outcomes[caller.outcome];
        }
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_GT(outcomes["done"], outcomes["cancelled"]);
    EXPECT_GT(outcomes["ERR_CONTENT_LENGTH_MISMATCH"], 0);
}

}  // namespace
}  // namespace net
