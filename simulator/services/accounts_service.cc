/*
 * Plays the accounts service: it advises on how to sign in, serves the sign-in pages, trades codes
 * for tokens and opens sessions for web pages. Requests are matched by host and path to a method,
 * and answer expects one that serves has accepted. What a token grants is written in its own text,
 * so the service remembers just the exceptions, namely used and revoked ones, along with open
 * consents and counts. A sign-in runs from advice through signInPage and codeFor to token, and the
 * tokens from there open the rest.
 */
#include "simulator/services/accounts_service.h"

#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/storage/json.h"
#include "platform/system/security.h"
#include "simulator/services/services.h"

namespace dulm::services {

constexpr double oneTimeLifetime = 600;  // seconds; of codes too
// A whole number, because clients get to see it: std::to_string makes "3600" of it, where a double
// would give "3600.000000".
constexpr int accessLifetime = 3600;
// Used for the advised address, the route and the path of the code's cookie, which have to agree.
constexpr const char* signInPagePath = "/o/oauth2/programmatic_auth";

static std::string loginScope() { return hosts::https(hosts::search, "/accounts/OAuthLogin"); }
// This alphabet has neither "." nor "/", the two signs that divide a token, and nothing that a
// cookie or an address would need escaped.
static std::string webSafe(std::string_view bytes) { return base64FromBytes(bytes, Base64::webSafe, Padding::without); }
static ServerAnswer oauthRefusal(int status, const char* error) { return jsonAnswer(status, Dictionary{{"error", error}}); }

/// The first of them that is missing or empty.
static const char* missingField(Parameters& fields, std::initializer_list<const char*> names) {
    // The order of the names decides which one is reported when several are missing.
    for (const char* name : names)
        if (fields[name].empty()) return name;
    return nullptr;
}

static ServerAnswer lacking(const char* field) {
    return jsonAnswer(400, Dictionary{{"error", "invalid_request"}, {"error_description", format("%@ is missing", field)}});
}

// The Domain attribute lets the hosts below the domain receive the cookie. Further attributes in
// "more" bring their own leading semicolon.
static std::string cookieForAllServices(const char* name, const std::string& value, const char* more = "") {
    return format("%@=%@; Domain=%@; Path=/; Secure; HttpOnly%@", name, value, hosts::domain, more);
}

// Tokens

/// As text: "kind/facts.checksum". The checksum shows damage; it is no signature, for there is nothing here to protect.
struct AccountsService::Token {
    std::string kind, user, signIn, client, scope, challenge;
    // The time of the sign-in is handed on to the tokens derived from it, while the time of issue
    // is new for each.
    double signedInAt = 0, issuedAt = 0, lifetime = 0;  // 0: for ever
    // Compared for access tokens alone, so a newer generation ends those and leaves refresh tokens
    // usable.
    int64_t generation = 0;

    // Nine bytes make exactly twelve characters of base64, with no remainder.
    static std::string checksumOf(const std::string& text) { return webSafe(sha256(text).substr(0, 9)); }
    // The spaces at both ends make whole names match: "mail" is not found in " mailbox ", but it
    // is in " calendar mail ".
    bool covers(const std::string& wanted) const { return (" " + scope + " ").find(" " + wanted + " ") != std::string::npos; }

    // Kind and lifetime come from the arguments and not from the token's own fields, so one token
    // can give rise to others of a different kind. The user, the sign-in and its time pass on
    // unchanged.
    std::string issue(const std::string& asKind, double forSeconds) const {
        // The order is a format: read takes the facts by position, and markOfTokens counts on the
        // user coming first. The random number tells apart tokens issued at the same moment, which
        // matters because used ones are remembered by their text.
        const Array facts{
            user, signIn, client, scope, challenge, signedInAt, Date::now().since1970(), forSeconds, randomBelow(1'000'000), generation};
        const std::string text = asKind + "/" + webSafe(*jsonFromValue(facts));
        return text + "." + checksumOf(text);
    }

    static std::optional<Token> read(const std::string& text) {
        const auto parts = split(text, ".");
        const auto pieces = split(parts[0], "/");
        // Text of another shape, or whose checksum doesn't fit, is no token; the facts are decoded
        // after this.
        if (parts.size() != 2 || pieces.size() != 2 || parts[1] != checksumOf(parts[0])) return std::nullopt;
        const Value json = valueFromJson(bytesFromBase64(pieces[1], Base64::webSafe).value_or("")).valueOr({});
        // The first eight facts are read by index, so there must be that many. The random number
        // is skipped, and the generation is taken from the end.
        if (!json.getIf<Array>() || json.getIf<Array>()->size() < 8) return std::nullopt;
        const Array& facts = *json.getIf<Array>();
        return Token{pieces[0],         facts[0].string(), facts[1].string(), facts[2].string(), facts[3].string(),
                     facts[4].string(), facts[5].real(),   facts[6].real(),   facts[7].real(),   facts.back().int64()};
    }

    // Eight random bytes give an identifier of 16 hexadecimal digits. Tokens derived from this one
    // carry it too, so that revoking it reaches them together.
    static Token ofNewSignIn(const User& user) {
        return {.user = user.id, .signIn = lowercaseHex(randomBytes(8)), .signedInAt = Date::now().since1970()};
    }
};

// The one gate for tokens of each kind. The kind must match, so a refresh token can't pass for an
// access token, and the user must exist, so callers may use the result of findUser without asking
// again.
std::optional<AccountsService::Token> AccountsService::goodToken(const std::string& text, std::string_view kind) const {
    const auto token = Token::read(text);
    if (!token || token->kind != kind || !findUser(token->user) || usedUp_.contains(text)) return std::nullopt;
    const auto revoked = revokedUntil_.find(token->user);
    // Goes by the time of the sign-in and not of the issue, or a refresh would escape the
    // revocation. With a revocation at 1000, a sign-in at 1000 is void and one at 1001 is good.
    if (revokedSignIns_.contains(token->signIn) || (revoked != revokedUntil_.end() && token->signedInAt <= revoked->second))
        return std::nullopt;
    // The end itself no longer counts: a code issued at 1000 with 600 seconds is refused from 1600
    // on. A lifetime of 0 skips the test.
    if (token->lifetime > 0 && Date::now().since1970() >= token->issuedAt + token->lifetime) return std::nullopt;
    if (kind == "access" && token->generation < generation_) return std::nullopt;
    return token;
}

// A login token is an access token whose scope includes the login scope; it has no kind of its
// own.
std::optional<AccountsService::Token> AccountsService::loginTokenOf(const Request& request) const {
    const auto token = goodToken(request.bearerToken().value_or(""), "access");
    return token && token->covers(loginScope()) ? token : std::nullopt;
}

// Works on a copy, so the caller's token keeps its scope. The current generation is written in,
// since goodToken refuses access tokens of an older one.
std::string AccountsService::newAccessToken(Token from, const std::string& scope) const {
    from.scope = scope;
    from.generation = generation_;
    return from.issue("access", accessLifetime);
}

// Gives a token without the pages; as a sign-in of its own, it is not affected when another one is
// revoked.
std::string AccountsService::accessTokenFor(const User& user, const std::string& scope) {
    return newAccessToken(Token::ofNewSignIn(user), scope);
}

// A piece of text that the user's tokens have in common, right after the "/". Base64 turns each
// three bytes into four characters, so only whole groups of three come out the same whatever
// follows. For an id of 10 characters that is 10 / 3 * 3 = 9 bytes, hence 12 characters: the
// bracket, the quote and the first seven of the id.
std::string AccountsService::markOfTokens(const User& user) {
    const std::string firstFact = *jsonFromValue(Array{user.id, ""});
    return webSafe(firstFact.substr(0, user.id.size() / 3 * 3));
}

// Covers sign-ins up to this moment; later ones are good again.
void AccountsService::revokeEverythingOf(const User& user) { revokedUntil_[user.id] = Date::now().since1970(); }

Access AccountsService::check(const Request& request, const std::string& scope) const {
    auto refused = [](int status, const char* message) {
        return Access{.refusal = jsonAnswer(status, Dictionary{{"error", Dictionary{{"code", status}, {"message", message}}}})};
    };
    const auto token = goodToken(request.bearerToken().value_or(""), "access");
    // Status 401 stands for a token that is no good or a request without https, and 403 for a good
    // token that lacks the scope.
    if (!token || !request.isSecure) return refused(401, "Invalid Credentials");
    if (!token->covers(scope)) return refused(403, "Insufficient Permission");
    // The scope is judged by the bearer token, but the user is taken from a good session cookie if
    // there is one.
    const auto session = goodToken(request.cookie("SESSION").value_or(""), "session");
    return {.user = findUser((session ? session : token)->user)};
}

void AccountsService::openSession(const Request& request, ServerAnswer& answer) const {
    // Without a good access token the answer stays as it is. The session belongs to the same
    // sign-in as the token, so it ends when that is revoked.
    if (const auto token = goodToken(request.bearerToken().value_or(""), "access"))
        answer.fields.emplace_back("Set-Cookie", cookieForAllServices("SESSION", token->issue("session", 0)));
}

Access userOf(Services& all, const Request& request, const std::string& scope) { return all.get<AccountsService>()->check(request, scope); }

// Null when the value is not a good session.
const User* AccountsService::userOfSessionCookie(const std::string& value) const {
    const auto token = goodToken(value, "session");
    return token ? findUser(token->user) : nullptr;
}

// What is where

AccountsService::Page AccountsService::pageFor(const Request& request) {
    // Host and path have to match exactly, and null means that the request isn't for this service.
    // The exchange of tokens is listed under two addresses that lead to the same method.
    struct Place {
        const char *host, *path;
        Page page;
    };
    static constexpr Place places[] = {
        {hosts::apis, "/oauth2/v3/authadvice", &AccountsService::advice},
        {hosts::accounts, signInPagePath, &AccountsService::signInPage},
        {hosts::accounts, "/o/oauth2/token", &AccountsService::token},
        {hosts::apis, "/oauth2/v4/token", &AccountsService::token},
        {hosts::apis, "/oauth2/v2/IssueToken", &AccountsService::issueToken},
        {hosts::apis, "/oauth2/v3/userinfo", &AccountsService::userInfo},
        {hosts::accounts, "/o/oauth2/revoke", &AccountsService::revoke},
        {hosts::accounts, "/accounts/OAuthLogin", &AccountsService::oauthLogin},
        {hosts::accounts, "/accounts/TokenAuth", &AccountsService::tokenAuth},
        {hosts::accounts, "/JoinSession", &AccountsService::joinSession},
        {hosts::accounts, "/logout", &AccountsService::signOutBrowser},
    };
    for (const Place& place : places)
        if (request.host == place.host && request.path == place.path) return place.page;
    return nullptr;
}

bool AccountsService::serves(const Request& request) const { return pageFor(request) != nullptr; }

ServerAnswer AccountsService::answer(const Request& request) {
    // Plain http is refused before the page is looked up. For a request that serves would turn
    // down there is no method to call, so serves has to be asked first.
    return request.isSecure ? (this->*pageFor(request))(request) : textAnswer(403, "Only over https.");
}

Value AccountsService::report() const { return Dictionary(counts_.begin(), counts_.end()); }

// Signing in

ServerAnswer AccountsService::advice(const Request& request) {
    Parameters form = request.form();
    // The arguments come in a form body, yet the header has to name GET as the method that is
    // meant.
    if (request.fields.value("X-HTTP-Method-Override") != "GET") return textAnswer(405, "Advice can only be fetched.");
    if (auto* field = missingField(form, {"client_id", "mediator_client_id", "device_id", "package_name", "redirect_uri"}))
        return lacking(field);

    // The sign-in is made for the mediator's client, not for the one that asks. The code will
    // belong to it, and the token exchange compares the client with that.
    Dictionary query{{"client_id", form["mediator_client_id"]}, {"scope", loginScope()}};
    Dictionary advice{{"advice_code", "EMBEDDED"}, {"client_state", "seen-" + form["device_id"]}};
    if (form["external_browser"] == "true") {
        // The page's address gets just the hash, while the verifier goes back in the advice.
        // Whoever exchanges the code must present the verifier, and token hashes it again to
        // compare. The 24 bytes make 32 characters.
        const std::string verifier = webSafe(randomBytes(24));
        // The "?" added here is why codeFor can go on with "&".
        query.insert({{"redirect_uri", form["redirect_uri"] + "?login=code"}, {"code_challenge", webSafe(sha256(verifier))}});
        advice["advice_code"] = "EXTERNAL";
        advice["code_verifier"] = verifier;
    }
    advice["uri"] = hosts::https(hosts::accounts, signInPagePath) + "?" + bvk_httpArgumentsString(query);
    return jsonAnswer(200, advice);
}

/// What a person wrote must not become a part of the page.
static std::string escapedForHTML(std::string text) {
    // The ampersand has to come first. Were it last, "<" would become "&lt;" and then "&amp;lt;".
    for (const auto& [sign, name] : {std::pair("&", "&amp;"), std::pair("<", "&lt;"), std::pair(">", "&gt;"), std::pair("\"", "&quot;")})
        text = replaceAll(text, sign, name);
    return text;
}

static std::string input(const char* type, const char* name, const std::string& value) {
    // PersonSigningIn looks for this very text, so quotes, spaces and the order of the attributes
    // have to stay the same.
    return format("<input type=\"%@\" name=\"%@\" value=\"%@\">\n", type, name, escapedForHTML(value));
}

static std::string field(const char* type, const char* name, const char* placeholder, const std::string& value = "") {
    return format("<p><input type=\"%@\" name=\"%@\" placeholder=\"%@\" value=\"%@\"></p>\n", type, name, placeholder,
                  escapedForHTML(value));
}

/// Sends what is in it back to its own address.
static ServerAnswer pageWithForm(const char* title, const std::string& complaint, const std::string& text, const std::string& fields) {
    constexpr const char* looks = "body { font-family: sans-serif; margin: 20px; } .error { color: #d23f31; } input { font-size: 16px; }";
    std::string html = format("<!DOCTYPE html>\n<title>%@</title>\n<style>%@</style>\n<h1>%@</h1>\n", title, looks, title);
    if (!complaint.empty()) html += format("<p class=\"error\">%@</p>\n", complaint);
    // The text and the fields go in as markup, so a caller escapes what people wrote. The form
    // names no action, so it posts to the address with its query, and the client and scope survive
    // from page to page.
    html += format("<p>%@</p>\n<form method=\"post\">\n%@</form>\n", text, fields);
    return textAnswer(200, html, "text/html; charset=utf-8");
}

static ServerAnswer pageForAddress(const std::string& complaint, const std::string& address) {
    std::string accounts;
    // The known accounts are listed on the page, so that one can be picked without looking
    // elsewhere.
    for (const User& user : allUsers()) accounts += "<br>" + user.email;
    return pageWithForm("Sign in", complaint, "With your Quemba account. Here there are:" + accounts,
                        field("email", "email", "Email address", address) + input("submit", "next", "Next"));
}

static ServerAnswer pageForPassword(const std::string& complaint, const std::string& address) {
    // The text closes its paragraph and opens another, which fits between the tags that
    // pageWithForm puts around it.
    return pageWithForm("Welcome", complaint,
                        format("%@</p>\n<p>Here everybody's password is \"%@\".", escapedForHTML(address), everybodysPassword),
                        input("hidden", "email", address) + field("password", "password", "Password") + input("submit", "next", "Next"));
}

static ServerAnswer pageForConsent(const User& user, const std::string& proof) {
    // Both buttons are named "answer", and a browser sends the value of the one that was pressed.
    return pageWithForm("Your account", "", format("May this device use the account of %@?", user.fullName()),
                        input("hidden", "proof", proof) + input("submit", "answer", "Deny") + input("submit", "answer", "Allow"));
}

// One address serves the whole conversation, and what the form contains tells how far it has come:
// nothing, an address, an address with a password, or a proof with an answer.
ServerAnswer AccountsService::signInPage(const Request& request) {
    Parameters query = request.query, form = request.form();
    if (auto* field = missingField(query, {"client_id", "scope"})) return lacking(field);
    // Taking the proof out makes a consent count once. An unknown or missing proof finds nothing,
    // and the request is handled as one of the earlier steps.
    if (const auto asked = askedForConsent_.extract(form["proof"])) {
        if (form["answer"] == "Allow") return codeFor(*asked.mapped(), query);
        return pageForAddress("The account stays unused.", "");
    }
    const std::string address = request.method == "POST" ? form["email"] : query["email"];
    // A first visit just shows the address, filled in if the query has one; passwords are looked
    // at in posts alone.
    if (request.method != "POST") return pageForAddress("", address);
    const User* user = findUser(address);
    if (!user) return pageForAddress("There is no such account.", address);
    // Asks whether the field is there, not whether it is empty: the address page has no such
    // field, while a password left blank should bring the complaint below.
    if (!form.contains("password")) return pageForPassword("", address);
    if (form["password"] != everybodysPassword) return pageForPassword("That isn't the password.", address);
    const std::string proof = lowercaseHex(randomBytes(16));
    // The proof stands for a user whose password was right. The consent form sends it in place of
    // the address, so the user is taken from here and not from the form.
    askedForConsent_.emplace(proof, user);
    return pageForConsent(*user, proof);
}

// Called after consent. The query still holds what advice put into the address, and from it come
// the client, the scope and the challenge of the new code.
ServerAnswer AccountsService::codeFor(const User& user, Parameters query) {
    Token token = Token::ofNewSignIn(user);
    token.client = query["client_id"];
    token.scope = query["scope"];
    token.challenge = query["code_challenge"];
    const std::string code = token.issue("code", oneTimeLifetime);
    // A challenge marks the external browser, which gets the code by a redirect. The embedded page
    // has none and finds the code in a cookie.
    if (!token.challenge.empty()) {
        const NSURL back = NSURL::fromString(query["redirect_uri"] + "&authorization_code=" + bvk_stringByEscapingForURLArgument(code));
        return {.status = 302, .fields = {{"Location", back.absoluteString()}}};
    }
    ServerAnswer done = textAnswer(200, "<!DOCTYPE html><title>Signed in</title><p>One moment…</p>", "text/html; charset=utf-8");
    // Without a Domain attribute the cookie stays with this host, and the path keeps it to the
    // sign-in page.
    done.fields.emplace_back("Set-Cookie", format("oauth_code=%@; Path=%@; Secure; HttpOnly", code, signInPagePath));
    return done;
}

// Shared by the id token and userInfo, so that both say the same of a user.
static Dictionary claimsOf(const User& user) {
    return {{"sub", user.id}, {"email", user.email}, {"email_verified", true}, {"services", Array{"mail", "calendar"}}};
}

ServerAnswer AccountsService::token(const Request& request) {
    Parameters form = request.form();
    if (request.method != "POST") return textAnswer(405, "Tokens are asked for by POST.");
    if (missingField(form, {"client_id", "client_secret"})) return oauthRefusal(401, "invalid_client");
    const bool isCode = form["grant_type"] == "authorization_code";
    if (!isCode && form["grant_type"] != "refresh_token") return oauthRefusal(400, "unsupported_grant_type");

    // The grant decides the kind that is looked for, so a code offered as a refresh token is no
    // good.
    const auto held = isCode ? goodToken(form["code"], "code") : goodToken(form["refresh_token"], "refresh");
    if (!held) return oauthRefusal(400, "invalid_grant");
    if (held->client != form["client_id"]) return oauthRefusal(401, "unauthorized_client");
    // Asked of codes alone. Refresh tokens carry the challenge on, but their holder proved the
    // verifier when the code was exchanged.
    if (isCode && !held->challenge.empty() && held->challenge != webSafe(sha256(form["code_verifier"])))
        return oauthRefusal(400, "invalid_grant");

    const User& user = *findUser(held->user);
    // The id token is unsigned: its header names no algorithm, and the closing dot leaves the
    // third part empty.
    Dictionary reply{
        {"access_token", newAccessToken(*held, held->scope)},
        {"token_type", "Bearer"},
        {"expires_in", accessLifetime},
        {"id_token", webSafe(R"({"alg":"none"})") + "." + webSafe(*jsonFromValue(claimsOf(user))) + "."},
    };
    ++counts_[isCode ? "signIns" : "refreshes"];
    if (isCode) {
        // Used up only after the checks have passed, so a wrong verifier doesn't cost the client
        // its code. A refresh token isn't used up, and a refresh brings no new one.
        usedUp_.insert(form["code"]);
        reply["refresh_token"] = held->issue("refresh", 0);
        say(user.email + " has signed in");
    }
    return jsonAnswer(200, reply);
}

ServerAnswer AccountsService::userInfo(const Request& request) {
    const auto token = goodToken(request.bearerToken().value_or(""), "access");
    return token ? jsonAnswer(200, claimsOf(*findUser(token->user))) : oauthRefusal(401, "invalid_token");
}

ServerAnswer AccountsService::revoke(const Request& request) {
    Parameters fields = request.method == "POST" ? request.form() : request.query;
    const auto token = goodToken(fields["token"], "refresh");
    if (!token) return oauthRefusal(400, "invalid_token");
    // The token given is one of many from the same sign-in. Marking the sign-in ends the access,
    // session and one-time tokens along with it, while other sign-ins of the user go on.
    revokedSignIns_.insert(token->signIn);
    ++counts_["revocations"];
    say(findUser(token->user)->email + " has left a phone");
    return jsonAnswer(200, Dictionary());
}

// What a login token is good for

ServerAnswer AccountsService::issueToken(const Request& request) {
    auto login = loginTokenOf(request);
    if (!login) return oauthRefusal(401, "invalid_token");
    Parameters form = request.form();
    if (auto* field = missingField(form, {"scope", "client_id", "response_type"})) return lacking(field);
    // One of the two is enough to tell who is asking.
    if (form["app_id"].empty() && form["client_secret"].empty()) return oauthRefusal(400, "invalid_client");
    // The login token is turned into one for the client and scope asked for, though it stays part
    // of the same sign-in. With the challenge cleared, a code from it can be exchanged without a
    // verifier.
    login->client = form["client_id"];
    login->scope = form["scope"];
    login->challenge = "";
    // Returns before the device and the library version are asked for, as a code doesn't need
    // them.
    if (form["response_type"] == "code") return jsonAnswer(200, Dictionary{{"code", login->issue("code", oneTimeLifetime)}});
    if (auto* field = missingField(form, {"device_id", "lib_ver"})) return lacking(field);
    ++counts_["issuedTokens"];
    // The lifetime is text here, while token gives it as a number.
    return jsonAnswer(200, Dictionary{{"token", newAccessToken(*login, form["scope"])}, {"expiresIn", std::to_string(accessLifetime)}});
}

ServerAnswer AccountsService::oauthLogin(const Request& request) {
    const auto login = loginTokenOf(request);
    if (!login) return textAnswer(401, "Error=BadAuthentication\n");
    Parameters query = request.query;
    if (auto* field = missingField(query, {"source"})) return lacking(field);
    // A one-time token lets a web page sign its visitor in; signInBrowser takes it. Otherwise the
    // answer has a lasting session and an access token, one to a line.
    if (query["issueonetimeauth"] == "1") return textAnswer(200, login->issue("once", oneTimeLifetime) + "\n");
    return textAnswer(200, format("SID=%@\nAuth=%@\n", login->issue("session", 0), newAccessToken(*login, query["service"])));
}

// Web pages, which know their visitor by a cookie

ServerAnswer AccountsService::signInBrowser(const std::string& oneTimeToken, const std::string& next) {
    const auto once = goodToken(oneTimeToken, "once");
    const NSURL page = NSURL::fromString(next);
    if (!once) return textAnswer(403, "That link is used up.");
    // The dot in front makes the host end at a whole name: for "example.test", "mail.example.test"
    // passes and "myexample.test" doesn't, nor does the bare domain.
    if (!page.host().ends_with(std::string(".") + hosts::domain)) return textAnswer(400, "That link leads to strangers.");
    // Comes after both refusals, so a link with a wrong target leaves the token good for another
    // try.
    usedUp_.insert(oneTimeToken);
    ++counts_["webSignIns"];
    return {.status = 302,
            .fields = {{"Set-Cookie", cookieForAllServices("SID", once->issue("session", 0))}, {"Location", page.absoluteString()}}};
}

ServerAnswer AccountsService::tokenAuth(const Request& request) {
    Parameters query = request.query;
    return signInBrowser(query["auth"], query["continue"]);
}

/// The arguments are what a page of ours gave the phone in its header "X-Page-Sign-In".
ServerAnswer AccountsService::joinSession(const Request& request) {
    Parameters query = request.query;
    if (auto* field = missingField(query, {"onetimeauth", "args", "source"})) return lacking(field);
    // The "args" value is itself a list of parameters in encoded form, so it is taken apart a
    // second time to find where to go on.
    return signInBrowser(query["onetimeauth"], parametersFrom(query["args"])["continue"]);
}

ServerAnswer AccountsService::signOutBrowser(const Request&) {
    ++counts_["webSignOuts"];
    ServerAnswer done = textAnswer(200, "<!DOCTYPE html><title>Signed out</title><p>You have signed out.</p>", "text/html; charset=utf-8");
    // A lifetime of zero makes the browser drop the cookie. The name, domain and path must equal
    // those it was set with, which the shared helper sees to. The session token itself is not
    // revoked.
    done.fields.emplace_back("Set-Cookie", cookieForAllServices("SID", "", "; Max-Age=0"));
    done.fields.emplace_back("Quemba-Accounts-SignOut", "1");
    return done;
}

}  // namespace dulm::services
