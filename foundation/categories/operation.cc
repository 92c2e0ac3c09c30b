#include "foundation/categories/operation.h"

#include "platform/base/format.h"

namespace dulm {

void NSOperation::start() {
    Progress waiting = Waiting;
    if (!progress_.compare_exchange_strong(waiting, Running)) return;
    const auto alive = strong(this);
    if (!cancelled_) main();
    progress_ = Done;
}

std::string NSOperation::status() const {
    return isCancelled() ? "Cancelled" : isExecuting() ? "Executing" : isFinished() ? "Complete" : "Pending";
}

std::string NSOperation::description() const {
    return format("<%@: %p, name: %@, status: %@>", isa(), static_cast<const void*>(this), jeu_name, status());
}

}  // namespace dulm
