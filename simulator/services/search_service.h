#pragma once
#include "messages/actions/action_v2.proto.h"
#include "simulator/services/service.h"

namespace dulm::services {

/// What the search's host does besides searching: greets its visitor, names the user's domain, takes confirmed actions, and hears of pages
/// that haven't loaded. It knows its users by their cookie.
class SearchService : public Service {
public:
    static constexpr const char* confirmationPath = "/actions/confirm";
    explicit SearchService(Services& all);

    std::string searchAuthority;  // what it names as the domain
    struct Confirmation {
        std::string user;  // the address
        std::shared_ptr<OBRActionV2> action;
        std::string timeZone;
    };
    std::vector<Confirmation> confirmations;

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // how many "checks" there were, and the labels of the "reminders"

private:
    ServerAnswer homePage(const Request& request);
    ServerAnswer checkDomain(const Request& request);
    ServerAnswer confirm(const Request& request);

    int checks_ = 0;
};

}  // namespace dulm::services
