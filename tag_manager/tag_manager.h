#pragma once
#include "platform/url/url.h"
#include "tag_manager/base/log.h"
#include "tag_manager/containers/container.h"
#include "tag_manager/hits/dispatcher.h"

namespace dulm {

/// The front door: owns the data layer and the open containers, and has their tags evaluated for every push that names an "event".
/// For any thread.
///
///     const auto manager = TAGManager::instance();
///     const auto container = TAGContainerOpener::openContainerWithId("BVK-ABC123", manager, TAGContainerOpener::PreferNonDefault)->get();
///     container->stringForKey("greeting");
///     manager->dataLayer()->push({{"event", "Reminder Created"}});
class TAGManager : public NSObject, public TAGContainer::Owner {
public:
    enum RefreshMode {
        Standard = 0,
        DefaultContainer = 1,  // containers keep what ships with the application, and load nothing
    };

    static std::shared_ptr<TAGManager> instance();
    static void clearManagerInstance();  // the next `instance()` is a new one

    const std::shared_ptr<TAGDataLayer>& dataLayer() const { return dataLayer_; }

    /// Starts loading it. Null when it is open already.
    std::shared_ptr<TAGContainer> openContainerById(const std::string& containerId, std::shared_ptr<TAGContainerCallback> callback);
    std::shared_ptr<TAGContainer> getContainerById(const std::string& containerId) const;  // null when it isn't open
    /// A new one on its default, which is neither loaded nor counted among the open ones.
    std::shared_ptr<TAGContainer> containerById(const std::string& containerId);
    void refreshTagsInAllContainers(const std::string& eventName);

    /// Whether this was a link that begins or ends a preview; the containers concerned are refreshed.
    bool previewWithUrl(const NSURL& url);

    RefreshMode refreshMode() const { return refreshMode_; }
    void setRefreshMode(RefreshMode mode) { refreshMode_ = mode; }
    /// Another origin of the container service, for containers that are opened from now on.
    void setBuwoServerAddress(std::optional<std::string> origin) { buwoServerAddress_ = std::move(origin); }

    std::shared_ptr<TAGLogger> logger() const { return TAGLog::logger(); }
    void setLogger(std::shared_ptr<TAGLogger> logger) { TAGLog::setLogger(std::move(logger)); }

    // For the tags' own hits and those of the analytics library alike.
    void dispatch();
    /// The analytics library goes first; only when it has nothing to send does a tag's hit go out.
    void dispatchWithCompletionHandler(TAGDispatcher::Completion handler);
    Duration dispatchInterval() const { return TAGDispatcher::instance().dispatchInterval(); }
    void setDispatchInterval(Duration interval);

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    TAGManager();
    void didMake() override;
    std::vector<std::shared_ptr<TAGContainer>> containers() const;

    bool isDefaultContainerRefreshMode() const override { return refreshMode_ == DefaultContainer; }
    void removeContainer(const TAGContainer& container) override;

    const std::shared_ptr<TAGDataLayer> dataLayer_;
    std::atomic<RefreshMode> refreshMode_ = Standard;
    Property<std::optional<std::string>> buwoServerAddress_;

    mutable Lock lock_;  // no open container is called while it is held
    std::map<std::string, std::shared_ptr<TAGContainer>> containers_;
};

}  // namespace dulm
