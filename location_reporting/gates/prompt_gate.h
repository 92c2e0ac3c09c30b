#pragma once
#include "location_reporting/runtime/logger.h"

namespace dulm {

/// When the user is asked for a permission is the host application's choice. Until it allows that, or the user has answered, no call that
/// could raise the question may reach the system. There is one gate a permission, shared by the process; for any thread.
class ULRPromptGate : public NSObject {
public:
    std::atomic<bool> promptAllowed = false;

    bool canProceed(bool promptIsComplete) {
        if (promptIsComplete) return true;
        const bool allowed = promptAllowed;
        if (!allowed && !toldOfWaiting_.exchange(true))
            ULRLog(ULRLogLevel::Trace, "%@ waiting for host app to prompt for %@.", keeper_, permission_);
        if (allowed && !toldOfPrompting_.exchange(true))
            ULRLog(ULRLogLevel::Trace, "%@ accessing %@, may cause a pemissions prompt.", keeper_, permission_);
        return allowed;
    }

protected:
    ULRPromptGate(Class keeper, const char* permission) : keeper_(keeper), permission_(permission) {}

private:
    const Class keeper_;
    const char* const permission_;
    std::atomic<bool> toldOfWaiting_ = false, toldOfPrompting_ = false;
};

}  // namespace dulm
