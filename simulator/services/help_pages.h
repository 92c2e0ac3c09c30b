#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// The maker's pages for people: help, and what the maps know of them.
class HelpPages : public Service {
public:
    explicit HelpPages(Services& all) : Service(all, "help") {}
    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
};

}  // namespace dulm::services
