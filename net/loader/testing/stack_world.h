#pragma once
#include <gtest/gtest.h>

#include "net/loader/vidud.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/system/network_settings.h"
#include "platform/url/connection.h"
#include "platform/url/server/http_server.h"

namespace net {

using dulm::ServerAnswer;
using dulm::ServerRequest;
using RequestRef = std::shared_ptr<dulm::NSMutableURLRequest>;

inline RequestRef RequestTo(const std::string& url, const std::string& method = "GET", const std::string& body = "") {
    const auto request = dulm::make<dulm::NSMutableURLRequest>(dulm::NSURL::fromString(url));
    request->HTTPMethod = method;
    if (!body.empty()) request->HTTPBody = dulm::Data(body);
    return request;
}

inline ServerAnswer TellBack(const ServerRequest& request) {
    std::string text = request.method + " " + request.host + request.target;
    for (const char* name : {"Accept", "Authorization", "Content-Type", "Cookie", "Origin", "Referer", "X-Own"})
        if (const auto value = request.fields.value(name)) text += std::string(" ") + name + "=" + *value;
    return {.fields = {{"Content-Type", "text/plain"}}, .body = text + (request.body.empty() ? "" : " body=" + request.body)};
}

/// A phone with the stack, in a world with one server that has all names below "test".
struct StackWorld : dulm::SimulatedWorld {
    explicit StackWorld(dulm::ServerHandler handler = TellBack, int seed = 1, bool quic_enabled = false) : World(seed) {
        dulm::Network::setCurrent(network);
        server = dulm::make<dulm::HTTPServer>(std::move(handler), dulm::HTTPServer::Options{.authority = authority});
        plain_server = dulm::make<dulm::HTTPServer>(TellBack);
        dulm::NetworkSettings::current().lead("test", 443, {"10.0.0.1", server->port()});
        dulm::NetworkSettings::current().lead("test", 80, {"10.0.0.1", plain_server->port()});
        dulm::NetworkSettings::current().trustAuthority(authority.certificate());
        ViDud::setQuicEnabled(quic_enabled);
        ViDud::installWithPartialUserAgent("Name/1.0");
    }
    /// "200 text/plain body", or the error's number.
    std::string Load(const std::shared_ptr<dulm::NSURLRequest>& request) {
        std::optional<std::string> outcome;
        dulm::NSURLConnection::sendAsynchronousRequest(request, dulm::mainQueue(), [&](auto& answer, auto& data, auto& problem) {
            EXPECT_FALSE(outcome);
            response = answer;
            error = problem;
            outcome = error ? std::to_string(error.code())
                            : std::to_string(dulm::statusCodeOf(response)) + " " + response->MIMEType + " " + data->string();
        });
        runUntil([&] { return outcome.has_value(); }, std::chrono::seconds(200));
        run(std::chrono::seconds(1));  // nothing may follow
        return outcome.value_or("nothing");
    }
    std::string Load(const std::string& url) { return Load(RequestTo(url)); }

    const std::shared_ptr<dulm::MemoryNetwork> network = dulm::make<dulm::MemoryNetwork>();
    const dulm::CertificateAuthority authority;
    std::shared_ptr<dulm::HTTPServer> server, plain_server;
    std::shared_ptr<dulm::NSURLResponse> response;
    dulm::NSError error;
};

}  // namespace net
