/*
 * Checks hits on their way from the builder to the request: how parameters are named and numbered,
 * how they are encoded and compressed, and how many hits go into one batch. The text of exception
 * descriptions is covered as well. Expected values are mostly spelled out in full, so a change in
 * order, escaping or numbering shows up as a difference.
 */
#include <gmock/gmock.h>

#include "analytics/batch.h"
#include "analytics/compression_util.h"
#include "analytics/dictionary_builder.h"
#include "analytics/exception_handler.h"
#include "analytics/hit_util.h"
#include "analytics/request_builder.h"
#include "analytics/string_util.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/system_log.h"

namespace dulm {

TEST(HitBuilder, NumbersProductsPromotionsAndImpressions) {
    SimulatedWorld world;
    DZWDictionaryBuilder builder;
    // The number is dropped because it isn't a string, whereas the null is kept and appears in the
    // result.
    builder.setAll({{"&ti", "mine"}, {"&skipped", 5}, {"&none", nullptr}})
        .setProductAction(DZWEcommerceProductAction().setTransactionId("the action's"))
        .addProduct(DZWEcommerceProduct().setPrice(10.0))
        .addProduct(DZWEcommerceProduct().setCustomDimension(3, "x"))
        .addPromotion(DZWEcommercePromotion().setCreative("poster"))
        .addProductImpression(DZWEcommerceProduct().setId("a"), {}, {})
        .addProductImpression(DZWEcommerceProduct().setCustomMetric(2, 5), "list", "first")
        .addProductImpression(DZWEcommerceProduct().setId("b"), "list", "second");
    // Products count from 1 in the order they were added, and the action's transaction id replaces
    // the builder's own. Impressions are grouped by list name, with an empty name for the one
    // without a list. The last impression joins list 2 as its second product, and the source of
    // that list stays "first".
    EXPECT_EQ(builder.build(), (Dictionary{{"&ti", "the action's"},
                                           {"&none", nullptr},
                                           {"&pr1pr", "10"},
                                           {"&pr2cd3", "x"},
                                           {"&promo1cr", "poster"},
                                           {"&il1nm", ""},
                                           {"&il1pi1id", "a"},
                                           {"&il2nm", "list"},
                                           {"&il2ls", "first"},
                                           {"&il2pi1cm2", "5"},
                                           {"&il2pi2id", "b"}}));
}

TEST(HitBuilder, ALinkReplacesAllCampaignParameters) {
    SimulatedWorld world;
    DZWDictionaryBuilder builder;
    EXPECT_EQ(builder.setCampaignParametersFromUrl("utm_medium=cpc").get("&cm"), "cpc");
    // The second link has no medium, so the one from the first link disappears. Of two sources the
    // later wins, a value is split off at its first equals sign only, and the term is dropped
    // because %ff isn't valid UTF-8.
    builder.setCampaignParametersFromUrl("page?utm_source=old&utm_source=the+news%21&qclid=a=b&utm_term=%ff");
    EXPECT_EQ(builder.get("&cs"), "the news!");
    EXPECT_EQ(builder.get("&qclid"), "a=b");
    EXPECT_EQ(builder.get("&cm"), std::nullopt);
    EXPECT_EQ(builder.get("&ck"), std::nullopt);
}

TEST(HitEncoding, ParametersThenTimesThenTheCacheBuster) {
    SimulatedWorld world;
    const DZWHit hit{Date::now(), {{"&z", "123"}, {"&ec", "a b&c=d/it's%20é"}, {"&el", nullptr}, {"&zz", ""}, {"useSecure", "0"}}};
    // The null parameter and the name without an ampersand are left out, while an empty value
    // leaves the bare name. The percent sign in the text is escaped itself, so %20 becomes %2520.
    EXPECT_EQ(DZWRequestBuilder::parametersForHit(hit), "ec=a+b%26c%3Dd%2Fit%27s%2520%C3%A9&zz&ht=1433307200000&z=123");
    world.run(5s);
    // The hit keeps its time; only its age of 5 s is added, in milliseconds. An age of zero was
    // left out above.
    EXPECT_THAT(DZWRequestBuilder::parametersForHit(hit), testing::EndsWith("&ht=1433307200000&qt=5000&z=123"));
}

TEST(HitEncoding, WhatCannotBeCompressedGoesAsItIs) {
    SimulatedWorld world;
    const auto packed = DZWRequestBuilder().requestPostUrl("https://a.test/", "a=1", DZWCompression::Deflate);
    EXPECT_EQ(packed->valueForHTTPHeaderField("Content-Encoding"), "deflate");
    EXPECT_EQ(DZWCompressionUtil::dzw_dataByInflating(*packed->HTTPBody), Data(std::string("a=1")));
    // Two bytes after the end of the compressed stream make inflating fail as a whole, and the log
    // tells how many were left.
    EXPECT_FALSE(DZWCompressionUtil::dzw_dataByInflating(Data(packed->HTTPBody->string() + "xy")));
    EXPECT_THAT(SystemLog::system().lines().back().message, testing::HasSubstr("2 bytes left"));
    // An empty body is sent without the header, even though gzip was asked for.
    EXPECT_FALSE(
        DZWRequestBuilder().requestPostUrl("https://a.test/", "", DZWCompression::Gzip)->valueForHTTPHeaderField("Content-Encoding"));
}

TEST(HitEncoding, NumbersAndHashes) {
    // Amounts are in millionths. Zeros at the end of the fraction go, and so does the zero before
    // the point, so -500000 becomes -.5, but those of a whole number such as -20 stay.
    const std::pair<int64_t, const char*> amounts[] = {{0, "0"}, {1500000, "1.5"}, {-500000, "-.5"}, {-20000000, "-20"}, {1, ".000001"}};
    for (const auto& [micros, text] : amounts) EXPECT_EQ(DZWStringUtil::currencyMicrosString(micros), text);
    EXPECT_EQ(DZWStringUtil::decimalString(100, 2), "100");
    EXPECT_EQ(DZWStringUtil::decimalString(100, 0), "100");
    EXPECT_EQ(DZWHitUtil::dzHash(""), 1u);
    EXPECT_EQ(DZWHitUtil::dzHash("a"), 97u + 97 * 16384);
    // The combining accent adds nothing to the hash.
    EXPECT_EQ(DZWHitUtil::dzHash("a\u0301"), DZWHitUtil::dzHash("a"));
    EXPECT_EQ(DZWHitUtil::dzHash("5b1f7c52-0000-4000-8000-000000000001"), 38710567u);
}

TEST(Batch, EachStrategyCutsAtItsPlace) {
    SimulatedWorld world;
    std::vector<DZWEncodedHit> hits(20);
    for (size_t i = 0; i < hits.size(); ++i) {
        hits[i].text = std::string(512, 'x');
        // The hits are one second apart, except for gaps of 10 s before hits 4 and 11 and of 100 s
        // before hit 17.
        hits[i].timestamp = Date(i + (i >= 4 ? 9 : 0) + (i >= 11 ? 9 : 0) + (i >= 17 ? 99 : 0));
    }
    hits[6].parameters["&sc"] = "start";
    hits[12].parameters["&sc"] = "end";
    using enum DZWBatchingStrategy;
    const std::pair<DZWBatchingStrategy, size_t> cases[] = {
        {None, 1}, {AsManyAsFit, 15}, {TimeGap, 11}, {HalfTheBytes, 9}, {HalfTheHits, 10}, {Session, 13}, {DZWBatchingStrategy(9), 1}};
    // With its line end a hit takes 513 bytes, so 15 fit into 8192. Among those, the time gap
    // strategy cuts at the later gap, before hit 11, and the session strategy after hit 12, which
    // ends a session. An unknown strategy sends one hit, as None does.
    for (const auto& [strategy, count] : cases) EXPECT_EQ(hitsInBatch(hits, strategy, 8192), count) << int(strategy);
    EXPECT_EQ(hitsInBatch(std::span(hits).first(16), AsManyAsFit, 8192), 15u) << "the line ends count";
    // Only 9 hits fit into 5000 bytes, so the end at hit 12 is out of reach and the cut falls
    // before hit 6, which starts a session.
    EXPECT_EQ(hitsInBatch(hits, Session, 5000), 6u);
    // One hit goes out even when it is larger than the limit, and with a limit of 0 all 20 go,
    // whatever the gaps.
    EXPECT_EQ(hitsInBatch(hits, TimeGap, 100), 1u);
    EXPECT_EQ(hitsInBatch(hits, TimeGap, 0), 20u);
}

TEST(ExceptionParser, NamesTheSymbolsFromTheThirdLineOn) {
    const std::vector<std::string> stack = {
        "0 a 0x1 first + 1", "1 a 0x1 second + 1", "2 a 0x1 +[NSException raise:] + 1", "3  a  0x1  -[Some thing] + 1",
        "4 too short",       "5 a 0x1 main + 1"};
    // Besides the first two lines, the one that raises the exception and the one with too few
    // fields are missing. Repeated spaces between fields do no harm.
    EXPECT_EQ(DZWExceptionParser::exceptionDescription("Range", stack), "Range\nTrace:\n-[Some thing]\nmain");
    // The limit of 8 characters covers the whole text, the reason and the line break included.
    EXPECT_EQ(DZWExceptionParser::exceptionDescription("Range", stack, 8), "Range\nTr");
    EXPECT_EQ(DZWExceptionParser::exceptionDescription("Range", {stack[0], stack[1]}), "Range");
}

}  // namespace dulm
