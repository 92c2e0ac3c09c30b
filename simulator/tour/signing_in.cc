#include "simulator/person/signing_in.h"

#include "accounts/current_account_manager.h"
#include "foundation/config/hosts.h"
#include "platform/storage/json.h"
#include "platform/ui/testing/user.h"
#include "simulator/services/users.h"
#include "simulator/tour/stops.h"
#include "sso/profile.h"
#include "sso/screens/interface_controller.h"
#include "watch_link/data/data_item_storage.h"

namespace dulm::tour {

/// Types what the pages ask for, and looks at each of them.
static Result<> signInOnPages(const std::string& email) {
    for (const SignInStep& step : signInSteps(email)) {
        if (const auto seen = see(step.tap); !seen) return seen;
        if (const auto done = tap(step.tap); !done) return done;
        if (!step.type.empty() && !waitUntil([&] { return User().type(step.type); })) return wentWrong("nothing takes what is typed");
    }
    return {};
}

/// Without the pages where the phone still knows the user from an earlier run.
static Result<SSOIdentity::Ref> identityOfSampleUser() {
    if (const auto known = JEUAuthService::identityWithID(services::sampleUser().id)) return known;
    const auto outcome = std::make_shared<std::optional<Result<SSOIdentity::Ref>>>();
    make<SSOInterfaceController>(serviceInstance<JEUAuthService>()->ssoService)->startSignIn([outcome](auto& identity) {
        *outcome = identity;
    });
    if (const auto done = signInOnPages(services::sampleUser().email); !done) return done.error();
    if (!waitUntil([&] { return outcome->has_value(); })) return wentWrong("the sign-in doesn't end");
    return **outcome;
}

/// The address of the user whose token a request bears, as the people service sees it.
static Seen whoSigns(const JEUAccount::Authorizer& authorizer) {
    const auto outcome = std::make_shared<std::optional<Seen>>();
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(hosts::https(hosts::apis, "/vorn/v2whitelisted/people/me?fields=emails"));
    fetcher->setAuthorizer(authorizer);
    fetcher->beginFetchWithCompletionHandler([outcome](auto& data, auto& error) {
        const Value profile = valueFromJsonData(data.value_or(Data())).valueOr({});
        *outcome = error ? Seen(error) : Seen(SSOProfileReader::primaryEmailForProfile(profile));
    });
    if (!waitUntil([&] { return outcome->has_value(); })) return wentWrong("a signed request doesn't end");
    return **outcome;
}

Seen signingIn() {
    const auto identity = identityOfSampleUser();
    if (!identity) return identity.error();
    serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(*identity, JEUAccountSource::PairingFlow);
    const auto account = JEUAccount::currentAccount();
    const auto signer = whoSigns(account->authorization());
    if (!signer) return signer;
    if (*signer != services::sampleUser().email) return wentWrong("a request was signed for somebody else");
    if (serviceForProtocol<BXRUserIdentity>()->currentAccountUserID() != services::sampleUser().id)
        return wentWrong("the link doesn't know the user");
    if (!waitUntil([&] { return !account->profileName().empty(); })) return wentWrong("the profile doesn't come");
    return format("%@ is signed in, and the services take a request as coming from %@", account->displayName(), *signer);
}

}  // namespace dulm::tour
