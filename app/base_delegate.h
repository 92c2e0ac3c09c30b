#pragma once
#include "platform/system/application_delegate.h"

namespace dulm {

inline constexpr const char* kJEUUrgentMemoryWarning = "kJEUUrgentMemoryWarning";  // soon after the one before
inline constexpr const char* kJEUReceivedUrgentMemoryWarningKey = "kJEUReceivedUrgentMemoryWarningKey";

/// Counts memory warnings, and leaves a mark for the next launch when they come thick and fast. Main thread.
class JEUBaseAppDelegate : public NSObject, public UIApplicationDelegate {
public:
    int64_t memoryWarnings() const { return memoryWarnings_; }
    virtual void performMemoryWarning() {}
    void applicationDidReceiveMemoryWarning(UIApplication&) override;

private:
    int64_t memoryWarnings_ = 0;
    std::optional<Date> lastMemoryWarningTime_;
};

}  // namespace dulm
