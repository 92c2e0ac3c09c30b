#pragma once
#include "platform/base/format.h"

namespace dulm {

inline constexpr const char* kDZWProduct = "QuembaAnalytics";
inline constexpr const char* kDZWVersion = "3.13";

/// Each level also logs those before it. (The tag manager counts the other way round.)
enum class DZWLogLevel : unsigned { None, Error, Warning, Info, Verbose };

/// Where the library's lines go. Called on any thread.
class DZWLogger {
public:
    virtual ~DZWLogger() = default;
    virtual void verbose(const std::string& message) = 0;
    virtual void info(const std::string& message) = 0;
    virtual void warning(const std::string& message) = 0;
    virtual void error(const std::string& message) = 0;
    virtual DZWLogLevel logLevel() const = 0;
    virtual void setLogLevel(DZWLogLevel level) = 0;
};

/// Writes to the system log.
class DZWDefaultLogger : public NSObject, public DZWLogger {
public:
    void verbose(const std::string& message) override { write(DZWLogLevel::Verbose, "VERBOSE: %@", message); }
    void info(const std::string& message) override { write(DZWLogLevel::Info, "INFO: %@", message); }
    void warning(const std::string& message) override { write(DZWLogLevel::Warning, "WARNING: %@", message); }
    void error(const std::string& message) override { write(DZWLogLevel::Error, "ERROR: %@", message); }
    DZWLogLevel logLevel() const override { return logLevel_; }
    void setLogLevel(DZWLogLevel level) override { logLevel_ = level; }

private:
    void write(DZWLogLevel level, const char* pattern, const std::string& message) const;
    std::atomic<DZWLogLevel> logLevel_ = DZWLogLevel::Warning;
};

/// The library's own log calls: `dzw::error("Failed to save hit: %@", error)`. They take none of its locks.
namespace dzw {

std::shared_ptr<DZWLogger> logger();
void setLogger(std::shared_ptr<DZWLogger> logger);

struct LogLine {  // the compiler fills in where it stands
    LogLine(const char* text, const char* inFunction = __builtin_FUNCTION(), const char* inFile = __builtin_FILE(),
            int at = __builtin_LINE())
        : pattern(text), function(inFunction), file(inFile), number(at) {}
    std::string prefix() const;
    const char *pattern, *function, *file;
    int number;
};

template <class... A>
void verbose(const LogLine& line, const A&... arguments) {
    logger()->verbose(line.prefix() + format(line.pattern, arguments...));
}
template <class... A>
void info(const LogLine& line, const A&... arguments) {
    logger()->info(line.prefix() + format(line.pattern, arguments...));
}
template <class... A>
void warning(const LogLine& line, const A&... arguments) {
    logger()->warning(line.prefix() + format(line.pattern, arguments...));
}
template <class... A>
void error(const LogLine& line, const A&... arguments) {
    logger()->error(line.prefix() + format(line.pattern, arguments...));
}

}  // namespace dzw
}  // namespace dulm
