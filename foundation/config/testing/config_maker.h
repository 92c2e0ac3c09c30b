#pragma once
#include "foundation/config/background_updater.h"
#include "foundation/config/testing/config_folder.h"

struct evp_pkey_st;

namespace dulm {

/// Plays the maker of the configuration files: a key with its certificate among the resources, and a server on which it
/// publishes signed files.
class ConfigMaker : public NSObject {
public:
    explicit ConfigMaker(const ConfigFolder& resources);

    void publish(const std::string& name, const std::string& version, const Dictionary& content, const std::string& locale = "ANY");
    void publishManifest();
    std::string sign(std::string_view bytes) const;  // in base 64

    /// What lies on the server, by path below the folder of this application's version.
    std::map<std::string, std::string> files;
    Dictionary manifest{{"version", "1"}};
    std::vector<std::string> fetched;  // paths, in this order
    NSError failure;                   // of every fetch, while it is set
    XNConfigBackgroundUpdater::Fetch fetch();
    static std::string pathBelowFolder(const std::string& path);

private:
    const std::shared_ptr<evp_pkey_st> key_;
};

}  // namespace dulm
