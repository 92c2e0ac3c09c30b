#include "simulator/watch/apps/apps.h"

#include "simulator/watch/apps/browser.h"
#include "simulator/watch/apps/bug_report.h"
#include "simulator/watch/apps/clock.h"
#include "simulator/watch/apps/faces.h"
#include "simulator/watch/apps/licences.h"
#include "simulator/watch/apps/location.h"
#include "simulator/watch/apps/organiser.h"
#include "simulator/watch/apps/phones_apps.h"
#include "simulator/watch/apps/settings.h"
#include "simulator/watch/apps/voice.h"

namespace dulm::watch {

static std::vector<std::shared_ptr<App>> tableOfApps(const std::shared_ptr<DataStore>& store) {
    // clang-format off
    return {
        make<Browser>(store),
        make<Clock>(store),
        make<Faces>(store),
        make<Organiser>(store),
        make<Location>(store),
        make<Voice>(store),
        make<BugReport>(store),
        make<PhonesApps>(store),
        make<Settings>(store),
        make<Licences>(store),
    };
    // clang-format on
}

// The terminal itself takes b, p, q, r, s and w.
constexpr WearersKey tableOfKeys[] = {
    // clang-format off
    {'f', "faces", "next", "shows its next face"},
    {'o', "organiser", "open", "has the phone open a link"},
    {'g', "bugreport", "send", "hands the phone a bug report"},
    {'i', "browser", "fetch", "fetches a page through the phone"},
    {'l', "location", "ask", "asks the phone where it is, from now on"},
    {'v', "voice", "speak", "speaks a query"},
    {'t', "voice", "type", "types a query"},
    {'y', "voice", "confirm", "agrees to what the answer offers"},
    // clang-format on
};

std::span<const WearersKey> wearersKeys() { return tableOfKeys; }

template <class... Arguments>
static void alsoTell(std::function<void(Arguments...)>& callback, const std::shared_ptr<App>& app, auto tell) {
    callback = [before = callback, known = std::weak_ptr(app), tell](Arguments... arguments) {
        if (before) before(arguments...);
        if (const auto app = known.lock()) std::invoke(tell, *app, arguments...);
    };
}

void install(const std::shared_ptr<App>& app, Watch& watch, DataStore& store) {
    alsoTell(watch.onIntroduced, app, [](App& told, const BFZConnect&) { told.connected(); });
    alsoTell(watch.onLost, app, &App::lost);
    alsoTell(store.onItem, app, &App::itemChanged);
    alsoTell(store.onAsset, app, &App::assetArrived);
    alsoTell(store.onCall, app, &App::called);
    for (const auto* items : {&store.ownItems(), &store.phonesItems()})  // from before it was switched off
        for (const auto& [address, item] : *items) app->itemChanged(address, item);
}

Apps::Apps(const std::shared_ptr<Watch>& watch, const std::shared_ptr<DataStore>& store) : apps_(tableOfApps(store)) {
    for (const auto& app : apps_) install(app, *watch, *store);
}

App* Apps::named(std::string_view name) const {
    for (const auto& app : apps_)
        if (app->name == name) return app.get();
    return nullptr;
}

}  // namespace dulm::watch
