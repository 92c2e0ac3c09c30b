/*
 * Runs the SDCH classes from the announcement of a dictionary to the decoded body, against a
 * simulated network, clock and relaunch. The fixture serves a small dictionary and builds a delta
 * against it. The tests then cover the normal way, the decoder's error codes, the pause after
 * failures and the limit on gzip layers.
 */
#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "foundation/data/compression.h"
#include "net/vcdiff/testing/delta_writer.h"
#include "voice/search/sdch/dictionary_manager.h"
#include "voice/search/sdch/sdch_manager.h"
#include "voice/search/sdch/stream_decoder.h"
#include "voice/search/testing/search_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Sdch : testing::Test {
    SearchWorld world;
    const NSURL page = NSURL::fromString("http://www.quemba.test/search?q=a");
    // The headers end at the blank line. The seven bytes "Hello, " behind them are what deltas
    // copy from, while the hashes cover the whole.
    const Data dictionary{"Domain: quemba.test\n\nHello, "};
    const JEUSdchDictionaryManager::Hashes names = JEUSdchDictionaryManager::clientAndServerHashesForData(dictionary);

    static JEUSdchManager& manager() { return JEUSdchManager::sharedManager(); }
    std::optional<Data> decompress(const std::string& body, HTTPHeaderFields fields = {{"Content-Encoding", "sdch, gzip"}}) {
        const auto decoded = manager().decompressData(Data(body), *make<NSHTTPURLResponse>(page, 200, "HTTP/1.1", fields));
        // Fetching and saving go over queues, so the world has to run before a test can see their
        // effect.
        world.run();
        return decoded;
    }
    void announce(const Data& served, const std::string& name) {
        world.network->on("https://www.quemba.test/sdch/", [=](auto&) { return ServerAnswer{.body = served.string()}; });
        // The comma and blanks at the end add an empty entry, which must be ignored. Without a
        // Content-Encoding the body isn't decoded, so this can't count as a failure.
        decompress("", {{"Get-Dictionary", "/sdch/" + name + ".dct,  "}});
    }
    std::string encoded() const {
        net::vcdiff::DeltaWindow window;
        window.source_length = 7;
        // The server hash, a zero byte, then the delta: copy seven bytes from address 0, add
        // "watch", which makes "Hello, watch". The zero is added as a character, since a literal
        // "\0" would append nothing.
        return names.server + '\0' + net::vcdiff::DeltaFileHeader(0) + window.Copy(7, 0).Add("watch").Bytes();
    }
};

TEST_F(Sdch, OffersAndUsesADictionaryThatIsWhatItsNameSays) {
    const auto known = JEUSdchDictionaryManager::clientAndServerHashesForData(Data("abc"));
    // The "-" in the second hash shows the web-safe alphabet.
    EXPECT_EQ(known.client + " " + known.server, "ungWv48B z-pBQUDe");

    // These bytes don't hash to the name they are served under, so no dictionary may be offered
    // afterwards.
    announce(Data("forged"), names.client);
    EXPECT_EQ(manager().additionalHeadersForRequestURL(page), (Dictionary{{"Accept-Encoding", "gzip,sdch"}}));
    announce(dictionary, names.client);
    // From here on, the dictionary and its mapping must come from the files.
    world.relaunch();
    EXPECT_EQ(manager().additionalHeadersForRequestURL(page)["Avail-Dictionary"], names.client);
    EXPECT_EQ(decompress(bvk_dataByGzippingData(Data(encoded()))->string()), Data("Hello, watch"));
    EXPECT_FALSE(JEUSdchDictionaryManager::pathForDictionary(names.client, ".."));

    JEUSdchStreamDecoder inPieces(page);
    // Four characters are only half of the server hash: no output yet, but no error either.
    EXPECT_EQ(*inPieces.decodeData(Data(encoded().substr(0, 4))), std::nullopt);
    EXPECT_EQ(*inPieces.decodeData(Data(encoded().substr(4))), Data("Hello, watch"));
}

TEST_F(Sdch, SaysWhyItCannotDecodeAndSticksToIt) {
    const Data headersOnly("Domain: quemba.test\n\n");
    const auto bad = JEUSdchDictionaryManager::clientAndServerHashesForData(headersOnly);
    announce(dictionary, names.client);
    announce(headersOnly, bad.client);
    // In turn: no zero byte after the hash, a hash that nobody knows, a dictionary with nothing
    // behind its headers, and a delta that can't be parsed.
    const std::pair<std::string, std::string> cases[] = {{names.server + "x", "!hdr"},
                                                         {std::string("AAAAAAAA") + '\0', "dct?"},
                                                         {bad.server + '\0', "!dct"},
                                                         {names.server + '\0' + "rubbish", "!exp"}};
    for (const auto& [body, tag] : cases) {
        JEUSdchStreamDecoder decoder(page);
        const int64_t code = decoder.decodeData(Data(body)).error().code();
        // The code packs four characters, the first in the highest byte.
        EXPECT_EQ((std::string{char(code >> 24), char(code >> 16), char(code >> 8), char(code)}), tag);
        // A complete body doesn't help a decoder that has failed; it repeats its first error.
        EXPECT_EQ(decoder.decodeData(Data(encoded())).error().code(), code);
    }
    EXPECT_EQ(decompress(encoded().substr(0, encoded().size() - 1)), std::nullopt);
}

TEST_F(Sdch, RestsForTwelveHoursAfterTwoFailuresWithinAsMany) {
    decompress("short");
    // The first failure has left the window by the time of the second, so one counts and the offer
    // stays. The third makes two.
    world.run(12h);
    decompress("short");
    EXPECT_TRUE(manager().isSdchEnabled());
    decompress("short");
    EXPECT_EQ(manager().additionalHeadersForRequestURL(page), Dictionary());
    world.relaunch();
    EXPECT_FALSE(manager().isSdchEnabled());
    world.run(12h + 1s);
    EXPECT_TRUE(manager().isSdchEnabled());
}

TEST_F(Sdch, UndoesAtMostFiveLayersOfGzip) {
    RecordedEvents events;
    const Data innermost = *bvk_dataByGzippingData(Data("deep"));
    Data wrapped = innermost;
    // Five more layers around the innermost make six. Five are undone, so the result is still
    // gzipped once.
    for (int layer = 0; layer < 5; ++layer) wrapped = *bvk_dataByGzippingData(wrapped);
    EXPECT_EQ(decompress(wrapped.string(), {}), innermost);
    EXPECT_THAT(events.take(), ElementsAre(HasSubstr("Decompressed Data Too Many Times")));
}

}  // namespace
}  // namespace dulm
