#pragma once
#include <set>

#include "platform/text/time_zone.h"
#include "simulator/services/json_rpc_service.h"

namespace dulm::services {

/// The calendar, for reading. The sample user does the same every day, by the clock of this machine; other users have no plans.
class CalendarService : public JSONRPCService {
public:
    explicit CalendarService(Services& all);
    Value report() const override { return Dictionary{{"listsSent", listsSent_}}; }
    /// What that user does between the two moments.
    struct Plan {
        std::string summary;
        Date start, end;
    };
    std::vector<Plan> plansOf(const std::string& email, Date from, Date to) const;

    std::optional<NSTimeZone> timeZone;  // the calendars' own; none: this machine's
    std::set<std::string> withoutPlans;  // the addresses of users who have cancelled all of theirs

private:
    bool knowsVersion(const std::string& apiVersion) const override { return apiVersion == "v3"; }
    Result<Value> call(const std::string& email, const std::string& method, const Value& params) override;
    Result<Value> listEvents(const std::string& email, const Value& params);
    NSTimeZone zone() const { return timeZone.value_or(NSTimeZone::defaultTimeZone()); }

    int listsSent_ = 0;
};

}  // namespace dulm::services
