#pragma once
#include "location_reporting/records/identity.h"

namespace dulm {

/// Somebody wants the reporting of an account to stop, and the server doesn't know yet. Never changes; for any thread.
class ULRReportingKillRequest : public NSObject {
public:
    struct Fields {
        std::shared_ptr<ULRIdentity> identity;
        int64_t libraryLevel = 0;
        Dictionary keychainMetadata, keychainEntry;
    };
    static std::shared_ptr<ULRReportingKillRequest> create(Fields fields);

    bool isEqual(const NSObject& other) const override;  // whatever the keychain entry
    size_t hash() const override;
    std::string description() const override;

    const std::shared_ptr<ULRIdentity> identity;
    const int64_t libraryLevel;
    const Dictionary keychainMetadata, keychainEntry;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRReportingKillRequest(Fields fields);
};

}  // namespace dulm
