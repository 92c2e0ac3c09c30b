#pragma once
#include "platform/base/property.h"
#include "tag_manager/containers/container_callback.h"
#include "tag_manager/containers/refresh_tokens.h"
#include "tag_manager/containers/resource_loader.h"
#include "tag_manager/containers/resource_storage.h"
#include "tag_manager/runtime/runtime.h"

namespace dulm {

/// What was published under one id: values to read by name, and tags that fire on events of the data layer. Open one with
/// TAGContainerOpener.
///
/// It starts on the default that ships with the application, takes the version saved on the phone, and from then on asks the service:
///
///     default --saved version--> saved --12 h after it was fetched--> fetching --success: again in 12 h
///        `------none saved: at once---------------------------------'          `-failure: again in 1 h
///
/// For any thread. Its lock is never held while the application, the data layer or the manager is called.
class TAGContainer : public NSObject {
public:
    static constexpr Duration refreshPeriodOnSuccess = 12h;
    static constexpr Duration refreshPeriodOnFailure = 1h;

    /// What a container needs of whoever opened it.
    class Owner {
    public:
        virtual ~Owner() = default;
        virtual bool isDefaultContainerRefreshMode() const = 0;
        virtual void removeContainer(const TAGContainer& container) = 0;
    };

    TAGContainer(std::string containerId, std::shared_ptr<TAGDataLayer> dataLayer, std::weak_ptr<Owner> tagManager);

    const std::string& containerId() const { return containerId_; }

    // The value of a macro; false, 0 or empty when there is none. They wait until the data layer has its saved values.
    bool booleanForKey(const std::string& key);
    double doubleForKey(const std::string& key);
    int64_t int64ForKey(const std::string& key);
    std::string stringForKey(const std::string& key);

    void evaluateTags(const std::string& eventName);

    // Code of the application that the container may call by name, on the evaluating thread. Null removes.
    using TagHandler = std::function<void(const std::string& name, const Dictionary& parameters)>;
    using MacroHandler = TAGCustomEvaluator;
    void registerFunctionCallTagHandler(TagHandler handler, const std::string& tagName);
    void registerFunctionCallMacroHandler(MacroHandler handler, const std::string& macroName);
    TagHandler functionCallTagHandlerForTag(const std::string& tagName) const;
    MacroHandler functionCallMacroHandlerForMacro(const std::string& macroName) const;

    /// Once only: a second call raises. The callback may be null.
    void loadWithCallback(std::shared_ptr<TAGContainerCallback> callback);
    void refresh();  // asks the service now, unless that was done too often
    void close();

    /// When the version in use was fetched, in milliseconds since 1970; 0 for the default.
    double lastRefreshTime() const;
    bool isDefault() const { return lastRefreshTime() == 0; }
    std::string resourceVersion() const;

    void setBuwoServerAddress(std::optional<std::string> origin) { networkLoadScheduler_->setBuwoServerAddress(std::move(origin)); }
    std::optional<std::string> buwoUrlPathAndQuery() const { return networkLoadScheduler_->buwoUrlPathAndQuery(); }
    void setBuwoUrlPathAndQuery(std::optional<std::string> path) { networkLoadScheduler_->setBuwoUrlPathAndQuery(std::move(path)); }

private:
    using Reply = std::shared_ptr<TAGPSupplementedResource>;

    void didMake() override;
    void createInitialContainer();
    bool setupEvaluatorsWithResource(const TAGPResource& resource);
    void setupEvaluatorsWithExpandedResource(std::shared_ptr<TAGExpandedResource> resource);
    template <class T>
    T valueForKey(const char* getter, const std::string& key, TAGConverted<T> (*convert)(const TAGValue&));
    bool isDefaultContainerRefreshMode() const;

    // In container_loading.cc
    TAGLoadCallback<TAGPResourceWithMetadata> diskLoadCallback();
    TAGLoadCallback<TAGPSupplementedResource> networkLoadCallback();
    void savedVersionArrived(const TAGPResourceWithMetadata& record);
    void savedVersionFailed(TAGLoadFailure failure);
    void replyArrived(const TAGPSupplementedResource& reply);
    void fetchFailed(TAGLoadFailure failure);
    bool setSupplementals(const TAGPSupplementedResource& version);
    void saveResourceToDisk(const Reply& version);
    void loadAfterDelay(Duration delay);
    void tellBegin(TAGRefreshType type);
    void tellSuccess(TAGRefreshType type);
    void tellFailure(TAGRefreshFailure failure, TAGRefreshType type);

    const std::string containerId_;
    const std::shared_ptr<TAGDataLayer> dataLayer_;
    const std::weak_ptr<Owner> tagManager_;
    const std::shared_ptr<TAGResourceStorage> resourceStorage_;
    std::shared_ptr<TAGResourceLoaderScheduler> networkLoadScheduler_;  // stays as didMake makes it
    Property<std::shared_ptr<TAGRuntime>> runtime_;                     // null once closed
    Property<std::shared_ptr<TAGContainerCallback>> callback_;

    mutable Lock lock_;  // guards what follows
    enum { Created, Loading, Closed } state_ = Created;
    Reply lastLoadedSupplementedResource_ = make<TAGPSupplementedResource>();  // replaced, never changed: the store may be writing it
    double lastRefreshTime_ = 0;
    TAGRefreshTokens refreshTokens_;
    std::map<std::string, TagHandler> functionCallTagHandlers_;
    std::map<std::string, MacroHandler> functionCallMacroHandlers_;
};

}  // namespace dulm
