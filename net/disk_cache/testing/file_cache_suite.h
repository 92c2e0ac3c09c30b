/*
 * Tests a file cache against killed processes, damaged files and a full disk. For the first, the
 * parent test starts this same program again to run the disabled test, hears through a pipe which
 * version of which key was stored, kills it and compares the folder it left with those reports. No
 * contents go through the pipe, because BodyOf computes them from key and version in either
 * process. The other two tests fill a cache with bodies they remember, harm its files or limit
 * their size, and compare what it still gives.
 */
#pragma once
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/testing/cache_backend_suite.h"
#include "net/runtime/files/directory_enumerator.h"
#include "platform/storage/testing/limits.h"

// What a cache that keeps files has to stand besides: real processes that are killed, and damaged files. Used like AnyCache:
//
//     INSTANTIATE_TEST_SUITE_P(BlockFile, AnyFileCache, testing::Values(BlockFileCacheMaker()));

namespace net {

class AnyFileCache : public testing::TestWithParam<FileCacheBackendMaker> {};

/// A cache that processes hand on to each other.
struct InheritedCache : CacheWorld {
    // With bodies of less than 50,000 bytes, 30 keys take under 1.5 million, far below the limit
    // of 40 MiB set in the constructor. A lack of room is therefore no excuse for a missing entry.
    static constexpr int kKeys = 30;

    // CacheWorld has already opened an empty cache, which is all the first round needs. To take
    // over a folder, that cache has to be closed and deleted first, so that the other one can move
    // into its place and be opened there.
    InheritedCache(const FileCacheBackendMaker& make, uint64_t seed, const FilePath& from)
        : CacheWorld({CacheType::kHttp, {}, 40 << 20}, make, seed) {
        if (from.empty()) return;
        LeaveFolder();
        DeleteCache(files.Path("cache"), true);
        MoveCache(from, files.Path("cache"));
        OpenCache();
    }
    // The cache thread may still have work to do on the files after the reset. The second of
    // running lets it finish before the folder is deleted or moved.
    void LeaveFolder() {
        cache.reset();
        run(1s);
    }
    // Size and letter both depend on key and version, so a stale or mixed body shows. Key 3 in
    // version 100,001 gives 99,701,000 % 50,000 = 1,000 bytes, and 100,004 % 26 = 8 makes them the
    // letter 'i'.
    static std::string BodyOf(int key, int version) {
        return std::string(size_t(version * 997 + key) % 50'000, char('a' + (key + version) % 26));
    }

    // Sent as raw bytes, which works because both ends are the same program. It must stay free of
    // pointers, and small enough for a pipe to take it in one piece, so that a kill can't leave
    // half a step behind.
    struct Step {  // what a process tells of its work
        int key;
        int version;  // of the entry that is closed now; 0: work on it begins
    };
};

/// What the other process runs. It is told by its environment what to do.
TEST_P(AnyFileCache, DISABLED_WritesUntilItIsKilled) {
    const auto seed = uint64_t(atoi(getenv("CACHE_SEED")));
    const int to_parent = atoi(getenv("CACHE_PIPE"));
    InheritedCache world(GetParam(), seed, FilePath(getenv("CACHE_FOLDER")));
    const auto tell = [&](const InheritedCache::Step& step) { (void)!write(to_parent, &step, sizeof step); };
    // The first message has a fixed length, and the parent reads exactly as much. One byte less is
    // copied, so that a zero ends the text.
    char folder[200] = {};
    world.files.Path("cache").value().copy(folder, sizeof folder - 1);
    (void)!write(to_parent, folder, sizeof folder);
    std::minstd_rand random(uint32_t(seed + 1));
    // Round 2 starts at 200,001, so rounds don't share versions as long as each stays below
    // 100,000 of them. No version is 0, which has a meaning of its own in Step.
    for (int version = int(seed) * 100'000 + 1;; version++) {
        const int key = int(random() / 7 % InheritedCache::kKeys);
        // Has to be told before the entry is touched. From here until the closing step the parent
        // demands nothing of this key; told later, a kill just after the Doom would look like a
        // loss.
        tell({key, 0});
        if (random() / 7 % 5 == 0) world.Doom(std::to_string(key));
        auto entry = world.Open(std::to_string(key));
        if (!entry) entry = world.Create(std::to_string(key));
        ASSERT_TRUE(entry);
        const std::string body = InheritedCache::BodyOf(key, version);
        world.Write(*entry, 0, 0, std::to_string(version), true);
        // Truncates, because a former body may have been longer. The second half is a write of its
        // own, so a kill can also fall between the two.
        world.Write(*entry, 1, 0, body.substr(0, body.size() / 2), true);
        world.Write(*entry, 1, int(body.size() / 2), body.substr(body.size() / 2));
        entry.reset();
        world.run(1ms);  // until it is closed
        tell({key, version});
    }
}

/// Each process goes on with what the one before it left, and is killed in the middle of a store, more often than not.
TEST_P(AnyFileCache, LosesOnlyWhatAKilledProcessHeldOpen) {
    const auto& this_test = *testing::UnitTest::GetInstance()->current_test_info();
    // The end of the test's name, such as "/0", is the index of the parameter. With it the child
    // runs the disabled test with the same kind of cache.
    const std::string name = this_test.name(), filter = std::string("--gtest_filter=") + this_test.test_suite_name() +
                                                        ".DISABLED_WritesUntilItIsKilled" + name.substr(name.rfind('/'));
    const SampleFiles files;
    FilePath left;
    std::minstd_rand random;
    std::map<int, int> versions;  // that must be there
    for (int round = 0; round < dulm::seeds(15); round++) {
        SCOPED_TRACE(round);
        int from_child[2];
        ASSERT_EQ(pipe(from_child), 0);
        // Set before the fork, so that the child inherits them through execl. The pipe's end stays
        // open across it too and keeps its number.
        setenv("CACHE_SEED", std::to_string(round).c_str(), true);
        setenv("CACHE_PIPE", std::to_string(from_child[1]).c_str(), true);
        setenv("CACHE_FOLDER", left.c_str(), true);
        const pid_t child = fork();
        if (child == 0) {
            execl("/proc/self/exe", "other process", filter.c_str(), "--gtest_brief=1", "--gtest_also_run_disabled_tests", nullptr);
            // Reached only if execl fails. _exit skips the exit handlers and buffers copied from
            // the parent. The pipe is then closed, and the parent fails at reading the folder
            // instead of waiting.
            _exit(1);
        }
        // As long as the parent held a writing end itself, the pipe would never come to its end,
        // and the loop after the kill would wait forever.
        close(from_child[1]);
        char folder[200];
        ASSERT_TRUE(ReadFromDescriptor(from_child[0], folder, sizeof folder));
        InheritedCache::Step step;
        // Follows 0 to 199 steps and then kills. The child doesn't wait for the parent, so the
        // kill can hit it anywhere in its work.
        for (int steps = int(random() / 7 % 200);
             steps > 0 && ReadFromDescriptor(from_child[0], reinterpret_cast<char*>(&step), sizeof step); steps--)
            versions[step.key] = step.version;
        kill(child, SIGKILL);
        int status = 0;
        // The child must be dead before the rest of the pipe is read. What it told between the
        // last step read here and its death still counts: without it, versions would lag behind
        // the cache.
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        while (ReadFromDescriptor(from_child[0], reinterpret_cast<char*>(&step), sizeof step)) versions[step.key] = step.version;
        close(from_child[0]);

        InheritedCache world(GetParam(), 0, FilePath(folder));
        // The killed child can't clean up after itself. The cache has been moved out by now, so
        // what is left around it can go.
        DeleteFilePath(FilePath(folder).GetDirName(), true);
        for (int key = 0; key < InheritedCache::kKeys; key++) {
            const auto entry = world.Open(std::to_string(key));
            // 0 if the key was never reported or was being worked on at the kill. Such an entry
            // may be missing or have some version, but its body must fit the version it names.
            // After a last step of {3, 100001}, stream 0 has to say "100001" and stream 1 has to
            // hold the body for it.
            const int must_be = versions[key];
            if (!entry) {
                EXPECT_EQ(must_be, 0) << key;
                continue;
            }
            const std::string version = world.Read(*entry, 0);
            EXPECT_TRUE(!must_be || version == std::to_string(must_be)) << key << " " << version;
            EXPECT_TRUE(world.Read(*entry, 1) == InheritedCache::BodyOf(key, atoi(version.c_str()))) << key << " " << version;
        }
        world.LeaveFolder();
        // The world of this round ends here, so the cache is parked in a folder that lasts for the
        // whole test, where the next child picks it up.
        left = files.Path("left");
        ASSERT_TRUE(MoveCache(world.files.Path("cache"), left));
    }
}

/// A cache whose files can be tampered with while it is closed.
struct DamagedCacheWorld : CacheWorld {
    DamagedCacheWorld(const FileCacheBackendMaker& make, uint64_t seed)
        : CacheWorld({CacheType::kHttp, {}, 8 << 20}, make, seed), random(uint32_t(seed + 1)) {
        SetLogListener([](const std::string&) {});  // there is much to say
    }
    ~DamagedCacheWorld() { SetLogListener(nullptr); }

    // A number from 0 to one_of - 1, so Chance(3) == 0 holds about one time in three. one_of must
    // not be 0.
    size_t Chance(size_t one_of) { return random() / 7 % one_of; }

    std::vector<FilePath> Files() const {
        std::vector<FilePath> paths;
        DirectoryEnumerator entries(files.Path("cache"), true, DirectoryEnumerator::kFiles);
        for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) paths.push_back(path);
        // The order of a directory listing isn't fixed. Sorted, the same number picks the same
        // file again.
        std::sort(paths.begin(), paths.end());
        return paths;
    }

    /// Bodies of all sizes under keys of all sizes.
    void Fill() {
        for (int i = 0; i < 40; i++) {
            // Key 7 is "7" and 35 letters, key 10 is "10" and 1,000 letters.
            const std::string key = std::to_string(i) + std::string(i % 10 == 0 ? 1000 : i * 5, 'k');
            const auto entry = Create(key);
            ASSERT_TRUE(entry);
            // From 0 bytes for the first to 39 * 39 * 20 = 30,420 for the last, 410,800 in all.
            // That is far below the limit of 8 MiB, so all of them fit.
            bodies[key] = std::string(size_t(i) * size_t(i) * 20, char('a' + i % 26));
            ASSERT_EQ(Write(*entry, 0, 0, "headers"), 7);
            ASSERT_EQ(Write(*entry, 1, 0, bodies[key]), int(bodies[key].size()));
        }
        const auto sparse = Create("sparse");
        WriteSparse(*sparse, 1'000'000, std::string(100'000, 's'));
    }

    /// Whatever has become of the cache, it can be used. The number of bytes that are wrong in the bodies that it still gives.
    size_t UseEverything() {
        size_t wrong = 0;
        for (const auto& [key, body] : bodies) {
            const auto entry = Open(key);
            if (!entry) continue;
            const std::string found = Read(*entry, 1);
            // A lost entry or an error is acceptable. The bodies are runs of one small letter, so
            // none can be taken for an error's name.
            if (found.starts_with("ERR_")) continue;
            EXPECT_EQ(found.size(), body.size()) << key.substr(0, 10);
            for (size_t i = 0; i < std::min(found.size(), body.size()); i++) wrong += found[i] != body[i];
        }
        if (const auto sparse = Open("sparse")) {
            // Asks for twice as much as was written, and then writes exactly where the old data
            // ended. The results don't matter, only that the calls come back.
            ReadSparse(*sparse, 1'000'000, 200'000);
            WriteSparse(*sparse, 1'100'000, "more");
        }
        const auto iterator = cache->CreateIterator();
        // The tests put in 61 entries at most, so a thousand can only come from damaged links.
        for (int i = 0; Next(*iterator); i++) EXPECT_LT(i, 1000) << "it goes round";
        for (const auto& [key, body] : bodies)
            if (Chance(3) == 0) Doom(key);
        for (int i = 0; i < 20; i++)
            if (const auto entry = Create("new" + std::to_string(i))) Write(*entry, int(Chance(3)), 0, std::string(Chance(30'000), 'n'));
        return wrong;
    }

    std::minstd_rand random;
    std::map<std::string, std::string> bodies;
};

TEST_P(AnyFileCache, IsHardlyHurtByDamagedFiles) {
    for (int seed = 0; seed < dulm::seeds(60); seed++) {
        SCOPED_TRACE(seed);
        DamagedCacheWorld world{GetParam(), uint64_t(seed)};
        world.Fill();
        world.cache.reset();
        world.run(1s);
        // One change for about half of the seeds, up to 20 for the others: 1 + 1 * 7 makes 8, for
        // instance.
        const size_t changes = 1 + world.Chance(2) * world.Chance(20);
        for (size_t i = 0; i < changes; i++) {
            const auto paths = world.Files();
            File file(paths[world.Chance(paths.size())], FileFlagOpen | FileFlagRead | FileFlagWrite);
            const auto length = size_t(file.GetLength());
            // length remains the old one, so the byte written below may land past the new end and
            // lengthen the file again.
            if (world.Chance(50) == 0) file.SetLength(int64_t(world.Chance(length + 1)));
            const size_t header = std::min<size_t>(length, world.Chance(2) ? 400 : 12'000);  // most of what matters
            // Half of the time some random byte, otherwise 0 or 255.
            const char byte = char(world.Chance(2) ? world.random() >> 9 : world.Chance(2) * 255);
            if (length > 0) file.Write(int64_t(world.Chance(2) ? world.Chance(header) : world.Chance(length)), &byte, 1);
        }
        world.OpenCache();
        const size_t wrong = world.UseEverything();
        // A change writes one byte, so it may spoil one byte of a body. If a damaged address
        // passed off other data as a body, far more would be wrong.
        EXPECT_LE(wrong, changes);
        world.ReopenCache();
        world.UseEverything();
        EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomAllEntries(callback); }), OK);
        const auto entry = world.Create("fresh");
        ASSERT_TRUE(entry);
        EXPECT_EQ(world.Write(*entry, 1, 0, "fresh"), 5);
        EXPECT_EQ(world.Read(*entry, 1), "fresh");
    }
}

TEST_P(AnyFileCache, LosesOnlyWhatAFullDiskRefuses) {
    int refused = 0;
    for (int seed = 0; seed < dulm::seeds(30); seed++) {
        SCOPED_TRACE(seed);
        DamagedCacheWorld world{GetParam(), uint64_t(seed)};
        world.Fill();
        // Lets the files of Fill be written before the limit comes into force.
        world.run(1s);
        std::map<std::string, std::string> late_bodies;
        {
            const dulm::LimitedFileSize limit(250'000 + world.Chance(100'000));  // what is there keeps its place
            for (int i = 0; i < 30; i++) {
                const std::string key = "late" + std::to_string(i);
                // One in five has 400,000 bytes, more than the highest limit of 349,999, and so
                // can't fit into one file. The others stay below 20,000.
                const std::string& body = late_bodies[key] =
                    std::string(world.Chance(5) ? world.Chance(20'000) : 400'000, char('a' + i % 26));
                const auto entry = world.Create(key);
                if (entry && world.Write(*entry, 1, 0, body) != int(body.size())) entry->Doom();  // as its users do
            }
            world.run(1min);  // the table can't be saved either
        }
        // The first pass asks the cache that met the refusals, the second one a cache that knows
        // only the files. Old bodies must all be there; late ones may be missing but not wrong.
        for (const bool is_reopened : {false, true}) {
            if (is_reopened) world.ReopenCache();
            for (const auto& [key, body] : world.bodies) {
                const auto entry = world.Open(key);
                ASSERT_TRUE(entry) << key.substr(0, 10);
                EXPECT_TRUE(world.Read(*entry, 1) == body) << key.substr(0, 10);
            }
            for (const auto& [key, body] : late_bodies) {
                const auto entry = world.Open(key);
                EXPECT_TRUE(!entry || world.Read(*entry, 1) == body) << key;
                refused += !entry;
            }
        }
        // The limit is gone by now, so a key that was refused must be usable again.
        for (const auto& [key, body] : late_bodies) {
            if (world.Open(key)) continue;
            const auto entry = world.Create(key);
            ASSERT_TRUE(entry);
            EXPECT_EQ(world.Write(*entry, 1, 0, "fresh"), 5);
            EXPECT_EQ(world.Read(*entry, 1), "fresh");
        }
    }
    // Without a single refusal the limit was never felt, and the checks above would have proved
    // nothing.
    EXPECT_GT(refused, 0);
}

}  // namespace net
