#include "net/loader/vidud.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/network_settings.h"
#include "platform/url/connection.h"
#include "platform/url/cookie.h"
#include "platform/url/server/http_server.h"

namespace net {
namespace {

using namespace std::literals;
using dulm::NSURLConnection;
using dulm::ServerAnswer;

std::shared_ptr<dulm::NSMutableURLRequest> RequestTo(const std::string& url) {
    return dulm::make<dulm::NSMutableURLRequest>(dulm::NSURL::fromString(url));
}

/// A phone with the stack, and a server on this machine.
struct StackWorld : dulm::RealWorld {
    explicit StackWorld(dulm::ServerHandler handler) {
        server = dulm::make<dulm::HTTPServer>(std::move(handler), dulm::HTTPServer::Options{.authority = authority});
        dulm::NetworkSettings::current().lead("test", 443, {"127.0.0.1", server->port()});
        dulm::NetworkSettings::current().trustAuthority(authority.certificate());
        ViDud::installWithPartialUserAgent("Name/1.0");
    }
    /// "200 text/plain body", or the error's number.
    std::string Load(const std::shared_ptr<dulm::NSURLRequest>& request) {
        std::optional<std::string> outcome;
        NSURLConnection::sendAsynchronousRequest(request, dulm::mainQueue(), [&](auto& response, auto& data, auto& error) {
            outcome = error ? std::to_string(error.code())
                            : std::to_string(dulm::statusCodeOf(response)) + " " + response->MIMEType + " " + data->string();
        });
        runUntil([&] { return outcome.has_value(); });
        return outcome.value_or("nothing");
    }
    std::string Load(const std::string& url) { return Load(RequestTo(url)); }

    const dulm::CertificateAuthority authority;
    std::shared_ptr<dulm::HTTPServer> server;
};

TEST(Stack, CarriesTheConnectionsOfTheApplication) {
    StackWorld world([](const dulm::ServerRequest& request) {
        if (request.target == "/redirect") return ServerAnswer{.status = 302, .fields = {{"Location", "/there"}, {"Set-Cookie", "a=b"}}};
        return ServerAnswer{.fields = {{"Content-Type", "text/plain"}},
                            .body = request.method + " " + request.fields.value("Cookie").value_or("-") + " " +
                                    request.fields.value("User-Agent").value_or("-") + " " + request.body};
    });
    const std::string agent = ViDud::userAgent().value();
    EXPECT_NE(agent.find("Name/1.0"), agent.npos);
    EXPECT_EQ(dulm::NSUserDefaults::standardUserDefaults().stringForKey("UserAgent"), agent);
    EXPECT_EQ(world.Load("https://w.bank.test/redirect"), "200 text/plain GET a=b " + agent + " ");
}

}  // namespace
}  // namespace net
