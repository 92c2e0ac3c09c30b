#pragma once
#include "foundation/config/hosts.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "simulator/services/container_writer.h"
#include "simulator/services/tag_containers.h"
#include "simulator/services/tag_pixels.h"
#include "simulator/services/testing/reach.h"
#include "tag_manager/container_opener.h"
#include "tag_manager/testing/recorded_log.h"

namespace dulm {

/// A phone that can be launched again, with the services that it talks to.
class TagWorld : public Witness {
public:
    static constexpr const char* id = "BVK-TEST";

    explicit TagWorld(uint64_t seed = Simulation::usualSeed) : Witness(seed), engine_(seed) {
        phone_.emplace(engine_, "phone");
        services.emplace();
        settleIn();
    }
    ~TagWorld() {
        log = nullptr;
        phone_.reset();
    }

    void relaunch() {
        run(1s);
        phone_.emplace(engine_, "phone");
        settleIn();
    }

    void run(Duration duration) { phone_->run(duration); }
    void setClock(Date date) { engine_.setWallClock(date); }
    void publish(const services::ContainerWriter& container, const std::vector<std::shared_ptr<TAGPSupplemental>>& supplementals = {}) {
        services->get<services::TagContainers>()->publish(id, container.resource, supplementals);
    }
    std::shared_ptr<TAGContainer> open(TAGContainerOpener::OpenType type = TAGContainerOpener::PreferNonDefault) {
        return TAGContainerOpener::openContainerWithId(id, TAGManager::instance(), type)->get();
    }
    void push(Dictionary update) { TAGManager::instance()->dataLayer()->push(std::move(update)); }

    static std::string pixelUrl(const std::string& query = "") { return hosts::https(hosts::tagManager, "/pixel" + query); }
    Value pixels() { return services->get<services::TagPixels>()->report(); }

private:
    void settleIn() {
        NSFileManager::defaultManager().setHomeFolder(home_.path);
        network = &reach(*services);
        log = RecordedTagLog::install();
    }

    const TemporaryFolder home_;
    Simulation engine_;
    std::optional<Process> phone_;

public:
    std::optional<services::Services> services;
    ScriptedServer* network = nullptr;  // of this launch, like the log
    std::shared_ptr<RecordedTagLog> log;
};

}  // namespace dulm
