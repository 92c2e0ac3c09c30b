/*
 * Checks the base types that the rest builds on: object identity and lifetime, shared bytes,
 * watched properties, values, and the printing and parsing of text. The tests don't depend on each
 * other, and many pin down edge cases such as overflow, missing arguments and malformed bytes.
 */
#include <gtest/gtest.h>

#include "platform/base/format.h"
#include "platform/base/property.h"
#include "platform/base/terminal.h"
#include "platform/base/text.h"
#include "platform/base/value.h"

namespace dulm {
namespace {

struct Event : NSObject {};
struct SuccessEvent : Event {};
struct Listener {
    virtual ~Listener() = default;
};
struct Sender : Listener, NSObject {};  // interface first, on purpose

TEST(Object, ClassChainAndNames) {
    auto event = make<SuccessEvent>();
    EXPECT_EQ(event->isa().name(), "SuccessEvent");
    EXPECT_EQ(event->isa().parent()->name(), "Event");
    EXPECT_EQ(event->isa().parent()->parent()->name(), "NSObject");
    EXPECT_FALSE(event->isa().parent()->parent()->parent());
    // The class chain passes over `Listener`, which is no NSObject, although it is the first base.
    EXPECT_EQ(make<Sender>()->isa().parent()->name(), "NSObject");
    EXPECT_TRUE(event->isa().isKindOf(typeid(Event)));
    EXPECT_FALSE(event->isa().isKindOf(typeid(Sender)));
}

TEST(Object, WeakReadsGoneWhenDestructionBeginsAndAttachmentsGoLast) {
    static std::vector<std::string> log;
    // The log is static because the local classes below can't reach automatic variables; it is
    // cleared in case the test runs repeatedly in one process.
    log.clear();
    struct Janitor {
        std::weak_ptr<NSObject> owner;
        ~Janitor() { log.push_back(owner.lock() ? "janitor sees owner" : "janitor"); }
    };
    struct Owner : NSObject {
        struct Member {
            ~Member() { log.push_back("member"); }
        } member;
        ~Owner() override { log.push_back(weak_from_this().lock() ? "alive" : "gone"); }
    };
    auto owner = make<Owner>();
    static int key;
    owner->attach(&key, std::shared_ptr<Janitor>(new Janitor{owner}));
    owner.reset();
    // The destructor's body runs first, when the last strong reference is already gone, then the
    // members go, and the attachments last.
    EXPECT_EQ(log, (std::vector<std::string>{"gone", "member", "janitor"}));
}

TEST(Object, WeaklyOrAnswersForAnObjectThatIsGone) {
    auto event = make<Event>();
    auto twice = weaklyOr(event.get(), -1, [](int number) { return 2 * number; });
    EXPECT_EQ(twice(4), 8);
    event.reset();
    EXPECT_EQ(twice(4), -1);
}

// A moved string_view keeps its value, so Data has to empty the source's view itself.
TEST(Data, IsEmptyOnceMovedFrom) {
    Data first("bytes"), second = std::move(first), third;
    third = std::move(second);
    EXPECT_TRUE(first.empty());
    EXPECT_TRUE(second.empty());
    EXPECT_EQ(third.view(), "bytes");
}

TEST(Property, WhatAGoneWatcherHeldMayAskForTheValue) {
    struct Asks {
        const Property<int>& size;
        int& last;
        ~Asks() { last = size; }
    };
    struct Owner : NSObject {};
    Property<int> size{1};
    int last = 0;
    auto owner = make<Owner>();
    size.watch(owner.get(), [held = std::shared_ptr<Asks>(new Asks{size, last})](int, int) {});
    owner.reset();
    // `last` began as 0, so the 1 expected below proves that the watcher's capture was destroyed,
    // and that its destructor could read the property and still saw the old value.
    size = 2;
    EXPECT_EQ(last, 1);
}

TEST(Value, NumbersAreEqualByValue) {
    EXPECT_EQ(Value(true), Value(1));
    EXPECT_EQ(Value(2), Value(2.0));
    // Both have the same 64 bits, yet one is the largest unsigned number and the other is
    // negative.
    EXPECT_NE(Value(uint64_t(-1)), Value(-1));
    // Equal values need equal hashes, or a hashed lookup with 2.0 would miss a 2.
    EXPECT_EQ(Value(2).hash(), Value(2.0).hash());
    EXPECT_NE(Value("1"), Value(1));
    EXPECT_EQ(Value(Dictionary{{"a", Array{1, "x"}}}), Value(Dictionary{{"a", Array{1.0, "x"}}}));
    EXPECT_EQ(Value(1e300).int64(), INT64_MAX);
    // As a double this float is about 0.100000001, so it must be printed with a float's precision.
    EXPECT_EQ(Value(0.1f).string(), "0.1");
}

TEST(Printing, FailedExpectationsShowWhatAValueSays) {
    const NSError full("Disk", 28);
    EXPECT_EQ(testing::PrintToString(Array{1, "one"}), "{ 1, one }");
    EXPECT_EQ(testing::PrintToString(std::optional(full)), "(" + full.description() + ")");
    EXPECT_EQ(testing::PrintToString(Data("a\x1")), "\"a\\x1\"");
    EXPECT_EQ(testing::PrintToString(Date(0.5)), "2001-01-01 00:00:00 +0000 (0.5)");
    EXPECT_EQ(testing::AssertionResult(Result<>(full)).message(), full.description());
}

TEST(Format, Table) {
    const std::shared_ptr<NSObject> none;
    EXPECT_EQ(format("%@ %@[%-5d] %c %@%@", "now", "dulm", 42, 'E', "", "text"), "now dulm[42   ] E text");
    EXPECT_EQ(format("%2$@ before %1$02d", 7, std::string("b")), "b before 07");
    // 2.25 is an exact tie and rounds to the even digit, 2.2, which the width of 5 pads with two
    // spaces.
    EXPECT_EQ(format("%@ %.*g %5.1f%% %lld %llu %zd", none, 3, 3.14159, 2.25, int64_t(-5), uint64_t(-1), size_t(3)),
              "(null) 3.14   2.2% -5 18446744073709551615 3");
    // The small negative number is widened to an int first, hence eight digits.
    EXPECT_EQ(format("%X%X", int8_t(-1), int8_t(5)), "FFFFFFFF5");
    EXPECT_EQ(format("%@ %", std::vector<std::string>{"a", "b"}), "(a, b) %");
    // A placeholder without an argument prints as null instead of reading past the arguments.
    EXPECT_EQ(format("%d %@", 1), "1 (null)");
    EXPECT_EQ(format("100%@", Value(2.5)), "1002.5");
}

TEST(Text, CommandsNoTerminal) {
    EXPECT_EQ(forTerminal("a\tb\nä 好"), "a\tb\nä 好");
    // The literal is split because `\x9b` would otherwise take the 2 as a further hex digit. Those
    // two bytes are U+009B, a control character that starts a terminal command just as escape and
    // `[` do.
    EXPECT_EQ(forTerminal("\x1b]52;c;eA==\a|\xc2\x9b"
                          "2J|\r\x7f"),
              "\ufffd]52;c;eA==\ufffd|\ufffd2J|\ufffd\ufffd");
}

TEST(Text, NumbersFromText) {
    EXPECT_EQ(integerFromText("  -12x"), -12);
    // Numbers too large for 64 bits stop at the limit instead of wrapping round.
    EXPECT_EQ(integerFromText("99999999999999999999"), INT64_MAX);
    EXPECT_EQ(integerFromText("-99999999999999999999"), INT64_MIN);
    EXPECT_EQ(integerFromText("x"), 0);
    EXPECT_TRUE(booleanFromText(" 007"));
    EXPECT_TRUE(booleanFromText("yes"));
    EXPECT_FALSE(booleanFromText("0"));
}

TEST(Text, Utf16UnitsAndBadBytes) {
    const std::string text = "a😀ü";
    // The emoji takes two UTF-16 units, so the lengths are 1 + 2 + 1 and the last letter starts at
    // unit 3.
    EXPECT_EQ(utf16Length(text), 4u);
    EXPECT_EQ(utf16Substring(text, 3), "ü");
    EXPECT_EQ(utf8FromUtf16(utf16FromUtf8(text)), text);
    // In turn: a byte that UTF-8 never uses, an overlong zero, a surrogate, a code point above
    // U+10FFFF, and a sequence cut short.
    for (const char* bad : {"\xff", "\xc0\x80", "\xed\xa0\x80", "\xf4\x90\x80\x80", "a\xe2\x82"}) EXPECT_FALSE(isValidUtf8(bad)) << bad;
    EXPECT_EQ(split("a,,b", ","), (std::vector<std::string>{"a", "", "b"}));
    EXPECT_EQ(split("", ","), (std::vector<std::string>{""}));
}

}  // namespace
}  // namespace dulm
