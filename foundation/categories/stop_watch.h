#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Measures laps from one start, and keeps some by name. Any thread may use it; times are in seconds.
class BXRStopWatch : public NSObject {
public:
    static BXRStopWatch& defaultStopWatch() { return shared<BXRStopWatch>(); }
    static std::shared_ptr<BXRStopWatch> stopWatch() { return make<BXRStopWatch>(); }  // runs already

    void start();       // again; the saved times stay
    double lap();       // since the start
    double lapDelta();  // since the last lap
    double lapAndSave(const std::string& name);
    double timeWithName(const std::string& name);  // the first saved one; ages for a name never saved
    void reset();                                  // forgets the saved times
    std::string description() const override;

private:
    mutable Lock lock_;
    Date startDate_ = Date::now();
    std::optional<Date> lastLap_;
    std::vector<std::pair<std::string, double>> events_;
};

}  // namespace dulm
