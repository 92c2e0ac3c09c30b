#pragma once
#include "messages/assistant/configuration.proto.h"
#include "messages/assistant/location.proto.h"
#include "messages/assistant/payload.proto.h"
#include "simulator/services/service.h"
#include "simulator/services/users.h"

namespace dulm::services {

/// Keeps each user's settings of the assistant, with home and work, once the user has opted in; and knows a few places, teams and TV
/// line-ups. It has no cards.
class AssistantService : public Service {
public:
    explicit AssistantService(Services& all) : Service(all, "assistant") {}
    static constexpr int32_t unknownAction = 2, unknownPlace = 3;  // the answers' error codes

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    /// By user's ID: "isOptedIn", "settings", "teams", "stocks", "providers", "lineup", "home" and "work". And how many "endedPushes".
    bool isOptedIn(const User& user) { return accounts_[user.id].isOptedIn; }
    Value report() const override;
    Value kept() const override;  // all that users have said
    void restore(const Value& kept) override;

    // As on another of the user's devices
    void optIn(const User& user, bool optsIn);
    void change(const User& user, const HXBTarnwellConfiguration& changes);

private:
    struct Account {
        bool isOptedIn = false;
        std::shared_ptr<HXBTarnwellConfiguration> configuration = firstSettings();
        std::map<HXBLocation_Alias, std::string> places;
    };
    static std::shared_ptr<HXBTarnwellConfiguration> firstSettings();
    int32_t answerSettings(const User& user, const HXBRequestPayload& asked, HXBResponsePayload& answer);

    std::map<std::string, Account> accounts_;  // that have ever asked
    int endedPushes_ = 0;
};

}  // namespace dulm::services
