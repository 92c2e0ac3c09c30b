#include "net/url_request/url_request.h"

#include <gtest/gtest.h>

#include "net/base/element_upload_stream.h"
#include "net/cert/testing/test_certificates.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "net/http/cache/http_cache.h"
#include "net/http/transport_security/transport_security_state.h"
#include "net/url_request/jobs/file_job.h"
#include "net/url_request/testing/coded_bodies.h"
#include "net/url_request/testing/request_world.h"

namespace net {
namespace {

using namespace std::literals;

std::string Page(const std::string& body, const std::string& headers = "") {
    return "HTTP/1.1 200 OK\r\n" + headers + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}
std::string Redirect(const std::string& location, int code = 302) {
    return "HTTP/1.1 " + std::to_string(code) + " Elsewhere\r\nLocation: " + location + "\r\nContent-Length: 0\r\n\r\n";
}
bool Asks(const std::string& request, std::string_view target) { return request.find(" " + std::string(target) + " HTTP/1.1") < 20; }

TEST(URLRequest, SaysWhoAsksAndWhatItUnderstands) {
    RequestWorld world;
    world.context.user_agent_settings = {"en-US,en", "Phone/1"};
    world.server.answer = [](auto&) { return Page("hello", "Content-Type: text/plain; charset=utf-8\r\n"); };
    LoggingRequest load(world, "http://10.0.0.1/a");
    load.request->AssignReferrer("http://u:p@10.0.0.9/from#here");
    load.request->AddExtraHeader("X", "y", false);
    EXPECT_EQ(load.Run(), "begun 200 \"hello\" done");
    EXPECT_EQ(load.request->ResponseMimeType(), "text/plain");
    EXPECT_EQ(load.request->ResponseCharset(), "utf-8");
    EXPECT_EQ(load.request->received_content_length(), 5);
    EXPECT_EQ(world.server.requests.front(),
              "GET /a HTTP/1.1\r\nHost: 10.0.0.1\r\nConnection: keep-alive\r\nX: y\r\nReferer: http://10.0.0.9/from\r\n"
              "User-Agent: Phone/1\r\nAccept-Encoding: gzip, deflate\r\nAccept-Language: en-US,en\r\n\r\n");
}

TEST(URLRequest, FollowsRedirectsAsTheyAreMeant) {
    const struct {
        const char* method;
        int code;
        const char* location;
        std::string outcome;
    } cases[] = {
        {"POST", 302, "/to", "redirect GET http://10.0.0.1/to#old begun 200 \"GET /to null -\" done"},
        {"POST", 303, "/to#new", "redirect GET http://10.0.0.1/to#new begun 200 \"GET /to null -\" done"},
        {"PUT", 303, "/to", "redirect GET http://10.0.0.1/to#old begun 200 \"GET /to null -\" done"},
        {"POST", 307, "/to", "redirect POST http://10.0.0.1/to#old begun 200 \"POST /to http://10.0.0.1 body\" done"},
        {"POST", 308, "http://10.0.0.2/to", "redirect POST http://10.0.0.2/to#old begun 200 \"POST /to null body\" done"},
        {"PUT", 301, "/to", "redirect PUT http://10.0.0.1/to#old begun 200 \"PUT /to http://10.0.0.1 body\" done"},
        {"POST", 300, "/to", "begun 300 done"},
        {"GET", 302, "/\xFC?\xFC", "redirect GET http://10.0.0.1/%FC?%FC#old begun 200 \"GET /%FC?%FC http://10.0.0.1 body\" done"},
        {"POST", 302, "file:///etc/passwd", "ERR_UNSAFE_REDIRECT"},
        {"POST", 302, "data:,evil", "ERR_UNSAFE_REDIRECT"},
    };
    for (const auto& one : cases) {
        RequestWorld world;
        world.schemes.SetSchemeHandler("data", std::make_unique<DataSchemeHandler>());
        world.schemes.SetSchemeHandler("file", std::make_unique<FileSchemeHandler>(GetCurrentThreadTaskRunner()));
        world.server.answer = [&](const std::string& request) {
            if (Asks(request, "/from")) return Redirect(one.location, one.code);
            const auto header = [&](const std::string& name) {
                const size_t at = request.find("\r\n" + name + ": ");
                if (at == request.npos) return "null"s;
                const size_t begin = at + name.size() + 4;
                return request.substr(begin, request.find("\r\n", begin) - begin);
            };
            const std::string body = request.substr(request.find("\r\n\r\n") + 4);
            return Page(request.substr(0, request.find(" HTTP")) + " " + header("Origin") + " " + (body.empty() ? "-" : body));
        };
        LoggingRequest load(world, "http://10.0.0.1/from#old");
        load.request->AssignMethod(one.method);
        load.request->AddExtraHeader("Origin", "http://10.0.0.1", true);
        load.request->AttachUploadStream(ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>("body"), 0));
        EXPECT_EQ(load.Run(), one.outcome) << one.method << one.code << one.location;
    }
}

TEST(URLRequest, KeepsSecretsFromOtherServers) {
    const struct {
        const char* location;
        bool keeps_secrets;
    } cases[] = {{"/to", true}, {"https://10.0.0.1/to", true}, {"http://10.0.0.1:443/to", false}, {"http://10.0.0.2/to", false}};
    for (const auto& one : cases) {
        RequestWorld world;
        world.server.answer = [&](const std::string& request) { return Asks(request, "/") ? Redirect(one.location) : Page("there"); };
        LoggingRequest load(world, "http://10.0.0.1/");
        load.request->AddExtraHeader("Authorization", "Bearer token", true);
        load.request->AddExtraHeader("Cookie", "by=hand", true);
        load.Run();
        const std::string& request = world.server.requests.at(1);
        EXPECT_EQ(request.find("Bearer token") != request.npos, one.keeps_secrets) << one.location;
        EXPECT_EQ(request.find("by=hand") != request.npos, one.keeps_secrets) << one.location;
    }
}

TEST(URLRequest, LogsNoPasswords) {
    RequestWorld world;
    world.server.answer = [](const std::string& request) { return Asks(request, "/") ? Redirect("/to") : Page("there"); };
    LoggingRequest(world, "http://me:secret@10.0.0.1/").Run();
    for (const auto& entry : world.log.Entries()) EXPECT_EQ(entry.parameters.find("secret"), std::string::npos) << entry.parameters;
}

TEST(URLRequest, FollowsTwentyRedirects) {
    for (const int redirects : {20, 21}) {
        RequestWorld world;
        int left = redirects;
        world.server.answer = [&](auto&) { return left-- > 0 ? Redirect("/") : Page("there"); };
        LoggingRequest load(world, "http://10.0.0.1/");
        load.Run();
        EXPECT_EQ(load.request->status().error, redirects == 20 ? OK : ERR_TOO_MANY_REDIRECTS);
        EXPECT_EQ(load.request->UrlChain().size(), 21u);
    }
}

TEST(URLRequest, TellsOnlyAsMuchOfTheReferrerAsItMay) {
    using enum ReferrerPolicy;
    const struct {
        ReferrerPolicy policy;
        const char *destination, *referrer;
    } cases[] = {
        {kClearOnSecureToInsecure, "http://a.test/", ""},
        {kClearOnSecureToInsecure, "https://b.test/", "https://a.test/x"},
        {kReduceGranularityAcrossOrigins, "http://a.test/", ""},
        {kReduceGranularityAcrossOrigins, "https://b.test/", "https://a.test/"},
        {kReduceGranularityAcrossOrigins, "https://a.test/y", "https://a.test/x"},
        {kOriginOnlyAcrossOrigins, "http://b.test/", "https://a.test/"},
        {kNeverClear, "http://b.test/", "https://a.test/x"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(RedirectReferrerFor(one.policy, "https://a.test/x", QURL::FromText(one.destination)).SpecOrEmpty(), one.referrer)
            << int(one.policy) << one.destination;
}

TEST(URLRequest, FailsWhereNobodyServesTheURL) {
    const struct {
        const char *url, *error;
    } cases[] = {
        {"ftp://10.0.0.1/", "ERR_UNKNOWN_URL_SCHEME"}, {"http://", "ERR_INVALID_URL"}, {"http://nowhere.test/", "ERR_NAME_NOT_RESOLVED"}};
    for (const auto& one : cases) {
        RequestWorld world;
        EXPECT_EQ(LoggingRequest(world, one.url).Run(), one.error);
    }
}

TEST(URLRequest, AsksForPasswordsUntilOneIsRight) {
    const struct {
        std::vector<std::u16string> passwords;  // then it goes on without
        const char* outcome;
    } cases[] = {
        {{}, "credentials r begun 401 \"who\" done"},
        {{u"wrong", u"right"}, "credentials r credentials r begun 200 \"in\" done"},
    };
    for (const auto& one : cases) {
        RequestWorld world;
        world.server.answer = [](const std::string& request) {
            return request.find("Basic YTpyaWdodA==") != request.npos
                       ? Page("in")
                       : "HTTP/1.1 401 Who\r\nWWW-Authenticate: Basic realm=r\r\nContent-Length: 3\r\n\r\nwho";
        };
        LoggingRequest load(world, "http://10.0.0.1/");
        load.request->StoreLoadFlags(LOAD_DO_NOT_SEND_COOKIES);  // but the caller's own
        load.request->AddExtraHeader("Cookie", "by=hand", true);
        load.answer = [&, next = size_t(0)](URLRequest& request) mutable {
            if (next == one.passwords.size()) return request.ProceedWithoutCredentials();
            request.SupplyCredentials({u"a", one.passwords[next++]});
        };
        EXPECT_EQ(load.Run(), one.outcome);
        for (const std::string& request : world.server.requests) EXPECT_NE(request.find("by=hand"), request.npos);
    }
}

TEST(URLRequest, AsksAboutCertificates) {
    const struct {
        int error;
        bool goes_on;
        const char* outcome;
    } cases[] = {
        {ERR_CERT_DATE_INVALID, false, "bad certificate ERR_ABORTED"},
        {ERR_CERT_DATE_INVALID, true, "bad certificate begun 200 \"hello\" done"},
        {ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN, false, "fatal certificate ERR_ABORTED"},
        {ERR_SSL_CLIENT_AUTH_CERT_NEEDED, false, "certificate wanted ERR_SSL_CLIENT_AUTH_CERT_NEEDED"},
    };
    for (const auto& one : cases) {
        RequestWorld world;
        world.server.answer = [](auto&) { return Page("hello"); };
        world.network_sockets.NextSSL().connect_result = one.error;
        LoggingRequest load(world, "https://10.0.0.1/");
        if (one.goes_on) load.answer = [](URLRequest& request) { request.ContinueDespiteCertError(); };
        EXPECT_EQ(load.Run(), one.outcome);
    }
}

/// Answers some calls at once and some later, as the world's seed says.
struct UnevenCookieStore : CookieStore {
    std::shared_ptr<InMemoryCookieStore> store = std::make_shared<InMemoryCookieStore>(nullptr, nullptr);
    template <class Call>
    static void AtSomeTime(Call call) {
        if (dulm::randomBelow(2) == 0) return call();
        GetCurrentThreadTaskRunner()->PostDelayedTask(call, 10ms);
    }
    void SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                           std::function<void(bool)> done) override {
        AtSomeTime([=, this] { store->SetCookieFromLine(url, line, options, done); });
    }
    void GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options, std::function<void(const std::string&)> done) override {
        AtSomeTime([=, this] { store->GetCookiesWithOptions(url, options, done); });
    }
    void GetCookieListForURL(const QURL& url, std::function<void(const std::vector<CanonicalCookie>&)> done) override {
        AtSomeTime([=, this] { store->GetCookieListForURL(url, done); });
    }
    void DeleteNamedCookie(const QURL&, const std::string&, std::function<void()>) override {}
    void DeleteCreatedInRange(Time, Time, DeleteCallback) override {}
    void DeleteCreatedInRangeForHost(Time, Time, const QURL&, DeleteCallback) override {}
    void DeleteSessionOnlyCookies(DeleteCallback) override {}
    InMemoryCookieStore* AsInMemoryCookieStore() override { return nullptr; }
    std::unique_ptr<CookieHookSubscription> AddCookieChangedCallback(const QURL&, const std::string&, ChangeCallback) override {
        return nullptr;
    }
};

TEST(URLRequest, KeepsCookiesFromARedirectToTheNextPage) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        RequestWorld world(seed);
        world.context.cookie_store = std::make_shared<UnevenCookieStore>();
        world.server.answer = [](const std::string& request) {
            if (Asks(request, "/"))
                return "HTTP/1.1 302 Go\r\nSet-Cookie: a=1\r\nSet-Cookie:\r\nSet-Cookie: b=2\r\nSet-Cookie: c=3\r\n"
                       "Location: /next\r\nContent-Length: 0\r\n\r\n"s;
            const size_t cookies = request.find("Cookie: ");
            return Page(cookies == request.npos ? "none" : request.substr(cookies, request.find("\r\n", cookies) - cookies));
        };
        EXPECT_EQ(LoggingRequest(world, "http://10.0.0.1/").Run(),
                  "redirect GET http://10.0.0.1/next begun 200 \"Cookie: a=1; b=2; c=3\" done");
        LoggingRequest shy(world, "http://10.0.0.1/next");
        shy.request->StoreLoadFlags(LOAD_DO_NOT_SEND_COOKIES);
        EXPECT_EQ(shy.Run(), "begun 200 \"none\" done");
    }
}

TEST(URLRequest, GoesStraightToTheSafeFormOfAURL) {
    RequestWorld world;
    TransportSecurityState security;
    world.context.transport_security_state = &security;
    world.resolver.hosts["a.test"] = {"10.0.0.1"};
    security.PutHstsEntry("a.test", {.expiry = Time::Now() + 1h});
    world.server.answer = [](auto&) { return Page("safe"); };
    EXPECT_EQ(LoggingRequest(world, "http://a.test/x#y").Run(), "redirect GET https://a.test/x#y begun 200 \"safe\" done");
    EXPECT_EQ(world.server.requests.size(), 1u);
}

void PutCacheInFrontOf(RequestWorld& world) {
    auto backends = std::make_unique<DefaultCacheBackendFactory>(CacheBackendSettings{CacheType::kMemory});
    world.transactions = std::make_unique<HttpCache>(world.NetworkTransactions(), std::move(backends), &world.log);
    world.context.http_transaction_factory = world.transactions.get();
}

TEST(URLRequest, UnpacksWhatTheCacheHasKept) {
    RequestWorld world;
    PutCacheInFrontOf(world);
    world.server.answer = [](auto&) {
        return Page(Compressed("hello", kGzipFormat), "Content-Encoding: gzip\r\nCache-Control: max-age=100\r\n");
    };
    for (const bool from_cache : {false, true}) {
        LoggingRequest load(world, "http://10.0.0.1/");
        EXPECT_EQ(load.Run(), "begun 200 \"hello\" done");
        EXPECT_EQ(load.request->response_info().from_cache, from_cache);
    }
    EXPECT_EQ(world.server.requests.size(), 1u);
}

TEST(URLRequest, ForgivesOnlyTheLengthOfTheUnpackedBody) {
    const std::string text(500, 'a');
    for (const int difference : {0, 1}) {
        RequestWorld world;
        world.server.answer = [&](auto&) {
            return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Encoding: gzip\r\nContent-Length: " +
                   std::to_string(text.size() + size_t(difference)) + "\r\n\r\n" + Compressed(text, kGzipFormat);
        };
        EXPECT_EQ(LoggingRequest(world, "http://10.0.0.1/").Run(),
                  difference == 0 ? "begun 200 500 bytes done" : "begun 200 500 bytes ERR_CONTENT_LENGTH_MISMATCH");
    }
}

TEST(URLRequest, BelievesWhatAHostSaysOfItselfOverAGoodConnection) {
    const struct {
        const char* url;
        CertStatus status;
        bool is_believed;
    } cases[] = {{"https://a.test/", 0, true}, {"https://a.test/", CERT_STATUS_DATE_INVALID, false}, {"http://a.test/", 0, false}};
    const TestCertificate certificate = MakeTestCertificate({.common_name = "a.test"});
    for (const auto& one : cases) {
        RequestWorld world;
        TransportSecurityState security;
        world.context.transport_security_state = &security;
        world.resolver.hosts["a.test"] = {"10.0.0.1"};
        SSLScript& connection = world.network_sockets.NextSSL();
        connection.info.cert = MakeTestChain({certificate});
        connection.info.cert_status = one.status;
        world.server.answer = [](auto&) { return Page("", "Strict-Transport-Security: max-age=1000\r\n"); };
        EXPECT_EQ(LoggingRequest(world, one.url).Run(), "begun 200 done");
        EXPECT_EQ(security.MustUpgradeToHttps("a.test"), one.is_believed) << one.url << one.status;
    }
}

TEST(URLRequest, EndsWhenTheDeviceFallsAsleep) {
    RequestWorld world;
    PowerStateMonitor monitor;
    world.server.answer = [&](auto&) {
        monitor.NotifySuspend();
        return Page("too late");
    };
    EXPECT_EQ(LoggingRequest(world, "http://10.0.0.1/").Run(), "ERR_ABORTED");
}

/// A redirect, a page that wants a password, and one that comes compressed and in pieces, all with cookies; half of the time through a
/// cache.
struct LongWay : RequestWorld {
    explicit LongWay(int seed) : RequestWorld(seed) {
        if (seed % 2 == 0) PutCacheInFrontOf(*this);
        context.cookie_store = std::make_shared<UnevenCookieStore>();
        network->segmentSize = 700;
        network->jitter = 50ms;
        network_sockets.NextSSL().connect_result = ERR_CERT_DATE_INVALID;
        server.answer = [](const std::string& request) {
            if (Asks(request, "/")) return Redirect("https://10.0.0.1/page\r\nSet-Cookie: a=1");
            if (request.find("Authorization") == request.npos)
                return "HTTP/1.1 401 Who\r\nSet-Cookie: b=1\r\nWWW-Authenticate: Basic realm=r\r\nContent-Length: 3\r\n\r\nwho"s;
            std::string text;
            for (int i = 0; i < 2000; ++i) text += std::to_string(i * i);
            return Page(Compressed(text, kGzipFormat), "Content-Encoding: gzip\r\n");
        };
    }
};

void AnswerEverything(URLRequest& request) {
    if (request.response_info().auth_challenge)
        request.SupplyCredentials({u"a", u"b"});
    else
        request.ContinueDespiteCertError();
}

TEST(URLRequest, EndsOnceWhereverItIsCancelledOrDestroyed) {
    for (int seed = 0; seed < dulm::seeds(10); ++seed) {
        size_t calls = 0;
        {
            LongWay world(seed);
            LoggingRequest load(world, "http://10.0.0.1/");
            load.answer = AnswerEverything;
            ASSERT_EQ(load.Run(), "redirect GET https://10.0.0.1/page bad certificate credentials r begun 200 12537 bytes done");
            calls = load.calls;
        }
        for (size_t i = 0; i < calls; ++i) {
            for (const auto action : {LoggingRequest::kAbort, LoggingRequest::kDestroy}) {
                LongWay world(seed);
                LoggingRequest load(world, "http://10.0.0.1/");
                load.answer = AnswerEverything;
                load.call_to_act_in = i;
                load.action = action;
                load.Run();
                EXPECT_EQ(load.has_ended, action == LoggingRequest::kAbort || i + 1 == calls) << load.log;
                EXPECT_EQ(load.calls, load.has_ended && i + 1 < calls ? i + 2 : i + 1) << load.log;
            }
        }
    }
}

TEST(URLRequest, EndsOnceWheneverItIsCancelledOrDestroyed) {
    for (int seed = 0; seed < dulm::seeds(300); ++seed) {
        LongWay world(seed);
        LoggingRequest load(world, "http://10.0.0.1/");
        load.answer = AnswerEverything;
        load.request->Start();
        world.run(dulm::Duration(std::chrono::milliseconds(dulm::randomBelow(600))));
        if (seed % 4 < 2) {
            load.request->Abort();
            world.run(1s);
            EXPECT_TRUE(load.has_ended) << load.log;
        }
        load.request.reset();
        const std::string log = load.log;
        world.run(1s);
        EXPECT_EQ(load.log, log);
    }
}

}  // namespace
}  // namespace net
