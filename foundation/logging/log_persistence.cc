/*
 * Builds the application's logger and looks after the log files behind it. Lines go through one
 * composite writer to the console writers and the log file. The maintenance methods find the file
 * writers again through that composite, so they have nothing to work on once another kind of
 * writer is set.
 */
#include "foundation/logging/log_output.h"
#include "platform/storage/file_manager.h"

namespace dulm {

constexpr const char* errorLog = "dulm.log";
constexpr const char* eventLog = "dulm_event.log";  // older versions wrote it

std::shared_ptr<BVKLogger> BVKLogger::BXRLogger() {
    const Writer standardError = make<BVKFileHandleLogWriter>(NSFileHandle::standardError());
    const Writer console = make<BXRConsoleWriter>(standardError, make<BVKLogASLWriter>());
    const Writer file = make<BXRLogFileWriter>(LogLevel::Error, errorLog);
    return make<BVKLogger>(make<BVKArrayCompositeLogWriter>(std::vector{console, file}), make<BXRLogFormatter>());
}

// Looks one level deep: a file writer counts when it is a direct member of the composite, not when
// it sits inside a nested writer.
std::vector<std::shared_ptr<BXRLogFileWriting>> BVKLogger::bxe_logFileWriters() const {
    std::vector<std::shared_ptr<BXRLogFileWriting>> files;
    if (const auto all = std::dynamic_pointer_cast<BVKArrayCompositeLogWriter>(writer()))
        for (auto& one : all->writers)
            if (auto file = std::dynamic_pointer_cast<BXRLogFileWriting>(one)) files.push_back(std::move(file));
    return files;
}

void BVKLogger::clearAllLogs() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRLogFileWriter::absolutePathForLogBasename(eventLog);
    if (files.exists(path))
        if (auto removed = files.remove(path); !removed) NSLog(format("Could not delete file: %@ ", removed.error()));
    for (auto& file : bxe_logFileWriters()) file->truncateLogToSize(0);
}

// Stops at the first file with this level, whereas truncateLogForMinimumLevel() shortens each one
// that matches.
std::optional<std::string> BVKLogger::logContentsForMinimumLevel(LogLevel level, uint64_t maxSize) {
    for (auto& file : bxe_logFileWriters())
        if (file->minimumLevel() == level) return file->logContentsWithMaxSize(maxSize);
    return std::nullopt;
}

void BVKLogger::truncateLogForMinimumLevel(LogLevel level, uint64_t size) {
    for (auto& file : bxe_logFileWriters())
        if (file->minimumLevel() == level) file->truncateLogToSize(size);
}

}  // namespace dulm
