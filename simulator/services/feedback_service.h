#pragma once
#include "messages/feedback/mobile_common.proto.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// Takes users' feedback. Refuses a report that lacks a required field or whose screenshot is no picture.
class FeedbackService : public Service {
public:
    explicit FeedbackService(Services& all) : Service(all, "feedback") {}

    std::vector<std::shared_ptr<UFMMobileBugReport>> reports;

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // "reports": of each its description and e-mail, and the sizes of log, screenshot and files
};

}  // namespace dulm::services
