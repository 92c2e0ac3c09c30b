/*
 * Runs the phone's calendar, contacts and mail code in a simulated world and checks what reaches
 * the watch or the network. Most tests make a controller, change one thing, such as a preference,
 * a file, the account, the clock or the time zone, and let the world run. Then titles() or
 * contacts() reads back the data items kept for the watch. The mail tests look at the last request
 * that the network heard. The fixture brings the link up before a test makes its controllers, and
 * a test that kills the program has to do so again.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "accounts/testing/accounts_world.h"
#include "foundation/config/user_preferences.h"
#include "messages/contacts/contact2.proto.h"
#include "phone_sources/calendar_controller.h"
#include "phone_sources/contacts_controller.h"
#include "phone_sources/mail.h"
#include "platform/base/encoding.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/calendar/event_store.h"
#include "platform/storage/json.h"
#include "platform/storage/testing/limits.h"
#include "platform/text/calendar.h"
#include "platform/text/region.h"
#include "simulator/services/calendar_service.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

struct PhoneSources : testing::Test {
    // Declared before world, so that it is still there while world is torn down.
    const std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    AccountsWorld world;

    PhoneSources() { bringUpLink(); }
    // The radio and the device's identifier are set first, so that both are there when the service
    // is initialized. It is apart from the constructor because a program that was launched again
    // needs it once more.
    void bringUpLink() const {
        BluetoothRadio::setCurrent(air->radio("phone"));
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("watch");
        BXRWearableService::sharedInstance().initializeIfNecessary();
    }
    static BXRDataService& items() { return *BXRWearableService::sharedInstance().dataService(); }
    // A failed assertion leaves only this function: the calling test goes on, though it counts as
    // failed.
    static void keep(const std::string& folder, const std::string& name, const std::string& text) {
        ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(folder));
        ASSERT_TRUE(NSFileManager::defaultManager().write(Data(text), pathAppending(folder, name)));
    }
    // Runs the world too, so what follows from the choice has had its turn on return. A test that
    // needs the moment in between sets the preference itself.
    void choose(CalendarChoice choice) {
        BXRUserPreferences::defaultUserPreferences().setValue(int(choice), kJEUPrefTessalineCalendarNotifications);
        world.run();
    }
    static std::vector<std::string> titles() {
        std::vector<std::string> all;
        for (const auto& record : items().itemsOf({"/calendar/"}))
            all.push_back(valueInBundle(*record->dataItem()->dataBundle(), "title")->valueString());
        return all;
    }
    static std::vector<std::string> contacts() {
        std::vector<std::string> all;
        for (const auto& record : items().itemsOf({"/contacts2/contact/"})) {
            const auto contact = parseFromData<CONContact>(*record->dataItem()->data());
            std::string rows;
            for (auto&& row : contact->dataRowsArray()) {
                // Ties the rows to their item: under a path that ends in /7, each row must have 7
                // as its source.
                EXPECT_THAT(record->dataItem()->path(), testing::EndsWith("/" + std::to_string(row->sourceId())));
                rows += format("%d:%@%@%@ ", int(row->type()), row->name()->displayName(), row->phone()->number(), row->email()->address());
            }
            all.push_back(rows);
        }
        return all;
    }
    void misbehave(services::Fault fault) { world.services.get<services::CalendarService>()->misbehave(std::move(fault)); }
};

TEST_F(PhoneSources, OnlyTheChosenCalendarIsOnTheWatch) {
    // The UID has characters with a meaning in paths, and the event must arrive all the same.
    // Repeating daily since 1999, it has an occurrence on whatever later day the test runs.
    keep(EKEventStore::folder(), "a.ics",
         "BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:../"
         "%\nDTSTART;VALUE=DATE:19990101\nRRULE:FREQ=DAILY\nSUMMARY:Plants\nEND:VEVENT\nEND:VCALENDAR\n");
    // Both controllers are alive throughout, so each must keep quiet while the other's calendar is
    // chosen. Nothing has been chosen yet when "Plants" is expected, so the phone's own calendar
    // is the one used at first.
    const auto ofPhone = make<BXEAppleCalendarController>();
    const auto ofAccount = make<BXECalendarController>();
    ofPhone->fetchCalendarEventsIfNecessary();
    world.signIn();
    EXPECT_THAT(titles(), ElementsAre("Plants"));
    const int64_t sentAs = items().itemsOf({"/calendar/"}).at(0)->seqId();
    ofPhone->fetchCalendarEventsIfNecessary();
    world.run();
    EXPECT_EQ(items().itemsOf({"/calendar/"}).at(0)->seqId(), sentAs) << "what hasn't changed isn't sent again";

    choose(CalendarChoice::Account);
    EXPECT_THAT(titles(), testing::AllOf(Contains("Bike to work"), testing::Not(Contains("Plants"))));
    choose(CalendarChoice::None);
    EXPECT_THAT(titles(), IsEmpty());
}

/// Whatever makes it another day, or another calendar, the watch has what is still to come today.
TEST_F(PhoneSources, TheWatchHasTodaysEventsOnEveryDay) {
    const auto event = [](const std::string& lines) { return "BEGIN:VCALENDAR\nBEGIN:VEVENT\n" + lines + "\nEND:VEVENT\nEND:VCALENDAR\n"; };
    const auto zurich = *NSTimeZone::timeZoneWithName("Europe/Zurich");
    // The times in the files below name no zone, so they are local to wherever the region says the
    // phone is.
    currentRegion() = Region{.timeZone = zurich.name()};
    const auto noonOf = [&](int day) {  // the 25th has 25 hours
        return NSCalendar::gregorian(zurich).dateFromComponents({.year = 2015, .month = 10, .day = day, .hour = 12});
    };
    world.engine.setWallClock(noonOf(23));
    // Lasts from 23:00 to 01:00, so it belongs to two days and has to survive the first midnight.
    keep(EKEventStore::folder(), "a.ics", event("UID:a\nDTSTART:20151023T230000\nDTEND:20151024T010000\nSUMMARY:Party"));
    // At 23:00 each of these is still ahead at the moments checked below, and its title tells
    // which day the watch was given.
    for (const char* day : {"23", "24", "25", "26"})
        keep(EKEventStore::folder(), std::string(day) + ".ics",
             event(format("UID:%@\nDTSTART:201510%@T230000\nDTEND:201510%@T233000\nSUMMARY:Late on the %@th", day, day, day, day)));
    UIApplication::sharedApplication().finishLaunching();
    const auto calendar = make<BXEAppleCalendarController>();
    calendar->fetchCalendarEventsIfNecessary();
    world.run();
    EXPECT_THAT(titles(), UnorderedElementsAre("Party", "Late on the 23th"));
    // From noon on the 23rd this leads to midnight. The party has an hour to go, while the late
    // event of the 23rd ended at 23:30.
    world.run(12h);
    EXPECT_THAT(titles(), UnorderedElementsAre("Party", "Late on the 24th")) << "the one that goes on past midnight";
    world.run(24h);
    EXPECT_THAT(titles(), ElementsAre("Late on the 25th"));
    // The clocks go back during the 25th, so 23 hours and 59 minutes after its midnight they show
    // about 22:59, and the event at 23:00 is still to come. A day taken as 24 hours would be
    // nearly over here. Two hours more lead to about 00:59 on the 26th.
    world.run(24h - 1min);  // still the 25th
    EXPECT_THAT(titles(), ElementsAre("Late on the 25th"));
    world.run(2h);
    EXPECT_THAT(titles(), ElementsAre("Late on the 26th"));

    // The clock jumps back by more than a day. The events must follow at once, without waiting for
    // a midnight.
    world.engine.setWallClock(noonOf(24));
    world.run();
    EXPECT_THAT(titles(), ElementsAre("Late on the 24th"));
    // Noon in Zurich is 10:00 UTC on this day, and 14 hours ahead of UTC that is 00:00 on the
    // 25th. Only the zone changes, not the moment.
    currentRegion() = Region{.timeZone = "Pacific/Kiritimati"};  // where it is the 25th
    world.run();
    EXPECT_THAT(titles(), ElementsAre("Late on the 25th"));
    // Nobody asks for a fetch: the new file alone has to bring its event to the watch.
    keep(EKEventStore::folder(), "new.ics", event("UID:n\nDTSTART:20151025T220000\nSUMMARY:New"));
    world.run();
    EXPECT_THAT(titles(), UnorderedElementsAre("Late on the 25th", "New"));
}

TEST_F(PhoneSources, TheAccountsEventsComeAgainWithTheUserAndTheWatch) {
    const auto calendar = make<BXECalendarController>();
    world.signIn();
    choose(CalendarChoice::Account);
    // Counts the lists sent since the previous call. The captured total lives on between calls,
    // which is why the lambda is mutable; the first call counts from the beginning.
    auto listsSentAfter = [&, before = int64_t(0)](Duration time) mutable {
        world.run(time);
        const int64_t all = world.services.get<services::CalendarService>()->report()["listsSent"].int64();
        return all - std::exchange(before, all);
    };
    EXPECT_GT(listsSentAfter(2min), 0);
    // In the background nothing is asked for, and coming back costs exactly one list, not one for
    // each that was left out.
    UIApplication::sharedApplication().enterBackground();
    EXPECT_EQ(listsSentAfter(2min), 0);
    UIApplication::sharedApplication().enterForeground();
    EXPECT_EQ(listsSentAfter(2min), 1);

    auto& link = BXRWearableService::sharedInstance();
    const auto connect = [&] {
        link.setConnecting();
        link.setConnected();
    };
    connect();
    EXPECT_EQ(listsSentAfter(2min), 1);
    // The 300 rounds of a second take 5 minutes and the check adds 2, so at most 7 lists means
    // about one a minute. Fetching at each connection would give some 300.
    for (int i = 0; i < 300; ++i) {  // at the edge of its reach
        link.setDisconnected();
        connect();
        world.run(1s);
    }
    EXPECT_LE(listsSentAfter(2min), 7);
}

TEST_F(PhoneSources, EventsThatTheServiceRefusesDuringAChangeOfAccountComeLater) {
    const auto calendar = make<BXECalendarController>();
    // The other user's events are put on the watch first, so that there is something that must not
    // outlive the change of account.
    world.signIn(services::secondUser());
    choose(CalendarChoice::Account);
    EXPECT_THAT(titles(), Contains("Sail with Olaf"));
    // Enough failures to last through every retry in the five hours. The former user's events have
    // to go although nothing can take their place.
    misbehave({.times = 999});
    world.signIn();
    world.run(5h);
    EXPECT_THAT(titles(), IsEmpty());
    world.services.get<services::CalendarService>()->behave();
    // No one asks again, so the pause between retries must stay below six minutes even after hours
    // of failure.
    world.run(6min);
    EXPECT_THAT(titles(), Contains("Bike to work"));
}

TEST_F(PhoneSources, AWholeDayIsTheDayOfItsDateWhereverThePhoneIs) {
    const auto calendar = make<BXECalendarController>();
    world.signIn();
    // The account's calendar stays in Zurich while the phone moves, so the two often disagree
    // about the date. At 01:00 on the 8th in Kiritimati it is 13:00 on the 7th in Zurich; at 23:00
    // on the 8th in Pago Pago it is already noon on the 9th there.
    world.services.get<services::CalendarService>()->timeZone = NSTimeZone::timeZoneWithName("Europe/Zurich");
    for (const char* place : {"Pacific/Kiritimati", "Europe/Zurich", "Pacific/Pago_Pago"}) {
        currentRegion() = Region{.timeZone = place};
        const auto here = NSCalendar::gregorian(*NSTimeZone::timeZoneWithName(place));
        for (const int hour : {1, 23}) {
            world.engine.setWallClock(here.dateFromComponents({.year = 2015, .month = 7, .day = 8, .hour = hour}));
            // Going by way of None empties the watch, so what is found afterwards was fetched at
            // this place and hour and isn't left from the last round.
            choose(CalendarChoice::None);
            choose(CalendarChoice::Account);
            std::vector<Date> wholeDays;
            // The start is in milliseconds and Date counts seconds. It must be the phone's own
            // midnight: for Zurich 1436306400000, which is 22:00 UTC on the 7th.
            for (const auto& record : items().itemsOf({"/calendar/"}))
                if (const auto bundle = record->dataItem()->dataBundle(); valueInBundle(*bundle, "all_day")->valueBoolean())
                    wholeDays.push_back(Date::since1970(double(valueInBundle(*bundle, "start")->valueLong()) / 1000));
            EXPECT_THAT(wholeDays, ElementsAre(here.dateFromComponents({.year = 2015, .month = 7, .day = 8}))) << place << hour;
        }
    }
}

TEST_F(PhoneSources, AnAnswerThatIsNoneLeavesTheEventsAlone) {
    const auto calendar = make<BXECalendarController>();
    world.signIn();
    choose(CalendarChoice::Account);
    const auto before = titles();
    // Without an event to lose, the comparisons below would prove nothing.
    ASSERT_THAT(before, Contains("Bike to work"));
    // One of them has the status 200, so the status alone doesn't make an answer one to believe.
    // Taking any of them for an empty list would clear the watch.
    for (const services::Fault& fault : {services::Fault{.kind = services::Fault::Garble}, {.status = 200}, {.status = 503}}) {
        misbehave(fault);
        calendar->fetchCalendarEventsIfNecessary();
        world.run();
        EXPECT_EQ(titles(), before);
    }
}

TEST_F(PhoneSources, WhatIsOverLeavesTheWatchWhateverTheServiceSays) {
    const auto calendar = make<BXECalendarController>();
    UIApplication::sharedApplication().finishLaunching();
    world.signIn();
    choose(CalendarChoice::Account);
    ASSERT_THAT(titles(), Contains("Bike to work"));
    // Every request is refused from here on, and 25 hours lead past a midnight whatever the hour
    // is now. Events that are over must therefore go by the phone's clock alone, without an answer
    // that says so.
    misbehave({.times = 9999, .status = 403});
    world.run(25h);
    EXPECT_THAT(titles(), IsEmpty());
}

TEST_F(PhoneSources, SigningOutTakesTheEventsBackAlsoThoseThatAreStillOnTheirWay) {
    const auto calendar = make<BXECalendarController>();
    world.signIn();
    choose(CalendarChoice::Account);
    misbehave({.kind = services::Fault::Delay});
    calendar->fetchCalendarEventsIfNecessary();
    // After a second the request is under way but its answer is held back. The user signs out in
    // between, and the minute afterwards gives the late answer time to arrive, which must not
    // bring the events back.
    world.run(1s);
    world.manager().removeCurrentAccountFromSource(JEUAccountSource::Tests);
    world.run(1min);
    EXPECT_THAT(titles(), IsEmpty());
}

TEST_F(PhoneSources, FormerEventsAreTakenBackAlsoWhenTheProgramDiesDuringTheSwitch) {
    world.signIn(services::secondUser());
    // Each of these makes the events on the watch out of date: the first by another account, the
    // second by choosing no calendar.
    const Job switches[] = {
        [&] { world.manager().updateCurrentAccountWithIdentity(world.identityOf(services::secondUser()), JEUAccountSource::Tests); },
        [] { BXRUserPreferences::defaultUserPreferences().setValue(int(CalendarChoice::None), kJEUPrefTessalineCalendarNotifications); },
    };
    for (const Job& change : switches) {
        // Undoes the change of the round before; choosing the account's calendar below does the
        // same for the preference.
        world.signIn();
        {
            const auto calendar = make<BXECalendarController>();
            choose(CalendarChoice::Account);
            calendar->fetchCalendarEventsIfNecessary();
            world.run(1min);
            ASSERT_THAT(titles(), Contains("Bike to work"));
            // The world doesn't run between the change and the kill, so the controller may get no
            // turn to take its events back. The defaults are written out first, so that the next
            // launch knows of the change.
            change();
            NSUserDefaults::standardUserDefaults().synchronize();
            world.phone->kill();
        }
        world.launchAgain();
        bringUpLink();
        // The first request after the launch fails, so taking back the former events can't depend
        // on a good answer.
        misbehave({.times = 1});
        const auto calendar = make<BXECalendarController>();
        calendar->fetchCalendarEventsIfNecessary();
        world.run();
        EXPECT_THAT(titles(), testing::Not(Contains("Bike to work")));
    }
}

TEST_F(PhoneSources, TheWatchFollowsTheAddressBook) {
    const auto card = [](const std::string& lines) { return "BEGIN:VCARD\n" + lines + "\nEND:VCARD\n"; };
    const std::string mira = card("UID:m\nN:Lind;Mira\nEMAIL:m@x.test\nTEL:1\nTEL:2");
    // Of five cards two count. The second has the UID of the first and adds neither its name nor
    // its number, the fourth has no number or address, and the last has no name. Okafor shows that
    // a UID and a given name aren't needed.
    keep(ABAddressBook::folder(), "a.vcf",
         mira + card("UID:m\nN:Linked;Mira\nTEL:9") + card("N:Okafor;\nTEL:3") + card("FN:Nothing to call") + card("TEL:4"));
    const auto controller = make<BXEContactsController>();
    controller->syncContactsIfNecessary();
    world.run();
    EXPECT_THAT(contacts(), UnorderedElementsAre("1:Mira Lind 2:1 2:2 3:m@x.test ", "1:Okafor 2:3 "));

    keep(ABAddressBook::folder(), "b.vcf", card("FN:Ben\nTEL:5"));
    world.run();
    EXPECT_THAT(contacts(), Contains("1:Ben 2:5 "));

    // Leaving and returning is how the test has the book read again after files were removed or
    // replaced.
    const auto comeBack = [&] {
        UIApplication::sharedApplication().enterBackground();
        UIApplication::sharedApplication().enterForeground();
        world.run();
    };
    ASSERT_TRUE(NSFileManager::defaultManager().remove(ABAddressBook::folder() + "/b.vcf"));
    keep(ABAddressBook::folder(), "a.vcf", mira);
    comeBack();
    EXPECT_THAT(contacts(), ElementsAre(HasSubstr("Mira")));

    ASSERT_TRUE(NSFileManager::defaultManager().remove(ABAddressBook::folder() + "/a.vcf"));
    // The link can be followed and opened, but reading at address 0 fails. Taking away the file's
    // permissions wouldn't stop a test that runs as root.
    std::filesystem::create_symlink("/proc/self/mem", ABAddressBook::folder() + "/a.vcf");  // whose beginning nobody can read
    comeBack();
    EXPECT_THAT(contacts(), ElementsAre(HasSubstr("Mira"))) << "a book that can't be read isn't empty";

    // Unlike a failed read, a refusal by the user is an answer, so the contacts must leave the
    // watch.
    Permissions::current().setStatus(Permissions::Contacts, Permissions::Denied);
    comeBack();
    EXPECT_THAT(contacts(), IsEmpty());
}

/// Whatever goes wrong in the middle of reading, the watch keeps what it has until that is over, and then follows again.
TEST_F(PhoneSources, NoExceptionEndsTheWatchsPartInWhatThePhoneHas) {
    const auto keepBoth = [](const std::string& name) {
        keep(EKEventStore::folder(), "a.ics",
             "BEGIN:VCALENDAR\nBEGIN:VEVENT\nDTSTART;VALUE=DATE:19990101\nRRULE:FREQ=DAILY\nSUMMARY:" + name +
                 "\nEND:VEVENT\nEND:VCALENDAR\n");
        keep(ABAddressBook::folder(), "a.vcf", "BEGIN:VCARD\nFN:" + name + "\nTEL:1\nEND:VCARD\n");
    };
    const auto calendar = make<BXEAppleCalendarController>();
    const auto book = make<BXEContactsController>();
    // Both are started before there are any files, so "Ann" already has to arrive by way of a
    // change that they notice.
    calendar->fetchCalendarEventsIfNecessary();
    book->syncContactsIfNecessary();
    keepBoth("Ann");
    world.run();

    world.expectComplaint("torn");
    // Throws instead of returning an error number, so the failure takes the path of an exception
    // through the controllers. For other files 0 lets the reading go on.
    NSFileManager::defaultManager().setReadFault([](const std::string& path) -> int {
        return path.ends_with("/a.ics") || path.ends_with("/a.vcf") ? throw std::runtime_error("torn") : 0;
    });
    keepBoth("Ben");
    world.run(1h);
    EXPECT_THAT(titles(), ElementsAre("Ann"));
    EXPECT_THAT(contacts(), ElementsAre(HasSubstr("Ann")));
    // Nothing is written after this, so no change wakes the controllers. They must have kept
    // trying, and must try again within five minutes.
    NSFileManager::defaultManager().setReadFault(nullptr);
    world.run(5min);
    EXPECT_THAT(titles(), ElementsAre("Ben"));
    EXPECT_THAT(contacts(), ElementsAre(HasSubstr("Ben")));
}

/// Whoever reads behind a link to a network that is gone waits for good.
TEST_F(PhoneSources, FilesThatNeverAnswerHoldUpNothingElse) {
    keep(EKEventStore::folder(), "a.ics", "BEGIN:VCALENDAR\nEND:VCALENDAR\n");
    // Nobody ever signals the semaphore, so whoever reads a.ics is stuck for good. It is shared
    // because copies of the function must wait on the same one.
    NSFileManager::defaultManager().setReadFault([isBack = std::make_shared<Semaphore>()](const std::string& path) {
        if (path.ends_with("/a.ics")) isBack->wait();
        return 0;
    });
    const auto calendar = make<BXEAppleCalendarController>();
    // Twice as many fetches as the queue runs side by side. If each waited in a place of its own,
    // none would be left for the job below.
    for (int i = 0; i < 2 * Queue::mostSideBySide; ++i) calendar->fetchCalendarEventsIfNecessary();
    bool isDone = false;
    world.run();
    Process::current().background->async([&] { isDone = true; });
    world.run();
    EXPECT_TRUE(isDone);
}

TEST_F(PhoneSources, DictatedWordsCanAddNoHeaderAndNoRecipient) {
    auto& mail = BXEZirpoService::sharedInstance();
    // Tells whether the mail went out. If the callback was never called, value() throws, so a
    // missing answer fails the test instead of passing for a refusal.
    const auto send = [&](const std::string& address, const std::string& name, const std::string& subject) {
        std::optional<NSError> outcome;
        mail.sendEmailToRecipients({mail.dictionaryFromRecipientEmail(address, name)}, subject, "Grüße",
                                   [&](auto& error) { outcome = error; });
        world.run();
        return !outcome.value();
    };
    EXPECT_FALSE(send("mira@x.test", "Mira", "Hello")) << "nobody is signed in";
    world.signIn();
    // No address, two in one, and one that would close its bracket and begin a header of its own.
    // Each has to be refused, not trimmed into something that can be sent.
    for (const char* address : {"", "a@x.test, b@x.test", "a@x.test>\r\nBcc: <b@x.test"})
        EXPECT_FALSE(send(address, "Mira", "Hello")) << address;

    // Name and subject are free text, so the mail does go out, but the second address must not be
    // legible anywhere in it.
    ASSERT_TRUE(send("mira@x.test", "b@x.test, Mira", "Hi\r\nBcc: b@x.test"));
    const Value call = *valueFromJsonData(Data(world.network->heard().back().request.body));
    // There are two layers of Base64: the web-safe one around the whole message is taken off here,
    // and the body inside has its own, so it ends in "R3LDvMOfZQ==" and a line break.
    const std::string raw = *bytesFromBase64(call["params"]["message"]["raw"].string(), Base64::webSafe);
    EXPECT_THAT(raw, testing::AllOf(HasSubstr("<mira@x.test>"), testing::Not(HasSubstr("b@x.test")),
                                    testing::EndsWith(base64FromBytes("Grüße") + "\r\n")));
}

TEST_F(PhoneSources, AMailIsTheUsersAndNamesTheApplication) {
    world.signIn();
    auto& mail = BXEZirpoService::sharedInstance();
    // Has no callback, so sending must also work when nobody waits for the outcome.
    mail.sendEmailToRecipients({mail.dictionaryFromRecipientEmail("mira@x.test", "Mira")}, "Hello", "Lunch?", {});
    world.run();
    const auto sent = world.network->heard().back().request;
    const Value call = *valueFromJsonData(Data(sent.body));
    EXPECT_EQ(call["params"]["userId"], "me");
    EXPECT_EQ(call["apiVersion"], "v1beta1_Hd7wLmZ2");
    EXPECT_EQ(sent.fields.value("X-Ios-Bundle-Identifier"), NSBundle::mainBundle().bundleIdentifier);
}

}  // namespace
}  // namespace dulm
