#pragma once
#include "location_reporting/records/identity.h"

namespace dulm {

/// Why one application on this phone thinks that an account's locations may not be reported here. Never changes; for any thread.
class ULRDeviceRestriction : public NSObject {
public:
    struct Fields {
        std::shared_ptr<ULRIdentity> identity;
        std::string identifyingURLScheme;  // the application's
        int64_t libraryLevel = 0;
        std::optional<Date> lastUpdateDate;
        ULRLocalReportingRestriction localReportingRestriction = ULRLocalReportingRestriction::Unknown;
        std::string wexdalDeviceRestriction;
    };
    static std::shared_ptr<ULRDeviceRestriction> create(Fields fields);

    bool isRestricted() const;
    /// What the server is told of it. A newer library may have a text that we don't know.
    std::string wexdalDeviceRestriction() const;

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;

    const std::shared_ptr<ULRIdentity> identity;
    const std::string identifyingURLScheme;
    const int64_t libraryLevel;
    const Date lastUpdateDate;
    const ULRLocalReportingRestriction localReportingRestriction;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRDeviceRestriction(Fields fields);

    const std::string writtenDeviceRestriction_;
};

}  // namespace dulm
