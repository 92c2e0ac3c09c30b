/*
 * Writes the file that describes a minidump and reads such files back into a dictionary. Writing
 * goes from writeFile through writeRecords to writeRecord, which share the open descriptor in
 * file_ and use fixed buffers. Reading takes a key line and a length line, then exactly that many
 * bytes, so values may contain line breaks.
 */
#include "feedback/crash/report_config.h"

#include <fcntl.h>
#include <unistd.h>

#include <charconv>

#include "feedback/crash/keys.h"
#include "platform/base/result.h"
#include "platform/base/text.h"

namespace dulm::quemba_shunwick {

namespace {
class DecimalDigits {
public:
    explicit DecimalDigits(uint64_t number) : end_(std::to_chars(digits_, std::end(digits_), number).ptr) {}
    std::string_view text() const { return {digits_, end_}; }

private:
    // Exactly enough for the largest 64-bit number, 18446744073709551615. There is no room for a
    // NUL, so text gives the length along with the digits.
    char digits_[20];
    const char* end_;
};
}  // namespace

bool ReportConfigWriter::writeFile(const char* directory, const char* minidumpId, const FixedStringTable& table, Moment moment) {
    // Clearing the path first keeps it NUL-terminated, as the copies below leave its last byte
    // alone.
    path_.fill('\0');
    size_t length = 0;
    for (const std::string_view piece : {directory ? directory : "/tmp", "/", reportConfigPrefix, "XXXXXX"})
        length += piece.copy(&path_[length], path_.size() - 1 - length);
    // Replaces the six X's with a unique ending. If a long directory has pushed them out of the
    // buffer, this fails and nothing is written.
    file_ = mkostemp(path_.data(), O_CLOEXEC);
    if (file_ < 0) return false;
    const bool isWhole = writeRecords(directory ? directory : "", minidumpId, table, moment);
    close(std::exchange(file_, -1));
    return isWhole;
}

bool ReportConfigWriter::writeRecords(const char* directory, const char* minidumpId, const FixedStringTable& table, Moment moment) {
    if (!writeRecord(shunwick_keys::minidumpDirectory, directory) || !writeRecord(shunwick_keys::minidumpId, minidumpId)) return false;
    for (const auto& entry : table.entries())
        if (entry.isUsed() && !writeRecord(entry.key.data(), entry.value.data())) return false;
    // The time since the start is written in milliseconds, 2 seconds as 2000, and only if the
    // table knows a start time. The crash time below stays in seconds.
    if (table.get(shunwick_keys::processStartTime) && !writeRecord(shunwick_keys::processUpTime, uint64_t(moment.upSeconds) * 1000))
        return false;
    return writeRecord(shunwick_keys::processCrashTime, uint64_t(moment.since1970));
}

bool ReportConfigWriter::writeRecord(std::string_view key, std::string_view value) {
    const DecimalDigits length(value.size());
    const std::string_view pieces[] = {key, "\n", length.text(), "\n", value, "\n"};
    // A partial write counts as a failure, and the pieces after it aren't tried.
    return std::all_of(std::begin(pieces), std::end(pieces),
                       [&](std::string_view piece) { return ::write(file_, piece.data(), piece.size()) == ssize_t(piece.size()); });
}

// The temporary with the digits lives until the call has returned, so the view into it stays
// valid.
bool ReportConfigWriter::writeRecord(std::string_view key, uint64_t number) { return writeRecord(key, DecimalDigits(number).text()); }

/// The next line that isn't empty.
static std::string_view takeConfigLine(std::string_view& rest) {
    // This also skips the line break that follows a value, which the value's length doesn't count.
    rest.remove_prefix(std::min(rest.find_first_not_of('\n'), rest.size()));
    const std::string_view line = rest.substr(0, rest.find('\n'));
    // Takes just one line break, so a value that begins with one keeps it. The minimum covers a
    // last line without a break.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (std::any_of(line.begin(), line.end(), [](char byte) { return uint8_t(byte) > 127; }))
        throw NSException(NSException::parseError, "A key or a length of a crash report's configuration isn't ASCII.");
    return line;
}

Dictionary reportConfigFromBytes(std::string_view bytes) {
    Dictionary config;
    for (std::string_view key; !(key = takeConfigLine(bytes)).empty();) {
        const std::string_view lengthLine = takeConfigLine(bytes);
        const int64_t length = integerFromText(lengthLine);
        // The records read so far are kept when the rest is cut off: a length of 2000000000 with 2
        // bytes left ends the loop here.
        if (lengthLine.empty() || length < 0 || uint64_t(length) > bytes.size()) break;
        const std::string value(bytes.substr(0, size_t(length)));
        bytes.remove_prefix(value.size());
        // If a key comes twice, the later value wins.
        config[std::string(key)] = isValidUtf8(value) ? Value(value) : Value(Data(value));
    }
    return config;
}

}  // namespace dulm::quemba_shunwick
