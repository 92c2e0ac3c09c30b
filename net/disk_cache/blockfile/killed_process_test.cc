/*
 * Checks what a cache on disk still holds after its process was killed without warning. The second
 * test starts its own binary again as another process, which runs the first test: endless stores,
 * with each step told through a pipe. The parent counts steps, kills the process, reads the rest
 * of the pipe and so knows which version of each key was last closed. It then opens the same files
 * itself, which makes the cache recover, and compares. The files go on to the next round's
 * process, so damage that a recovery left behind would show later.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/testing/cache_world.h"

namespace net {
namespace {

// Thirty bodies of less than 50,000 bytes stay below 1.5 MB in a cache of 40 MB, so a lack of room
// can't explain a missing entry.
constexpr int kKeys = 30;

/// A cache that processes hand on to each other.
struct InheritedCache : CacheWorld {
    // The base class has already opened a new cache. It has to be closed before its files are
    // replaced by those of `from`, and is then opened again on them. With an empty `from`, as in
    // the first round, the new cache stays.
    InheritedCache(uint64_t seed, const FilePath& from)
        : CacheWorld({CacheType::kHttp, {}, 40 << 20}, BlockFileCacheMaker({.mask = 3}), seed) {
        if (from.empty()) return;
        cache.reset();
        DeleteCache(files.Path("cache"), true);
        MoveCache(from, files.Path("cache"));
        OpenCache();
    }
};

// Goes through the pipe as raw bytes; both ends run the same binary, so the layout agrees.
struct Step {  // what the process tells of its work
    int key;
    int version;  // of the entry that is closed now; 0: work on it begins
};

// Can be worked out again from key and version alone, so the parent needs no copy of the data. Key
// 3 in version 100,001 gives 99,701,000 % 50,000 = 1000 letters, each of them 'i' (100,004 % 26 =
// 8).
std::string BodyOf(int key, int version) { return std::string(size_t(version * 997 + key) % 50'000, char('a' + (key + version) % 26)); }

/// What the other process runs. It is told by its environment what to do.
TEST(KilledProcess, DISABLED_WritesUntilThen) {
    const auto seed = uint64_t(atoi(getenv("CACHE_SEED")));
    const int to_parent = atoi(getenv("CACHE_PIPE"));
    InheritedCache world(seed, FilePath(getenv("CACHE_FOLDER")));
    const auto tell = [&](const Step& step) { (void)!write(to_parent, &step, sizeof step); };
    // Sent at full size whatever the path's length, since the parent reads exactly 200 bytes
    // before the first step.
    char folder[200] = {};
    world.files.Path("cache").value().copy(folder, sizeof folder - 1);
    (void)!write(to_parent, folder, sizeof folder);
    std::minstd_rand random(uint32_t(seed + 1));
    // Each round has its own range of versions, round 2 from 200,001 on, so an entry from an older
    // round can't pass for a new one. None is 0, which `Step` needs for itself.
    for (int version = int(seed) * 100'000 + 1;; version++) {
        const int key = int(random() / 7 % kKeys);
        // Has to go out before the entry is touched. Told later, a kill in between would leave the
        // parent insisting on a version that was already doomed or half overwritten.
        tell({key, 0});
        if (random() / 7 % 5 == 0) world.Doom(std::to_string(key));
        auto entry = world.Open(std::to_string(key));
        if (!entry) entry = world.Create(std::to_string(key));
        ASSERT_TRUE(entry);
        const std::string body = BodyOf(key, version);
        // Stream 0 names the version whose body belongs in stream 1. The body comes in two halves,
        // so that a kill can also fall between them.
        world.Write(*entry, 0, 0, std::to_string(version), true);
        world.Write(*entry, 1, 0, body.substr(0, body.size() / 2), true);
        world.Write(*entry, 1, int(body.size() / 2), body.substr(body.size() / 2));
        entry.reset();
        std::vector<std::pair<std::string, std::string>> stats;
        world.cache->GetStats(stats);  // comes after the entry is closed
        tell({key, version});
    }
}

/// Each process goes on with what the one before it left, and is killed in the middle of a store, more often than not.
TEST(KilledProcess, LosesOnlyWhatItHeldOpen) {
    const SampleFiles files;
    FilePath left;
    // Has its default seed, so the numbers of steps are the same in each run; where exactly the
    // kill falls still varies.
    std::minstd_rand random;
    // Kept over all rounds: a key that this round's process didn't touch must still have the
    // version of an earlier one.
    std::map<int, int> versions;  // that must be there
    for (int round = 0; round < dulm::seeds(15); round++) {
        SCOPED_TRACE(round);
        int from_child[2];
        ASSERT_EQ(pipe(from_child), 0);
        setenv("CACHE_SEED", std::to_string(round).c_str(), true);
        setenv("CACHE_PIPE", std::to_string(from_child[1]).c_str(), true);
        setenv("CACHE_FOLDER", left.c_str(), true);
        const pid_t child = fork();
        if (child == 0) {
            // The pipe's descriptor stays open across `execl` under the number that the
            // environment names. If `execl` fails, `_exit` ends the copy without running the
            // parent's cleanup.
            execl("/proc/self/exe", "other process", "--gtest_filter=KilledProcess.DISABLED_WritesUntilThen", "--gtest_brief=1",
                  "--gtest_also_run_disabled_tests", nullptr);
            _exit(1);
        }
        // While the parent held a writing end itself, reading would never come to the end of the
        // pipe after the other process has died.
        close(from_child[1]);
        char folder[200];
        ASSERT_TRUE(ReadFromDescriptor(from_child[0], folder, sizeof folder));
        Step step;
        // From 0 to 199 steps; with 0 the kill comes as soon as the folder is known.
        for (int steps = int(random() / 7 % 200);
             steps > 0 && ReadFromDescriptor(from_child[0], reinterpret_cast<char*>(&step), sizeof step); steps--)
            versions[step.key] = step.version;
        // By now the process may be many steps ahead of what was read. Those steps are still in
        // the pipe and are read once it is dead; without them `versions` would be out of date.
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        while (ReadFromDescriptor(from_child[0], reinterpret_cast<char*>(&step), sizeof step)) versions[step.key] = step.version;
        close(from_child[0]);

        InheritedCache world(0, FilePath(folder));
        // The killed process could not remove its own folder. The cache has been moved out of it
        // by now.
        DeleteFilePath(FilePath(folder).GetDirName(), true);
        for (int key = 0; key < kKeys; key++) {
            const auto entry = world.Open(std::to_string(key));
            // 0 for a key that was being worked on at the kill, and also for one that was never
            // named. Such a key may be missing or have any version.
            const int must_be = versions[key];
            if (!entry) {
                EXPECT_EQ(must_be, 0) << key;
                continue;
            }
            const std::string version = world.Read(*entry, 0);
            // Even where any version will do, the body must be the one of the version found: an
            // entry is there whole or not at all.
            EXPECT_TRUE(!must_be || version == std::to_string(must_be)) << key << " " << version;
            EXPECT_TRUE(world.Read(*entry, 1) == BodyOf(key, atoi(version.c_str()))) << key << " " << version;
        }
        // Closed before its files are moved. They go to `files`, which outlives this round's
        // `world`.
        world.cache.reset();
        left = files.Path("left");
        ASSERT_TRUE(MoveCache(world.files.Path("cache"), left));
    }
}

}  // namespace
}  // namespace net
