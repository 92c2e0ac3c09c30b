#pragma once
#include "simulator/services/service.h"

namespace dulm::services {

/// Takes crash reports, in production and in staging: a form that names product and version and holds a minidump. Answers with the id
/// that it has given the report.
class CrashService : public Service {
public:
    explicit CrashService(Services& all) : Service(all, "crashes") {}

    struct Crash {
        std::string id;
        Parameters fields;
        std::string minidump;
    };
    std::vector<Crash> crashes;

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // "crashes": of each its fields, and under "minidump" that one's size
};

}  // namespace dulm::services
