#include <gtest/gtest.h>

#include "net/http/auth/auth_challenge_controller.h"
#include "net/http/auth/auth_challenges.h"
#include "net/http/auth/auth_scheme_registry.h"
#include "net/http/auth/digest_auth_handler.h"
#include "net/http/auth/ntlm_message.h"
#include "net/http/http_text.h"
#include "net/http/testing/http_world.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"

namespace net {
namespace {

using namespace std::literals;

const QURL kOrigin = QURL::FromText("http://a/");

HttpResponseHeaders Headers(const std::string& lines, const std::string& status = "401 Who") {
    return HttpResponseHeaders(NormalizeHeaderBlock("HTTP/1.1 " + status + "\r\n" + lines + "\r\n"));
}

std::string Hex(const std::string& digits) { return dulm::bytesFromHex(digits).value(); }

// ---- Schemes

TEST(AuthChallengeTokenizer, DropsPaddingThatIsTooMuch) {
    const std::pair<std::string, const char*> cases[] = {
        {"abcdef==", "abcdef=="}, {"abcde==", "abcde"}, {"abcdefg==", "abcdefg="}, {"=====", "===="}, {"=", ""}, {"", ""}};
    for (const auto& [sent, taken] : cases) EXPECT_EQ(AuthChallengeTokenizer("NTLM " + sent).Base64Parameter(), taken);
}

struct AnsweringFactory : AuthSchemeHandlerFactory {
    explicit AnsweringFactory(int answer) : answer(answer) {}
    int CreateHandler(const AuthChallengeTokenizer&, AuthTarget, const QURL&, Reason, int, const BoundNetLog&,
                      std::unique_ptr<AuthSchemeHandler>&) override {
        return answer;
    }
    const int answer;
};

TEST(AuthSchemeRegistry, AsksTheFactoryOfTheScheme) {
    AuthSchemeRegistry registry;
    registry.RegisterScheme("basic", std::make_unique<AnsweringFactory>(ERR_FAILED));
    registry.RegisterScheme("Basic", std::make_unique<AnsweringFactory>(OK));
    registry.RegisterScheme("ntlm", std::make_unique<AnsweringFactory>(OK));
    registry.RegisterScheme("NTLM", nullptr);
    const std::pair<const char*, int> cases[] = {{"BASIC realm=a", OK}, {"NTLM", ERR_UNSUPPORTED_AUTH_SCHEME}, {" ", ERR_INVALID_RESPONSE}};
    for (const auto& [challenge, result] : cases) {
        std::unique_ptr<AuthSchemeHandler> handler;
        EXPECT_EQ(registry.CreateHandler(AuthChallengeTokenizer(challenge), AuthTarget::kServer, {}, {}, 1, {}, handler), result);
    }
}

/// The header's value, or the name of an error.
std::string TokenFor(AuthSchemeHandlerFactory& factory, const std::string& challenge, const AuthCredentials& credentials,
                     const HttpRequestInfo& request, AuthTarget target = AuthTarget::kServer) {
    std::unique_ptr<AuthSchemeHandler> handler;
    std::string token;
    int result = factory.CreateHandlerFromChallenge(challenge, target, kOrigin, {}, handler);
    if (result == OK) result = handler->ProduceToken(&credentials, request, nullptr, token);
    return result == OK ? token : NetErrorShortName(result);
}

TEST(BasicAuth, SendsNameAndPassword) {
    const auto registry = AuthSchemeRegistry::CreateDefault();
    EXPECT_EQ(TokenFor(*registry, "BASIC", {u"Aladdin", u"open sesame"}, {}), "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==");
    EXPECT_EQ(TokenFor(*registry, "Basic realm=\"x\"", {u"é", u""}, {}), "Basic " + dulm::base64FromBytes("é:"));
    EXPECT_EQ(TokenFor(*registry, "Basic realm", {u"a", u"b"}, {}), "ERR_INVALID_RESPONSE");
}

// The example of RFC 2617, section 3.5, and the same without its newer half.
TEST(DigestAuth, ProvesThatItKnowsThePassword) {
    DigestAuthHandlerFactory factory([] { return "0a4f113b"; });
    const AuthCredentials mufasa{u"Mufasa", u"Circle Of Life"};
    const std::string challenge =
        R"(Digest realm="testrealm@host.com", nonce="dcd98b7102dd2f0e8b11d0f600bfb0c093", opaque="5ccc069c403ebaf9f0171e9517f40e41")";
    const std::string token =
        R"(Digest username="Mufasa", realm="testrealm@host.com", nonce="dcd98b7102dd2f0e8b11d0f600bfb0c093", uri="/dir/index.html")";
    const std::string opaque = R"(, opaque="5ccc069c403ebaf9f0171e9517f40e41")", qop = R"(, qop=auth, nc=00000001, cnonce="0a4f113b")";
    const HttpRequestInfo request = GetRequest("http://a/dir/index.html");
    EXPECT_EQ(TokenFor(factory, challenge + ", qop=\"auth,auth-int\"", mufasa, request),
              token + R"(, response="6629fae49393a05397450978507c4ef1")" + opaque + qop);
    EXPECT_EQ(TokenFor(factory, challenge, mufasa, request), token + R"(, response="670fd8c2df070c60b045671b8b24ff02")" + opaque);

    const auto md5 = [](const std::string& text) { return dulm::lowercaseHex(dulm::md5(text)); };
    const std::string secret = md5(md5("Mufasa:r:Circle Of Life") + ":n:0a4f113b");
    EXPECT_EQ(TokenFor(factory, "digest nonce=n, realm=r, algorithm=MD5-SESS, qop=auth", mufasa, request),
              R"(Digest username="Mufasa", realm="r", nonce="n", uri="/dir/index.html", algorithm=MD5-sess, response=")" +
                  md5(secret + ":n:00000001:0a4f113b:auth:" + md5("GET:/dir/index.html")) + "\"" + qop);
}

TEST(DigestAuth, SignsWhatAProxySeesAndQuotesWhatItSends) {
    DigestAuthHandlerFactory factory([] { return "c"; });
    const std::string token =
        TokenFor(factory, "Digest realm=\"caf\xe9 \\\"1\\\"\", nonce=n", {u"a\"b", u"p"}, GetRequest("https://a/b"), AuthTarget::kProxy);
    const auto md5 = [](const std::string& text) { return dulm::lowercaseHex(dulm::md5(text)); };
    EXPECT_EQ(token, "Digest username=\"a\\\"b\", realm=\"caf\xe9 \\\"1\\\"\", nonce=\"n\", uri=\"a:443\", response=\"" +
                         md5(md5("a\"b:caf\xe9 \"1\":p") + ":n:" + md5("CONNECT:a:443")) + "\"");
}

TEST(DigestAuth, RefusesWhatItCantAnswer) {
    DigestAuthHandlerFactory factory;
    for (const char* challenge : {"Digest realm=a", "Digest nonce=n, algorithm=SHA-256", "Digest nonce=n, realm", "Basic nonce=n"})
        EXPECT_EQ(TokenFor(factory, challenge, {}, GetRequest("http://a/")), "ERR_INVALID_RESPONSE") << challenge;
}

TEST(AuthSchemes, JudgeTheNextChallenge) {
    using enum AuthorizationResult;
    const std::tuple<const char*, const char*, AuthorizationResult> cases[] = {
        {"Basic realm=a", "Basic realm=a", kReject},
        {"Basic realm=a", "Basic realm=A", kDifferentRealm},
        {"Basic realm=a", "Basic realm", kReject},  // nothing decides
        {"Basic realm=a", "Digest realm=a, nonce=n", kReject},
        {"Digest realm=a, nonce=n", "Digest realm=a, nonce=m", kReject},
        {"Digest realm=a, nonce=n", "Digest realm=b, nonce=m", kDifferentRealm},
        {"Digest realm=a, nonce=n", "Digest realm=b, nonce=m, stale=TRUE", kStale},
        {"NTLM", "NTLM", kReject},
        {"NTLM", "NTLM abcd", kAccept},
    };
    const auto registry = AuthSchemeRegistry::CreateDefault();
    for (const auto& [first, second, verdict] : cases) {
        std::unique_ptr<AuthSchemeHandler> handler;
        registry->CreateHandlerFromChallenge(first, AuthTarget::kServer, kOrigin, {}, handler);
        std::string used;
        const HttpResponseHeaders headers = Headers("WWW-Authenticate: "s + second + "\r\n");
        EXPECT_EQ(HandleAuthChallengeResponse(*handler, headers, AuthTarget::kServer, {}, used), verdict) << first << " / " << second;
        EXPECT_EQ(HandleAuthChallengeResponse(*handler, headers, AuthTarget::kServer, {handler->scheme()}, used), kReject);
    }
}

TEST(AuthSchemes, TheBestChallengeWinsAndThenTheFirst) {
    const auto registry = AuthSchemeRegistry::CreateDefault();
    const std::string basic = "WWW-Authenticate: Basic realm=a\r\nWWW-Authenticate: Basic realm=b\r\n";
    const std::string others = "WWW-Authenticate: Unknown\r\nWWW-Authenticate: Digest realm=c, nonce=n\r\nWWW-Authenticate: NTLM\r\n";
    const auto chosen = [&](const std::string& lines, std::set<AuthScheme> disabled) {
        const auto handler = SelectBestAuthChallenge(*registry, Headers(lines), AuthTarget::kServer, kOrigin, disabled, {});
        return handler ? AuthSchemeName(handler->scheme()) + (" " + handler->realm()) : "none";
    };
    EXPECT_EQ(chosen(basic, {}), "basic a");
    EXPECT_EQ(chosen(basic + others, {}), "ntlm ");
    EXPECT_EQ(chosen(basic + others, {AuthScheme::kNTLM}), "digest c");
    EXPECT_EQ(chosen(basic, {AuthScheme::kBasic}), "none");
}

// ---- NTLM

const NtlmIdentity kNtlmUser{u"Domain", {u"User", u"Password"}};
const std::string kServerNonce = Hex("0123456789abcdef"), kClientNonce = Hex("aaaaaaaaaaaaaaaa");

std::string ServerMessage(const std::string& flags) {
    return "NTLMSSP\0"s + Hex("02000000") + Hex("ffffffffffffffff") + Hex(flags) + kServerNonce;
}

std::string NtlmToken(const std::optional<std::string>& message, const NtlmIdentity& identity = kNtlmUser, const char* host = "COMPUTER") {
    std::string token;
    const int result = GetNextNtlmToken(message, identity, host, kClientNonce, token);
    return result == OK ? token : NetErrorShortName(result);
}

// The answers are those of the protocol's published examples.
TEST(Ntlm, AnswersAsPublished) {
    EXPECT_EQ(ExpandDesKey(std::string(7, '\0')), std::string(8, '\1'));
    EXPECT_EQ(ExpandDesKey(std::string(7, '\xff')), std::string(8, '\xfe'));
    EXPECT_EQ(dulm::md4(std::string("P\0a\0s\0s\0w\0o\0r\0d\0", 16)), Hex("a4f49c406510bdcab6824ee7c30fd852"));

    EXPECT_EQ(NtlmToken(std::nullopt), "NTLMSSP\0"s + Hex("0100000007820800") + std::string(16, '\0'));

    const std::string plain = Hex("67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
    EXPECT_EQ(NtlmToken(ServerMessage("01020000")), "NTLMSSP\0"s +
                                                        Hex("03000000"
                                                            "1800180064000000"
                                                            "180018007c000000"
                                                            "0c000c0040000000"
                                                            "080008004c000000"
                                                            "1000100054000000"
                                                            "0000000000000000"
                                                            "01020000") +
                                                        "D\0o\0m\0a\0i\0n\0U\0s\0e\0r\0C\0O\0M\0P\0U\0T\0E\0R\0"s + plain + plain);

    const std::string session = NtlmToken(ServerMessage("ffffffff"));
    EXPECT_EQ(session.substr(60, 4), Hex("07820800"));
    EXPECT_EQ(session.substr(100), kClientNonce + std::string(16, '\0') + Hex("7537f803ae367128ca458204bde7caf81e97ed2683267232"));

    const std::string bytes = NtlmToken(ServerMessage("00000000"), {u"", {u"é", u"p"}}, "h");
    EXPECT_EQ(bytes.substr(64, 3), "éh");
}

TEST(Ntlm, RefusesWhatIsNoChallenge) {
    const std::string message = ServerMessage("01020000");
    std::string other_type = message, other_name = message;
    other_type[8] = 3;
    other_name[0] = 'M';
    for (const std::string& bad : {message.substr(0, 31), other_type, other_name, ""s}) EXPECT_EQ(NtlmToken(bad), "ERR_UNEXPECTED");
    EXPECT_EQ(NtlmToken(message, kNtlmUser, ""), "ERR_UNEXPECTED");
    EXPECT_EQ(NtlmToken(message, {u"", {std::u16string(32768, u'a'), u""}}), "ERR_UNEXPECTED");
}

// ---- What is remembered

struct CacheWorld : HttpWorld {
    HttpAuthCache cache;
    HttpAuthCacheEntry& Add(const std::string& realm, const std::string& path) {
        return cache.Add(kOrigin, realm, AuthScheme::kBasic, "Basic", {u"u", u"p"}, path);
    }
    std::string RealmOf(const std::string& path) {
        const auto* entry = cache.LookupByPath(kOrigin, path);
        return entry ? entry->realm : "none";
    }
};

TEST(AuthCache, FindsTheNearestDirectory) {
    CacheWorld world;
    world.Add("outer", "/a/x.html");
    world.Add("inner", "/a/b/");
    world.Add("later", "/a/");
    world.cache.Add(QURL::FromText("http://proxy/"), "proxy", AuthScheme::kBasic, "Basic", {}, "");
    EXPECT_EQ(world.RealmOf("/a/b/index.html"), "inner");
    EXPECT_EQ(world.RealmOf("/a/c/d"), "later");
    EXPECT_EQ(world.RealmOf("/A/b"), "none");
    EXPECT_EQ(world.RealmOf("/"), "none");
    EXPECT_EQ(world.cache.LookupByPath(QURL::FromText("http://proxy/"), "")->realm, "proxy");
    EXPECT_EQ(world.cache.LookupByPath(QURL::FromText("http://proxy/"), "/"), nullptr);
}

TEST(AuthCache, KeepsTenRealmsAndTenPathsOfEach) {
    CacheWorld world;
    for (int i = 0; i < 11; i++) {
        EXPECT_EQ(world.cache.LookupByRealm(kOrigin, "r0", AuthScheme::kBasic) != nullptr, i > 0);  // use doesn't save it
        world.Add("r" + std::to_string(i), "/");
    }
    EXPECT_EQ(world.cache.LookupByRealm(kOrigin, "r0", AuthScheme::kBasic), nullptr);
    EXPECT_NE(world.cache.LookupByRealm(kOrigin, "r1", AuthScheme::kBasic), nullptr);

    HttpAuthCacheEntry& entry = world.Add("paths", "/x/a/");
    for (const char* path : {"/x/", "/x/b/c", "/y/1", "/z/1"}) entry.AddProtectedPath(path);
    EXPECT_EQ(entry.paths, (std::vector<std::string>{"/z/", "/y/", "/x/"}));
    for (int i = 0; i < 8; i++) entry.AddProtectedPath("/" + std::to_string(i) + "/");
    EXPECT_EQ(entry.paths.size(), 10u);
    EXPECT_EQ(entry.paths.back(), "/y/");
}

TEST(AuthCache, RemovesOnlyTheCredentialsThatFailed) {
    CacheWorld world;
    world.Add("r", "/");
    EXPECT_FALSE(world.cache.Remove(kOrigin, "r", AuthScheme::kBasic, {u"u", u"P"}));
    EXPECT_TRUE(world.cache.Remove(kOrigin, "r", AuthScheme::kBasic, {u"u", u"p"}));
    EXPECT_FALSE(world.cache.RefreshStaleChallenge(kOrigin, "r", AuthScheme::kBasic, "Basic"));
}

// ---- The controller

struct AuthWorld : CacheWorld {
    const std::unique_ptr<AuthSchemeRegistry> registry = AuthSchemeRegistry::CreateDefault();
    std::shared_ptr<AuthChallengeController> controller;
    HttpRequestInfo request;

    void Start(const std::string& url, AuthTarget target = AuthTarget::kServer) {
        request = GetRequest(url);
        controller = std::make_shared<AuthChallengeController>(target, request.url, &cache, registry.get());
    }
    /// The header that the next request carries.
    std::string Sent() {
        EXPECT_EQ(controller->PrepareAuthToken(request, nullptr, {}), OK);
        HttpRequestHeaders headers;
        controller->AddAuthHeader(headers);
        std::string value;
        headers.FindHeaderValue("Authorization", value);
        return value;
    }
    /// What happens next.
    std::string Challenge(const std::string& challenge, bool do_not_send_auth = false) {
        const HttpResponseHeaders headers = Headers("WWW-Authenticate: " + challenge + "\r\n");
        const int result = controller->HandleChallenge(headers, do_not_send_auth, false, {});
        if (result != OK) return NetErrorShortName(result);
        if (controller->HasAuth()) return "goes on";
        const auto info = controller->ChallengeInfo();
        return info ? "asks for " + info->realm : "gives up";
    }
};

const std::string kBasicAB = "Basic YTpi", kBasicCD = "Basic Yzpk";

TEST(AuthController, AsksTheUserAndRemembers) {
    AuthWorld world;
    world.Start("http://a/x/1");
    EXPECT_EQ(world.Sent(), "");
    EXPECT_EQ(world.Challenge("Basic realm=home"), "asks for home");
    EXPECT_EQ(*world.controller->ChallengeInfo(), (AuthChallengeInfo{false, {"a", 80}, "basic", "home"}));
    world.controller->SupplyCredentials({u"a", u"b"});
    EXPECT_EQ(world.Sent(), kBasicAB);

    world.Start("http://a/x/2");
    EXPECT_EQ(world.Sent(), kBasicAB);                                  // before anybody asks
    EXPECT_EQ(world.Challenge("Basic realm=other"), "asks for other");  // which says nothing of the first
    world.Start("http://a/x/3");
    EXPECT_EQ(world.Sent(), kBasicAB);
    EXPECT_EQ(world.Challenge("Basic realm=home"), "asks for home");  // they are wrong now
    EXPECT_EQ(world.cache.LookupByPath(kOrigin, "/x/"), nullptr);

    world.Start("http://a/y");
    EXPECT_EQ(world.Challenge("Basic realm=home", true), "gives up");
    EXPECT_EQ(world.Challenge("Unknown"), "gives up");
}

TEST(AuthController, TriesTheCredentialsInTheURLOnce) {
    AuthWorld world;
    world.Start("http://c:d@a/");
    EXPECT_EQ(world.Sent(), "");
    EXPECT_EQ(world.Challenge("Basic realm=home"), "goes on");
    EXPECT_EQ(world.Sent(), kBasicCD);
    EXPECT_EQ(world.Challenge("Basic realm=home"), "asks for home");
    world.Start("http://c:d@a/");
    world.controller->DisableUrlIdentity();
    EXPECT_EQ(world.Challenge("Basic realm=home"), "asks for home");
}

TEST(AuthController, GoesOnWithAFreshNonceButNotForEver) {
    AuthWorld world;
    world.Start("http://a/");
    EXPECT_EQ(world.Challenge("Digest realm=home, nonce=n, qop=auth"), "asks for home");
    world.controller->SupplyCredentials({u"a", u"b"});
    EXPECT_NE(world.Sent().find("nonce=\"n\""), std::string::npos);
    world.Start("http://a/");
    EXPECT_NE(world.Sent().find("nc=00000002"), std::string::npos);
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(world.Challenge("Digest realm=home, nonce=m, qop=auth, stale=true"), "goes on");
        EXPECT_NE(world.Sent().find("nonce=\"m\""), std::string::npos);
    }
    EXPECT_EQ(world.Challenge("Digest realm=home, nonce=m, qop=auth, stale=true"), "asks for home");
}

TEST(AuthController, TakesTwoRoundsForNTLM) {
    const std::string greeting = "NTLM " + dulm::base64FromBytes(NtlmToken(std::nullopt));
    const std::string challenge = "NTLM " + dulm::base64FromBytes(ServerMessage("01020000"));
    for (const auto& [refusal, outcome] : {std::pair("NTLM"s, "asks for "), std::pair(challenge, "gives up")}) {
        AuthWorld world;
        world.Start("http://a/");
        EXPECT_EQ(world.Challenge("NTLM"), "asks for ");
        world.controller->SupplyCredentials({u"Domain\\User", u"Password"});
        for (int connections = 0; connections < 2; connections++) {  // the first is lost after the answer
            EXPECT_EQ(world.Sent(), greeting);
            EXPECT_EQ(world.Challenge(challenge), "goes on");
            const std::string answer = dulm::bytesFromBase64(world.Sent().substr(5)).value();
            EXPECT_EQ(answer.substr(64, 20), "D\0o\0m\0a\0i\0n\0U\0s\0e\0r\0"s);
        }
        EXPECT_EQ(world.Challenge(refusal), outcome);
    }
}

TEST(AuthController, LeavesASchemeThatCantWorkAside) {
    AuthWorld world;
    world.Start("http://a/");
    world.controller->DisableScheme(AuthScheme::kNTLM);
    EXPECT_EQ(world.Challenge("NTLM\r\nWWW-Authenticate: Basic realm=home"), "asks for home");
}

}  // namespace
}  // namespace net
