/*
 * Keeps a ranking of the installed faces and publishes its first three names. A refresh clears
 * everything, subscribes to data items and replays the stored ones; later changes arrive one by
 * one through dataItemDidChange. Both ways lead through takeNoteOf, which updates the standings,
 * and then updateCurrentFavorites, which sorts them and tells the listeners if the list differs.
 */
#include "watch_faces/model/favorite_watch_faces.h"

#include "watch_faces/model/face_items.h"
#include "watch_faces/model/store.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr size_t mostFavorites = 3;

void BXRFavoriteWatchFaces::didMake() {
    BXRWearableService::sharedInstance().attachToEveryLink(this, [this] { refresh(); });
}

void BXRFavoriteWatchFaces::refresh() {
    activeWatchFaceComponentName_.reset();
    standingsByComponentName_.clear();
    currentFavoritesByComponentName_.clear();
    finishedFirstSync_ = false;
    // Listeners get the empty list before anything is read, so a missing data service or a failed
    // read leaves no earlier favorites on show.
    notifyListeners();

    const auto data = BXRWearableService::sharedInstance().dataService();
    if (!data) return;
    data->addDataItemListener(strong(this));
    const auto faces = fetchWatchFaceDataItems(*data);
    if (!faces) return readingAgain_.later(mainQueue(), weakly(this, [this] { refresh(); }));
    readingAgain_.stop();
    for (const auto& record : *faces) takeNoteOf(*record);
    updateCurrentFavorites();
}

void BXRFavoriteWatchFaces::dataItemDidChange(const BXRDataItemRecord::Ref& record) {
    if (!isWatchFaceData(*record)) return;
    takeNoteOf(*record);
    updateCurrentFavorites();
}

void BXRFavoriteWatchFaces::takeNoteOf(const BXRDataItemRecord& record) {
    const auto name = watchFaceComponentName(record);
    if (record.isDeleted()) {
        // Only the deletion of an installed face counts. A deleted activation leaves the active
        // name as it is until another activation arrives.
        if (isInstalledWatchFace(record)) standingsByComponentName_.erase(*name);
    } else if (isInitialSyncCompletion(record)) {
        finishedFirstSync_ = true;
    } else if (isWatchFaceActivation(record)) {
        activeWatchFaceComponentName_ = name;
    } else if (name && !BXRWatchFaceStore::isComponentBlacklisted(*name)) {
        standingsByComponentName_[*name] = {installedWatchFaceRank(record), installedWatchFaceTitle(record).value_or("")};
    }
}

void BXRFavoriteWatchFaces::updateCurrentFavorites() {
    if (!finishedFirstSync_) return;
    std::vector<std::string> names;
    for (const auto& [name, standing] : standingsByComponentName_) names.push_back(name);
    // Tuples compare from left to right and false sorts before true, so the active face leads,
    // then higher scores, then titles; the name settles ties. With A active at score 1, and B, C
    // and D at 5, 3 and 2, the list is B, C, D behind A, cut to A, B, C. An active face without a
    // standing doesn't appear.
    const auto place = [this](const std::string& name) {
        const Standing& standing = standingsByComponentName_.at(name);
        return std::tuple(name != activeWatchFaceComponentName_, -standing.frecencyScore, standing.title, name);
    };
    std::sort(names.begin(), names.end(), [&](const auto& a, const auto& b) { return place(a) < place(b); });
    names.resize(std::min(names.size(), mostFavorites));
    if (names == currentFavoritesByComponentName_) return;
    currentFavoritesByComponentName_ = std::move(names);
    notifyListeners();
}

void BXRFavoriteWatchFaces::notifyListeners() {
    // Each listener gets a copy, which stays whole even if the listener calls refresh and so
    // clears the member.
    listeners_.tell([this](auto& listener) { listener.favoriteWatchFacesDidChange(std::vector(currentFavoritesByComponentName_)); });
}

}  // namespace dulm
