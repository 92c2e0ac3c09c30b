/*
 * Plays four runs of the application in a row and checks the reasons that each one reports about
 * itself and its predecessor.
 */
#include "analytics/gateway/launch_exit_reason.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "platform/system/application.h"

namespace dulm {

TEST(LaunchExitReason, EachRunLearnsHowTheLastOneEnded) {
    const struct {
        Dictionary options;
        const char* reasons;
        bool isToldOfItsEnd;
    } runs[] = {
        {{}, "User initiated, Unknown (system or user terminated)", true},
        {{}, "User initiated, User terminated", true},
        {{{UIApplicationLaunchOptionsLocationKey, true}, {UIApplicationLaunchOptionsURLKey, "dulm:"}}, "URL, System terminated", false},
        {{}, "User initiated, Unknown (system or user terminated)", false},
    };
    // Outlives the simulated worlds, so the mark one run leaves in the defaults is there for the
    // next.
    TemporaryFolder home;
    for (const auto& run : runs) {
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(home.path);
        BXEAppLaunchExitReasonObserver::load();
        std::vector<std::string> told;
        const auto listen = [&](auto launch, auto exit) {
            told.push_back(format("%@, %@", AppLaunchReasonName(launch), AppExitReasonName(exit)));
        };
        AddAppLaunchExitReasonCallback(listen);
        world.run(1s);
        EXPECT_TRUE(told.empty());
        UIApplication::sharedApplication().finishLaunching(false, run.options);
        world.run(1h);
        AddAppLaunchExitReasonCallback(listen);
        world.run(1s);
        // Both callbacks get the same answer, though one was added before launching finished and
        // the other an hour after it.
        EXPECT_THAT(told, testing::ElementsAre(run.reasons, run.reasons));
        // The second run leaves a mark, but the third was opened by a URL and reports a system
        // termination. It also uses up the mark and leaves none, so the fourth reports Unknown.
        if (run.isToldOfItsEnd) UIApplication::sharedApplication().terminate();
        world.phone.kill();
    }
}

}  // namespace dulm
