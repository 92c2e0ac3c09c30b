#include <gtest/gtest.h>

#include "net/base/element_upload_stream.h"
#include "net/url_request/testing/request_world.h"
#include "net/url_request/throttling.h"
#include "net/url_request/url_request_certificate_fetcher.h"

namespace net {
namespace {

using namespace std::literals;

struct LoggingFetch : CertificateFetch::Delegate {
    std::unique_ptr<CertificateFetch> fetch;
    std::string log;
    bool stops_at_redirect = false;
    const std::shared_ptr<IOBuffer> buffer = std::make_shared<IOBuffer>(size_t(4));

    void OnReceivedRedirect(const QURL& url) override {
        log += "redirect " + url.SpecOrEmpty() + " ";
        if (stops_at_redirect) fetch.reset();
    }
    void OnResponseStarted(int result) override {
        log += result == OK ? std::to_string(fetch->GetResponseCode()) + " " + fetch->GetMimeType() + " " : NetErrorShortName(result);
        if (result == OK) OnReadCompleted(fetch->Read(buffer, 4));
    }
    void OnReadCompleted(int result) override {
        for (; result > 0; result = fetch->Read(buffer, 4)) log.append(buffer->data(), size_t(result));
        if (result != ERR_IO_PENDING) log += result == 0 ? " done" : " " + NetErrorShortName(result);
    }
};

TEST(URLRequestCertificateFetcher, CarriesTheQuestionsOfVerifications) {
    const struct {
        const char* url;
        bool stops_at_redirect;
        const char* outcome;
    } cases[] = {
        {"http://10.0.0.1/ocsp", false, "200 application/ocsp-response an answer done"},
        {"http://10.0.0.1/elsewhere", false, "redirect http://10.0.0.1/ocsp 200 application/ocsp-response an answer done"},
        {"http://10.0.0.1/elsewhere", true, "redirect http://10.0.0.1/ocsp "},
        {"http://10.0.0.1/cut", false, "200  an ERR_CONTENT_LENGTH_MISMATCH"},
        {"http://nowhere.test/", false, "ERR_NAME_NOT_RESOLVED"},
    };
    for (const auto& one : cases) {
        RequestWorld world;
        world.server.answer = [](const std::string& request) {
            if (request.starts_with("POST /elsewhere")) return "HTTP/1.1 307 Go\r\nLocation: /ocsp\r\nContent-Length: 0\r\n\r\n"s;
            if (request.starts_with("POST /cut")) return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\nan"s;
            EXPECT_NE(request.find("\r\nContent-Type: application/ocsp-request\r\n"), request.npos);
            EXPECT_TRUE(request.ends_with("\r\n\r\na question")) << request;
            return "HTTP/1.1 200 OK\r\nContent-Type: application/ocsp-response\r\nContent-Length: 9\r\n\r\nan answer"s;
        };
        world.NewRequest("http://10.0.0.1/", nullptr);  // which sets the context up
        URLRequestCertificateFetcher fetcher(&world.context);
        LoggingFetch load;
        load.stops_at_redirect = one.stops_at_redirect;
        CertificateFetchOrder order{.url = QURL::FromText(one.url), .method = "POST"};
        order.headers = {{"Accept-Encoding", "identity"}, {"Content-Type", "application/ocsp-request"}};
        order.upload = ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>("a question"), 0);
        load.fetch = fetcher.NewRequest(std::move(order), &load);
        load.fetch->Start();
        world.run(5s);
        EXPECT_EQ(load.log, one.outcome);
    }
}

TEST(ThrottlingEntry, SparesAServerThatFails) {
    RequestWorld world;
    ThrottlingRegistry registry(&world.log);
    world.context.throttling_registry = &registry;
    int code = 503;
    world.server.answer = [&](auto&) { return "HTTP/1.1 " + std::to_string(code) + " -\r\nContent-Length: 0\r\n\r\n"; };
    const auto load = [&](int flags = 0) {
        LoggingRequest request(world, "http://10.0.0.1/a?" + std::to_string(world.server.requests.size()));
        request.request->StoreLoadFlags(flags);
        request.request->Start();
        world.runUntil([&] { return request.has_ended; });
        return request.log;
    };
    for (int i = 0; i < 3; ++i) EXPECT_EQ(load(), "begun 503 done");
    EXPECT_EQ(load(), "ERR_TEMPORARILY_THROTTLED");
    EXPECT_EQ(load(LOAD_MAYBE_USER_GESTURE), "begun 503 done");
    world.run(1s);
    code = 502;  // the server itself hasn't failed
    EXPECT_EQ(load(), "begun 502 done");
}

TEST(ThrottlingEntry, LetsTwentyRequestsGoInTwoSeconds) {
    RequestWorld world;
    ThrottlingRegistry registry(nullptr);
    const auto entry = registry.EntryForURL(QURL::FromText("http://u:p@A.test/B?c#d"));
    EXPECT_EQ(entry, registry.EntryForURL(QURL::FromText("http://a.test/b")));
    for (int i = 0; i < 20; ++i) EXPECT_EQ(entry->ReserveSendTime({}), Duration());
    EXPECT_EQ(entry->ReserveSendTime({}), Duration(2s));
}

TEST(ThrottlingRegistry, ForgetsWhatHasRested) {
    RequestWorld world;
    ThrottlingRegistry registry(nullptr);
    const auto held = registry.EntryForURL(QURL::FromText("http://held.test/"));
    for (int i = 0; i < 198; ++i) registry.EntryForURL(QURL::FromText("http://a.test/" + std::to_string(i)));
    EXPECT_EQ(registry.size(), 199u);
    world.run(20min);
    registry.EntryForURL(QURL::FromText("http://b.test/"));
    EXPECT_EQ(registry.size(), 2u);
}

}  // namespace
}  // namespace net
