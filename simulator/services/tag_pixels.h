#pragma once
#include "foundation/config/hosts.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// Where the pixels of the simulated containers' tags lead.
class TagPixels : public Service {
public:
    explicit TagPixels(Services& all) : Service(all, "pixels") {}

    bool serves(const Request& request) const override { return request.host == hosts::tagManager && request.path == "/pixel"; }
    ServerAnswer answer(const Request& request) override;
    Value report() const override { return received_; }  // the parameters of each, in the order of arrival

private:
    Array received_;
};

}  // namespace dulm::services
