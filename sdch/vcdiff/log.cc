#include "sdch/vcdiff/log.h"

#include <atomic>

#include "base/logging.h"

namespace net::vcdiff {

static std::atomic<void (*)(const std::string&)> log_listener = nullptr;

static void Log(LogSeverity severity, const std::string& text, const char* file, int line) {
    if (const auto listener = log_listener.load())
        listener(text);
    else
        LogRecord(severity, file, line) << text;
}

void LogError(const std::string& text, const char* file, int line) { Log(kLogError, text, file, line); }
void LogWarning(const std::string& text, const char* file, int line) { Log(kLogWarning, text, file, line); }
void SetLogListener(void (*listener)(const std::string& text)) { log_listener = listener; }

}  // namespace net::vcdiff
