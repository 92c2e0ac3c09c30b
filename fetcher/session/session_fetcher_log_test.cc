#include "fetcher/session/session_fetcher_log.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "fetcher/session/secrets.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/json.h"
#include "platform/system/system_log.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(FetchLog, CutsSecretsWhereverTheyStand) {
    const std::pair<const char*, const char*> cases[]{
        {"client_secret=xyzzy&a=b&refresh_token=xyzzy", "client_secret=_snip_&a=b&refresh_token=_snip_"},
        {"Passwd=xyz,z'y&Passwd=xyzzy&x=1", "Passwd=_snip_&Passwd=_snip_&x=1"},
        {"https://quemba.test/a?code=xyzzy&q=words#access_token=xyzzy", "https://quemba.test/a?code=_snip_&q=words#access_token=_snip_"},
        {"to=https%3A%2F%2Fquemba.test%3Ftoken%3Dxyzzy%26q%3D1&q=2", "to=https%3A%2F%2Fquemba.test%3Ftoken%3D_snip_%26q%3D1&q=2"},
        {"ftp://me:xyzzy@quemba.test/", "ftp://_snip_@quemba.test/"},
        {"{\"id_token\" : \"xy\\\"zzy\", \"code\": 404}", "{\"id_token\" : \"_snip_\", \"code\": 404}"},
        {"{\\\"token\\\":\\\"xyzzy\\\",\\\"a\\\":1}", "{\\\"token\\\":\\\"_snip_\\\",\\\"a\\\":1}"},
        {"<auth>xyzzy</auth> text", "<auth>_snip_</auth> text"},
        {"Authorization: Digest xyz, zy\r\nHost: x", "Authorization: _snip_\r\nHost: x"},
        {"it said: Bearer xyzzy is wrong", "it said: Bearer _snip_ is wrong"},
        {"token=", "token="},
        {"token", "token"},
        {"a = b; words: none", "a = b; words: none"},
    };
    for (auto& [text, clean] : cases) EXPECT_EQ(withoutSecrets(text), clean);

    const std::pair<HTTPHeaderFields, const char*> headers[]{
        {{{"authorization", "Basic xyzzy"}}, "Basic _snip_"},
        {{{"Authorization", "xyzzy"}}, "_snip_"},
        {{{"Authorization", "QuembaLogin auth=xyzzy"}}, "QuembaLogin auth=_snip_"},
        {{{"Authorization", "OAuth oauth_token=\"xyzzy\", a=\"b\""}}, "OAuth _snip_"},
        {{{"Proxy-Authorization", "Bearer xyzzy"}}, "Bearer _snip_"},
        {{{"Set-Cookie", "a b=xyzzy; Path=/"}}, "_snip_"},
        {{{"Location", "/?token=xyzzy"}}, "/?token=_snip_"},
    };
    for (auto& [fields, clean] : headers) EXPECT_EQ(headerValueWithoutSecrets(fields.begin()->first, fields.begin()->second), clean);

    const auto json = valueFromJson(
        R"({"a":[{"access_token":"xyzzy","url":"/?sid=xyzzy"}],"refresh_token":{"b":"xyzzy"},"key":"kept","params":{"key":"xyzzy"}})");
    EXPECT_EQ(*jsonFromValue(jsonWithoutSecrets(*json)),
              R"({"a":[{"access_token":"_snip_","url":"/?sid=_snip_"}],"key":"kept","params":{"key":"_snip_"},"refresh_token":"_snip_"})");
}

struct LogFixture {
    SimulatedWorld world;
    ScriptedServer& servers = ScriptedServer::install();
    BVKSessionFetcherLog& log = shared<BVKSessionFetcherLog>();
    LogFixture() {
        log.setLoggingProcessName("dulm");
        log.setLoggingDateStamp("today");
        log.setLoggingEnabled(true);
    }
    std::string run = pathAppending(NSFileManager::defaultManager().documentsFolder(), "BVKHTTPDebugLogs/dulm_log_today");
    std::string file(const std::string& name) {
        return NSFileManager::defaultManager().read(pathAppending(run, name)).valueOr(Data()).string();
    }
    std::shared_ptr<BVKSessionFetcher> fetch(const std::shared_ptr<BVKSessionFetcher>& fetcher) {
        fetcher->beginFetchWithCompletionHandler(nullptr);
        world.run(10s);
        return fetcher;
    }
    std::shared_ptr<BVKSessionFetcher> fetch(const std::string& url) { return fetch(BVKSessionFetcher::fetcherWithURLString(url)); }
};

TEST(FetchLog, IsWrittenToTheCharacter) {
    LogFixture f;
    f.servers.on("https://quemba.test/", [](auto&) {
        return ServerAnswer{.status = 404,
                            .fields = {{"Content-Type", "text/plain"}, {"Set-Cookie", "SID=xyzzy"}},
                            .body = "no such thing",
                            .delay = 1500ms};
    });
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/a?token=xyzzy");
    fetcher->setComment("a fetch");
    fetcher->mutableRequest()->setValue("Bearer xyzzy", "Authorization");
    fetcher->setBodyData(Data(std::string("Passwd=xyzzy&a=b")));
    f.fetch(fetcher);
    const std::string now = format("%@", Date(455000000) + 1.5);
    const std::string text = "a fetch\n\n" + now + "  elapsed: 1.500sec\n" +
                             "Request: POST https://quemba.test/a?token=_snip_\n"
                             "Request headers:\n  Authorization: Bearer _snip_\n\n"
                             "Request body: (16 bytes)\nPasswd=_snip_&a=b\n\n"
                             "Response: status 404\n"
                             "Response headers:\n  Content-Length: 13\n  Content-Type: text/plain\n  Set-Cookie: _snip_\n\n"
                             "Response body: (13 bytes)\nno such thing\n";
    EXPECT_EQ(fetcher->log(), text);
    EXPECT_EQ(f.file("fetch_1.txt"), text + "-----------------------------------------------------------\n");
    EXPECT_EQ(
        f.file("aperçu_http_log.html"),
        "<html><head><meta http-equiv=\"content-type\" content=\"text/html; charset=UTF-8\"><title>dulm HTTP fetch log today</title><b>" +
            now +
            " &nbsp;&nbsp;&nbsp;&nbsp; a fetch &nbsp;&nbsp;&nbsp;&nbsp; </b><a href='fetch_1.txt'><i>request/response log</i></a><br>"
            "elapsed: 1.500sec<br><b>request:</b> POST <code>https://quemba.test/a?token=_snip_</code><br>\n"
            "&nbsp;&nbsp; headers: 1  &nbsp;&nbsp;&nbsp;<i>authorized</i><br>&nbsp;&nbsp; data: 16 bytes, <code>(no type)</code><br>\n"
            "<b>response:</b>&nbsp;&nbsp;status <FONT COLOR='#FF00FF'>404 not found &nbsp;&#x2691;</FONT><br>\n"
            "&nbsp;&nbsp; headers: 3  &nbsp;&nbsp;<FONT COLOR='#990066'><i>sets cookies</i></FONT> <br>\n"
            "&nbsp;&nbsp; data: 13 bytes, <code>text/plain</code>\n<br><hr><p>");
    EXPECT_EQ(std::filesystem::read_symlink(f.run + "/../dulm_log_newest.html").string(), f.run + "/aperçu_http_log.html");
}

TEST(FetchLog, ShowsRedirectsPicturesAndFaultsInJson) {
    LogFixture f;
    const std::string png("\x89PNG\0", 5);
    f.servers.on("https://quemba.test/old", [](auto&) { return ServerAnswer{.status = 302, .fields = {{"Location", "/new.png"}}}; });
    f.servers.on("https://quemba.test/new.png", [&](auto&) {
        return ServerAnswer{.fields = {{"Content-Type", "image/png"}}, .body = png};
    });
    f.servers.on("https://quemba.test/json", [&](auto&) {
        return ServerAnswer{.fields = {{"Content-Type", "application/json"}},
                            .body = R"({"error":{"code":7,"message":"<no> & no"},"token":"xyzzy"})"};
    });
    EXPECT_THAT(f.fetch("https://quemba.test/old")->log(), HasSubstr("Redirected from https://quemba.test/old\n"));
    EXPECT_EQ(f.file("fetch_2_response.png"), png);
    EXPECT_THAT(f.fetch("https://quemba.test/json")->log(), HasSubstr("\"_snip_\""));
    const std::string html = f.file("aperçu_http_log.html");
    EXPECT_THAT(html, HasSubstr("<FONT COLOR='#990066'><i>redirects</i></FONT><br>\n"));
    EXPECT_THAT(html, HasSubstr("<a href=\"fetch_2_response.png\"><img src='fetch_2_response.png' alt='image'"));
    EXPECT_THAT(
        html,
        HasSubstr("status 200&nbsp;&nbsp;&nbsp;<i>JSON error:</i> <FONT COLOR='#FF00FF'>7 &lt;no&gt; &amp; no &nbsp;&#x2691;</FONT><br>"));
    EXPECT_FALSE(NSFileManager::defaultManager().exists(f.run + "/fetch_3_response.json"));
    for (auto& name : *NSFileManager::defaultManager().list(f.run)) EXPECT_THAT(f.file(name), Not(HasSubstr("xyzzy")));
}

TEST(FetchLog, ShowsWhatWasStreamed) {
    LogFixture f;
    f.servers.on("https://quemba.test/", [](auto&) { return ServerAnswer{}; });
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setBodyStreamProvider([](auto completion) {
        completion(NSInputStream::fromData(Data(std::string("--B\r\nA: 1\r\n\r\ntext\r\n--B\r\nA: 2\r\n\r\n\xff\xfe\r\n--B--\r\n"))));
    });
    EXPECT_THAT(f.fetch(fetcher)->log(), HasSubstr("--B\r\nA: 1\r\n\r\ntext\r\n--B\r\r\nA: 2\r<<8 bytes>>\r--B--\r\n"));
}

TEST(FetchLog, TakesAFolderOfItsOwnAndRemovesOldOnes) {
    LogFixture f;
    auto& files = NSFileManager::defaultManager();
    f.servers.on("https://quemba.test/", [](auto&) { return ServerAnswer{}; });
    ASSERT_TRUE(files.makeFolder(f.run));
    f.fetch("https://quemba.test/");
    EXPECT_TRUE(files.exists(f.run + "_2/fetch_1.txt"));
    f.log.deleteLogDirectoriesOlderThanDate(Date::distantFuture());
    EXPECT_FALSE(files.exists(f.run));
    EXPECT_TRUE(files.exists(f.run + "_2"));
}

TEST(FetchLog, WritesNoFilesUnlessAsked) {
    LogFixture f;
    f.servers.on("https://quemba.test/", [](auto&) { return ServerAnswer{.body = "fine"}; });
    f.log.setLoggingToFileEnabled(false);
    EXPECT_THAT(f.fetch("https://quemba.test/")->log(), HasSubstr("Response body: (4 bytes)\nfine\n"));
    EXPECT_FALSE(NSFileManager::defaultManager().exists(f.run));
    f.log.setLoggingEnabled(false);
    EXPECT_EQ(f.fetch("https://quemba.test/")->log(), "");
}

}  // namespace
}  // namespace dulm
