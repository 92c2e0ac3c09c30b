/*
 * Sets up a simulated phone with the stack installed and two servers in memory, one for TLS and
 * one for plain HTTP. A test makes a StackWorld with its own handler, sends requests with Load and
 * compares the returned string. TellBack is the usual handler and describes the request it
 * received, so that tests can check what really went out.
 */
#pragma once
#include <gtest/gtest.h>

#include "net/loader/vidud.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/system/network_settings.h"
#include "platform/url/connection.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/recorder.h"

namespace net {

using dulm::ServerAnswer;
using dulm::ServerRequest;
using RequestRef = std::shared_ptr<dulm::NSMutableURLRequest>;

inline RequestRef RequestTo(const std::string& url, const std::string& method = "GET", const std::string& body = "") {
    const auto request = dulm::make<dulm::NSMutableURLRequest>(dulm::NSURL::fromString(url));
    request->HTTPMethod = method;
    // An empty body leaves HTTPBody unset, so the request has none at all.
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
        // Comes first, so that the servers and the stack made below find the network in memory.
        // The members are ready by now, although they are declared further down.
        dulm::Network::setCurrent(network);
        server = dulm::make<dulm::HTTPServer>(std::move(handler), dulm::HTTPServer::Options{.authority = authority});
        // Port 80 is answered by TellBack whatever handler the test gives, which serves port 443
        // only.
        plain_server = dulm::make<dulm::HTTPServer>(TellBack);
        dulm::NetworkSettings::current().lead("test", 443, {"10.0.0.1", server->port()});
        dulm::NetworkSettings::current().lead("test", 80, {"10.0.0.1", plain_server->port()});
        // Lets the stack accept the certificates of the TLS server, which was given the same
        // authority.
        dulm::NetworkSettings::current().trustAuthority(authority.certificate());
        ViDud::setQuicEnabled(quic_enabled);
        ViDud::installWithPartialUserAgent("Name/1.0");
    }
    /// As a web view does. "200 text/plain body", or the error's number.
    std::string Load(const std::shared_ptr<dulm::NSURLRequest>& request) {
        const auto configuration = dulm::NSURLSessionConfiguration::defaultSessionConfiguration();
        configuration->HTTPCookieStorage = dulm::NSHTTPCookieStorage::sharedHTTPCookieStorage();
        // The registered classes bring the stack into this session, and the shared jar lets a test
        // see and change its cookies.
        configuration->protocolClasses = dulm::NSURLProtocol::registeredClasses();
        const auto ear = dulm::make<dulm::Recorder>();
        const auto session = dulm::make<dulm::NSURLSession>(configuration, ear, dulm::mainQueue());
        const auto task = session->dataTaskWithRequest(request);
        // The task exists already, so it still runs to its end; the session then invalidates
        // itself, and that is what the wait below looks for.
        session->finishTasksAndInvalidate();
        task->resume();
        runUntil([&] { return ear->invalidated > 0; }, std::chrono::seconds(200));
        run(std::chrono::seconds(1));  // nothing may follow
        if (!ear->completed) return "nothing";
        // Kept in members for tests that want more than the string. An error takes precedence, so
        // an answer that breaks off midway gives its number and not the status.
        response = task->response();
        error = task->error();
        if (error) return std::to_string(error.code());
        return std::to_string(dulm::statusCodeOf(response)) + " " + response->MIMEType + " " + ear->data;
    }
    std::string Load(const std::string& url) { return Load(RequestTo(url)); }

    const std::shared_ptr<dulm::MemoryNetwork> network = dulm::make<dulm::MemoryNetwork>();
    const dulm::CertificateAuthority authority;
    std::shared_ptr<dulm::HTTPServer> server, plain_server;
    std::shared_ptr<dulm::NSURLResponse> response;
    dulm::NSError error;
};

}  // namespace net
