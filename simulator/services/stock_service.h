#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// Finds stocks by a part of their symbol or name. Anybody may ask.
class StockService : public Service {
public:
    explicit StockService(Services& all) : Service(all, "stocks") {}
    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override { return Dictionary{{"searches", searches_}}; }  // the texts, the latest last

private:
    Array searches_;
};

}  // namespace dulm::services
