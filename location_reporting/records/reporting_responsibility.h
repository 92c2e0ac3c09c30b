#pragma once
#include "location_reporting/records/identity.h"

namespace dulm {

/// Which of the applications on this phone reports an account's locations. Never changes; for any thread.
class ULRReportingResponsibility : public NSObject {
public:
    struct Fields {
        std::shared_ptr<ULRIdentity> identity;
        std::string identifyingURLScheme;  // the application's
        std::optional<Date> lastActivity;  // when it last said so
        int64_t libraryLevel = 0;
        Dictionary keychainMetadata, keychainEntry;
    };
    static std::shared_ptr<ULRReportingResponsibility> create(Fields fields);

    bool isEqual(const NSObject& other) const override;  // whatever the keychain entry
    size_t hash() const override;
    std::string description() const override;

    const std::shared_ptr<ULRIdentity> identity;
    const std::string identifyingURLScheme;
    const Date lastActivity;
    const int64_t libraryLevel;
    const Dictionary keychainMetadata, keychainEntry;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRReportingResponsibility(Fields fields);
};

}  // namespace dulm
