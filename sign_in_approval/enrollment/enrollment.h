#pragma once
#include "platform/base/format.h"

namespace dulm {

/// That this phone is a second factor of one account. A snapshot of a keychain item, whose data is the master key.
struct VOBEnrollment {
    Data keyHandle;  // the item's persistent reference; empty until it is stored
    std::string userID;
    int64_t counter = 0;  // of offline codes
    std::optional<Date> creationDate;
    double lifetime = 0;    // seconds
    bool verified = false;  // the service is known to have the key
    int32_t version = 0;
    std::optional<std::string> appBundleId, appURLScheme;
    std::optional<Data> deviceAPNToken;

    Date created() const { return creationDate.value_or(Date::distantPast()); }
    Date runsOut() const { return created() + lifetime; }
    std::string description() const {
        return format("<%@ %p: %@ %lld %@ %f %d %d", "VOBEnrollment", static_cast<const void*>(this), keyHandle, counter, creationDate,
                      lifetime, verified, version);
    }
};

}  // namespace dulm
