#include "accounts/account.h"
#include "api_client/apis/services.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

constexpr double calendarPatience = 60;  // seconds

Seen calendar() {
    const auto account = JEUAccount::currentAccount();
    if (!account) return wentWrong("nobody is signed in");
    const auto service = make<PWXServiceCalendar>();
    service->setAuthorizer(account->authorization());

    const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, Date::now());
    const auto query = PWXQueryCalendar::queryForEventsListWithCalendarId("primary");
    query->setTimeMin(PWXDateTime::dateTimeWithDate(today.start, NSTimeZone::defaultTimeZone()));
    query->setTimeMax(PWXDateTime::dateTimeWithDate(today.start + today.length, NSTimeZone::defaultTimeZone()));
    query->setSingleEvents(true);
    query->setOrderBy("startTime");
    const auto result = PWXService::waitForTicket(service->executeQuery(query), calendarPatience);
    if (!result) return result.error();

    const auto events = std::dynamic_pointer_cast<PWXCalendarEvents>(*result);
    if (!events || events->items().empty()) return wentWrong("the day has no events");
    std::vector<std::string> summaries;
    for (const auto& event : events->items()) summaries.push_back(event->summary().value_or(""));
    return "today: " + join(summaries, ", ");
}

}  // namespace dulm::tour
