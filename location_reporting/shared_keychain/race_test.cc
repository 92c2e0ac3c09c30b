#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>

#include "location_reporting/testing/shared_keychain.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"

namespace dulm {
namespace {

const SSOIdentity::Ref& sampleUser() {
    struct User : NSObject {
        const SSOIdentity::Ref user = make<SampleSSOIdentity>("42");
    };
    return shared<User>().user;
}

/// Takes an account that nobody has, or takes it over, and counts on in its settings; waits a little before each write.
struct Contender {
    std::shared_ptr<ULRKeychain> store;
    std::function<void()> pause;
    std::function<void()> counted;
    int taken = 0;  // when it was free

    void takePart() {
        const auto identity = store->identityForSSOIdentity(sampleUser());
        ASSERT_TRUE(identity) << identity.error().description();
        const auto current = store->currentResponsibilityForIdentity(*identity);
        ASSERT_TRUE(current) << current.error().description();
        pause();
        if (store->assumeResponsibilityForIdentity(*identity, *current) && !*current) ++taken;
        pause();
        const auto& settings = (*identity)->serverSettings;
        const int64_t next = settings ? settings->lastModifiedTimestampMS() + 1 : 1;
        if (store->updateIdentity(*identity, settingsFromJSON({{"lastModifiedTimestampMs", next}}))) counted();
    }
};

int64_t countIn(ULRKeychain& store) {
    return (*store.existingIdentityForSSOIdentity(sampleUser()))->serverSettings->lastModifiedTimestampMS();
}

TEST(SharedKeychainRace, EndsWithOneResponsibleAndLosesNoWrite) {
    for (int seed = 0; seed < seeds(100); ++seed) {
        SimulatedWorld world(seed);
        const std::string folder = Keychain::keychain().folder;
        int kills = 0;
        std::atomic<int> taken = 0, counted = 0;  // by both
        const auto launch = [&](const std::string& scheme, int rounds) {
            return Process::launch(world.engine, scheme, [&, scheme, rounds] {
                Contender one{becomeApplication(scheme, folder), [] { Semaphore().wait(Duration(1ms) * int(randomBelow(5))); },
                              [&] { ++counted; }};
                for (int round = 0; round < rounds; ++round) {
                    one.takePart();
                    taken += std::exchange(one.taken, 0);
                }
            });
        };
        auto alpha = launch("alphaulr", 10), beta = launch("betaulr", 10);
        if (seed % 2) {
            world.run(Duration(1ms) * int(randomBelow(60)));
            alpha->kill();
            alpha.reset();
            kills = 1;
            alpha = launch("alphaulr", 5);
        }
        world.run(10s);
        const auto store = becomeApplication("gammaulr", folder);
        const auto identity = *store->existingIdentityForSSOIdentity(sampleUser());
        ASSERT_TRUE(identity && *store->currentResponsibilityForIdentity(identity));
        EXPECT_EQ(responsibilityItems.all()->size(), 1u);
        EXPECT_EQ(identityItems.all()->size(), 1u);
        EXPECT_LE(taken, 1);
        EXPECT_GE(taken, 1 - kills);
        EXPECT_GE(countIn(*store), counted);
        EXPECT_LE(countIn(*store), counted + kills);
    }
}

/// Real programs, of which one is shot in the middle of whatever it does, and started again.
TEST(SharedKeychainRace, SurvivesKilledPrograms) {
    constexpr int kills = 5;
    const TemporaryFolder home;
    int notes[2];  // a byte for each write that has come back
    ASSERT_EQ(pipe(notes), 0);
    const auto start = [&](const std::string& scheme, int rounds) {
        const pid_t child = fork();
        if (child) return child;
        alarm(120);
        {
            RealEngine engine;
            Process process(engine, scheme);
            NSFileManager::defaultManager().setHomeFolder(home.path + "/" + scheme);
            Contender one{becomeApplication(scheme, home.path + "/Keychain"), [] {}, [&] { (void)!write(notes[1], "", 1); }};
            for (int round = 0; round < rounds; ++round) one.takePart();
        }
        _exit(testing::Test::HasFailure() ? 1 : 0);
    };
    const auto end = [](pid_t child) {
        int status = 0;
        waitpid(child, &status, 0);
        return status;
    };
    const pid_t beta = start("betaulr", 100);
    for (int kill = 0; kill < kills; ++kill) {
        const pid_t alpha = start("alphaulr", 1'000'000);
        char one;
        ASSERT_EQ(read(notes[0], &one, 1), 1);  // somebody has come that far
        ASSERT_EQ(write(notes[1], "", 1), 1);
        usleep(unsigned(20'000 + 7'000 * kill));
        ::kill(alpha, SIGKILL);
        EXPECT_TRUE(WIFSIGNALED(end(alpha)));
    }
    EXPECT_EQ(end(beta), 0);
    EXPECT_EQ(end(start("alphaulr", 10)), 0);
    close(notes[1]);
    int counted = 0;
    for (char one; read(notes[0], &one, 1) == 1;) ++counted;
    close(notes[0]);

    RealWorld world;
    const auto store = becomeApplication("gammaulr", home.path + "/Keychain");
    EXPECT_EQ(responsibilityItems.all()->size(), 1u);
    EXPECT_GE(countIn(*store), counted);
    EXPECT_LE(countIn(*store), counted + kills);
}

}  // namespace
}  // namespace dulm
