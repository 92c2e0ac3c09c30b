// The calendar and the mail, as the phone's client meets them.
#include <gmock/gmock.h>

#include "api_client/apis/services.h"
#include "api_client/common/json_values.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/testing/world.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm::services {
namespace {

using testing::ElementsAre;

// Runs the phone's API client against the simulated services, signed in as the sample user for
// both calendar and mail. A test may sign a service again to become somebody else.
struct CalendarAndMail : testing::Test {
    // Declared before the services, so that it is built before them and outlives them.
    SimulatedWorld world;
    Services services;
    ScriptedServer& network = reach(services);
    const std::shared_ptr<PWXService> calendar = make<PWXServiceCalendar>(), mail = make<PWXServiceZirpo>();
    const std::string calendarScope = hosts::https(hosts::apis, "/auth/calendar.readonly"), mailScope = hosts::https(hosts::mail, "/");

    CalendarAndMail() {
        sign(*calendar, sampleUser(), calendarScope);
        sign(*mail, sampleUser(), mailScope);
    }
    void sign(PWXService& service, const User& user, const std::string& scope) {
        service.setAdditionalHTTPHeaders({{"Authorization", "Bearer " + services.get<AccountsService>()->accessTokenFor(user, scope)}});
    }
    template <class T>
    std::shared_ptr<T> result(const std::shared_ptr<PWXService>& service, const std::shared_ptr<PWXQueryProtocol>& query) {
        const auto outcome = PWXService::waitForTicket(service->executeQuery(query), 60);
        // Throwing ends the test with the server's own description. An answer of another type than
        // T comes back as null.
        if (!outcome) throw std::runtime_error(outcome.error().description());
        return std::dynamic_pointer_cast<T>(*outcome);
    }
    // For queries that are expected to fail: gives the code of the error.
    int64_t refusal(const std::shared_ptr<PWXService>& service, const std::shared_ptr<PWXQueryProtocol>& query) {
        return PWXService::waitForTicket(service->executeQuery(query), 60).error().code();
    }
    /// From that hour of today to midnight, written in a zone that isn't the service's.
    static std::shared_ptr<PWXQueryCalendar> eventsFrom(double hour) {
        // Hours are fractions counted from the start of the day, so 13.25 is a quarter past one.
        // The end uses the day's real length, as a day on which the clocks change doesn't have 24
        // hours.
        const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, Date::now());
        const auto zone = NSTimeZone::timeZoneWithName("America/St_Johns");
        const auto query = PWXQueryCalendar::queryForEventsListWithCalendarId("primary");
        query->setTimeMin(PWXDateTime::dateTimeWithDate(today.start + hour * 3600, zone));
        query->setTimeMax(PWXDateTime::dateTimeWithDate(today.start + today.length, zone));
        return query;
    }
    std::vector<std::shared_ptr<PWXZirpoMessage>> messages(const char* search) {
        const auto query = PWXQueryZirpo::queryForUsersMessagesList();
        query->setQ(search);
        return result<PWXZirpoListMessagesResponse>(mail, query)->messages();
    }
    static std::shared_ptr<PWXQueryZirpo> sending(const std::string& raw, const std::optional<std::string>& thread) {
        const auto query = PWXQueryZirpo::queryForUsersMessagesSendWithUploadParameters(std::nullopt);
        query->setUserId("me");
        query->setMessage(make<PWXZirpoMessage>());
        // The web-safe alphabet writes "-" and "_" where plain base64 has "+" and "/".
        query->message()->setRaw(WebSafeBase64StringFromData(Data(raw)));
        query->message()->setThreadId(thread);
        return query;
    }
};

TEST_F(CalendarAndMail, TheRestOfTheDayComesInPages) {
    calendar->setShouldFetchNextPages(true);
    // Just after 13:15. The whole day has four events, as the batch test shows, and one of them is
    // over by now; the lunch runs until 13:30 and still counts.
    const auto query = eventsFrom(13.25001);
    query->setMaxResults(2);
    const auto events = result<PWXCalendarEvents>(calendar, query)->items();
    ASSERT_EQ(events.size(), 3u);
    // Three events at two a page take two requests, which the client makes by itself and joins
    // into one result.
    EXPECT_EQ(network.heard().size(), 2u);
    // An event for the whole day has a date without a time.
    EXPECT_FALSE(events[0]->start()->date().value().hasTime());
    EXPECT_EQ(events[1]->summary(), "Lunch with Mira");
    EXPECT_EQ(events[1]->end()->dateTime()->date() - NSCalendar::currentCalendar().startOfDay(Date::now()), 13.5 * 3600);
}

TEST_F(CalendarAndMail, ABatchIsAnsweredMemberByMember) {
    const auto unordered = eventsFrom(0), foreign = eventsFrom(0), good = eventsFrom(0);
    unordered->setOrderBy("startTime");
    foreign->setCalendarId(secondUser().email);
    // The server answers a batch in reverse order, so the results are looked up by request ID. Two
    // bad members must not spoil the good one.
    const auto answers = result<PWXBatchResult>(calendar, PWXBatchQuery::batchQueryWithQueries({unordered, foreign, good}));
    EXPECT_EQ(answers->failures().at(unordered->requestID())->code(), Number(400));
    EXPECT_EQ(answers->failures().at(foreign->requestID())->code(), Number(404));
    EXPECT_EQ(std::dynamic_pointer_cast<PWXCalendarEvents>(answers->success(good->requestID()))->items().size(), 4u);
}

TEST_F(CalendarAndMail, ATokenOpensOnlyItsOwnUsersThingsInItsOwnScope) {
    const auto get = PWXQueryZirpo::queryForUsersMessagesGet();
    // Fetched while still signed in as the sample user, so that the second user then asks for a
    // message that exists but isn't his.
    get->setIdentifier(messages("").at(0)->identifier());
    sign(*mail, secondUser(), mailScope);
    // Somebody else's message looks like one that doesn't exist: 404, not 403.
    EXPECT_EQ(refusal(mail, get), 404);
    EXPECT_TRUE(messages("").empty());
    sign(*calendar, secondUser(), calendarScope);
    EXPECT_EQ(result<PWXCalendarEvents>(calendar, eventsFrom(0))->items().at(0)->summary(), "Sail with Olaf");
    // The right user with a token for the mail: known, but not allowed into the calendar.
    sign(*calendar, sampleUser(), mailScope);
    EXPECT_EQ(refusal(calendar, eventsFrom(0)), 403);
    // A new service that was never signed sends no token at all.
    EXPECT_EQ(refusal(make<PWXServiceCalendar>(), eventsFrom(0)), 401);
}

TEST_F(CalendarAndMail, AMessageIsReadAnsweredAndPutAway) {
    const auto unread = messages("is:unread in:inbox");
    ASSERT_EQ(unread.size(), 1u);
    auto about = [&](const std::shared_ptr<PWXQueryZirpo>& query) {
        query->setIdentifier(unread[0]->identifier());
        return query;
    };
    const auto message = result<PWXZirpoMessage>(mail, about(PWXQueryZirpo::queryForUsersMessagesGet()));
    EXPECT_EQ(firstObjectFromArray(message->payload()->headers(), "Subject", "name")->value(), "Lunch today?");
    EXPECT_EQ(DataFromWebSafeBase64String(*message->payload()->body()->data())->string(), message->snippet());

    // The blank line ends the headers, so this "To:" belongs to the body and the message has no
    // recipient.
    EXPECT_EQ(refusal(mail, sending("Subject: Yes\r\n\r\nTo: nobody", std::nullopt)), 400);
    // Here the recipient is fine, and only the thread is unknown.
    EXPECT_EQ(refusal(mail, sending("To: mira@example.test\r\n\r\n", "no such thread")), 404);
    const auto reply = result<PWXZirpoMessage>(mail, sending("To: mira@example.test\r\n\r\nComing!???~~~", message->threadId()));
    EXPECT_EQ(reply->threadId(), message->threadId());
    EXPECT_EQ(messages("in:sent coming!???~~~").size(), 1u);

    const auto markRead = about(PWXQueryZirpo::queryForUsersMessagesModify());
    markRead->setRemoveLabelIds({"UNREAD"});
    EXPECT_THAT(result<PWXZirpoMessage>(mail, markRead)->labelIds(), ElementsAre("INBOX"));
    // Trashing takes the message out of the inbox too, so a single label is left.
    EXPECT_THAT(result<PWXZirpoMessage>(mail, about(PWXQueryZirpo::queryForUsersMessagesTrash()))->labelIds(), ElementsAre("TRASH"));
    // The subject has "Lunch" in it, but a plain search passes over the trash.
    EXPECT_TRUE(messages("lunch").empty());
}

}  // namespace
}  // namespace dulm::services
