#pragma once
#include <set>

#include "simulator/services/json_rpc_service.h"
#include "simulator/services/users.h"

namespace dulm::services {

/// Keeps where users have been, and on which of their devices they want that. Reporting is off until the user switches it on. A batch that
/// comes once again, under the ID of its first call, is accepted and not kept twice.
class LocationService : public JSONRPCService {
public:
    explicit LocationService(Services& all);

    /// As they came, in any order: one reading each, with the "deviceTag" of whoever sent it.
    const Array& locationsOf(const User& user) { return accounts_[user.email].locations; }
    void switchReporting(const User& user, bool on);  // as on another device
    bool isReporting(const User& user) { return accounts_[user.email].isReporting; }
    bool hasHistory(const User& user) { return accounts_[user.email].hasHistory; }
    void addDevice(const User& user, int64_t tag, std::string name);
    /// From now on no location is taken, for a reason such as "ageUnder13"; an empty one lifts that.
    void restrict(const User& user, std::string reason) { accounts_[user.email].restriction = std::move(reason); }
    /// The next answers name that source, and nothing is done.
    void answerWithSource(std::string source) { source_ = std::move(source); }

    Value report() const override;  // how many "locations" and "changes" of settings there were

private:
    struct Device {
        std::string name;
        bool isReporting = true;
        Number changed = 0, lastReport = 0;
    };
    struct Account {
        bool isReporting = false, hasHistory = false;
        std::string restriction;
        int64_t changed = 0;
        std::map<int64_t, Device> devices;
        Array locations;
        std::set<std::string> batches;  // the IDs of their calls
    };

    bool knowsVersion(const std::string& apiVersion) const override { return apiVersion == "v1"; }
    Result<Value> call(const std::string& email, const std::string& method, const Value& params) override;
    Result<Value> takeBatch(Account& account, const Value& params);
    Result<Value> changeSettings(Account& account, const Value& params);
    Result<Value> changeDevice(Account& account, const Value& params);
    Value settingsOf(const Account& account, std::string source = "success") const;
    Value userSettingsOf(const Account& account) const;

    std::map<std::string, Account> accounts_;  // by address
    std::string source_;
    int changes_ = 0;
};

}  // namespace dulm::services
