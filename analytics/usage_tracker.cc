/*
 * Collects marks in one shared string, in order of use and with repeats.
 */
#include "analytics/usage_tracker.h"

#include "platform/dispatch/process.h"

namespace dulm::DZWUsageTracker {

struct Record : NSObject {
    Lock lock;
    std::string marks;
};

void trackAction(DZWUsage action) {
    auto& record = shared<Record>();
    std::lock_guard guard(record.lock);
    record.marks += char(action);
}

std::string getUsageSequence() {
    auto& record = shared<Record>();
    std::lock_guard guard(record.lock);
    // Read and emptied under one lock, so a mark noted meanwhile goes into the next sequence.
    const std::string marks = std::exchange(record.marks, "");
    return marks.empty() ? "" : "." + marks;
}

}  // namespace dulm::DZWUsageTracker
