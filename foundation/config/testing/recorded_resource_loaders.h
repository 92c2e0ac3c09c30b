#pragma once
#include "foundation/config/search_bundle.h"

namespace dulm {

/// Remembers which loaders were asked for; all serve the same pictures.
struct RecordedResourceLoaders : ResourceLoaders {
    struct Loader : ResourceLoader {
        explicit Loader(RecordedResourceLoaders& o) : owner(o) {}
        std::shared_ptr<NSObject> imageNamed(const std::string& name) override {
            auto found = owner.pictures.find(name);
            return found == owner.pictures.end() ? nullptr : found->second;
        }
        RecordedResourceLoaders& owner;
    };
    std::shared_ptr<ResourceLoader> makeLoader(int cacheSize, const std::string& bundleName, const std::string& iPhonePrefix,
                                               const std::string& iPadPrefix) override {
        made.push_back(format("%d %@ %@ %@", cacheSize, bundleName, iPhonePrefix, iPadPrefix));
        return std::make_shared<Loader>(*this);
    }
    void setSharedLoader(std::shared_ptr<ResourceLoader> loader, const std::string& bundleName) override {
        sharedLoaders[bundleName] = std::move(loader);
    }

    std::vector<std::string> made;
    std::map<std::string, std::shared_ptr<ResourceLoader>> sharedLoaders;
    std::map<std::string, std::shared_ptr<NSObject>> pictures;
};

}  // namespace dulm
