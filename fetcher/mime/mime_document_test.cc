/*
 * Checks the written document byte for byte, the choice of boundary, and that taking apart gives
 * the same parts whatever the block size. blocksOf cuts a text into equal pieces and joined puts
 * blocks together, so a test can write a document, lay its bytes out anew and read it back.
 * Document brings a world and an empty document, and seeds the random numbers so that boundaries
 * can be foretold.
 */
#include "fetcher/mime/mime_document.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

using testing::ElementsAre;

std::vector<Data> blocksOf(std::string_view bytes, size_t size) {
    std::vector<Data> blocks;
    for (size_t at = 0; at < bytes.size(); at += size) blocks.emplace_back(std::string(bytes.substr(at, size)));
    return blocks;
}

std::string joined(const std::vector<Data>& blocks) {
    std::string all;
    for (auto& block : blocks) all += block.view();
    return all;
}

struct Document {
    SimulatedWorld world;
    std::shared_ptr<BVKMIMEDocument> document = make<BVKMIMEDocument>();
    std::string boundary(const std::string& body) {
        document->addPartWithHeaders({}, Data(body));
        // Starts the count at 1 for this call and drops a boundary chosen before.
        document->seedRandomWith(1);
        return document->boundary();
    }
};

TEST(MIMEDocument, IsWrittenToTheByte) {
    Document d;
    EXPECT_EQ(joined(d.document->generateDataArray().blocks), "\r\n--END_OF_PART--\r\n");
    d.document->addPartWithHeaders({{"Content-Type", "text/plain"}, {"a", "b"}}, Data(std::string("xyz")));
    const auto generated = d.document->generateDataArray();
    // Fields stand in the order of HTTPHeaderFields, not in the one they were given in.
    const std::string expected = "\r\n--END_OF_PART\r\na: b\r\nContent-Type: text/plain\r\n\r\nxyz\r\n--END_OF_PART--\r\n";
    EXPECT_EQ(joined(generated.blocks), expected);
    EXPECT_EQ(generated.length, expected.size());
}

TEST(MIMEDocument, NoPartContainsTheBoundary) {
    std::string every = "END_OF_PART";
    EXPECT_EQ(Document().boundary("a part"), "END_OF_PART");
    EXPECT_EQ(Document().boundary(every), "END_OF_PART_00000001");
    // Now the body holds the plain name and the suffixes 1 to 9, which are the ten candidates that
    // get tested. Number 10 goes to one that isn't, so the fallback gets 0xb and 0xc.
    for (int i = 1; i < 10; ++i) every += format(" END_OF_PART_%08x", i);
    EXPECT_EQ(Document().boundary(every), "0000000b_walprin_0000000c");
}

TEST(MIMEDocument, ComesApartAgainHoweverItsBytesLie) {
    Document d;
    // The first body has a blank line and the beginning of a boundary in it, the second part has
    // no body, the third no header.
    const std::vector<std::pair<HTTPHeaderFields, std::string>> parts{
        {{{"Content-Type", "application/http"}, {"Content-ID", "1"}}, "GET /words\r\n\r\n--END_OF"},
        {{{"Content-ID", "<2:3>"}}, ""},
        {{}, "no header"},
    };
    for (auto& [headers, body] : parts) d.document->addPartWithHeaders(headers, Data(body));
    const std::string whole = joined(d.document->generateDataArray().blocks);
    for (const size_t size : {1, 2, 3, 7, 13, 1000}) {
        const auto found = BVKMIMEDocument::MIMEPartsWithBoundary("END_OF_PART", blocksOf(whole, size));
        ASSERT_EQ(found.size(), parts.size()) << size;
        for (size_t i = 0; i < parts.size(); ++i)
            EXPECT_TRUE(found[i]->isEqual(*make<BVKMIMEDocumentPart>(parts[i].first, Data(parts[i].second)))) << size << " " << i;
    }
}

TEST(MIMEDocument, WhatIsNoDocumentHasNoParts) {
    SimulatedWorld world;
    // Too few boundaries, or too little between two: "B12345B" has 5 bytes there and
    // "B\r\n\r\n--B" has 6, where 8 are needed.
    for (auto* text : {"", "--B--", "BB", "B12345B", "B\r\n\r\n--B", "no such thing"})
        EXPECT_EQ(BVKMIMEDocument::MIMEPartsWithBoundary("B", {Data(std::string(text))}).size(), 0) << text;
    EXPECT_TRUE(BVKMIMEDocument::MIMEPartsWithBoundary("", {Data(std::string("abc"))}).empty());
    // A header that isn't UTF-8 costs the part its fields, not its body.
    const auto odd = BVKMIMEDocument::MIMEPartsWithBoundary("==", {Data(std::string("--==\r\n\xff: 1\r\n\r\nbody\r\n--==--"))});
    ASSERT_EQ(odd.size(), 1);
    EXPECT_EQ(odd[0]->body.view(), "body");
    EXPECT_TRUE(odd[0]->headers.empty());
}

TEST(MIMEDocument, FindsWhatCrossesBlocks) {
    using Found = BVKMIMEDocument::Found;
    const auto all = [](std::initializer_list<const char*> blocks, std::string_view target) {
        std::vector<Data> data;
        for (auto* block : blocks) data.emplace_back(std::string(block));
        return BVKMIMEDocument::searchData(data, target);
    };
    EXPECT_THAT(all({"xxa", "b", "", "cxabc"}, "abc"), ElementsAre(Found{2, 0}, Found{6, 3}));
    EXPECT_THAT(all({"aa", "ab"}, "aab"), ElementsAre(Found{1, 0}));  // a false start isn't the last word
    // The place at 2 takes the first byte of the second block, so the search goes on at 4, not at
    // 3.
    EXPECT_THAT(all({"aaa", "aaa"}, "aa"), ElementsAre(Found{0, 0}, Found{2, 0}, Found{4, 1}));
    EXPECT_THAT(all({"ab"}, "abc"), ElementsAre());
}

TEST(MIMEDocument, ReadsHeaders) {
    const auto read = [](const std::string& text) { return BVKMIMEDocument::headersWithData(Data(text)); };
    EXPECT_EQ(read("A: 1\r\nB: x:y\r\n"), (HTTPHeaderFields{{"A", "1"}, {"B", "x:y"}}));
    EXPECT_EQ(read("A:\r\nB: 2\r\n"), (HTTPHeaderFields{{"A", "B: 2"}}));
    // A later field of the same name replaces the earlier.
    EXPECT_EQ(read("A: 1\nA: 2"), (HTTPHeaderFields{{"A", "2"}}));
    EXPECT_EQ(read("no colon"), HTTPHeaderFields());
    EXPECT_EQ(read("A: \xff"), std::nullopt);
}

}  // namespace
}  // namespace dulm
