/*
 * Answers two paths for installations, one with the brand and one that records a ping, after
 * checks on the request that both share.
 */
#pragma once
#include "foundation/config/hosts.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// Says through which promotion an installation came, and gives it its value for good at the first ping.
class PromotionService : public Service {
public:
    explicit PromotionService(Services& all) : Service(all, "promotion") {}
    std::string brand = "SIMU";
    std::vector<Parameters> pings;

    bool serves(const Request& request) const override { return request.host == hosts::promotion; }
    ServerAnswer answer(const Request& request) override {
        Parameters query = request.query;
        if (!request.isSecure || query["as"] != "iss" || !request.query.contains("id")) return textAnswer(400, "Who asks?");
        if (request.path == "/promotion/brand") return textAnswer(200, brand + "\n");
        if (request.path != "/promotion/ping" || !query["wqt"].starts_with("MD:")) return textAnswer(400, "That is no ping.");
        // Only pings that passed every check are kept, and so counted in the report.
        pings.push_back(request.query);
        // The brand here is the one the asker sent, not the member: "brand=ABCD" gives "wqtMD:
        // 1MDABCD_1".
        return textAnswer(200, "events: " + query["events"] + "\nwqtMD: 1MD" + query["brand"] + "_1\n");
    }
    Value report() const override { return Dictionary{{"pings", pings.size()}}; }
};

}  // namespace dulm::services
