#pragma once
#include "foundation/config/background_updater.h"
#include "foundation/config/testing/config_folder.h"
#include "foundation/config/testing/signed_config.h"

namespace dulm {

/// Plays the maker of the configuration files: its certificate is among the resources, and it has a server.
class ConfigMaker : public NSObject, public SignedConfig {
public:
    explicit ConfigMaker(const ConfigFolder& resources);

    std::vector<std::string> fetched;  // paths, in this order
    NSError failure;                   // of every fetch, while it is set
    XNConfigBackgroundUpdater::Fetch fetch();
    static std::string pathBelowFolder(const std::string& path);
};

}  // namespace dulm
