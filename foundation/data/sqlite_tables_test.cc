#include "foundation/data/sqlite_tables.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

struct Tables : testing::Test {
    SimulatedWorld world;
    const std::string path = pathAppending(NSFileManager::defaultManager().libraryFolder(), "notes.sql");
    SQLiteTables::Table notes{"Note", {{"time", SQLiteTables::Time, true, false}, {"content", SQLiteTables::Archived}}};
    int damages = 0;
    std::shared_ptr<SQLiteTables> file;

    Tables() { reopen(); }
    void reopen() {
        file = nullptr;
        file = *SQLiteTables::open(path, {notes}, [this](auto&) { ++damages; });
    }
    SQLiteTables::RowId add(double time, Value content) { return *file->insert("Note", {{"time", Date(time)}, {"content", content}}); }
    Array contents(const SQLiteTables::Selection& selection = {}) {
        Array all;
        for (auto& row : *file->fetch("Note", selection)) all.push_back(row.values["content"]);
        return all;
    }
};

TEST_F(Tables, ChangesCountAtOnceAndLastOnlyWhenSaved) {
    const Value kept = Dictionary{{"text", "it's"}, {"nothing", nullptr}, {"number", 2.5}};
    const auto first = add(1, kept);
    EXPECT_TRUE(file->hasChanges());
    ASSERT_TRUE(file->save());
    EXPECT_FALSE(file->hasChanges());
    add(2, "unsaved");
    ASSERT_TRUE(file->remove("Note", {first}));
    EXPECT_EQ(contents(), Array{"unsaved"});
    reopen();
    EXPECT_EQ(contents(), Array{kept});
    EXPECT_FALSE(file->insert("Note", {{"content", "without its time"}}));
}

TEST_F(Tables, SelectsInOrderAndNeverGivesAnIdTwice) {
    add(3, "c");
    add(1, "a");
    add(1, "b");
    const auto last = add(9, "d");
    EXPECT_EQ(contents({.orderBy = "time", .limit = 3}), (Array{"a", "b", "c"}));
    ASSERT_TRUE(file->removeSelected("Note", {.where = "time >= ?", .arguments = {Date(3)}}));
    EXPECT_EQ(*file->count("Note"), 2);
    EXPECT_GT(add(9, "e"), last);
}

TEST_F(Tables, ANewColumnKeepsTheRows) {
    const auto row = add(1, "old");
    ASSERT_TRUE(file->save());
    notes.columns.push_back({"seen", SQLiteTables::Time, true});
    reopen();
    EXPECT_EQ(contents({.where = "seen IS NULL"}), Array{"old"});
    ASSERT_TRUE(file->update("Note", row, {{"seen", Date(7)}}));
    EXPECT_EQ(file->fetch("Note", {})->at(0).values["seen"], Value(Date(7)));
    EXPECT_EQ(damages, 0);
}

TEST_F(Tables, AFileThatCannotBeOpenedForAWhileStays) {
    add(1, "kept");
    ASSERT_TRUE(file->save());
    file = nullptr;
    {
        const NoDescriptors none;
        EXPECT_FALSE(SQLiteTables::open(path, {notes}));
    }
    reopen();
    EXPECT_EQ(contents(), Array{"kept"});
}

TEST_F(Tables, ADamagedFileIsMadeAnew) {
    constexpr size_t page = 4096;
    for (int i = 0; i < 20; ++i) add(i, std::string(page / 2, 'a'));
    ASSERT_TRUE(file->save());
    file = nullptr;
    auto& files = NSFileManager::defaultManager();
    std::string onePageIsBad = files.read(path)->string();
    ASSERT_GT(onePageIsBad.size(), 10 * page);
    std::string oneKeyOfTheIndexIsBad = onePageIsBad;
    onePageIsBad.replace(8 * page, page, page, 'x');
    const size_t key = oneKeyOfTheIndexIsBad.find("\3\1\1\x0d\x0e");  // the fourteenth row's time
    ASSERT_NE(key, std::string::npos);
    oneKeyOfTheIndexIsBad[key + 3] = 12;  // and that row could never be removed
    int expected = 0;
    for (const std::string& damaged : {std::string(page, 'x'), onePageIsBad, oneKeyOfTheIndexIsBad}) {
        file = nullptr;
        ASSERT_TRUE(files.write(Data(damaged), path));
        reopen();
        EXPECT_EQ(damages, ++expected);
        add(1, "new");
        EXPECT_TRUE(file->save());
        EXPECT_EQ(contents(), Array{"new"});
    }
}

TEST_F(Tables, AreKeptAgainAfterTheirFileWasDamagedOrDeletedWhileItWasOpen) {
    auto& files = NSFileManager::defaultManager();
    const std::pair<Job, int> cases[] = {
        {[&] { std::ofstream(path, std::ios::in) << std::string(std::filesystem::file_size(path), 'x'); }, 1},
        {[&] { (void)files.remove(path); }, 1},
    };
    for (const auto& [harm, damagesSoFar] : cases) {
        add(1, "lost");
        ASSERT_TRUE(file->save());
        harm();
        EXPECT_FALSE(file->insert("Note", {{"time", Date(2)}}));
        add(3, "new");
        EXPECT_TRUE(file->save());
        EXPECT_EQ(contents(), Array{"new"});
        EXPECT_EQ(damages, damagesSoFar);
        reopen();
        EXPECT_EQ(contents(), Array{"new"});
    }
}

TEST_F(Tables, WhatAFullDiskKeepsIsNotSeenAgain) {
    const auto first = add(1, "removed");
    add(2, "kept");
    ASSERT_TRUE(file->save());
    {
        const LimitedFileSize full(0);
        EXPECT_FALSE(file->remove("Note", {first}));
        EXPECT_TRUE(file->save());
        EXPECT_EQ(contents({.limit = 1}), Array{"kept"});
        EXPECT_EQ(*file->count("Note"), 1);
    }
    add(3, "new");
    ASSERT_TRUE(file->save());
    reopen();
    EXPECT_EQ(contents(), (Array{"kept", "new"}));
}

}  // namespace
}  // namespace dulm
