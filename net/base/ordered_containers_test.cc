/*
 * Checks the order of both containers by writing their entries out as text, each key followed by
 * its value.
 */
#include "net/base/ordered_containers.h"

#include <gtest/gtest.h>

namespace net {
namespace {

std::string InOrder(const auto& map) {
    std::string text;
    for (const auto& [key, value] : map) text += key + std::to_string(value);
    return text;
}

TEST(LinkedHashMap, KeepsTheOrderOfInsertion) {
    // The byte 0xff counts as -1 even where char is unsigned: 97 * 131 - 1 = 12706.
    static_assert(TextHash()("a\xff") == 97 * 131 - 1);
    LinkedHashMap<std::string, int, TextHash> map;
    for (const char* key : {"c", "b", "a"}) map.Insert(key, 1);
    EXPECT_FALSE(map.Insert("c", 2).second);
    EXPECT_EQ(map.EraseAt(map.Find("b"))->first, "a");
    map.Insert("b", 2);
    EXPECT_EQ(InOrder(map), "c1a1b2");
}

TEST(RecentlyUsedCache, DropsWhatWasUsedLongestAgo) {
    RecentlyUsedCache<std::string, int> cache(2);
    cache.Put("a", 1);
    cache.Put("b", 1);
    cache.GetAndTouch("a");
    // The touch moved "a" to the front, so "b" is last and goes.
    cache.Put("c", 1);
    EXPECT_EQ(InOrder(cache), "c1a1");
    // The old "a" is erased before the size is checked, so "c" stays.
    cache.Put("a", 2);
    EXPECT_EQ(InOrder(cache), "a2c1");
    EXPECT_EQ(cache.GetAndTouch("b"), cache.end());
}

}  // namespace
}  // namespace net
