#pragma once
#include "foundation/config/background_updater.h"

namespace dulm {

/// How configuration files come from their server: `make<XNConfigBackgroundUpdater>(manifest, monitor, fetchConfigFile)`.
void fetchConfigFile(const std::string& url, const std::function<void(const Result<Data>&)>& completion);

}  // namespace dulm
