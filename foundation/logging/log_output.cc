/*
 * Formats log lines and takes them to standard error, the system's log and a log file. The
 * application's formatter puts date, process and level letter before the message, and the console
 * writer takes them off again by a regular expression for the system's log, so that format and
 * pattern must change together. The file writer appends under a lock, tries to open its file again
 * while it has none, and cuts a file that has grown too long down to its end.
 */
#include "foundation/logging/log_output.h"

#include "foundation/config/file_paths.h"
#include "platform/base/text.h"
#include "platform/system/process_info.h"
#include "platform/text/regular_expression.h"

namespace dulm {

// Formatters

namespace {
/// The date at the head of a line. Lines come in bursts, so the last one is kept.
class LineDate : public NSObject {
public:
    LineDate() { formatter_.setDateFormat(logDateFormat); }
    std::string now() {
        const Date now = Date::now();
        const auto millisecond = int64_t(std::floor(now.since1970() * 1000));
        // Guards the formatter as well as the kept text. Threads may arrive here in another order
        // than they read the clock, so the test below is for a different millisecond, not a later
        // one.
        std::lock_guard guard(mutex_);
        if (millisecond != millisecond_) text_ = formatter_.stringFromDate(now);
        millisecond_ = millisecond;
        return text_;
    }

private:
    std::mutex mutex_;
    NSDateFormatter formatter_;
    // Differs from any real time, so the first call fills the text.
    int64_t millisecond_ = INT64_MIN;
    std::string text_;
};
}  // namespace

std::optional<std::string> BXRLogFormatter::stringForFunc(std::string_view function, std::string_view text,
                                                          std::span<const FormatArgument> arguments, LogLevel level) {
    // The level is the index: Error is 3 and gives E. A number outside the enumeration, a negative
    // one included, becomes a question mark.
    constexpr std::string_view letters = "?DIEA";
    const char letter = letters[size_t(level) < letters.size() ? size_t(level) : 0];
    const std::string name = level == LogLevel::Error ? "" : prettyNameForFunc(function) + " ";
    // The process id is padded on the right to five places, so 1234 becomes "[1234 ]"; the pattern
    // in replaceDecorated() allows for these blanks.
    return format("%@ %@[%-5d] %c %@%@", shared<LineDate>().now(), processName(), processId(), letter, name, message(text, arguments));
}

std::string BXRLogFormatter::prettyNameForFunc(std::string_view function) const {
    // "__23-[A b]_block_invoke3" becomes "-[A b]^3". A name that doesn't fit comes through
    // unchanged, and the base class treats it like any other.
    static const NSRegularExpression block("^__\\d+(.*)_block_invoke(\\d*)$");
    if (!function.starts_with("__")) return BVKLogBasicFormatter::prettyNameForFunc(function);
    return BVKLogBasicFormatter::prettyNameForFunc(block.stringByReplacingMatchesInString(function, "$1^$2"));
}

static std::string replaceDecorated(const std::string& line, const char* with) {
    // A question mark or an A isn't among the letters, and the dot stops at a line break, so such
    // lines don't match. Without a match the line is returned whole, also to a caller who asked
    // for the level letter.
    static const NSRegularExpression decorated("^\\d{4}-\\d{2}-\\d{2} \\d{2}:\\d{2}:\\d{2}\\.\\d{3} \\w+\\[\\d+\\s*\\] ([DIE]) (.*)$");
    return decorated.stringByReplacingMatchesInString(line, with);
}

std::string BXRLogFormatter::undecoratedMessage(const std::string& line) { return replaceDecorated(line, "$2"); }
std::string BXRLogFormatter::logLevelIndicatorForMessage(const std::string& line) { return replaceDecorated(line, "$1"); }

std::optional<std::string> BXRConciseLogFormatter::stringForFunc(std::string_view function, std::string_view text,
                                                                 std::span<const FormatArgument> arguments, LogLevel) {
    const std::string line =
        format("%@ %@ %@", dateFormatter_.stringFromDate(Date::now()), function.empty() ? "(no func)" : function, message(text, arguments));
    if (isMainThread()) return line;
    const Thread& thread = Thread::current();
    return format("[%@] %@", thread.name.empty() ? std::to_string(thread.hash()) : thread.name, line);
}

std::optional<std::string> BVKLogASLFormatter::stringForFunc(std::string_view function, std::string_view text,
                                                             std::span<const FormatArgument> arguments, LogLevel) {
    return prettyNameForFunc(function) + " " + message(text, arguments);
}

// Console

void BXRConsoleWriter::didMake() {
    // Takes over the present state of each switch and then follows it, so that it doesn't matter
    // whether a switch is flipped before or after the writer is made.
    for (auto& component : BXRLogComponent::components()) {
        updateGredWordsForLogComponent(*component);
        component->logToConsole.watch(this,
                                      [this, component = component.get()](bool, bool) { updateGredWordsForLogComponent(*component); });
    }
}

void BXRConsoleWriter::updateGredWordsForLogComponent(const BXRLogComponent& component) {
    // Switches change on the main thread while other threads are searching the set for their
    // lines.
    std::lock_guard guard(mutex_);
    if (component.logToConsole)
        gredWords_.erase(component.hashTag);
    else
        gredWords_.insert(component.hashTag);
}

bool BXRConsoleWriter::isSilenced(const std::string& line) {
    std::lock_guard guard(mutex_);
    return std::any_of(gredWords_.begin(), gredWords_.end(), [&](auto& tag) { return line.find(tag) != std::string::npos; });
}

void BXRConsoleWriter::logMessage(const std::string& line, LogLevel level) {
    if (isSilenced(line)) return;
    stderrWriter_->logMessage(line, level);
    aslWriter_->logMessage(BXRLogFormatter::undecoratedMessage(line), level);
}

// File

constexpr uint64_t longestLogFile = 1'024'000, keptOfLogFile = 102'400;  // the program may run for weeks

std::string BXRLogFileWriter::absolutePathForLogBasename(const std::string& basename) {
    return BXRFilePaths::filePaths().libraryPathWithName(basename);
}

BXRLogFileWriter::BXRLogFileWriter(LogLevel minimumLevel, const std::string& basename)
    : minimumLevel_(minimumLevel), path_(absolutePathForLogBasename(basename)) {
    open();
}

// Tries the existing file first, so that earlier lines survive. Otherwise it removes what is at
// the path, such as a folder, and creates a new file, unless the error is one that says nothing
// against the file itself. After a failure the handle stays null, and the next line to be logged
// tries again.
void BXRLogFileWriter::open() {
    auto opened = NSFileHandle::open(path_, NSFileHandle::Open::Updating);
    if (!opened) {
        auto& files = NSFileManager::defaultManager();
        if (opened.error().code() == NSFileManager::WriteUnknown && !files.isFolder(path_)) return;  // no fault of the file's
        (void)files.remove(path_);
        opened = NSFileHandle::open(path_, NSFileHandle::Open::UpdatingOrNew);
    }
    // The handle is kept only once it stands at the end; writing from the start would overwrite
    // the lines of earlier launches.
    if (!opened || !(*opened)->seekToEnd()) return;
    fileHandle_ = *opened;
}

void BXRLogFileWriter::logMessage(const std::string& line, LogLevel level) {
    if (level < minimumLevel_) return;
    std::lock_guard guard(mutex_);
    if (!fileHandle_) open();
    if (!fileHandle_) return;
    (void)fileHandle_->write(line + "\n");
    // The position is at the end after a write, so it tells the length. Cutting to a tenth of the
    // limit leaves room for some 920,000 bytes before the next cut; cutting just below the limit
    // would rewrite the file at nearly every line.
    if (const auto length = fileHandle_->offset(); length && *length > longestLogFile) cut(keptOfLogFile);
}

/// The end of the file, or all of it for size 0. Leaves the position at the end.
static Result<Data> readTail(NSFileHandle& file, uint64_t size) {
    const auto length = file.seekToEnd();
    if (!length) return length.error();
    // For size 4 in a file of 22 bytes, reading starts at 18. A size as large as the file, or
    // larger, reads from 0.
    if (auto moved = file.seek(size > 0 && size < *length ? *length - size : 0); !moved) return moved.error();
    auto data = file.read();
    (void)file.seekToEnd();
    return data;
}

void BXRLogFileWriter::truncateLogToSize(uint64_t size) {
    std::lock_guard guard(mutex_);
    if (fileHandle_) cut(size);
}

// The caller holds the lock and has checked the handle: logMessage() calls this with the mutex
// taken, so locking here would deadlock.
void BXRLogFileWriter::cut(uint64_t size) {
    const auto length = fileHandle_->seekToEnd();
    if (!length || size >= *length) return;
    Data kept;
    // To readTail() a size of 0 means everything, but here it means nothing, so that case must not
    // reach it.
    if (size > 0) {
        auto tail = readTail(*fileHandle_, size);
        if (!tail) return;  // better too long than lost
        kept = *tail;
    }
    // If the file can't be emptied, nothing is written, or its end would stand in it twice.
    if (fileHandle_->truncate(0)) (void)fileHandle_->write(kept);
}

std::optional<Data> BXRLogFileWriter::tailData(uint64_t size) {
    std::lock_guard guard(mutex_);
    if (!fileHandle_) return std::nullopt;
    auto tail = readTail(*fileHandle_, size);
    if (!tail) return std::nullopt;
    return *tail;
}

std::optional<std::string> BXRLogFileWriter::logContentsWithMaxSize(uint64_t size) {
    const auto tail = tailData(size);
    if (!tail) return std::nullopt;
    // A cut, now or earlier, may have fallen inside a character; so may the end of a line that a full disk took in part.
    std::string_view text = tail->view();
    // Bytes of the form 10xxxxxx continue a UTF-8 character. A character has at most four bytes,
    // so a cut leaves at most three of them in front.
    for (int i = 0; i < 3 && !text.empty() && (uint8_t(text.front()) & 0xc0) == 0x80; ++i) text.remove_prefix(1);
    // The way through UTF-16 puts a replacement character where a broken one stands within the
    // text, so the result is valid UTF-8.
    return utf8FromUtf16(utf16FromUtf8(text));
}

// System log

BVKLogASLWriter::BVKLogASLWriter(std::string facility) : client_(std::move(facility)) { client_.allowReadingBy(userId()); }

void BVKLogASLWriter::logMessage(const std::string& line, LogLevel level) {
    const auto priority = [&] {
        switch (level) {
            case LogLevel::Unknown:
            case LogLevel::Debug:
            case LogLevel::Info:
                return SystemLog::Notice;
            case LogLevel::Error:
                return SystemLog::ErrorPriority;
            case LogLevel::Assert:
                return SystemLog::Alert;
        }
        // Reached only by a number outside the enumeration, since the switch covers every named
        // level.
        return SystemLog::Informational;
    }();
    client_.log(line, priority);
}

std::shared_ptr<BVKLogger> standardLoggerWithASL() {
    return make<BVKLogger>(make<BVKLogASLWriter>(), make<BVKLogASLFormatter>(), make<BVKLogLevelFilter>());
}

}  // namespace dulm
