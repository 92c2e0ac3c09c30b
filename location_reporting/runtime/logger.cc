/*
 * Hands a line to the console and to the file of the day, as far as their levels take it, and then
 * posts a notification. logAtLevel holds the lock while it writes, and the private file helpers
 * rely on that. The first line of a day opens a new file, and opening one is also the moment when
 * the oldest files are deleted.
 */
#include "location_reporting/runtime/logger.h"

#include "location_reporting/runtime/description.h"
#include "location_reporting/runtime/thread.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"
#include "platform/system/system_log.h"

namespace dulm {

constexpr size_t mostLogFiles = 7;
constexpr unsigned logFileMode = 0600;

static std::string pathOfLogFile(const std::string& name) { return pathAppending(NSFileManager::defaultManager().temporaryFolder(), name); }

// A process that is ending counts as gone, so ULRLogs answers false before it asks for the shared
// logger.
bool ULRProcessIsRunning() { return Process::currentOrNull() && !Process::current().isEnding(); }

bool ULRLogs(ULRLogLevel level) { return ULRProcessIsRunning() && ULRLogger::sharedLogger().takes(level); }

ULRLogger::ULRLogger() { filenameDateFormatter_->setDateFormat("yyyyMMdd"); }

void ULRLogger::logAtLevel(ULRLogLevel level, const std::string& message) {
    if (level > ULRLogLevel::Trace || message.empty()) return;
    {
        std::lock_guard guard(logLock_);
        if (consoleLogLevel >= level) NSLog(message);
        if (fileLogLevel >= level) writeToFile(message);
    }
    // Posted after the lock is released, so that observers don't hold up other threads that want
    // to log.
    NSNotificationCenter::defaultCenter().post(ULRLoggerLogEntryWrittenToFileNotification, strong(this));
}

void ULRLogger::writeToFile(const std::string& message) {
    const Date now = Date::now();
    createLogFile(now);
    if (!logFileHandle_) return;
    // A log that can't be written has nowhere to say so.
    if (logFileHandle_->write(format("%@[%llx]: %@\n", ulrDescription(now), ulr_currentThreadID(), message))) (void)logFileHandle_->flush();
}

void ULRLogger::createLogFile(Date now) {
    const std::string name = format("ULR_%@.log", filenameDateFormatter_->stringFromDate(now));
    // A null handle, after `clear` or a failed opening, leads past this return, so the next line
    // tries to open the file again.
    if (logFileHandle_ && lastPathComponent(filePath_) == name) return;
    filePath_ = pathOfLogFile(name);
    logFileHandle_ = NSFileHandle::open(filePath_, NSFileHandle::Open::Appending, logFileMode).valueOr(nullptr);
    // Done once the new file exists, so that it counts among those kept.
    if (logFileHandle_) deleteExceedingLogFiles();
}

std::vector<std::string> ULRLogger::logFileNames() {
    auto& files = NSFileManager::defaultManager();
    auto names = files.list(files.temporaryFolder()).valueOr({});
    // The temporary folder is shared with others, whose files must not be counted or deleted.
    std::erase_if(names, [](auto& name) { return !name.starts_with("ULR_") || !name.ends_with(".log"); });
    return names;
}

void ULRLogger::deleteExceedingLogFiles() {
    auto names = logFileNames();
    // Cuts the list down to the names to delete, from the front: of 9 names 2 are left, of 3 none.
    // The minimum keeps the unsigned difference from wrapping around.
    names.resize(names.size() - std::min(names.size(), mostLogFiles));
    deleteLogFilesFromDisk(names);
}

void ULRLogger::deleteLogFilesFromDisk(const std::vector<std::string>& names) {
    auto& files = NSFileManager::defaultManager();
    for (auto& name : names) {
        const std::string path = pathOfLogFile(name);
        // A removal that fails because the file is already gone doesn't count as a failure.
        const bool remains = !files.remove(path) && files.exists(path);
        // Written straight to the console: going through logAtLevel could open a new file in the
        // middle of `clear`.
        if (remains && consoleLogLevel >= ULRLogLevel::Trace) NSLog(format("%@ log file %@ removal failed.", isa(), name));
    }
}

void ULRLogger::clear() {
    std::lock_guard guard(logLock_);
    if (const auto open = std::exchange(logFileHandle_, nullptr)) (void)open->truncate(0);  // in case it can't be deleted
    deleteLogFilesFromDisk(logFileNames());
}

std::string ULRLogger::filePath() {
    std::lock_guard guard(logLock_);
    return filePath_;
}

}  // namespace dulm
