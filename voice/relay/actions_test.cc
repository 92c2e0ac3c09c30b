/*
 * Runs voice actions against a simulated phone, network and search service, with time that moves
 * only as run() is told. Small builders at the top make reminders, modular actions and mails; the
 * VoiceActions fixture signs a user in and gathers the versions announced for reminders. Most of
 * its tests go through execute(), which lets minutes pass and insists on exactly one answer, while
 * those about timing, a change of user or the agenda call the manager directly. Two plain tests at
 * the end cover the reminder's location and the retrying Ferril request.
 */
#include <gmock/gmock.h>

#include "foundation/config/user_preferences.h"
#include "message_runtime/testing/from_text.h"
#include "messages/actions/provider.proto.h"
#include "messages/assistant/minimum_data_version.proto.h"
#include "platform/base/encoding.h"
#include "platform/text/region.h"
#include "voice/relay/actions_manager.h"
#include "voice/relay/agenda.h"
#include "voice/relay/ferril_request.h"
#include "voice/relay/testing/relay_world.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using Action = std::shared_ptr<OBRActionV2>;
using Info = std::shared_ptr<OBRExecutionInfo>;

// The default path carries a stale time zone on purpose, so that a confirmation has something to
// replace.
Action reminder(const std::string& text = R"(label: "see the doctor" confirmation_url_path: "/actions/confirm?ctzn=stale")") {
    auto action = make<OBRActionV2>();
    action->setExtension(OBRAddReminderAction::addReminderAction(), fromText<OBRAddReminderAction>(text));
    return action;
}

// Puts all infos under one intent in the order given. The prompts are there to be cut before
// sending, the provider argument to be filled and kept.
Action modular(const std::vector<Info>& infos) {
    auto action = make<OBRActionV2>();
    const auto intent = make<OBRUserIntent>();
    intent->setExecuteInfoArray(infos);
    action->setExtension(OBRModularAction::modularAction(), fromText<OBRModularAction>("prompts {} provider_argument { id: 9 }"));
    jeu_modularAction(*action)->userIntentArray().add(intent);
    return action;
}

Info byHttp() {
    auto info = fromText<OBRExecutionInfo>("id: 1");
    // Has no leading slash, unlike the reminder's path, so both forms are joined to the base
    // somewhere in these tests.
    info->getExtension(OBRHttpExecutionInfo::httpInfo())->setConfirmationUrlPath("actions/confirm");
    return info;
}

// Numbers the extras by their place: with the default list EMAIL points to argument 1, TEXT to 2
// and SUBJECT to 3. Leaving names out makes an incomplete mail. The arguments themselves aren't
// made here, so this info alone yields no recipients.
Info byMail(const std::vector<std::string>& extras = {"EMAIL", "TEXT", "SUBJECT"}) {
    std::string text = R"(action: "com.quemba.brisken.qv.action.AUTO_SEND")";
    for (size_t at = 0; at < extras.size(); ++at)
        text += format(R"( extra { key: "brisken.intent.extra.%@" value { parameter { argument_id: %tu } } })", extras[at], at + 1);
    auto info = fromText<OBRExecutionInfo>("id: 2");
    info->setExtension(OBRBriskenIntentExecutionInfo::briskenIntentInfo(), fromText<OBRBriskenIntentExecutionInfo>(text));
    return info;
}

Action mail() {
    const Action action = modular({byMail()});
    const auto argument = [&](int id) {
        const auto added = fromText<OBRArgument>(format("id: %d", id));
        jeu_modularAction(*action)->argumentArray().add(added);
        return added;
    };
    // Added in the order 3, 2, 1, so a lookup by place instead of by id would mix up subject and
    // recipients.
    argument(3)->getExtension(OBRStringArgument::stringArgument())->setValue("Late");
    argument(2)->getExtension(OBRStringArgument::stringArgument())->setValue("Begin without me.");
    // The first contact must be skipped for want of an address, and of the second only the first
    // address may be used.
    argument(1)->setExtension(OBRContactArgument::contactArgument(), fromText<OBRContactArgument>(R"(value {
        contact_information { display_name: "No address" }
        contact_information { display_name: "Bo" email_address { value: "bo@example.test" } email_address { value: "old@example.test" } } })"));
    return action;
}

struct VoiceActions : testing::Test, RelayWorld {
    VoiceActions() {
        currentRegion() = Region{.timeZone = "Europe/Zurich"};
        signIn();
        // Listens to any sender. The observer is a member and so already exists when the
        // constructor's body registers it.
        NSNotificationCenter::defaultCenter().addObserver(
            observer.get(), kJEUReminderListUpdatedNotification, nullptr, [this](const NSNotification& posted) {
                for (const Value& one : *posted.userInfo.at(kJEUReminderUpdatedMinDataVersionsKey).getIf<Array>())
                    versions.push_back(one.object<HXBMinimumDataVersion>()->version());
            });
    }
    // Five minutes outlast every retry and the deadline, so a second answer would turn up before
    // the count is checked. An empty error turns into a successful result.
    Result<> execute(const Action& action) {
        std::vector<NSError> answers;
        BXESearchActionsManager::ofCurrentAccount()->executeAction(*action, [&](const NSError& error) { answers.push_back(error); });
        run(5min);
        EXPECT_THAT(answers, SizeIs(1));
        return answers.at(0);
    }
    auto search() { return services.get<services::SearchService>(); }

    const std::shared_ptr<NSObject> observer = make<NSObject>();
    // Collects over all notifications of a test. It is empty both when nothing was posted and when
    // a post carried no version.
    std::vector<std::string> versions;
};

TEST_F(VoiceActions, ConfirmsAReminderWithoutWhatTheServiceSentForTheWatch) {
    EXPECT_TRUE(
        execute(reminder(R"(label: "x" confirmation_url_path: "/actions/confirm?ctzn=stale" location_trigger { default_locations {} })")));
    const auto confirmed = search()->confirmations.at(0);
    // Compares serialized bytes, which proves that the path and the default locations are gone and
    // that the label and the now empty trigger are still there.
    EXPECT_EQ(confirmed.action->data(), reminder(R"(label: "x" location_trigger {})")->data());
    EXPECT_EQ(confirmed.user + " " + confirmed.timeZone, services::sampleUser().email + " Europe/Zurich");
    EXPECT_THAT(versions, ElementsAre("version-1"));
}

TEST_F(VoiceActions, ConfirmsAModularActionByTheFirstWayThatThePhoneKnows) {
    // The first info has no extension and can't be handled, so the HTTP info with id 1 is the
    // first usable one and the mail with id 2 comes second.
    const Action action = modular({make<OBRExecutionInfo>(), byHttp(), byMail()});
    BXESearchActionsManager::ofCurrentAccount()->processActionFromServer(*action, [] {});
    std::vector<int> providers;
    for (auto&& one :
         jeu_modularAction(*action)->providerArgument()->getExtension(OBRProviderArgument::providerArgument())->providerArray())
        if (one->hasExtension(OBRInternalProvider::internalProvider())) providers.push_back(one->executionInfoId());
    // Both usable ways are offered as providers, though execution will take just the first.
    EXPECT_THAT(providers, ElementsAre(1, 2));

    EXPECT_TRUE(execute(action));
    const auto sent = jeu_modularAction(*search()->confirmations.at(0).action);
    EXPECT_TRUE(!sent->hasPrompts() && sent->userIntentArray().empty() && sent->hasProviderArgument());
    // The action type isn't AddReminder yet, so the confirmation succeeds without an announcement.
    EXPECT_THAT(versions, IsEmpty());
    action->metadata()->setActionType(OBRActionType::AddReminder);
    EXPECT_TRUE(execute(action));
    // The first confirmation had already used up "version-1" unannounced, so the second, now
    // marked as a reminder, brings the next one.
    EXPECT_THAT(versions, ElementsAre("version-2"));
}

TEST_F(VoiceActions, TriesFourTimesAndKeepsTheActionOutOfTheLog) {
    // Sends the request's target back as the body, so logging either the address or the response
    // in full would put pinfo into the log.
    network->on("https://www.quemba.test/actions",
                [](const ServerRequest& request) { return ServerAnswer{.status = 400, .body = request.target}; });
    EXPECT_EQ(execute(reminder()).error().code(), 400);
    // One first try and three retries, although a 400 isn't normally worth repeating.
    EXPECT_THAT(requestsFor("/actions/confirm"), SizeIs(4));
    // Repeats the check with a failure of the connection, where no response exists and the error
    // comes from below.
    network->failOn("https://www.quemba.test/actions", NSURLErrorTimedOut);
    EXPECT_FALSE(execute(reminder()));
    EXPECT_THAT(log->lines(), Contains("E Too many attempts to load URL, bailing: https://www.quemba.test/actions/confirm"));
    EXPECT_THAT(log->lines(), Not(Contains(HasSubstr("pinfo"))));
    EXPECT_THAT(versions, IsEmpty());
}

// Signs the second user in beforehand, so the loop merely switches between two known accounts.
TEST_F(VoiceActions, AnswersOnceAndNeverInTheNameOfTheNextUser) {
    signIn(services::secondUser());
    network->on("https://www.quemba.test/actions/busy", [](auto&) { return ServerAnswer{.status = 503}; });
    // The first retry waits about 2 seconds, so one second in, the first try has failed and the
    // next is still pending.
    for (const Duration untilTheChange : {0ms, 1000ms}) {  // before the first try, and between two
        signIn();
        std::vector<NSError> answers;
        BXESearchActionsManager::ofCurrentAccount()->executeAction(*reminder(R"(confirmation_url_path: "actions/busy")"),
                                                                   [&](const NSError& error) { answers.push_back(error); });
        if (untilTheChange > 0s) run(untilTheChange);
        // Counted just before the switch; the same number five minutes later means that no retry
        // went out under the second user.
        const size_t tries = requestsFor("/actions/busy").size();
        signIn(services::secondUser());
        run(5min);
        EXPECT_THAT(requestsFor("/actions/busy"), SizeIs(tries));
        ASSERT_THAT(answers, SizeIs(1));
        // An NSError is true when it holds an error, so this expects a failure.
        EXPECT_TRUE(answers[0]);
    }
}

TEST_F(VoiceActions, GivesUpBeforeTheWatchDoes) {
    // Leaves the requests of both routes hanging, the search's confirmation and the mail, so only
    // a deadline can end them.
    for (const char* service : {"https://www.quemba.test/actions", "https://content.quemba.test/rpc"})
        network->on(service, [](auto&) { return ServerAnswer{.neverAnswers = true}; });
    for (const Action& action : {reminder(), mail()}) {
        std::vector<NSError> answers;
        BXESearchActionsManager::ofCurrentAccount()->executeAction(*action, [&](const NSError& error) { answers.push_back(error); });
        run(30s);
        ASSERT_THAT(answers, SizeIs(1));
        EXPECT_TRUE(answers[0]);
        // The count after giving up must hold for five more minutes: neither a late retry nor a
        // second answer may follow.
        const size_t requests = network->heard().size();
        run(5min);
        EXPECT_THAT(network->heard(), SizeIs(requests));
        EXPECT_THAT(answers, SizeIs(1));
    }
}

TEST_F(VoiceActions, SaysWhyItCannot) {
    // Parses as JSON but isn't a dictionary, which leads to the first code below.
    network->on("https://www.quemba.test/actions", [](auto&) { return ServerAnswer{.body = "[]"}; });
    EXPECT_EQ(execute(reminder()).error().code(), 1);
    EXPECT_EQ(execute(make<OBRActionV2>()).error().code(), 2);
    // Without a recipient extra the info isn't handleable at all, hence code 2. With a recipient
    // but no subject it is chosen and then fails with 4, and with all three extras but no
    // arguments behind them it ends with 5.
    EXPECT_EQ(execute(modular({byMail({"TEXT"})})).error().code(), 2);
    EXPECT_EQ(execute(modular({byMail({"EMAIL", "TEXT"})})).error().code(), 4);
    EXPECT_EQ(execute(modular({byMail()})).error().code(), 5);
    // No path means no URL. What matters is that an error comes back at all, so its code is left
    // open.
    EXPECT_FALSE(execute(reminder(R"(label: "nowhere to go")")));
}

TEST_F(VoiceActions, SendsAMail) {
    EXPECT_TRUE(execute(mail()));
    // The message lies inside the call as web-safe Base64 and has to be decoded before its headers
    // can be searched.
    const Value call = services::Request(requestsFor("/rpc").back()).json();
    const std::string mail = bytesFromBase64(call["params"]["message"]["raw"].string(), Base64::webSafe).value_or("");
    EXPECT_THAT(mail, testing::AllOf(HasSubstr("bo@example.test"), HasSubstr("Subject: Late"), Not(HasSubstr("old@"))));
}

TEST_F(VoiceActions, AnswersAnAgendaFromTheChosenCalendar) {
    // Makes an event of half an hour, starting on the given hour in UTC; more takes further lines,
    // each with its own line break.
    const auto event = [](const char* title, int hour, const char* more) {
        return format("BEGIN:VEVENT\nUID:%@\nSUMMARY:%@\nDTSTART:20210701T%02d0000Z\nDTEND:20210701T%02d3000Z\n%@END:VEVENT\n", title,
                      title, hour, hour, more);
    };
    // Written from latest to earliest, so results in order of time can't come from the order in
    // the file. "Cafe" appears in a place, an attendee and a title, once each, and Run has none.
    const std::string events = event("Tea", 15, "LOCATION:Café Rex\n") +
                               event("Lunch", 11, "ATTENDEE;CN=Zoë Cafe:mailto:z@example.test\n") + event("Cafeteria", 7, "") +
                               event("Run", 5, "");
    ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(EKEventStore::folder()));
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data("BEGIN:VCALENDAR\n" + events + "END:VCALENDAR\n"),
                                                      EKEventStore::folder() + "/Home.ics"));

    // Kept outside the lambda because later checks look into the agenda that the last call filled.
    std::shared_ptr<OBRAgendaAction> agenda;
    // Sets the calendar preference, processes an agenda that already holds one item of the server
    // and returns the titles left in it. The two times are 86,400,000 ms apart, so the query spans
    // 24 hours. The one second gives the reading on the other queue time to finish, and done must
    // have run exactly once.
    const auto titles = [&](int calendar, const std::string& query) {
        BXRUserPreferences::defaultUserPreferences().setValue(calendar, kJEUPrefTessalineCalendarNotifications);
        const auto action = make<OBRActionV2>();
        agenda = fromText<OBRAgendaAction>(
            R"(agenda { title: "Server's" } query { earliest_start_time_ms: 1625097600000 latest_start_time_ms: 1625184000000 )" + query +
            "}");
        action->setExtension(OBRAgendaAction::agendaAction(), agenda);
        int shown = 0;
        BXESearchActionsManager::ofCurrentAccount()->processActionFromServer(*action, [&] { ++shown; });
        run(1s);
        EXPECT_EQ(shown, 1);
        std::vector<std::string> all;
        for (auto&& item : agenda->agendaArray()) all.push_back(item->title());
        return all;
    };
    EXPECT_THAT(titles(0, ""), IsEmpty());  // not yet allowed
    Permissions::current().setStatus(Permissions::Calendar, Permissions::Authorized);
    // Choice 1 keeps the server's item and choice 2 shows nothing, even though the phone's
    // calendar may now be read.
    EXPECT_THAT(titles(1, ""), ElementsAre("Server's"));
    EXPECT_THAT(titles(2, ""), IsEmpty());
    // Case and accents don't count: "CAFE" finds the title Cafeteria, Lunch by its attendee and
    // Tea by its place "Café Rex".
    EXPECT_THAT(titles(0, R"(content: "CAFE")"), ElementsAre("Cafeteria", "Lunch", "Tea"));
    // With title_only the attendee and the place no longer match.
    EXPECT_THAT(titles(0, R"(content: "café" title_only: true)"), ElementsAre("Cafeteria"));
    EXPECT_THAT(titles(0, "max_results: 2"), ElementsAre("Run", "Cafeteria")) << "the earliest, wherever they stand in the file";
    // An assertion, because the next line takes the fourth item and would otherwise reach past the
    // end of a shorter list.
    ASSERT_THAT(titles(0, ""), ElementsAre("Run", "Cafeteria", "Lunch", "Tea"));
    const auto tea = agenda->agendaArray()[3];
    // 15:00 UTC is 54,000 seconds after the start of the query. The offset of 7,200,000 ms is the
    // two hours of Zurich's summer time, taken from the region set in the fixture.
    EXPECT_EQ(tea->startTime()->data(),
              fromText<OBRCalendarDateTime>("time_ms: 1625151600000 offset_ms: 7200000 time_unspecified: false")->data());
    EXPECT_THAT(tea->subtitle()->textSegmentArray().vector(), ElementsAre("Café Rex"));

    expectComplaint("torn");
    // Makes reading the calendar file throw. The exception must come out as a logged error and an
    // empty agenda, with done still called.
    NSFileManager::defaultManager().setReadFault([](auto&) -> int { throw std::runtime_error("torn"); });
    EXPECT_THAT(titles(0, ""), IsEmpty());  // and is shown
}

TEST(ReminderLocation, IsTheOnlyOneOnceItIsSet) {
    const auto action =
        fromText<OBRAddReminderAction>("location_trigger { local_result_candidate_list {} local_result_candidate_list {} }");
    // Two candidates leave the place undecided, so there is no location until one is set. Setting
    // one replaces both, and setting null takes it away again.
    EXPECT_FALSE(jeu_firstReminderLocation(*action));
    jeu_setReminderLocation(*action, fromText<OBRPirnadeLocalResult>("title: \"Home\""));
    EXPECT_EQ(jeu_firstReminderLocation(*action)->title(), "Home");
    jeu_setReminderLocation(*action, nullptr);
    EXPECT_FALSE(jeu_firstReminderLocation(*action));
}

TEST(FerrilRequest, TriesAgainEverMoreSlowlyAndAnswersOnceWithTheMessage) {
    // With three failures the fourth and last try succeeds; with four, that one fails too. Both
    // cases make four requests and differ only in the answer. Each gets a world of its own, so no
    // clock or account carries over.
    for (const int failures : {3, 4}) {
        AccountsWorld world;
        world.signIn();
        std::vector<double> times;
        world.network->on("https://rpc.quemba.test/front/devices/register?x=1", [&](const ServerRequest& request) {
            times.push_back(Date::now().since1970());
            EXPECT_TRUE(request.method == "POST" && request.fields.contains("Authorization") && request.body == "\x08\x01");
            // Eight bytes stand before the message, and the answer expected below is what follows
            // them.
            return int(times.size()) <= failures ? ServerAnswer{.status = 500} : ServerAnswer{.body = "\xff\xff\xff\xffsizemessage"};
        });
        const auto request = make<BXEFerrilRequest>("https://rpc.quemba.test/front", "?x=1");
        request->maxRetries = 3;
        std::vector<std::string> answers;
        request->sendFerrilRequestForService("Devices", "Register", *fromText<OBRActionV2>("execute: true"),
                                             [&](const Result<Data>& answer) { answers.push_back(answer ? answer->string() : "failed"); });
        world.run(10min);
        EXPECT_THAT(answers, ElementsAre(failures == 3 ? "message" : "failed"));
        ASSERT_THAT(times, SizeIs(4));
        // The pauses grow with the square of the try, around 5, 20 and 45 seconds, and each may be
        // off by about five.
        for (int n = 1; n <= 3; ++n) EXPECT_NEAR(times[n] - times[n - 1], 5 * n * n, 5.1);
    }
    // Five bytes are fewer than the eight that come before a message, so the result is empty and
    // nothing is read past the end.
    EXPECT_TRUE(BXEFerrilRequest::protoInData(Data("\xff\xff\xff\xff\xff")).empty());
}

}  // namespace
}  // namespace dulm
