#pragma once
#include "platform/base/text.h"
#include "tag_manager/base/log.h"

namespace dulm {

/// Keeps the tag manager's lines, of all levels, as "error: …".
class RecordedTagLog : public NSObject, public TAGLogger {
public:
    /// The logger of this process from now on.
    static std::shared_ptr<RecordedTagLog> install() {
        const auto log = make<RecordedTagLog>();
        TAGLog::setLogger(log);
        return log;
    }

    /// How many lines hold the text.
    int count(std::string_view text) const {
        std::lock_guard guard(mutex_);
        return int(std::count_if(lines_.begin(), lines_.end(), [&](const auto& line) { return line.find(text) != line.npos; }));
    }

    /// All lines since the last call, one below the other.
    std::string take() {
        std::lock_guard guard(mutex_);
        return join(std::exchange(lines_, {}), "\n");
    }

    void error(const std::string& message) override { add("error: " + message); }
    void warning(const std::string& message) override { add("warning: " + message); }
    void info(const std::string& message) override { add("info: " + message); }
    void debug(const std::string& message) override { add("debug: " + message); }
    void verbose(const std::string& message) override { add("verbose: " + message); }
    void setLogLevel(int32_t) override {}
    int32_t logLevel() const override { return Verbose; }

private:
    void add(std::string line) {
        std::lock_guard guard(mutex_);
        lines_.push_back(std::move(line));
    }

    mutable std::mutex mutex_;
    std::vector<std::string> lines_;
};

}  // namespace dulm
