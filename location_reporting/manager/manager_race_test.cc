/*
 * Runs two simulated applications with a common keychain and a common server through forty random
 * steps, and checks from the requests they send that an account is reported only while its user
 * wants it, and by one application at a time. SharedPhone signs both accounts in and then launches
 * each application as a process, whose requests pass through watch() on their way to the server.
 * switchReporting() writes down in accounts what the user has said last, and watch() and walk()
 * hold the applications to it. The accounts have to be filled in before the first launch, since
 * every launch names both of them to its manager.
 */
#include <gtest/gtest.h>

#include "location_reporting/testing/manager_world.h"
#include "platform/storage/json.h"

namespace dulm {
using services::User;

namespace {

/// One of the phone's applications, inside its process.
struct RunningHost : NSObject {
    std::shared_ptr<SSOService> service;
    std::shared_ptr<ULRManager> manager;

    SSOIdentity::Ref identity(const User& user) { return service->identityForUserID(user.id); }
};

/// A phone with two applications that carry the library and two accounts, and a network that watches what they send.
struct SharedPhone : SSOWorld {
    struct Application {
        std::string scheme, bundle;
        TemporaryFolder home = {};
        std::unique_ptr<Process> process = {};
    };
    struct Account {
        const User* user;
        int64_t deviceTag;
        bool isWanted = false;  // as the user has said last, in whichever application
        Duration since{};
        std::set<std::string> senders = {};  // of locations, since then
        int walksSinceOn = -1;               // since the user was told that it is on; -1: never was
    };

    explicit SharedPhone(uint64_t seed) : SSOWorld(seed), folder(Keychain::keychain().folder) {
        ULRKeychainAccess::joinSharedAccessGroup();
        // Makes the record of each account ahead of the applications, because watch() can tell
        // whose request it sees only by the device ID, which the requests carry as their
        // deviceTag.
        const auto keychain = ULRKeychain::create("testhostulr");
        for (size_t account : {0, 1}) {
            const User& user = services::allUsers()[account];
            accounts.push_back({&user, (*keychain->deviceForSSOIdentity(signIn(user)))->deviceID});
        }
        for (auto& one : applications) launch(one);
    }

    void launch(Application& one) {
        one.process = Process::launch(engine, one.scheme, [this, &one] {
            // Home folder and bundle identifier differ between the two processes, while the
            // keychain folder is the same. Through it each application learns what the other has
            // taken over.
            NSFileManager::defaultManager().setHomeFolder(one.home.path);
            NSBundle::mainBundle().bundleIdentifier = one.bundle;
            Keychain::keychain().folder = folder;
            SSOKeychain::joinSharedAccessGroup();
            services::reach(services).on("https://apis.quemba.test/rpc", [this](const ServerRequest& request) {
                watch(request);
                return services.answer(request);
            });
            for (auto& other : applications) UIApplication::sharedApplication().knownSchemes.push_back(other.scheme);
            becomeHostOfLocationLibrary(one.scheme);
            auto& host = shared<RunningHost>();
            host.service = anotherService();
            host.manager = ULRManager::create(one.scheme, host.service);
            // The process can be killed while the manager is still being made, and then having no
            // manager is no failure.
            if (Process::current().isEnding()) return;
            ASSERT_TRUE(host.manager);
            (void)host.manager->setReportableSSOIdentities({host.identity(*accounts[0].user), host.identity(*accounts[1].user)});
        });
    }

    void watch(const ServerRequest& request) {
        const auto json = valueFromJson(request.body);
        ASSERT_TRUE(json);
        // A body holds either one call or an array of calls, so a single one is wrapped to go
        // through the same loop.
        const Array calls = json->getIf<Array>() ? *json->getIf<Array>() : Array{*json};
        std::lock_guard guard(lock);
        for (auto& call : calls) {
            const Value& params = call["params"];
            const std::string sender = params["platform"].string();
            requests[sender + call["method"].string() + params["deviceTag"].description()].push_back(engine.now());
            if (call["method"].string() != "userlocation.reports.reportapibatch") continue;
            ++reports;
            for (auto& account : accounts) {
                if (account.deviceTag != params["deviceTag"].int64()) continue;
                EXPECT_TRUE(account.isWanted) << "sent " << seconds(engine.now() - account.since) << " s after it was switched off";
                if (account.isWanted) account.senders.insert(sender);
                // The set is emptied at each change of mind, so an account may change hands
                // between two switches, but not between two reports after the same one.
                EXPECT_LE(account.senders.size(), 1u) << "two applications report one account";
            }
        }
    }

    void onApplication(Application& one, std::function<void(RunningHost&)> action) {
        one.process->main->async([action] { action(shared<RunningHost>()); });
    }
    void switchReporting(Application& one, Account& account, bool on) {
        // Shared with the completion, which may still arrive after the wait below has given up.
        const auto answered = std::make_shared<std::atomic<bool>>(false);
        onApplication(one, [this, &account, on, answered](RunningHost& host) {
            const auto note = [&](bool isWanted) {
                std::lock_guard guard(lock);
                account.isWanted = isWanted;
                account.since = engine.now();
                account.senders.clear();
                account.walksSinceOn = -1;
            };
            const auto done = [this, &account, on, answered](const NSError& error) {
                std::lock_guard guard(lock);
                if (on && !error) account.walksSinceOn = 0;
                *answered = true;
            };
            // Noted before the call, as the first report may leave before the completion has been
            // heard.
            if (on) note(true);
            if (on)
                host.manager->onboardingFlowEnableHistoryAndReportingForSSOIdentity(host.identity(*account.user), true, done);
            else
                host.manager->disableLocationReportingForSSOIdentity(host.identity(*account.user), done);
            // Noted only after the call has returned. A report that leaves while the call is still
            // running is allowed, and one that leaves later fails the test.
            if (!on) note(false);
        });
        phone->run(5min, [&] { return answered->load(); });
    }
    void walk() {
        ++kilometersWalked;
        for (auto& one : applications)
            onApplication(one, [at = 47.3 + 0.01 * kilometersWalked](auto&) { LocationService::current().moveTo({at, 8.5}); });
        run(11min);
        // The count goes from 0 to 1 and 2 on the first two walks, which are let pass to give the
        // applications time. From the third walk on the server has to show the account as
        // reporting.
        for (auto& account : accounts)
            if (account.walksSinceOn >= 0 && ++account.walksSinceOn > 2) {
                EXPECT_TRUE(services.get<services::LocationService>()->isReporting(*account.user)) << "went off by itself";
            }
    }
    void restart(Application& one, bool killed) {
        if (killed)
            one.process->kill();
        else
            one.process->end();
        one.process = nullptr;
        run(1min * randomBelow(60));
        launch(one);
    }
    void doSomething() {
        Application& one = applications[randomBelow(2)];
        // Of ten equally likely numbers one restarts, one switches off, two switch on, two change
        // between background and foreground, and the remaining four walk.
        switch (randomBelow(10)) {
            case 0:
                return restart(one, randomBelow(2));
            case 1:
                return switchReporting(one, accounts[randomBelow(2)], false);
            case 2:
            case 3:
                return switchReporting(one, accounts[randomBelow(2)], true);
            case 4:
                return onApplication(one, [](auto&) { UIApplication::sharedApplication().enterBackground(); });
            case 5:
                return onApplication(one, [](auto&) { UIApplication::sharedApplication().enterForeground(); });
            default:
                walk();
        }
    }
    /// Of the same request, by one application for one account.
    size_t mostRequestsInAMinute() {
        size_t most = 0;
        // The times are in order, as they are added when the requests pass. With requests at 0,
        // 10, 59 and 60 seconds, the minute that starts with the first holds three, since
        // lower_bound stops at the one exactly a minute later.
        for (auto& [what, times] : requests)
            for (auto first = times.begin(); first != times.end(); ++first)
                most = std::max(most, size_t(std::lower_bound(first, times.end(), *first + 1min) - first));
        return most;
    }

    const std::string folder;
    Application applications[2]{{"dulmappulr", "com.quemba.dulm"}, {"quembamapsulr", "com.quemba.maps"}};
    int kilometersWalked = 0;
    Lock lock;  // guards what follows
    std::vector<Account> accounts;
    std::map<std::string, std::vector<Duration>> requests;
    int reports = 0;
};

}  // namespace

TEST(LocationLibrary, ReportsOnlyWhatIsWantedThroughOneApplicationWhateverFails) {
    for (int seed = 0; seed < seeds(6); ++seed) {
        SharedPhone phone(seed);
        // Odd seeds run with faults and even ones without, so a failure under an even seed has
        // nothing to do with failing requests.
        phone.services.setFaultsInHundred(seed % 2 ? 30 : 0);
        for (int step = 0; step < 40; ++step) phone.doSomething();
        EXPECT_GT(phone.reports, 0);
        EXPECT_LE(phone.mostRequestsInAMinute(), 5u);
        if (testing::Test::HasFailure()) break;
    }
}

}  // namespace dulm
