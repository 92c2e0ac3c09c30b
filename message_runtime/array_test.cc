/*
 * Checks PBMutableArray alone and then, through PBArrayOf, as part of a message. The growth tests
 * read capacity() and what a recording delegate heard; the next ones compare texts of exceptions,
 * equality and descriptions. The last one changes a message through short-lived faces and reads
 * the changes back through new ones.
 */
#include "message_runtime/array.h"

#include <gtest/gtest.h>

#include "message_runtime/test_messages/everything.proto.h"
#include "message_runtime/testing/bytes.h"

namespace dulm {
namespace {

// Packs a call into one number, count * 100 + the size before the addition: 133 means one element
// announced while 33 were there. Sizes must stay below 100 to be told apart.
struct Listener : PBMutableArrayDelegate {
    std::vector<uint64_t> heard;
    void pbMutableArrayWillAddElements(PBMutableArray& array, uint64_t count) override { heard.push_back(count * 100 + array.count()); }
};

TEST(MutableArray, SeldomMovesWhileItGrowsOneByOne) {
    auto array = make<PBMutableArray>(std::vector<std::string>());
    std::set<uint64_t> capacities;
    for (int i = 0; i < 100000; ++i) {
        array->add<std::string>("text");
        capacities.insert(array->capacity());
    }
    // Each new capacity means the block moved. Growing by half gets from 32 to 100000 in about
    // twenty steps; a fixed 32 at a time would take over 3000.
    EXPECT_LT(capacities.size(), 30u);
}

TEST(MutableArray, GrowsExactlyThenToMultiplesOf32AndTellsBefore) {
    auto array = make<PBMutableArray>(std::vector<int32_t>());
    Listener listener;
    array->setDelegate(&listener);
    array->appendArray(*make<PBMutableArray>(std::vector<int32_t>{1, 2, 3}));
    EXPECT_EQ(array->capacity(), 3u);
    array->add<int32_t>(4);
    // Half as much again as 3 is still below 32, so rounding decides. For element 33, 32 grows to
    // 48, which rounds up to 64.
    EXPECT_EQ(array->capacity(), 32u);
    while (array->count() < 33) array->add<int32_t>(0);
    EXPECT_EQ(array->capacity(), 64u);
    listener.heard.clear();
    array->ensureAdditionalCapacity(0);
    array->add<int32_t>(1);
    array->replace<int32_t>(0, 5);
    array->removeAllValues();
    // 33 comes from asking room for no elements, 133 from the add; replace and removeAllValues are
    // silent.
    EXPECT_EQ(listener.heard, (std::vector<uint64_t>{33, 133}));
    EXPECT_EQ(array->capacity(), 0u);
    // The array keeps a bare pointer, and the listener, declared later, is destroyed first.
    array->setDelegate(nullptr);
}

TEST(MutableArray, MisuseRaises) {
    auto array = make<PBMutableArray>(std::vector<double>{1});
    EXPECT_EQ(raised([&] { array->at<int32_t>(0); }),
              "PBArrayTypeMismatchException: array value type mismatch (expected 'PBArrayValueTypeInt32')");
    EXPECT_EQ(raised([&] { array->appendArray(*make<PBMutableArray>(std::vector<float>{1})); }),
              "PBArrayTypeMismatchException: array value type mismatch (expected 'array->_valueType')");
    EXPECT_EQ(raised([&] { array->at<double>(1); }), "NSRangeException: idx (1) beyond bounds (1)");
    EXPECT_EQ(raised([&] { make<TSTEverything>()->manyMessageArray().add(nullptr); }),
              "NSInvalidArgumentException: Attempting to add nil to a PBArray");
}

TEST(MutableArray, EqualityAndDescription) {
    auto ints = make<PBMutableArray>(std::vector<int32_t>{1, -2}), none = make<PBMutableArray>(std::vector<int32_t>());
    EXPECT_TRUE(ints->isEqual(*ints->mutableCopy()));
    EXPECT_FALSE(ints->isEqual(*none));
    // The element type counts even when both arrays are empty.
    EXPECT_FALSE(none->isEqual(*make<PBMutableArray>(std::vector<double>())));
    EXPECT_EQ(none->hash(), 200000u);
    const auto start = [](auto& array) { return format("<PBMutableArray %p> { ", static_cast<void*>(array.get())); };
    EXPECT_EQ(ints->description(), start(ints) + "1, -2 }");
    auto texts = make<PBMutableArray>(std::vector<std::string>{"a\nb", "c"});
    EXPECT_EQ(texts->description(), start(texts) + "\n\ta\n\tb,\n\tc\n }");
}

TEST(ArrayOf, IsAFaceOfTheMessagesArray) {
    auto message = make<TSTEverything>();
    message->setManyEnumArray({TSTColour::Green, TSTColour::Glow});
    message->manyEnumArray().replace(0, TSTColour::Red);
    EXPECT_EQ(message->manyEnumArray().vector(), (std::vector{TSTColour::Red, TSTColour::Glow}));
    message->setManyBoolArray({true, false});
    int set = 0;
    for (bool one : message->manyBoolArray()) set += one;
    EXPECT_EQ(set, 1);
    message->manyMessageArray().add(message->aMessage());
    // The loop hands out shared pointers, so a change to inner reaches the message in the array.
    for (auto&& inner : message->manyMessageArray()) inner->setAInt32(3);
    EXPECT_EQ(message->manyMessageArray()[0]->aInt32(), 3);
}

}  // namespace
}  // namespace dulm
