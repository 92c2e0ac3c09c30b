#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Starts the crash reporter, and lets it send what earlier runs have left. A run that finds no report never allows uploads. May be used on
/// any thread.
class JEUCrashReportController : public NSObject {
public:
    static JEUCrashReportController& sharedInstance() { return shared<JEUCrashReportController>(); }

    /// Once; before analytics, which passes uncaught exceptions on to the handler that it finds, while the reporter passes on none.
    void start();
    void sendCrashReportsIfNecessary();  // after the start
    void sendCrashReports();

private:
    Lock lock_;
    bool crashReporterStarted_ = false;
};

}  // namespace dulm
