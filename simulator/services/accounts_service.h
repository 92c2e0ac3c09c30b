#pragma once
#include <set>

#include "simulator/services/service.h"
#include "simulator/services/users.h"

namespace dulm::services {

/// Whose request it is, or else what to answer it.
struct Access {
    const User* user = nullptr;
    ServerAnswer refusal;  // 401 for a token that is missing, wrong, expired or revoked; 403 for one without the scope
    explicit operator bool() const { return user != nullptr; }
};

/// For other services:
///
///     const Access access = userOf(all(), request, hosts::https(hosts::apis, "/auth/calendar.readonly"));
///     if (!access) return access.refusal;
Access userOf(Services& all, const Request& request, const std::string& scope);

/// Signs users in and hands out their tokens. Its pages ask who it is, for the password, and whether the application may know.
///
///     pages → code → refresh token → login token → token for an application's scopes
///                                               → one-time token → cookie "SID"
///
/// A token carries all that is to be known of it, so it outlives the services' process; that it was revoked doesn't.
class AccountsService : public Service {
public:
    explicit AccountsService(Services& all) : Service(all, "accounts") {}

    Access check(const Request& request, const std::string& scope) const;
    const User* userOfSessionCookie(const std::string& value) const;  // of "SID"; null when it is no good
    /// Who signs a request with a token gets a session by the way, in the cookie "SESSION". From then on that is whom services believe.
    void openSession(const Request& request, ServerAnswer& answer) const;
    std::string accessTokenFor(const User& user, const std::string& scope);  // for a test that has no use for a sign-in
    static std::string markOfTokens(const User& user);                       // which each of theirs contains, whatever its kind

    // What happens elsewhere in the world.
    void revokeEverythingOf(const User& user);  // as a new password does
    void expireAccessTokens() { ++generation_; }

    bool serves(const Request& request) const override;
    ServerAnswer answer(const Request& request) override;
    Value report()
        const override;  // how many "signIns", "refreshes", "issuedTokens", "revocations", "webSignIns" and "webSignOuts" there were

private:
    struct Token;
    std::optional<Token> goodToken(const std::string& text, std::string_view kind) const;
    std::optional<Token> loginTokenOf(const Request& request) const;
    std::string newAccessToken(Token from, const std::string& scope) const;

    ServerAnswer advice(const Request& request);
    ServerAnswer signInPage(const Request& request);
    ServerAnswer codeFor(const User& user, Parameters query);
    ServerAnswer token(const Request& request);
    ServerAnswer issueToken(const Request& request);
    ServerAnswer userInfo(const Request& request);
    ServerAnswer revoke(const Request& request);
    ServerAnswer oauthLogin(const Request& request);
    ServerAnswer tokenAuth(const Request& request);
    ServerAnswer joinSession(const Request& request);
    ServerAnswer signInBrowser(const std::string& oneTimeToken, const std::string& next);
    ServerAnswer signOutBrowser(const Request& request);
    using Page = ServerAnswer (AccountsService::*)(const Request&);
    static Page pageFor(const Request& request);

    int64_t generation_ = 0;                      // of access tokens: older ones have expired
    std::map<std::string, double> revokedUntil_;  // by user: sign-ins up to then
    std::set<std::string> revokedSignIns_, usedUp_;
    std::map<std::string, const User*> askedForConsent_;  // who has given the password, by what proves that
    std::map<std::string, int> counts_;
};

}  // namespace dulm::services
