/*
 * Installs a face from the store, shows it on the watch, removes it again, and then has the
 * watch's services updated. The walk is a table of actions with their texts, done in order until
 * one fails. A row counts on the screen the row before has left, so rows can't be moved on their
 * own. What the watch shows is asked of the watch itself, not read from the phone.
 */
#include "platform/ui/testing/user.h"
#include "simulator/services/watch_packages.h"
#include "simulator/tour/stops.h"
#include "watch_faces/model/favorite_watch_faces.h"
#include "watch_faces/transfer/hvq_core_updater.h"

namespace dulm::tour {

// The title is what the screens and the watch show; the package is what the favourites are
// compared with.
constexpr const char *faceFromStore = "Dusk", *packageFromStore = "test.quemba.faces.dusk";

namespace {
struct StepThroughFaces {
    Result<> (*act)(const std::string& name);
    const char* name;
};
}  // namespace

static Result<> chooseFace(const std::string& title) {
    if (const auto tapped = tap(title); !tapped) return tapped;
    // The tap only asks for the change, so the watch has to name the face as active before the
    // phone's screen is looked at.
    if (!waitUntil([&] { return askWatch("faces")["active"].string() == title; })) return wentWrong("the watch shows another face");
    return see(title);
}

static Result<> expectFirstFavorite(const std::string& package) {
    const auto isFirst = [&] {
        const auto& favorites = BXRFavoriteWatchFaces::sharedInstance().currentFavorites();
        // Compares only the beginning, so an entry may carry more after the package's name.
        return !favorites.empty() && favorites[0].starts_with(package);
    };
    // An empty NSError stands for success here, as both sides of the choice need one type.
    return waitUntil(isFirst) ? NSError() : wentWrong("the active face isn't the first favourite");
}

/// Until the package is on its way to the watch.
static Result<> install(const std::string& button) {
    if (const auto tapped = tap(button); !tapped) return tapped;
    // Both have to be gone: the button may give way to "Downloading", and its absence alone would
    // end the wait in the middle of the download.
    if (!waitUntil([&] { return !User().find(button) && !User().find("Downloading"); })) return wentWrong("the download doesn't end");
    return see(faceFromStore);
}

// The text is one from the screen being left, and its absence shows that the step back is done.
// "READ MORE" is left for the store's list, then "Harbour" for the faces.
static Result<> goBackFrom(const std::string& text) {
    if (const auto tapped = tap("Back"); !tapped) return tapped;
    return waitUntil([&] { return !User().find(text); }) ? NSError() : wentWrong(format("\"%@\" stays on the screen", text));
}

// clang-format off
constexpr StepThroughFaces stepsThroughFaces[] = {
    {tap, "Watch faces"}, {chooseFace, "Digits"},
    {tap, "Get more watch faces"}, {see, "Harbour"},
    {tap, faceFromStore}, {see, "INSTALL"},
    {install, "INSTALL"}, {see, "UNINSTALL"},
    {tap, "READ MORE"}, {see, "Offered by"}, {tap, "Close"},
    {tap, "Picture 2"}, {see, "Close"}, {tap, "Close"}, {see, "Visit webpage"},
    {goBackFrom, "READ MORE"}, {goBackFrom, "Harbour"},
    {chooseFace, faceFromStore}, {expectFirstFavorite, packageFromStore},
    {tap, "Get more watch faces"}, {tap, faceFromStore}, {see, "UNINSTALL"},
    {tap, "UNINSTALL"}, {see, "OK"}, {tap, "OK"}, {see, "INSTALL"},
    {goBackFrom, "READ MORE"}, {goBackFrom, "Harbour"}, {goBackFrom, "Digits"},
};
// clang-format on

Seen watchFaces() {
    for (const StepThroughFaces& step : stepsThroughFaces)
        if (const auto done = step.act(step.name); !done) return done.error();

    make<BXRHVQCoreUpdater>()->updateHVQCoreIfNecessaryWithTimeChecks(false, false, false, Date::now());  // else only at night
    // The call above doesn't tell when the watch has the update, so the watch is asked until it
    // names exactly the version that the simulated package carries.
    if (!waitUntil([] { return askWatch("faces")["services"].int64() == services::WatchPackages::servicesVersion; }))
        return wentWrong("the watch's services weren't updated");
    return format("the watch has installed, shown and removed \"%@\" from the store, and has newer services", faceFromStore);
}

}  // namespace dulm::tour
