// Two people and a guest take turns with one phone and its watch, whatever the services and the system do to it.

#include <gmock/gmock.h>

#include <filesystem>
#include <random>

#include "app/testing/application_world.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/hosts.h"
#include "foundation/config/user_preferences.h"
#include "messages/actions/action_v2.proto.h"
#include "phone_sources/calendar_controller.h"
#include "platform/location/location_service.h"
#include "platform/url/cookie.h"
#include "simulator/services/calendar_service.h"
#include "simulator/services/location_service.h"
#include "simulator/services/search_service.h"
#include "simulator/services/speech_service.h"
#include "simulator/services/testing/other_device.h"
#include "ui/framework/web/newer_web_view.h"
#include "ui/framework/web/older_web_view.h"

namespace dulm {
namespace {

using services::Fault;
using services::User;

// The address is the same for everybody and only the session cookie decides whose name comes back,
// so a kept page or a leftover cookie shows as the wrong greeting.
const std::string greetingPage = hosts::https(hosts::search, "/mine");

/// The eyes see what reaches somebody else. Here everybody uses what they have, so that there is something to see.
struct SharedPhone : ApplicationWorld {
    // The world and the choices made here share one seed, so that a failing run can be repeated
    // with its number.
    explicit SharedPhone(uint64_t seed) : ApplicationWorld(seed), random(seed) {
        // Marks are registered before the first launch, and the text is what ask() will say after
        // "remind me to", the guest's included.
        for (const User* user : everybody()) eyes.marks.add(Eyes::nameOf(user), "reminder", "call " + Eyes::nameOf(user));
        addWatch();
        start();
        BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::Account), kJEUPrefTessalineCalendarNotifications);
        EXPECT_TRUE(tap("watch 3141") && sees("Connected"));
        // This round comes before the first sign-in below and is the guest's.
        useEverything();
        for (const User& user : services::allUsers()) {
            signIn(user)->setOptedInToVey(true);
            JEULocationManager::sharedLocationManager().optUserIn();
            useEverything();
        }
        // Without this the tests could pass for want of anything to see: a mark its owner never
        // met proves nothing when others do not meet it either.
        EXPECT_THAT(eyes.neverMetByOwner(), testing::IsEmpty());
    }
    ~SharedPhone() { pages.clear(); }

    // Permission and page are in place before launch(), so the application finds them from its
    // first moment, after a restart as well.
    void start() {
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        network->on(greetingPage, [this](const ServerRequest& request) {
            const User* visitor = accountsService()->userOfSessionCookie(services::Request(request).cookie("SID").value_or(""));
            // The page may be cached for 100000 seconds, nearly 28 hours. Six turns of the first
            // test take about three and a half, so a copy kept in the first is still fresh in the
            // last.
            return ServerAnswer{.fields = {{"Content-Type", "text/html"}, {"Cache-Control", "private, max-age=100000"}},
                                .body = "Hello, " + (visitor ? visitor->fullName() : "stranger")};
        });
        launch();
    }
    // The views belong to the run that is about to end, so they go first; browse() makes new ones
    // when it finds none.
    void killAndStart() {
        pages.clear();
        phone->kill();
        restartPhone();
        start();
    }

    static std::array<const User*, 3> everybody() { return {&services::sampleUser(), &services::secondUser(), nullptr}; }
    // A null user means the guest and is passed on as a null identity. The assertion makes sure
    // that the eyes now judge by the new user before anything else is looked at.
    void become(const User* user) {
        const auto identity = user ? JEUAuthService::identityWithID(user->id) : nullptr;
        serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        ASSERT_EQ(eyes.user(), user);
    }

    /// On another device of theirs, or on the web.
    void changeElsewhere() {
        for (const User& user : services::allUsers()) {
            services::OtherDevice device(services, user);
            // The first draw decides whether a setting is touched and the second its new value, so
            // each is left alone half the time, turned on a quarter and turned off a quarter.
            for (const auto change : {&services::OtherDevice::setHistory, &services::OtherDevice::setReportingOfOthers,
                                      &services::OtherDevice::setOptedIn, &services::OtherDevice::setPictures})
                if (chance(2)) (device.*change)(chance(2));
        }
    }

    void useEverything() {
        browse();
        walk();
        ask();
        // Accepts the reminder that ask() was offered, so it has to follow it.
        wearerDoes("voice", "confirm");
        run(15s);
        // The chain stops at the first step that fails. Its last taps leave the settings again, so
        // that the next round starts from the watch faces.
        EXPECT_TRUE(tap("Settings") && sees("Tilt to wake screen…") && tap("Done") && sees("Watch faces"));
    }
    void browse() {
        // Unless the phone was restarted, the same views serve one person after another, so what
        // they still hold from the last is tested too.
        if (pages.empty()) pages = {make<JEUWebView>(), make<JEURestorableWKWebView>(CGRect(0, 0, 300, 300))};
        for (const auto& url : {hosts::https(hosts::search, "/"), greetingPage}) {
            if (!eyes.user() && url != greetingPage) continue;  // it would ask the guest to sign in
            for (const auto& page : pages) page->jeu_loadRequest(make<NSMutableURLRequest>(NSURL::fromString(url)));
            run(20s);
            readPages();
        }
    }
    void readPages() {
        for (const auto& page : pages)
            eyes.lookAt(page->bxr_stringByEvaluatingJavaScriptFromString("document.body.textContent").value_or(""), "is on a page");
    }
    void walk() {
        for (int number = 0; number < 3; ++number) {
            // The places depend on the person, so a location that turns up later can be traced to
            // whoever was there.
            LocationService::current().moveTo(Eyes::placeOf(eyes.user(), number));
            run(11min);
        }
        LocationService::current().moveTo({0, 0});  // where they meet is no secret of either
        run(1s);
    }
    /// The answer offers a reminder that names who has asked.
    void ask() {
        wearerDoes("voice", "type", Dictionary{{"text", "remind me to call " + Eyes::nameOf(eyes.user())}});
        run(10s);
    }

    /// Wherever the phone keeps the pages of the one before, nobody reads them there.
    void lookForPagesInTheClear() {
        for (const auto& entry : std::filesystem::recursive_directory_iterator(home.path))
            if (const auto content = NSFileManager::defaultManager().read(entry.path()); content && entry.is_regular_file())
                for (const User& other : services::allUsers())
                    if (&other != eyes.user()) {
                        // For the guest, eyes.user() is null and differs from every user, so all
                        // their names are searched for.
                        EXPECT_EQ(content->view().find("Hello, " + other.fullName()), std::string::npos) << entry.path();
                    }
    }

    /// Wherever a finger can go, and with words of their own wherever words can be written.
    void wander() {
        const auto inSight = UIScreenReader::current().elements();
        // With nothing in sight there is nothing to draw from: chance(0) would take a remainder by
        // zero.
        const auto label = inSight.empty() ? std::nullopt : inSight[chance(inSight.size())]->accessibilityLabel();
        if (label) user.tap(*label);
        run(chance(2000) * 1ms);
        const std::string person = Eyes::nameOf(eyes.user()), words = format("%@ wrote %d", person, ++wordsWritten);
        // Words that found no field are not marked, as nobody could meet them. Their number is
        // used up all the same, so no two texts are alike.
        if (!user.type(words)) return;
        eyes.marks.add(person, "words", words);
        run(chance(2000) * 1ms);
    }
    // Needs at least 1 and gives 0 to of - 1. Each draw moves the shared generator on, so adding
    // one changes all later choices of the same seed.
    size_t chance(size_t of) { return size_t(random() % of); }

    int wordsWritten = 10000;  // so that none are the beginning of others
    std::mt19937_64 random;
    std::vector<std::shared_ptr<JEUWebViewProtocol>> pages;  // in the older and the newer kind of web view
};

// Each turn one person uses the phone, the services begin to misbehave, and somebody else takes
// over, sometimes across a restart. The next one then browses and confirms, and whatever reaches
// them must not be the last one's.
TEST(ApplicationAccounts, WhatBelongsToOneEndsWithIt) {
    const auto everybody = SharedPhone::everybody();
    for (int seed = 0; seed < seeds(2); ++seed) {
        SCOPED_TRACE(seed);
        SharedPhone world(uint64_t(seed) + 1);
        const auto chance = [&](size_t of) { return world.chance(of); };
        for (int turn = 0; turn < 6; ++turn) {
            world.browse();
            world.walk();
            world.ask();
            // The first entry disturbs nothing, so about one turn in three is quiet. The others
            // last until behave() below or until a thousand faults are used up.
            const Fault faults[] = {{.times = 0}, {.times = 1000}, {.kind = Fault::Ignore, .times = 1000}};
            const Fault& fault = faults[chance(3)];
            world.accountsService()->misbehave(fault);
            world.services.get<services::CalendarService>()->misbehave(fault);
            const User* next = everybody[chance(3)];
            // Makes sure that every turn changes hands: a user drawn twice gives way to the guest,
            // and the guest to the first user.
            if (next == world.eyes.user()) next = next ? nullptr : everybody[0];
            world.changeElsewhere();
            world.become(next);
            if (chance(2)) {
                // Kills the phone either at once or 20 ms after the change, while the cleaning up
                // may still be under way.
                world.run(chance(2) * 20ms);
                world.killAndStart();
            }
            world.wearerDoes("voice", "confirm");  // what the one before was offered
            world.run(15s);
            world.browse();
            // Comes after the waiting and browsing, so that files written late are searched as
            // well.
            world.lookForPagesInTheClear();
            world.accountsService()->behave();
            world.services.get<services::CalendarService>()->behave();
            // With the services well again, this minute lets delayed work finish before the next
            // turn.
            world.run(1min);
        }
    }
}

TEST(ApplicationAccounts, NobodyFindsOnAScreenWhatAnotherHasLeftThere) {
    for (int seed = 0; seed < seeds(2); ++seed) {
        SCOPED_TRACE(seed);
        SharedPhone world(uint64_t(seed) + 1);
        for (int turn = 0; turn < 20; ++turn) {
            // Gives 0, 30 or 60 faults in a hundred for this turn.
            world.services.setFaultsInHundred(uint32_t(world.chance(3) * 30));
            // Between 5 and 34 deeds.
            for (size_t deeds = 5 + world.chance(30); deeds > 0; --deeds) world.wander();
            if (world.chance(3) == 0) world.killAndStart();
            const User* next = SharedPhone::everybody()[world.chance(3)];
            // Drawing the same person again is allowed here and leaves the account as it is.
            if (next != world.eyes.user()) world.become(next);
        }
    }
}

}  // namespace
}  // namespace dulm
