#pragma once
#include "net/cert/testing/scripted_cert_verifier.h"
#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/session/http_network_transaction.h"
#include "net/http/testing/http_world.h"
#include "net/proxy/fixed_proxy_config_service.h"

namespace net {

inline const std::string kHello = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello";
inline const std::string kGetB = "GET / HTTP/1.1\r\nHost: b\r\nConnection: keep-alive\r\n\r\n";

/// A network thread with a whole session over scripted sockets. What is to be different is set before the session is first used.
///
///     SessionWorld world;
///     world.sockets.Next().Expects(…).Sends(…);
///     Fetch fetch(world, GetRequest("http://10.0.0.1/"));
struct SessionWorld : SocketWorld {
    explicit SessionWorld(std::string_view proxies = "", int seed = 0)
        : SocketWorld(seed), proxy_service(std::make_unique<FixedProxyConfigService>(proxies), nullptr, &log) {
        settings.host_resolver = &resolver;
        settings.cert_verifier = &cert_verifier;
        settings.proxy_service = &proxy_service;
        settings.auth_handler_factory = auth_schemes.get();
        settings.ssl_config_service = std::make_shared<DefaultSSLSettingsService>();
        settings.http_server_properties = std::make_shared<HttpServerProperties>();
        settings.socket_factory = &sockets;
        settings.net_log = &log;
        settings.next_protocols = {kProtocolHTTP11};
    }
    HttpNetworkSession& session() {
        if (!made_session) made_session = std::make_unique<HttpNetworkSession>(settings);
        return *made_session;
    }

    ScriptedCertVerifier cert_verifier;
    ProxyService proxy_service;
    const std::unique_ptr<AuthSchemeRegistry> auth_schemes = AuthSchemeRegistry::CreateDefault();
    HttpNetworkSessionSettings settings;
    std::unique_ptr<HttpNetworkSession> made_session;
};

/// One transaction, and what came of it.
struct Fetch {
    /// Up to the headers of the response, or to a question.
    Fetch(SessionWorld& world, const HttpRequestInfo& request_info) : Fetch(world) {
        request = request_info;
        Start();
    }
    explicit Fetch(SessionWorld& world) : world(world), transaction(std::make_unique<HttpNetworkTransaction>(LOW, &world.session())) {}

    int Start() {
        return Go([this](CompletionCallback callback) {
            return transaction->Start(&request, callback, BoundNetLog::Create(&world.log, NetLogSourceType::URL_REQUEST));
        });
    }
    int SignIn(std::u16string user, std::u16string password) {
        return Go([&](CompletionCallback callback) { return transaction->RetryWithCredentials({user, password}, callback); });
    }
    int Go(const std::function<int(CompletionCallback)>& operation) { return result = Await(world, operation); }

    /// The whole body, then the name of its error, if there was one.
    std::string Body() {
        const auto buffer = std::make_shared<IOBuffer>(size_t(1000));
        for (std::string body;;) {
            Go([&](CompletionCallback callback) { return transaction->Read(buffer, 1000, callback); });
            if (result < 0) return body + " " + NetErrorShortName(result);
            if (result == 0) return body;
            body.append(buffer->data(), size_t(result));
        }
    }
    const HttpResponseInfo& response() const { return *transaction->Response(); }
    int code() const { return response().headers ? response().headers->response_code() : -1; }
    /// What there is to say in one line: "200 hello", or "ERR_CONNECTION_RESET".
    std::string Outcome() { return result < 0 ? NetErrorShortName(result) : std::to_string(code()) + " " + Body(); }

    SessionWorld& world;
    HttpRequestInfo request;
    std::unique_ptr<HttpNetworkTransaction> transaction;
    int result = ERR_IO_PENDING;
};

}  // namespace net
