#pragma once
#include "platform/url/server/server.h"
#include "platform/url/transport.h"

namespace dulm {

/// All servers of the world, played: `auto& servers = ScriptedServer::install();` and then what they say to whom.
///
///     servers.on("https://quemba.test/token", [](auto&) { return ServerAnswer{.status = 503, .delay = 2s}; });
class ScriptedServer : public URLTransport {
public:
    /// The only way to the network for this process from now on.
    static ScriptedServer& install();

    /// For every URL that begins with this text; the longest such text counts. Called on the loading queue.
    void on(const std::string& urlPrefix, ServerHandler handler);
    /// The same error for every request there.
    void failOn(const std::string& urlPrefix, NSURLError error);
    /// https only: what the system's check says of the server's certificate. Until it is asked for, nobody asks anybody.
    void showCertificate(const std::string& urlPrefix, SecTrustResultType result);

    struct Heard {
        std::string url;
        ServerRequest request;
        Duration at;  // since the world began
    };
    std::function<void(const Heard&)> onRequest;  // set it before the first
    std::vector<Heard> heard();                   // in this order
    void forget();                                // what was heard so far
    int atOnce() const { return most_; }          // the most requests that were under way together

    std::shared_ptr<Exchange> begin(ExchangeRequest request, std::weak_ptr<ExchangeListener> listener) override;
    /// For real servers that stand in front of it.
    Result<ServerAnswer> answerTo(const std::string& url, const ServerRequest& request);

private:
    class Playing;
    template <class T>
    const T* find(const std::map<std::string, T>& table, const std::string& url);
    Lock lock_;
    std::map<std::string, ServerHandler> handlers_;
    std::map<std::string, NSURLError> errors_;
    std::map<std::string, SecTrustResultType> certificates_;
    std::vector<Heard> heard_;
    int underWay_ = 0;
    std::atomic<int> most_{0};
};

inline ServerHandler always(ServerAnswer answer) {
    return [answer](auto&) { return answer; };
}

}  // namespace dulm
