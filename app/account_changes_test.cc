// Two people and a guest take turns with one phone and its watch, whatever the services and the system do to it.

#include <gtest/gtest.h>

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
#include "ui/framework/web/newer_web_view.h"
#include "ui/framework/web/older_web_view.h"

namespace dulm {
namespace {

using services::Fault;
using services::User;

const std::string greetingPage = hosts::https(hosts::search, "/mine");

struct SharedPhone : ApplicationWorld {
    explicit SharedPhone(uint64_t seed) : ApplicationWorld(seed), random(seed) {
        addWatch();
        start();
        BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::Account), kJEUPrefTessalineCalendarNotifications);
        EXPECT_TRUE(tap("watch 3141") && sees("Connected"));
        for (const User& one : {services::secondUser(), services::sampleUser()}) {
            signIn(one)->setOptedInToVey(true);
            nowItIs(services::findUser(one.id));
            JEULocationManager::sharedLocationManager().optUserIn();
            run(1min);
            browse();  // what works could go wrong
            EXPECT_EQ(greetings, std::vector<std::string>(2, "Hello, " + one.fullName()));
            EXPECT_EQ(onWatch("organiser")["events"] != Value(Array()), current == &services::sampleUser());
            ask();
            wearerDoes("voice", "confirm");
            run(15s);
            EXPECT_EQ(services.get<services::SearchService>()->confirmations.back().user, one.email);
        }
    }
    ~SharedPhone() { pages.clear(); }

    void start() {
        LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
        network->on(greetingPage, [this](const ServerRequest& request) {
            const User* visitor = accountsService()->userOfSessionCookie(services::Request(request).cookie("SID").value_or(""));
            return ServerAnswer{.fields = {{"Content-Type", "text/html"}, {"Cache-Control", "private, max-age=100000"}},
                                .body = "Hello, " + (visitor ? visitor->fullName() : "stranger")};
        });
        launch();
    }
    void killAndStart() {
        pages.clear();
        phone->kill();
        restartPhone();
        start();
    }

    void become(const User* user) {
        const auto identity = user ? JEUAuthService::identityWithID(user->id) : nullptr;
        serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        nowItIs(user);
    }
    void nowItIs(const User* user) {
        network->forget();
        current = user;
        turns.emplace_back(Date::now().since1970(), user);
    }
    std::string name(const User* user) { return user ? user->givenName : "the guest"; }

    // What they do

    void browse() {
        if (pages.empty()) pages = {make<JEUWebView>(), make<JEURestorableWKWebView>(CGRect(0, 0, 300, 300))};
        for (const auto& url : {hosts::https(hosts::search, "/"), greetingPage}) {
            if (!current && url != greetingPage) continue;  // it would ask the guest to sign in
            for (const auto& page : pages) page->jeu_loadRequest(make<NSMutableURLRequest>(NSURL::fromString(url)));
            run(20s);
        }
        greetings.clear();
        for (const auto& page : pages)
            greetings.push_back(page->bxr_stringByEvaluatingJavaScriptFromString("document.body.textContent").value_or(""));
    }
    void walk() {
        for (int i = 0; i < 2; ++i) {
            LocationService::current().moveTo({47.3 + 0.01 * ++kilometersWalked, 8.5});
            run(11min);
        }
    }
    /// The answer offers a reminder, or a mail, that names who has asked.
    void ask() {
        wearerDoes("voice", "type", Dictionary{{"text", "remind me to call " + name(current)}});
        run(10s);
    }

    // Whose is it?

    /// The phone goes on to know who else has an account there, ends their sessions, and delivers where they were while it was theirs.
    static bool isAboutTheAccountItself(const ScriptedServer::Heard& heard) {
        const auto& [url, request, at] = heard;
        return url.starts_with(hosts::https(hosts::accounts, "/logout")) || url.find("/oauth2/") != std::string::npos ||
               url.find("/people/me") != std::string::npos || request.body.find("userlocation.") != std::string::npos;
    }

    void check(const std::string& when) {
        SCOPED_TRACE(when + ", the phone is " + name(current) + "'s");
        for (const auto& jar : {NSHTTPCookieStorage::sharedHTTPCookieStorage(), NSHTTPCookieStorage::webViewCookieStorage()})
            for (const auto& cookie : jar->cookies())
                if (const User* owner = accountsService()->userOfSessionCookie(cookie.value())) { EXPECT_EQ(name(owner), name(current)); }
        for (const User& other : services::allUsers()) {
            if (&other == current) continue;
            for (const auto& greeting : greetings) EXPECT_EQ(greeting.find(other.fullName()), std::string::npos) << greeting;
            for (const auto& heard : network->heard()) {
                const std::string all = heard.url + heard.request.fields.value("Authorization").value_or("") +
                                        heard.request.fields.value("Cookie").value_or("") + heard.request.body;
                if (!isAboutTheAccountItself(heard)) {
                    EXPECT_EQ(all.find(services::AccountsService::markOfTokens(other)), std::string::npos) << heard.url << "\n" << all;
                }
            }
        }
    }
    /// What may take a moment.
    void checkWhatIsLeft(const std::string& when) {
        check(when);
        SCOPED_TRACE(when + ", the phone is " + name(current) + "'s");
        if (current != &services::sampleUser()) { EXPECT_EQ(onWatch("organiser")["events"], Value(Array())); }
        for (const auto& entry : std::filesystem::recursive_directory_iterator(home.path)) {
            if (!entry.is_regular_file()) continue;
            const auto content = NSFileManager::defaultManager().read(entry.path().string());
            for (const User& other : services::allUsers())
                if (&other != current && content) {
                    EXPECT_EQ(content->view().find("Hello, " + other.fullName()), std::string::npos) << entry.path();
                }
        }
    }
    void checkPlacesAndDeeds() {
        for (const User& user : services::allUsers()) {
            const Array places = services.get<services::LocationService>()->locationsOf(user);
            EXPECT_FALSE(places.empty());
            for (const Value& place : places) {
                const double time = place["timestampMs"].real() / 1000;
                const auto next = std::find_if(turns.begin(), turns.end(), [&](auto& turn) { return turn.first > time; });
                ASSERT_NE(next, turns.begin());
                EXPECT_EQ(name(std::prev(next)->second), user.givenName);
            }
        }
        for (const auto& done : services.get<services::SearchService>()->confirmations)
            EXPECT_EQ(done.action->getExistingExtension(OBRAddReminderAction::addReminderAction())->label(),
                      "call " + services::findUser(done.user)->givenName);
    }

    std::mt19937_64 random;
    const User* current = nullptr;
    std::vector<std::pair<double, const User*>> turns;       // since when
    std::vector<std::shared_ptr<JEUWebViewProtocol>> pages;  // in the older and the newer kind of web view
    std::vector<std::string> greetings;
    int kilometersWalked = 0;
};

TEST(ApplicationAccounts, WhatBelongsToOneEndsWithIt) {
    const User* const everybody[] = {&services::sampleUser(), &services::secondUser(), nullptr};
    for (int seed = 0; seed < seeds(3); ++seed) {
        SCOPED_TRACE(seed);
        SharedPhone world(uint64_t(seed) + 1);
        const auto chance = [&](size_t of) { return size_t(world.random() % of); };
        for (int turn = 0; turn < 6; ++turn) {
            world.browse();
            world.walk();
            world.ask();
            world.check("before a change");
            const Fault faults[] = {{.times = 0}, {.times = 1000}, {.kind = Fault::Ignore, .times = 1000}};
            const Fault& fault = faults[chance(3)];
            world.accountsService()->misbehave(fault);
            world.services.get<services::CalendarService>()->misbehave(fault);
            const User* next = everybody[turn == 0 ? 1 : chance(3)];  // the first one leaves events on the watch
            if (next == world.current) next = next ? nullptr : everybody[0];
            world.become(next);
            world.greetings.clear();
            world.check("at once");
            if (chance(2)) {
                world.run(chance(2) * 20ms);
                world.killAndStart();
            }
            world.wearerDoes("voice", "confirm");
            world.run(15s);
            world.checkWhatIsLeft("while the service fails");
            world.browse();
            world.check("in the browser");
            world.accountsService()->behave();
            world.services.get<services::CalendarService>()->behave();
            world.run(1min);
        }
        world.walk();
        world.checkPlacesAndDeeds();
    }
}

}  // namespace
}  // namespace dulm
