#pragma once
#include <atomic>
#include <memory>
#include <string>

#include "platform/base/format.h"

namespace dulm {

/// Where the tag manager's lines go. May be called on any thread.
class TAGLogger {
public:
    /// A line is written when its level is at or above the logger's. (The analytics library counts the other way round.)
    enum Level : int32_t { Verbose = 0, Debug = 1, Info = 2, Warning = 3, Error = 4, None = 5 };

    virtual ~TAGLogger() = default;
    virtual void error(const std::string& message) = 0;
    virtual void warning(const std::string& message) = 0;
    virtual void info(const std::string& message) = 0;
    virtual void debug(const std::string& message) = 0;
    virtual void verbose(const std::string& message) = 0;
    virtual void setLogLevel(int32_t level) = 0;
    virtual int32_t logLevel() const = 0;
};

/// Writes to the platform's console.
class TAGDefaultLogger : public NSObject, public TAGLogger {
public:
    void error(const std::string& message) override { write(Error, "%@ error: %@", message); }
    void warning(const std::string& message) override { write(Warning, "%@ warning: %@", message); }
    void info(const std::string& message) override { write(Info, "%@ info: %@", message); }
    void debug(const std::string& message) override { write(Debug, "%@ debug: %@", message); }
    void verbose(const std::string& message) override { write(Verbose, "%@ verbose: %@", message); }
    void setLogLevel(int32_t level) override { logLevel_ = level; }
    int32_t logLevel() const override { return logLevel_; }

private:
    void write(Level level, const char* pattern, const std::string& message) const;

    std::atomic<int32_t> logLevel_ = Warning;
};

/// The one logger of the process.
namespace TAGLog {

std::shared_ptr<TAGLogger> logger();
void setLogger(std::shared_ptr<TAGLogger> logger);  // null brings a default logger back
inline int32_t logLevel() { return logger()->logLevel(); }

inline void error(const std::string& message) { logger()->error(message); }
inline void warning(const std::string& message) { logger()->warning(message); }
inline void info(const std::string& message) { logger()->info(message); }
inline void debug(const std::string& message) { logger()->debug(message); }
inline void verbose(const std::string& message) { logger()->verbose(message); }

}  // namespace TAGLog

}  // namespace dulm
