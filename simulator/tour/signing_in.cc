#include "simulator/person/signing_in.h"

#include "accounts/current_account_manager.h"
#include "app/screens/browser/browser_screen.h"
#include "foundation/config/hosts.h"
#include "platform/storage/json.h"
#include "platform/ui/testing/user.h"
#include "simulator/services/users.h"
#include "simulator/tour/stops.h"
#include "sso/profile.h"
#include "sso/resources.h"
#include "ui/kit/dialogs/windows.h"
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

/// Tells the assistant yes or no, unless the account has told it before.
static Result<> answerConsent(bool yes) {
    constexpr const char *optIn = "kJEUAutomationVeyOptInYesImInButton", *decline = "kJEUAutomationVeyOptInNoMaybeLaterButton";
    if (const auto seen = see(optIn); !seen) return seen;
    return tap(yes ? optIn : decline);
}

static bool isCurrent(const services::User& user) {
    const auto account = JEUAccount::currentAccount();
    return account && account->identityUserID() == user.id && !account->profileName().empty();
}

static std::string nameOfRow(const services::User& user) { return format("%@, %@", user.fullName(), user.email); }

/// The selector shows the account, too, and stays until all has been switched.
static Result<> becomes(const services::User& user) {
    const auto isDone = [&] { return isCurrent(user) && !User().find("Add another account"); };
    if (!waitUntil(isDone)) return wentWrong(user.email + " doesn't become the current account");
    return see(nameOfRow(user));
}

/// From the account's row in the settings: the selector, to which the user's hand is led.
static Result<> inSelector(const services::User& current, std::initializer_list<std::string> taps) {
    if (const auto opened = tap(nameOfRow(current)); !opened) return opened;
    for (const std::string& name : taps) {
        if (const auto seen = see(name); !seen) return seen;
        if (const auto done = tap(name); !done) return done;
    }
    return {};
}

/// Signs in, adds a second account, switches back to the first, and removes the second.
static Result<> useAccounts() {
    const auto &ada = services::sampleUser(), &ben = services::secondUser();
    const std::function<Result<>()> steps[] = {
        [&] { return tap("Sign in"); },
        [&] { return signInOnPages(ada.email); },
        [&] { return answerConsent(true); },
        [&] { return becomes(ada); },
        [&] { return inSelector(ada, {"Add another account"}); },
        [&] { return signInOnPages(ben.email); },
        [&] { return answerConsent(false); },
        [&] { return becomes(ben); },
        [&] { return inSelector(ben, {nameOfRow(ada)}); },
        [&] { return becomes(ada); },
        [&] {
            return inSelector(ada, {"Manage", "Remove"});  // the last row's, which is Ben's
        },
        [&] { return see(kSSOAccessibilityIdentifierRemoveAccountConfirmationAlert); },
        [&] { return tap("Remove"); },
        [&] {
            const bool hasGone = waitUntil([&] { return !JEUAuthService::identityWithID(ben.id); });
            return hasGone ? Result<>() : wentWrong("the second account isn't removed");
        },
        [&] { return tap("Back"); },
        [&] { return see(nameOfRow(ada)); },
        [&] { return tap("Done"); },
    };
    for (const auto& step : steps)
        if (const auto done = step(); !done) return done;
    return {};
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

/// The maker's pages greet whoever is signed in here.
static Result<> openHomePage(const std::string& greeting) {
    const auto home = fue_applicationWindow()->rootViewController();
    home->presentViewController(JEUBrowserScreen::screenWithURL(NSURL::fromString(hosts::https(hosts::search, "/"))), true);
    const auto seen = see(greeting);
    return seen ? tap("Close") : seen;
}

Seen signingIn() {
    if (!JEUAccount::isSignedIn()) {  // else the phone still knows the user from an earlier run
        if (const auto opened = tap("Settings"); !opened) return opened.error();
        if (const auto used = useAccounts(); !used) return used.error();
    }
    const auto account = JEUAccount::currentAccount();
    const auto signer = whoSigns(account->authorization());
    if (!signer) return signer;
    if (*signer != services::sampleUser().email) return wentWrong("a request was signed for somebody else");
    if (!waitUntil([&] { return !account->profileName().empty(); })) return wentWrong("the profile doesn't come");
    if (const auto page = openHomePage("Hello, " + services::sampleUser().fullName()); !page) return page.error();
    return format("%@ is signed in, also on web pages, and the services take a request as coming from %@", account->displayName(), *signer);
}

}  // namespace dulm::tour
