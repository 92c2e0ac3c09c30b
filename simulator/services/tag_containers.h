#pragma once
#include "messages/tag_manager/serving.proto.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// Hands out the tag manager's containers. At first it has the application's own, whose one tag sends a pixel for each launch.
class TagContainers : public Service {
public:
    static constexpr const char* applicationContainerId = "BVK-RZPTDH";

    explicit TagContainers(Services& all);
    void publish(const std::string& id, std::shared_ptr<TAGPResource> resource,
                 const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals = {});
    /// A version that only those get who show the code.
    void offerPreview(const std::string& id, std::shared_ptr<TAGPResource> resource, const std::string& authorization);

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override { return Dictionary{{"sent", timesSent_}, {"unchanged", timesUnchanged_}}; }

private:
    struct Version {
        std::shared_ptr<TAGPSupplementedResource> reply;
        std::string authorization;
    };

    std::map<std::string, Version> published_, previews_;
    int timesSent_ = 0, timesUnchanged_ = 0;
};

}  // namespace dulm::services
