#pragma once
#include "location_reporting/runtime/clocks.h"
#include "location_reporting/runtime/operation_queue.h"

namespace dulm {

/// One kind of work that the manager does for its accounts unasked. It is under way once at most for each, and rests for a minute when it
/// is over: its end makes the manager look at the account again, which would otherwise begin the same work without a pause. Its owner's
/// lock guards it.
class ULRAccountWork {
public:
    bool isUnderWay(const std::string& userID) const {
        const auto found = works_.find(userID);
        return found != works_.end() && found->second.operation && !found->second.operation->isFinished();
    }
    double restOf(const std::string& userID) const {  // seconds; 0 or less when it is over
        const auto found = works_.find(userID);
        return found == works_.end() ? 0 : found->second.restsUntil - ULRSystemUptime();
    }
    void began(const std::string& userID, const std::shared_ptr<ULROperation>& operation) { works_[userID].operation = operation; }
    void ended(const std::string& userID) { works_[userID].restsUntil = ULRSystemUptime() + 60; }

private:
    struct Work {
        std::shared_ptr<ULROperation> operation;  // which may also end by running out of time
        double restsUntil = 0;
    };
    std::map<std::string, Work> works_;
};

}  // namespace dulm
