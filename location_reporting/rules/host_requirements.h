#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What an application must have before it gets a manager of the location library. Each check but the first two looks once per process,
/// says in the log what is missing, and keeps to its answer. For any thread.
class ULRHostRequirements : public NSObject {
public:
    static ULRHostRequirements& requirements() { return shared<ULRHostRequirements>(); }

    /// A process has one manager in its life: also when the first is gone, or was refused later, no other will do.
    bool isFirstAppInstance(const std::shared_ptr<const NSObject>& manager);
    void resetFirstAppInstance();  // for tests

    bool identifyingURLSchemeMeetsRequirements(const std::string& scheme) const;
    bool appCanQueryRequiredURLSchemes();
    bool appMeetsLocalizedResourceRequirements();
    bool appMeetsBackgroundLocationRequirements();

    // The library makes do without these.
    void warnForAppKeychainRequirements();
    void warnForLanguageRequirements();

private:
    bool once(std::optional<bool>& answer, bool (*check)());

    Lock lock_;
    std::optional<std::weak_ptr<const NSObject>> firstAppInstance_;
    std::optional<bool> canQuery_, hasTexts_, mayReportInBackground_, hasKeychain_, hasLanguages_;
};

}  // namespace dulm
