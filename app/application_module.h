#pragma once
#include "foundation/config/service_locator.h"

namespace dulm {

/// Says who stands behind the protocols that the folders below look for in the service locator.
class JEUApplicationModule : public ServiceModule {
public:
    void configure() override;
};

}  // namespace dulm
