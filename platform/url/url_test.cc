#include "platform/url/url.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/http_server.h"
#include "platform/url/testing/recorder.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;

TEST(URL, KeepsItsTextAndKnowsItsParts) {
    const NSURL url = NSURL::fromString("HTTPS://me:p%40ss@Quemba.test:8443/a%20b/../c/?q=1&r=%2F#end");
    EXPECT_EQ(url.absoluteString(), "HTTPS://me:p%40ss@Quemba.test:8443/a%20b/../c/?q=1&r=%2F#end");
    EXPECT_EQ(url.scheme(), "HTTPS");
    EXPECT_EQ(url.user(), "me");
    EXPECT_EQ(url.password(), "p@ss");
    EXPECT_EQ(url.host(), "Quemba.test");
    EXPECT_EQ(url.port(), 8443);
    EXPECT_EQ(url.path(), "/a b/../c");
    EXPECT_EQ(url.query(), "q=1&r=%2F");
    EXPECT_EQ(url.fragment(), "end");
    EXPECT_EQ(NSURL::fromString("http://[::1]:80/x").host(), "::1");
    EXPECT_EQ(NSURL::fileURL("/tmp/a b").path(), "/tmp/a b");
    EXPECT_EQ(url.withScheme("http").absoluteString().substr(0, 9), "http://me");
}

TEST(URL, IsNoneForTextThatNoAddressMayHold) {
    for (const char* text : {"", "http://quemba.test/a b", "http://quemba.test/\xc3\xa4", "a%2", "a%zz", "a#b#c", "a\nb", "<a>"})
        EXPECT_FALSE(NSURL::fromString(text)) << text;
}

TEST(URL, ResolvesLinks) {
    const NSURL page = NSURL::fromString("http://quemba.test/a/b?c");
    EXPECT_EQ(page.resolve("../d e").absoluteString(), "http://quemba.test/d%20e");
    EXPECT_EQ(page.resolve("//other.test").absoluteString(), "http://other.test/");
    EXPECT_EQ(page.resolve("HTTPS://Other.test/./x").absoluteString(), "HTTPS://Other.test/./x");
}

/// One real server and one session in the real world.
struct RealFixture {
    RealWorld world;
    std::shared_ptr<Recorder> recorder = make<Recorder>();
    std::shared_ptr<NSURLSessionConfiguration> configuration = NSURLSessionConfiguration::ephemeralSessionConfiguration();
    std::shared_ptr<NSURLSession> session;

    std::shared_ptr<NSURLSession> theSession() {
        if (!session) session = make<NSURLSession>(configuration, recorder, mainQueue());
        return session;
    }
    void finish(const std::shared_ptr<NSURLSessionTask>& task) {
        task->resume();
        ASSERT_TRUE(world.runUntil([&] { return recorder->completed == task; }));
    }
};

TEST(Session, FetchesFromARealServer) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto& request) {
        return ServerAnswer{.status = 201, .fields = {{"X-Said", request.method + request.target}}, .body = "Hello " + request.body};
    });
    auto request = make<NSMutableURLRequest>(NSURL::fromString(server->url("/a?b")));
    auto task = f.theSession()->dataTaskWithRequest(request);
    f.finish(task);
    EXPECT_EQ(f.recorder->events, "response 201, data, complete");
    EXPECT_EQ(f.recorder->data, "Hello ");
    EXPECT_EQ(std::dynamic_pointer_cast<NSHTTPURLResponse>(task->response())->allHeaderFields.value("x-said"), "GET/a?b");
    EXPECT_EQ(task->state(), NSURLSessionTask::NSURLSessionTaskStateCompleted);

    request->HTTPMethod = "POST";
    f.finish(f.session->uploadTaskWithRequest(request, Data(std::string("you"))));
    EXPECT_EQ(f.recorder->data, "Hello you");
    EXPECT_EQ(server->connections(), 1);
}

TEST(Session, RefusesACertificateThatNobodyKnowsUnlessTheDelegateTrustsIt) {
    RealFixture f;
    auto server = make<HTTPServer>([](auto&) { return ServerAnswer{.body = "secret"}; }, HTTPServer::TLS);
    auto request = make<NSMutableURLRequest>(NSURL::fromString(server->url("/")));
    auto refused = f.theSession()->dataTaskWithRequest(request);
    f.finish(refused);
    EXPECT_EQ(refused->error().code(), NSURLErrorServerCertificateUntrusted);
    EXPECT_EQ(f.recorder->data, "");

    f.recorder->onChallenge = [](auto& challenge, auto& completion) {
        completion(NSURLSessionAuthChallengeUseCredential, make<NSURLCredential>(challenge.protectionSpace.serverTrust));
    };
    f.finish(f.session->dataTaskWithRequest(request));
    EXPECT_EQ(f.recorder->data, "secret");
}

}  // namespace
}  // namespace dulm
