#pragma once
#include "messages/sign_in_approval/kibrona_full.proto.h"
#include "simulator/services/sealing.h"
#include "simulator/services/service.h"
#include "simulator/services/users.h"

namespace dulm::services {

/// Enrols phones as a second factor, holds the sign-ins that wait for approval, and hears the answers. A key that it doesn't know is a 404.
class ApprovalService : public Service {
public:
    explicit ApprovalService(Services& all) : Service(all, "approval") {}

    struct Enrollment {
        std::string userID, masterKey;
        sealing::CurveKey deviceKey;
        std::shared_ptr<THZVHzvDeviceInfo> device;
        int64_t reason;
    };
    // The oldest first.
    std::vector<Enrollment> enrollments;
    std::vector<std::shared_ptr<VOBTxSyncRequest>> syncs;
    std::vector<std::shared_ptr<VOBTxLedger>> replies;

    // What happens elsewhere, to a user who is enrolled. Each answers the push that tells the phone.
    Dictionary askForApproval(const User& user, std::shared_ptr<VOBTxRequest> request);
    Dictionary cancel(const User& user, const Data& beginningOfId);

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report() const override;  // how many "enrollments", "syncs" and "replies" there were

private:
    struct Session {
        std::string userID;
        sealing::CurveKey key;
        int64_t reason;
    };
    ServerAnswer setup(const User& user, const Value& json);
    ServerAnswer finish(const User& user, const Value& json);
    ServerAnswer sync(const User& user, const Value& json);
    ServerAnswer reply(const User& user, const Value& json);
    /// With the enrolment whose keys open it; null when none does.
    std::pair<const Enrollment*, Data> opened(const User& user, const Value& text, THZVType type) const;
    const Enrollment& newestOf(const User& user) const;
    void withdraw(const User& user, const Data& beginningOfId);

    std::map<Data, Session> sessions_;
    std::map<std::string, std::vector<std::shared_ptr<VOBTxRequest>>> pending_;  // by user
};

}  // namespace dulm::services
