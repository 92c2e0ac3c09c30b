/*
 * Drives whole requests through the stack against a simulated server, network and clock, and
 * compares what the application hears. Single loads go through StackWorld's Load, which turns the
 * outcome into one string. Tests that need a task's events, uploads or downloads use
 * SessionInStack and its recorder, and two with delegates of their own use NSURLConnection. Waits
 * such as 100s pass in simulated time.
 */
#include "net/base/socket_traffic_counter.h"
#include "net/loader/testing/stack_world.h"
#include "net/url_request/testing/coded_bodies.h"
#include "platform/system/network.h"
#include "platform/url/cookie.h"
#include "platform/url/testing/recorder.h"

namespace net {
namespace {

using namespace std::literals;

std::string CodeText(int64_t code) { return std::to_string(code); }

TEST(StackRequests, GiveUpOnAServerThatHasFallenSilent) {
    // A timeout of 0s stands for the default of 60s. The third server sends 5 of its 10 bytes and
    // then nothing, which must end like no answer at all. The last one answers after 8s, within
    // its 10s. In "200  late" the two blanks enclose an empty MIME type, since that answer names
    // none.
    const struct {
        ServerAnswer answer;
        std::chrono::seconds timeout, ends_after;
        std::string outcome;
    } cases[] = {
        {{.neverAnswers = true}, 10s, 10s, CodeText(dulm::NSURLErrorTimedOut)},
        {{.neverAnswers = true}, 0s, 60s, CodeText(dulm::NSURLErrorTimedOut)},
        {{.body = "0123456789", .breaksOffAfter = 5, .staysSilent = true}, 10s, 10s, CodeText(dulm::NSURLErrorTimedOut)},
        {{.body = "late", .delay = 8s}, 10s, 8s, "200  late"},
    };
    for (const auto& one : cases) {
        StackWorld world([&](const ServerRequest&) { return one.answer; });
        const RequestRef request = RequestTo("https://a.test/");
        request->timeoutInterval = one.timeout;
        const auto start = world.engine.now();
        // An hour of sleep, two seconds in, must neither use up the timeout nor show in the time
        // taken.
        dulm::mainQueue()->after(2s, [&] { world.engine.deviceSleeps(1h); });  // which counts for nothing
        EXPECT_EQ(world.Load(request), one.outcome);
        const auto taken = world.engine.now() - start;
        EXPECT_GE(taken, one.ends_after);
        // The slack covers the coarse steps in which silence is noticed and the second that Load
        // runs on at its end. For 10s the limit is 14s, because 50s / 4 is cut to 12s in whole
        // seconds; for 60s it is 77s.
        EXPECT_LT(taken, one.ends_after * 5 / 4 + 2s);
    }
}

/// Pauses before each byte.
struct HaltingStream : dulm::NSInputStream {
    explicit HaltingStream(std::vector<std::chrono::seconds> p) : pauses(std::move(p)) {}
    void open() override {}
    // Blocks the calling thread for the next pause, as nobody signals the semaphore, then gives
    // one byte however much room there is. Once the pauses are used up, 0 marks the end of the
    // stream.
    int64_t read(void* into, size_t) override {
        if (next == pauses.size()) return 0;
        dulm::Semaphore().wait(pauses[next++]);
        *static_cast<char*>(into) = 'x';
        return 1;
    }
    // True even ahead of a pause, so a reader that asks first is still held up in read.
    bool hasBytesAvailable() override { return true; }
    void close() override {}
    const std::vector<std::chrono::seconds> pauses;
    size_t next = 0;
};

// The timeout measures silence, not the length of the upload. Three pauses of 8s make 24s, more
// than the 10s allowed, yet each byte comes in time and the request succeeds. With {8s, 3600s} the
// second pause is too long, and the request must fail without waiting for the hour to pass.
TEST(StackRequests, GiveUpOnABodyOfWhichNothingMoreComes) {
    for (const auto& [pauses, outcome] :
         {std::pair(std::vector{8s, 8s, 8s}, "200  xxx"s), {{8s, 3600s}, CodeText(dulm::NSURLErrorTimedOut)}}) {
        StackWorld world([](const ServerRequest& request) { return ServerAnswer{.body = request.body}; });
        const RequestRef request = RequestTo("https://a.test/", "POST");
        request->timeoutInterval = 10s;
        request->HTTPBodyStream = dulm::make<HaltingStream>(pauses);
        EXPECT_EQ(world.Load(request), outcome);
        // Counted from the start of the world, which is new in each round.
        EXPECT_LT(world.engine.now(), 60s);
    }
}

// Load reports the same code in both rounds, so only urlErrorCode, asked about the stored error,
// tells a refused connection from a phone without a network.
TEST(StackRequests, TellWhetherThePhoneIsOffline) {
    StackWorld world;
    world.network->refusing["10.0.0.1"] = ENETUNREACH;
    EXPECT_EQ(world.Load("https://a.test/"), CodeText(dulm::NSURLErrorCannotConnectToHost));
    EXPECT_EQ(dulm::urlErrorCode(world.error), dulm::NSURLErrorCannotConnectToHost);
    // No flags means that nothing is reachable; the ten seconds after it give the change time to
    // be noticed before the second load.
    dulm::PhoneNetwork::current().setFlags(0);
    world.run(10s);
    EXPECT_EQ(world.Load("https://a.test/"), CodeText(dulm::NSURLErrorCannotConnectToHost));
    EXPECT_EQ(dulm::urlErrorCode(world.error), dulm::NSURLErrorNotConnectedToInternet);
}

/// A session whose requests all take the way through the stack.
struct SessionInStack : StackWorld {
    // Installs the stack into this one configuration, which must happen before the session is made
    // from it. The recorder already exists here, because member initializers run before the
    // constructor's body.
    explicit SessionInStack(dulm::ServerHandler handler = TellBack) : StackWorld(std::move(handler)) {
        const auto configuration = dulm::NSURLSessionConfiguration::ephemeralSessionConfiguration();
        ViDud::installIntoSessionConfiguration(*configuration);
        session = dulm::make<dulm::NSURLSession>(configuration, ear, dulm::mainQueue());
    }
    std::string EventsOf(const std::shared_ptr<dulm::NSURLSessionTask>& task) {
        task->resume();
        // Compares with this very task, so the end of an earlier one on the same recorder does not
        // stop the wait.
        EXPECT_TRUE(runUntil([&] { return ear->completed == task; }, 100s));
        return ear->events;
    }
    const std::shared_ptr<dulm::Recorder> ear = dulm::make<dulm::Recorder>();
    std::shared_ptr<dulm::NSURLSession> session;
};

// Holds back the answer to the response callback, so the application takes no data, and checks
// that the stack stops reading from the socket instead of piling the body up in memory.
TEST(StackRequests, TakeNoMoreFromTheServerThanTheApplicationTakesFromThem) {
    constexpr int64_t size = 10 << 20;
    SessionInStack world([&](const ServerRequest&) { return ServerAnswer{.body = std::string(1000, 'x'), .bodySize = size}; });
    std::function<void()> go_on;
    // Keeps the completion for later; until go_on is called, the task waits for its decision.
    world.ear->onResponse = [&](const auto& completion) { go_on = [=] { completion(dulm::NSURLSessionResponseAllow); }; };
    const auto task = world.session->dataTaskWithRequest(RequestTo("https://a.test/"));
    task->resume();
    world.run(100s);  // longer than a server may be silent
    ASSERT_TRUE(go_on);
    // Half of the 10485760 bytes, 5242880, leaves room for what buffers along the way take in
    // before the flow stops.
    EXPECT_LT(SocketTrafficCounter::Instance().BytesReceived(), uint64_t(size / 2));
    go_on();
    // The task is already running, so resuming it again changes nothing. The response heard before
    // the pause is still among the events.
    EXPECT_EQ(world.EventsOf(task), "response 200, data, complete");
    EXPECT_EQ(world.ear->data.size(), size_t(size));
}

// A run of one letter packs into very little, so the whole body reaches the phone almost at once
// and only the unpacking side can limit the pieces. 100000 bytes must come as one piece; 10000000
// need at least 34 pieces of up to 300000.
TEST(StackRequests, HandOverABodyInPiecesHoweverMuchIsThereAtOnce) {
    struct Ear : dulm::NSObject, dulm::NSURLConnectionDelegate {
        size_t received = 0, largest = 0;
        void didReceiveData(const Connection&, const dulm::Data& bytes) override {
            received += bytes.size();
            largest = std::max(largest, bytes.size());
        }
    };
    for (const size_t size : {100'000, 10'000'000}) {
        StackWorld world([packed = Compressed(std::string(size, 'x'), kGzipFormat)](const ServerRequest&) {
            return ServerAnswer{.fields = {{"Content-Encoding", "gzip"}}, .body = packed};
        });
        const auto ear = dulm::make<Ear>();
        dulm::NSURLConnection::connectionWithRequest(RequestTo("https://a.test/"), ear);
        world.run(5s);
        EXPECT_EQ(ear->received, size);
        EXPECT_LE(ear->largest, 300'000U);
        if (size == 100'000) { EXPECT_EQ(ear->largest, size); }
    }
}

// The server tells back the headers it saw and lets its answers be cached for 1000 seconds. An
// answer kept for one account and given to another would therefore show the wrong Authorization or
// Cookie in the text.
TEST(StackRequests, KeepWhatOneServerOrAccountMaySeeFromOthers) {
    StackWorld world([](const ServerRequest& request) {
        if (request.target == "/away") return ServerAnswer{.status = 302, .fields = {{"Location", "https://b.test/"}}};
        if (request.target == "/late") return ServerAnswer{.fields = {{"Set-Cookie", "SID=one"}}, .delay = 2s};
        if (request.target == "/on") return ServerAnswer{.status = 302, .fields = {{"Location", "/late"}}, .delay = 2s};
        ServerAnswer answer = TellBack(request);
        answer.fields.emplace_back("Cache-Control", "max-age=1000");
        return answer;
    });
    const std::string sent = "200 text/plain GET a.test/ Accept=*/*,image/webp";
    // The round without an account comes last, when answers for both others may already be in the
    // cache.
    for (const std::string account : {"one", "other", ""}) {
        const RequestRef request = RequestTo("https://a.test/");
        if (!account.empty()) request->setValue(account, "Authorization");
        EXPECT_EQ(world.Load(request), sent + (account.empty() ? "" : " Authorization=" + account));
    }
    const auto jar = dulm::NSHTTPCookieStorage::sharedHTTPCookieStorage();
    for (const std::string cookie : {"SID=one", "SID=other", ""}) {
        // Emptied in each round, so that the jar holds the cookie of one account or none.
        jar->deleteAllCookies();
        if (!cookie.empty()) jar->setCookie(*dulm::NSHTTPCookie::fromSetCookie(dulm::NSURL::fromString("https://a.test/"), cookie));
        EXPECT_EQ(world.Load("https://a.test/me"),
                  "200 text/plain GET a.test/me Accept=*/*,image/webp" + (cookie.empty() ? "" : " Cookie=" + cookie));
    }
    // The jar is already empty here; what matters is that it is cleared after 1s, while the
    // request is under way. "/late" sets its cookie after 2s. "/on" redirects there after 2s, so
    // its cookie comes after about 4s, from a request made after the clearing but on behalf of the
    // old one.
    for (const std::string page : {"/late", "/on"}) {
        dulm::mainQueue()->after(1s, [jar] { jar->deleteAllCookies(); });
        world.Load("https://a.test" + page);
        EXPECT_TRUE(jar->cookies().empty()) << page << ": they were for the one who asked";
    }

    const RequestRef request = RequestTo("https://a.test/away");
    request->setValue("https://a.test/page?secret=1", "Referer");
    // The redirect leads to another host, and TellBack would show a Referer if one had arrived.
    // Its absence proves that the page's address, query included, stayed behind.
    EXPECT_EQ(world.Load(request), "200 text/plain GET b.test/ Accept=*/*,image/webp");
}

TEST(StackRequests, CarryWhatTheirTasksUpload) {
    SessionInStack world([](const ServerRequest& request) {
        if (request.target == "/again") return ServerAnswer{.status = 307, .fields = {{"Location", "/there"}}};
        return ServerAnswer{.body = request.method + " " + request.body};
    });
    const std::string file = dulm::NSFileManager::defaultManager().temporaryFolder() + "/upload";
    ASSERT_TRUE(dulm::NSFileManager::defaultManager().write(dulm::Data(std::string("file")), file));
    // Makes a new stream for each call, since a stream can be read only once.
    world.ear->onBodyStream = [](auto& completion) { completion(dulm::NSInputStream::fromData(dulm::Data(std::string("stream")))); };
    const RequestRef request = RequestTo("https://a.test/", "PUT", "its own");
    // The request brings a body of its own, which an upload task must replace and a plain data
    // task must send.
    const std::pair<std::shared_ptr<dulm::NSURLSessionTask>, std::string> cases[] = {
        {world.session->uploadTaskWithRequest(request, dulm::Data(std::string("data"))), "PUT data"},
        {world.session->uploadTaskWithRequest(request, dulm::NSURL::fileURL(file)), "PUT file"},
        {world.session->uploadTaskWithStreamedRequest(request), "PUT stream"},
        {world.session->dataTaskWithRequest(request), "PUT its own"},
    };
    for (const auto& [task, outcome] : cases) {
        world.EventsOf(task);
        EXPECT_EQ(world.ear->data, outcome);
    }
    // A file that cannot be read must not lead to the request's own body being sent in its place:
    // the server would tell that back as data.
    world.EventsOf(world.session->uploadTaskWithRequest(request, dulm::NSURL::fileURL(file + "missing")));
    EXPECT_EQ(world.ear->data, "");

    // Whoever answers a redirect with a request of his own has used its stream up, and is asked for another.
    const RequestRef streamed = RequestTo("https://a.test/again", "POST");
    streamed->HTTPBodyStream = dulm::NSInputStream::fromData(dulm::Data(std::string("first")));
    // Answers with a copy of the first request at the new address, which still refers to the
    // stream that the first hop has read to its end.
    world.ear->onRedirect = [&](const auto& next, const auto& completion) {
        const auto own = streamed->mutableCopy();
        own->URL = next->URL;
        completion(own);
    };
    // The body goes out once for each hop, so "sent" stands twice, with the demand for a new
    // stream between. The data then shows "stream" and not "first".
    EXPECT_EQ(world.EventsOf(world.session->dataTaskWithRequest(streamed)),
              "sent, redirect 307, stream, sent, response 200, data, complete");
    EXPECT_EQ(world.ear->data, "POST stream");
}

TEST(StackRequests, TellHowFarAnUploadHasCome) {
    struct Ear : dulm::NSObject, dulm::NSURLConnectionDelegate {
        int reports = 0;
        int64_t sum = 0, total = 0, expected = 0;
        void didSendBodyData(const Connection&, int64_t now, int64_t t, int64_t e) override {
            ++reports;
            // Adds up the steps, while total and expected keep the last report. A sum of exactly
            // 3145728 means that no byte was reported twice or left out.
            sum += now;
            total = t;
            expected = e;
        }
    };
    constexpr int64_t size = 3 << 20;
    StackWorld world;
    const auto ear = dulm::make<Ear>();
    dulm::NSURLConnection::connectionWithRequest(RequestTo("https://a.test/", "POST", std::string(size, 'x')), ear);
    world.run(60s);
    EXPECT_GT(ear->reports, 5);
    EXPECT_EQ(ear->sum, size);
    EXPECT_EQ(ear->total, size);
    EXPECT_EQ(ear->expected, size);
}

// The numbers 0 to 19999 in a row make 88890 bytes, of which the first answer delivers at most
// 60000. As the text differs from place to place, a rest joined at the wrong offset would spoil
// the comparison at the end.
TEST(StackRequests, GoOnWithADownloadWhereItBrokeOff) {
    std::string content;
    for (int i = 0; i < 20000; ++i) content += std::to_string(i);
    size_t offset = 0;
    SessionInStack world([&](const ServerRequest& request) {
        ServerAnswer answer{.fields = {{"ETag", "\"a\""}, {"Accept-Ranges", "bytes"}}, .body = content};
        const std::string range = request.fields.value("Range").value_or("");
        if (range.empty()) {
            answer.breaksOffAfter = 60000;
            return answer;
        }
        // The digits start after the 6 characters of "bytes=", and atoi stops at the dash behind
        // them.
        offset = size_t(std::atoi(range.c_str() + strlen("bytes=")));
        answer.status = 206;
        // The last position is inclusive: from offset 50000 this gives "bytes 50000-88889/88890".
        answer.fields.emplace_back("Content-Range",
                                   dulm::format("bytes %d-%d/%d", int(offset), int(content.size()) - 1, int(content.size())));
        answer.body = content.substr(offset);
        return answer;
    });
    world.network->segmentSize = 10000;
    const auto first = world.session->downloadTaskWithRequest(RequestTo("https://a.test/"));
    world.EventsOf(first);
    const dulm::Value details = first->error().userInfo();
    // The error of the broken download carries the data for resuming it; without that there is
    // nothing to go on with, hence the assertion.
    const auto* note = details[dulm::NSURLSessionDownloadTaskResumeData].getIf<dulm::Data>();
    ASSERT_TRUE(note) << first->error().description();
    EXPECT_TRUE(world.EventsOf(world.session->downloadTaskWithResumeData(*note)).starts_with("resumed at "));
    // Stays 0 if the second request asks for no range, so this tells a resumed download from one
    // begun anew.
    EXPECT_GT(offset, 0U);
    EXPECT_EQ(world.ear->file, content);
}

}  // namespace
}  // namespace net
