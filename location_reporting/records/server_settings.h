#pragma once
#include "location_reporting/records/record.h"
#include "location_reporting/records/restrictions.h"
#include "location_reporting/server/user_location.api.h"

namespace dulm {

/// An account's location settings, as the server last told them.
class ULRWexdalSettings : public ULRRecord {
public:
    /// Null without settings.
    static std::shared_ptr<ULRWexdalSettings> create(const std::shared_ptr<PWXUserlocationApiSettings>& apiSettings);
    static std::shared_ptr<ULRWexdalSettings> decode(NSKeyedUnarchiver& coder);

    bool isHistoryEnabled() const { return json_["historyEnabled"].boolean(); }
    bool isReportingEnabled() const { return json_["reportingEnabled"].boolean(); }
    /// Else nothing in it is a no. In other answers, what is off may be left out.
    bool hasData() const { return source() != "noData"; }
    int64_t lastModifiedTimestampMS() const;  // the smallest number when the server didn't tell
    std::string source() const { return json_["source"].string(); }
    std::string userRestriction() const { return json_["userRestriction"].string(); }
    std::string legalCountryCode() const { return json_["legalCountryCode"].string(); }
    ULRServerReportingRestriction serverReportingRestriction() const;
    std::shared_ptr<PWXUserlocationApiSettings> apiSettings() const;  // the caller's own

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return json_.hash(); }
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRWexdalSettings(Value json) : json_(std::move(json)) {}

    const Value json_;  // not the object made from it: that one is for a single thread
};

}  // namespace dulm
