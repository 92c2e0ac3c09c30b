/*
 * Parses the process's arguments once into a program name and a map of switches, and keeps them in
 * a shared holder. The lock guards only the holder's pointer: a stored command line is const and
 * never replaced, so callers of Current read it without locking.
 */
#include "net/runtime/command_line.h"

#include "net/runtime/strings.h"
#include "platform/dispatch/process.h"

namespace net {

namespace {
struct Holder : dulm::NSObject {
    dulm::Lock lock;
    std::unique_ptr<const ProcessCommandLine> command_line;
};
}  // namespace

bool ProcessCommandLine::Init(const std::vector<std::string>& arguments) {
    Holder& holder = dulm::shared<Holder>();
    std::lock_guard guard(holder.lock);
    if (holder.command_line) return false;
    auto command_line = std::make_unique<ProcessCommandLine>();
    if (!arguments.empty()) TrimAsciiWhitespace(arguments[0], kTrimAll, command_line->program_);
    for (size_t i = 1; i < arguments.size() && arguments[i].starts_with("--"); ++i) {
        // For "--a=b" equals is 3 and value 4, giving "a" and "b". For "--a" both are clamped to
        // 3, so the value is empty. A repeated switch keeps its last value.
        const size_t equals = std::min(arguments[i].find('='), arguments[i].size());
        const size_t value = std::min(equals + 1, arguments[i].size());
        command_line->switches_[arguments[i].substr(2, equals - 2)] = arguments[i].substr(value);
    }
    holder.command_line = std::move(command_line);
    return true;
}

const ProcessCommandLine* ProcessCommandLine::Current() {
    Holder& holder = dulm::shared<Holder>();
    std::lock_guard guard(holder.lock);
    return holder.command_line.get();
}

std::string ProcessCommandLine::SwitchValue(std::string_view name) const {
    const auto found = switches_.find(name);
    return found == switches_.end() ? "" : found->second;
}

std::string ProcessCommandLine::SwitchValueIfAscii(std::string_view name) const {
    const std::string value = SwitchValue(name);
    return IsAsciiText(value) ? value : "";
}

}  // namespace net
