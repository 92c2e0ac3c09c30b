#pragma once
#include <set>

#include "simulator/services/json_rpc_service.h"
#include "simulator/services/users.h"

namespace dulm::services {

/// Keeps where users have been. Each of a user's devices has a switch of its own for the reporting, off until the user switches it on; the
/// history is the account's. A batch that comes once again, under the ID of its first call, is accepted and not kept twice.
class LocationService : public JSONRPCService {
public:
    explicit LocationService(Services& all);

    /// As they came, in any order: one reading each, with the "deviceTag" of whoever sent it.
    const Array& locationsOf(const User& user) { return accounts_[user.email].locations; }
    // As on another device, or the service's own pages
    void switchReporting(const User& user, bool on);  // of all devices
    bool isReporting(const User& user);               // any of them
    bool hasHistory(const User& user) { return accounts_[user.email].hasHistory; }
    void addDevice(const User& user, int64_t tag, std::string name);
    /// From now on no location is taken, for a reason such as "ageUnder13"; an empty one lifts that.
    void restrict(const User& user, std::string reason) { accounts_[user.email].restriction = std::move(reason); }
    /// The next answers name that source, and nothing is done.
    void answerWithSource(std::string source) { source_ = std::move(source); }

    Value report() const override;  // how many "locations" and "changes" of settings there were
    Value kept() const override;    // what everybody has switched on: a phone takes "off" for the user's word
    void restore(const Value& switches) override;

private:
    struct Device {
        std::string name;
        bool isReporting = false;
        Number changed = 0, lastReport = 0;
    };
    struct Account {
        bool reportsFromNewDevices = false, hasHistory = false;
        std::string restriction;
        int64_t changed = 0;
        std::map<int64_t, Device> devices;
        Array locations;
        std::set<std::string> batches;  // the IDs of their calls
    };

    bool knowsVersion(const std::string& apiVersion) const override { return apiVersion == "v1"; }
    Result<Value> call(const std::string& email, const std::string& method, const Value& params) override;
    static void stamp(Account& account);
    Result<Value> takeBatch(Account& account, Device& device, const Value& params);
    Result<Value> changeSettings(Account& account, Device& device, const Value& params);
    Result<Value> changeDevice(Account& account, const Device& asking, const Value& params);
    Value settingsOf(const Account& account, const Device& device, std::string source = "success") const;
    Value userSettingsOf(const Account& account, const Device& asking) const;

    std::map<std::string, Account> accounts_;  // by address
    std::string source_;
    int changes_ = 0;
};

}  // namespace dulm::services
