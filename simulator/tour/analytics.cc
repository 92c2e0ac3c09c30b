/*
 * Waits until the launch shows in the reports of the analytics and conversion services, then
 * checks that no hit was unusable and no hourly ping was sent. The waiting loop itself pushes the
 * hits out and lets the process run between questions.
 */
#include "analytics/dzw.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

constexpr Duration betweenQuestionsToAnalytics = 250ms;

Seen analytics() {
    Value usage, pings;
    auto launchIsKnown = [&] { return usage["events"]["App Launched"].int64() > 0 && usage["events"]["App Started"].int64() > 0; };
    for (Duration waited{}; !launchIsKnown() || pings["remarketing"].int64() == 0; waited += betweenQuestionsToAnalytics) {
        // Looked at only while something is still missing, so a report that completes in the last
        // round counts. The message tells which of the two is lacking.
        if (waited > 60s) return wentWrong(launchIsKnown() ? "no conversion ping arrived" : "the service has not heard of the launch");
        DZW::sharedInstance().dispatch();  // or we would wait twenty seconds
        Process::current().run(betweenQuestionsToAnalytics);
        usage = reportOf("analytics");
        pings = reportOf("conversions");
    }
    if (usage["unusable"].int64() > 0) return wentWrong(format("the service could not use %@ hits", usage["unusable"]));
    if (pings["usage"].int64() > 0) return wentWrong("hourly pings were sent, which the application switches off");
    return format("the services have heard of the launch: %@ hits, %lld conversions and a remarketing ping", usage["hits"],
                  pings["conversion"].int64());
}

}  // namespace dulm::tour
