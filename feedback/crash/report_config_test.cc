/*
 * Checks the limits of the string table, the exact bytes of a written configuration, and how far a
 * damaged one is still read. The file tests use a temporary folder, and the reading tests work on
 * plain strings.
 */
#include "feedback/crash/report_config.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "feedback/crash/testing/dump_reader.h"
#include "platform/base/result.h"
#include "platform/storage/testing/folder.h"

namespace dulm::quemba_shunwick {
namespace {

TEST(FixedStringTable, CutsLongKeysBeforeItComparesThem) {
    FixedStringTable table;
    const std::string key(300, 'k');
    table.set(key, "first");
    // Both calls must land in the same entry, although the 300-byte key is longer than what is
    // stored. Comparing the uncut key would fill entry 1 as well.
    table.set(key, std::string(300, 'v'));
    EXPECT_EQ(table.get(key.substr(0, 255)), std::string(255, 'v'));
    EXPECT_FALSE(table.entries()[1].isUsed());
    table.remove(key);
    EXPECT_FALSE(table.entries()[0].isUsed());
}

TEST(FixedStringTable, WhenFullDropsNewKeysUntilASlotIsFreed) {
    FixedStringTable table;
    // These are 65 keys for 64 entries, so "64" finds no room, while "63" got the last entry and
    // can still be changed.
    for (int number = 0; number <= 64; ++number) table.set(std::to_string(number), "v");
    EXPECT_EQ(table.get("64"), nullptr);
    table.set("63", "changed");
    EXPECT_STREQ(table.get("63"), "changed");
    table.set("5", std::nullopt);
    table.set("new", "v");
    // Entry 5 held "5" and is the first free one after its removal.
    EXPECT_STREQ(table.entries()[5].key.data(), "new");
}

TEST(ReportConfig, IsTheseBytes) {
    FixedStringTable table;
    table.set("note", "a\nb");
    // The second round adds the start time to the same table, which must bring the time since the
    // start with it.
    for (const bool knowsStart : {false, true}) {
        if (knowsStart) table.set("ShunwickProcStartTime", "98");
        const TemporaryFolder folder;
        ASSERT_TRUE(ReportConfigWriter().writeFile(folder.path.c_str(), "ID", table, {.since1970 = 100, .upSeconds = 2}));
        // The folder is new in each round, so its first entry is the file just written; the name's
        // ending is random and can't be predicted.
        const auto path = std::filesystem::directory_iterator(folder.path)->path();
        EXPECT_TRUE(path.filename().string().starts_with("Config-"));
        EXPECT_EQ(DumpReader::ofFile(path).bytes, "MinidumpDir\n" + std::to_string(folder.path.size()) + "\n" + folder.path +
                                                      "\nMinidumpID\n2\nID\nnote\n3\na\nb\n" +
                                                      (knowsStart ? "ShunwickProcStartTime\n2\n98\nShunwickProcessUpTime\n4\n2000\n" : "") +
                                                      "ShunwickProcessCrashTime\n3\n100\n");
    }
}

TEST(ReportConfig, IsReadAsFarAsItIsWhole) {
    // In order: blank lines before a key, a value with a line break, an empty value and one that
    // isn't UTF-8; a repeated key; a length beyond the end; a negative length; a key without a
    // length. The last three keep the record before the damage.
    const std::pair<std::string, Dictionary> cases[] = {
        {"\n\na\n3\nx\ny\nb\n0\n\nc\n1\n\xff\n", {{"a", "x\ny"}, {"b", ""}, {"c", Data("\xff")}}},
        {"a\n1\nx\na\n1\ny", {{"a", "y"}}},
        {"a\n1\nx\nb\n2000000000\ny\n", {{"a", "x"}}},
        {"a\n1\nx\nb\n-1\ny\n", {{"a", "x"}}},
        {"a\n1\nx\nb", {{"a", "x"}}},
    };
    for (const auto& [bytes, expected] : cases) EXPECT_EQ(reportConfigFromBytes(bytes), expected) << bytes;
    // Unlike a record that is cut off, a key that isn't ASCII raises instead of ending the reading
    // quietly.
    EXPECT_THROW(reportConfigFromBytes("\xe4\n1\nx\n"), NSException);
}

}  // namespace
}  // namespace dulm::quemba_shunwick
