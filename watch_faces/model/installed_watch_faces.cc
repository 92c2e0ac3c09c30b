/*
 * Mirrors the faces installed on the watch, follows which one is active and asks the watch to
 * switch. Stored items are replayed on refresh and changes come through processDataItem; installed
 * faces go into a map by component name, and activations go to processActivation. A switch is only
 * a request: activate records it in activation_ and sends a message, and it is settled by a later
 * activation item or by the timeout. Reading the active face therefore never reflects a mere
 * request.
 */
#include "watch_faces/model/installed_watch_faces.h"

#include "watch_faces/hosted_files.h"
#include "watch_faces/model/store.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double activationPatience = 60;  // seconds

static BXRDataItemRecord::Ref currentActivationItem() {
    const auto& data = BXRWearableService::sharedInstance().dataService();
    return data ? fetchWatchFaceActivationDataItem(*data) : nullptr;
}

// One face

BXRInstalledWatchFace::BXRInstalledWatchFace(const BXRDataItemRecord& dataItem, const Ref& former)
    : package_(watchFacePackageName(dataItem).value_or("")),
      activity_(watchFaceActivityName(dataItem).value_or("")),
      title_(installedWatchFaceTitle(dataItem).value_or("")) {
    // Without the bytes both the digest and the picture stay unset, so a later item that has them
    // differs from this one and brings its own picture in.
    if (const auto asset = installedWatchFacePreviewAsset(dataItem); asset && asset->bytes()) {  // they come after the item
        digestOfWatchsPreview_ = asset->digest();
        watchsPreview_ = asset->bytes();
    }
    // An equal digest means the same picture, so a change of title alone keeps the image already
    // loaded. Two items that both lack a picture match as well, which carries over an image that
    // came from elsewhere.
    if (former && former->digestOfWatchsPreview_ == digestOfWatchsPreview_) setPreviewImage(former->previewImage());
}

void BXRInstalledWatchFace::didMake() {
    // Moved out of the member, so the face doesn't hold the raw bytes after its image is set up.
    // They go unused when the former face has handed on a real image; a placeholder doesn't count
    // as one.
    const auto picture = std::exchange(watchsPreview_, std::nullopt);
    if (!previewImage() || previewImage()->placeholder()) initializePreviewImageWithCachedImageOrFetch(picture);
}

// A round watch showing com.a/Main gets round/com.a/Main.png below the previews address.
NSURL BXRInstalledWatchFace::previewImageURL() const {
    const char* shape = BXRSettingsManager::sharedInstance().currentDeviceIsCircular() ? "round" : "square";
    return hostedFileURL(BXRWatchFaceStore::previewsURL(), format("%@/%@/%@.png", shape, package_, activity_));
}

void BXRInstalledWatchFace::activate() { BXRInstalledWatchFaces::sharedInstance().activate(componentName()); }
bool BXRInstalledWatchFace::active() const { return BXRInstalledWatchFaces::sharedInstance().isActive(componentName()); }
bool BXRInstalledWatchFace::activating() const { return BXRInstalledWatchFaces::sharedInstance().isActivating(componentName()); }

// All faces

void BXRInstalledWatchFaces::didMake() {
    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(this, [this, &link] {
        link.addConnectionListenerForMainQueue(strong(this));
        refresh();
    });
}

void BXRInstalledWatchFaces::refresh() {
    installedWatchFacesByComponentName_.clear();
    activeComponentName_.reset();
    // A pending request is dropped without a word to the listeners: the timeout finds activation_
    // empty and stays quiet.
    activation_.reset();
    const auto data = BXRWearableService::sharedInstance().dataService();
    if (!data) return;
    data->addDataItemListener(strong(this));
    const auto faces = fetchWatchFaceDataItems(*data);
    if (!faces) return readingAgain_.later(mainQueue(), weakly(this, [this] { refresh(); }));
    readingAgain_.stop();
    for (const auto& record : data->inflated(*faces))
        if (isInstalledWatchFace(*record)) setWatchFaceFromDataItem(*record);
    // Comes after the faces are in the map, because processActivation looks the active one up
    // there to hand it to the listeners.
    if (const auto shown = currentActivationItem()) processActivation(*shown);
}

void BXRInstalledWatchFaces::processDataItem(const BXRDataItemRecord& record) {
    if (isWatchFaceActivation(record)) return processActivation(record);
    if (!isInstalledWatchFace(record)) return;
    // Both names can be dereferenced, since an installed item has them in its path, deleted or
    // not.
    if (record.isDeleted()) return removeWatchFace(*watchFaceActivityName(record), *watchFacePackageName(record));
    setWatchFaceFromDataItem(record);
}

void BXRInstalledWatchFaces::processActivation(const BXRDataItemRecord& record) {
    const auto left = record.isDeleted() ? currentActivationItem() : nullptr;  // an older one may go while another says what is shown
    const auto name = watchFaceComponentName(left ? *left : record);
    // An answer must be newer than the activation seen when asking and must not name a face from a
    // superseded request. Say 7 is shown, B is asked for and then C, so before holds B. Item 8
    // naming B is the late reply to the first request, and C stays pending; item 9 naming C
    // settles it. A face outside before settles it too, even if it isn't the one asked for.
    const bool isAnswer = activation_ && record.seqId() > activation_->oldSeqId && !(name && activation_->before.contains(*name));
    if (isAnswer) activation_.reset();
    const auto before = std::exchange(activeComponentName_, name);
    // The old face is told of only if the name really changed and the face can still be found, and
    // before the new one is announced.
    const auto deactivated = before && before != name ? installedWatchFace(*before) : nullptr;
    if (deactivated) listeners_.tell([&](auto& listener) { listener.watchFaceDidDeactivate(deactivated); });

    const Face face = name ? installedWatchFace(*name) : nullptr;
    // The watch answered with a face that isn't known here or with no readable name, so the
    // request ends as a failure at once instead of waiting for the timeout.
    if (!face && isAnswer) listeners_.tell([](auto& listener) { listener.watchFaceActivationDidFail(); });
    if (!face) return;
    listeners_.tell([&](auto& listener) { listener.watchFaceDidActivate(face); });
}

void BXRInstalledWatchFaces::setWatchFaceFromDataItem(const BXRDataItemRecord& record) {
    const std::string name = *watchFaceComponentName(record);
    if (BXRWatchFaceStore::isComponentBlacklisted(name)) return;
    // The slot is null for a new face. Otherwise its present face is passed on as the former one,
    // and a new object takes its place, so pointers obtained earlier keep the old title and
    // picture.
    Face& held = installedWatchFacesByComponentName_[name];
    // face is a pointer of its own, so the object outlives a listener that removes or replaces the
    // entry while being told.
    const Face face = held = make<BXRInstalledWatchFace>(record, held);
    listeners_.tell([&](auto& listener) { listener.watchFaceIsInstalled(face); });
}

void BXRInstalledWatchFaces::removeWatchFace(const std::string& activity, const std::string& package) {
    // Nothing is told for a face that was never held, such as a blacklisted one.
    if (!installedWatchFacesByComponentName_.erase(watchFaceComponentName(package, activity))) return;
    listeners_.tell([&](auto& listener) { listener.watchFaceDidUninstall(activity, package); });
}

void BXRInstalledWatchFaces::activate(const std::string& componentName) {
    // Without a connection the request is dropped silently: nothing becomes pending and no failure
    // is reported.
    if (BXRWearableService::sharedInstance().connectionState() != BXRConnectionStateConnected) return;
    const auto shown = currentActivationItem();
    if (shown && watchFaceComponentName(*shown) == componentName) return;
    std::set<std::string> before;
    // Collects the requests that this one replaces, so that their late replies can be recognized.
    // Asking for B, then C, then B again leaves only C in before; B must be taken out, or its own
    // answer would be ignored.
    if (activation_) {
        before = std::move(activation_->before);
        before.insert(activation_->componentName);
        before.erase(componentName);
    }
    // With no activation stored the old seqId is 0, so any item with a positive one counts as
    // newer.
    activation_ = {componentName, shown ? shown->seqId() : 0, std::move(before)};
    askForActivation();
    activationTimeout_.schedule(activationPatience, weakly(this, [this] {
                                    // An answer has already emptied activation_ by then, and the
                                    // exchange returns nothing, so a settled request isn't
                                    // reported as failed.
                                    if (!std::exchange(activation_, std::nullopt)) return;
                                    listeners_.tell([](auto& listener) { listener.watchFaceActivationDidFail(); });
                                }));
}

// The component name is appended as it is, so the path becomes /watch_face_select/com.a/Main. The
// node is left empty when no watch is known to be connected.
void BXRInstalledWatchFaces::askForActivation() {
    if (!activation_) return;
    const auto& link = BXRWearableService::sharedInstance();
    const auto watch = link.queueWriter()->peerConnectedInfo();
    link.rpcService()->sendMessageWithAppKey(*appKeyProtoForHomeApp(), watch ? watch->nodeId() : "",
                                             "/watch_face_select/" + activation_->componentName, std::nullopt);
}

std::vector<BXRInstalledWatchFaces::Face> BXRInstalledWatchFaces::allInstalledWatchFaces() const {
    std::vector<Face> faces;
    for (const auto& [name, face] : installedWatchFacesByComponentName_) faces.push_back(face);
    // The map yields faces by component name and the sort is stable, so faces with equal titles
    // keep that order.
    std::stable_sort(faces.begin(), faces.end(), [](const Face& a, const Face& b) { return a->title() < b->title(); });
    return faces;
}

bool BXRInstalledWatchFaces::hasFaceOfPackage(const std::string& package) const {
    return std::ranges::any_of(installedWatchFacesByComponentName_, [&](const auto& one) { return one.second->package() == package; });
}

BXRInstalledWatchFaces::Face BXRInstalledWatchFaces::installedWatchFace(const std::string& componentName) {
    const auto data = BXRWearableService::sharedInstance().dataService();
    if (!data) return nullptr;
    // This lookup may change state: a face found only in storage is added to the map, and
    // listeners hear of it before the call returns. A blacklisted face never enters the map, so
    // the result for it is null.
    if (!installedWatchFacesByComponentName_.contains(componentName))  // another listener may have heard of it first
        if (const auto record = fetchWatchFaceDataItemForFace(*data, componentName)) processDataItem(*record);
    const auto found = installedWatchFacesByComponentName_.find(componentName);
    return found == installedWatchFacesByComponentName_.end() ? nullptr : found->second;
}

// Keeps the order of the names but skips those without a face, so the result may be shorter and
// its positions needn't match.
std::vector<BXRInstalledWatchFaces::Face> BXRInstalledWatchFaces::installedWatchFaces(const std::vector<std::string>& componentNames) {
    std::vector<Face> faces;
    for (const std::string& name : componentNames)
        if (Face face = installedWatchFace(name)) faces.push_back(std::move(face));
    return faces;
}

}  // namespace dulm
