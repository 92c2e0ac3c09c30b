#pragma once
#include "accounts/account.h"
#include "assistant/client/vey_error.h"
#include "messages/assistant/payload.proto.h"

namespace dulm {

/// Asks the assistant's server, for one account:
///
///     auto payload = make<HXBRequestPayload>();
///     payload->tvLineupQuery()->setZipcode("8001");
///     make<JEUTarnwellClient>()->sendTarnwellRequestWithPayload(*payload, [](auto& response) { … });
///
/// It adds how things stand with the phone, and takes along the changes to the account's settings that wait to be saved. A request goes
/// on without its client, and is tried once. Lives on the main thread.
class JEUTarnwellClient : public NSObject {
public:
    using Response = Result<std::shared_ptr<HXBResponsePayload>>;  // the error is of `kJEUVeyErrorDomain`
    using Completion = std::function<void(const Response&)>;

    /// Without an account, the signer is for somebody whose account has left this phone.
    explicit JEUTarnwellClient(JEUAccount::Ref account = JEUAccount::currentAccount(), JEUAccount::Authorizer signer = nullptr)
        : account_(std::move(account)), signer_(std::move(signer)) {}

    /// Always answers later. Only an opt-in or -out can be told for an account that isn't the current one, and the end of pushes asked for
    /// it, or for none.
    void sendTarnwellRequestWithPayload(const HXBRequestPayload& payload, Completion completion);

private:
    JEUAccount::Authorizer authorizerFor(const HXBRequestPayload& payload) const;
    void addSensorSignals(HXBRequestPayload& payload) const;
    void addClientDescription(HXBRequestPayload& payload) const;

    const JEUAccount::Ref account_;
    const JEUAccount::Authorizer signer_;
};

}  // namespace dulm
