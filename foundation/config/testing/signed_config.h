#pragma once
#include <openssl/types.h>

#include <map>
#include <memory>

#include "platform/base/value.h"

namespace dulm {

/// The maker's side of configuration that changes while the program runs: signs the files and lists them in a manifest.
class SignedConfig {
public:
    /// With a key that was kept before; with a new one when that is none.
    explicit SignedConfig(const std::string& keptKey = "");
    std::string keptKey() const;      // its secret
    std::string certificate() const;  // what the application needs among its resources, as "Dulm.der"

    void publish(const std::string& name, const std::string& version, const Dictionary& content, const std::string& locale = "ANY");
    void publishManifest();
    std::string sign(std::string_view bytes) const;  // in base 64

    /// What lies on the server, by path below the folder of this application's version.
    std::map<std::string, std::string> files;
    Dictionary manifest{{"version", "1"}};

private:
    const std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace dulm
