#pragma once
#include <unordered_set>

#include "foundation/logging/log_component.h"
#include "foundation/logging/logger.h"
#include "platform/system/system_log.h"

namespace dulm {

/// The application's line: "2015-06-03 12:00:00.000 dulm[1234 ] E Connecting to watch #ble". All levels but errors name the
/// function before the message.
class BXRLogFormatter : public BVKLogBasicFormatter {
public:
    std::optional<std::string> stringForFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                             LogLevel level) override;
    /// What a line says, without date, process and level letter. Lines of unknown and assert level, and those of several
    /// lines, come back as they are.
    static std::string undecoratedMessage(const std::string& line);
    static std::string logLevelIndicatorForMessage(const std::string& line);  // "E"

protected:
    std::string prettyNameForFunc(std::string_view function) const override;
};

/// A shorter line: date, function and message, and the thread where it isn't the main one.
class BXRConciseLogFormatter : public BVKLogBasicFormatter {
public:
    BXRConciseLogFormatter() { dateFormatter_.setDateFormat(logDateFormat); }
    std::optional<std::string> stringForFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                             LogLevel level) override;

private:
    NSDateFormatter dateFormatter_;
};

/// Standard error and the system's log, but for the lines that carry the hash tag of a silenced component.
class BXRConsoleWriter : public NSObject, public BVKLogWriter {
public:
    BXRConsoleWriter(std::shared_ptr<BVKLogWriter> stderrWriter, std::shared_ptr<BVKLogWriter> aslWriter)
        : stderrWriter_(std::move(stderrWriter)), aslWriter_(std::move(aslWriter)) {}
    void logMessage(const std::string& line, LogLevel level) override;

private:
    void didMake() override;
    void updateGredWordsForLogComponent(const BXRLogComponent& component);
    bool isSilenced(const std::string& line);

    const std::shared_ptr<BVKLogWriter> stderrWriter_, aslWriter_;
    std::mutex mutex_;
    std::unordered_set<std::string> gredWords_;  // the silenced tags
};

/// A log that can be cut and read back.
class BXRLogFileWriting : public BVKLogWriter {
public:
    virtual void truncateLogToSize(uint64_t size) = 0;  // keeps the end
    /// The end of the log, or all of it for size 0; none when it can't be read.
    virtual std::optional<std::string> logContentsWithMaxSize(uint64_t size) = 0;
    virtual LogLevel minimumLevel() const = 0;
};

/// Appends lines from a level on to a file in the application's folder, which grows across launches. Of a megabyte only the end is kept.
class BXRLogFileWriter : public NSObject, public BXRLogFileWriting {
public:
    static std::string absolutePathForLogBasename(const std::string& basename);
    BXRLogFileWriter(LogLevel minimumLevel, const std::string& basename);

    void logMessage(const std::string& line, LogLevel level) override;
    void truncateLogToSize(uint64_t size) override;
    std::optional<Data> tailData(uint64_t size);
    std::optional<std::string> logContentsWithMaxSize(uint64_t size) override;
    LogLevel minimumLevel() const override { return minimumLevel_; }

private:
    void open();
    void cut(uint64_t size);

    const LogLevel minimumLevel_;
    const std::string path_;
    std::mutex mutex_;
    std::shared_ptr<NSFileHandle> fileHandle_;  // null while the file can't be opened: then nothing happens
};

/// Lines to the system's log, which only the user of this process may read.
class BVKLogASLWriter : public NSObject, public BVKLogWriter {
public:
    explicit BVKLogASLWriter(std::string facility = "");
    void logMessage(const std::string& line, LogLevel level) override;

private:
    SystemLogClient client_;
};

/// Function and message: the system's log knows the rest.
class BVKLogASLFormatter : public BVKLogBasicFormatter {
public:
    std::optional<std::string> stringForFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                             LogLevel level) override;
};

std::shared_ptr<BVKLogger> standardLoggerWithASL();

}  // namespace dulm
