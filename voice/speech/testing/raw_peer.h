/*
 * Two helpers for testing a speech session without a real service. RawPeer installs a memory
 * network, accepts connections, and keeps what each one heard while the test decides what it
 * answers. SessionWitness configures and starts a session, and gathers session and logger events
 * in one list. The peer has to exist before the witness starts, since its constructor makes its
 * network the current one.
 */
#pragma once
#include "foundation/config/hosts.h"
#include "platform/sockets/tcp_socket.h"
#include "platform/sockets/testing/memory_network.h"
#include "voice/speech/session.h"

namespace dulm {

/// A speech service without TLS that says only what a test puts into its mouth. It is the network of the running process.
struct RawPeer {
    struct Line : NSObject, TcpSocketDelegate {
        void socketDidReadData(TcpSocket&, const Data& bytes, int64_t) override {
            heard += bytes.view();
            // A read is asked for once at a time, so each delivery has to order the next; without
            // this the line would hear nothing after its first bytes.
            socket->readData(1 << 16, never, 0);
        }
        void say(const std::string& bytes) { socket->writeData(Data(bytes), never, 0); }
        // Closes after pending writes, so what was said just before still goes out.
        void hangUp() { socket->disconnectAfterWriting(); }
        std::shared_ptr<TcpSocket> socket;
        std::string heard;
    };

    RawPeer() {
        Network::setCurrent(network);
        network->hosts = {{hosts::speechStream, {streamAddress}}, {hosts::speechWeb, {webAddress}}};
        // These are the ports without TLS: 14258 for the direct stream, 80 for HTTP. The peer
        // doesn't listen on 14259, so the TCP way needs ssl left false.
        for (const uint16_t port : {14258, 80})
            doors.push_back(*network->listen(port, mainQueue(), [this](std::shared_ptr<NetworkConnection> connection) {
                // Lines are kept in the order in which their connections were accepted, and stay
                // in the list after they close.
                const auto& line = lines.emplace_back(make<Line>());
                line->socket = make<TcpSocket>(line, mainQueue());
                line->socket->begin(std::move(connection));
                line->socket->readData(1 << 16, never, 0);
            }));
    }

    /// The connection on which that has been said; null when there is none.
    std::shared_ptr<Line> lineWith(const std::string& text) const {
        // Searches everything a line has heard so far, so a text that came split over several
        // reads is found too. The earliest connection wins.
        for (const auto& line : lines)
            if (line->heard.find(text) != std::string::npos) return line;
        return nullptr;
    }
    // Puts the length in front as four bytes, highest first: a message of 300 bytes begins with 0,
    // 0, 1, 44.
    static std::string frame(std::string_view message) {
        const size_t size = message.size();
        return std::string{char(size >> 24), char(size >> 16), char(size >> 8), char(size)}.append(message);
    }

    static constexpr const char *streamAddress = "10.0.0.1", *webAddress = "10.0.0.2";
    const std::shared_ptr<MemoryNetwork> network = make<MemoryNetwork>();
    std::vector<std::shared_ptr<Line>> lines;
    std::vector<std::shared_ptr<NetworkListener>> doors;
};

/// Starts a session, writes down all that it and its logger are told, and lets go of it at its end, as the application does.
struct SessionWitness : NSObject, PNTSessionDelegate {
    struct Config : PNTSpeechSessionConfig {
        bool enableTcp() const override { return tcp; }
        bool enableHttp() const override { return http; }
        bool usePairHttp() const override { return pair; }
        bool useSsl() const override { return ssl; }
        std::optional<std::string> secretKey() const override { return key; }
        std::shared_ptr<PNTSessionLogger> sessionLogger() const override { return logger.lock(); }
        bool tcp = true, http = true, pair = true, ssl = false;
        std::optional<std::string> key;
        std::weak_ptr<PNTSessionLogger> logger;
    };
    struct Logger : PNTSessionLogger {
        explicit Logger(std::vector<std::string>& told) : told(told) {}
        // Gives "opened TCP" with a transport and plain "opened" without one. The list is the
        // witness's own, so these notes stand in order among the session's events.
        void note(const char* what, const PNTTransport* transport) { told.push_back(what + (transport ? " " + transport->name() : "")); }
        void sessionDidOpenWithTransport(PNTSession&, const PNTTransport* way) override { note("opened", way); }
        void sessionDidFailWithError(PNTSession&, const PNTError&, const PNTTransport* way) override { note("broken", way); }
        void sessionDidCloseWithTransport(PNTSession&, const PNTTransport* way) override { note("closed", way); }
        std::vector<std::string>& told;
    };

    void start() {
        // The config holds the logger weakly, so it has to be set before the session is made from
        // that config, and the witness keeps it alive.
        config->logger = logger;
        session = make<PNTSession>(config, weak(this));
        session->startSession();
    }
    void sessionDidReceiveResponse(PNTSession&, const std::shared_ptr<messages::W6Response>& response) override {
        told.push_back("response " + response->errorDescription());
    }
    void sessionDidFailWithError(PNTSession&, const PNTError& failure) override {
        error = failure;
        end("failed");
    }
    void sessionDidFinish(PNTSession&) override { end("finished"); }
    // Counts instead of setting a flag, so that a second ending shows.
    void end(const char* how) {
        told.push_back(how);
        ++ends;
        session = nullptr;
    }

    std::vector<std::string> told;
    int ends = 0;
    PNTError error;
    const std::shared_ptr<Config> config = make<Config>();
    const std::shared_ptr<Logger> logger = std::make_shared<Logger>(told);
    std::shared_ptr<PNTSession> session;
};

}  // namespace dulm
