/*
 * Tests the locator with one module that uses each kind of binding, first for what every look-up
 * answers and then for single creation under competing threads. Account counts its constructions
 * and hook calls in the shared Counter, which starts afresh with each simulated world. Parrot
 * takes its text from a number that grows with each look-up, so the tests can tell how often its
 * provider was asked.
 */
#include "foundation/config/service_locator.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

struct Speaker {
    virtual ~Speaker() = default;
    virtual std::string word() = 0;
};
struct Listener {
    virtual ~Listener() = default;
};

struct Counter : NSObject {
    std::atomic<int> made = 0, ready = 0;
};

struct Account : NSObject, ServiceReadyHook {
    Account() { ++shared<Counter>().made; }
    void serviceIsReady() override {
        ++shared<Counter>().ready;
        // Works because the locator stores the instance before it calls the hook; otherwise this
        // look-up would make a second Account.
        EXPECT_EQ(serviceInstance<Account>().get(), this);  // others that it wakes look for it at once
    }
};
struct Window : NSObject {};
struct Parrot : NSObject, Speaker {
    Parrot() = default;
    explicit Parrot(std::string w) : says(std::move(w)) {}
    std::string word() override { return says; }
    std::string says = "hello";
};
// Has no default constructor, so the locator could not make one by itself: the 7 found below must
// come from the bound object.
struct Clock : NSObject {
    explicit Clock(int n) : number(n) {}
    int number;
};

struct Module : ServiceModule {
    void configure() override {
        bindSingleton<Account>();
        bindNew<Window>();
        // May stand before the binding of Parrot, since the class is looked up when somebody asks
        // for the protocol, not here.
        bindProtocol<Speaker, Parrot>();
        bindObject(make<Clock>(7));
        // The first look-up gives "1", the second "2", whether it comes by class or through
        // Speaker.
        bindProvider<Parrot>([this] { return make<Parrot>(std::to_string(++asked)); });
    }
    int asked = 0;
};
struct OtherModule : ServiceModule {
    void configure() override { bindObject<Listener>(std::make_shared<Listener>()); }
};

TEST(ServiceLocator, AnswersAsTheModuleSays) {
    SimulatedWorld world;
    auto& locator = BXRServiceLocator::sharedInstance();
    EXPECT_EQ(serviceInstance<Window>(), nullptr) << "before it is configured";
    EXPECT_FALSE(locator.hasRegisteredServiceForClass<Window>());

    locator.configureWithModules({make<Module>()});
    locator.configureWithModules({make<OtherModule>()});
    // Had the second call counted, OtherModule's Listener would be found.
    EXPECT_EQ(locator.serviceForProtocol<Listener>(), nullptr) << "only the first configuration counts";

    EXPECT_EQ(serviceInstance<Account>(), serviceInstance<Account>());
    EXPECT_NE(serviceInstance<Window>(), serviceInstance<Window>());
    // Two look-ups give two objects, and neither is the shared Counter in which Account counts.
    EXPECT_NE(serviceInstance<Counter>(), serviceInstance<Counter>()) << "nobody binds it";
    EXPECT_EQ(serviceInstance<Clock>()->number, 7);
    EXPECT_EQ(serviceInstance<Parrot>()->says, "1");
    EXPECT_EQ(locator.serviceForProtocol<Speaker>()->word(), "2") << "as a look-up of the class";
    EXPECT_TRUE(locator.hasRegisteredServiceForProtocol<Speaker>());
    // Being able to make an unbound class does not make it registered.
    EXPECT_FALSE(locator.hasRegisteredServiceForClass<Counter>());
}

TEST(ServiceLocator, MakesASingleInstanceOnceWhateverThreadAsks) {
    for (int seed = 0; seed < 50; ++seed) {
        // Each seed gives a new world, which is why the counts below are 1 every time and do not
        // add up over the rounds.
        SimulatedWorld world(seed);
        BXRServiceLocator::sharedInstance().configureWithModules({make<Module>()});
        std::set<std::shared_ptr<Account>> found;
        Lock lock;
        auto group = make<Group>();
        for (int i = 0; i < 4; ++i) {
            group->async(world.phone.global, [&] {
                auto account = serviceInstance<Account>();
                // Guards the set alone; the look-up before it stays outside, so that the threads
                // really compete in the locator.
                std::lock_guard guard(lock);
                found.insert(account);
            });
        }
        // The blocks refer to locals of this round and must have ended before these are read or
        // destroyed.
        group->wait();
        EXPECT_EQ(found.size(), 1u) << seed;
        EXPECT_EQ(shared<Counter>().made, 1) << seed;
        EXPECT_EQ(shared<Counter>().ready, 1) << seed;
    }
}

}  // namespace
}  // namespace dulm
