/*
 * Checks that filter chains give back what was coded, whatever the size of the pieces and of the
 * output, and that shared dictionaries are used where they apply. The first tests build chains
 * from a PlainContext, which describes a response; the sdch tests put one into an SdchWorld, next
 * to a store and a group of dictionaries. Decoded pushes a body through a chain and returns the
 * text, with "failed" at its end when the chain fails. The last test runs a whole request.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include "net/url_request/filters/content_filter.h"
#include "net/url_request/filters/sdch_dictionary_store.h"
#include "net/url_request/testing/coded_bodies.h"
#include "net/url_request/testing/request_world.h"

namespace net {
namespace {

using namespace std::literals;
using enum ContentFilterType;

/// A response with whatever properties a test gives it.
struct PlainContext : ContentFilterContext {
    std::string mime_type = "text/html";
    bool was_cached = false;
    const SdchDictionaryGroup* advertised = nullptr;
    int code = 200;
    URLRequestContext* requests = nullptr;
    BoundNetLog log;

    std::string MimeType() const override { return mime_type; }
    QURL RequestURL() const override { return QURL::FromText("http://a.test/x"); }
    Time RequestTime() const override { return {}; }
    bool WasCached() const override { return was_cached; }
    const SdchDictionaryGroup* AdvertisedDictionaries() const override { return advertised; }
    int64_t BytesReadCount() const override { return 0; }
    int ResponseCode() const override { return code; }
    URLRequestContext* RequestContext() const override { return requests; }
    void RecordPacketStatistic(SdchPacketStatistic) const override {}
    const BoundNetLog& EventLog() const override { return log; }
};

// BuildChain must succeed for these types, as its result is dereferenced at once. The context
// lives until decoding is over, because filters may ask it questions.
std::string Decoded(const std::vector<ContentFilterType>& types, std::string_view body, size_t piece, int output_size = 4096) {
    const PlainContext context;
    return Decoded(*ContentFilter::BuildChain(types, context), body, piece, output_size);
}

TEST(ContentFilter, UndoesCodingsInPiecesOfAnySize) {
    std::string text;
    for (int i = 0; i < 3000; ++i) text += std::to_string(i * i);
    std::string with_fields = Compressed(text, kGzipFormat);
    with_fields[3] = 0x1E;  // extra bytes, a name, a comment and a checksum
    // The optional fields belong behind the ten fixed bytes, in this order, and the extra bytes
    // begin with their length, 3. "abc" is a literal of its own because its letters would continue
    // the hex escape before it. The "cc" isn't computed, so the filter has to pass over the
    // checksum.
    with_fields.insert(10, "\x03\x00"s + "abc" + "name\0comment\0"s + "cc");
    const std::string bare = Compressed(text, kBareDeflateFormat);
    // Several gzip cases turn on what follows a finished body: another one is decoded and joined
    // on, other bytes come through as they are, and a broken header gives "failed" after the text.
    const struct {
        std::vector<ContentFilterType> types;
        std::string body, result;
    } cases[] = {
        {{kGzip}, Compressed(text, kGzipFormat), text},
        {{kGzip}, with_fields, text},
        {{kGzip}, Compressed(text, kGzipFormat) + "more\x1F", text + "more\x1F"},
        {{kGzip},
         Compressed(text, kGzipFormat) + with_fields + Compressed("", kGzipFormat) + Compressed("end", kGzipFormat),
         text + text + "end"},
        {{kGzip}, Compressed(text, kGzipFormat) + "\x1F\x8B\x07", text + "failed"},
        {{kDeflate}, Compressed(text, kZlibFormat), text},
        {{kDeflate}, bare, text},
        {{kGzip, kDeflate}, Compressed(Compressed(text, kGzipFormat), kZlibFormat), text},
        {{kGzip}, "no gzip", "failed"},
        {{kGzipHelpingSdch}, "no gzip", "no gzip"},
        {{kGzipHelpingSdch}, Compressed(text, kGzipFormat), text},
        {{kDeflate}, "\xFF\xFF neither", "failed"},
    };
    // Pieces of one byte cut the headers at each place, and room for one byte leaves output
    // waiting inside the filter. Each of the 12 cases runs in 12 combinations.
    for (const auto& one : cases)
        for (const size_t piece : {1, 2, 7, 100000})
            for (const int output_size : {1, 100, 4096})
                EXPECT_EQ(Decoded(one.types, one.body, piece, output_size), one.result)
                    << ContentFilter::TypeName(one.types.front()) << " " << piece << " " << output_size;
}

// zlib keeps some output for itself when there is no room for it, and such a body has nothing behind its end that would bring it out.
TEST(ContentFilter, LosesNothingOfABareBodyThatShrankALot) {
    // Deflate shrinks a run of one letter about a thousandfold, so the body is some 1000 bytes and
    // goes in at once, while with room for 1000 the text takes at least a thousand reads.
    const std::string text(1000000, 'a');
    for (const int output_size : {1000, 4096, 100000})
        EXPECT_EQ(Decoded({kDeflate}, Compressed(text, kBareDeflateFormat), 100000, output_size).size(), text.size());
}

TEST(ContentFilter, GivesNothingOfAZlibBodyThatBreaksInTheMiddle) {
    std::string text;
    for (int i = 0; i < 30000; ++i) text += std::to_string(i * 7919 % 10007);
    std::string body = Compressed(text, kZlibFormat);
    // The first half stays whole. Its text is handed out before the damage is met, so the result
    // holds more than a quarter of the text and then "failed".
    body[body.size() / 2] ^= 0x55;
    const std::string decoded = Decoded({kDeflate}, body, 1000);
    EXPECT_TRUE(decoded.ends_with("failed"));
    EXPECT_GT(decoded.size(), text.size() / 4);
}

TEST(ContentFilter, NeedsNoMemoryForABodyThatGrowsWithoutEnd) {
    constexpr size_t kSize = 100 << 20;
    const std::string body = Compressed(Compressed(std::string(kSize, '0'), kGzipFormat), kGzipFormat);
    EXPECT_LT(body.size(), 1000u);
    const PlainContext context;
    const auto filter = ContentFilter::BuildChain({kGzip, kGzip}, context);
    filter->AcceptInput(int(body.copy(filter->input_buffer()->data(), body.size())));

    // Taken once the chain and its input are in place, so the 100000 bytes allowed below are for
    // decoding alone.
    const size_t memory = mallinfo2().uordblks;  // which the memory checker doesn't tell
    size_t size = 0;
    for (std::string buffer(4096, 0); size < kSize;) {
        int length = int(buffer.size());
        // A failure must end the test here, since length then needn't tell what was written.
        ASSERT_NE(filter->ReadDecoded(buffer.data(), length), ContentFilterStatus::kFailed);
        size += size_t(length);
        ASSERT_LT(mallinfo2().uordblks, memory + 100000);
    }
    EXPECT_EQ(size, kSize);
}

TEST(ContentFilter, RefusesABodyThatWasCodedTooOften) {
    const PlainContext context;
    std::string body = "words";
    std::vector<ContentFilterType> types;
    for (int i = 0; i < 5; ++i) {
        body = Compressed(body, kGzipFormat);
        types.push_back(kGzip);
    }
    EXPECT_EQ(Decoded(*ContentFilter::BuildChain(types, context), body, body.size()), "words");
    // A million filters with buffers of 32768 bytes would take about 33 GB. The limit refuses them
    // before the first is made.
    types.resize(1'000'000, kGzip);
    EXPECT_EQ(Decoded(*ContentFilter::BuildChain(types, context), body, body.size()), "failed");
}

TEST(ContentFilter, KnowsTheNamesOfCodings) {
    const struct {
        const char* token;
        ContentFilterType type;
    } cases[] = {{"GZIP", kGzip}, {"x-gzip", kGzip},          {"Deflate", kDeflate},
                 {"sdch", kSdch}, {"identity", kUnsupported}, {"br", kUnsupported}};
    const PlainContext context;
    for (const auto& one : cases) EXPECT_EQ(ContentFilter::TypeForEncoding(one.token), one.type) << one.token;
    EXPECT_EQ(ContentFilter::BuildChain({}, context), nullptr);
    EXPECT_EQ(ContentFilter::BuildChain({kGzip, kUnsupported}, context), nullptr);
    EXPECT_EQ(ContentFilter::BuildChain({kSdch}, context), nullptr);  // there are no dictionaries
}

// ---- Shared dictionaries

const std::string kText = "The quick brown fox jumps over the lazy dog. ";

// Each call makes a new entry that lasts an hour. Requests name it by the client hash, bodies
// begin with the server hash, and the two differ so that a mix-up would show.
std::shared_ptr<SdchDictionaryEntry> Dictionary(std::string server_hash = "server-1") {
    return std::make_shared<SdchDictionaryEntry>(SdchDictionaryEntry{.text = kText,
                                                                     .client_hash = "client-1",
                                                                     .server_hash = std::move(server_hash),
                                                                     .url = QURL::FromText("http://a.test/dictionary"),
                                                                     .domain = "a.test",
                                                                     .expiry = Time::Now() + 1h});
}

/// The delta that says "the text, from its beginning, so many times".
std::string RepeatedText(int times) {
    // The length 5 keeps the zeros, at which a plain literal would end.
    std::string delta("\xD6\xC3\xC4\0\0", 5);
    const auto size = char(kText.size());
    for (int i = 0; i < times; ++i) delta += "\x01"s + size + "\0"s + "\x08" + size + "\0\0\x02\x01"s + "\x13" + size + "\0"s;
    return delta;
}

// Holds pointers to its own members, so it must stay where it was made. Without the pointer to the
// store, BuildChain would give null and Decode would have nothing to read from.
struct SdchWorld : SocketWorld {
    URLRequestContext requests;
    SdchDictionaryStore store;
    PlainContext context;
    SdchDictionaryGroup group;
    SdchWorld() {
        requests.sdch_dictionary_store = &store;
        context.requests = &requests;
        store.AddDictionary(Dictionary());
        group.Add(Dictionary());
        context.advertised = &group;
    }
    std::string Decode(const std::string& body, ContentFilterType type = kSdch, size_t piece = 3) {
        return Decoded(*ContentFilter::BuildChain({type}, context), body, piece);
    }
    // Asking changes the store: each call during a block uses up a part of it, which the loops
    // below count.
    SdchProblem Check() { return store.CheckDomainAllowed(context.RequestURL()); }
};

TEST(SdchContentFilter, PutsABodyTogetherFromItsDictionary) {
    // The hash and its zero take nine bytes, so pieces of 8 and 9 cut right before the zero and
    // right behind it.
    for (const size_t piece : {1, 8, 9, 1000}) {
        SdchWorld world;
        EXPECT_EQ(world.Decode("server-1\0"s + RepeatedText(2), kSdch, piece), kText + kText);
        EXPECT_EQ(world.Check(), SdchProblem::OK);
        EXPECT_TRUE(world.store.LatencyExperimentAllowed(world.context.RequestURL()));
    }
}

TEST(SdchContentFilter, RecoversFromWhatIsNoSuchBody) {
    const std::string refresh = "<head><META HTTP-EQUIV=\"Refresh\" CONTENT=\"0\"></head>";
    // The outcome hangs on the context. An error code, a cached copy or a request without
    // dictionaries lets the body through as it is. An unknown dictionary gives html a page that
    // reloads itself, and an image a failure. A bad delta for a known dictionary fails but blocks
    // nothing.
    const struct {
        int code;
        bool was_cached, has_advertised;
        const char* mime_type;
        std::string body, result;
        // Counting stops at 5 below, so 5 means five or more.
        int blocked_checks;
    } cases[] = {
        {404, false, true, "text/html", "<html>nothing here", "<html>nothing here", 0},
        {200, true, true, "text/html", "<html>an old page", "<html>an old page", 0},
        {200, false, true, "text/html", "unknown!\0delta"s, refresh, 1},
        {200, false, false, "text/html", "<html>a plain page", "<html>a plain page", 1},
        {200, false, true, "image/png", "unknown!\0delta"s, "failed", 5},
        {200, false, true, "text/html", "server-1\0not a delta"s, "failed", 0},
    };
    for (const auto& one : cases) {
        SdchWorld world;
        world.context.code = one.code;
        world.context.was_cached = one.was_cached;
        world.context.mime_type = one.mime_type;
        if (!one.has_advertised) world.context.advertised = nullptr;
        EXPECT_EQ(world.Decode(one.body), one.result) << one.body;
        int blocked_checks = 0;
        while (blocked_checks < 5 && world.Check() != SdchProblem::OK) ++blocked_checks;
        EXPECT_EQ(blocked_checks, one.blocked_checks) << one.body;
    }
}

TEST(SdchDictionaryStore, LeavesAHostInPeaceForLongerEachTime) {
    SdchWorld world;
    // Each block is twice as long as the one before, plus one. The inner loop uses up a block
    // before the next is set, and the capital A checks that case doesn't matter in the host.
    for (const int expected : {1, 3, 7}) {
        world.store.BlockDomain(QURL::FromText("http://A.test/"), SdchProblem::DECODE_ERROR);
        int blocked_checks = 0;
        while (world.Check() == SdchProblem::DOMAIN_BLACKLIST_INCLUDES_TARGET) ++blocked_checks;
        EXPECT_EQ(blocked_checks, expected);
    }
    // The switch belongs to the class, not to this store, and gives DISABLED although the last
    // block is used up.
    SdchDictionaryStore::SetSdchEnabled(false);
    EXPECT_EQ(world.Check(), SdchProblem::DISABLED);
}

TEST(SdchDictionaryStore, OffersADictionaryOnlyWhereItBelongs) {
    const struct {
        const char* url;
        SdchProblem problem;
    } cases[] = {
        {"http://www.a.test:81/a/b", SdchProblem::OK},
        {"http://www.a.test:81/a", SdchProblem::OK},
        {"http://www.a.test:81/ab", SdchProblem::DICTIONARY_FOUND_HAS_WRONG_PATH},
        {"http://www.a.test/a", SdchProblem::DICTIONARY_FOUND_HAS_WRONG_PORT_LIST},
        {"http://ba.test:81/a", SdchProblem::DICTIONARY_FOUND_HAS_WRONG_DOMAIN},
        {"https://a.test:81/a", SdchProblem::DICTIONARY_FOUND_HAS_WRONG_SCHEME},
    };
    SdchWorld world;
    const auto dictionary = Dictionary();
    dictionary->path = "/a";
    dictionary->ports = {81};
    for (const auto& one : cases) EXPECT_EQ(dictionary->CheckUsableFor(QURL::FromText(one.url)), one.problem) << one.url;
}

TEST(SdchDictionaryStore, IsNamedInRequestsAndUsedForTheirResponses) {
    RequestWorld world;
    SdchDictionaryStore store;
    store.AddDictionary(Dictionary());
    world.context.sdch_dictionary_store = &store;
    world.resolver.hosts["a.test"] = {"10.0.0.1"};
    world.server.answer = [](auto&) {
        // Coded with sdch first and gzip over it, the order in which Content-Encoding names them.
        // The length sent is that of the packed body.
        const std::string body = Compressed("server-1\0"s + RepeatedText(1), kGzipFormat);
        return "HTTP/1.1 200 OK\r\nContent-Encoding: sdch, gzip\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    };
    EXPECT_EQ(LoggingRequest(world, "http://a.test/").Run(), "begun 200 \"" + kText + "\" done");
    EXPECT_NE(world.server.requests.front().find("Accept-Encoding: gzip, deflate, sdch\r\nAvail-Dictionary: client-1\r\n"),
              std::string::npos);
}

}  // namespace
}  // namespace net
