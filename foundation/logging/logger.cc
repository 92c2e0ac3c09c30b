/*
 * Carries a log call from the level check to the written line. logs() asks the shared logger's
 * filter whether a level can pass, and logWith() hands format and arguments to logInternalFunc(),
 * which formats, filters and writes with one set of parts. Without a current process the text goes
 * to complain() instead. A logger is also a writer, so loggers can be nested, and a finished line
 * then enters the inner one through logMessage(). Once a shared logger exists, the level check
 * needs no lock on it, because replaced loggers and parts are kept rather than freed.
 */
#include "foundation/logging/logger.h"

#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "platform/system/process_info.h"

namespace dulm {

// The shared logger, and the way to it from log.h

namespace {

class SharedLogger : public NSObject {
public:
    // Creates the standard logger on first use, and again after set() was given null. The lock
    // keeps two threads from each installing one.
    std::shared_ptr<BVKLogger> get() {
        std::lock_guard guard(lock_);
        if (!logger_) install(BVKLogger::standardLogger());
        return logger_;
    }
    void set(std::shared_ptr<BVKLogger> logger) {
        std::lock_guard guard(lock_);
        install(std::move(logger));
    }
    // Works on a raw pointer, without a reference count or lock. That holds up because install()
    // moves the old logger to `former_` instead of releasing it. A null pointer means none is
    // installed yet, and get() then makes one.
    bool mayLog(LogLevel level) {
        BVKLogger* logger = seen_.load(std::memory_order_acquire);
        return (logger ? *logger : *get()).mayLog(level);
    }

private:
    // Call with `lock_` held. Each replacement adds an entry to `former_` that stays as long as
    // this object, so loggers are meant to be exchanged rarely.
    void install(std::shared_ptr<BVKLogger> logger) {
        seen_ = logger.get();
        if (logger_) former_.push_back(std::move(logger_));
        logger_ = std::move(logger);
    }
    Lock lock_;
    std::shared_ptr<BVKLogger> logger_;
    std::vector<std::shared_ptr<BVKLogger>> former_;  // somebody may be asking one of them through `seen_`
    std::atomic<BVKLogger*> seen_{nullptr};
};

}  // namespace

std::shared_ptr<BVKLogger> BVKLogger::sharedLogger() { return shared<SharedLogger>().get(); }
void BVKLogger::setSharedLogger(std::shared_ptr<BVKLogger> logger) { shared<SharedLogger>().set(std::move(logger)); }

std::optional<std::string> LogLevelName(LogLevel level) {
    constexpr const char* names[] = {"Unknown", "Debug", "Info", "Error", "Assert"};
    // The cast to size_t also turns a negative level into a huge number, so one comparison rejects
    // both ends: 4 gives "Assert", 5 gives none.
    if (size_t(level) >= std::size(names)) return std::nullopt;
    return names[size_t(level)];
}

namespace {
struct WayToLogger {  // found once by each thread, so that a dropped line costs no lock
    SharedLogger& logger = shared<SharedLogger>();
};
}  // namespace

// True without a process, so that the line can still reach complain() in logWith(). isEnding() has
// to be asked first: the thread's local data and the shared logger may not be touched after that.
bool logs(LogLevel level) {
    Process* process = Process::currentOrNull();
    if (!process) return true;
    return !process->isEnding() &&
           Thread::current().local<WayToLogger>().logger.mayLog(level);  // at the end, what a logger needs may be gone
}

void logWith(LogLevel level, const LogFormat& format, std::span<const FormatArgument> arguments) {
    if (Process::currentOrNull())
        BVKLogger::sharedLogger()->logInternalFunc(format.function, format.format, arguments, level);
    else
        complain(formatWith(format.format, arguments));
}

// Logger

static std::shared_ptr<BVKLogWriter> writerTo(std::shared_ptr<NSFileHandle> handle) {
    return make<BVKFileHandleLogWriter>(std::move(handle));
}

static std::shared_ptr<BVKLogger> standardLoggerWith(std::shared_ptr<BVKLogWriter> writer) {
    return make<BVKLogger>(std::move(writer), make<BVKLogStandardFormatter>(), make<BVKLogLevelFilter>());
}

std::shared_ptr<BVKLogger> BVKLogger::standardLogger() { return standardLoggerWith(writerTo(NSFileHandle::standardOutput())); }
std::shared_ptr<BVKLogger> BVKLogger::standardLoggerWithStderr() { return standardLoggerWith(writerTo(NSFileHandle::standardError())); }

// The outer logger adds the date and the rest of the prefix; the two inner ones have the plain
// formatter and just sort by level. Their ranges, 0 to 2 and 3 to 4, don't overlap, so an Error
// line (3) is refused by the first and written by the second.
std::shared_ptr<BVKLogger> BVKLogger::standardLoggerWithStdoutAndStderr() {
    const Writer output =
        make<BVKLogger>(writerTo(NSFileHandle::standardOutput()), nullptr, BVKLogAllowedLevelFilter::filterWithMaximumLevel(2));
    const Writer errors =
        make<BVKLogger>(writerTo(NSFileHandle::standardError()), nullptr, BVKLogAllowedLevelFilter::filterWithMinimumLevel(3));
    return standardLoggerWith(make<BVKArrayCompositeLogWriter>(std::vector{output, errors}));
}

std::shared_ptr<BVKLogger> BVKLogger::standardLoggerWithPath(const std::string& path) {
    auto handle = NSFileHandle::open(path, NSFileHandle::Open::Appending, 0644);
    return handle ? standardLoggerWith(writerTo(*handle)) : nullptr;
}

// Takes no lock, since no other thread can know the logger yet.
BVKLogger::BVKLogger(Writer writer, Formatter formatter, Filter filter) {
    setParts({std::move(writer), std::move(formatter), std::move(filter)});
}

// The lock covers reading the other two parts as well as storing the new set. Otherwise a
// setFilter() at the same moment could start from the same old set, and one of the two changes
// would be lost.
void BVKLogger::setWriter(Writer writer) {
    std::lock_guard guard(lock_);
    setParts({std::move(writer), formatter(), filter()});
}

void BVKLogger::setFormatter(Formatter formatter) {
    std::lock_guard guard(lock_);
    setParts({writer(), std::move(formatter), filter()});
}

void BVKLogger::setFilter(Filter filter) {
    std::lock_guard guard(lock_);
    setParts({writer(), formatter(), std::move(filter)});
}

// Fills the gaps before publishing, so readers needn't check for null. A std::list keeps its
// elements in place as it grows, so a reader's reference to an older set stays valid. The release
// store pairs with the acquire in parts(): whoever sees the pointer sees a complete set.
void BVKLogger::setParts(Parts parts) {
    if (!parts.writer) parts.writer = writerTo(NSFileHandle::standardOutput());
    if (!parts.formatter) parts.formatter = make<BVKLogBasicFormatter>();
    if (!parts.filter) parts.filter = make<BVKLogNoFilter>();
    parts_.store(&allParts_.emplace_back(std::move(parts)), std::memory_order_release);
}

void BVKLogger::logInternalFunc(std::string_view function, std::string_view format, std::span<const FormatArgument> arguments,
                                LogLevel level) {
    // Loaded once, so that formatter, filter and writer belong to the same set even if a setter
    // runs meanwhile.
    const Parts& parts = this->parts();
    const auto line = parts.formatter->stringForFunc(function, format, arguments, level);
    if (line && parts.filter->filterAllowsMessage(*line, level)) parts.writer->logMessage(*line, level);
}

// Refuses Unknown (0), which logInternalFunc() itself would accept. The line is passed as an
// argument and not as the format, or a "%" in it would be taken for a placeholder.
void BVKLogger::logMessage(const std::string& line, LogLevel level) {
    if (level < LogLevel::Debug || level > LogLevel::Assert) return;
    const FormatArgument argument(line);
    logInternalFunc({}, "%@", {&argument, 1}, level);
}

// Writers

void BVKFileHandleLogWriter::logMessage(const std::string& line, LogLevel) {
    // Text and line break go out in one write under the mutex, so lines from several threads don't
    // mix.
    std::lock_guard guard(mutex_);
    (void)handle_->write(line + "\n");  // nobody is left to tell
}

void BVKArrayCompositeLogWriter::logMessage(const std::string& line, LogLevel level) {
    // Held until the last writer is done; otherwise two threads could reach the writers in
    // different orders.
    std::lock_guard guard(lock_);
    for (auto& writer : writers) writer->logMessage(line, level);
}

// Formatters

std::string BVKLogBasicFormatter::message(std::string_view format, std::span<const FormatArgument> arguments) {
    std::string message = formatWith(format, arguments);
    // The way through UTF-16 replaces invalid bytes: "a\xff" becomes "a" and U+FFFD.
    if (!isValidUtf8(message)) message = utf8FromUtf16(utf16FromUtf8(message));  // else the whole log couldn't be read as text
    return message;
}

std::optional<std::string> BVKLogBasicFormatter::stringForFunc(std::string_view, std::string_view format,
                                                               std::span<const FormatArgument> arguments, LogLevel) {
    return message(format, arguments);
}

// " connect " becomes "connect()", while "-[A b]" and "f(int)" stay as they are.
std::string BVKLogBasicFormatter::prettyNameForFunc(std::string_view function) const {
    std::string name = trim(function);
    if (name.empty()) return "(unknown)";
    if (!name.starts_with("-[") && !name.starts_with("+[") && !name.ends_with(")")) name += "()";
    return name;
}

BVKLogStandardFormatter::BVKLogStandardFormatter() : pname_(processName()), pid_(processId()) {
    dateFormatter_.setDateFormat(logDateFormat);
}

// The parameter is called `text` because `format` would hide the function of that name called
// below.
std::optional<std::string> BVKLogStandardFormatter::stringForFunc(std::string_view function, std::string_view text,
                                                                  std::span<const FormatArgument> arguments, LogLevel level) {
    return format("%@ %@[%d/%p] [lvl=%d] %@ %@", dateFormatter_.stringFromDate(Date::now()), pname_, pid_, Process::threadIdentity(), level,
                  prettyNameForFunc(function), message(text, arguments));
}

// Filters

void BVKLogLevelFilter::didMake() {
    // Subscribes before the first reading, so that a change in between isn't missed.
    NSNotificationCenter::defaultCenter().addObserver(this, NSUserDefaults::didChangeNotification, nullptr,
                                                      [this](auto&) { defaultsChanged(); });
    defaultsChanged();
}

// The environment variable wins whenever it is set, even to "no" against a true default. " t " is
// trimmed and raised to "T", which turns verbose logging on; "0" turns it off. A later change to
// the environment shows only when the defaults change too.
void BVKLogLevelFilter::defaultsChanged() {
    if (const auto variable = environmentVariable("BVKVerboseLogging")) {
        const std::string value = uppercaseAscii(trim(*variable));
        verboseLoggingEnabled_ = value.starts_with("Y") || value.starts_with("T") || integerFromText(value) != 0;
    } else {
        verboseLoggingEnabled_ = NSUserDefaults::standardUserDefaults().boolForKey("BVKVerboseLogging");
    }
}

bool BVKLogLevelFilter::mayAllow(LogLevel level) const {
    return level == LogLevel::Info ? verboseLoggingEnabled_.load() : level != LogLevel::Debug;
}

std::shared_ptr<BVKLogAllowedLevelFilter> BVKLogAllowedLevelFilter::filterWithAllowedLevels(const NSIndexSet& levels) {
    // The set is ordered, so its last element is the highest level: {3, 5} is refused because of
    // the 5.
    if (levels.empty() || *levels.rbegin() > size_t(LogLevel::Assert)) return nullptr;
    return make<BVKLogAllowedLevelFilter>(levels);
}

static std::shared_ptr<BVKLogAllowedLevelFilter> filterWithRange(size_t from, size_t to) {
    NSIndexSet levels;
    // The bound is 5, one above Assert, on purpose: a maximum of 5 puts 5 into the set, and
    // filterWithAllowedLevels() then answers null. It also keeps the loop short for a huge `to`. A
    // minimum of 5 gives 5 to 4, an empty set, and so null as well.
    for (size_t level = from; level <= std::min<size_t>(to, 5); ++level) levels.insert(level);
    return BVKLogAllowedLevelFilter::filterWithAllowedLevels(levels);
}

std::shared_ptr<BVKLogAllowedLevelFilter> BVKLogAllowedLevelFilter::filterWithMinimumLevel(size_t level) {
    return filterWithRange(level, size_t(LogLevel::Assert));
}
std::shared_ptr<BVKLogAllowedLevelFilter> BVKLogAllowedLevelFilter::filterWithMaximumLevel(size_t level) {
    return filterWithRange(0, level);
}

}  // namespace dulm
