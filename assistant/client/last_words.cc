/*
 * Collects the refusals that an account's services haven't heard, sends them after the account has
 * left, and gives them back to an account that returns. lastWordsOf writes each as a short text
 * and tell turns such a text into a request; both are hooked into the shared SSOLastWords. When
 * the current account changes, its words are handed over and marked on the account as still to be
 * told.
 */
#include "assistant/client/last_words.h"

#include "accounts/current_account_manager.h"
#include "assistant/client/tarnwell_client.h"
#include "location_reporting/manager/manager_protocol.h"
#include "location_reporting/server/connection.h"
#include "messages/assistant/configuration.proto.h"
#include "sso/revocations.h"

namespace dulm {

// Those about locations name the phone, too, as in "history:7". The keychain keeps them.
constexpr const char *cards = "cards", *reporting = "reporting", *history = "history";
constexpr std::pair<const char*, JEUDecision> decisionsByWord[] = {
    {cards, JEUDecision::VeyCards}, {reporting, JEUDecision::LocationReporting}, {history, JEUDecision::LocationHistory}};

static std::vector<std::string> lastWordsOf(const std::string& userID) {
    const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(userID);
    if (!account || account->isRefused()) return {};
    const auto library = serviceForProtocol<ULRManagerProtocol>();
    std::vector<std::string> words;
    for (const auto& [word, decision] : decisionsByWord) {
        // Only a decision that is known, not yet told and a no leaves a word.
        if (!account->isKnown(decision) || !account->isUntold(decision) || account->hasAgreedTo(decision)) continue;
        if (decision == JEUDecision::VeyCards) words.push_back(word);
        if (decision == JEUDecision::VeyCards || !library) continue;
        // Without a device ID there is no phone to name, so the word is left out. For phone 7 it
        // reads "reporting:7".
        if (const auto phone = library->currentDeviceIDForSSOIdentity(account->identity())) words.push_back(format("%@:%d", word, *phone));
    }
    return words;
}

static void tell(const std::string& lastWord, const SSOIdentity::Ref& leaver, const ErrorCallback& heard) {
    const auto signer = make<SSOAuthorizationImpl>(leaver, JEUAuthService::allScopes());
    if (lastWord != cards) {
        const auto parts = split(lastWord, ":");
        // "history:7" calls switchOff with 7 and true, "reporting:7" with 7 and false.
        return ULRConnection::switchOff(int32_t(integerFromText(parts.back())), parts.front() == history, signer, heard);
    }
    const auto payload = make<HXBRequestPayload>();
    payload->configurationQuery()->setOptInToTarnwell(false);
    // With no account given, the client signs with this signer.
    make<JEUTarnwellClient>(nullptr, signer)->sendTarnwellRequestWithPayload(*payload, [heard](auto& response) {
        heard(response.error());
    });
}

/// Else the service would still give them their old yes back.
static void leaveToWhoHasComeBack() {
    const auto account = JEUAccount::currentAccount();
    if (!account) return;
    const auto say = [&](const std::string& lastWord) {
        // Compares only the beginning, as words about locations end in the phone's number. A
        // decision that has become a yes isn't marked.
        for (const auto& [word, decision] : decisionsByWord)
            if (lastWord.starts_with(word) && !account->hasAgreedTo(decision)) account->willBeTold(decision);
        account->veyPreferences();  // which tell the assistant's
    };
    serviceInstance<JEUAuthService>()->ssoService->handOverLastWords(account->identityUserID(), say);
}

void tellLastWordsOfRemovedAccounts() {
    auto& lastWords = shared<SSOLastWords>();
    lastWords.of = lastWordsOf;
    lastWords.tell = tell;
    NSNotificationCenter::defaultCenter().addObserver(&lastWords, kJEUCurrentAccountDidChange, nullptr,
                                                      [](auto&) { leaveToWhoHasComeBack(); });
}

}  // namespace dulm
