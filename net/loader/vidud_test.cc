#include "net/loader/vidud.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "net/base/net_errors.h"
#include "net/cert/testing/test_certificates.h"
#include "net/loader/clients/network_client.h"
#include "net/loader/protocol/handler.h"
#include "net/loader/testing/stack_world.h"
#include "net/quic/client/testing/quic_test_server.h"
#include "net/webp/testing/lossy_writer.h"
#include "platform/storage/testing/limits.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/phone_user.h"
#include "platform/url/cookie.h"

namespace net {
namespace {

using namespace std::literals;
using dulm::NSURLConnection;

TEST(Stack, SaysWhatTheApplicationAsksForAndWhoItIs) {
    StackWorld world([](const ServerRequest& request) { return ServerAnswer{.body = request.fields.value("User-Agent").value_or("-")}; });
    const std::string agent = ViDud::userAgent().value();
    EXPECT_EQ(agent,
              "Mozilla/5.0 (iPhone; CPU iPhone OS 8_4 like Mac OS X) AppleWebKit/600.1.4 (KHTML, like Gecko) Name/1.0 "
              "Mobile/12H143 Safari/600.1.4");
    EXPECT_EQ(dulm::NSUserDefaults::standardUserDefaults().stringForKey("UserAgent"), agent);
    const RequestRef request = RequestTo("https://a.test/");
    request->setValue("Another", "User-Agent");
    EXPECT_EQ(world.Load(request), "200  " + agent);
}

TEST(Stack, SendsRequestsAsThePhoneWould) {
    StackWorld world;
    const std::string accept = " Accept=*/*,image/webp";
    const struct {
        const char *method, *body, *header, *value;
        std::string sent;
    } cases[] = {
        {"GET", "", "X-Own", "a", accept + " X-Own=a"},
        {"GET", "", "Accept", "image/webp", " Accept=image/webp"},
        {"GET", "", "Referer", "http://b.test/c", accept + " Referer=http://b.test/c"},
        {"GET", "", "X-Own", "a\r\nCookie: stolen=1", accept},
        {"POST", "b", "X-Own", "a", accept + " Content-Type=application/x-www-form-urlencoded X-Own=a body=b"},
        {"POST", "b", "Content-Type", "a/b", accept + " Content-Type=a/b body=b"},
        {"POST", "", "X-Own", "a", accept + " X-Own=a"},
    };
    for (const auto& c : cases) {
        const RequestRef request = RequestTo("https://a.test/x?y", c.method, c.body);
        request->setValue(c.value, c.header);
        EXPECT_EQ(world.Load(request), std::string("200 text/plain ") + c.method + " a.test/x?y" + c.sent) << c.header;
    }
    EXPECT_EQ(world.Load("data:text/plain,words"), "0 text/plain words");

    const RequestRef streamed = RequestTo("https://a.test/", "PUT");
    streamed->HTTPBodyStream = dulm::NSInputStream::fromData(dulm::Data(std::string(10000, 'x')));
    EXPECT_EQ(world.Load(streamed), "200 text/plain PUT a.test/" + accept + " body=" + std::string(10000, 'x'));
}

TEST(Stack, RedirectsKeepWhatIsMeantForThem) {
    StackWorld world([](const ServerRequest& request) {
        if (!request.target.starts_with("/3")) return TellBack(request);
        const std::string to = request.target.substr(5);
        return ServerAnswer{.status = std::stoi(request.target.substr(1, 3)), .fields = {{"Location", to}}};
    });
    const std::string accept = " Accept=*/*,image/webp";
    const struct {
        const char *method, *status, *to;
        std::string outcome;
    } cases[] = {
        {"POST", "302", "/there", "200 text/plain GET a.test/there" + accept + " Authorization=me"},
        {"PUT", "303", "/there", "200 text/plain GET a.test/there" + accept + " Authorization=me"},
        {"PUT", "302", "/there", "200 text/plain PUT a.test/there" + accept + " Authorization=me Content-Type=a/b Origin=o body=b"},
        {"POST", "307", "/there", "200 text/plain POST a.test/there" + accept + " Authorization=me Content-Type=a/b Origin=o body=b"},
        {"GET", "302", "https://b.test/", "200 text/plain GET b.test/" + accept + " Content-Type=a/b Origin=null body=b"},
        {"GET", "302", "file:///etc/passwd", "-1004"},
        {"GET", "302", "data:text/plain,lies", "-1004"},
    };
    for (const bool is_streamed : {false, true}) {
        for (const auto& c : cases) {
            const RequestRef request = RequestTo(std::string("https://a.test/") + c.status + "/" + c.to, c.method, is_streamed ? "" : "b");
            if (is_streamed) request->HTTPBodyStream = dulm::NSInputStream::fromData(dulm::Data(std::string("b")));
            for (const auto& [name, value] : {std::pair("Authorization", "me"), std::pair("Content-Type", "a/b"), std::pair("Origin", "o")})
                request->setValue(value, name);
            EXPECT_EQ(world.Load(request), c.outcome) << c.method << " " << c.status << " " << c.to << " " << is_streamed;
        }
    }
}

TEST(Stack, CookiesAreThePhonesAndNothingIsCachedTwice) {
    StackWorld world([](const ServerRequest& request) {
        if (request.target != "/set") return TellBack(request);
        return ServerAnswer{.status = 401,
                            .fields = {{"set-cookie", "a=1; expires=Sat, 01 Jan 2033 00:00:00 GMT"},
                                       {"Set-Cookie", "b=2"},
                                       {"WWW-Authenticate", "Basic realm=\"r\""},
                                       {"Cache-Control", "max-age=1000"},
                                       {"Content-Type", "text/html,text/plain"}},
                            .body = "who?"};
    });
    EXPECT_EQ(world.Load("https://a.test/set"), "401 text/html who?");
    const auto& fields = std::dynamic_pointer_cast<dulm::NSHTTPURLResponse>(world.response)->allHeaderFields;
    EXPECT_EQ(fields.value("Cache-Control"), "no-store");
    EXPECT_EQ(dulm::NSHTTPCookie::fromResponseHeaderFields(fields, world.response->URL).size(), 2u);
    EXPECT_EQ(world.Load("https://a.test/"), "200 text/plain GET a.test/ Accept=*/*,image/webp Cookie=a=1; b=2");
    EXPECT_EQ(dulm::NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies().size(), 2u);
    const RequestRef without = RequestTo("https://a.test/");
    without->HTTPShouldHandleCookies = false;
    EXPECT_EQ(world.Load(without), "200 text/plain GET a.test/ Accept=*/*,image/webp");
}

TEST(Stack, PasswordsAndConnectionsEndWithTheirUser) {
    StackWorld world([](const ServerRequest& request) {
        if (request.fields.contains("Authorization")) return TellBack(request);
        return ServerAnswer{.status = 401, .fields = {{"WWW-Authenticate", "Basic realm=\"r\""}}, .body = "who?"};
    });
    dulm::PhoneUser::current().becomes("ada");
    EXPECT_THAT(world.Load("https://ada:secret@a.test/"), testing::HasSubstr("Authorization=Basic"));
    EXPECT_THAT(world.Load("https://a.test/"), testing::HasSubstr("Authorization=Basic"));
    const int connections = world.server->connections();
    dulm::PhoneUser::current().becomes("ben");
    EXPECT_EQ(world.Load("https://a.test/"), "401  who?");
    EXPECT_EQ(world.server->connections(), connections + 1);
}

TEST(Stack, KeepsWhatServersAllowUntilItIsCleared) {
    int asked = 0;
    StackWorld world([&](const ServerRequest&) {
        return ServerAnswer{.fields = {{"Cache-Control", "max-age=1000"}}, .body = std::to_string(++asked)};
    });
    const auto load = [&](auto policy) {
        const RequestRef request = RequestTo("https://a.test/");
        request->cachePolicy = policy;
        return world.Load(request);
    };
    using Request = dulm::NSMutableURLRequest;
    EXPECT_EQ(load(Request::UseProtocolCachePolicy), "200  1");
    EXPECT_EQ(load(Request::UseProtocolCachePolicy), "200  1");
    EXPECT_EQ(load(Request::ReloadIgnoringLocalAndRemoteCacheData), "200  2");
    EXPECT_EQ(load(Request::ReloadRevalidatingCacheData), "200  3");
    std::vector<int> results;
    ViDud::clearCacheWithCompletionCallback([&](int result) { results.push_back(result); });
    ViDud::clearCacheWithCompletionCallback(nullptr);
    world.run(1s);
    EXPECT_EQ(results, std::vector<int>{OK});
    EXPECT_EQ(load(Request::ReturnCacheDataDontLoad), std::to_string(dulm::NSURLErrorCannotConnectToHost));
    EXPECT_EQ(load(Request::UseProtocolCachePolicy), "200  4");
}

TEST(Stack, KeepsWhatServersAllowAlsoWhenTheDiskWasFullAtTheStart) {
    int asked = 0;
    StackWorld world([&](const ServerRequest&) {
        return ServerAnswer{.fields = {{"Cache-Control", "max-age=1000"}}, .body = std::to_string(++asked)};
    });
    {
        const dulm::LimitedFileSize full(0);
        EXPECT_EQ(world.Load("https://a.test/"), "200  1");
        EXPECT_EQ(world.Load("https://a.test/"), "200  2");
    }
    world.run(1min);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(world.Load("https://a.test/"), "200  3");
}

TEST(Stack, TellsWhyALoadFailed) {
    StackWorld world([](const ServerRequest& request) {
        return request.target == "/" ? ServerAnswer{.hangsUp = true} : ServerAnswer{.body = "half", .breaksOffAfter = 2};
    });
    const dulm::HTTPServer strange(TellBack, {.authority = dulm::CertificateAuthority()});
    dulm::NetworkSettings::current().lead("strange.test", 443, {"10.0.0.1", strange.port()});
    dulm::NetworkSettings::current().lead("nobody.test", 80, {"10.0.0.1", 9});
    const std::string unanswered = "The connection broke off before the server had answered.";
    const struct {
        RequestRef request;
        int code, net_error;
        std::string text = "";
    } cases[] = {
        {RequestTo("https://a.test/", "POST", "an order"), dulm::NSURLErrorCannotConnectToHost, ERR_EMPTY_RESPONSE, unanswered},
        {RequestTo("https://a.test/half"), dulm::NSURLErrorCannotConnectToHost, ERR_CONTENT_LENGTH_MISMATCH, unanswered},
        {RequestTo("http://nobody.test/"), dulm::NSURLErrorCannotConnectToHost, ERR_CONNECTION_REFUSED, "Could not connect to the server."},
        {RequestTo("https://strange.test/"), dulm::NSURLErrorCancelled, ERR_BLOCKED_BY_CLIENT},
        {RequestTo("https://a.test/", "GET /secret HTTP/1.1\r\n\r\nGET"), dulm::NSURLErrorBadURL, ERR_INVALID_URL},
        {RequestTo("https://a.test:99999/"), dulm::NSURLErrorBadURL, ERR_INVALID_URL},
        {RequestTo("ftp://a.test/"), dulm::NSURLErrorUnsupportedURL, 0},
    };
    for (const auto& [request, code, net_error, text] : cases) {
        EXPECT_EQ(world.Load(request), std::to_string(code)) << request->URL.absoluteString();
        EXPECT_THAT(world.error.localizedDescription(), testing::HasSubstr(text));
        const dulm::Value details = world.error.userInfo();
        EXPECT_EQ(details[dulm::NSURLErrorFailingURLStringErrorKey].string(), request->URL.absoluteString());
        const auto* below = details[dulm::NSError::underlyingErrorKey].getIf<dulm::NSError>();
        EXPECT_EQ(below ? below->code() : 0, net_error) << request->URL.absoluteString();
    }
}

TEST(Stack, TakesWhatTheApplicationWantsItToTake) {
    StackWorld world;
    ViDud::setRequestFilterBlock([](auto& request) { return request.URL.host() != "other.test"; });
    EXPECT_EQ(world.Load("https://a.test/"), "200 text/plain GET a.test/ Accept=*/*,image/webp");
    EXPECT_EQ(world.Load("https://other.test/"), std::to_string(dulm::NSURLErrorNotConnectedToInternet))
        << "the phone's own loading has no way";
    ViDud::uninstall();
    EXPECT_EQ(world.Load("https://a.test/"), std::to_string(dulm::NSURLErrorNotConnectedToInternet));
    const auto configuration = dulm::NSURLSessionConfiguration::ephemeralSessionConfiguration();
    ViDud::installIntoSessionConfiguration(*configuration);
    EXPECT_EQ(configuration->protocolClasses.size(), 1u);
}

TEST(Stack, SpeaksQuicWithServersThatOfferItOnceThatIsSwitchedOn) {
    for (const bool is_on : {false, true}) {
        StackWorld world([](auto&) { return ServerAnswer{.fields = {{"Alternate-Protocol", "443:quic"}}, .body = "TCP"}; }, 1, is_on);
        const TestCertificate authority = MakeTestAuthority("QUIC");
        dulm::NetworkSettings::current().trustAuthority(authority.PEM());
        QuicTestServer server("a.test", uint16_t(world.server->port()));
        server.certificate = MakeTestServerCertificate("a.test", authority);
        server.answer = [](const QuicTestServer::Request& request) { return QuicTestServer::Reply{.body = "QUIC " + request.body}; };
        for (int i = 0; i < 2; ++i) world.Load("https://a.test/");  // the second one races a handshake
        EXPECT_EQ(world.Load(RequestTo("https://a.test/", "POST", "b")), is_on ? "200  QUIC b" : "200  TCP");
    }
}

TEST(Stack, PicturesInWebpComeAsOnesThatThePhoneShows) {
    std::mt19937 random(1);
    const std::string picture = webp::WrapLossyInRiff(webp::WriteLossy({.width = 64, .height = 64, .detail = 0}, random), "");
    StackWorld world([&](const ServerRequest& request) {
        if (request.target == "/missing") return ServerAnswer{.status = 404, .fields = {{"Content-Type", "image/webp"}}};
        return ServerAnswer{.status = request.target == "/part" ? 206 : 200,
                            .fields = {{"content-type", "Image/WebP"}, {"X-Own", "kept"}},
                            .body = request.target == "/broken" ? picture.substr(0, picture.size() / 2) : picture};
    });
    const std::string loaded = world.Load("https://a.test/");
    EXPECT_TRUE(loaded.starts_with("200 image/tiff II*")) << loaded.substr(0, 30);
    const auto& fields = std::dynamic_pointer_cast<dulm::NSHTTPURLResponse>(world.response)->allHeaderFields;
    EXPECT_EQ(fields.value("Content-Length"), std::to_string(loaded.size() - strlen("200 image/tiff ")));
    EXPECT_EQ(fields.value("X-Own"), "kept");
    EXPECT_EQ(world.Load("https://a.test/broken"), std::to_string(dulm::NSURLErrorCannotDecodeContentData));
    EXPECT_EQ(world.Load(RequestTo("https://a.test/", "HEAD")), "200 image/webp ");
    EXPECT_EQ(world.Load("https://a.test/missing"), "404 image/webp ");
    EXPECT_EQ(world.Load("https://a.test/part"), "206 image/webp " + picture);
}

TEST(Stack, ItsEventLogIsForTheOwnerOfTheFile) {
    StackWorld world;
    const std::string folder = dulm::NSFileManager::defaultManager().temporaryFolder();
    ASSERT_TRUE(dulm::NSFileManager::defaultManager().makeFolder(folder + "/inner"));
    for (const char* name : {"../outside", "..", ".", "", "inner"}) ViDud::startNetLogToFile(name, false);
    ViDud::startNetLogToFile("log", false);
    ViDud::startNetLogToFile("second", false);
    world.Load("https://a.test/secret?token=1");
    ViDud::stopNetLog();
    world.run(1s);
    struct stat status {};
    ASSERT_EQ(::stat((folder + "/log").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_NE(dulm::NSFileManager::defaultManager().read(folder + "/log")->view().find("URL_REQUEST_START_JOB"), std::string_view::npos);
    EXPECT_FALSE(dulm::NSFileManager::defaultManager().exists(folder + "/second"));
    EXPECT_FALSE(dulm::NSFileManager::defaultManager().exists(folder + "/../outside"));
    EXPECT_TRUE(dulm::NSFileManager::defaultManager().exists(folder + "/inner"));
}

/// Does something in one of its calls, and expects one end and then silence.
struct Meddler : dulm::NSObject, dulm::NSURLConnectionDelegate {
    int calls = 0, meddles_in = -1, ends = 0;
    bool is_cancelled = false;
    std::string data;

    void Called(const Connection& connection) {
        EXPECT_FALSE(is_cancelled || ends > 0);
        if (calls++ != meddles_in) return;
        is_cancelled = true;
        connection->cancel();
    }
    std::shared_ptr<dulm::NSURLRequest> willSendRequest(const Connection& connection, const std::shared_ptr<dulm::NSURLRequest>& request,
                                                        const std::shared_ptr<dulm::NSURLResponse>&) override {
        Called(connection);
        return request;
    }
    void didReceiveResponse(const Connection& connection, const std::shared_ptr<dulm::NSURLResponse>&) override { Called(connection); }
    void didReceiveData(const Connection& connection, const dulm::Data& bytes) override {
        data += bytes.view();
        Called(connection);
    }
    void connectionDidFinishLoading(const Connection& connection) override {
        Called(connection);
        ++ends;
    }
    void didFailWithError(const Connection& connection, const dulm::NSError&) override {
        Called(connection);
        ++ends;
    }
};

TEST(Stack, ALoadEndsOnceWhoeverBreaksItOff) {
    const std::string body(300000, 'x');
    for (int seed = 0; seed < dulm::seeds(60); ++seed) {
        StackWorld world(
            [&](const ServerRequest& request) {
                if (request.target == "/") return ServerAnswer{.status = 302, .fields = {{"Location", "/there"}}};
                return ServerAnswer{.body = body, .breaksOffAfter = seed % 3 == 0 ? 100000 : -1};
            },
            seed);
        std::vector<std::shared_ptr<Meddler>> meddlers;
        for (int i = 0; i < 4; ++i) {
            meddlers.push_back(dulm::make<Meddler>());
            meddlers.back()->meddles_in = i == 0 ? -1 : (seed + i) % 8;
            NSURLConnection::connectionWithRequest(RequestTo("https://a.test/"), meddlers.back());
        }
        if (seed % 4 == 3) {  // the process ends in the middle
            world.run(std::chrono::milliseconds(seed * 5));
            if (seed % 8 == 3)
                world.phone.end();
            else
                world.phone.kill();
            continue;
        }
        world.run(30s);
        EXPECT_EQ(meddlers[0]->ends, 1);
        if (seed % 3 != 0) { EXPECT_EQ(meddlers[0]->data, body); }
        for (const auto& meddler : meddlers) EXPECT_TRUE(meddler->ends == 1 || meddler->is_cancelled);
    }
}

TEST(Stack, ALoadThatIsStoppedForAWhileGoesOnWhereItWas) {
    const std::string body(100000, 'x');
    StackWorld world([&](const ServerRequest&) { return ServerAnswer{.body = body}; });
    struct Ear : dulm::NSURLProtocolClient {
        std::string data;
        bool is_complete = false;
        void wasRedirectedToRequest(const std::shared_ptr<dulm::NSURLRequest>&, const std::shared_ptr<dulm::NSHTTPURLResponse>&) override {}
        void didSendBody(int64_t, int64_t) override {}
        void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>&) override {}
        void didLoadData(const dulm::Data& bytes) override { data += bytes.view(); }
        void didFinishLoading() override { is_complete = true; }
        void didFailWithError(const dulm::NSError& error) override { ADD_FAILURE() << error.description(); }
    };
    const auto ear = std::make_shared<Ear>();
    const auto load = dulm::make<YKDPauseableHTTPProtocolHandler>(RequestTo("https://a.test/"), ear);
    load->startLoading();
    load->stopLoading();
    world.run(10s);
    EXPECT_EQ(ear->data, "");
    load->startLoading();
    world.run(10s);
    EXPECT_TRUE(ear->is_complete);
    EXPECT_EQ(ear->data, body);
}

TEST(ClientFactories, KnowWhetherTheirOrderLeadsInACircle) {
    static ClientFactoryClass first, second, third, own;
    second = {.must_apply_before = nullptr, .must_apply_after = &first};
    EXPECT_TRUE(second.OrderedOK());
    first.must_apply_after = &second;
    third.must_apply_after = &first;
    own.must_apply_before = &own;
    for (const auto* one : {&first, &second, &third, &own}) EXPECT_FALSE(one->OrderedOK());

    struct Factory : YKDForwardingNetworkClientFactory {
        explicit Factory(const ClientFactoryClass& mine) : mine(mine) {}
        const ClientFactoryClass& factoryClass() const override { return mine; }
        const ClientFactoryClass& mine;
    };
    EXPECT_EQ(Factory(third).orderRelativeTo(Factory(first)), 1);
    EXPECT_EQ(Factory(first).orderRelativeTo(Factory(third)), -1);
    EXPECT_EQ(Factory(own).orderRelativeTo(Factory(third)), 0);
}

}  // namespace
}  // namespace net
