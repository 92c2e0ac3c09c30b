/*
 * Pins down how a handshake message becomes bytes and how the bytes come back. A message is filled
 * tag by tag and serialized by GetSerialized; CryptoFramer then reads it, whole through
 * ParseMessage or in pieces through ProcessInput, which reports to a visitor. GetSerialized keeps
 * its bytes, so a test that sets more values afterwards needs MarkDirty before it looks again. The
 * typed getters and DebugString have tests of their own.
 */
#include "net/quic/crypto/crypto_handshake_message.h"

#include <gtest/gtest.h>

#include "net/quic/crypto/crypto_framer.h"
#include "platform/base/encoding.h"

namespace net {
namespace {

using namespace std::literals;

struct MessageLog : CryptoFramerVisitor {
    void OnError(CryptoFramer*) override { ++errors; }
    void OnHandshakeMessage(const CryptoHandshakeMessage& message) override { texts.push_back(message.DebugString()); }
    std::vector<std::string> texts;
    int errors = 0;
};

/// "a"_tag and so on sort before PAD, "Z"... after it: the fourth letter counts most.
CryptoHandshakeMessage MessageWith(std::initializer_list<QuicTag> tags, size_t minimum_size = 0) {
    CryptoHandshakeMessage message("CHLO"_tag);
    for (const QuicTag tag : tags) message.SetStringPiece(tag, TagToText(tag));
    message.set_minimum_size(minimum_size);
    return message;
}

TEST(CryptoHandshakeMessage, TravelsWithItsTagsInOrder) {
    CryptoHandshakeMessage message("CHLO"_tag);
    EXPECT_EQ(dulm::lowercaseHex(*message.GetSerialized()), "43484c4f00000000");
    message.SetStringPiece("VER"_tag, "ab");
    message.SetValue("ICSL"_tag, 30);
    message.SetStringPiece("SNI"_tag, "");
    EXPECT_EQ(message.GetSerialized()->size(), 8u);
    message.MarkDirty();
    // After the count, each index entry holds a tag and the place where its value ends, counted
    // from the first value: SNI at 0, VER at 0 + 2 = 2, ICSL at 2 + 4 = 6. The values follow in
    // the same order, so there are 8 + 3 * 8 + 6 = 38 bytes.
    EXPECT_EQ(dulm::lowercaseHex(*message.GetSerialized()),
              "43484c4f03000000"
              "534e490000000000"
              "5645520002000000"
              "4943534c06000000"
              "6162"
              "1e000000");
    const auto copy = CryptoFramer::ParseMessage(*message.GetSerialized());
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->tag_value_map(), message.tag_value_map());
    EXPECT_FALSE(CryptoFramer::ParseMessage(*message.GetSerialized() + "x"));
    EXPECT_FALSE(CryptoFramer::ParseMessage(message.GetSerialized()->substr(1)));
}

// The padding is what remains after the 8-byte head, 8 bytes of index for each value and for PAD,
// and 4 bytes a value: 1024 - 8 - 24 - 8 = 984. With AA alone the message has 20 bytes. A minimum
// of 20 thus adds nothing, while 22 needs PAD, whose index entry alone already makes it 28. A
// place of -1 means that no PAD is expected.
TEST(CryptoHandshakeMessage, IsPaddedBetweenItsValues) {
    const struct {
        std::vector<QuicTag> tags;
        size_t minimum_size, size, padding;
        int place;
    } cases[] = {
        {{"SNI"_tag, "VERS"_tag}, 1024, 1024, 1024 - 8 - 3 * 8 - 8, 0},
        {{"AA"_tag, "BB"_tag}, 100, 100, 100 - 8 - 3 * 8 - 8, 2},
        {{"AA"_tag, "VERS"_tag}, 100, 100, 100 - 8 - 3 * 8 - 8, 1},
        {{"AA"_tag}, 22, 28, 0, 1},
        {{"AA"_tag}, 20, 20, 0, -1},
    };
    for (const auto& c : cases) {
        CryptoHandshakeMessage message("CHLO"_tag);
        for (const QuicTag tag : c.tags) message.SetStringPiece(tag, "1234");
        message.set_minimum_size(c.minimum_size);
        ASSERT_TRUE(message.GetSerialized());
        EXPECT_EQ(message.GetSerialized()->size(), c.size);
        const auto copy = CryptoFramer::ParseMessage(*message.GetSerialized());
        ASSERT_TRUE(copy);
        const auto padding = copy->tag_value_map().find("PAD"_tag);
        ASSERT_EQ(padding != copy->tag_value_map().end(), c.place >= 0);
        if (c.place < 0) continue;
        EXPECT_EQ(std::distance(copy->tag_value_map().begin(), padding), c.place);
        EXPECT_EQ(padding->second, std::string(c.padding, '-'));
    }
    EXPECT_FALSE(MessageWith({"PAD"_tag}, 1000).GetSerialized());
}

TEST(CryptoHandshakeMessage, TakesAtMost128Values) {
    CryptoHandshakeMessage message("CHLO"_tag);
    for (QuicTag tag = 1; tag <= 128; ++tag) message.SetStringPiece(tag << 24, "");
    ASSERT_TRUE(message.GetSerialized());
    EXPECT_TRUE(CryptoFramer::ParseMessage(*message.GetSerialized()));
    // The message has 8 + 128 * 8 = 1032 bytes, so 5000 calls for a PAD, which would be value 129.
    // There is no MarkDirty here: set_minimum_size itself must drop the kept bytes.
    message.set_minimum_size(5000);
    EXPECT_FALSE(message.GetSerialized());
}

TEST(CryptoFramer, ReadsMessagesAsTheyArrive) {
    const std::string bytes = *MessageWith({"SNI"_tag, "VER"_tag}).GetSerialized() + *MessageWith({"SNI"_tag}, 100).GetSerialized();
    for (const size_t piece : {size_t(1), size_t(7), bytes.size()}) {
        MessageLog log;
        CryptoFramer framer;
        framer.set_visitor(&log);
        for (size_t i = 0; i < bytes.size(); i += piece) EXPECT_TRUE(framer.ProcessInput(bytes.substr(i, piece)));
        EXPECT_EQ(log.texts.size(), piece == bytes.size() ? 1u : 2u);  // one message a call
        // Empty input makes the framer go on with bytes it already holds. That brings out the
        // second message where both came in one call.
        EXPECT_TRUE(framer.ProcessInput(""));
        EXPECT_EQ(log.texts, (std::vector<std::string>{"CHLO<\n  SNI : \"SNI \"\n  VER : 'VER '\n>",
                                                       "CHLO<\n  PAD : (72 bytes of padding)\n  SNI : \"SNI \"\n>"}));
        EXPECT_EQ(framer.InputBytesRemaining(), 0u);
    }
}

// Each case breaks one rule: 0x81 = 129 values, the same tag twice, VER before SNI, ends that go
// back from 2 to 1, and a length that is refused at once instead of awaited.
TEST(CryptoFramer, RefusesWhatNoPeerSends) {
    const struct {
        const char* hex;
        QuicErrorCode error;
    } cases[] = {
        {"43484c4f81000000", QUIC_CRYPTO_TOO_MANY_ENTRIES},
        {"43484c4f02000000"
         "534e490000000000"
         "534e490000000000",
         QUIC_CRYPTO_DUPLICATE_TAG},
        {"43484c4f02000000"
         "5645520000000000"
         "534e490000000000",
         QUIC_CRYPTO_TAGS_OUT_OF_ORDER},
        {"43484c4f02000000"
         "534e490002000000"
         "5645520001000000",
         QUIC_CRYPTO_TAGS_OUT_OF_ORDER},
        {"43484c4f01000000"
         "534e4900ffffffff",
         QUIC_CRYPTO_INVALID_VALUE_LENGTH},  // 4 GB to wait for
    };
    for (const auto& c : cases) {
        MessageLog log;
        CryptoFramer framer;
        framer.set_visitor(&log);
        EXPECT_FALSE(framer.ProcessInput(dulm::bytesFromHex(c.hex).value()));
        EXPECT_EQ(framer.error(), c.error) << c.hex;
        // An error is final: even a well-formed message is refused afterwards, and the visitor
        // isn't told a second time.
        EXPECT_FALSE(framer.ProcessInput(*MessageWith({}).GetSerialized()));
        EXPECT_EQ(log.errors, 1);
        EXPECT_TRUE(log.texts.empty());
    }
}

TEST(CryptoHandshakeMessage, TellsMissingFromMalformed) {
    CryptoHandshakeMessage message;
    message.SetValue("IRTT"_tag, 5);
    message.SetVector("EXPY"_tag, std::vector<uint64_t>{7});
    // The entries are "ab", "c" and one that claims 5 bytes where only "d" is left. The sv suffix
    // keeps the zero bytes, at which a plain literal would end.
    message.SetStringPiece("PUBS"_tag, "\2\0\0ab\1\0\0c\5\0\0d"sv);
    uint32_t number;
    uint64_t large;
    QuicTagVector tags;
    EXPECT_EQ(message.GetUint64("EXPY"_tag, &large), QUIC_NO_ERROR);
    EXPECT_EQ(large, 7u);
    // The value has 4 bytes, so reading 8 fails, and the 7 from before gives way to 0.
    EXPECT_EQ(message.GetUint64("IRTT"_tag, &large), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER);
    EXPECT_EQ(large, 0u);
    EXPECT_EQ(message.GetUint32("XXXX"_tag, &number), QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND);
    EXPECT_EQ(message.GetTaglist("PUBS"_tag, &tags), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER);
    std::string_view text;
    EXPECT_EQ(message.GetNthValue24("PUBS"_tag, 1, &text), QUIC_NO_ERROR);
    EXPECT_EQ(text, "c");
    // Entry 2 is there but cut short, which is malformed. Below, the value ends right after entry
    // 0, so entry 1 is merely missing.
    EXPECT_EQ(message.GetNthValue24("PUBS"_tag, 2, &text), QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER);
    message.SetStringPiece("PUBS"_tag, "\2\0\0ab"sv);
    EXPECT_EQ(message.GetNthValue24("PUBS"_tag, 1, &text), QUIC_CRYPTO_MESSAGE_INDEX_NOT_FOUND);
}

TEST(CryptoHandshakeMessage, ShowsEachValueAsWhatItIs) {
    CryptoHandshakeMessage config("SCFG"_tag), message("REJ"_tag);
    config.SetTaglist("KEXS"_tag, {"C255"_tag, "P256"_tag});
    config.SetStringPiece("SCFG"_tag, *CryptoHandshakeMessage("SCFG"_tag).GetSerialized());  // no config holds another
    message.SetStringPiece("SCFG"_tag, *config.GetSerialized());
    // After two bytes in front come four of address and the port, lowest byte first: 0xbb + 1 *
    // 256 = 443.
    message.SetStringPiece("CADR"_tag, "\2\0\x7f\0\0\1\xbb\1"sv);
    message.SetStringPiece("STK"_tag, "\1\xab");
    message.SetValue("ICSL"_tag, 30);
    message.SetStringPiece("MSPC"_tag, "x");
    // The fourth letter decides the order: none in STK, then C, G, L and R. The inner SCFG stays
    // in hex, so the nesting ends after one level.
    EXPECT_EQ(message.DebugString(),
              "REJ <\n  STK : 0x01AB\n  MSPC: 0x78\n  SCFG: \n    SCFG<\n      SCFG: 0x5343464700000000\n      KEXS: 'C255','P256'\n    "
              ">\n  ICSL: 30\n"
              "  CADR: 127.0.0.1:443\n>");
}

}  // namespace
}  // namespace net
