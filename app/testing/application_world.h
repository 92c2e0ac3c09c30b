#pragma once
#include "accounts/current_account_manager.h"
#include "app/launch.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/ui/system_views/system_windows.h"
#include "platform/ui/testing/user.h"
#include "simulator/watch/apps/apps.h"
#include "simulator/watch/pairing.h"
#include "sso/testing/phone_with_services.h"
#include "watch_link/wearable_service.h"

namespace dulm {

inline UIApplication& application() { return UIApplication::sharedApplication(); }

/// The whole application on a phone, the simulated services, and watches: `ApplicationWorld world; world.launchAndPair();`
struct ApplicationWorld : PhoneWithServices {
    /// A watch with all its apps, in a process of its own.
    struct Wrist : NSObject {
        std::shared_ptr<watch::Watch> watch;
        std::shared_ptr<watch::DataStore> store;
        std::shared_ptr<watch::Apps> apps;
        std::shared_ptr<watch::Pairing> pairing;
    };

    explicit ApplicationWorld(uint64_t seed = Simulation::usualSeed) : PhoneWithServices(seed) { connectPhone(); }
    ~ApplicationWorld() {
        watches_.clear();
        phone.reset();  // before the air
    }

    void launch(bool inBackground = false) {
        launchApplication(inBackground);
        showSystemWindows();
    }
    /// After `phone->end()` or `phone->kill()`: a new process, in which the application isn't launched yet.
    void restartPhone() {
        phone.reset();
        launchProcess();
        connectPhone();
    }
    void relaunch() {
        phone->end();
        restartPhone();
        launch();
    }

    /// The pairing screen lists it as "watch 3141".
    Wrist& addWatch(const std::string& name = "watch", const std::string& id = "1A") {
        auto& [process, wrist] = watches_.emplace_back(nullptr, nullptr);
        process = Process::launch(engine, name, [this, name, id, &place = wrist] {
            BluetoothRadio::setCurrent(air->radio(name));
            Network::setCurrent(sockets);
            Wrist& made = *(place = &shared<Wrist>());
            made.watch = make<watch::Watch>(name);
            made.store = make<watch::DataStore>(made.watch);
            made.apps = make<watch::Apps>(made.watch, made.store);
            made.pairing = make<watch::Pairing>(made.watch, id);
            made.watch->start();
        });
        run(1ms);
        return *wrist;
    }
    [[nodiscard]] bool launchAndPair() {
        addWatch();
        launch();
        return tap("watch 3141") && sees("Connected");
    }
    JEUAccount::Ref signIn(const services::User& user = services::sampleUser()) {
        const auto identity = PhoneWithServices::signIn(*serviceInstance<JEUAuthService>()->ssoService, user);
        serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        run();
        return JEUAccount::currentAccount();
    }

    bool eventually(const std::function<bool()>& holds, Duration atMost = 30s) {
        for (const Duration end = engine.now() + atMost; engine.now() < end && !Process::currentIsKilled(); run(100ms))
            if (holds()) return true;
        return false;
    }
    bool sees(const std::string& name, Duration atMost = 30s) {
        return eventually([&] { return !UITouchScreen::current().ignoresNewTouches() && user.find(name); }, atMost);
    }
    bool tap(const std::string& name) {
        return eventually([&] { return user.tap(name); });
    }
    /// What an app of the first watch shows.
    Value onWatch(const std::string& app) {
        Value report;
        wrist().watch->queue->sync([&] { report = wrist().apps->named(app)->report(); });
        return report;
    }
    void wearerDoes(const std::string& app, const std::string& deed, const Value& details = {}) {
        wrist().watch->queue->async([&worn = wrist(), app, deed, details] { worn.apps->named(app)->act(deed, details); });
    }
    Wrist& wrist() { return *watches_.at(0).second; }  // the first watch's

    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    const std::shared_ptr<MemoryNetwork> sockets = make<MemoryNetwork>();
    User user;

private:
    void connectPhone() {
        BluetoothRadio::setCurrent(air->radio("phone"));
        Network::setCurrent(sockets);
        services::openDoorsTo(*network, services);
    }
    std::vector<std::pair<std::unique_ptr<Process>, Wrist*>> watches_;
};

}  // namespace dulm
