#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"
#include "platform/system/system_log.h"
#include "tag_manager/base/types.h"
#include "tag_manager/base/value_escape_util.h"
#include "tag_manager/testing/recorded_log.h"

namespace dulm {

namespace {

using namespace TAGTypes;

struct TagBase : testing::Test {
    SimulatedWorld world;
    std::shared_ptr<RecordedTagLog> log = RecordedTagLog::install();
};

TEST_F(TagBase, TextsBecomeNumbersOnlyAsAWhole) {
    const std::pair<const char*, std::optional<int64_t>> cases[] = {
        {"0", 0},   {" 42", 42},  {"42 ", {}},          {"12abc", {}},         {"", {}},
        {"3.9", 3}, {"-3.9", -3}, {"1e300", INT64_MAX}, {"-1e999", INT64_MIN}, {"99999999999999999999", INT64_MAX},
        {"nan", {}}};
    for (const auto& [text, expected] : cases) {
        const auto number = valueToInt64(objectToValue(text));
        EXPECT_EQ(number.isDefault, !expected) << text;
        EXPECT_EQ(number.value, expected.value_or(0)) << text;
    }
    EXPECT_EQ(log->count("error: Failed to convert 12abc to a number."), 1);
}

TEST_F(TagBase, ObjectsKeepTheirKindThroughAValue) {
    const Value object = Dictionary{{"list", Array{"a", 1, TAGBoolean::yes()}}, {"empty", ""}};
    EXPECT_EQ(valueToObject(objectToValue(object)), object);
    EXPECT_EQ(valueToString(objectToValue(object)).value, "{empty=, list=[a, 1, true]}");
    EXPECT_EQ(objectToValue(1.5)->string(), "1.5");
    EXPECT_EQ(objectToValue(true)->type(), TAGPValue_Type::Integer);
    EXPECT_TRUE(valueToBoolean(objectToValue("TRUE")).value);
    EXPECT_TRUE(valueToBoolean(objectToValue(1)).isDefault);
}

TEST_F(TagBase, OneMemberThatFailsFailsTheWhole) {
    EXPECT_EQ(objectToValue(Array{1, Array{Date()}}), defaultValue());
    EXPECT_EQ(log->take(), "error: Converting to Value from unknown object type: NSDate");
    EXPECT_NE(objectToValue(""), defaultValue());

    EXPECT_FALSE(valueToString(templateToValue({objectToValue("a"), objectToValue("")})).isDefault);
    EXPECT_TRUE(valueToString(templateToValue({objectToValue("a"), macroReferenceToValue("m")})).isDefault);
    const auto uneven = objectToValue(Dictionary{{"k", 1}});
    uneven->mapKeyArray().add(objectToValue("more"));
    EXPECT_TRUE(valueToObject(uneven).isNull());
}

TEST_F(TagBase, HashesWrapAround) {
    EXPECT_EQ(TAGPValueHash()(objectToValue(TAGBoolean::yes())), 992u);
    EXPECT_EQ(TAGPValueHash()(objectToValue(Array{-32})), (31 + uint64_t(-1) * 31) * 31);
}

TEST_F(TagBase, PercentEncodingKnowsNoPlus) {
    EXPECT_EQ(TAGValueEscapeUtil::urlEncode("a b/+~é"), "a%20b%2F%2B~%C3%A9");
    EXPECT_EQ(TAGValueEscapeUtil::urlDecode("a+b%20%c3%A9"), "a+b é");
    for (const char* wrong : {"%", "%4", "%zz", "%ff"}) EXPECT_FALSE(TAGValueEscapeUtil::urlDecode(wrong)) << wrong;
}

TEST_F(TagBase, TheDefaultLoggerWritesFromItsLevelUpwards) {
    const auto logger = make<TAGDefaultLogger>();
    logger->info("unseen");
    logger->warning("one\ntwo");
    for (const int level : {-1, 5}) {
        logger->setLogLevel(level);
        logger->error("unseen");
    }
    ASSERT_EQ(SystemLog::system().lines().size(), 1u);
    EXPECT_EQ(SystemLog::system().lines()[0].message, "QuembaTagManager warning: one\\ntwo");
}

}  // namespace

}  // namespace dulm
