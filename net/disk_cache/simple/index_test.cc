/*
 * Checks the file that holds the table of a simple cache: when it is saved, which contents are
 * accepted, and how the table is gathered from the folder when the file is of no use. The tests
 * that read a table back fill a cache, close it so that the file is written, change files on the
 * disk and open the cache again; the entry count then shows which table was taken. The order of
 * these steps matters, since adding or removing files also changes the time of the folder. The
 * last test needs no cache and upgrades folders of several versions directly.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/simple/entry_format.h"
#include "net/disk_cache/simple/simple_backend.h"
#include "net/disk_cache/simple/version_upgrade.h"
#include "net/disk_cache/testing/cache_world.h"
#include "platform/base/encoding.h"

namespace net {
namespace {

using namespace std::chrono_literals;

const std::string kIndexFile = "cache/index-dir/the-real-index";

// The second that the constructor runs is enough to prepare the folder, load the table and save
// it, so each test begins with a cache at rest.
struct SimpleIndexWorld : CacheWorld {
    SimpleIndexWorld() : CacheWorld({CacheType::kHttp, {}, 20 << 20}, SimpleCacheMaker()) { run(1s); }

    // The temporary entry is closed at the end of the statement.
    void Put(const std::string& key) { Write(*Create(key), 1, 0, "body"); }
    // The destructor only asks for the table to be saved; the file is complete after the tasks
    // have run.
    void CloseCache() {
        cache.reset();
        run(1s);
    }
    void OpenAndLoad() {
        OpenCache();
        run(1s);
    }
    bool HasIndexFile() const { return PathExists(files.Path(kIndexFile)); }
    /// Disks may not keep the time of the last access, so it is set here.
    void SetFileTimes(const std::string& name, Time time) const {
        // The first is the time of the last access, the second that of the last change. Both get
        // whole seconds, which is all that the table can keep.
        const timespec both[] = {{time.ToUnixSeconds(), 0}, {time.ToUnixSeconds(), 0}};
        ASSERT_EQ(utimensat(AT_FDCWD, files.Path(name).c_str(), both, 0), 0);
    }
};

// The hit after 15 s puts the save off: there is still no file 19 s later, but there is one after
// 21 s. A delay counted from the writing of the entry alone would have ended earlier.
TEST(SimpleIndex, SavesItselfWhenNothingChangesAnyMore) {
    SimpleIndexWorld world;
    EXPECT_TRUE(world.HasIndexFile());  // a table that was gathered from the folder is saved at once
    DeleteCacheFile(world.files.Path(kIndexFile));
    // A save that was cut short can leave this file behind. The next save has to cope with it, and
    // it is gone at the end.
    world.files.Write("cache/index-dir/temp-index", "left over");
    world.Put("a");
    world.run(15s);
    world.cache->OnExternalCacheHit("a");
    world.run(19s);
    EXPECT_FALSE(world.HasIndexFile());
    world.run(2s);
    EXPECT_TRUE(world.HasIndexFile());
    EXPECT_FALSE(PathExists(world.files.Path("cache/index-dir/temp-index")));
}

TEST(SimpleIndex, FollowsNoLinkWhenItIsSaved) {
    SimpleIndexWorld world;
    world.files.Write("precious", "data");
    // The name that a save writes to first is now a link to another file. Opening it for writing
    // as it is would overwrite "precious".
    ASSERT_EQ(symlink(world.files.Path("precious").c_str(), world.files.Path("cache/index-dir/temp-index").c_str()), 0);
    DeleteCacheFile(world.files.Path(kIndexFile));
    world.Put("a");
    world.run(1min);
    EXPECT_TRUE(world.HasIndexFile());
    EXPECT_EQ(world.files.Read("precious"), "data");
}

/// The entry itself is deleted, so that only the file can tell of it.
TEST(SimpleIndex, IsReadOnlyFromASoundFile) {
    // Replaces as many bytes as the value has, so the file keeps its length. The type of the value
    // decides the width, which is why the cases spell out their casts.
    const auto put = [](std::string& file, size_t offset, auto value) {
        file.replace(offset, sizeof value, reinterpret_cast<const char*>(&value), sizeof value);
    };
    // Makes the first eight bytes fit a changed file again: the length of what follows them, 60
    // for a file of 68 bytes, and its checksum. Without this, a case would fail at the checksum
    // and never reach the check it is meant for.
    const auto seal = [&](std::string& file) {
        put(file, 0, uint32_t(file.size() - 8));
        put(file, 4, ContinueCrc(0, std::string_view(file).substr(8)));
    };
    // The offsets follow the layout of a file with one entry: version at 16, number of entries at
    // 20, hash at 36, last use at 44, size at 52, and the time of the folder in the last eight
    // bytes.
    struct {
        const char* what;
        std::function<void(std::string& file)> change;
        // How many entries the cache counts after loading: 1 if the file was believed, 0 if the
        // folder was searched instead, where the entry is no longer found.
        int entries;
    } const cases[] = {
        {"as it was written", [&](std::string&) {}, 1},
        {"sealed again", [&](std::string& file) { seal(file); }, 1},
        {"a changed byte", [&](std::string& file) { file[50] ^= 1; }, 0},
        {"a payload longer than the file", [&](std::string& file) { put(file, 0, uint32_t(file.size())); }, 0},
        {"nothing", [&](std::string& file) { file.clear(); }, 0},
        {"a later version", [&](std::string& file) { put(file, 16, uint32_t(7)), seal(file); }, 0},
        {"more entries than there is room for", [&](std::string& file) { put(file, 20, uint64_t(100'000'000)), seal(file); }, 0},
        {"the largest entry", [&](std::string& file) { put(file, 52, uint64_t(INT32_MAX)), seal(file); }, 1},
        {"a larger one", [&](std::string& file) { put(file, 52, uint64_t(1) << 31), seal(file); }, 0},
        {"a time before 1970", [&](std::string& file) { put(file, 44, int64_t(-5)), seal(file); }, 1},
        {"no time of the folder", [&](std::string& file) { file.resize(file.size() - 8), seal(file); }, 0},
        {"an older time of the folder", [&](std::string& file) { put(file, file.size() - 8, int64_t(1)), seal(file); }, 0},
    };
    SetLogListener([](const std::string&) {});
    for (const auto& [what, change, entries] : cases) {
        SimpleIndexWorld world;
        world.Put("abc");
        world.CloseCache();
        std::string file = world.files.Read(kIndexFile);
        // Up to 44 go the header and the hash of the only entry; its time, its size and the time
        // of the folder take 8 bytes each.
        ASSERT_EQ(file.size(), 44u + 24);
        EXPECT_EQ(dulm::lowercaseHex(file.substr(8, 36)), "6f79207265746e650600000001000000000000009d00000000000000a9993e364706816a");
        change(file);
        world.files.Write(kIndexFile, file);
        DeleteCacheFile(world.files.Path("cache/6a810647363e99a9_0"));
        // Has to come after the deletion, which sets the folder's time to now. With a time long
        // before the save, the folder counts as unchanged and the file may be used.
        world.SetFileTimes("cache", Time::UnixEpoch() + 1h);
        world.OpenAndLoad();
        EXPECT_EQ(world.cache->GetEntryCount(), entries) << what;
        // The table promises an entry whose files are missing. Opening it fails and also takes it
        // out of the table, so the count falls to 0.
        EXPECT_FALSE(world.Open("abc"));
        EXPECT_EQ(world.cache->GetEntryCount(), 0) << what;
    }
    SetLogListener(nullptr);
}

TEST(SimpleIndex, IsGatheredFromTheFolder) {
    SimpleIndexWorld world;
    for (const char* key : {"abc", "b", "c"}) world.Put(key);
    world.CloseCache();
    DeleteFilePath(world.files.Path("cache/index-dir"), true);
    // The name has the right length but is no hexadecimal number, so it is logged and not counted.
    world.files.Write("cache/zzzzzzzzzzzzzzzz_0");
    const Time long_ago = Time::UnixEpoch() + 24h * 365;
    // Without a file of the table, the last use comes from the times of the entry's own file. The
    // range below, one second from that moment, must therefore hit "abc" and leave "b" alone.
    world.SetFileTimes("cache/6a810647363e99a9_0", long_ago);
    SetLogListener([](const std::string& text) { EXPECT_NE(text.find("Invalid entry hash key filename"), std::string::npos) << text; });
    world.OpenAndLoad();
    SetLogListener(nullptr);
    EXPECT_EQ(world.cache->GetEntryCount(), 3);
    EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomEntriesBetween(long_ago, long_ago + 1s, callback); }), OK);
    EXPECT_FALSE(world.Open("abc"));
    EXPECT_TRUE(world.Open("b"));
}

TEST(SimpleIndex, MissesNothingWhenItsFolderCouldNotBeReadForAMoment) {
    SimpleIndexWorld world;
    world.Put("abc");
    world.CloseCache();
    const FilePath folder = world.files.Path("cache"), elsewhere = world.files.Path("elsewhere");
    const auto runner = world.cache_thread->task_runner();
    // One runner serves as cache thread and as worker pool. The index has no delegate, as nothing
    // here makes it delete entries.
    SimpleIndex index(nullptr, HistogramGroup(""), std::make_unique<SimpleIndexFile>(runner, runner, HistogramGroup(""), folder));
    // The folder is missing during the whole first attempt. An empty table taken from that would
    // hide "abc" for good.
    ASSERT_TRUE(MoveCache(folder, elsewhere));
    SetLogListener([](const std::string&) {});
    index.Initialize(Time::Now());
    world.run(30s);
    SetLogListener(nullptr);
    EXPECT_TRUE(index.Has(SimpleCacheEntryHashFromKey("abc")));  // as far as it knows
    ASSERT_TRUE(MoveCache(elsewhere, folder));
    world.run(1min);
    // The index has tried again by itself, since nobody called Initialize a second time.
    EXPECT_EQ(index.EntryCount(), 1u);
}

TEST(SimpleCacheFolder, HasAVersion) {
    const std::string magic = *dulm::bytesFromHex("305c72a71b6dfbfc"), rest(12, '\0');
    // Eight bytes of magic, four of version with the lowest byte first, and twelve zeros: 24 bytes
    // in all.
    const auto version = [&](char number) { return magic + number + std::string(3, '\0') + rest; };
    // Only 5, which is upgraded, and 6 are accepted. The others are too old, too new, empty, or
    // have the magic shifted by a lost byte or by eight characters in front.
    const std::pair<std::string, bool> cases[] = {
        {version(4), false},
        {version(5), true},
        {version(6), true},
        {version(7), false},
        {"", false},
        {version(6).substr(1), false},
        {"c3ca03c1" + version(6), false},
    };
    SetLogListener([](const std::string&) {});
    for (const auto& [index, is_good] : cases) {
        const SampleFiles files;
        files.Write("cache/index", index);
        files.Write("cache/the-real-index");
        files.Write("cache/6a810647363e99a9_0", "entry");
        EXPECT_EQ(UpgradeCacheDirectory(files.Path("cache")), is_good) << dulm::lowercaseHex(index);
        EXPECT_EQ(files.Read("cache/index") == version(6), is_good);
        // The upgrade from 5 removes the old table from the top of the folder; with any other
        // content of "index" it stays.
        EXPECT_EQ(PathExists(files.Path("cache/the-real-index")), index != version(5));
        EXPECT_EQ(files.Read("cache/6a810647363e99a9_0"), "entry");
    }
    const SampleFiles files;
    // A folder without the file "index" counts as new, even if it holds something else. An empty
    // "index", as above, is refused.
    files.Write("new/something");
    EXPECT_TRUE(UpgradeCacheDirectory(files.Path("new")));
    EXPECT_EQ(files.Read("new/index"), version(6));
    files.Write("cut-short/index", version(5));
    // A left-over of an interrupted upgrade makes the first attempt fail, but the second one gets
    // through.
    files.Write("cut-short/upgrade-index");
    EXPECT_FALSE(UpgradeCacheDirectory(files.Path("cut-short")));
    EXPECT_TRUE(UpgradeCacheDirectory(files.Path("cut-short")));
    SetLogListener(nullptr);
}

}  // namespace
}  // namespace net
