#pragma once
#include "location_reporting/runtime/clocks.h"

namespace dulm {

/// One kind of work that the manager does for its accounts unasked. It is under way once at most for each, and rests for a minute when it
/// is over: its end makes the manager look at the account again, which would otherwise begin the same work without a pause. Its owner's
/// lock guards it.
class ULRAccountWork {
public:
    bool isUnderWay(const std::string& userID) const {
        const auto found = works_.find(userID);
        return found != works_.end() && found->second.isUnderWay;
    }
    double restOf(const std::string& userID) const {  // seconds; 0 or less when it is over
        const auto found = works_.find(userID);
        return found == works_.end() ? 0 : found->second.restsUntil - ULRSystemUptime();
    }
    void began(const std::string& userID) { works_[userID].isUnderWay = true; }
    void ended(const std::string& userID) { works_[userID] = {false, ULRSystemUptime() + 60}; }

private:
    struct Work {
        bool isUnderWay = false;
        double restsUntil = 0;
    };
    std::map<std::string, Work> works_;
};

}  // namespace dulm
