/*
 * Checks the wire format and the text form against bytes written out in hexadecimal. Tables pair
 * an input with its text, its rewritten bytes or the exception that it raises, and loops run each
 * row through parsing and back. Further tests build data in code to reach the limits of depth and
 * memory, to show that long inputs don't slow down quadratically, and to pass messages through
 * streams with tiny buffers. The tests share only the helper parsed and no state.
 */
#include <gtest/gtest.h>

#include "message_runtime/test_messages/everything.proto.h"
#include "message_runtime/testing/bytes.h"
#include "message_runtime/text_form.h"

namespace dulm {
namespace {

// Passes no registry, so extensions would stay unknown here.
std::shared_ptr<TSTEverything> parsed(std::string_view hex) { return parseFromData<TSTEverything>(bytes(hex)); }

// What each type looks like. Every row is parsed, compared with the message in words, and written back.
TEST(Wire, EveryTypeHasItsForm) {
    // A tag is the number times 8 plus the wire type, as a varint: 82 01 is 2 + 128 = 130, so
    // field 16 with type 2, a length. 8b 01 and 8c 01 are 139 and 140, the start and end of group
    // 17.
    struct {
        const char *wire, *text;
    } const table[] = {
        {"08 01", "a_bool: true\n"},
        {"15 ff ff ff ff", "a_fixed32: 4294967295\n"},
        {"1d fe ff ff ff", "a_sfixed32: -2\n"},
        {"25 00 00 80 3f", "a_float: 1\n"},
        {"29 01 00 00 00 00 00 00 80", "a_fixed64: 9223372036854775809\n"},
        {"31 ff ff ff ff ff ff ff ff", "a_sfixed64: -1\n"},
        {"39 9a 99 99 99 99 99 b9 3f", "a_double: 0.1\n"},
        {"40 ff ff ff ff ff ff ff ff ff 01", "a_int32: -1\n"},  // ten bytes
        {"48 80 80 80 80 80 80 80 80 80 01", "a_int64: -9223372036854775808\n"},
        {"50 03", "a_sint32: -2\n"},
        {"58 ff ff ff ff ff ff ff ff ff 01", "a_sint64: -9223372036854775808\n"},
        {"60 ac 02", "a_uint32: 300\n"},
        {"68 ff ff ff ff ff ff ff ff ff 01", "a_uint64: 18446744073709551615\n"},
        {"72 03 00 ff 41", "a_bytes: \"\\000\\377A\"\n"},
        {"7a 02 c3 a9", "a_string: \"é\"\n"},
        {"82 01 02 08 01", "a_message {\n  a_bool: true\n}\n"},
        {"8b 01 08 05 8c 01", "Cluster {\n  size: 5\n}\n"},
        {"90 01 ff ff ff ff 0f", "a_enum: GLOW\n"},  // five bytes
        {"a8 01 01 a8 01 00", "many_bool: true\nmany_bool: false\n"},
        {"e0 01 01 e0 01 02", "many_int32: 1\nmany_int32: 2\n"},
        {"ab 02 0a 01 78 ac 02 ab 02 ac 02", "Crowd {\n  name: \"x\"\n}\nCrowd {\n}\n"},
        {"b0 02 01 b0 02 04", "many_enum: RED\nmany_enum: DEEP_BLUE\n"},
        {"ca 02 02 01 00", "packed_bool: true\npacked_bool: false\n"},
        {"ea 02 08 07 00 00 00 00 00 00 00", "packed_fixed64: 7\n"},
        {"82 03 04 01 02 ac 02", "packed_int32: 1\npacked_int32: 2\npacked_int32: 300\n"},
        {"9a 03 01 01", "packed_sint64: -1\n"},
        {"d2 03 06 02 ff ff ff ff 0f", "packed_enum: GREEN\npacked_enum: GLOW\n"},
    };
    for (auto& row : table) {
        // Names the row in a failure, since the checks below look the same for each.
        SCOPED_TRACE(row.wire);
        auto message = parsed(row.wire);
        EXPECT_EQ(messageTextForm(*message), row.text);
        EXPECT_EQ(message->data(), bytes(row.wire));
        // The size is computed without writing, so it needs a check of its own.
        EXPECT_EQ(message->serializedSize(), bytes(row.wire).size());
        // The way back from text has to give the same bytes, including whether a repeated field is
        // packed, which the text doesn't show.
        auto read = make<TSTEverything>();
        mergeTextForm(*read, row.text);
        EXPECT_EQ(read->data(), bytes(row.wire));
        // The copy must both compare equal and write the same, as a comparison alone could
        // overlook a field.
        auto copy = copyOf(*message);
        EXPECT_TRUE(copy->isEqual(*message));
        EXPECT_EQ(copy->data(), bytes(row.wire));
    }
    // A text may hold the character 0.
    EXPECT_EQ(parsed("7a 03 61 00 62")->aString().size(), 3u);
    // The bytes after the 0 have to survive writing too, where a C string would end.
    EXPECT_EQ(hex(parsed("7a 03 61 00 62")->data()), "7a 03 61 00 62");
}

TEST(Wire, WrongBytesRaise) {
    // The common beginning of parse errors. A row with nothing after it expects an empty reason.
    const std::string truncated = "NSParseErrorException: ";
    // Whole messages are compared, so a row also fixes which check speaks first. In the row with 8
    // > 7 the outer message starts at offset 3 with 4 bytes and ends at 7, while the inner one
    // starts at 6 with 2 bytes and would end at 8. 0e is 14, number 1 with wire type 6, and 02 is
    // number 0 with type 2.
    struct {
        std::string wire, raised;
    } const table[] = {
        {"00", truncated + "Invalid last tag 0"},
        {"08", truncated},
        {"08 80", truncated},
        {"40 ff ff ff ff ff ff ff ff ff ff 01", truncated + "Unable to read varint32"},
        {"48 ff ff ff ff ff ff ff ff ff ff 01", truncated + "Unable to read varint64"},
        {"15 01 02 03", truncated},
        {"7a 05 61", truncated},
        {"72 ff ff ff ff 0f", truncated},     // a negative length
        {"82 01 ff ff ff ff 0f", truncated},  // of a message
        {"82 01 05 08 01", truncated},        // the input ends inside the message, at the border of a field
        {"82 01 04 82 01 02 08 01", "NSInvalidArgumentException: byteLimit > oldLimit: 8 > 7"},
        {"82 01 02 8c 01", truncated + "Last tag: 140 should be 0"},
        {"8c 01", truncated + "Last tag: 140 should be 0"},
        {"8b 01 08 05", truncated + "Last tag: 0 should be 140"},
        {"8b 01 94 01", truncated + "Last tag: 148 should be 140"},
        {"0e", truncated + "Last tag: 14 should be 0"},  // a wire type that there isn't
        {"02 00", "NSInvalidArgumentException: Zero is not a valid field number."},
        {"82 03 03 80", truncated},
    };
    for (auto& row : table) EXPECT_EQ(raised([&] { parsed(row.wire); }), row.raised) << row.wire;

    // The last byte is the tag of a_int32 without a value, so the error comes after the bool was
    // stored.
    auto message = make<TSTEverything>();
    EXPECT_EQ(raised([&] { message->mergeFromData(bytes("08 01 40")); }), truncated);
    EXPECT_TRUE(message->aBool());  // what was read stays
}

TEST(Wire, InvalidTextReadsAsEmptyAndTheRestIsRead) {
    // c3 opens a UTF-8 sequence of two bytes, but 28 can't continue it. The length still says
    // where the field ends, so 08 01 is read in its place.
    auto message = parsed("7a 02 c3 28 08 01");
    EXPECT_EQ(message->aString(), "");
    EXPECT_TRUE(message->aBool());
}

// Messages within each other as deep as may be, and one deeper; the same for groups that nobody knows and message sets.
TEST(Wire, DepthIsBounded) {
    // Asking for aMessage gives a child that belongs to its parent once something in it is set;
    // the bool at the bottom therefore brings the whole chain into the data.
    auto messages = [](int depth) {
        auto message = make<TSTEverything>(), inner = message;
        for (int i = 0; i < depth; ++i) inner = inner->aMessage();
        inner->setABool(true);
        return message->data();
    };
    // A step adds two levels, an item and the set inside it. 31 steps and the last item make 63,
    // 32 steps make 65, so the two calls below fall on either side of 64.
    auto sets = [](int depth) {
        auto set = make<TSTSet>(), inner = set;
        for (int i = 0; i < depth; ++i) inner = inner->getExtension(TSTItem::item())->inner();
        inner->getExtension(TSTItem::item())->setName("x");
        return set->data();
    };
    // 1b is 27, the start of group 3, and 1c its end. Field 3 is known as a fixed number, so as a
    // group it is unknown.
    auto groups = [](int depth) { return Data(std::string(depth, '\x1b') + std::string(depth, '\x1c')); };
    auto* registry = TSTEverythingRoot::extensionRegistry();

    // The message is the same however deep the input goes, because reading stops at the first
    // level too many.
    const std::string tooDeep = "NSParseErrorException: recursionDepth(64) >= 64";
    EXPECT_EQ(raised([&] { parseFromData<TSTEverything>(messages(64)); }), "nothing");
    EXPECT_EQ(raised([&] { parseFromData<TSTEverything>(messages(65)); }), tooDeep);
    EXPECT_EQ(raised([&] { parseFromData<TSTEverything>(groups(64)); }), "nothing");
    // Deep enough to exhaust the stack if the depth were not bounded for unknown groups as well.
    EXPECT_EQ(raised([&] { parseFromData<TSTEverything>(groups(100000)); }), tooDeep);
    // Skipping recurses on its own path and needs the same bound.
    EXPECT_EQ(raised([&] { PBCodedInputStream(groups(100000)).skipMessage(); }), tooDeep);
    EXPECT_EQ(raised([&] { parseFromData<TSTSet>(sets(31), registry); }), "nothing");
    EXPECT_EQ(raised([&] { parseFromData<TSTSet>(sets(32), registry); }), tooDeep);
}

TEST(Wire, MessagesOfNothingDoNotFillTheMemory) {
    const auto repeated = [](std::string_view one, int count) {
        std::string all;
        for (int i = 0; i < count; ++i) all += bytes(one).view();
        return Data(all);
    };
    // Four bytes make a whole empty group, the start and end of field 37. 20000 of them are
    // accepted.
    EXPECT_EQ(parseFromData<TSTEverything>(repeated("ab 02 ac 02", 20000))->crowdArray().size(), 20000U);
    // 524288 groups are only 2 MiB of input but would each become a message.
    EXPECT_THROW(parseFromData<TSTEverything>(repeated("ab 02 ac 02", 1 << 19)), NSException);
    // The two inputs differ only in the field, 104 or 101, each with a length of 0. The number of
    // parts alone must not raise: what counts is how many messages remain.
    const auto parseExtended = [](const Data& data) { return parseFromData<TSTExtended>(data, TSTEverythingRoot::extensionRegistry()); };
    EXPECT_THROW(parseExtended(repeated("c2 06 00", 1 << 19)), NSException);
    EXPECT_NO_THROW(parseExtended(repeated("aa 06 00", 1 << 19))) << "parts of one message";
    std::string thirtyDeep;
    // Built from the inside out: each turn puts a header of 3 bytes before the i headers so far,
    // whose length is 3 * i. The 30 headers make 90 bytes.
    for (int i = 0; i < 30; ++i) thirtyDeep = format(" 82 01 %02x", 3 * i) + thirtyDeep;
    // 5a is those 90 bytes, and 5d is 93, with the 3 bytes of the header of field 36. Each part
    // thus leaves one more element with 30 messages inside it, although the outer field 16 is
    // merged.
    EXPECT_THROW(parseFromData<TSTEverything>(repeated("82 01 5d a2 02 5a" + thirtyDeep, 5000)), NSException) << "each part stays";
    // Each part is a group within a group, kept as one set inside another.
    EXPECT_THROW(parseFromData<TSTEverything>(repeated("1b 1b 1c 1c", 1 << 19)), NSException) << "groups that nobody knows";
}

// What a message doesn't know comes back after what it does: by number, and within one by kind.
TEST(Wire, UnknownFieldsAreKeptAndWrittenLast) {
    // In the packed row d2 03 is field 58 with the values 2, 5 and 4. No colour has the number 5,
    // so the length shrinks from 3 to 2 and the 5 follows as a varint of its own, under the tag d0
    // 03. In the second row the varints 5 and 6 come together, though a fixed number stood between
    // them.
    struct {
        const char *read, *written;
    } const table[] = {
        {"4b 08 01 4c 1a 01 78 08 01", "08 01 1a 01 78 4b 08 01 4c"},  // 9 a group, 3 bytes where a number belongs
        {"f8 0f 05 fd 0f 01 00 00 00 f8 0f 06", "f8 0f 05 f8 0f 06 fd 0f 01 00 00 00"},
        {"90 01 03", "90 01 03"},                                         // no such colour
        {"90 01 fe ff ff ff 0f", "90 01 fe ff ff ff ff ff ff ff ff 01"},  // a negative one grows to ten bytes
        {"d2 03 03 02 05 04", "d2 03 02 02 04 d0 03 05"},                 // packed: only the bad one leaves
        {"e2 01 02 01 02", "e2 01 02 01 02"},                             // packed where it shouldn't be
        {"80 03 01", "80 03 01"},                                         // and the other way round
        {"82 03 00", ""},                                                 // an empty packed field writes nothing
    };
    for (auto& row : table) {
        auto message = parsed(row.read);
        EXPECT_EQ(hex(message->data()), row.written) << row.read;
        EXPECT_EQ(message->serializedSize(), message->data().size());
        // What was written must read as the same message, even where the bytes have changed order.
        EXPECT_TRUE(parseFromData<TSTEverything>(message->data())->isEqual(*message));
    }
    // The unknown number doesn't reach the field, which still gives its default.
    EXPECT_EQ(parsed("90 01 03")->aEnum(), TSTColour::Red);
    // Number 255 comes in three kinds, and the text tells them apart: decimal for a varint, 0x for
    // a fixed number, braces for a group.
    EXPECT_EQ(messageTextForm(*parsed("f8 0f 05 fd 0f ff 00 00 00 fb 0f 0a 01 ff fc 0f")),
              "# --- Unknown fields ---\n255: 5\n255: 0xFF\n255: {\n  1: \"\\377\"\n}\n");
}

TEST(TextForm, ReadsBackWhatNobodyKnowsAndNamesTheLineThatIsWrong) {
    // The data of field 255 are 22 00, a quote and a character 0, so both kinds of escape are on
    // the way.
    const char* wire = "08 01 f8 0f 05 fd 0f ff 00 00 00 fa 0f 02 22 00 fb 0f 0a 01 ff fc 0f";
    auto message = make<TSTEverything>();
    mergeTextForm(*message, messageTextForm(*parsed(wire)));
    EXPECT_TRUE(message->isEqual(*parsed(wire)));
    // The bytes are the lowest double. Its text rounds to -1.79769313486232e+308, which is below
    // it, and the reader has to bring it back.
    mergeTextForm(*message, messageTextForm(*parsed("39 ff ff ff ff ff ff ef ff")));  // its 15 digits are beyond what fits
    EXPECT_EQ(message->aDouble(), std::numeric_limits<double>::lowest());

    struct {
        const char *text, *raised;
    } const table[] = {
        {"a_bool: true\nnope: 1", "line 2: expected a field of TSTEverything"},
        {"a_bool: 1", "line 1: expected true or false"},
        {"a_int32: 2147483648", "line 1: expected a number that fits"},
        {"a_enum: MAUVE", "line 1: expected a value of TSTColour"},
        {"a_message {\n", "line 2: expected \"}\""},
        {"a_string: \"x", "line 1: expected closing quotes"},
        {"}", "line 1: expected an end"},
        {"4294967297: 1", "line 1: expected the number of a field"},
        {"9: {\n 0: 1 }", "line 2: expected the number of a field"},
    };
    // The rows share one message, which may keep what was read before an error; only the exception
    // is compared.
    for (auto& row : table)
        EXPECT_EQ(raised([&] { mergeTextForm(*message, row.text); }), std::string("NSParseErrorException: ") + row.raised);
}

TEST(Wire, AMessageThatComesTwiceIsMergedAndANumberReplaced) {
    // Field 16 comes first with a bool and the number 1, then with the number 2: the bool stays
    // and the number is replaced. Outside it, 6 replaces 5 in the same way.
    auto message = parsed("82 01 04 08 01 40 01 82 01 02 40 02 40 05 40 06");
    EXPECT_EQ(messageTextForm(*message), "a_int32: 6\na_message {\n  a_bool: true\n  a_int32: 2\n}\n");
}

// A message that comes in many parts must not be copied for each of them, nor an extension.
TEST(Wire, PartsOfAMessageTakeLinearTime) {
    // Each part holds a message in a message with a single element of many_int32. Copying what is
    // there for every part would move about 100000² / 2 = 5 billion elements. The part of the
    // extension carries number 3 as a varint, which ends up among the unknown fields, so their
    // merging is measured too.
    const Data part = bytes("82 01 06 82 01 03 e0 01 01"), partOfExtension = bytes("aa 06 02 18 01");
    std::string nested, extended;
    for (int i = 0; i < 100000; ++i) nested += part.view(), extended += partOfExtension.view();
    EXPECT_EQ(parseFromData<TSTEverything>(Data(nested))->aMessage()->aMessage()->manyInt32Array().size(), 100000u);
    auto message = parseFromData<TSTExtended>(Data(extended), TSTEverythingRoot::extensionRegistry());
    EXPECT_EQ(message->getExtension(TSTEverythingRoot::child())->unknownFields()->getField(3)->varintList.size(), 100000u);
}

// A long repeated field must not be copied at every few elements.
TEST(Wire, ManyElementsTakeLinearTime) {
    std::string wire;
    // The length 3 is given because the last byte is 0 and would be lost from a plain literal. The
    // bytes are field 35 with an empty text.
    for (int i = 0; i < 300000; ++i) wire += std::string("\x9a\x02\x00", 3);
    EXPECT_EQ(parseFromData<TSTEverything>(Data(wire))->manyStringArray().size(), 300000u);
}

TEST(Wire, DelimitedMessagesFollowEachOther) {
    auto message = make<TSTEverything>();
    message->setAInt32(5);
    std::string sent;
    // The function returns how many bytes it took. With 3 bytes of buffer the second message has
    // to be passed on in pieces.
    PBCodedOutputStream out([&](std::string_view bytes) { return sent += bytes, bytes.size(); }, 3);  // a buffer that overflows
    message->writeDelimitedToCodedOutputStream(out);
    message->setAString("long enough to pass it");
    message->writeDelimitedToCodedOutputStream(out);
    // Up to three bytes may still wait in the buffer, and without this they would be missing from
    // sent.
    out.flush();
    // The first message takes 3 bytes: its length 02, then 40 05. What follows must be the second
    // alone.
    EXPECT_EQ(Data(sent.substr(3)), message->delimitedData());

    // The braces matter: with parentheses this line would declare a function.
    PBCodedInputStream in{Data(sent)};
    auto first = make<TSTEverything>(), second = make<TSTEverything>();
    // Each call must stop at the length it read, or the first message would take the text of the
    // second.
    first->mergeDelimitedFromCodedInputStream(in);
    second->mergeDelimitedFromCodedInputStream(in);
    EXPECT_EQ(messageTextForm(*first), "a_int32: 5\n");
    EXPECT_TRUE(second->isEqual(*message));
    EXPECT_TRUE(in.isAtEnd());

    // The message needs 26 bytes, 2 for the number and 2 + 22 for the text, so 4 can't hold it. A
    // stream over a fixed buffer has nowhere to pass the rest.
    char small[4];
    PBCodedOutputStream tooSmall(small, sizeof small);
    EXPECT_EQ(raised([&] { message->writeToCodedOutputStream(tooSmall); }), "OutOfSpace: ");
    // A function that takes no bytes must lead to an exception, not to endless attempts.
    PBCodedOutputStream broken([](std::string_view) { return 0; }, 4);
    EXPECT_EQ(raised([&] { message->writeToCodedOutputStream(broken); }), "WriteFailed: ");
}

}  // namespace
}  // namespace dulm
