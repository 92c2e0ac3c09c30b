#pragma once
#include <deque>
#include <string>
#include <vector>

#include "platform/dispatch/process.h"

namespace dulm {

/// The phone's system log. Lines go on to the machine's own log service, and the last thousand can be read back.
class SystemLog : public NSObject {
public:
    enum Priority { Emergency, Alert, Critical, ErrorPriority, Warning, Notice, Informational, Debug };
    struct Line {
        std::string sender, facility, message;
        Priority priority;
        int64_t readableBy;  // user id; -1: everybody
        Date time = Date::now();
    };
    static SystemLog& system() { return shared<SystemLog>(); }

    void write(Line line);
    std::vector<Line> lines();

private:
    Lock lock_;
    std::deque<Line> lines_;
};

/// One sender's connection to it.
class SystemLogClient {
public:
    explicit SystemLogClient(std::string facility = "") : facility_(std::move(facility)) {}
    void allowReadingBy(int64_t userId) { readableBy_ = userId; }
    void log(const std::string& message, SystemLog::Priority priority);

private:
    std::string facility_;
    int64_t readableBy_ = -1;
};

/// The platform's own plain line: standard error and the system log.
void NSLog(const std::string& message);

}  // namespace dulm
