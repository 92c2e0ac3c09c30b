#pragma once
#include "accounts/account.h"
#include "platform/base/retry.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// The way to a service that keeps what users decide. On the main thread.
class JEUDecisionMessenger {
public:
    virtual ~JEUDecisionMessenger() = default;
    /// Whether that is for this service to hear, and can be told now. Who had to say no for a while calls `tellSoon`.
    virtual bool canTell(const JEUAccount& account, JEUDecision decision) = 0;
    /// Tells them as they stand, signed for the account, whoever has the phone. More than one are all a yes.
    virtual void tell(const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions, ErrorCallback completion) = 0;
};

/// Has the services told what users have decided, until they have heard it, also after a kill: of everybody who is signed in, whoever has
/// the phone. A later word takes the place of one that is being told. Lives on the main thread.
class JEUUntoldDecisions : public NSObject {
public:
    static JEUUntoldDecisions& all() { return shared<JEUUntoldDecisions>(); }
    void add(const std::shared_ptr<JEUDecisionMessenger>& messenger);  // held weakly
    void tellSoon();

private:
    void didMake() override;
    void tell();
    void tellBy(JEUDecisionMessenger& messenger, const JEUAccount::Ref& account);
    void tellBy(JEUDecisionMessenger& messenger, const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions);
    bool isToTell(const JEUAccount& account, JEUDecision decision) const;

    std::vector<std::weak_ptr<JEUDecisionMessenger>> messengers_;
    std::map<std::pair<std::string, JEUDecision>, std::shared_ptr<bool>> beingTold_;  // the last words, by user ID
    bool tellsSoon_ = false;
    Retry retry_{Retry::service}, diskRetry_{Retry::disk};
};

}  // namespace dulm
