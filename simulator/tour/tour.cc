#include "simulator/tour/tour.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/process.h"
#include "platform/storage/json.h"
#include "simulator/services/services.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

constexpr Duration patience = 60s;  // the machine may be busy
constexpr Duration betweenLooks = 10ms;

struct Stop {
    const char* name;
    Seen (*visit)();
};

/// In the order of the visit.
constexpr Stop stops[] = {
    // clang-format off
    {"pairing", pairing},
    {"screens", screens},
    {"web services", webServices},
    {"signing in", signingIn},
    {"calendar", calendar},
    {"pictures", pictures},
    {"location", location},
    {"tag manager", tagManager},
    {"analytics", analytics},
    // clang-format on
};

bool waitUntil(const std::function<bool()>& holds) {
    for (Duration waited{}; waited < patience; waited += betweenLooks)
        if (Process::current().run(betweenLooks, holds)) return true;
    return holds();
}

Value reportOf(const std::string& service) {
    const auto report = std::make_shared<std::optional<Value>>();
    BVKSessionFetcher::fetcherWithURLString(hosts::https(services::reportsHost, "/" + service))
        ->beginFetchWithCompletionHandler([report](const std::optional<Data>& data, const NSError&) {
            *report = valueFromJsonData(data.value_or(Data())).valueOr(Value());
        });
    waitUntil([&] { return report->has_value(); });
    return report->value_or(Value());
}

NSError wentWrong(const std::string& what) { return NSError("Tour", 1, {{NSError::localizedDescriptionKey, what}}); }

}  // namespace dulm::tour

namespace dulm {

bool takeTour(const std::function<void(const std::string&)>& say) {
    bool complete = true;
    for (const auto& stop : tour::stops) {
        const auto seen = stop.visit();
        say(format("tour, %@: %@", stop.name, seen ? *seen : "FAILED: " + seen.error().localizedDescription()));
        if (!seen) complete = false;
    }
    return complete;
}

}  // namespace dulm
