/*
 * Connects the data layer, the open containers and the two senders of hits. A push that names an
 * event reaches TAGManagerListener, which has each open container evaluate its tags. Loops over
 * containers work on a copy of the list, so tags that push again or close a container don't meet a
 * held lock.
 */
#include "tag_manager/tag_manager.h"

#include "analytics/dzw.h"
#include "tag_manager/containers/preview_manager.h"
#include "tag_manager/data_layer/auto_event_tracking.h"
#include "tag_manager/data_layer/click_referrer.h"
#include "tag_manager/data_layer/persistent_store.h"

namespace dulm {

namespace {

struct SharedTagManager : NSObject {
    Lock lock;
    std::shared_ptr<TAGManager> manager;
};

class TAGManagerListener : public NSObject, public TAGDataLayerListener {
public:
    // The manager owns the data layer this listener is registered with; a strong pointer back
    // would keep both alive for good.
    explicit TAGManagerListener(std::weak_ptr<TAGManager> tagManager) : tagManager_(std::move(tagManager)) {}

    void changed(const Dictionary& update) override {
        const auto event = update.find("event");
        const auto tagManager = tagManager_.lock();
        if (!tagManager || event == update.end() || event->second.isNull()) return;  // clearing the key is no event
        // The description makes an event of any type a name: the number 7 fires the tags for "7".
        tagManager->refreshTagsInAllContainers(event->second.description());
    }

private:
    const std::weak_ptr<TAGManager> tagManager_;
};

}  // namespace

std::shared_ptr<TAGManager> TAGManager::instance() {
    auto& slot = shared<SharedTagManager>();
    std::lock_guard guard(slot.lock);
    // Made under the lock, so that threads asking at the same time get the same manager.
    if (!slot.manager) slot.manager = make<TAGManager>();
    return slot.manager;
}

void TAGManager::clearManagerInstance() {
    auto& slot = shared<SharedTagManager>();
    std::lock_guard guard(slot.lock);
    slot.manager = nullptr;
}

TAGManager::TAGManager() : dataLayer_(make<TAGDataLayer>(make<TAGDataLayerPersistentStoreImpl>())) {}

// Separate from the constructor because weak(this) needs an object that a shared pointer already
// owns.
void TAGManager::didMake() {
    dataLayer_->registerListener(make<TAGManagerListener>(weak(this)));
    dataLayer_->registerListener(make<TAGBemtolkClickReferrerListener>());
    TAGAutoEventTracking::setTAGDataLayer(dataLayer_);
}

// Containers

std::shared_ptr<TAGContainer> TAGManager::containerById(const std::string& containerId) {
    return make<TAGContainer>(containerId, dataLayer_, weak(this));
}

std::shared_ptr<TAGContainer> TAGManager::openContainerById(const std::string& containerId,
                                                            std::shared_ptr<TAGContainerCallback> callback) {
    std::unique_lock guard(lock_);
    if (containers_.contains(containerId)) {
        // The second opener gets null and its callback is dropped; the first one's container is
        // left as it is.
        TAGLog::error(format("Container id: %@ has already been opened", containerId));
        return nullptr;
    }
    const auto container = containerById(containerId);
    container->setBuwoServerAddress(buwoServerAddress_);
    containers_[containerId] = container;
    // Loading can lead back into the manager, so the lock is released first. The container is
    // already listed by then, which makes a concurrent second opening fail.
    guard.unlock();

    container->loadWithCallback(std::move(callback));
    return container;
}

std::shared_ptr<TAGContainer> TAGManager::getContainerById(const std::string& containerId) const {
    std::lock_guard guard(lock_);
    return containers_.contains(containerId) ? containers_.at(containerId) : nullptr;
}

std::vector<std::shared_ptr<TAGContainer>> TAGManager::containers() const {
    std::lock_guard guard(lock_);
    std::vector<std::shared_ptr<TAGContainer>> all;
    for (const auto& entry : containers_) all.push_back(entry.second);
    return all;
}

void TAGManager::removeContainer(const TAGContainer& container) {
    std::lock_guard guard(lock_);
    // Compares by identity, not by id: a container from containerById() may share its id with an
    // open one, which must stay.
    std::erase_if(containers_, [&](const auto& entry) { return entry.second.get() == &container; });
}

void TAGManager::refreshTagsInAllContainers(const std::string& eventName) {
    for (const auto& container : containers()) container->evaluateTags(eventName);
}

bool TAGManager::previewWithUrl(const NSURL& url) {
    auto& preview = TAGPreviewManager::instance();
    if (!preview.generatePreviewDataForUrl(url)) return false;
    for (const auto& container : containers()) {
        // Besides the container the link names, this takes in those that already have a preview
        // path. Going from a preview of A to one of B thus refreshes both and leaves the others
        // alone.
        const bool isConcerned = container->containerId() == preview.containerId() || container->buwoUrlPathAndQuery();
        if (!isConcerned) continue;
        container->setBuwoUrlPathAndQuery(preview.buwoUrlPath(container->containerId()));
        container->refresh();
    }
    return true;
}

// Hits

void TAGManager::dispatch() {
    TAGDispatcher::instance().dispatch();
    DZW::sharedInstance().dispatch();
}

void TAGManager::dispatchWithCompletionHandler(TAGDispatcher::Completion handler) {
    if (!handler) return dispatch();
    DZW::sharedInstance().dispatchWithCompletionHandler([handler](DZWDispatchResult result) {
        // The casts need both result enums to number their cases alike. Any result but NoData ends
        // the round here, so the handler gets the analytics result and the tags' hits wait for
        // another dispatch.
        if (TAGDispatchResult(result) == TAGDispatchResult::NoData)
            TAGDispatcher::instance().dispatchWithCallback(handler);
        else
            handler(TAGDispatchResult(result));
    });
}

void TAGManager::setDispatchInterval(Duration interval) {
    TAGDispatcher::instance().setDispatchInterval(interval);
    DZW::sharedInstance().setDispatchInterval(seconds(interval));
}

}  // namespace dulm
