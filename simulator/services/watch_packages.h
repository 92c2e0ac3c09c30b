#pragma once
#include <set>

#include "simulator/services/static_files.h"

namespace dulm::services {

/// What the static host keeps for watches: the store of faces with its pictures, the frame of the simulated watch, and the newest
/// platform services package. All of it is drawn and packed when it is first asked for.
class WatchPackages : public Service {
public:
    static constexpr int servicesVersion = 8'400'000;
    explicit WatchPackages(Services& all) : Service(all, "packages"), files_(make<StaticFiles>(all)) {}
    void put(const std::string& path, std::string bytes);  // in place of what would be there

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override { return files_->report(); }

private:
    const std::shared_ptr<StaticFiles> files_;
    std::set<std::string> paths_;
};

}  // namespace dulm::services
