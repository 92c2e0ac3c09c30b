#include <gtest/gtest.h>

#include "platform/storage/json.h"
#include "platform/storage/property_list.h"

namespace dulm {
namespace {

/// Equal in kind too, where Value only asks for the same number.
bool same(const Value& a, const Value& b) {
    auto *x = a.getIf<Number>(), *y = b.getIf<Number>();
    return a == b && (!x || x->kind() == y->kind());
}

TEST(Json, ReadsNumbersExactlyAndKeepsTheirKind) {
    const auto read =
        valueFromJson(R"([9223372036854775807, 18446744073709551615, -9223372036854775808, 2.0, true, null, "ü\u0000\ud83d\ude00"])");
    ASSERT_TRUE(read) << read.error().description();
    const Array expected{INT64_MAX, UINT64_MAX, INT64_MIN, 2.0, true, Value(), std::string("ü\0😀", 7)};
    const auto& array = *read->getIf<Array>();
    ASSERT_EQ(array.size(), expected.size());
    for (size_t i = 0; i < array.size(); ++i) EXPECT_TRUE(same(array[i], expected[i])) << i << ": " << array[i].description();
    EXPECT_EQ(*jsonFromValue(*read), R"([9223372036854775807,18446744073709551615,-9223372036854775808,2.0,true,null,"ü\u0000😀"])");
}

TEST(Json, ReadsTextsThatWereCutWithinACharacter) {
    const auto read = valueFromJson(R"({"\udE00": ["\uD83D", "\ud83d…", "\ud83d\ud83d\ude00", "\\ud83d"]})");
    ASSERT_TRUE(read) << read.error().description();
    EXPECT_EQ(*read, Value(Dictionary{{"\ufffd", Array{"\ufffd", "\ufffd…", "\ufffd😀", "\\ud83d"}}}));
    EXPECT_FALSE(valueFromJson(R"(["\ud83"])"));
}

TEST(Json, RefusesWhatIsNoJson) {
    const std::string deep(513, '[');
    for (const std::string& text :
         {std::string(), std::string("1"), std::string("\"a\""), std::string("[1,]"), std::string("{\"a\" 1}"), std::string("[1] x"),
          std::string("[\"\xff\"]"), std::string("[1e999]"), deep + std::string(513, ']'), std::string(10'000'000, '[')})
        EXPECT_FALSE(valueFromJson(text)) << text.substr(0, 20);
    EXPECT_TRUE(valueFromJson(deep.substr(1) + std::string(512, ']')));
    EXPECT_TRUE(valueFromJson(" {\"a\": [], \"a\": {}} "));
}

TEST(Json, WritesOnlyWhatItCanReadAgain) {
    const Value value = Dictionary{{"a", Array{1, 0.1f, 1e300}}, {"b", Dictionary{}}};
    EXPECT_EQ(*jsonFromValue(value), R"({"a":[1,0.1,1e+300],"b":{}})");
    EXPECT_EQ(*valueFromJson(*jsonFromValue(value, JsonStyle::Pretty)), *valueFromJson(*jsonFromValue(value)));
    for (const Value& bad :
         {Value("text"), Value(), Value(Array{Data("x")}), Value(Array{Date()}), Value(Array{NAN}), Value(Array{"\xff"})})
        EXPECT_FALSE(jsonFromValue(bad)) << bad.description();
}

TEST(PropertyList, KeepsTypesApartInBothFormats) {
    const Dictionary each{{"boolean", true},
                          {"one", 1},
                          {"negative", -3},
                          {"least", INT64_MIN},
                          {"most", UINT64_MAX},
                          {"real", 1.0},
                          {"tenth", 0.1},
                          {"text", "a<b>&amp; \"ü😀\"\n"},
                          {"empty", ""},
                          {"data", Data("\0\xff", 2)},
                          {"no data", Data()},
                          {"date", Date(5)},
                          {"before", Date(-5)},
                          {"future", Date::distantFuture()},
                          {"past", Date::distantPast()},
                          {"array", Array{}},
                          {"", Dictionary{}}};
    for (auto format : {PropertyListFormat::Xml, PropertyListFormat::Binary}) {
        const auto data = propertyListFromValue(each, format);
        ASSERT_TRUE(data) << data.error().description();
        EXPECT_EQ(data->view().starts_with("bplist00"), format == PropertyListFormat::Binary);
        const auto read = valueFromPropertyList(*data);
        ASSERT_TRUE(read) << read.error().description();
        for (auto& [key, value] : each) EXPECT_TRUE(same((*read)[key], value)) << key << ": " << (*read)[key].description();
        EXPECT_EQ(read->getIf<Dictionary>()->size(), each.size());
    }
    EXPECT_EQ((*valueFromPropertyList(*propertyListFromValue(Array{Date(0.125)}))), Value(Array{Date(0.125)}));
}

TEST(PropertyList, RefusesWhatItCannotKeep) {
    for (const Value& bad : {Value(), Value(Array{Value()}), Value(NSError("a", 1)), Value(Array{std::string("a\0b", 3)}), Value("\xff")})
        EXPECT_FALSE(propertyListFromValue(bad, PropertyListFormat::Xml)) << bad.description();
    for (const char* bad : {"", "text", "bplist00", "<plist>", "<plist><array><integer>1</integer>", "{\"a\": 1}"})
        EXPECT_FALSE(valueFromPropertyList(Data(bad))) << bad;
}

/// A binary list of lists: each holds the next one `copies` times, and the last one holds "true".
Data nested(size_t levels, int copies) {
    std::string list = "bplist00", offsets;
    auto append = [](std::string& to, size_t number, int size) {
        while (size--) to += char(number >> 8 * size);
    };
    for (size_t level = 1; level <= levels; ++level) {
        append(offsets, list.size(), 3);
        list += char(0xa0 + copies);
        for (int i = 0; i < copies; ++i) append(list, level, 3);
    }
    append(offsets, list.size(), 3);
    const size_t table = list.size() + 1;
    list += '\x09' + offsets + std::string(6, '\0') + "\3\3";
    for (size_t number : {levels + 1, size_t(0), table}) append(list, number, 8);
    return Data(list);
}

TEST(PropertyList, NoFileEndsTheProgram) {
    EXPECT_TRUE(valueFromPropertyList(nested(500, 1)));
    EXPECT_TRUE(valueFromPropertyList(nested(10, 2)));
    EXPECT_FALSE(valueFromPropertyList(nested(1'000'000, 1)));
    EXPECT_FALSE(valueFromPropertyList(nested(60, 2)));
    std::string broken = propertyListFromValue(Dictionary{{"key", 1}})->string();
    broken[broken.find("key") + 1] = '\0';
    EXPECT_FALSE(valueFromPropertyList(Data(broken)));
    EXPECT_FALSE(valueFromPropertyList(Data(std::string("<plist><dict><key>a") + '\0' + "b</key><true/></dict></plist>")));
    const std::pair<std::string, std::string> levels[] = {{"<array><true/>", "</array>"},
                                                          {"<dict><key>k</key><true/><key>k</key>", "</dict>"},
                                                          {"<array a=\"></array>\">", "</array>"},
                                                          {"<array><?x \"?></array>\"?>", "</array>"},
                                                          {"<array><!DOCTYPE x [></array>]>", "</array>"}};
    for (auto& [begin, end] : levels) {
        std::string deep = "<plist>", whole;
        for (int i = 0; i < 300'000; ++i) deep += begin;
        whole = deep += "<true/>";
        for (int i = 0; i < 300'000; ++i) whole += end;
        EXPECT_FALSE(valueFromPropertyList(Data(whole + "</plist>"))) << begin;
        EXPECT_FALSE(valueFromPropertyList(Data(deep))) << begin << ", torn";
    }
}

}  // namespace
}  // namespace dulm
