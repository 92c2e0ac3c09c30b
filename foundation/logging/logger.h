#pragma once
#include "foundation/logging/log.h"
#include "platform/base/index.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_handle.h"
#include "platform/text/date_formatter.h"

namespace dulm {

// A logger joins three exchangeable parts. Any thread may log at any time, so each must be safe for use by several.

class BVKLogWriter {
public:
    virtual ~BVKLogWriter() = default;
    virtual void logMessage(const std::string& line, LogLevel level) = 0;
};

class BVKLogFormatter {
public:
    virtual ~BVKLogFormatter() = default;
    /// The finished line; none when there is to be no line.
    virtual std::optional<std::string> stringForFunc(std::string_view function, std::string_view format,
                                                     std::span<const FormatArgument> arguments, LogLevel level) = 0;
};

class BVKLogFilter {
public:
    virtual ~BVKLogFilter() = default;
    virtual bool filterAllowsMessage(const std::string& line, LogLevel level) = 0;
    /// Asked before anything is formatted. False where `filterAllowsMessage` would drop every line of this level.
    virtual bool mayAllow(LogLevel) const { return true; }
};

class BXRLogFileWriting;

/// Turns what the callers of log.h say into lines and hands them to a writer. A part that isn't given (null) is the plain
/// one: standard output, the message alone, every level.
class BVKLogger : public NSObject, public BVKLogWriter {
public:
    using Writer = std::shared_ptr<BVKLogWriter>;
    using Formatter = std::shared_ptr<BVKLogFormatter>;
    using Filter = std::shared_ptr<BVKLogFilter>;

    /// The process's logger, which log.h uses: a standard one until somebody sets another.
    static std::shared_ptr<BVKLogger> sharedLogger();
    static void setSharedLogger(std::shared_ptr<BVKLogger> logger);

    // Date, process, thread, level and function before each message, and no debug lines.
    static std::shared_ptr<BVKLogger> standardLogger();
    static std::shared_ptr<BVKLogger> standardLoggerWithStderr();
    static std::shared_ptr<BVKLogger> standardLoggerWithStdoutAndStderr();              // errors go to the second
    static std::shared_ptr<BVKLogger> standardLoggerWithPath(const std::string& path);  // null when it can't be opened

    explicit BVKLogger(Writer writer = nullptr, Formatter formatter = nullptr, Filter filter = nullptr);
    Writer writer() const { return parts().writer; }
    Formatter formatter() const { return parts().formatter; }
    Filter filter() const { return parts().filter; }
    void setWriter(Writer writer);
    void setFormatter(Formatter formatter);
    void setFilter(Filter filter);

    bool mayLog(LogLevel level) const { return parts().filter->mayAllow(level); }
    void logInternalFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments, LogLevel level);
    /// As the writer of another logger: formats and filters the line once more.
    void logMessage(const std::string& line, LogLevel level) override;

    // The application's logger and the logs it keeps (log_persistence.cc).

    /// Writes every line to standard error and the system's log, and from errors on to "dulm.log" too.
    static std::shared_ptr<BVKLogger> BXRLogger();
    static std::shared_ptr<BVKLogger> sharedBXELogger() { return sharedLogger(); }
    /// The files that this logger keeps.
    std::vector<std::shared_ptr<BXRLogFileWriting>> bxe_logFileWriters() const;
    void clearAllLogs();
    /// The end of the log that begins at exactly this level; none when no file does.
    std::optional<std::string> logContentsForMinimumLevel(LogLevel level, uint64_t maxSize);
    void truncateLogForMinimumLevel(LogLevel level, uint64_t size);

private:
    struct Parts {
        Writer writer;
        Formatter formatter;
        Filter filter;
    };
    const Parts& parts() const { return *parts_.load(std::memory_order_acquire); }
    void setParts(Parts parts);

    Lock lock_;  // of the setters
    // Logging takes no lock: parts that were replaced stay, since a line may be on its way through them.
    std::list<Parts> allParts_;
    std::atomic<const Parts*> parts_;
};

// Writers

/// Lines to an open file or a standard stream, each in one piece.
class BVKFileHandleLogWriter : public NSObject, public BVKLogWriter {
public:
    explicit BVKFileHandleLogWriter(std::shared_ptr<NSFileHandle> handle) : handle_(std::move(handle)) {}
    void logMessage(const std::string& line, LogLevel level) override;

private:
    std::mutex mutex_;
    const std::shared_ptr<NSFileHandle> handle_;
};

/// Several writers, which all get the lines in the same order.
class BVKArrayCompositeLogWriter : public NSObject, public BVKLogWriter {
public:
    explicit BVKArrayCompositeLogWriter(std::vector<std::shared_ptr<BVKLogWriter>> all) : writers(std::move(all)) {}
    void logMessage(const std::string& line, LogLevel level) override;
    const std::vector<std::shared_ptr<BVKLogWriter>> writers;

private:
    Lock lock_;
};

// Formatters

/// The message alone.
class BVKLogBasicFormatter : public NSObject, public BVKLogFormatter {
public:
    std::optional<std::string> stringForFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                             LogLevel level) override;

protected:
    static std::string message(std::string_view format, std::span<const FormatArgument> arguments);
    /// How a function's name is shown: "connect" as "connect()".
    virtual std::string prettyNameForFunc(std::string_view function) const;
};

class BVKLogStandardFormatter : public BVKLogBasicFormatter {
public:
    BVKLogStandardFormatter();
    std::optional<std::string> stringForFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                             LogLevel level) override;

private:
    NSDateFormatter dateFormatter_;
    const std::string pname_;
    const int pid_;
};

constexpr const char* logDateFormat = "yyyy-MM-dd HH:mm:ss.SSS";

// Filters

class BVKLogNoFilter : public NSObject, public BVKLogFilter {
public:
    bool filterAllowsMessage(const std::string&, LogLevel) override { return true; }
};

/// No debug lines, and informational ones only while the environment variable or else the user default "BVKVerboseLogging"
/// says so.
class BVKLogLevelFilter : public NSObject, public BVKLogFilter {
public:
    bool filterAllowsMessage(const std::string&, LogLevel level) override { return mayAllow(level); }
    bool mayAllow(LogLevel level) const override;

private:
    void didMake() override;
    void defaultsChanged();
    std::atomic<bool> verboseLoggingEnabled_ = false;
};

/// Exactly the levels of a set.
class BVKLogAllowedLevelFilter : public NSObject, public BVKLogFilter {
public:
    /// Null for an empty set, and for one with more than the five levels.
    static std::shared_ptr<BVKLogAllowedLevelFilter> filterWithAllowedLevels(const NSIndexSet& levels);
    static std::shared_ptr<BVKLogAllowedLevelFilter> filterWithMinimumLevel(size_t level);
    static std::shared_ptr<BVKLogAllowedLevelFilter> filterWithMaximumLevel(size_t level);

    explicit BVKLogAllowedLevelFilter(NSIndexSet levels = {0, 1, 2, 3, 4}) : allowedLevels_(std::move(levels)) {}
    bool filterAllowsMessage(const std::string&, LogLevel level) override { return mayAllow(level); }
    bool mayAllow(LogLevel level) const override { return allowedLevels_.contains(size_t(level)); }

private:
    const NSIndexSet allowedLevels_;
};

}  // namespace dulm
