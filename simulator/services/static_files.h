#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// The host of files that are the same for everybody: configuration, pictures, packages.
class StaticFiles : public Service {
public:
    explicit StaticFiles(Services& all) : Service(all, "files") {}
    void put(const std::string& path, std::string bytes, std::string type = "application/octet-stream");

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // how often each file was sent, by its path

private:
    struct File {
        std::string bytes, type;
        int timesSent = 0;
    };
    std::map<std::string, File> files_;
};

}  // namespace dulm::services
