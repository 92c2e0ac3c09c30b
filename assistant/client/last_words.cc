#include "assistant/client/last_words.h"

#include "accounts/current_account_manager.h"
#include "assistant/client/tarnwell_client.h"
#include "location_reporting/manager/manager_protocol.h"
#include "location_reporting/server/connection.h"
#include "sso/revocations.h"

namespace dulm {

static std::vector<SSOLastWords::Word> lastWordsOf(const SSOIdentity::Ref& leaver) {
    const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(leaver->userID());
    if (!account || account->isRefused()) return {};
    const auto hasToSayNo = [&](JEUDecision decision) { return account->isUntold(decision) && !account->hasAgreedTo(decision); };
    const auto signer = make<SSOAuthorizationImpl>(leaver, JEUAuthService::allScopes());
    std::vector<SSOLastWords::Word> words;
    if (hasToSayNo(JEUDecision::VeyCards))
        words.push_back([signer](const ErrorCallback& heard) {
            const auto payload = make<HXBRequestPayload>();
            payload->configurationQuery()->setOptInToTarnwell(false);
            make<JEUTarnwellClient>(nullptr, signer)->sendTarnwellRequestWithPayload(*payload, [heard](auto& response) {
                heard(response.error());
            });
        });

    const bool endsHistory = hasToSayNo(JEUDecision::LocationHistory);
    const auto library = serviceForProtocol<ULRManagerProtocol>();
    if (!library || (!endsHistory && !hasToSayNo(JEUDecision::LocationReporting))) return words;
    if (const auto deviceID = library->currentDeviceIDForSSOIdentity(account->identity()))
        words.push_back([signer, endsHistory, deviceID = *deviceID](const ErrorCallback& heard) {
            ULRConnection::switchOff(deviceID, endsHistory, signer, heard);
        });
    return words;
}

void tellLastWordsOfRemovedAccounts() { shared<SSOLastWords>().of = lastWordsOf; }

}  // namespace dulm
