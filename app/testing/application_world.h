#pragma once
#include "accounts/current_account_manager.h"
#include "app/launch.h"
#include "app/testing/eyes.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/storage/testing/folder.h"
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
        eyes.tellWhatTheySaw();
    }
    using PhoneWithServices::run;
    void run(Duration duration) override {
        const Duration end = engine.now() + duration;
        while (phone->run(end - engine.now(), [this] { return eyes.user() != user_; })) {
            user_ = eyes.user();
            if (!Process::currentIsKilled()) phoneChangedHands();
        }
        look();
    }
    /// The moment in which another person has it, or a guest.
    virtual void phoneChangedHands() {}
    /// Else it may still have what was the former user's.
    virtual bool canReachWatch() { return worn_->wrist && wrist().watch->isIntroduced(); }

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
        OneWatch& added = watches_.emplace_back(OneWatch{.name = name, .id = id});
        if (!worn_) worn_ = &added;
        return switchOn(added);
    }
    /// The worn one, as new: it knows neither its phone nor anything else.
    Wrist& resetWatch() {
        switchWatchOff();
        worn_->home = std::make_unique<TemporaryFolder>();
        return switchWatchOn();
    }
    /// The worn one, whose `Wrist` is gone until it's on again, with all that it knew.
    void switchWatchOff(bool inOrder = true) {
        air->setReachable(worn_->name, false);
        inOrder ? worn_->process->end() : worn_->process->kill();
        worn_->process.reset();
        worn_->wrist = nullptr;
    }
    Wrist& switchWatchOn() {
        air->setReachable(worn_->name, true);
        return switchOn(*worn_);
    }
    /// The others lie in a drawer, with their radios off.
    void wear(const std::string& name) {
        worn_ = &*std::ranges::find(watches_, name, &OneWatch::name);
        nextLookAtWatch_ = engine.now() + betweenLooksAtWatch;
        for (const OneWatch& one : watches_) air->radio(one.name)->setPoweredOn(&one == worn_);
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
    /// As somebody does to whom nothing seems to happen. What the first tap brings there must take no notice of the second.
    bool tapTwice(const std::string& name) {
        if (!sees(name)) return false;
        run(1s);  // what has just come up itself would hold back the second
        const CGPoint place = User::middleOf(*user.find(name));
        for (const Duration pause : {500ms, 2000ms}) {
            user.tap(place);
            run(pause);
        }
        return true;
    }
    /// What an app of the worn watch shows.
    Value onWatch(const std::string& app) {
        Value report;
        wrist().watch->queue->sync([&] { report = wrist().apps->named(app)->report(); });
        return report;
    }
    void wearerDoes(const std::string& app, const std::string& deed, const Value& details = {}) {
        wrist().watch->queue->async([&worn = wrist(), app, deed, details] { worn.apps->named(app)->act(deed, details); });
    }
    Wrist& wrist() { return *worn_->wrist; }  // the first watch's, unless another is worn

    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    const std::shared_ptr<MemoryNetwork> sockets = make<MemoryNetwork>();
    User user;
    Eyes eyes{*this};

private:
    struct OneWatch {
        std::string name, id;
        std::unique_ptr<TemporaryFolder> home = std::make_unique<TemporaryFolder>();
        std::unique_ptr<Process> process = nullptr;
        Wrist* wrist = nullptr;
    };

    Wrist& switchOn(OneWatch& one) {
        one.process = Process::launch(engine, one.name, [this, &one] {
            NSFileManager::defaultManager().setHomeFolder(one.home->path);
            BluetoothRadio::setCurrent(air->radio(one.name));
            Network::setCurrent(sockets);
            Wrist& made = *(one.wrist = &shared<Wrist>());
            made.watch = make<watch::Watch>(one.name);
            made.store = make<watch::DataStore>(made.watch, one.home->path);
            made.apps = make<watch::Apps>(made.watch, made.store);
            made.pairing = make<watch::Pairing>(made.watch, one.id);
            made.watch->start();
        });
        ApplicationWorld::run(1ms);  // also where whoever overrides it is calling
        return *one.wrist;
    }
    void look() {
        if (Process::currentIsKilled()) return;
        eyes.lookAtScreen();
        if (!worn_ || !canReachWatch()) nextLookAtWatch_ = engine.now() + betweenLooksAtWatch;
        if (engine.now() < nextLookAtWatch_) return;
        nextLookAtWatch_ = engine.now() + betweenLooksAtWatch;
        wrist().watch->queue->sync([this] { eyes.lookAtWatch(*wrist().store); });
    }
    void connectPhone() {
        eyes.watchOver(*network);
        BluetoothRadio::setCurrent(air->radio("phone"));
        Network::setCurrent(sockets);
        services::openDoorsTo(*network, services);
    }
    std::list<OneWatch> watches_;
    OneWatch* worn_ = nullptr;
    const services::User* user_ = nullptr;                 // when it was looked last
    static constexpr Duration betweenLooksAtWatch = 1min;  // and after it was out of reach
    Duration nextLookAtWatch_{};
};

}  // namespace dulm
