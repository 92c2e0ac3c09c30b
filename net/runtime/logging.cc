/*
 * Builds a log line piece by piece and hands it out when its LogRecord dies: to the listener if
 * one is set, without time and place, else to standard error. A fatal record then ends the
 * process, and CheckFailed reports through such a record.
 */
#include "net/runtime/logging.h"

#include <atomic>
#include <cstdlib>
#include <string_view>

#include <unistd.h>

#include "net/runtime/system.h"
#include "platform/base/format.h"
#include "platform/text/calendar.h"

namespace net {

static std::string SeverityName(int severity) {
    static constexpr const char* names[] = {"INFO", "WARNING", "ERROR", "FATAL"};
    if (severity < 0) return "VERBOSE" + std::to_string(-severity);
    return severity <= kLogFatal ? names[severity] : "UNKNOWN";
}

/// "[1231/235959:ERROR:loader.cc(12)] "
static std::string Beginning(int severity, std::string_view file, int line) {
    // Without a slash, find_last_of gives npos, and npos + 1 is 0, so the name stays whole.
    file.remove_prefix(file.find_last_of("/\\") + 1);
    const auto now = dulm::NSCalendar::gregorian(dulm::NSTimeZone::defaultTimeZone()).components(dulm::Date::now());
    return dulm::format("[%02d%02d/%02d%02d%02d:%@:%@(%d)] ", now.month, now.day, now.hour, now.minute, now.second, SeverityName(severity),
                        file, line);
}

static std::atomic<void (*)(const std::string&)> log_listener = nullptr;

void SetLogListener(void (*listener)(const std::string& text)) { log_listener = listener; }

LogRecord::~LogRecord() {
    if (severity_ < minimum_log_severity) return;
    if (system_error_) stream_ << ": " << SafeStrerror(system_error_);
    if (const auto listener = log_listener.load()) {
        listener(stream_.str());
    } else {
        // One call a line, so that lines of several threads don't mix.
        const std::string text = Beginning(severity_, file_, line_) + stream_.str() + '\n';
        [[maybe_unused]] const ssize_t ignored = write(STDERR_FILENO, text.data(), text.size());
    }
    if (severity_ == kLogFatal) std::abort();
}

void CheckFailed(std::string_view what, std::string_view end, const char* file, int line) {
    LogRecord(kLogFatal, file, line) << "Check failed: " << what << end;
    // Reached when the minimum severity is above kLogFatal: the record then returns before its own
    // abort, but this function must not return.
    std::abort();
}

}  // namespace net
