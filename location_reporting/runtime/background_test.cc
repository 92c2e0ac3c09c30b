#include <gmock/gmock.h>

#include "location_reporting/runtime/work_thread.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/storage/testing/folder.h"

namespace dulm {
using namespace testing;

namespace {

UIApplication& application() { return UIApplication::sharedApplication(); }

struct RecordingMonitor : ULRMonitor {
    void runningInBackgroundWithIdentifiers(const std::vector<std::string>& identifiers) override { work.push_back(identifiers); }
    void stoppedInBackgroundSinceDate(Date date) override { idleSince.push_back(date); }
    std::vector<std::vector<std::string>> work;
    std::vector<Date> idleSince;
};

void keepMainThreadBusy(Duration duration) {
    mainQueue()->async([duration] { Semaphore().wait(duration); });
}

}  // namespace

TEST(BackgroundTask, ExpiresOnItsOwnThreadBeforeTheTimeIsGivenBack) {
    ReportingWorld world;
    const auto thread = ULRWorkThread::create("work", world.observer);
    ULRTaskHandle task;
    int expiries = 0;
    const auto onExpiry = [&] {
        ++expiries;
        EXPECT_TRUE(thread->isCurrentThread());
        EXPECT_TRUE(task.isExpired());
        EXPECT_EQ(application().backgroundTasks(), 1u);
    };
    ASSERT_TRUE(thread->performSynchronousBlock([&] { task = world.observer->backgroundTaskWithPurpose("upload", onExpiry); }));
    const auto finished = world.observer->backgroundTaskWithPurpose("upload", [] { ADD_FAILURE(); });
    EXPECT_THAT(world.observer->currentWorkIdentifiers(), ElementsAre("(ULRBackgroundTask-1) upload", "(ULRBackgroundTask-2) upload"));
    finished.markFinished();
    finished.markFinished();

    world.runOutOfBackgroundTime();
    task.markFinished();
    EXPECT_EQ(expiries, 1);
    EXPECT_EQ(application().backgroundTasks(), 0u);
    EXPECT_THAT(world.observer->currentWorkIdentifiers(), IsEmpty());
}

TEST(BackgroundTask, DropsAHandlerWhoseThreadWaitsForTheMainThread) {
    ReportingWorld world;
    const auto thread = ULRWorkThread::create("work", world.observer);
    thread->performBlock([&] {
        const auto task = ULRBackgroundTask::create("upload", world.observer, [] { ADD_FAILURE(); });
        EXPECT_TRUE(ULRThread::mainThread()->performSynchronousBlock([&] { task->expire(); }));
        EXPECT_EQ(application().backgroundTasks(), 0u);
    });
    world.run(1s);
    EXPECT_EQ(world.logged("ULRBackgroundTask has expiration handler it cannot run on the proper thread."), 1u);
}

TEST(BackgroundTask, ExpiresWhenItIsClosedOrLetGo) {
    ReportingWorld world;
    int expiries = 0;
    world.observer->backgroundTaskWithPurpose("closed", [&] { ++expiries; }).close();
    EXPECT_EQ(expiries, 1);
    world.observer->backgroundTaskWithPurpose("let go", [&] { ++expiries; });
    application().grantsBackgroundTime = false;
    EXPECT_FALSE(world.observer->backgroundTaskWithPurpose("refused", [] { ADD_FAILURE(); }).wasGranted());
    world.run(1s);
    EXPECT_EQ(expiries, 2);
    EXPECT_EQ(application().backgroundTasks(), 0u);
}

TEST(BackgroundObserver, CountsTimeInTheBackgroundButNotSleep) {
    const TemporaryFolder home;
    {
        ReportingWorld world(1, home.path);
        const auto thread = ULRWorkThread::create("work", world.observer);
        world.observer->setObservationEnabled(true);
        const auto pass = [&](Duration time) {
            world.run(time);
            world.run(0s);  // a gap is counted when the next period begins
        };
        keepMainThreadBusy(3s);
        pass(10s);
        EXPECT_EQ(world.observer->totalBackgroundInterval(), 0);

        application().enterBackground();
        pass(10s);
        EXPECT_EQ(world.observer->totalBackgroundInterval(), 10);
        EXPECT_EQ(world.observer->ulrWorkBackgroundInterval(), 0);
        EXPECT_EQ(world.observer->ulrWorkBackgroundRunloopSpins(), 0u);

        thread->performBlock([] { Semaphore().wait(2s); });
        Semaphore().wait(2001ms);
        EXPECT_EQ(world.observer->ulrWorkBackgroundInterval(), 2);
        EXPECT_EQ(world.observer->ulrWorkBackgroundRunloopSpins(), 1u);

        world.run(0s);
        const double before = world.observer->totalBackgroundInterval();
        for (const auto sleep : {1400ms, 1600ms}) {
            world.phone.global->after(1s, [&world, sleep] { world.engine.deviceSleeps(sleep); });
            pass(5s);
        }
        EXPECT_DOUBLE_EQ(world.observer->totalBackgroundInterval() - before, 9) << "all but the second before the longer sleep";
        world.observer->setObservationEnabled(false);
        EXPECT_EQ(world.observer->ulrWorkBackgroundInterval(), 0);
    }
    ReportingWorld world(1, home.path);
    world.observer->setObservationEnabled(true);
    EXPECT_EQ(world.observer->ulrWorkBackgroundInterval(), 2);
    world.observer->resetObservation();
    EXPECT_EQ(world.observer->totalBackgroundInterval(), 0);
}

TEST(BackgroundObserver, TellsTheMonitorOnlyNewsUnlessForced) {
    ReportingWorld world;
    const auto monitor = std::make_shared<RecordingMonitor>();
    world.host->itsMonitor = monitor;
    world.observer->setObservationEnabled(true);
    const auto task = world.observer->backgroundTaskWithPurpose("upload");
    world.run(1s);
    EXPECT_THAT(monitor->work, IsEmpty());

    application().enterBackground();
    world.run(5s);
    world.observer->updateMonitorState();
    const Date end = Date::now();
    task.markFinished();
    world.run(500ms);
    const auto upload = ElementsAre("(ULRBackgroundTask-1) upload");
    EXPECT_THAT(monitor->work, ElementsAre(upload, upload, IsEmpty()));
    EXPECT_THAT(monitor->idleSince, ElementsAre(end));
    EXPECT_EQ(application().backgroundTasks(), 0u);
}

TEST(BackgroundObserver, RaisesTheAlarmOnceAfterTwentyIdleSecondsIfThereIsAMonitor) {
    for (const bool hasMonitor : {true, false}) {
        ReportingWorld world;
        if (hasMonitor) world.host->itsMonitor = std::make_shared<ULRMonitor>();
        int alarms = 0;
        world.observer->setObservationEnabled(true);
        world.observer->setSuspensionFailureAlarm([&] { ++alarms; });
        application().enterBackground();
        mainQueue()->after(1s, Job([] {}), 1s);
        world.run(20s);
        EXPECT_EQ(alarms, 0);
        world.run(60s);
        EXPECT_EQ(alarms, hasMonitor ? 1 : 0);
    }
}

TEST(BackgroundObserver, ItsDelegateMayEndWhileItIsAskedForTheMonitor) {
    ReportingWorld world;
    struct Delegate : ULRMonitorableDelegate {
        std::shared_ptr<ULRMonitor> monitor() override {
            lastReference = nullptr;
            return nullptr;
        }
        ~Delegate() override {
            const auto done = std::make_shared<Semaphore>();
            Thread::launch("work", [observer = observer, done] {
                (void)observer->isObservationEnabled();
                done->signal();
            });
            EXPECT_TRUE(done->wait(1s)) << "the observer holds up the thread that the delegate waits for";
        }
        std::shared_ptr<Delegate> lastReference;
        std::shared_ptr<ULRBackgroundObserver> observer;
    };
    auto delegate = std::make_shared<Delegate>();
    const auto observer = delegate->observer = ULRBackgroundObserver::create(delegate);
    delegate->lastReference = delegate;
    delegate = nullptr;
    observer->setObservationEnabled(true);
    observer->updateMonitorState();
}

}  // namespace dulm
