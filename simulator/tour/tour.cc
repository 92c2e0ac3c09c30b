/*
 * Visits the stops in the order of their table and gives them the means to wait, look, tap and
 * ask. Nearly all of these rest on waitUntil, which runs the phone's process itself, so that
 * answers and screens can come while a stop waits. A shared Journey carries the setting, the
 * current stop's name and the number of pictures from takeTour to these helpers. The tour ends at
 * the first failure or when it is called off.
 */
#include "simulator/tour/tour.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/config/hosts.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/gallery.h"
#include "simulator/services/services.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

constexpr Duration patience = 60s;  // the machine may be busy
// At 20 ms a look, 60 s of patience allow for about 3000 looks.
constexpr Duration betweenLooks = 20ms;

struct Stop {
    const char* name;
    Seen (*visit)();
};

/// In the order of the visit.
constexpr Stop stops[] = {
    // clang-format off
    {"pairing", pairing},
    {"home screen", homeScreen},
    {"browser", browser},
    {"internet", internet},
    {"events and contacts", phoneSources},
    {"notifications", notifications},
    {"screens", screens},
    {"dialogs", dialogs},
    {"web services", webServices},
    {"signing in", signingIn},
    {"calendar", calendar},
    {"sign-in approval", signInApproval},
    {"spoken query", spokenQuery},
    {"typed query", typedQuery},
    {"phone's microphone", phonesMicrophone},
    {"pictures", pictures},
    {"assistant", assistant},
    {"location", location},
    {"watch faces", watchFaces},
    {"settings", settings},
    {"bug report", bugReport},
    {"crash", crash},
    {"tag manager", tagManager},
    {"analytics", analytics},
    {"search", searchContext},
    // clang-format on
};

// Reached through shared<Journey>(), as the stops take no arguments. The pictures are numbered
// across stops, which keeps the files in the order of the tour.
struct Journey : NSObject {
    TourSetting setting;
    const char* stop = "";
    int pictures = 0;
};

bool waitUntil(const std::function<bool()>& holds) {
    Process& phone = Process::current();
    // Looks before it runs the phone, so a condition that already holds costs no time. Once the
    // tour is called off, each wait ends after a single look, and the stop soon returns.
    for (const Duration end = phone.engine.now() + patience; phone.engine.now() < end; phone.run(betweenLooks)) {
        if (holds()) return true;
        if (shared<Journey>().setting.isCalledOff()) break;
    }
    return false;
}

static Value fetchJSON(const std::shared_ptr<BVKSessionFetcher>& fetcher) {
    // Held by the handler as well, which may be called after the wait has given up. No answer and
    // a body that isn't JSON both end as null.
    const auto answer = std::make_shared<std::optional<Value>>();
    fetcher->beginFetchWithCompletionHandler(
        [answer](const std::optional<Data>& data, const NSError&) { *answer = valueFromJsonData(data.value_or(Data())).valueOr(Value()); });
    waitUntil([&] { return answer->has_value(); });
    return answer->value_or(Value());
}

Value reportOf(const std::string& service) {
    return fetchJSON(BVKSessionFetcher::fetcherWithURLString(hosts::https(services::reportsHost, "/" + service)));
}

Value askWatch(const std::string& app, const std::string& deed, const Value& details) {
    // "voice" with the deed "speak" asks for voice/speak; without a deed the path is just voice.
    const std::string path = deed.empty() ? app : app + "/" + deed;
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(format("http://%@/%@", wearersHost, path));
    fetcher->setAllowedInsecureSchemes({"http"});
    if (!details.isNull()) fetcher->setBodyData(Data(jsonFromValue(details).valueOr("")));
    return fetchJSON(fetcher);
}

static Result<> keepPicture() {
    constexpr Duration untilAllRests = 700ms;
    Journey& journey = shared<Journey>();
    if (!journey.setting.screenshots) return {};
    Process::current().run(untilAllRests);
    // The number is raised before it is used, so the first is 01. A third picture taken at "home
    // screen" is named 03-home-screen.png.
    std::string name = format("%02d-%@.png", ++journey.pictures, journey.stop);
    std::replace(name.begin(), name.end(), ' ', '-');
    return saveScreen(pathAppending(*journey.setting.screenshots, name));
}

Result<> see(const std::string& name) {
    // Text on a screen that doesn't take touches yet isn't enough, or the picture and the next tap
    // would come too early.
    if (!waitUntil([&] { return !UITouchScreen::current().ignoresNewTouches() && User().find(name); }))
        return wentWrong(format("the screen doesn't show \"%@\"", name));
    return keepPicture();
}

Result<> tap(const std::string& name) {
    // The attempt is itself the condition: it is repeated until one tap succeeds, and that ends
    // the wait.
    if (!waitUntil([&] { return User().tap(name); })) return wentWrong(format("there is no \"%@\" to tap", name));
    return {};
}

NSError wentWrong(const std::string& what) { return NSError("Tour", 1, {{NSError::localizedDescriptionKey, what}}); }

}  // namespace dulm::tour

namespace dulm {

bool takeTour(const TourSetting& setting) {
    auto& journey = shared<tour::Journey>();
    journey.setting = setting;
    for (const auto& stop : tour::stops) {
        journey.stop = stop.name;
        const auto seen = stop.visit();
        // Asked before the result is looked at, because a wait that was called off returns false
        // and would pass for a failure of the stop.
        if (setting.isCalledOff()) {
            setting.say("the tour is called off");
            return false;
        }
        setting.say(format("tour, %@: %@", stop.name, seen ? *seen : "FAILED: " + seen.error().localizedDescription()));
        if (seen) continue;
        (void)tour::keepPicture();  // of what went wrong
        return false;
    }
    return true;
}

}  // namespace dulm
