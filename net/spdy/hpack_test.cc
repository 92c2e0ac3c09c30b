/*
 * Checks the HPACK coder from single bits up to whole connections: streams, Huffman code, header
 * table, decoder and encoder. Expected bytes are written as hex, and decoded blocks are compared
 * as text with a line for each field. A helper turns the two ways in which decoding can fail into
 * short words, so that one comparison covers both outcome and fields. Where blocks depend on each
 * other, they go through one decoder in order, because its table carries over.
 */
#include <gtest/gtest.h>

#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_decoder.h"
#include "net/spdy/hpack_encoder.h"
#include "net/spdy/testing/frame_text.h"
#include "net/spdy/testing/hex.h"

namespace net {
namespace {

using std::string_literals::operator""s;

// An empty text means a block without fields, not a failure.
std::string Decode(HpackDecoder* decoder, std::string_view block) {
    if (!decoder->AppendBlockData(block)) return "too long";
    return decoder->DecodeBlock() ? TextFromHeaderBlock(decoder->result_block()) : "bad";
}

// The decoder is new, so the block finds only static entries.
std::string Decode(std::string_view block) {
    HpackDecoder decoder(SharedHpackHuffmanTable());
    return Decode(&decoder, block);
}

std::string Entry(const HpackHeaderTable& table, uint64_t index) {
    const HpackTableEntry* entry = table.EntryAt(index);
    return entry ? entry->name + ": " + entry->value : "none";
}

// The examples of RFC 7541, appendix C. A group is one connection; the number is the size of the table afterwards.

struct Example {
    std::string block;
    std::string fields;
    size_t table_size;
};

void ExpectExamples(const std::vector<Example>& examples) {
    // One decoder for the whole group, since later blocks refer to fields that earlier ones added.
    HpackDecoder decoder(SharedHpackHuffmanTable());
    for (const Example& example : examples) {
        EXPECT_EQ(Decode(&decoder, FromHex(example.block)), example.fields) << example.block;
        EXPECT_EQ(decoder.header_table().size(), example.table_size) << example.block;
    }
}

TEST(Hpack, DecodesTheStandardsLiterals) {
    // An entry costs its texts and 32 bytes more: 10 + 13 + 32 = 55. The two literals below stay
    // out of the table, which remains empty.
    ExpectExamples({{"400a 6375 7374 6f6d 2d6b 6579 0d63 7573 746f 6d2d 6865 6164 6572", "custom-key: custom-header\n", 55}});
    ExpectExamples({{"040c 2f73 616d 706c 652f 7061 7468", ":path: /sample/path\n", 0}});
    ExpectExamples({{"1008 7061 7373 776f 7264 0673 6563 7265 74", "password: secret\n", 0}});
}

TEST(Hpack, DecodesTheStandardsRequests) {
    // The fields are sorted by name here. On the wire, :method and :scheme come before :path and
    // :authority.
    const std::string first = ":authority: www.example.com\n:method: GET\n:path: /\n:scheme: http\n";
    const std::string second = ":authority: www.example.com\n:method: GET\n:path: /\n:scheme: http\ncache-control: no-cache\n";
    const std::string third = ":authority: www.example.com\n:method: GET\n:path: /index.html\n:scheme: https\ncustom-key: custom-value\n";
    // The sizes grow by 10 + 15 + 32 = 57, then 13 + 8 + 32 = 53, then 10 + 12 + 32 = 54. The host
    // is named by be, index 62, in the second block and by bf, 63, in the third, as cache-control
    // has moved in front of it.
    ExpectExamples({{"8286 8441 0f77 7777 2e65 7861 6d70 6c65 2e63 6f6d", first, 57},
                    {"8286 84be 5808 6e6f 2d63 6163 6865", second, 110},
                    {"8287 85bf 400a 6375 7374 6f6d 2d6b 6579 0c63 7573 746f 6d2d 7661 6c75 65", third, 164}});
    // The same requests with Huffman strings. The table sizes don't change, because entries count
    // with their decoded lengths.
    ExpectExamples({{"8286 8441 8cf1 e3c2 e5f2 3a6b a0ab 90f4 ff", first, 57},
                    {"8286 84be 5886 a8eb 1064 9cbf", second, 110},
                    {"8287 85bf 4088 25a8 49e9 5ba9 7d7f 8925 a849 e95b b8e8 b4bf", third, 164}});
}

TEST(Hpack, DecodesTheStandardsResponsesWithEvictions) {
    const std::string first =
        ":status: 302\ncache-control: private\ndate: Mon, 21 Oct 2013 20:13:21 GMT\nlocation: https://www.example.com\n";
    const std::string second =
        ":status: 307\ncache-control: private\ndate: Mon, 21 Oct 2013 20:13:21 GMT\nlocation: https://www.example.com\n";
    const std::string third =
        ":status: 200\ncache-control: private\ncontent-encoding: gzip\ndate: Mon, 21 Oct 2013 20:13:22 GMT\n"
        "location: https://www.example.com\nset-cookie: foo=ASDJKHQKBZXOQWEOPIUAXQWEOIU; max-age=3600; version=1\n";
    // The five bits of the first byte give 31, e1 adds 97 and 01 adds 128, together 256.
    const std::string table_of_256 = "3fe1 01";  // the size that the examples assume
    // The first block adds 42 + 52 + 65 + 63 = 222. Another :status of 42 would make 264, so the
    // oldest entry, the :status 302, goes and the size is 222 again. After the third block only
    // date, content-encoding and set-cookie are left: 65 + 52 + 98 = 215.
    ExpectExamples(
        {{table_of_256 + "4803 3330 3258 0770 7269 7661 7465 611d 4d6f 6e2c 2032 3120 4f63 7420 3230 3133 2032 303a 3133 3a32 3120 474d"
                         "546e 1768 7474 7073 3a2f 2f77 7777 2e65 7861 6d70 6c65 2e63 6f6d",
          first, 222},
         {"4803 3330 37c1 c0bf", second, 222},
         {"88c1 611d 4d6f 6e2c 2032 3120 4f63 7420 3230 3133 2032 303a 3133 3a32 3220 474d 54c0 5a04 677a 6970 7738 666f"
          "6f3d 4153 444a 4b48 514b 425a 584f 5157 454f 5049 5541 5851 5745 4f49 553b 206d 6178 2d61 6765 3d33 3630 303b"
          "2076 6572 7369 6f6e 3d31",
          third, 215}});
    // The same responses with Huffman strings, which must evict the same entries.
    ExpectExamples(
        {{table_of_256 + "4882 6402 5885 aec3 771a 4b61 96d0 7abe 9410 54d4 44a8 2005 9504 0b81 66e0 82a6 2d1b ff6e 919d 29ad 1718"
                         "63c7 8f0b 97c8 e9ae 82ae 43d3",
          first, 222},
         {"4883 640e ffc1 c0bf", second, 222},
         {"88c1 6196 d07a be94 1054 d444 a820 0595 040b 8166 e084 a62d 1bff c05a 839b d9ab 77ad 94e7 821d d7f2 e6c7 b335"
          "dfdf cd5b 3960 d5af 2708 7f36 72c1 ab27 0fb5 291f 9587 3160 65c0 03ed 4ee5 b106 3d50 07",
          third, 215}});
}

// Integers and bits

TEST(HpackStreams, IntegersFillTheRestOfAByte) {
    struct Case {
        HpackPrefix prefix;
        uint32_t value;
        std::string bytes;
    };
    // The largest value that fits the first byte is one less than its bits could hold: 126 fits
    // seven bits, while 127 needs a further zero byte. For 1337, 31 goes into the first byte and
    // 1306 remains, written as 26 with the continuation bit, 9a, and then 10.
    for (const Case& c : {Case{kTableSizeUpdate, 10, "2a"}, Case{kTableSizeUpdate, 1337, "3f9a0a"}, Case{kRawString, 127, "7f00"},
                          Case{kIndexedField, 126, "fe"}, Case{kTableSizeUpdate, UINT32_MAX, "3fe0ffffff0f"}}) {
        HpackOutputStream output;
        output.WritePrefix(c.prefix);
        output.WriteInteger(c.value);
        const std::string bytes = output.Take();
        EXPECT_EQ(ToHex(bytes), c.bytes);

        // The limit of 0 holds for strings only, so integers still pass.
        HpackInputStream input(0, bytes);
        uint32_t value;
        // A prefix that differs in its last bit must be refused and leave the stream as it was,
        // for the next line reads from the same place.
        EXPECT_FALSE(input.ConsumeIfPrefix({uint8_t(c.prefix.bits ^ 1), c.prefix.bit_size}));
        ASSERT_TRUE(input.ConsumeIfPrefix(c.prefix) && input.ReadInteger(&value)) << c.bytes;
        EXPECT_EQ(value, c.value);
        EXPECT_FALSE(input.HasMore());
    }
}

TEST(HpackStreams, RefuseIntegersThatAreCutOrTooLarge) {
    // The first two end too early. The next two go on for more than five further bytes or ask for
    // a sixth, although the value itself would be just 31. The fifth is 2^32, one more than fits,
    // and the last fills all five bytes.
    for (const char* bytes : {"3f", "3f80", "3f8080808080", "3f808080808000", "3fe1ffffff0f", "3fffffffff7f"}) {
        const std::string block = FromHex(bytes);
        HpackInputStream input(0, block);
        uint32_t value;
        EXPECT_FALSE(input.ConsumeIfPrefix(kTableSizeUpdate) && input.ReadInteger(&value)) << bytes;
    }
}

TEST(HpackStreams, BitsCrossBytes) {
    HpackOutputStream output;
    output.WriteBits(0b101, 3);
    // Five of these bits fill the first byte and two open the next. The six after them end it
    // exactly, as WriteBytes requires.
    output.WriteBits(0b1100110, 7);
    output.WriteBits(0b011101, 6);
    output.WriteBytes("x");
    EXPECT_EQ(ToHex(output.Take()), "b99d78");
}

// Huffman code

TEST(HpackHuffman, TheCodeIsComplete) {
    const std::vector<HpackHuffmanSymbol> code = BuildHpackHuffmanCode();
    ASSERT_EQ(code.size(), 257u);
    uint64_t space = 0;
    // A code of n bits takes 2^(32 - n) of the 2^32 possible beginnings. When the sum is exactly
    // 2^32, no run of bits is left without a symbol.
    for (const HpackHuffmanSymbol& symbol : code) space += uint64_t(1) << (32 - symbol.length);
    EXPECT_EQ(space, uint64_t(1) << 32);
    // The root has 512 slots and the other 43 tables share 314. Both counts depend on the index
    // widths in the table's source, so they change with those.
    EXPECT_EQ(SharedHpackHuffmanTable().decode_table_count(), 44u);
    EXPECT_EQ(SharedHpackHuffmanTable().decode_entry_count(), 826u);

    // The last symbol of a length has the right code only if all others of that length are there.
    struct Last {
        int id, length;
        uint32_t code;
    };
    // For example, 9 for 't' makes it the tenth five-bit code. The six-bit codes then start at 20,
    // and 45 for 'u' makes it the 26th of them.
    for (const Last& last :
         {Last{'t', 5, 0x9},    {'u', 6, 0x2d},       {'z', 7, 0x7b},       {'Z', 8, 0xfd},      {'?', 10, 0x3fc},     {'|', 11, 0x7fc},
          {'>', 12, 0xffb},     {'~', 13, 0x1ffd},    {'}', 14, 0x3ffd},    {'{', 15, 0x7ffe},   {208, 19, 0x7fff2},   {226, 20, 0xfffed},
          {230, 21, 0x1fffe8},  {233, 22, 0x3fffeb},  {239, 23, 0x7ffff4},  {237, 24, 0xfffff5}, {235, 25, 0x1ffffef}, {255, 26, 0x3ffffee},
          {254, 27, 0x7fffff0}, {249, 28, 0xffffffe}, {256, 30, 0x3fffffff}}) {
        EXPECT_EQ(code[last.id].length, last.length) << last.id;
        EXPECT_EQ(code[last.id].code >> (32 - last.length), last.code) << last.id;
    }
}

TEST(HpackHuffman, CodesEveryByteAndBack) {
    std::string all;
    for (int byte = 0; byte < 256; ++byte) all += char(byte);
    for (const std::string& text : {all, "no-cache"s, ""s}) {
        HpackOutputStream output;
        SharedHpackHuffmanTable().Encode(text, &output);
        const std::string coded = output.Take();
        EXPECT_EQ(SharedHpackHuffmanTable().EncodedLength(text), coded.size());
        std::string decoded;
        // The limit is the exact length of the text, so it has to be inclusive. The empty string
        // must come back from no bytes at all.
        EXPECT_TRUE(SharedHpackHuffmanTable().Decode(coded, text.size(), &decoded));
        EXPECT_EQ(decoded, text);
    }
}

TEST(HpackHuffman, EndsOfStrings) {
    struct Case {
        std::string coded;
        size_t max_length;
        bool good;
        std::string text;
    };
    // "no-cache" takes 43 bits, which leaves five of padding in six bytes. One more ff makes
    // thirteen, too many, even though the length limit would allow another symbol. In the last
    // case two five-bit codes enclose the 30-bit end code, 40 bits in all.
    for (const Case& c : {Case{"a8eb10649cbf", 8, true, "no-cache"}, Case{"a8eb10649cbf", 7, false, ""},
                          Case{"a8eb10649cbfff", 9, false, ""}, Case{"18", 1, true, "a"},  // padded with zeros
                          Case{"1fffffffe3", 2, true, "aa"}}) {                            // the end-of-string code adds nothing
        std::string text;
        EXPECT_EQ(SharedHpackHuffmanTable().Decode(FromHex(c.coded), c.max_length, &text), c.good) << c.coded;
        // After a refusal the text may hold what was decoded so far, so it counts only for good
        // cases.
        EXPECT_EQ(c.good ? text : "", c.text) << c.coded;
    }
}

TEST(HpackHuffman, RefusesCodesThatAreNotCanonical) {
    struct Case {
        std::vector<HpackHuffmanSymbol> symbols;
        int failed_symbol;
    };
    // In turn: an id that isn't its position, a gap behind the first code, and a third code when
    // two one-bit codes have used up all the room. The last code is in order but too short to pad
    // with, so no symbol is blamed and the number stays 0.
    for (const Case& c : {Case{{{0x00000000, 1, 0}, {0x80000000, 8, 2}}, 1}, Case{{{0x00000000, 1, 0}, {0xC0000000, 8, 1}}, 1},
                          Case{{{0x00000000, 1, 0}, {0x80000000, 1, 1}, {0x00000000, 8, 2}}, 2}, Case{{{0x00000000, 1, 0}}, 0}}) {
        HpackHuffmanTable table;
        EXPECT_FALSE(table.Initialize(c.symbols));
        EXPECT_EQ(table.failed_symbol(), c.failed_symbol);
    }
}

// Table

TEST(HpackHeaderTable, NumbersEntriesFromTheNewest) {
    HpackHeaderTable table;
    EXPECT_EQ(Entry(table, 0), "none");
    EXPECT_EQ(Entry(table, 1), ":authority: ");
    EXPECT_EQ(Entry(table, 61), "www-authenticate: ");
    EXPECT_EQ(Entry(table, 62), "none");
    const HpackTableEntry* a = table.AddEntry("a", "1");
    // Checked before the next addition, because the pointer is only good until the table changes.
    EXPECT_EQ(table.IndexOfEntry(*a), 62u);
    table.AddEntry("b", "2");
    table.AddEntry("c", "3");
    EXPECT_EQ(Entry(table, 62), "c: 3");
    EXPECT_EQ(Entry(table, 64), "a: 1");
    // Two additions have moved this entry from 62 to 64.
    EXPECT_EQ(table.IndexOfEntry(*table.FindByName("a")), 64u);
}

TEST(HpackHeaderTable, FindsTheLowestValueAndTheOldestCopy) {
    HpackHeaderTable table;
    for (const char* value : {"b", "a", "c", "a"}) table.AddEntry("x", value);
    table.AddEntry("cookie", "k");
    table.AddEntry("cookie", "k");
    const auto index = [&](const HpackTableEntry* entry) { return entry ? table.IndexOfEntry(*entry) : 0; };
    // From the newest, the numbers are 62 and 63 for the cookies, then 64 to 67 for the values a,
    // c, a and b. The lowest value is a, and its older copy has 66.
    EXPECT_EQ(index(table.FindByName("x")), 66u);
    EXPECT_EQ(index(table.FindByNameAndValue("x", "a")), 66u);
    EXPECT_EQ(index(table.FindByNameAndValue("cookie", "k")), 63u);
    // The static entry without a value wins over the two that were added.
    EXPECT_EQ(index(table.FindByName("cookie")), 32u);
    EXPECT_EQ(index(table.FindByName(":status")), 8u);
    EXPECT_EQ(index(table.FindByName("coo")), 0u);
    EXPECT_EQ(index(table.FindByNameAndValue("x", "")), 0u);
}

TEST(HpackHeaderTable, DropsTheOldestToMakeRoom) {
    HpackHeaderTable table;
    // The name and the fixed cost take 33 bytes, so this entry fills the table to the last byte.
    // The next one is a byte too large and leaves the table empty.
    EXPECT_TRUE(table.AddEntry("a", std::string(4096 - 33, 'x')));
    EXPECT_EQ(table.size(), 4096u);
    EXPECT_FALSE(table.AddEntry("a", std::string(4097 - 33, 'x')));
    EXPECT_EQ(table.size(), 0u);

    // Sizes of 100, 200 and 300 make 600. A limit of 500 drops the first and is met exactly; 450
    // then drops the second and leaves 300.
    for (size_t size : {100, 200, 300}) table.AddEntry("a", std::string(size - 33, 'x'));
    table.SetMaximumSize(500);
    EXPECT_EQ(table.size(), 500u);
    table.SetMaximumSize(450);
    EXPECT_EQ(table.size(), 300u);
    table.SetMaximumSize(0);
    // Even an empty field costs 32 bytes, so a table of size 0 can't hold it.
    EXPECT_FALSE(table.AddEntry("", ""));
    EXPECT_EQ(Entry(table, 62), "none");
}

// Decoder

/// A literal with a new name: `first` tells whether it goes into the table.
std::string Literal(char first, const std::string& name, const std::string& value) {
    HpackOutputStream output;
    // This byte also holds the name index, which is 0 in the values used here, so the name must
    // follow as a string.
    output.WriteBits(first, 8);
    output.WritePrefix(kRawString);
    output.WriteInteger(name.size());
    output.WriteBytes(name);
    output.WritePrefix(kRawString);
    output.WriteInteger(value.size());
    output.WriteBytes(value);
    return output.Take();
}

TEST(HpackDecoder, JoinsRepeatedFields) {
    const std::string block = Literal(0, "accept", "a") + Literal(0, "cookie", "x=1") + Literal(0x40, "accept", "b") +
                              Literal(0x10, "cookie", "") + Literal(0, "cookie", "y=2");
    // Values of one name are joined with a NUL, shown as %00, but cookies with a semicolon and a
    // space. An empty crumb keeps its place, and the kind of literal makes no difference.
    EXPECT_EQ(Decode(block), "accept: a%00b\ncookie: x=1; ; y=2\n");
}

TEST(HpackDecoder, TakesANameFromAnEntryThatMakesRoom) {
    HpackDecoder decoder(SharedHpackHuffmanTable());
    const std::string name(3000, 'n');
    EXPECT_EQ(Decode(&decoder, Literal(0x40, name, "")), name + ": \n");
    // Name 62, a new value; both together don't fit beside the old entry.
    EXPECT_EQ(Decode(&decoder, FromHex("7e 01 76")), name + ": v\n");
    EXPECT_EQ(Entry(decoder.header_table(), 62), name + ": v");
    EXPECT_EQ(Entry(decoder.header_table(), 63), "none");
}

TEST(HpackDecoder, PseudoHeadersComeFirst) {
    HpackDecoder decoder(SharedHpackHuffmanTable());
    EXPECT_EQ(Decode(&decoder, FromHex("84") + Literal(0, "user-agent", "x")), ":path: /\nuser-agent: x\n");
    // A regular field in the block before must not count against this one.
    EXPECT_EQ(Decode(&decoder, FromHex("84")), ":path: /\n");
    EXPECT_EQ(Decode(&decoder, Literal(0, "user-agent", "x") + FromHex("84")), "bad");
}

TEST(HpackDecoder, RefusesBadBlocks) {
    for (const std::string& block : {
             FromHex("80"),                     // index 0
             FromHex("be"),                     // an empty place of the table
             FromHex("7e 01 76"),               // a name from there
             FromHex("40 0161 0162 be 20 be"),  // emptied in the middle of the block
             FromHex("3f e2 1f"),               // a table of 4,097 bytes
             FromHex("00 01"),
             FromHex("00 0161 02 62"),    // cut
             FromHex("00 0161 82 ffff"),  // a whole byte of padding
             Literal(0, "a", std::string(16385, 'x')),
         }) {
        EXPECT_EQ(Decode(block), "bad") << ToHex(block).substr(0, 40);
    }
    // The counterparts that must pass: a table of exactly 4,096 bytes and a value of exactly
    // 16,384.
    EXPECT_EQ(Decode(FromHex("3f e1 1f")), "");
    EXPECT_EQ(Decode(Literal(0, "a", std::string(16384, 'x'))), "a: " + std::string(16384, 'x') + "\n");
}

TEST(HpackDecoder, BoundsABlockAndWhatItGrowsTo) {
    HpackDecoder decoder(SharedHpackHuffmanTable());
    EXPECT_TRUE(decoder.AppendBlockData(std::string(32768, '\x84')));
    // The refused byte isn't kept, so the 32,768 bytes before it still decode.
    EXPECT_FALSE(decoder.AppendBlockData("\x84"));
    EXPECT_TRUE(decoder.DecodeBlock());

    EXPECT_NE(Decode(&decoder, Literal(0x40, "x", std::string(4000, 'x'))), "bad");
    // Each byte names an entry of about 4,000 bytes, so 250 of them grow to about 1 MB, which is
    // allowed. The next block is within the limit on its bytes and fails only for what it would
    // grow to.
    EXPECT_NE(Decode(&decoder, std::string(250, '\xbe')), "bad");
    EXPECT_EQ(Decode(&decoder, std::string(28000, '\xbe')), "bad");  // 112 MB
}

// Encoder

TEST(HpackEncoder, WritesFieldsAsShortAsTheTableAllows) {
    HpackEncoder encoder(SharedHpackHuffmanTable());
    const SpdyHeaderBlock request{
        {":authority", "a.b"}, {":method", "GET"}, {":path", "/index"}, {":scheme", "https"}, {"accept", "a\0b"s}};
    // The host enters the table, the path doesn't. Huffman strings only where they are shorter.
    const std::string path = "0084b958d33f8560d5485f3f";
    // Index 1 names :authority, 82 and 87 are complete static fields, and 53 is a literal named by
    // index 19, accept. The value with a NUL becomes two fields. "a.b" would take 17 bits coded,
    // three bytes as before, and stays raw.
    EXPECT_EQ(ToHex(encoder.EncodeHeaders(request)),
              "4103612e62"
              "82" +
                  path +
                  "87"
                  "530161"
                  "530162");
    // The newest entry is accept: b at 62, followed by accept: a at 63 and the host at 64.
    EXPECT_EQ(ToHex(encoder.EncodeHeaders(request)),
              "c0"
              "82" +
                  path +
                  "87"
                  "bf"
                  "be");
    // The cookie stays in one piece, and its name is spelled out although the static table has it.
    EXPECT_EQ(ToHex(encoder.EncodeHeadersUncompressed({{"cookie", "a=1; b=2"}})),
              "0006636f6f6b6965"
              "08613d313b20623d32");
    // Still index 62, so the uncompressed block has added nothing.
    EXPECT_EQ(ToHex(encoder.EncodeHeaders({{"accept", "b"}})), "be");
}

TEST(HpackEncoder, SendsEachCrumbOnceAndInItsPlace) {
    HpackEncoder encoder(SharedHpackHuffmanTable());
    HpackDecoder decoder(SharedHpackHuffmanTable());
    // The second a=1 is dropped, while b=2 and b=1 are different crumbs and keep their order. A
    // semicolon without a space separates as well.
    EXPECT_EQ(Decode(&decoder, encoder.EncodeHeaders({{"cookie", "b=2; a=1;b=1; a=1"}})), "cookie: b=2; a=1; b=1\n");
    // Both crumbs are in the table by now and take one byte each.
    EXPECT_EQ(encoder.EncodeHeaders({{"cookie", "b=1; a=1"}}).size(), 2u);
}

TEST(HpackEncoder, FollowsThePeersTableSize) {
    const struct {
        std::vector<uint64_t> settings;
        // A setting equal to the current size says nothing. Of 0 and 100, both are told: 20 is
        // size 0, and 3f45 is 31 + 69 = 100. The last setting is cut to 4096.
        std::string opening;  // of the next block
    } steps[] = {{{4096}, ""}, {{1024}, "3fe107"}, {{}, ""}, {{0, 100}, "203f45"}, {{0}, "20"}, {{65536}, "3fe11f"}};
    HpackEncoder encoder(SharedHpackHuffmanTable());
    HpackDecoder decoder(SharedHpackHuffmanTable());
    // The second field takes 1033 bytes. It fits at 4096, but at 1024 it empties the table on both
    // sides before the third is added.
    const SpdyHeaderBlock block{{":method", "GET"}, {"a", std::string(1000, 'a')}, {"b", "b"}};
    for (const auto& step : steps) {
        for (const uint64_t size : step.settings) encoder.ApplyHeaderTableSizeSetting(size);
        const std::string encoded = encoder.EncodeHeaders(block);
        // 82 is the static :method field, so nothing else may stand between the size updates and
        // the first field.
        EXPECT_TRUE(ToHex(encoded).starts_with(step.opening + "82")) << step.opening;
        EXPECT_EQ(Decode(&decoder, encoded), TextFromHeaderBlock(block));
        EXPECT_EQ(decoder.header_table().size(), encoder.header_table().size());
    }
    encoder.ApplyHeaderTableSizeSetting(0);
    // A block without fields still has to tell the new size.
    EXPECT_EQ(ToHex(encoder.EncodeHeadersUncompressed({})), "20");
}

// Hosts and names recur and are found again, while paths are new each time. Ten of the blocks
// carry a value of 4,100 bytes, which empties both tables.
TEST(HpackEncoder, StaysInStepWithTheDecoder) {
    HpackEncoder encoder(SharedHpackHuffmanTable());
    HpackDecoder decoder(SharedHpackHuffmanTable());
    for (int i = 0; i < 500; ++i) {  // also with values that coding would make longer
        const SpdyHeaderBlock block{{":authority", "host" + std::to_string(i % 7)},
                                    {":path", "/" + std::to_string(i)},
                                    {"x-" + std::to_string(i % 30), std::string(i * 37 % 200, "ab\xE9"[i % 3])},
                                    {"y", std::string(i % 50 == 49 ? 4100 : 10, 'y')}};
        // Stops at the first difference, since blocks after it would be read against a table that
        // no longer matches.
        ASSERT_EQ(Decode(&decoder, encoder.EncodeHeaders(block)), TextFromHeaderBlock(block)) << i;
        ASSERT_EQ(decoder.header_table().size(), encoder.header_table().size()) << i;
    }
}

}  // namespace
}  // namespace net
