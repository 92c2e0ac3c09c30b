#pragma once
#include "messages/tag_manager/serving.proto.h"
#include "platform/dispatch/queue.h"
#include "tag_manager/containers/load_callback.h"

namespace dulm {

/// Keeps one fetch of a container pending, and makes it when its time has come. May be called on any thread; the fetch starts, and the
/// callback is called, on the main queue.
class TAGResourceLoaderScheduler : public NSObject {
public:
    TAGResourceLoaderScheduler(std::string containerId, TAGLoadCallback<TAGPSupplementedResource> loadCallback)
        : containerId_(std::move(containerId)), loadCallback_(std::move(loadCallback)) {}

    /// Replaces the pending fetch. With the fingerprint of the version in use, the service may answer that nothing has changed.
    void loadAfterDelay(Duration delay, std::string previousVersion);
    /// Cancels the pending fetch; one that is under way goes on.
    void close();

    // None means the usual: the container service's origin, and "/r?id=" with the id.
    std::optional<std::string> buwoServerAddress() const;
    void setBuwoServerAddress(std::optional<std::string> origin);
    std::optional<std::string> buwoUrlPathAndQuery() const;
    void setBuwoUrlPathAndQuery(std::optional<std::string> pathAndQuery);

private:
    void requestResource(const std::string& previousVersion);
    std::string buwoUrl(const std::string& previousVersion) const;

    const std::string containerId_;
    const TAGLoadCallback<TAGPSupplementedResource> loadCallback_;

    mutable Lock lock_;  // guards what follows; nobody is called while it is held
    std::optional<std::string> buwoServerAddress_, buwoUrlPathAndQuery_;
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
