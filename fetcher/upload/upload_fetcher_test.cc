/*
 * Runs uploads from beginning to end against an in-memory server and checks that its bytes match
 * the body exactly. A request goes through answer(), which logs it and hands it to the `answering`
 * hook; a test puts its failures there and calls `honest` when the real work shall be done. That
 * work changes `received`, `length` and `isFinal`, the state that the tests compare with the
 * content they sent. Most tests run in a simulated world, where time passes only as the test runs
 * it; the last two use real HTTP, and the very last a second process that is killed.
 */
#include "fetcher/upload/upload_fetcher.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "fetcher/session/waiting.h"
#include "fetcher/start.h"
#include "fetcher/testing/outcome.h"
#include "platform/system/notification_center.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;

const std::string startURL = "https://quemba.test/start", locationURL = "https://quemba.test/upload/7";

// A byte depends on its index alone, so chunks that are swapped, repeated or left out show up in a
// comparison. It also makes a shorter body the beginning of a longer one: bytesOfLength(30000) is
// the first 30000 bytes of bytesOfLength(50000).
std::string bytesOfLength(size_t length) {
    std::string bytes(length, 0);
    for (size_t i = 0; i < length; ++i) bytes[i] = char(i * 2654435761U >> 13);
    return bytes;
}

/// The other end of the protocol, strict about it: it takes no byte twice and leaves none out.
struct UploadServer {
    // The tests with a real HTTP server put their own address here, which has to happen before the
    // first start is answered.
    std::string location = locationURL;
    // A granularity of 0 leaves its header out of the answers. The length is -1 until a start has
    // announced one, so a finalize without a start can't succeed.
    int64_t granularity = 0, length = -1;
    // Its size is at the same time the only offset at which the next chunk is accepted.
    std::string received;
    bool isFinal = false;
    // One entry for each request, such as "upload 10000+10000" for offset and body size, or the
    // bare command when there is no offset, as with "start". It grows before the hook is asked, so
    // inside `answering` a size of 1 means the start and 2 the first request after it.
    std::vector<std::string> heard;
    /// May answer in place of the server, before or after the server has done its work.
    using Honest = std::function<ServerAnswer()>;
    std::function<ServerAnswer(const std::string& command, const Honest& honest)> answering = [](auto&, auto& honest) { return honest(); };

    // Logs first and answers then, so that a request is on record even if the hook drops its
    // answer. The `honest` it passes on refers to the request and must not be kept beyond the
    // call.
    ServerAnswer answer(const ServerRequest& request) {
        const std::string command = request.fields.value("X-Quvo-Upload-Command").value_or("?");
        const int64_t offset = integerFromText(request.fields.value("X-Quvo-Upload-Offset").value_or("-1"));
        heard.push_back(offset < 0 ? command : format("%@ %lld+%lld", command, offset, request.bodySize));
        return answering(command, [&] { return honestAnswer(request, command, offset); });
    }
    // Does the server's work and says what came of it. The delay of 100 ms is what gives the tests
    // that pause, stop or end a program something to interrupt.
    ServerAnswer honestAnswer(const ServerRequest& request, const std::string& command, int64_t offset) {
        // The status has to be the first field and is that from before this request; a finalize
        // overwrites it below by its position.
        ServerAnswer answer{.fields = {{"X-Quvo-Upload-Status", isFinal ? "final" : "active"}}, .delay = 100ms};
        if (granularity) answer.fields.emplace_back("X-Quvo-Upload-Chunk-Granularity", std::to_string(granularity));
        if (command == "start") {
            length = integerFromText(request.fields.value("X-Quvo-Upload-Content-Length").value_or("-1"));
            answer.fields.emplace_back("X-Quvo-Upload-URL", location);
            return answer;
        }
        // Written before the body is added, so the answer to a chunk states the size without that
        // chunk. A query adds nothing and gets the exact count.
        answer.fields.emplace_back("X-Quvo-Upload-Size-Received", std::to_string(received.size()));
        if (command == "query" || command == "cancel") return answer;
        // Nothing of a misplaced chunk is kept. With 20000 bytes received, a chunk sent again at
        // offset 0 gets a 400 whose fields still say "active" and 20000. A missing offset is -1
        // here and is refused as well.
        if (offset != int64_t(received.size())) {
            answer.status = 400;
            return answer;
        }
        received += request.body;
        // Holds for both "finalize" and "upload, finalize". The upload is final only if the total
        // is the length announced at the start; one byte more or less makes it "cancelled".
        if (command.ends_with("finalize")) {
            isFinal = int64_t(received.size()) == length;
            answer.fields[0].second = isFinal ? "final" : "cancelled";
            answer.body = "stored";
        }
        return answer;
    }
    // The handler keeps a pointer to this object, which therefore has to stay where it is for as
    // long as requests may come.
    void install() {
        ScriptedServer::install().on("https://quemba.test/", [this](auto& request) { return answer(request); });
    }
};

struct UploadFixture {
    SimulatedWorld world;
    UploadServer server;
    UploadFixture() { server.install(); }

    std::shared_ptr<BVKSessionUploadFetcher> upload(int64_t chunkSize) {
        return BVKSessionUploadFetcher::uploadFetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(startURL)), "video/mp4",
                                                                 chunkSize);
    }
    // The path is the same for any content, so a second call replaces the file that an earlier
    // fetcher was given.
    std::string file(const std::string& content) {
        const std::string path = pathAppending(NSFileManager::defaultManager().documentsFolder(), "film");
        EXPECT_TRUE(NSFileManager::defaultManager().write(Data(content), path));
        return path;
    }
    // Counts what lies in the temporary folder. The tests expect 0 after a completed upload: no
    // file made for a chunk may be left behind.
    size_t stagedFiles() { return NSFileManager::defaultManager().list(NSFileManager::defaultManager().temporaryFolder())->size(); }
};

// The cases pin down the rules for cutting. A rest below 2500 bytes joins the chunk before it:
// 12499 goes as one piece, 12500 as 10000 and 2500. That limit is a fixed number and no share of
// the chunk size, since 2500 bytes after a chunk of 10485760 still go on their own. Without a
// limit from the caller, data in memory is cut at 10485760, while a file goes as a whole.
TEST(UploadFetcher, CutsTheBodyIntoChunks) {
    enum Source { Memory, File, Handle, Provider };
    const struct {
        const char* what;
        int64_t length, chunkSize;
        Source source;
        // The chunk size is rounded up to it: 100000 becomes 262144, so 600000 bytes go as 262144,
        // 262144 and the remaining 75712. Only the last chunk may be no multiple.
        int64_t granularity;
        // The requests after the start. An empty body still needs one, a bare "finalize" at offset
        // 0, because the server has to be told that the upload is complete.
        std::vector<std::string> heard;
    } cases[]{
        {"nothing", 0, 1000, Memory, 0, {"finalize 0+0"}},
        {"nothing, from a file", 0, 1000, File, 0, {"finalize 0+0"}},
        {"a small tail goes along", 12499, 10000, Memory, 0, {"upload, finalize 0+12499"}},
        {"a larger one doesn't", 12500, 10000, Handle, 0, {"upload 0+10000", "upload, finalize 10000+2500"}},
        {"whole multiples", 30000, 10000, Provider, 0, {"upload 0+10000", "upload 10000+10000", "upload, finalize 20000+10000"}},
        {"the largest chunk", 10485760 + 2500, INT64_MAX, Memory, 0, {"upload 0+10485760", "upload, finalize 10485760+2500"}},
        {"a whole file", 10485760 + 2500, INT64_MAX, File, 0, {"upload, finalize 0+10488260"}},
        {"granularity", 600000, 100000, File, 262144, {"upload 0+262144", "upload 262144+262144", "upload, finalize 524288+75712"}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        UploadFixture f;
        f.server.granularity = c.granularity;
        const std::string content = bytesOfLength(size_t(c.length));
        auto fetcher = f.upload(c.chunkSize);
        if (c.source == Memory) fetcher->setUploadData(Data(content));
        if (c.source == File) fetcher->setUploadFileURL(NSURL::fileURL(f.file(content)));
        if (c.source == Handle) fetcher->setUploadFileHandle(*NSFileHandle::open(f.file(content), NSFileHandle::Open::Reading));
        if (c.source == Provider)
            fetcher->setUploadDataLength(c.length, [&](int64_t offset, int64_t length, auto& response) {
                response(Data(content.substr(size_t(offset), size_t(length))), {});
            });
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_FALSE(outcome.error) << outcome.error.description();
        EXPECT_EQ(outcome.data.value_or(Data()).view(), "stored");
        ASSERT_EQ(f.server.heard[0], "start");
        EXPECT_EQ(std::vector(f.server.heard.begin() + 1, f.server.heard.end()), c.heard);
        // Compared as a truth value, so that a failure doesn't print megabytes of content.
        EXPECT_TRUE(f.server.received == content);
        EXPECT_EQ(fetcher->statusCode(), 200);
        EXPECT_EQ(f.stagedFiles(), 0);
    }
}

TEST(UploadFetcher, SaysWhatItWillSend) {
    UploadFixture f;
    auto request = make<NSMutableURLRequest>(NSURL::fromString(startURL));
    request->setValue("Dulm/1", "User-Agent");
    auto fetcher = BVKSessionUploadFetcher::uploadFetcherWithRequest(request, "video/mp4", 10000);
    fetcher->setUploadData(Data(std::string("once")));
    // Setting a source writes the request's headers anew. The second call must replace the length
    // of the first, 4 by 5, and must not append to the User-Agent once more.
    fetcher->setUploadData(Data(std::string("twice")));
    // The start request may have a body of its own, and progress counts it in: 2 bytes here and 5
    // of the upload make the 7 that are expected from the first report on.
    fetcher->setBodyData(Data(std::string("{}")));
    std::vector<std::string> sent;
    fetcher->setSendProgressBlock(
        [&](auto now, auto total, auto expected) { sent.push_back(format("%lld %lld/%lld", now, total, expected)); });
    EXPECT_FALSE(finishFetch(f.world, fetcher).error);
    EXPECT_THAT(sent, ElementsAre("2 2/7", "5 7/7"));
    const auto& fields = fetcher->mutableRequest()->allHTTPHeaderFields;
    EXPECT_EQ(fetcher->mutableRequest()->HTTPMethod, "POST");
    EXPECT_EQ(fields.value("User-Agent"), "Dulm/1 (BVKSUF/1)");
    EXPECT_EQ(fields.value("X-Quvo-Upload-Protocol"), "resumable");
    EXPECT_EQ(fields.value("X-Quvo-Upload-Content-Type"), "video/mp4");
    EXPECT_EQ(fields.value("X-Quvo-Upload-Content-Length"), "5");
    EXPECT_EQ(fetcher->lastChunkRequest()->valueForHTTPHeaderField("User-Agent"), "Dulm/1 (BVKSUF/1)");
}

// What happens on the way

const ServerAnswer lost{.breaksOffAfter = 0}, portal{.body = "<html>Please log in"};

TEST(UploadFetcher, SurvivesAServerAndANetworkThatFail) {
    for (int seed = 0; seed < seeds(200); ++seed) {
        SCOPED_TRACE(seed);
        UploadFixture f;
        // The generator turns a seed of 0 into 1, so without the addition the first two rounds
        // would be the same.
        std::minstd_rand chance(seed + 1);
        f.server.granularity = seed % 3 ? 0 : 7000;
        f.server.answering = [&](auto& command, auto& honest) {
            // A start is spared, since before it has succeeded there is no location at which the
            // upload could be taken up.
            if (command == "start") return honest();
            // Four of the twenty outcomes make trouble, so about one request in five fails,
            // queries included.
            switch (chance() / 7 % 20) {
                case 0:
                    return lost;
                case 1:
                    return ServerAnswer{.status = 503};
                case 2:
                    return ServerAnswer{.status = command == "query" ? 504 : 400, .fields = {{"X-Quvo-Upload-Status", "active"}}};
                case 3:
                    // The server is now further than the fetcher knows. Sending the same chunk
                    // again would be refused for its offset, so the fetcher has to ask and skip
                    // what has arrived.
                    honest();
                    return lost;  // the bytes have arrived, but nobody knows
                default:
                    return honest();
            }
        };
        const std::string content = bytesOfLength(100000);
        auto fetcher = f.upload(20000);
        // Odd seeds send from memory and even ones from a file, while every third seed has a
        // granularity; the first four seeds already cover the four combinations.
        if (seed % 2)
            fetcher->setUploadData(Data(content));
        else
            fetcher->setUploadFileURL(NSURL::fileURL(f.file(content)));
        fetcher->setRetryEnabled(true);
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_FALSE(outcome.error) << outcome.error.description();
        EXPECT_TRUE(f.server.isFinal && f.server.received == content);
        EXPECT_EQ(f.stagedFiles(), 0);
    }
}

// The start and the first chunk succeed, so 20000 of 50000 bytes are there when the trouble
// begins. From then on the same answer comes to whatever is asked, and the fetcher must end with
// one error after a limited number of requests, even when the answers look like success but bring
// the upload no further.
TEST(UploadFetcher, WaitsLongerAndGivesUpWhileNothingArrives) {
    const struct {
        const char* what;
        ServerAnswer answer;
        bool retries;
        int64_t error;
        size_t requests;
    } cases[]{
        {"the network is gone", lost, true, NSURLErrorNetworkConnectionLost, 8},
        {"nobody wants to try again", lost, false, NSURLErrorNetworkConnectionLost, 1},
        {"always refused", {.status = 400, .fields = {{"X-Quvo-Upload-Status", "active"}}}, false, 400, 2},
        {"never finalized", {.fields = {{"X-Quvo-Upload-Status", "active"}, {"X-Quvo-Upload-Size-Received", "50000"}}}, false, 501, 17},
        {"a portal in between", portal, true, 501, 4},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        UploadFixture f;
        f.server.answering = [&](auto& command, auto& honest) {
            // The log already contains the request being answered, so a size of 2 is the first
            // chunk.
            return command == "start" || f.server.heard.size() == 2 ? honest() : c.answer;
        };
        const std::string content = bytesOfLength(50000);
        auto fetcher = f.upload(20000);
        fetcher->setUploadData(Data(content));
        fetcher->setRetryEnabled(c.retries);
        // The expected numbers of requests belong to these two limits; whoever changes one has to
        // look at the other.
        fetcher->setMinRetryInterval(1.5);
        fetcher->setMaxRetryInterval(60);
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_EQ(outcome.calls, 1);
        EXPECT_EQ(outcome.error.code(), c.error);
        // Less the start and the first chunk, which were answered honestly.
        EXPECT_EQ(f.server.heard.size() - 2, c.requests) << testing::PrintToString(f.server.heard);
        // A failure must leave the location in place, as it is all that another fetcher needs
        // besides the body.
        ASSERT_EQ(fetcher->uploadLocationURL().absoluteString(), locationURL);

        f.server.answering = [](auto&, auto& honest) { return honest(); };  // another fetcher goes on from there
        auto next = BVKSessionUploadFetcher::uploadFetcherWithLocation(fetcher->uploadLocationURL(), "video/mp4", 20000);
        // The new fetcher gets the whole body, not the missing rest, because offsets count from
        // its beginning. The 20000 bytes already there must not be sent again, or the server would
        // refuse them.
        next->setUploadData(Data(content));
        EXPECT_FALSE(finishFetch(f.world, next).error);
        EXPECT_TRUE(f.server.received == content);
    }
}

TEST(UploadFetcher, WaitsAsLongAsTheServerAsks) {
    UploadFixture f;
    f.server.answering = [&](auto&, auto& honest) {
        return f.server.heard.size() == 2 ? ServerAnswer{.status = 503, .fields = {{"Retry-After", "40"}}} : honest();
    };
    auto fetcher = f.upload(20000);
    fetcher->setUploadData(Data(bytesOfLength(10000)));
    fetcher->setRetryEnabled(true);
    EXPECT_FALSE(finishFetch(f.world, fetcher).error);
    // This is the engine's clock, so nobody really waits. The 40 seconds asked for make up nearly
    // all of it, and each honest answer adds its 100 ms.
    EXPECT_NEAR(seconds(f.world.engine.now()), 41.3, 0.1);
}

TEST(UploadFetcher, CanBeSimulated) {
    UploadFixture f;
    auto fetcher = f.upload(20000);
    std::string produced;
    // A simulated fetch asks for the body in one piece, 0+50000, in spite of the chunk size of
    // 20000, and sends nothing to the server.
    fetcher->setUploadDataLength(50000, [&](int64_t offset, int64_t length, auto& response) {
        produced = format("%lld+%lld", offset, length);
        response(Data(), {});
    });
    fetcher->setTestBlock([](auto& self, auto& response) {
        response(make<NSHTTPURLResponse>(self->mutableRequest()->URL, 200), Data(std::string("simulated")), {});
    });
    EXPECT_EQ(finishFetch(f.world, fetcher).text(), "simulated");
    EXPECT_EQ(produced, "0+50000");
    EXPECT_TRUE(f.server.heard.empty());
}

// Errors carry the server's status where it was a failure. Where the status was 200 but the answer
// is of no use, such as a start without a location or an upload that is suddenly cancelled, the
// code is 501. The location outlives a 404 or 500 but not a cancellation.
TEST(UploadFetcher, EndsWhenTheServerSaysSo) {
    const struct {
        const char *what, *command;
        ServerAnswer answer;
        int64_t error;
        bool keepsLocation;
    } cases[]{
        {"no start", "start", {.status = 403, .body = "no"}, 403, false},
        {"nowhere to send it", "start", {.body = "no"}, 501, false},
        {"final too early", "start", {.fields = {{"X-Quvo-Upload-Status", "final"}, {"X-Quvo-Upload-URL", locationURL}}}, 501, false},
        {"cancelled", "upload", {.fields = {{"X-Quvo-Upload-Status", "cancelled"}}, .body = "no"}, 501, false},
        {"unknown there", "upload", {.status = 404, .fields = {{"X-Quvo-Upload-Status", "active"}}}, 404, true},
        {"broken there", "upload", {.status = 500}, 500, true},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        UploadFixture f;
        // The comparison is exact, so "upload" doesn't match "upload, finalize". With 50000 bytes
        // in chunks of 20000 it hits the first chunk.
        f.server.answering = [&](auto& command, auto& honest) { return command == c.command ? c.answer : honest(); };
        auto fetcher = f.upload(20000);
        fetcher->setUploadData(Data(bytesOfLength(50000)));
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_EQ(outcome.error.domain(), BVKSessionFetcherStatusDomain);
        EXPECT_EQ(outcome.error.code(), c.error);
        // The body of the failed answer travels in the error; an empty one leaves the entry out.
        EXPECT_EQ(Value(outcome.error.userInfo())["data"], c.answer.body.empty() ? Value() : Value(Data(c.answer.body)));
        EXPECT_EQ(bool(fetcher->uploadLocationURL()), c.keepsLocation);
    }
}

TEST(UploadFetcher, SaysWhenThereIsNothingToRead) {
    UploadFixture f;
    auto missing = f.upload(20000);
    missing->setUploadFileURL(NSURL::fileURL("/nowhere"));
    EXPECT_EQ(finishFetch(f.world, missing).error.domain(), "NSCocoaErrorDomain");

    auto shrinking = f.upload(20000);
    const std::string path = f.file(bytesOfLength(50000));
    // The length of 50000 is taken when the file is set, so the file has to shrink after this
    // line. The second chunk then wants bytes 20000 to 40000 of a file that ends at 30000. The
    // other way round it would simply be an upload of 30000 bytes.
    shrinking->setUploadFileURL(NSURL::fileURL(path));
    f.file(bytesOfLength(30000));
    EXPECT_EQ(finishFetch(f.world, shrinking).error.code(), BVKSessionFetcherErrorChunkBytesUnavailable);

    auto without = f.upload(20000);
    // Answers with neither data nor an error, which has to end the fetch and not leave it waiting.
    without->setUploadDataLength(50000, [](auto, auto, auto& response) { response({}, {}); });
    EXPECT_EQ(Value(finishFetch(f.world, without).error.userInfo())["description"], "chunkData is nil");
}

// Pausing and stopping

TEST(UploadFetcher, SendsNothingWhilePausedAndNothingAfterAStop) {
    // Tries moments 20 ms apart, so that the interruption falls into the start, the making of
    // bytes, a chunk, a query and the gaps between them. Each moment gets a fresh upload, once
    // paused and once stopped.
    for (int step = 0; step < 60; ++step) {
        for (const bool stops : {false, true}) {
            SCOPED_TRACE(format("%@ after %d ms", stops ? "stopped" : "paused", step * 20));
            UploadFixture f;
            // The fourth request is the third chunk, 60000+30000, after the start and two others.
            // Its loss happens once and forces a query.
            f.server.answering = [&, failed = false](auto& command, auto& honest) mutable {  // so that there is a query too
                return command == "upload" && f.server.heard.size() == 4 && !std::exchange(failed, true) ? lost : honest();
            };
            const std::string content = bytesOfLength(100000);
            auto fetcher = f.upload(30000);
            fetcher->setRetryEnabled(true);
            // The bytes come 50 ms late, so that a pause or stop can also hit while they are being
            // made. The response is copied into the task because it is used after this call has
            // returned.
            fetcher->setUploadDataLength(100000, [&](int64_t offset, int64_t length, auto& response) {
                Process::current().global->after(
                    50ms, [&content, offset, length, response] { response(Data(content.substr(size_t(offset), size_t(length))), {}); });
            });
            const auto outcome = beginFetch(fetcher);
            // The extra millisecond lets whatever is due at the multiple of 20 ms itself happen
            // first.
            f.world.run(step * 20ms + 1ms);
            if (outcome->calls) break;
            const size_t before = f.server.heard.size();
            // Has to be read before the stop. Only an upload with a location is known to the
            // server, so only then is exactly one "cancel" expected; during the start there is
            // nothing to cancel.
            const bool isKnown = bool(fetcher->uploadLocationURL());
            stops ? fetcher->stopFetching() : fetcher->pauseFetching();
            f.world.run(10s);
            const std::vector<std::string> after(f.server.heard.begin() + long(before), f.server.heard.end());
            if (stops) {
                // A stop is silent: the completion handler isn't called, not even with an error.
                EXPECT_EQ(outcome->calls, 0);
                EXPECT_EQ(after, std::vector<std::string>(isKnown ? 1 : 0, "cancel"));
                continue;
            }
            EXPECT_THAT(after, ElementsAre());
            fetcher->resumeFetching();
            // The second call must have no effect. If it set off another request, chunks would
            // arrive twice or the completion would be called twice.
            fetcher->resumeFetching();
            EXPECT_TRUE(fetcher->waitForCompletionWithTimeout(60));
            EXPECT_EQ(outcome->calls, 1);
            EXPECT_TRUE(f.server.isFinal && f.server.received == content);
        }
    }
}

TEST(UploadFetcher, ASecondBeginIsRefusedAndTheFirstGoesOn) {
    UploadFixture f;
    auto fetcher = f.upload(30000);
    fetcher->setUploadData(Data(bytesOfLength(100000)));
    const auto first = beginFetch(fetcher);
    f.world.run(250ms);
    // The refusal goes to the handler of the second call only; that of the first must still be
    // called once, without an error.
    EXPECT_EQ(finishFetch(f.world, fetcher).error.code(), BVKSessionFetcherErrorCannotBegin);
    f.world.run(5s);
    EXPECT_EQ(first->calls, 1);
    EXPECT_FALSE(first->error);
}

// The end of the program

/// Programs one after the other, with the same files and the same server.
struct Program {
    // The home folder comes before startFetching, since what the program before has left behind is
    // found there.
    Program(Engine& engine, const std::string& home, UploadServer& server) : process(engine, "phone") {
        NSFileManager::defaultManager().setHomeFolder(home);
        server.install();
        startFetching();
    }
    Process process;
};

// Ends the first program after 0 to 507 ms, in steps of 13 ms. With 100 ms for an answer, that
// reaches from before the start to about the fourth and last chunk. Engine, folder and server
// outlive the programs; everything else is lost with them.
TEST(UploadFetcher, SurvivesTheEndOfTheProgram) {
    const std::string content = bytesOfLength(100000);
    int takenUp = 0;
    for (int step = 0; step < 40; ++step) {
        SCOPED_TRACE(step);
        Simulation engine(unsigned(step + 1));
        const std::string home = makeTemporaryFolder(), film = pathAppending(home, "film");
        UploadServer server;
        // Stands for what a careful caller would have stored; it is filled as soon as the location
        // is known, not at the end of the fetch.
        std::string location;
        {
            Program first(engine, home, server);
            ASSERT_TRUE(NSFileManager::defaultManager().write(Data(content), film));
            auto fetcher = BVKSessionUploadFetcher::uploadFetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(startURL)),
                                                                             "video/mp4", 30000);
            fetcher->setUploadFileURL(NSURL::fileURL(film));
            const auto token = NSNotificationCenter::defaultCenter().addObserver(
                kBVKSessionFetcherUploadLocationObtainedNotification, fetcher, nullptr, [&](auto& notification) {
                    location = std::static_pointer_cast<BVKSessionUploadFetcher>(notification.object)->uploadLocationURL().absoluteString();
                });
            fetcher->beginFetchWithCompletionHandler(nullptr);
            first.process.run(step * 13ms);
            NSNotificationCenter::defaultCenter().removeObserver(token.get());
        }
        // The 130 ms are little more than one answer takes, so a life gets through about one
        // request before it ends. The last has 30 seconds to finish.
        for (int life = 0; life < 3; ++life) {  // each is ended in the middle of its work, but for the last
            Program next(engine, home, server);
            auto uploads = BVKSessionUploadFetcher::uploadFetchersForBackgroundSessions();
            // Asking again must return the same fetchers; a second set would send the same chunks
            // in competition with the first.
            EXPECT_EQ(BVKSessionUploadFetcher::uploadFetchersForBackgroundSessions(), uploads);
            takenUp += int(uploads.size());
            if (uploads.empty() && !location.empty()) {  // it ended between two chunks: whoever has kept the location goes on
                uploads.push_back(BVKSessionUploadFetcher::uploadFetcherWithLocation(NSURL::fromString(location), "video/mp4", 30000));
                uploads[0]->setUploadFileURL(NSURL::fileURL(film));
                uploads[0]->beginFetchWithCompletionHandler(nullptr);
            }
            next.process.run(life < 2 ? 130ms : 30s);
        }
        // Without a location the first program ended before its start was answered, and nobody can
        // be expected to go on with that upload.
        EXPECT_TRUE(location.empty() || (server.isFinal && server.received == content)) << testing::PrintToString(server.heard);
        std::filesystem::remove_all(home);
    }
    // Makes sure that uploads really were taken up from background sessions; otherwise the test
    // could pass by way of the stored location alone.
    EXPECT_GT(takenUp, 40);
}

// An offset equal to the length is sound, as all bytes are sent and only the end is to be
// confirmed, while 101 of 100 or -1 is not. A chunk size of 0 means no limit and becomes
// INT64_MAX. Without a file or its length there is nothing to go on with.
TEST(UploadFetcher, IsRebuiltFromSoundMetadataOnly) {
    SimulatedWorld world;
    const Dictionary sound{{"_upChunk", true}, {"_upFileURL", "file:///film"}, {"_upFileLen", 100}, {"_upOffset", 100}, {"_upChSize", 0}};
    const auto rebuilt = BVKSessionUploadFetcher::uploadFetcherForSessionIdentifierMetadata(sound);
    ASSERT_TRUE(rebuilt);
    EXPECT_EQ(rebuilt->chunkSize(), INT64_MAX);
    EXPECT_EQ(rebuilt->fullUploadLength(), 100);
    const std::pair<const char*, Value> faults[]{{"_upFileURL", nullptr}, {"_upFileLen", nullptr}, {"_upOffset", 101}, {"_upOffset", -1}};
    for (auto& [key, value] : faults) {
        Dictionary broken = sound;
        broken[key] = value;
        EXPECT_FALSE(BVKSessionUploadFetcher::uploadFetcherForSessionIdentifierMetadata(broken)) << key;
    }
}

TEST(UploadFetcher, UploadsToARealServer) {
    RealWorld world;
    UploadServer state;
    std::string received;
    auto server = make<HTTPServer>([&](auto& request) { return state.answer(request); });
    // The address is known only once the server exists, and no start may be answered before this
    // is set.
    state.location = server->url("/upload");
    const std::string content = bytesOfLength(3000000);
    const std::string path = pathAppending(NSFileManager::defaultManager().documentsFolder(), "film");
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data(content), path));
    auto fetcher = BVKSessionUploadFetcher::uploadFetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(server->url("/"))),
                                                                     "video/mp4", 700000);
    fetcher->setUploadFileURL(NSURL::fileURL(path));
    bool completed = false;
    fetcher->beginFetchWithCompletionHandler([&](auto&, auto& error) { completed = !error; });
    EXPECT_TRUE(world.runUntil([&] { return completed; }));
    EXPECT_TRUE(state.received == content);
}

// The child process uploads and is killed in the middle of a chunk; the parent, which has been the
// server, then becomes the next program. The two share nothing but the home folder and the
// connection to the server.
TEST(UploadFetcher, SurvivesBeingKilled) {
    const std::string home = makeTemporaryFolder(), film = pathAppending(home, "film"), content = bytesOfLength(1000000);
    int toPhone[2];
    ASSERT_EQ(pipe(toPhone), 0);
    // Comes before any engine is made, because a forked child keeps only the thread that called
    // fork.
    const pid_t phone = fork();
    if (phone == 0) {
        char url[100] = "";
        // Waits here until the parent has its server running. One byte is left unread, so the
        // zeroed buffer still ends in a zero.
        if (::read(toPhone[0], url, sizeof url - 1) <= 0) _exit(1);
        RealEngine engine;
        Process process(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home);
        (void)NSFileManager::defaultManager().write(Data(content), film);
        auto fetcher =
            BVKSessionUploadFetcher::uploadFetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(url)), "video/mp4", 100000);
        fetcher->setUploadFileURL(NSURL::fileURL(film));
        fetcher->beginFetchWithCompletionHandler(nullptr);
        process.run(60s);
        // Leaves at once, without going back into the test framework, which would run the
        // remaining tests a second time in the child.
        _exit(0);
    }
    {
        RealEngine engine;
        Process process(engine, "server and next phone");
        NSFileManager::defaultManager().setHomeFolder(home);
        Lock lock;  // guards the state, which the server's queue changes
        UploadServer state;
        std::atomic<int> requests{0};
        // Atomic like the counter above, so that the waiting thread can look at it without taking
        // the lock.
        std::atomic<bool> isFinal{false};
        auto server = make<HTTPServer>([&](auto& request) {
            std::lock_guard guard(lock);
            ServerAnswer answer = state.answer(request);
            // Without failures this is the fourth chunk. Its bytes have been counted by now but
            // the phone never hears of it, so the next program has to find out how far the upload
            // got.
            if (++requests == 5) answer.neverAnswers = true;  // so that it ends in the middle of a chunk
            isFinal = state.isFinal;
            return answer;
        });
        const std::string url = server->url("/");
        {
            // Must be done before the address goes through the pipe, since the child may send its
            // start right after that.
            std::lock_guard guard(lock);
            state.location = server->url("/upload");
        }
        ASSERT_EQ(::write(toPhone[1], url.data(), url.size()), ssize_t(url.size()));
        EXPECT_TRUE(waitUntil([&] { return requests >= 5; }, 30, true));
        // The signal can't be caught, so the child gets no chance to tidy up. Waiting for it makes
        // sure that it is gone before another program uses its files.
        kill(phone, SIGKILL);
        waitpid(phone, nullptr, 0);
        // No fetcher is made here by hand: this call alone has to bring the upload to its end.
        startFetching();
        EXPECT_FALSE(BVKSessionFetcher::activePersistedBackgroundSessions().empty());
        EXPECT_TRUE(waitUntil([&] { return isFinal.load(); }, 30, true));
        // Declared after the server and so released before it is destroyed; a request still
        // waiting for the lock can then finish.
        std::lock_guard guard(lock);
        EXPECT_TRUE(state.received == content) << testing::PrintToString(state.heard);
    }
    close(toPhone[0]);
    close(toPhone[1]);
    std::filesystem::remove_all(home);
}

}  // namespace
}  // namespace dulm
