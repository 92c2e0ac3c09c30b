#pragma once
#include "messages/tag_manager/resourcewithmetadata.proto.h"
#include "messages/tag_manager/serving.proto.h"
#include "tag_manager/containers/load_callback.h"
#include "tag_manager/runtime/expanded_resource.h"

namespace dulm {

/// The versions of one container that are on the phone: the last one fetched, in a file of its own, and the default that ships with
/// the application. For any thread.
class TAGResourceStorage : public NSObject {
public:
    explicit TAGResourceStorage(std::string containerId) : containerId_(std::move(containerId)) {}

    /// The start is told on the global queue, the end on the main queue; never, when the folder can't be made.
    void loadResourceFromDiskInBackground(TAGLoadCallback<TAGPResourceWithMetadata> callback);
    /// A write that fails leaves the version before it.
    void saveResourceToDiskInBackground(std::shared_ptr<TAGPResourceWithMetadata> record);

    // The default, in the three forms that it may have among the resources: named as the container is, with ".plist", with ".json".
    // Null, with a warning, when that file is missing or wrong.
    std::shared_ptr<TAGPResource> loadResourceFromContainerFile() const;
    std::shared_ptr<TAGExpandedResource> loadExpandedResourceFromPlistFile() const;
    std::shared_ptr<TAGExpandedResource> loadExpandedResourceFromJsonFile() const;

    /// Makes the folder, and raises "UnableToCreateDataDirectory" when it can't.
    std::string resourceFilename() const;

private:
    using TAGTypeOrFailure = std::variant<std::shared_ptr<TAGPResourceWithMetadata>, TAGLoadFailure>;

    TAGTypeOrFailure loadResourceFromDisk() const;
    bool saveResourceToDisk(const TAGPResourceWithMetadata& record) const;
    std::shared_ptr<TAGExpandedResource> loadExpandedResource(const char* type,
                                                              std::shared_ptr<TAGExpandedResource> (*expand)(const Data&)) const;

    const std::string containerId_;
};

}  // namespace dulm
