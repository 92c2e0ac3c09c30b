#include "fetcher/start.h"

#include <gtest/gtest.h>

#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/data_text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

/// Two programs, one after the other, with the same files.
struct FetchingPhone {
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
        before.process.run(2s);
        EXPECT_EQ(BVKSessionFetcher::activePersistedBackgroundSessions().size(), 1);
    }
    FetchingPhone after(engine, home);
    const auto restored = BVKSessionFetcher::activePersistedBackgroundSessions();
    ASSERT_EQ(restored.size(), 1);
    auto fetcher = BVKSessionFetcher::fetcherWithSessionIdentifier(restored[0]);
    bool completed = false, systemKnows = false;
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

}  // namespace
}  // namespace dulm
