/*
 * Tests the jobs that answer from data URLs and from files, and what a network delegate can do to
 * a request on its way. FilesWorld registers both schemes and lets files be read; its Load runs
 * one request and returns a log of what happened, such as begun -1 "12" done, which the tests
 * compare as text. Supervisor and Rewriter are delegates that block, delay or redirect, so that
 * the tests can also cancel a request while an answer is still due.
 */
#include <gtest/gtest.h>

#include "net/base/network_delegate.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/url_request/jobs/file_job.h"
#include "net/url_request/testing/coded_bodies.h"
#include "net/url_request/testing/request_world.h"

namespace net {
namespace {

using namespace std::literals;

// The less obvious cases: base64 may lack its padding or contain an escaped line break, an invalid
// type such as "foo" takes its character set down with it, and an empty "charset=" spoils the
// whole URL.
TEST(ParseDataURL, ReadsWhatTheURLHolds) {
    const struct {
        const char* url;
        std::string content;
    } cases[] = {
        {"data:,", "text/plain US-ASCII "},
        {"data:text/html;charset=utf-8,%3Cb%3E", "text/html utf-8 <b>"},
        {"DATA:Text/HTML,a b", "text/html US-ASCII a b"},
        {"data:;base64,SGk", "text/plain US-ASCII Hi"},
        {"data:;base64,SGV%0AsbG8=", "text/plain US-ASCII Hello"},
        {"data:;charset=utf-8;base64,SGk=", "text/plain utf-8 Hi"},
        {"data:image/png;%20base64,SGk=", "image/png US-ASCII Hi"},
        {"data:foo;charset=utf-8,x", "text/plain US-ASCII x"},
        {"data:application/octet-stream,a b%20c", "application/octet-stream US-ASCII ab c"},
        {"data:image/svg+xml,a b", "image/svg+xml US-ASCII a b"},
        {"data:text/plain;charset=,x", "none"},
        {"data:;base64,a", "none"},
        {"data:text/html", "none"},
    };
    for (const auto& one : cases) {
        const auto content = ParseDataURL(QURL::FromText(one.url));
        // Empty data still counts as content: "data:," gives a text that ends in a space, not
        // "none".
        EXPECT_EQ(content ? content->mime_type + " " + content->charset + " " + content->data : "none", one.content) << one.url;
    }
}

struct FilesWorld : RequestWorld {
    struct Permission : NetworkDelegate {
        bool MayAccessFile(const URLRequest&, const FilePath&) override { return true; }
    };
    FilesWorld() {
        schemes.SetSchemeHandler("data", std::make_unique<DataSchemeHandler>());
        schemes.SetSchemeHandler("file", std::make_unique<FileSchemeHandler>(WorkerPoolTaskRunnerFor(true)));
        // Files are refused without a delegate that permits them, as the end of
        // ServesFilesAndFolders shows.
        context.network_delegate = &permission;
    }
    std::string Load(const std::string& url, const std::string& range = "") {
        LoggingRequest load(*this, url);
        if (!range.empty()) load.request->AddExtraHeader("Range", range, true);
        load.Run();
        // Copied out before the request is destroyed on return. Each Load overwrites the type and
        // body of the one before.
        type = load.request->ResponseMimeType();
        body = load.body;
        return load.log;
    }
    Permission permission;
    std::string type, body;
};

// Both jobs must treat ranges alike. Of ten bytes, "bytes=2-" leaves out two, "bytes=-3" takes the
// last three, and "bytes=1-2" includes both ends. An unknown unit is ignored and the whole body
// served, while a start beyond the end or a second range is an error.
TEST(RangeRequestJob, ServesOnePartOfFilesAndDataAlike) {
    FilesWorld world;
    SampleFiles files;
    files.Write("ten.txt", "0123456789");
    const struct {
        const char *range, *outcome;
    } cases[] = {
        {"", "begun -1 \"0123456789\" done"},
        {"bytes=2-", "begun -1 \"23456789\" done"},
        {"bytes=-3", "begun -1 \"789\" done"},
        {"bytes=1-2", "begun -1 \"12\" done"},
        {"lines=1", "begun -1 \"0123456789\" done"},
        {"bytes=20-", "ERR_REQUEST_RANGE_NOT_SATISFIABLE"},
        {"bytes=0-1,4-5", "ERR_REQUEST_RANGE_NOT_SATISFIABLE"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(world.Load("data:,0123456789", one.range), one.outcome) << one.range;
        EXPECT_EQ(world.Load("file://" + files.Path("ten.txt").value(), one.range), one.outcome) << one.range;
        // Checks the file, which was loaded last, and holds for the refused ranges too.
        EXPECT_EQ(world.type, "text/plain");
    }
}

TEST(FileRequestJob, ServesFilesAndFolders) {
    FilesWorld world;
    SampleFiles files;
    files.Write("empty", "");
    // The capitals check that the ending is recognised in either case; the body must arrive
    // decompressed.
    files.Write("picture.SVGZ", Compressed("<svg/>", kGzipFormat));
    // Without its last separator the folder's URL must lead to a redirect to the same URL with a
    // slash, and only then to the listing.
    const std::string folder = "file://" + files.Path("").StripTrailingSeparators().value();
    EXPECT_EQ(world.Load(folder + "/empty"), "begun -1 done");
    EXPECT_EQ(world.Load(folder + "/picture.SVGZ"), "begun -1 \"<svg/>\" done");
    EXPECT_EQ(world.Load(folder + "/missing"), "ERR_FILE_NOT_FOUND");
    // Only the beginning is compared, since the rest of the log is the text of the listing.
    EXPECT_TRUE(world.Load(folder).starts_with("redirect GET " + folder + "/ begun -1 "));
    EXPECT_EQ(world.type, "text/html");
    EXPECT_NE(world.body.find("addRow(\"picture.SVGZ\""), std::string::npos) << world.body;

    world.context.network_delegate = nullptr;
    EXPECT_EQ(world.Load(folder + "/empty"), "ERR_ACCESS_DENIED");
}

/// Delays or refuses requests, or sends them elsewhere.
struct Supervisor : NetworkDelegate {
    std::string events;
    int verdict = OK;
    QURL elsewhere;
    CompletionCallback waiting;

    int BeforeRequest(URLRequest* request, const CompletionCallback& callback, QURL* redirect_url) override {
        events += "before ";
        // Redirects and verdicts apply only to the first URL of the chain. After the redirect to
        // /b the chain has two URLs, so the second call lets the request pass; otherwise it would
        // be redirected again and again.
        if (request->UrlChain().size() == 1) *redirect_url = elsewhere;
        // Kept so that the test can answer after the request has been cancelled.
        waiting = callback;
        return request->UrlChain().size() == 1 ? verdict : OK;
    }
    void Completed(URLRequest*, bool) override { events += "completed "; }
    void RequestDestroyed(URLRequest*) override { events += "destroyed"; }
};

TEST(NetworkDelegate, HasItsSayBeforeARequestStarts) {
    const struct {
        int verdict;
        const char* elsewhere;
        std::string outcome, events;
    } cases[] = {
        {OK, "", "begun -1 \"a\" done", "before completed destroyed"},
        {OK, "http://10.0.0.1/b", "redirect GET http://10.0.0.1/b begun 404 done", "before before completed destroyed"},
        {ERR_BLOCKED_BY_CLIENT, "", "ERR_BLOCKED_BY_CLIENT", "before completed destroyed"},
        {ERR_IO_PENDING, "", "ERR_ABORTED", "before completed destroyed"},  // it is cancelled while it waits
    };
    for (const auto& one : cases) {
        FilesWorld world;
        Supervisor supervisor;
        supervisor.verdict = one.verdict;
        supervisor.elsewhere = QURL::FromText(one.elsewhere);
        world.context.network_delegate = &supervisor;
        {
            // Lives in a block of its own, so that the request is destroyed, and "destroyed"
            // noted, before the events are compared.
            LoggingRequest load(world, "data:,a");
            if (one.verdict == ERR_IO_PENDING) {
                load.request->Start();
                load.request->Abort();
                // The answer comes after the cancellation and must not revive the request: the log
                // stays at ERR_ABORTED even after another second.
                supervisor.waiting(OK);
                world.run(1s);
                EXPECT_EQ(load.log, one.outcome);
            } else {
                EXPECT_EQ(load.Run(), one.outcome);
            }
        }
        EXPECT_EQ(supervisor.events, one.events);
    }
}

/// Signs requests, and turns some responses into redirects, each after a while.
struct Rewriter : NetworkDelegate {
    int BeforeSendHeaders(URLRequest*, const CompletionCallback& callback, HttpRequestHeaders* headers) override {
        headers->PutHeader("Signed", "yes");
        return Later(callback);
    }
    int HeadersReceived(URLRequest* request, const CompletionCallback& callback, const HttpResponseHeaders*,
                        std::shared_ptr<HttpResponseHeaders>* replacement, QURL* allowed_unsafe_redirect) override {
        // Other paths pass unchanged and at once.
        if (request->Url().Part(kPath) != "/away") return OK;
        *replacement = std::make_shared<HttpResponseHeaders>("HTTP/1.1 302 Go\0Location: data:,safe\0\0"s);
        // A redirect from http to a data URL is refused unless the delegate names that very
        // target, which is what the two rounds of the test compare.
        if (allows_it) *allowed_unsafe_redirect = QURL::FromText("data:,safe");
        return Later(callback);
    }
    // Answers in the way of a slow delegate: ERR_IO_PENDING now, and OK through the callback a
    // second later.
    static int Later(const CompletionCallback& callback) {
        GetCurrentThreadTaskRunner()->PostDelayedTask([callback] { callback(OK); }, 1s);
        return ERR_IO_PENDING;
    }
    bool allows_it = true;
};

TEST(NetworkDelegate, RewritesWhatIsSentAndWhatComesBack) {
    for (const bool allows_it : {true, false}) {
        FilesWorld world;
        Rewriter rewriter;
        rewriter.allows_it = allows_it;
        world.context.network_delegate = &rewriter;
        // The fragment "#x" must not be carried over to the target that the delegate allowed.
        EXPECT_EQ(world.Load("http://10.0.0.1/away#x"),
                  allows_it ? "redirect GET data:,safe begun -1 \"safe\" done" : "ERR_UNSAFE_REDIRECT");
        EXPECT_NE(world.server.requests.front().find("Signed: yes"), std::string::npos);
        LoggingRequest impatient(world, "http://10.0.0.1/away");
        impatient.request->Start();
        // Half a second is less than the delegate takes over the headers, so the request is
        // cancelled before anything is sent.
        world.run(500ms);
        impatient.request->Abort();
        // Long enough for the delayed answer to arrive. It must neither add to the log nor reach
        // the server, whose single request is that of the Load above.
        world.run(5s);
        EXPECT_EQ(impatient.log, "ERR_ABORTED");
        EXPECT_EQ(world.server.requests.size(), 1u);
    }
}

}  // namespace
}  // namespace net
