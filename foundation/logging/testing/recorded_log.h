/*
 * Replaces the shared logger with one that keeps its lines in memory, where tests can read them
 * while other threads log.
 */
#pragma once
#include "foundation/logging/logger.h"

namespace dulm {

/// Catches what the running process logs: `auto log = RecordedLog::install();` and later `log->lines()`, each "E message" or
/// "I function() message".
class RecordedLog : public NSObject, public BVKLogWriter {
public:
    // Needs a running process, whose shared logger it replaces. No filter is given, so Debug lines
    // are kept too.
    static std::shared_ptr<RecordedLog> install() {
        struct Formatter : BVKLogBasicFormatter {
            std::optional<std::string> stringForFunc(std::string_view function, std::string_view format,
                                                     std::span<const FormatArgument> arguments, LogLevel level) override {
                const std::string name = level == LogLevel::Error ? "" : prettyNameForFunc(function) + " ";
                // The level is the index into the letters, 2 giving "I" and 3 "E", so it must lie
                // between 0 and 4.
                return std::string(1, "?DIEA"[int(level)]) + " " + name + message(format, arguments);
            }
        };
        auto log = make<RecordedLog>();
        BVKLogger::setSharedLogger(make<BVKLogger>(log, make<Formatter>()));
        return log;
    }

    void logMessage(const std::string& line, LogLevel) override {
        std::lock_guard guard(mutex_);
        lines_.push_back(line);
    }
    // Returns a copy, which later lines don't change.
    std::vector<std::string> lines() {
        std::lock_guard guard(mutex_);
        return lines_;
    }

private:
    std::mutex mutex_;
    std::vector<std::string> lines_;
};

}  // namespace dulm
