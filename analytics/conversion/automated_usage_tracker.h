#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

class ULBAutomatedUsageReporter;

/// Tells once an hour, for every conversion id that a reporter was made for, that the application is in use. Each ping is stamped with
/// the end of its hour, and the hours go on from launch to launch. To have none, disable the id before its first report.
///
/// Any thread may call it, but not its own queue, which serves as its lock; the pings are made on the main queue.
class ULBAutomatedUsageTracker : public NSObject {
public:
    static void enableAutomatedUsageReportingWithConversionID(const std::string& conversionID);   // also a disabled one
    static void disableAutomatedUsageReportingWithConversionID(const std::string& conversionID);  // for this run

    void attemptToEnableAutomatedUsageReportingWithConversionID(const std::string& conversionID);  // unless it is disabled
    bool isAutomatedUsageReportingDisabledForConversionID(const std::string& conversionID);

private:
    using Reporter = std::shared_ptr<ULBAutomatedUsageReporter>;
    void enable(const std::string& conversionID);
    void setIntervalEnd(double since1970);
    void reportAtSecondsSince1970(double time);
    void reportingIntervalElapsed();

    const QueueRef lockQueue_ = Queue::serial("com.quemba.bemtolk.automated-usage-lock");
    std::map<std::string, Reporter> reporters_;
    std::set<std::string> disabledConversionIDs_;
    bool hasStartedUsageReporting_ = false;
    double intervalEnd_ = 0;  // seconds since 1970
};

}  // namespace dulm
