#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// Hears the conversion pings of both advertising products. One that doesn't say which phone sent it is refused.
class ConversionService : public Service {
public:
    explicit ConversionService(Services& all) : Service(all, "conversions") {}

    struct Ping {
        std::string kind;  // "conversion", "remarketing", "usage" or "display"
        Parameters parameters;
    };
    std::vector<Ping> pings;

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // how many of each kind
};

}  // namespace dulm::services
