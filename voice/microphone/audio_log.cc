/*
 * Keeps two kinds of log: a running debug text in memory, cut to a maximum size, and a record of
 * one utterance. The record gathers lines and named streams until commit() writes each stream to a
 * file of its own; later additions are ignored. File numbers go round, so new records replace the
 * oldest.
 */
#include "voice/microphone/audio_log.h"

#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* kPNTAudioLogNumberKey = "kPNTAudioLogNumberKey";
constexpr int64_t keptAudioLogs = 30;

void PNTAudioDebugLog::logWithFile(std::string_view file, int line, const char* function, const std::string& message) {
    // Without a slash rfind gives npos, and adding 1 makes that 0: the whole name is kept.
    const std::string name(file.substr(file.rfind('/') + 1));
    std::lock_guard guard(lock_);
    log_ += format("%@ %s:%d (%s): %@\n", dateFormatter_.stringFromDate(Date::now()), name, line, function, message);
    // A negative limit counts as 0. The oldest bytes go first, wherever that cuts a line: 130
    // bytes with a limit of 100 lose their first 30.
    const auto most = size_t(std::max(maxBytes.load(), 0));
    if (log_.size() > most) log_.erase(0, log_.size() - most);
}

std::string PNTAudioDebugLog::log() {
    std::lock_guard guard(lock_);
    return log_;
}

void PNTAudioDebugLog::clearLog() {
    std::lock_guard guard(lock_);
    log_.clear();
}

// One utterance

namespace {

struct AudioLogCounter : NSObject {
    Lock lock;
};

}  // namespace

int32_t PNTAudioLog::nextLogNumber() {
    // Reading and advancing the counter must be one step, or two logs could get the same number.
    // Numbers run from 0 to 29, then start at 0 again.
    std::lock_guard guard(shared<AudioLogCounter>().lock);
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const int64_t number = std::abs(defaults.integerForKey(kPNTAudioLogNumberKey) % keptAudioLogs);
    defaults.setObject((number + 1) % keptAudioLogs, kPNTAudioLogNumberKey);
    return int32_t(number);
}

void PNTAudioLog::resetCounter() {
    std::lock_guard guard(shared<AudioLogCounter>().lock);
    NSUserDefaults::standardUserDefaults().setObject(0, kPNTAudioLogNumberKey);
}

PNTAudioLog::PNTAudioLog(std::string directory) : directory_(std::move(directory)) {
    dateFormatter_.setDateFormat(NSDateFormatter::dateFormatFromTemplate("HH:mm:ss.SSS"));
}

void PNTAudioLog::appendLine(const std::string& message) {
    if (!isCommitted_) metadata_.push_back(dateFormatter_.stringFromDate(Date::now()) + " " + message);
}

void PNTAudioLog::setAudioData(const Data& data) {
    if (!isCommitted_) streams_[audioKey] = data.string();
}

void PNTAudioLog::appendData(const Data& data, const std::string& withKey) {
    if (!isCommitted_) streams_[withKey] += data.view();
}

void PNTAudioLog::commit() {
    const int32_t number = nextLogNumber();
    if (std::exchange(isCommitted_, true)) return;
    std::string lines;
    for (auto& line : std::exchange(metadata_, {})) lines += (lines.empty() ? "(\n    \"" : ",\n    \"") + line + '"';
    streams_["metadata"] = lines.empty() ? "(\n)" : lines + "\n)";
    // Creates an empty entry if no audio came, so that its file is written all the same.
    streams_[audioKey];
    // Number 7 puts the metadata into "07_metadata.log".
    for (auto& [name, bytes] : std::exchange(streams_, {}))
        (void)NSFileManager::defaultManager().write(Data(std::move(bytes)), directory_ + format("/%02d_%@.log", number, name));
}

}  // namespace dulm
