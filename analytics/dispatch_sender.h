#pragma once
#include "analytics/tracker_model.h"

namespace dulm {

/// Where a tracker leaves its hits. Any thread may call it, and nobody waits.
class DZWDispatchSender {
public:
    virtual ~DZWDispatchSender() = default;
    virtual void queueDispatch(Dictionary hit) = 0;      // a finished one
    virtual void queueModel(DZWTrackerModel model) = 0;  // one that is yet to be built
    virtual const std::shared_ptr<DZWDataStore>& dataStore() const = 0;
};

}  // namespace dulm
