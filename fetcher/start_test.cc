/*
 * Checks that background downloads survive the end of the program that began them. Each test runs
 * several simulated processes in turn on one engine and one home folder, so a later process can
 * find what an earlier one left on disk.
 */
#include "fetcher/start.h"

#include <gtest/gtest.h>

#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/data_text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

/// Two programs, one after the other, with the same files.
struct FetchingPhone {
    // The home folder and the scripted server are set before startFetching, which already looks
    // for work left by an earlier program.
    FetchingPhone(Engine& engine, const std::string& home) : process(engine, "phone") {
        NSFileManager::defaultManager().setHomeFolder(home);
        ScriptedServer::install().on("https://quemba.test/", [](auto&) { return ServerAnswer{.body = "a song", .delay = 5s}; });
        startFetching();
    }
    Process process;
};

TEST(Fetching, GoesOnAfterARestart) {
    Simulation engine;
    const std::string home = makeTemporaryFolder();
    const std::string song = pathAppending(home, "song");
    {
        FetchingPhone before(engine, home);
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setUseBackgroundSession(true);
        fetcher->setDestinationFileURL(NSURL::fileURL(song));
        fetcher->beginFetchWithCompletionHandler(nullptr);
        // Two seconds is less than the server's delay of five, so this program ends with its
        // download unfinished.
        before.process.run(2s);
        EXPECT_EQ(BVKSessionFetcher::activePersistedBackgroundSessions().size(), 1);
    }
    FetchingPhone after(engine, home);
    const auto restored = BVKSessionFetcher::activePersistedBackgroundSessions();
    ASSERT_EQ(restored.size(), 1);
    auto fetcher = BVKSessionFetcher::fetcherWithSessionIdentifier(restored[0]);
    bool completed = false, systemKnows = false;
    // The first program passed no handler, so completion is observed only through the fetcher
    // restored from the session identifier.
    fetcher->beginFetchWithCompletionHandler([&](auto&, auto& error) { completed = !error; });
    BVKSessionFetcher::handleEventsForBackgroundURLSession(restored[0], [&] { systemKnows = true; });
    after.process.run(10s);
    EXPECT_TRUE(completed);
    EXPECT_TRUE(systemKnows);
    EXPECT_EQ(NSFileManager::defaultManager().read(song).valueOr({}).view(), "a song");
    EXPECT_TRUE(BVKSessionFetcher::activePersistedBackgroundSessions().empty());
    EXPECT_EQ(jeu_dataWithContentsOfURL("https://quemba.test/", 10s)->view(), "a song");
    (void)NSFileManager::defaultManager().remove(home);
}

TEST(Fetching, GoesOnAfterARestartThatCouldNotReadTheSettingsForAMoment) {
    Simulation engine(1);
    Witness witness;
    witness.expectComplaint("can't be read now");
    const TemporaryFolder home;
    // Lives through one program that begins a download and is then killed. "unreadable" chooses
    // when files can't be opened: 0s never, 1ms only while the program starts, 62s also while the
    // fetch begins and for its first second.
    const auto live = [&](const std::string& song, Duration unreadable) {
        std::optional<NoDescriptors> nothingOpens;
        if (unreadable > 0s) nothingOpens.emplace();
        FetchingPhone phone(engine, home.path);
        // An optional, so that the shortage can end here, before the fetch, or later at the second
        // reset, which does nothing if it is already over.
        if (unreadable < 1s) nothingOpens.reset();
        const auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setUseBackgroundSession(true);
        fetcher->setDestinationFileURL(NSURL::fileURL(pathAppending(home.path, song)));
        fetcher->beginFetchWithCompletionHandler(nullptr);
        phone.process.run(1s);
        nothingOpens.reset();
        // With 62s the program lives on for that long after files open again; with 0s it is killed
        // one second into its fetch, before the answer.
        phone.process.run(unreadable);
        phone.process.kill();
    };
    live("first", 0s);
    live("second", 1ms);  // readable again before the fetch begins
    live("third", 62s);   // a minute later
    live("fourth", 0s);
    // This last program begins no fetch of its own, so any song still missing must come from
    // downloads left by the killed ones; ten seconds outlasts the server's delay.
    FetchingPhone phone(engine, home.path);
    phone.process.run(10s);
    for (const char* song : {"first", "second", "third", "fourth"})
        EXPECT_TRUE(NSFileManager::defaultManager().exists(pathAppending(home.path, song))) << song;
}

}  // namespace
}  // namespace dulm
