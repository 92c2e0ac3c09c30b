/*
 * Checks value trees, their JSON form, the byte layout of pickles and the log's line format. The
 * value tests mostly compare whole JSON texts, which shows structure, order and number format at
 * once. The pickle tests fix stored bytes literally, then read good and damaged ones back. The
 * last test expects failed checks to end the process.
 */
#include "net/runtime/values.h"

#include <gtest/gtest.h>

#include "net/runtime/logging.h"
#include "net/runtime/pickle.h"

namespace net {

static std::string JSON(const Value& value) {
    std::string text;
    // The suffix puts the writer's false into the compared text, so one comparison covers both the
    // output and the result.
    return WriteValueAsJSON(value, text) ? text : text + " with gaps";
}

TEST(Values, KeepTreesUnderDottedPaths) {
    DictValue values;
    values.SetAtPath("a", 1);
    values.SetAtPath("a.b.c", "x");  // in place of the number
    values.SetAtPath("a.d", true);
    values.Set("a.b.c", 2.5);  // one key
    EXPECT_EQ(JSON(values), R"({"a":{"b":{"c":"x"},"d":true},"a.b.c":2.5})");
    EXPECT_EQ(*values.FindAtPath("a.b.c"), Value("x"));
    EXPECT_EQ(*values.Find("a.b.c"), Value(2.5));
    // "a.d" holds a boolean, so the path can't go on through it.
    EXPECT_EQ(values.FindAtPath("a.d.e"), nullptr);

    // The copy is a tree of its own: the removals below must not show in it.
    const DictValue before = values;
    Value removed;
    // Only "b" is pruned. "a" still holds "d" and stays.
    EXPECT_TRUE(values.RemoveAtPathAndPrune("a.b.c", &removed));
    EXPECT_EQ(removed, Value("x"));
    EXPECT_FALSE(values.RemoveAtPath("a.b"));  // gone, for it was left empty
    EXPECT_TRUE(values.RemoveAtPath("a.d"));
    // Removal without pruning leaves "a" behind, though it is empty.
    EXPECT_EQ(JSON(values), R"({"a":{},"a.b.c":2.5})");
    EXPECT_NE(values, before);
    EXPECT_EQ(JSON(before), R"({"a":{"b":{"c":"x"},"d":true},"a.b.c":2.5})");
}

TEST(Values, KnowTheirKind) {
    double number = 0;
    EXPECT_TRUE(Value(3).GetAsDouble(number));
    EXPECT_EQ(number, 3);
    int32_t integer;
    // A double is never taken for an integer, even when it is whole; the conversion goes one way
    // only.
    EXPECT_FALSE(Value(3.0).GetAsInteger(integer));
    EXPECT_FALSE(Value(true).GetAsInteger(integer));
    EXPECT_NE(Value(3), Value(3.0));
    // The constructor puts 0.0 in place of numbers that aren't finite.
    EXPECT_EQ(Value(NAN), Value(0.0));
}

TEST(JSONWriter, WritesCompactText) {
    EXPECT_EQ(JSON(ArrayValue{0.5, -0.25, 3.0, 1e21, 1e-7, -7, Value(), false}), "[0.5,-0.25,3.0,1e+21,1e-07,-7,null,false]");
    EXPECT_EQ(JSON(ArrayValue{dulm::Data("x", 1), 1}), "[,1] with gaps");
    EXPECT_EQ(JSON(ArrayValue{DictValue(), ArrayValue()}), "[{},[]]");
    // Of these only the quote, the backslash, "<" and the control characters below a space are
    // escaped. 0x7F and U+2028, the last three bytes, pass as they are.
    EXPECT_EQ(JSON("</a>\"\\\b\v\x7F\xE2\x80\xA8"), "\"\\u003C/a>\\\"\\\\\\b\\u000B\x7F\xE2\x80\xA8\"");
    EXPECT_EQ(JSON("\xFF"), "\"\xEF\xBF\xBD\" with gaps");
    std::string text = "x";
    // The text is added after the "x" that is there already, without quotes.
    EXPECT_TRUE(AppendEscapedJSONString(u"\u00E9\n", false, text));
    EXPECT_EQ(text, "x\xC3\xA9\\n");
}

TEST(Pickle, HasTheBytesThatFilesHold) {
    Pickle pickle;
    EXPECT_EQ(pickle.GetTotalAllocatedSize(), 68u);
    pickle.WriteUInt16(0x1234);
    pickle.WriteString("abc");
    pickle.WriteBool(true);
    pickle.WriteInt64(-2);
    // The first four bytes give the payload's size, 24, and each field is padded to a multiple of
    // four: 4 for the number, 4 + 4 for the string with its length, 4 for the flag, 8 for the
    // last. The length of 28 is given because the literal contains zeros.
    EXPECT_EQ(pickle.Bytes(), std::string_view("\x18\0\0\0\x34\x12\0\0\x03\0\0\0abc\0\x01\0\0\0\xFE\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 28));
    // The header's 4 bytes count too: 132 is 4 + 128, and 324 is 4 + 320.
    for (auto [size, allocated] : {std::pair(65, 132), std::pair(300, 324)}) {
        Pickle large;
        large.WriteBytes(std::string(size, 'x'));
        EXPECT_EQ(large.GetTotalAllocatedSize(), size_t(allocated));
    }
}

TEST(Pickle, ReadsWhatWasWritten) {
    Pickle pickle(10);
    EXPECT_EQ(pickle.HeaderFields().size(), 8u);
    pickle.HeaderFields()[0] = 'h';
    pickle.WriteDouble(1.5);
    pickle.WriteString("a");
    pickle.WriteInt(256);
    pickle.WriteBytes("12345");
    const std::string stored(pickle.Bytes());

    // It allocates nothing and reads from the stored string, which therefore has to stay while the
    // reader is used.
    const Pickle again = Pickle::ReadOnly(stored);
    EXPECT_EQ(again.GetTotalAllocatedSize(), 0u);
    PickleReader reader(again);
    double number = 0;
    std::string text;
    bool flag = true;
    std::string_view bytes;
    // Fields carry no kind, so they are read in the order of writing. The 256 is stored as 00 01
    // 00 00, and its first byte makes the flag false.
    EXPECT_TRUE(reader.ReadDouble(number) && reader.ReadString(text) && reader.ReadBool(flag) && reader.ReadBytes(5, bytes));
    EXPECT_EQ(number, 1.5);
    EXPECT_EQ(text, "a");
    EXPECT_FALSE(flag);  // only the first byte of its place counts
    EXPECT_EQ(bytes, "12345");
    // At the end, reading nothing still succeeds.
    EXPECT_TRUE(reader.ReadBytes(0, bytes));
    EXPECT_FALSE(reader.ReadBool(flag));
}

TEST(Pickle, StopsReadingAtTheFirstFieldThatIsNotThere) {
    using namespace std::string_literals;
    const auto reader = [](const std::string& bytes) { return PickleReader(Pickle::ReadOnly(bytes)); };
    int32_t number;
    std::string text;
    // One string claims 5 bytes where 4 are left, the other has a length of -1.
    const std::string short_string = "\x08\0\0\0\x05\0\0\0abcd"s, negative = "\x08\0\0\0\xFF\xFF\xFF\xFF\x01\0\0\0"s;
    EXPECT_FALSE(reader(short_string).ReadString(text));
    EXPECT_FALSE(reader(negative).ReadString(text));

    // Payload sizes of 3 and 2, too small for an integer; 9 with only 4 bytes there; and a text
    // shorter than the size field itself.
    const std::string three = "\x03\0\0\0abc"s, wrong = "\x02\0\0\0abcd"s, larger = "\x09\0\0\0abcd"s, none = "\x01";
    for (auto& bytes : {three, wrong, larger, none}) EXPECT_FALSE(reader(bytes).ReadInt(number));

    const std::string fields = "\x08\0\0\0\x01\0\0\0\x02\0\0\0"s;
    PickleReader after_failure = reader(fields);
    int64_t wide;
    EXPECT_TRUE(after_failure.ReadInt(number));
    // Four bytes are left and eight are needed.
    EXPECT_FALSE(after_failure.ReadInt64(wide));
    EXPECT_FALSE(after_failure.ReadInt(number));  // though it would fit
}

TEST(Logging, WritesOneLine) {
    testing::internal::CaptureStderr();
    LogRecord(LogSeverity(-1), "x") << "hidden";
    LogRecord(kLogError, "a/b\\loader", 12).WithSystemError(ENOENT) << "Can't open " << 7;
    const std::string line = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(line.ends_with(":ERROR:loader(12)] Can't open 7: No such file or directory\n")) << line;
    // The bracket, four digits, a slash and six digits make 12 characters before the first colon.
    // Output from the hidden record would come first and spoil this.
    EXPECT_EQ(line.find(':'), 12u) << line;  // [0305/090702:
}

TEST(LoggingDeathTest, StopsWhenACheckFails) {
    // The statement runs in a child process, and the pattern is matched against what that writes
    // to stderr.
    EXPECT_DEATH(Check(false, "size >= 0"), "FATAL:.*Check failed: size >= 0\\. ");
    EXPECT_DEATH(CheckEqual(3, 4, "a == b"), "Check failed: a == b \\(3 vs\\. 4\\)");
    EXPECT_DEATH(Pickle::ReadOnly(Pickle().Bytes()).WriteInt(1), "kCapacityReadOnly");
}

}  // namespace net
