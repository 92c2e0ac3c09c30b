#include <gtest/gtest.h>

#include "net/disk_cache/in_memory_rankings.h"
#include "net/disk_cache/net_log_parameters.h"

namespace net {
namespace {

struct Entry : InMemoryRankings<Entry>::Links {
    char name;
};

TEST(InMemoryRankings, ReadsTheSameFromBothEnds) {
    InMemoryRankings<Entry> rankings;
    Entry entries[] = {{{}, 'a'}, {{}, 'b'}, {{}, 'c'}};
    // A small letter is used, a capital one removed.
    const std::pair<char, std::string> steps[] = {{'A', ""},    {'a', "a"},  {'b', "ba"}, {'C', "ba"}, {'a', "ab"}, {'a', "ab"},
                                                  {'c', "cab"}, {'A', "cb"}, {'C', "b"},  {'B', ""},   {'c', "c"}};
    for (const auto& [step, order] : steps) {
        if (step >= 'a')
            rankings.MoveToFront(&entries[step - 'a']);
        else
            rankings.Remove(&entries[step - 'A']);
        std::string from_head, from_tail;
        for (Entry* entry = nullptr; (entry = rankings.NextOrHead(entry));) from_head += entry->name;
        for (Entry* entry = nullptr; (entry = rankings.PreviousOrTail(entry));) from_tail.insert(0, 1, entry->name);
        ASSERT_EQ(from_head, order);
        ASSERT_EQ(from_tail, order);
    }
}

TEST(CacheLogParameters, ShowWhatMatters) {
    const std::pair<DictValue, const char*> cases[] = {
        {SimpleEntryConstructionParameters(0xabc), R"({"entry_hash":"0x00000000000abc"})"},
        {SimpleEntryConstructionParameters(0), R"({"entry_hash":"0000000000000000"})"},
        {SimpleEntryConstructionParameters(UINT64_MAX), R"({"entry_hash":"0xffffffffffffffff"})"},
        {SimpleEntryCreationParameters("k", 0), R"({"key":"k","net_error":0})"},
        {SimpleEntryCreationParameters("k", -2), R"({"net_error":-2})"},
        {SparseRangeLogParameters(int64_t(1) << 32, 5), R"({"length":5,"start":"4294967296"})"},
        {SparseRangeLogParameters(1, 0), R"({"net_error":0})"},
    };
    for (const auto& [parameters, expected] : cases) {
        std::string json;
        WriteValueAsJSON(parameters, json);
        EXPECT_EQ(json, expected);
    }
}

}  // namespace
}  // namespace net
