#pragma once
#include <atomic>
#include <sstream>
#include <string>
#include <string_view>

// What the network stack tells its developers: lines on standard error, and the end of the program when something is wrong
// in its code.

namespace net {

enum LogSeverity : int { kLogInfo = 0, kLogWarning = 1, kLogError = 2, kLogFatal = 3 };  // verbose ones are negative

/// What is less severe isn't written. -1 adds the first level of verbose lines, -2 the second; `fetch-url --verbose=2` does that.
inline std::atomic<int> minimum_log_severity = kLogInfo;

/// One line, written when the record ends: `LogRecord(kLogError) << "Couldn't open " << name;`
/// A fatal one stops the program. What is more verbose than the minimum costs next to nothing.
class LogRecord {
public:
    explicit LogRecord(LogSeverity severity, const char* file = __builtin_FILE(), int line = __builtin_LINE())
        : severity_(severity), file_(file), line_(line) {}
    ~LogRecord();
    LogRecord(const LogRecord&) = delete;

    template <class T>
    LogRecord& operator<<(const T& value) {
        if (severity_ >= minimum_log_severity) stream_ << value;
        return *this;
    }
    /// Ends the line with what the system says of an error number.
    LogRecord& WithSystemError(int error) {
        system_error_ = error;
        return *this;
    }

private:
    const LogSeverity severity_;
    const char* const file_;
    const int line_;
    int system_error_ = 0;
    std::ostringstream stream_;
};

inline void LogError(const std::string& text, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    LogRecord(kLogError, file, line) << text;
}
inline void LogWarning(const std::string& text, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    LogRecord(kLogWarning, file, line) << text;
}

/// For tests, and for fuzzers, whose inputs are nearly all bad: takes the texts in place of standard error. Null: as before.
void SetLogListener(void (*listener)(const std::string& text));

[[noreturn]] void CheckFailed(std::string_view what, std::string_view end, const char* file, int line);

/// For what only a fault in the code can break, never for input: `Check(size >= 0, "size >= 0");`
inline void Check(bool holds, const char* condition, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (!holds) [[unlikely]]
        CheckFailed(condition, ". ", file, line);
}

/// The same, telling both values when they differ.
template <class A, class B>
void CheckEqual(const A& a, const B& b, const char* condition, const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    if (a == b) [[likely]]
        return;
    std::ostringstream text;
    text << condition << " (" << a << " vs. " << b << ")";
    CheckFailed(text.str(), "", file, line);
}

}  // namespace net
