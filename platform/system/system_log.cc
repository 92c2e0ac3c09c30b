/*
 * Passes each line to the machine's syslog and keeps the latest in memory, where lines() copies
 * them out under the lock.
 */
#include "platform/system/system_log.h"

#include <syslog.h>

#include <cstdio>

#include "platform/base/terminal.h"
#include "platform/system/process_info.h"

namespace dulm {

constexpr size_t mostLines = 1000;

void SystemLog::write(Line line) {
    ::syslog(LOG_USER | int(line.priority), "%s", line.message.c_str());
    std::lock_guard guard(lock_);
    lines_.push_back(std::move(line));
    if (lines_.size() > mostLines) lines_.pop_front();
}

std::vector<SystemLog::Line> SystemLog::lines() {
    std::lock_guard guard(lock_);
    return {lines_.begin(), lines_.end()};
}

void SystemLogClient::log(const std::string& message, SystemLog::Priority priority) {
    SystemLog::system().write({processName(), facility_, message, priority, readableBy_});
}

void NSLog(const std::string& message) {
    // Only the copy for standard error goes through forTerminal; the system log gets the message
    // unchanged.
    std::fprintf(stderr, "%s\n", forTerminal(message).c_str());
    SystemLogClient().log(message, SystemLog::Notice);
}

}  // namespace dulm
