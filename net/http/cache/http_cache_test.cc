/*
 * Drives HttpCache from outside through CachedFetch, against a scripted server and disk that
 * CacheFixture holds. Typically a case stores a response by a first fetch, changes the server, the
 * clock or the disk, and fetches again. It then compares the Outcome, which is the status and the
 * body, with an error's name behind it or alone, and the requests that reached the server since
 * TakeRequests was last called. LOAD_ONLY_FROM_CACHE serves as a probe for what is stored.
 * AskAtRandom instead mixes such events by chance and checks that no finished answer is put
 * together from different versions.
 */
#include <gmock/gmock.h>

#include <random>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/http/cache/testing/cache_fixture.h"
#include "net/http/testing/http_world.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using Requests = std::vector<std::string>;

TEST(HttpCache, AnswersTheSecondTimeWithoutTheNetwork) {
    for (const bool answers_late : {false, true}) {
        CacheFixture world;
        world.script.answers_late = answers_late;
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
        CachedFetch second(world);
        EXPECT_EQ(second.Outcome(), "200 0123456789");
        EXPECT_TRUE(second.transaction->Response()->from_cache);
        EXPECT_EQ(second.Read(4), "");  // also after the end
        EXPECT_EQ(world.TakeRequests(), Requests{"GET"});
    }
}

TEST(HttpCache, ValidatesWhatIsOld) {
    // Each row's response needs a validation after two minutes, since 120 seconds exceed
    // max-age=60 and no-cache asks for one in any case. What goes back to the server are the
    // validators that were stored: the ETag, the date, both, or with neither a plain GET for
    // everything.
    const struct {
        const char *etag, *headers, *request;
    } cases[] = {
        {"\"1\"", "Cache-Control: max-age=60", "GET If-None-Match"},
        {"\"1\"", "Cache-Control: no-cache\nLast-Modified: Sun, 31 Dec 2000 00:00:00 GMT", "GET If-None-Match If-Modified-Since"},
        {"", "Cache-Control: no-cache\nLast-Modified: Sun, 31 Dec 2000 00:00:00 GMT", "GET If-Modified-Since"},
        {"", "Cache-Control: no-cache", "GET"},
    };
    for (const auto& one : cases) {
        CacheFixture world;
        world.server.etag = one.etag;
        world.server.headers = one.headers;
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
        world.run(2min);
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
        EXPECT_THAT(world.TakeRequests(), ElementsAre("GET", one.request));

        // Now the old validator meets a changed resource. The request is the same as before, but
        // the new body replaces the stored one, and with max-age=600 the second fetch needs no
        // request: one request for two fetches.
        world.run(2min);
        world.server.body = "new";
        world.server.etag = "\"2\"";
        world.server.headers = "Cache-Control: max-age=600";
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 new");
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 new");
        EXPECT_THAT(world.TakeRequests(), ElementsAre(one.request));
    }
}

TEST(HttpCache, DoesWhatLoadFlagsAndHeadersAsk) {
    // Each row meets a cache that holds the whole response. no-cache fetches anew and wins over
    // max-age=0, which only validates. Where the network may be used, a validator of the caller
    // goes to the server: "1" matches and gives him the bare 304, "0" doesn't and gives the body.
    // HEAD is answered from the GET's entry without a body.
    const struct {
        CachedFetch::Headers headers;
        int load_flags;
        const char* method;
        std::string outcome;
        Requests requests;
    } cases[] = {
        {{}, LOAD_VALIDATE_CACHE, "GET", "200 0123456789", {"GET If-None-Match"}},
        {{}, LOAD_BYPASS_CACHE, "GET", "200 0123456789", {"GET"}},
        {{}, LOAD_DISABLE_CACHE, "GET", "200 0123456789", {"GET"}},
        {{}, LOAD_ONLY_FROM_CACHE, "GET", "200 0123456789", {}},
        {{}, 0, "HEAD", "200 ", {}},
        {{}, 0, "OPTIONS", "200 0123456789", {"OPTIONS"}},
        {{{"Cache-Control", "max-age=0, no-cache"}}, 0, "GET", "200 0123456789", {"GET"}},
        {{{"Cache-Control", "Max-Age=0"}}, 0, "GET", "200 0123456789", {"GET If-None-Match"}},
        {{{"Pragma", "no-cache"}}, 0, "GET", "200 0123456789", {"GET"}},
        {{{"If-Match", "x"}}, 0, "GET", "200 0123456789", {"GET"}},
        // The caller has something himself.
        {{{"If-None-Match", "\"1\""}}, 0, "GET", "304 ", {"GET If-None-Match"}},
        {{{"If-None-Match", "\"0\""}}, 0, "GET", "200 0123456789", {"GET If-None-Match"}},
        {{{"If-None-Match", "\"1\""}}, LOAD_ONLY_FROM_CACHE, "GET", "ERR_CACHE_MISS", {}},
        {{{"If-None-Match", ""}}, 0, "GET", "200 0123456789", {"GET If-None-Match"}},
        {{{"If-None-Match", "\"0\""}, {"Range", "bytes=1-2"}}, 0, "GET", "206 12", {"GET bytes=1-2 If-None-Match"}},
    };
    for (const auto& one : cases) {
        CacheFixture world;
        CachedFetch(world).Outcome();
        world.TakeRequests();
        EXPECT_EQ(CachedFetch(world, one.headers, one.load_flags, one.method).Outcome(), one.outcome);
        EXPECT_EQ(world.TakeRequests(), one.requests) << one.load_flags << one.method << (one.headers.empty() ? "" : one.headers[0].name);
        // Nothing of that has spoiled the entry.
        EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "200 0123456789");
    }
    CacheFixture world;
    EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "ERR_CACHE_MISS");
}

TEST(HttpCache, AnEmptyPageHasNoEnd) {
    CacheFixture world;
    world.server.body = "";
    CachedFetch(world).Outcome();
    // Of no bytes there are no last five, so the answer is the whole empty page with 200 and
    // neither a 206 nor a 416.
    EXPECT_EQ(CachedFetch(world, {{"Range", "bytes=-5"}}).Outcome(), "200 ");
    EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "200 ");
}

TEST(HttpCache, StoresNothingThatMustNotBe) {
    // Changes the server before the first fetch and then probes the cache. The call that changes
    // nothing proves that the probe can say true; without it the three EXPECT_FALSE would also
    // hold for a cache that stores nothing at all.
    const auto is_stored_after = [](const std::function<void(ResourceServer&)>& change) {
        CacheFixture world;
        change(world.server);
        CachedFetch(world).Outcome();
        return CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome() != "ERR_CACHE_MISS";
    };
    EXPECT_TRUE(is_stored_after([](ResourceServer&) {}));
    EXPECT_FALSE(is_stored_after([](ResourceServer& server) { server.headers = "Cache-Control: private, no-store"; }));
    EXPECT_FALSE(is_stored_after([](ResourceServer& server) { server.ssl_info.cert_status = CERT_STATUS_REVOKED; }));
    EXPECT_FALSE(is_stored_after([](ResourceServer& server) { server.error = ERR_CONNECTION_RESET; }));

    // What is said later counts, too.
    CacheFixture world;
    CachedFetch(world).Outcome();
    world.server.headers = "Cache-Control: no-store";
    EXPECT_EQ(CachedFetch(world, {}, LOAD_VALIDATE_CACHE).Outcome(), "200 0123456789");
    EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "ERR_CACHE_MISS");
}

TEST(HttpCache, ForgetsWhatARequestHasChanged) {
    // Success and redirection, such as 204 or 303, drop the stored page, while an error such as
    // 409 or 500 keeps it. OPTIONS changes nothing and keeps it even with 200. The last row shows
    // that a POST with LOAD_DISABLE_CACHE drops it, too.
    const struct {
        const char* method;
        int status;
        bool is_kept;
        bool has_body = true;
        int load_flags = 0;
    } cases[] = {{"POST", 200, false},   {"POST", 500, true},
                 {"PUT", 204, false},    {"PUT", 200, false, false},
                 {"PATCH", 200, false},  {"PATCH", 409, true},
                 {"DELETE", 200, false}, {"DELETE", 403, true},
                 {"OPTIONS", 200, true}, {"POST", 303, false, true, LOAD_DISABLE_CACHE}};
    for (const auto& one : cases) {
        for (const bool is_being_loaded : {false, true}) {
            SCOPED_TRACE(one.method + std::to_string(one.status) + std::to_string(is_being_loaded));
            CacheFixture world;
            CachedFetch load(world);
            load.Finish();
            // Ten bytes fit into the first read; the second one reaches the end, which completes
            // the entry. When is_being_loaded is set, both come only after the change, and the
            // loader must still get its whole body.
            if (!is_being_loaded) load.Read(100), load.Read(100);
            world.server.answer_otherwise = [&](const HttpRequestInfo&) {
                return ScriptedReply{"HTTP/1.1 " + std::to_string(one.status) + " So", ""};
            };
            ChunkedUpload upload({"x"});
            CachedFetch change(world, {}, one.load_flags, one.method);
            if (one.has_body) change.request.upload_data_stream = &upload;
            EXPECT_EQ(change.Outcome(), std::to_string(one.status) + " ");
            if (is_being_loaded) { EXPECT_EQ(load.Read(100) + load.Read(100), "0123456789"); }
            EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), one.is_kept ? "200 0123456789" : "ERR_CACHE_MISS");
        }
    }
}

/// Such as the pages of somebody who signs out.
TEST(HttpCache, NobodyFindsWhatWasUnderWayWhenItWasEmptied) {
    // Odd i starts with ada's page stored, and i / 2 puts 0 to 14 tasks between the start of
    // before and the emptying: i = 7 means stored, three tasks. So the emptying meets the old
    // request at many different stages.
    for (int i = 0; i < 30; ++i) {
        const bool was_stored = i % 2;
        const int tasks_between = i / 2;
        SCOPED_TRACE(std::to_string(was_stored) + " " + std::to_string(tasks_between));
        CacheFixture world;
        world.server.answer_otherwise = [](const HttpRequestInfo& request) {
            std::string who;
            request.extra_headers.FindHeaderValue("Cookie", who);
            return ScriptedReply{"HTTP/1.1 200 OK\nCache-Control: max-age=60", who};
        };
        // DoomAllEntries uses the back end without asking for one, so it must exist before.
        Await(world, [&](CompletionCallback callback) { return world.cache->ObtainBackend(callback); });
        if (was_stored) CachedFetch(world, {{"Cookie", "ada"}}).Outcome();

        CachedFetch before(world, {{"Cookie", "ada"}}, LOAD_VALIDATE_CACHE), after(world, {{"Cookie", "ben"}});
        int emptied = ERR_IO_PENDING;
        // Posts itself anew until the count has run down: with 3 it goes through three tasks, then
        // empties the cache and begins after in the same task, without waiting for the emptying to
        // be reported.
        std::function<void(int)> empty_after = [&](int tasks) {
            if (tasks > 0) {
                GetCurrentThreadTaskRunner()->PostTask([&, tasks] { empty_after(tasks - 1); });
            } else {
                world.cache->DoomAllEntries([&](int result) { emptied = result; });
                after.Begin();
            }
        };
        before.Begin();
        empty_after(tasks_between);
        EXPECT_EQ(before.Outcome(), "200 ada");
        ASSERT_TRUE(world.runUntil([&] { return after.has_begun; }, 1s));
        EXPECT_EQ(after.Outcome(), "200 ben");
        EXPECT_EQ(emptied, OK);
        EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "200 ben");
    }
}

TEST(HttpCache, StoresTheAnswerAndNotTheQuestion) {
    CacheFixture world;
    bool is_signed_in = false;
    world.server.answer_otherwise = [&](const HttpRequestInfo&) -> std::optional<ScriptedReply> {
        if (is_signed_in) return std::nullopt;
        return ScriptedReply{"HTTP/1.1 401 Who?\nWWW-Authenticate: Basic realm=r", "no"};
    };
    EXPECT_EQ(CachedFetch(world).Outcome(), "401 no");
    CachedFetch fetch(world);
    fetch.Finish();
    EXPECT_EQ(fetch.code(), 401);
    // From here on the server answers normally. The retry runs on the same transaction, and its
    // result goes into fetch.result so that Outcome carries on from it. The 200 must then be what
    // is stored, not the 401.
    is_signed_in = true;
    fetch.result = Await(world, [&](CompletionCallback callback) { return fetch.transaction->RetryWithCredentials({}, callback); });
    EXPECT_EQ(fetch.Outcome(), "200 0123456789");
    EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "200 0123456789");
}

TEST(HttpCache, LetsOneWriteAndManyRead) {
    CacheFixture world;
    std::vector<std::unique_ptr<CachedFetch>> fetches;
    for (int i = 0; i < 5; ++i) {
        fetches.push_back(std::make_unique<CachedFetch>(world));
        fetches.back()->Begin();
    }
    for (const auto& fetch : fetches) EXPECT_EQ(fetch->Outcome(), "200 0123456789");
    EXPECT_LT(world.TakeRequests().size(), 3u);

    // The first gives up, and leaves nothing to those behind it.
    world.run(2min);
    world.server.etag = "";  // so that a part is of no use
    world.server.body = "another";
    fetches.clear();
    for (int i = 0; i < 3; ++i) fetches.push_back(std::make_unique<CachedFetch>(world));
    EXPECT_TRUE(fetches[0]->Finish());
    EXPECT_EQ(fetches[0]->Read(3), "ano");
    for (int i = 1; i < 3; ++i) fetches[size_t(i)]->Begin();
    world.run(1s);
    EXPECT_EQ(fetches[1]->transaction->CurrentLoadState(), LoadState::WAITING_FOR_RESPONSE);  // as the writer
    // A writer that goes away after three of seven bytes, with no ETag to resume by, leaves an
    // entry nobody can use. OnProcessPendingQueue then gives ERR_CACHE_RACE to all who wait in one
    // go, which is why two plain GETs follow.
    fetches[0] = nullptr;
    EXPECT_EQ(fetches[2]->Outcome(), "200 another");
    EXPECT_EQ(fetches[1]->Outcome(), "200 another");
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET If-None-Match", "GET", "GET"));  // both began again at once, and one can write
}

TEST(HttpCache, WaitsForItsTurnOnlySoLong) {
    CacheFixture world;
    CachedFetch writer(world), waiter(world), hurry(world, {{"Range", "bytes=1-2"}});
    // Finish stops before the body is read, so the writer keeps the entry. The waiter gives up
    // after 20 seconds and sends the second GET itself, and hurry, which asks after the writer is
    // done, is served from the cache.
    writer.Finish();
    const TimeTicks start = TimeTicks::Now();
    waiter.Finish();
    EXPECT_EQ((TimeTicks::Now() - start).InSeconds(), 20);
    EXPECT_EQ(waiter.Outcome(), "200 0123456789");
    EXPECT_EQ(writer.Outcome(), "200 0123456789");
    EXPECT_EQ(hurry.Outcome(), "206 12");
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET", "GET"));
}

TEST(HttpCache, GoesOnWithoutItsDisk) {
    // Eleven operations, two starting points and two kinds of request make 44 rounds. With
    // fails_from_the_start false, bytes 4-5 and then the wanted response are fetched first, so the
    // failure strikes a cache that holds data.
    for (const char* operation : {"init", "open", "create", "doom", "read 0", "read 1", "write 0", "write 1", "write 2", "sparse", "ready"})
        for (const bool fails_from_the_start : {true, false})
            for (const bool wants_part : {false, true}) {
                SCOPED_TRACE(operation + std::to_string(fails_from_the_start) + std::to_string(wants_part));
                CacheFixture world;
                const std::string expected = wants_part ? "206 234567" : "200 0123456789";
                const CachedFetch::Headers headers = wants_part ? CachedFetch::Headers{{"Range", "bytes=2-7"}} : CachedFetch::Headers();
                if (!fails_from_the_start) {
                    EXPECT_EQ(CachedFetch(world, {{"Range", "bytes=4-5"}}).Outcome(), "206 45");
                    EXPECT_EQ(CachedFetch(world, headers).Outcome(), expected);
                }
                world.script.failures[operation] = ERR_FAILED;
                // What breaks in the middle of a stored body is an error. But the next try goes to the network.
                bool may_break = true;
                // may_break forgives one broken answer at a time: broken, good, broken, good
                // passes, and two broken ones in a row fail. The two minutes between the tries are
                // longer than kPauseAfterFailure, so a back end that couldn't be made may be tried
                // again.
                for (int i = 0; i < 4; ++i) {
                    const std::string outcome = CachedFetch(world, headers).Outcome();
                    const bool broke = outcome.find("ERR_CACHE_READ_FAILURE") != outcome.npos;
                    EXPECT_EQ(broke && may_break ? expected : outcome, expected);
                    may_break = !broke;
                    world.run(2min);
                }
            }
}

TEST(HttpCache, FetchesOnlyThePartsThatItLacks) {
    CacheFixture world;
    std::string& body = world.server.body = "";
    // Makes 37,780 digits, so 1000000- begins behind the end and gets 416, and -100 means bytes
    // 37680 to 37779.
    for (int i = 0; i < 10'000; ++i) body += std::to_string(i % 7'919);
    const auto fetch = [&](const char* range) {
        CachedFetch one(world);
        if (range) one.request.extra_headers.PutHeader("Range", std::string("bytes=") + range);
        const std::string outcome = one.Outcome(10'000);
        EXPECT_EQ(one.ContentLength(), int64_t(outcome.size()) - 4);
        return outcome;
    };
    EXPECT_EQ(fetch("4096-8191"), "206 " + body.substr(4'096, 4'096));
    EXPECT_EQ(fetch("4100-4199"), "206 " + body.substr(4'100, 100));
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET bytes=4096-8191"));
    // 4096 to 8191 are stored, so only the gaps on both sides are fetched. If-Range makes sure
    // that they fit what is there.
    EXPECT_EQ(fetch("0-12287"), "206 " + body.substr(0, 12'288));
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET bytes=0-4095 If-Range", "GET bytes=8192-12287 If-Range"));
    EXPECT_EQ(fetch("1000000-"), "416 ");
    EXPECT_EQ(fetch("-100"), "206 " + body.substr(body.size() - 100));
    world.TakeRequests();

    // The resource changes between two parts of one answer, which can't be put together then.
    world.server.etag = "\"2\"";
    // Bytes 0 to 12287 are stored from the old version. They are already given out when the
    // request for the rest meets the new one, so the answer can only end in an error. It doesn't
    // go through fetch, whose length check would count the error's name as body.
    const std::string old = std::exchange(body, std::string(30'000, 'x'));
    const std::string torn = CachedFetch(world, {{"Range", "bytes=0-19999"}}).Outcome(10'000);
    EXPECT_EQ(torn, "206 " + old.substr(0, 12'288) + " ERR_CACHE_READ_FAILURE");
    EXPECT_EQ(fetch("0-19999"), "206 " + body.substr(0, 20'000));
    world.TakeRequests();
    EXPECT_EQ(fetch(nullptr), "200 " + body);
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET bytes=20000-29999 If-Range"));
}

/// Ends a request after four bytes of ten.
void BreakOff(CacheFixture& world, int load_flags = 0) {
    // fetch is destroyed at the end with six bytes unread, which leaves a truncated entry behind.
    CachedFetch fetch(world, {}, load_flags);
    fetch.Finish();
    EXPECT_EQ(fetch.Read(4), "0123");
}

TEST(HttpCache, ResumesWhatWasBrokenOff) {
    // The rest isn't asked for at once: 4-4 with If-Range first asks for a single byte to learn
    // whether the resource is unchanged, and then 4-9 brings what is missing. If it has changed,
    // the first request already returns the whole new body, and one is enough.
    const struct {
        std::function<void(ResourceServer&)> change;
        std::string outcome;
        Requests requests;
    } cases[] = {
        {[](auto&) {}, "200 0123456789", {"GET bytes=4-4 If-Range", "GET bytes=4-9 If-Range"}},
        {[](ResourceServer& server) {
             server = {"new", "\"2\""};
         },
         "200 new",
         {"GET bytes=4-4 If-Range"}},
        {[](ResourceServer& server) { server.error = ERR_CONNECTION_RESET; }, "ERR_CONNECTION_RESET", {"GET bytes=4-4 If-Range"}},
    };
    for (const auto& [change, outcome, requests] : cases) {
        CacheFixture world;
        BreakOff(world);
        EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "ERR_CACHE_MISS");
        world.TakeRequests();
        change(world.server);
        EXPECT_EQ(CachedFetch(world).Outcome(), outcome);
        EXPECT_EQ(world.TakeRequests(), requests);
        world.server.error = OK;
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 " + world.server.body);
        EXPECT_EQ(CachedFetch(world, {}, LOAD_ONLY_FROM_CACHE).Outcome(), "200 " + world.server.body);
    }
    // Parts of a response without a strong validator may not fit together.
    CacheFixture world;
    // W/ marks a weak validator, which If-Range may not use, so the four bytes are of no use and a
    // plain GET fetches all.
    world.server.etag = "W/\"1\"";
    BreakOff(world);
    world.TakeRequests();
    EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET"));
}

TEST(HttpCache, KnowsAfterAPrefetchWhatWasBrokenOff) {
    CacheFixture world;
    BreakOff(world, LOAD_PREFETCH);
    world.server.error = ERR_INTERNET_DISCONNECTED;
    EXPECT_EQ(CachedFetch(world).Outcome(), "ERR_INTERNET_DISCONNECTED");
    world.server.error = OK;
    EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
}

TEST(HttpCache, UsesAPrefetchOnceWithoutAsking) {
    // no-cache would call for a validation each time. A prefetched response is exempt once while
    // it is young: after 4 minutes no request is sent, after 6 there is one. Either way the fetch
    // after that validates.
    for (const auto& [minutes, requests] : {std::pair(4, Requests{}), std::pair(6, Requests{"GET If-None-Match"})}) {
        CacheFixture world;
        world.server.headers = "Cache-Control: no-cache";
        CachedFetch(world, {}, LOAD_PREFETCH).Outcome();
        world.run(std::chrono::minutes(minutes));
        world.TakeRequests();
        EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
        EXPECT_EQ(world.TakeRequests(), requests);
        CachedFetch(world).Outcome();
        EXPECT_THAT(world.TakeRequests(), ElementsAre("GET If-None-Match"));
    }
}

TEST(HttpCache, GivesAResponseOnlyToRequestsLikeTheFirst) {
    CacheFixture world;
    world.server.headers = "Cache-Control: max-age=60\nVary: Accept-Language\nLast-Modified: Sun, 31 Dec 2000 00:00:00 GMT";
    CachedFetch(world, {{"Accept-Language", "de"}}).Outcome();
    CachedFetch(world, {{"Accept-Language", "de"}}).Outcome();
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET"));
    CachedFetch(world, {{"Accept-Language", "en"}}).Outcome();
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET If-None-Match"));  // the date would say nothing
}

/// Whatever happens, nobody gets bytes that don't belong together, and what is said to be whole is whole.
void AskAtRandom(int seeds, const FileCacheBackendMaker& make_backend) {
    SetLogListener([](const std::string&) {});  // it warns of each change
    int finished = 0;
    for (int seed = 0; seed < seeds; ++seed) {
        SCOPED_TRACE(seed);
        CacheFixture world(seed, make_backend);
        std::minstd_rand random(uint32_t(seed + 1));
        // chance(n) gives 0 to n - 1, so chance(30) == 0 happens about once in thirty steps.
        const auto chance = [&](size_t one_of) { return size_t(random() / 7) % one_of; };
        std::vector<std::string> versions;
        const auto change_resource = [&] {
            const size_t version = versions.size();
            std::string body(5'000 + chance(15'000), 0);
            // Neighbouring versions share no letter: version 0 uses a to e, version 1 f to j, and
            // only version 5 returns to a to e. A body mixed from two neighbours therefore equals
            // no version.
            for (char& c : body) c = char('a' + (version * 5 + random() / 7 % 5) % 25);
            versions.push_back(body);
            world.server.body = body;
            world.server.etag = "\"" + std::to_string(version) + "\"";
            world.server.headers = chance(2) ? "Cache-Control: max-age=60" : "Cache-Control: no-cache";
        };
        change_resource();

        struct Reader {
            std::unique_ptr<CachedFetch> fetch;
            std::optional<std::pair<size_t, size_t>> range;  // first, last
            size_t oldest_version;
            std::string body;
            std::shared_ptr<IOBuffer> buffer = std::make_shared<IOBuffer>(size_t(4'000));
            bool is_reading = false;
        };
        size_t oldest_version = 0;
        std::list<Reader> readers;
        for (int step = 0; step < 150; ++step) {
            if (chance(30) == 0) change_resource();
            if (chance(30) == 0) world.run(70s);
            if (chance(50) == 0) world.MakeCache();
            if (chance(50) == 0 && world.cache->CurrentBackend()) {
                // The number of the version that is made next. With versions 0 to 2 it becomes 3,
                // and readers begun from here on may get nothing older.
                oldest_version = versions.size();
                change_resource();
                world.cache->DoomAllEntries([](int) {});
            }
            world.server.breaks_off_after = chance(20) ? std::string::npos : chance(10'000);
            if (chance(40) == 0) world.script.failures = {{std::string("write 1"), ERR_FAILED}};
            if (chance(5) == 0) world.script.failures.clear();
            if (readers.size() < 4 && chance(2)) {
                Reader& reader = readers.emplace_back();
                reader.fetch = std::make_unique<CachedFetch>(world);
                reader.oldest_version = oldest_version;
                if (chance(2)) {
                    const size_t first = chance(5'000);
                    reader.range = {first, first + chance(4'000)};
                    reader.fetch->request.extra_headers.PutHeader(
                        "Range", "bytes=" + std::to_string(first) + "-" + std::to_string(reader.range->second));
                }
                reader.fetch->Begin();
            }
            for (auto reader = readers.begin(); reader != readers.end();) {
                CachedFetch& fetch = *reader->fetch;
                bool is_done = chance(40) == 0;  // given up
                if (!is_done && fetch.result != ERR_IO_PENDING) {
                    // A result of 0 means two things: before the first read that the headers are
                    // there, and during reading that the body is at its end.
                    if (reader->is_reading && fetch.result > 0) reader->body.append(reader->buffer->data(), size_t(fetch.result));
                    is_done = fetch.result < 0 || (reader->is_reading && fetch.result == 0);
                    if (is_done && fetch.result == 0 && fetch.code() < 300) {
                        finished++;
                        const bool is_part = fetch.code() == 206;
                        // Errors are accepted, for disk and connection are made to break. But an
                        // answer that ended properly must have the length it announced, and below
                        // be one single version or a piece of it.
                        ASSERT_EQ(fetch.ContentLength(), int64_t(reader->body.size()));
                        const auto allowed = std::span(versions).subspan(reader->oldest_version);  // none from before the cache was emptied
                        const bool is_known = std::ranges::any_of(allowed, [&](const std::string& version) {
                            if (!is_part) return reader->body == version;
                            const auto [first, last] = *reader->range;
                            return first < version.size() && reader->body == version.substr(first, last - first + 1);
                        });
                        ASSERT_TRUE(is_known) << fetch.code() << " " << reader->body.size();
                    }
                    if (!is_done) {
                        reader->is_reading = true;
                        // Marks the old result as used, so that the next step doesn't append it
                        // again; one that comes at once replaces this below. The callback keeps a
                        // reference to fetch, which stays valid because the object behind the
                        // unique_ptr doesn't move.
                        fetch.result = ERR_IO_PENDING;
                        const int at_once =
                            fetch.transaction->Read(reader->buffer, 1 + int(chance(4'000)), [&fetch](int later) { fetch.result = later; });
                        if (at_once != ERR_IO_PENDING) fetch.result = at_once;
                    }
                }
                reader = is_done ? readers.erase(reader) : std::next(reader);
            }
            if (chance(3) == 0) world.run(1ms);
        }
    }
    // Without this the test would also pass if nearly all requests ended in errors: 300 seeds need
    // more than 1,500 finished answers.
    EXPECT_GT(finished, 5 * seeds);
    SetLogListener(nullptr);
}
TEST(HttpCache, NeverMixesWhatIsOldAndNew) { AskAtRandom(dulm::seeds(300), nullptr); }
TEST(HttpCache, NeverMixesWhatIsOldAndNewInFiles) { AskAtRandom(dulm::seeds(50), BlockFileCacheMaker()); }

TEST(HttpCache, SendsWhatChangesTheResource) {
    CacheFixture world;
    CachedFetch(world, {}, LOAD_PREFETCH).Outcome();
    world.TakeRequests();
    CachedFetch(world, {}, LOAD_PREFERRING_CACHE, "DELETE").Outcome();
    EXPECT_THAT(world.TakeRequests(), ElementsAre("DELETE"));
}

TEST(HttpCache, GivesPartsOnlyOfTheResource) {
    CacheFixture world;
    world.server.answer_otherwise = [](auto&) { return ScriptedReply{"HTTP/1.1 404 No\nCache-Control: max-age=60", "nothing here"}; };
    EXPECT_EQ(CachedFetch(world).Outcome(), "404 nothing here");
    // The stored 404 isn't the resource, so no range is cut out of it: the caller gets all of it
    // and not just "not".
    EXPECT_EQ(CachedFetch(world, {{"Range", "bytes=0-2"}}).Outcome(), "404 nothing here");
}

TEST(HttpCache, EndsWhenAServerSendsNothing) {
    CacheFixture world;
    CachedFetch(world, {{"Range", "bytes=8-9"}}).Outcome();
    // 8-9 are stored, and the server promises 0-7 but sends no byte. The fetch must end in an
    // error instead of asking for ever. The two blanks in the outcome surround an empty body.
    world.server.answer_otherwise = [](auto&) { return ScriptedReply{"HTTP/1.1 206 Part\nETag: \"1\"\nContent-Range: bytes 0-7/10", ""}; };
    EXPECT_EQ(CachedFetch(world).Outcome(), "200  ERR_CACHE_READ_FAILURE");
}

TEST(HttpCache, JoinsNoVersionsWhenAServerIgnoresTheQuestion) {
    CacheFixture world;
    CachedFetch(world, {{"Range", "bytes=4-9"}}).Outcome();
    world.server.body = "abcdefghij";
    world.server.etag = "\"2\"";
    world.server.answer_otherwise = [&](const HttpRequestInfo& request) -> std::optional<ScriptedReply> {
        HttpRequestInfo plain = request;
        // Drops If-Range and asks the server again; without that header the call ends in the
        // nullopt branch, so it goes no deeper. The answer can then be a part of the new version,
        // and the cache has to notice that itself, else it would join "abcd456789".
        if (!request.extra_headers.HasHeader("If-Range")) return std::nullopt;
        plain.extra_headers.DropHeader("If-Range");
        return world.server(plain);
    };
    EXPECT_EQ(CachedFetch(world).Outcome(), "200 abcdefghij");
}

TEST(HttpCache, TakesNewCookiesAlongAfterARefusal) {
    CacheFixture world;
    std::vector<std::string> cookies;
    world.server.answer_otherwise = [&](const HttpRequestInfo& request) -> std::optional<ScriptedReply> {
        request.extra_headers.FindHeaderValue("Cookie", cookies.emplace_back());
        if (cookies.size() > 1) return std::nullopt;
        return ScriptedReply{"HTTP/1.1 401 Who?\nWWW-Authenticate: Basic realm=r", ""};
    };
    CachedFetch fetch(world, {{"Cookie", "old"}});
    fetch.Finish();
    fetch.request.extra_headers.PutHeader("Cookie", "new");
    fetch.result = Await(world, [&](CompletionCallback callback) { return fetch.transaction->RetryWithCredentials({}, callback); });
    EXPECT_EQ(fetch.Outcome(), "200 0123456789");
    EXPECT_THAT(cookies, ElementsAre("old", "new"));
}

TEST(HttpCache, AnswersACallerWithAValidatorAlsoWhenTheDiskFails) {
    CacheFixture world;
    CachedFetch(world).Outcome();
    world.script.failures["write 0"] = ERR_FAILED;
    EXPECT_EQ(CachedFetch(world, {{"If-None-Match", "\"1\""}}).Outcome(), "304 ");
}

TEST(HttpCache, KeepsVariantsApartWhoeverAsks) {
    CacheFixture world;
    const std::string date = "Sun, 31 Dec 2000 00:00:00 GMT";
    world.server.etag = "";
    world.server.headers = "Cache-Control: max-age=60\nVary: Cookie\nLast-Modified: " + date;
    CachedFetch(world, {{"Cookie", "ada"}}).Outcome();
    EXPECT_EQ(CachedFetch(world, {{"Cookie", "ben"}}, LOAD_ONLY_FROM_CACHE).Outcome(), "ERR_CACHE_MISS");
    // This 304 speaks of ben's page. If it renewed ada's entry in his name, the last fetch would
    // get "0123456789" from the cache instead of "for ben".
    EXPECT_EQ(CachedFetch(world, {{"Cookie", "ben"}, {"If-Modified-Since", date}}).Outcome(), "304 ");
    world.TakeRequests();
    world.server.body = "for ben";
    EXPECT_EQ(CachedFetch(world, {{"Cookie", "ben"}}).Outcome(), "200 for ben");
}

TEST(HttpCache, KnowsAllAfterARestart) {
    CacheFixture world(0, BlockFileCacheMaker());
    CachedFetch(world).Outcome();
    // A new cache takes over what the old one has stored; that no second GET is sent shows that
    // the entry was found there.
    world.MakeCache();
    EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET"));
    world.run(2min);
    // Replaces the whole entry by one with four bytes. That it is truncated must be known after
    // the next restart as well, so the missing six are fetched and the four not taken for
    // everything.
    BreakOff(world, LOAD_BYPASS_CACHE);
    world.MakeCache();
    world.TakeRequests();
    EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
    EXPECT_THAT(world.TakeRequests(), ElementsAre("GET bytes=4-4 If-Range", "GET bytes=4-9 If-Range"));
}

}  // namespace
}  // namespace net
