#pragma once
#include "platform/base/format.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_handle.h"
#include "platform/text/date_formatter.h"

namespace dulm {

/// A sink at a level takes the lines of that level and of those before it.
enum class ULRLogLevel : uint64_t {
    Off = 0,
    Misuse = 1,  // a broken precondition, a refused deadlock
    Error = 2,   // what went wrong and was survived
    Event = 3,
    Trace = 4,
};

/// Posted on the logging thread, for every line that was handed in, whether or not a sink took it.
inline constexpr const char* ULRLoggerLogEntryWrittenToFileNotification = "ULRLoggerLogEntryWrittenToFileNotification";

/// The location library's own log, apart from the application's: the console, and a file a day in the temporary folder, of which the seven
/// newest remain. Each line of a file is flushed at once, so the files are off until somebody looks for a fault. May be used on any thread.
class ULRLogger : public NSObject {
public:
    static ULRLogger& sharedLogger() { return shared<ULRLogger>(); }
    ULRLogger();

    std::atomic<ULRLogLevel> consoleLogLevel = ULRLogLevel::Event;
    std::atomic<ULRLogLevel> fileLogLevel = ULRLogLevel::Off;
    bool takes(ULRLogLevel level) const { return consoleLogLevel >= level || fileLogLevel >= level; }

    void logAtLevel(ULRLogLevel level, const std::string& message);
    void clear();            // deletes all files
    std::string filePath();  // empty before the first line; after `clear` it names a file that is gone

private:
    void writeToFile(const std::string& message);
    void createLogFile(Date now);
    std::vector<std::string> logFileNames();  // the oldest first
    void deleteExceedingLogFiles();
    void deleteLogFilesFromDisk(const std::vector<std::string>& names);

    const std::shared_ptr<NSDateFormatter> filenameDateFormatter_ = make<NSDateFormatter>();
    Lock logLock_;
    std::shared_ptr<NSFileHandle> logFileHandle_;
    std::string filePath_;
};

/// Whether there is still a process whose single instances may be asked for. Destructors have to know.
bool ULRProcessIsRunning();
bool ULRLogs(ULRLogLevel level);  // to be asked before building a costly argument

/// A line begins with the name of the class that logs it: `ULRLog(ULRLogLevel::Trace, "%@ starting: %@", isa(), purpose)`.
template <class... A>
void ULRLog(ULRLogLevel level, std::string_view pattern, const A&... arguments) {
    if (ULRLogs(level)) ULRLogger::sharedLogger().logAtLevel(level, format(pattern, arguments...));
}

/// Checks the arguments of a `create` function, and logs each that is missing, not only the first:
///
///     ULRRequirements require(typeid(ULRWorkThread));
///     require(!name.empty(), "%@ requires a name.");
///     return require.met() ? make<ULRWorkThread>(name) : nullptr;
class ULRRequirements {
public:
    explicit ULRRequirements(Class of) : of_(of) {}

    template <class Condition, class... A>
    void operator()(const Condition& holds, std::string_view pattern, const A&... arguments) {
        if (holds) return;
        met_ = false;
        ULRLog(ULRLogLevel::Misuse, pattern, of_, arguments...);
    }
    bool met() const { return met_; }

private:
    const Class of_;
    bool met_ = true;
};

}  // namespace dulm
