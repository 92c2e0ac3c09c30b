/*
 * Checks which changes make a FilePathWatcher call back and how it may end. The fixture runs in a
 * simulated world on the test's own thread, where nothing is noticed until Calls lets time pass;
 * the last test uses a real world and a second thread with its own loop.
 */
#include "net/runtime/files/file_path_watcher.h"

#include <gtest/gtest.h>

#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

// The watcher is declared after the loop, so it is destroyed, and thereby cancelled, while the
// loop still exists.
struct PathWatching : testing::Test, SampleFiles {
    dulm::SimulatedWorld world;
    MessageLoop loop{MessageLoop::kLoopIO};
    std::optional<FilePathWatcher> watcher{std::in_place};
    int calls = 0;

    PathWatching() { loop.Attach(); }
    bool Watch(std::string_view name) {
        // An error adds 100, so it can't pass for the one call a step may expect.
        return watcher->Watch(Path(name), false, [this](const FilePath&, bool error) { calls += error ? 100 : 1; });
    }
    int Calls() {
        // Ten intervals of the simulated watch. The count starts at 0 again, so a step answers
        // only for itself.
        world.run(1s);
        return std::exchange(calls, 0);
    }
};

TEST_F(PathWatching, FollowsAFileThroughFoldersThatComeAndGo) {
    ASSERT_TRUE(Watch("a/b/hosts"));
    // The order matters: "a neighbour" makes the file that "replaced" later moves over the target,
    // and "moved back" needs the folder that went to "z".
    const std::tuple<const char*, Closure, int> steps[] = {
        {"a folder alone", [&] { CreateDirectoryPath(Path("a")); }, 0},
        {"the rest at once", [&] { Write("a/b/hosts"); }, 1},
        {"a neighbour", [&] { Write("a/b/new", "2"); }, 0},
        {"written", [&] { Write("a/b/hosts", "1"); }, 1},
        {"replaced", [&] { ReplaceFilePath(Path("a/b/new"), Path("a/b/hosts"), nullptr); }, 1},
        {"the new one written", [&] { Write("a/b/hosts", "3"); }, 1},
        {"deleted", [&] { DeleteCacheFile(Path("a/b/hosts")); }, 1},
        {"made again", [&] { Write("a/b/hosts"); }, 1},
        {"its folder moved away", [&] { MoveFilePath(Path("a"), Path("z")); }, 1},
        {"written where it is now", [&] { Write("z/b/hosts", "4"); }, 0},
        {"moved back", [&] { MoveFilePath(Path("z"), Path("a")); }, 1},
        {"after the end", [&] { watcher->Cancel(); }, 0},
        {"written after the end", [&] { Write("a/b/hosts", "5"); }, 0},
    };
    for (const auto& [what, change, expected] : steps) {
        change();
        EXPECT_EQ(Calls(), expected) << what;
    }
}

TEST_F(PathWatching, TellsOfAFoldersEntriesButNotOfTheirContent) {
    Write("a/old");
    ASSERT_TRUE(Watch("a"));
    Write("a/old", "more");
    EXPECT_EQ(Calls(), 0);
    Write("a/new");
    EXPECT_EQ(Calls(), 1);
}

TEST_F(PathWatching, MayEndInsideItsCallback) {
    EXPECT_FALSE(watcher->Watch(FilePath(), false, {}));
    ASSERT_TRUE(watcher->Watch(Path("f"), false, [&](const FilePath& path, bool) {
        // Destroys the watcher while its core is still calling; `path` belongs to the core and has
        // to stay readable after that.
        watcher.reset();
        calls += path == Path("f");
    }));
    Write("f");
    EXPECT_EQ(Calls(), 1);
}

TEST(PathWatchingForReal, WakesItsThreadAndEndsFromAnother) {
    const SampleFiles files;
    dulm::RealWorld world;
    std::atomic<bool> is_watching = false, is_told = false;
    Thread thread("Watching");
    thread.StartWithSettings({MessageLoop::kLoopIO});
    FilePathWatcher cancelled, outlives_the_loop;
    thread.task_runner()->PostTask([&] {
        is_watching = cancelled.Watch(files.Path("a/f"), false, [&](const FilePath&, bool error) { is_told = !error; }) &&
                      outlives_the_loop.Watch(files.Path("other"), false, {});
    });
    ASSERT_TRUE(world.runUntil([&] { return is_watching.load(); }));
    files.Write("a/f");
    EXPECT_TRUE(world.runUntil([&] { return is_told.load(); }));
    cancelled.Cancel();
    // The other watcher isn't cancelled before, so here the end of the loop has to stop it.
    thread.Stop();
}

}  // namespace
}  // namespace net
