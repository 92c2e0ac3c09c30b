/*
 * Drives TLS client sockets against a local test server, mostly over a simulated network whose
 * time the test moves on. A Client first connects plain TCP, hands that socket to the factory and
 * then runs the handshake; the tests look at the connect result, the SSLInfo and the bytes that
 * come back, since the server echoes what it hears. VerifyingClient puts real verification behind
 * this, while TLSWorld scripts the verdict by host name. Settings and context have to be filled in
 * before Prepare makes the socket. The last test builds the NSS socket directly, so that it can
 * choose its thread and destroy it at random moments.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include "net/cert/certificate_database.h"
#include "net/cert/testing/scripted_cert_verifier.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/threading/thread.h"
#include "net/socket/tcp/tcp_client_socket.h"
#include "net/socket/testing/socket_world.h"
#include "net/ssl/cipher_suites.h"
#include "net/ssl/default_client_socket_factory.h"
#include "net/ssl/nss/ssl_client_socket_nss.h"
#include "net/ssl/ssl_connection_status.h"
#include "net/ssl/testing/tls_test_server.h"
#include "platform/system/network_settings.h"

namespace net {
namespace {

using namespace std::literals;

/// A client and what it asks, in any world.
struct Client {
    SSLSettings settings;
    SSLClientSocketContext context;
    std::unique_ptr<SecureClientSocket> socket;

    int Connect(auto& world, const TLSTestServer& server, const std::string& host = "good.test") {
        Prepare(world, server, host);
        return AwaitConnect(world, *socket);
    }
    // Stops short of the TLS handshake, for tests that want to time it or watch it under way. It
    // returns void because ASSERT_EQ can't be used in a function that returns a value.
    void Prepare(auto& world, const TLSTestServer& server, const std::string& host = "good.test") {
        auto tcp = std::make_unique<TCPClientSocket>(AddressList::FromTexts({"127.0.0.1"}, server.port()), nullptr, NetLogSource());
        ASSERT_EQ(AwaitConnect(world, *tcp), OK);
        auto handle = std::make_unique<ClientSocketHandle>();
        handle->SetSocket(std::move(tcp));
        // Replaces the socket of an earlier call, so one Client can connect many times with the
        // same settings and context. That is how the resumption tests get a new socket for each
        // handshake.
        socket = DefaultSocketFactoryInstance().CreateSSLClientSocket(std::move(handle), {host, 443}, settings, context);
    }
};

struct VerifyingClient : Client {
    // Members are initialized before the constructor's body runs, so verifier is already set here
    // although it is declared below.
    VerifyingClient() { context.cert_verifier = verifier.get(); }
    const std::unique_ptr<CertVerifier> verifier = CreateDefaultCertVerifier();
};

/// Whoever it speaks for is named by the case.
struct ServerCase {
    const char* what;
    TLSTestServer::Options options;
    // What Connect must return when the client asks for good.test.
    int result;
};

// Issues the certificates below the given root, so the verdicts hold only if the caller makes that
// same root trusted before it connects.
std::vector<ServerCase> ServerCases(const TestCertificate& root) {
    const TestCertificate intermediate = MakeTestAuthority("An intermediate", &root);
    const auto alt_name = [](const char* name) { return std::vector<std::pair<int, std::string>>{{NID_subject_alt_name, name}}; };
    const auto leaf = [&](TestCertificateOrder order, const TestCertificate& issuer) {
        order.common_name = "A server";
        // The default name goes in only when the order brings no extensions of its own. The
        // expired leaf is thus still for good.test and fails by its date alone, while the one for
        // other.test keeps its own name.
        if (order.extensions.empty()) order.extensions = {{NID_subject_alt_name, "DNS:good.test"}};
        return MakeTestCertificate(order, &issuer);
    };
    const TestCertificate good = leaf({}, root);
    // In most rows one thing differs from the good server, so that the error has a single cause.
    // The row without its intermediate has an issuer that the root did sign, but the server sends
    // the leaf alone, and nothing leads from there to the root. The wildcard directly under "test"
    // is refused, while the one for *.good.test is served beside the plain name. Version 0x0302 is
    // TLS 1.1, below the minimum the caller sets. A server that asks for a certificate still gets
    // a finished handshake, though the client has set none.
    return {
        {"good", {.chain = {good}}, OK},
        {"good, with an intermediate", {.chain = {leaf({}, intermediate), intermediate}}, OK},
        {"good, for all names below", {.chain = {leaf({.extensions = alt_name("DNS:*.good.test, DNS:good.test")}, root)}}, OK},
        {"for somebody else", {.chain = {leaf({.extensions = alt_name("DNS:other.test")}, root)}}, ERR_CERT_COMMON_NAME_INVALID},
        {"for everybody", {.chain = {leaf({.extensions = alt_name("DNS:*.test")}, root)}}, ERR_CERT_COMMON_NAME_INVALID},
        {"expired", {.chain = {leaf({.valid_from = -48h, .valid_to = -1h}, root)}}, ERR_CERT_DATE_INVALID},
        {"not valid yet", {.chain = {leaf({.valid_from = 48h}, root)}}, ERR_CERT_DATE_INVALID},
        {"by nobody we know", {.chain = {leaf({}, MakeTestAuthority("A stranger"))}}, ERR_CERT_AUTHORITY_INVALID},
        {"without its intermediate", {.chain = {leaf({}, MakeTestAuthority("Another one", &root))}}, ERR_CERT_AUTHORITY_INVALID},
        {"of a weak key", {.chain = {leaf({.key = MakeTestRSAKey(768)}, root)}}, ERR_SSL_PROTOCOL_ERROR},
        {"signed by MD5", {.chain = {leaf({.digest = EVP_md5()}, root)}}, ERR_CERT_WEAK_SIGNATURE_ALGORITHM},
        {"of an old version", {.chain = {good}, .max_version = 0x0302}, ERR_SSL_VERSION_OR_CIPHER_MISMATCH},
        {"with old ciphers only", {.chain = {good}, .ciphers = "NULL:ADH"}, ERR_SSL_VERSION_OR_CIPHER_MISMATCH},
        {"cut in the middle of the handshake", {.chain = {good}, .cuts_after = 200}, ERR_CONNECTION_CLOSED},
        {"asking who we are", {.chain = {good}, .asks_for_certificate = true}, OK},
    };
}

// A template over the world, so that the simulated network and the real one run the same cases
// with the same expectations.
void AcceptsOnlyWhatIsGood(auto& world) {
    const TestCertificate root = MakeTestCertificate(
        {.common_name = "The root", .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}}, .key = MakeTestRSAKey(2048)});
    // Comes before the loop, since each VerifyingClient creates its verifier there and has to find
    // the root trusted.
    dulm::NetworkSettings::current().trustAuthority(root.PEM());
    for (const auto& [what, options, result] : ServerCases(root)) {
        SCOPED_TRACE(what);
        TLSTestServer server(options);
        VerifyingClient client;
        client.settings.min_version = kTLS12;
        // Compares names instead of numbers, so that a failure prints which error came.
        EXPECT_EQ(NetErrorShortName(client.Connect(world, server)), NetErrorShortName(result));
        SSLInfo info;
        // A certificate error leaves a connected socket that can tell about its certificate. After
        // a protocol error, or a connection cut off in the handshake, there is nothing to tell.
        EXPECT_EQ(client.socket->GetSSLInfo(info), result == OK || IsCertificateError(result));
        // Has to stand before the write below: up to here the client has sent no data of its own,
        // whatever the result was.
        EXPECT_EQ(server.heard(), "");
        if (result != OK) continue;
        EXPECT_EQ(AwaitWrite(world, *client.socket, "Hello"), 5);
        EXPECT_EQ(AwaitRead(world, *client.socket), "Hello");
    }
}

TEST(SSLClientSocket, AcceptsOnlyWhatIsGood) {
    SocketWorld world;
    AcceptsOnlyWhatIsGood(world);
}

// Runs on the machine's own network. Here the test attaches a message loop to its thread itself,
// before any socket is made.
TEST(SSLClientSocket, AcceptsOnlyWhatIsGoodOnThisMachine) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    AcceptsOnlyWhatIsGood(world);
}

/// It sends a forged twin of the other's intermediate along: of the same name, issuer and number.
TEST(SSLClientSocket, NoServerChangesTheVerdictOnAnother) {
    SocketWorld world;
    const std::vector<std::pair<int, std::string>> authority{{NID_basic_constraints, "critical,CA:TRUE"}};
    const auto make = [&](const char* name, const TestCertificate* issuer) {
        // Every certificate made here has serial number 7, so two of the same name and issuer name
        // differ in their keys and signatures but not in what identifies them.
        return MakeTestCertificate({.common_name = name, .extensions = authority, .serial = "7"}, issuer);
    };
    const TestCertificate root = make("The root of both", nullptr), intermediate = make("The intermediate", &root);
    // The forged intermediate hangs from a root of the right name that isn't trusted. Whoever
    // takes it for the real one can't build a chain that verifies.
    const TestCertificate forged_root = make("The root of both", nullptr), forged = make("The intermediate", &forged_root);
    dulm::NetworkSettings::current().trustAuthority(root.PEM());
    // The liar's own certificate comes straight from the trusted root. Its verdict is OK without
    // the forged intermediate, which is merely sent along.
    TLSTestServer liar({.chain = {MakeTestServerCertificate("liar.test", root), forged}});
    TLSTestServer good({.chain = {MakeTestServerCertificate("good.test", intermediate), intermediate}});
    // The order matters. The liar comes first, so that its forged twin is known before good.test
    // needs the real intermediate; then it comes again, when the real one is known. All three
    // clients live to the end, so whatever their sockets hold on to is still there for the next
    // connection.
    VerifyingClient with_liar, with_good, with_liar_again;
    EXPECT_EQ(with_liar.Connect(world, liar, "liar.test"), OK);
    EXPECT_EQ(with_good.Connect(world, good), OK);
    EXPECT_EQ(with_liar_again.Connect(world, liar, "liar.test"), OK);
}

/// A server whose certificate is judged by the test.
struct TLSWorld : SocketWorld {
    // Sets the pointer in the body, when both verifier and client exist.
    explicit TLSWorld(int seed = 0) : SocketWorld(seed) { client.context.cert_verifier = &verifier; }

    TLSTestServer::Options Options() const { return {.chain = {certificate}}; }

    // Made for no host in particular, which does no harm: the scripted verifier gives the verdict,
    // and a host without an entry in its verdicts gets OK.
    const TestCertificate certificate = MakeTestAuthority("A server");
    ScriptedCertVerifier verifier;
    // Declared after the verifier and so destroyed before it: the socket inside must not outlive
    // what its context points to.
    Client client;
};

TEST(SSLClientSocket, ConnectsAgain) {
    SocketWorld world;
    const TestCertificate root = MakeTestAuthority("The root");
    dulm::NetworkSettings::current().trustAuthority(root.PEM());
    TLSTestServer server({.chain = {MakeTestCertificate({.extensions = {{NID_subject_alt_name, "DNS:good.test"}}}, &root)}});
    VerifyingClient client;
    EXPECT_EQ(client.Connect(world, server), OK);
    // The same object connects a second time, without Prepare. Disconnect must therefore leave it
    // fit for a whole new connection, and the echo shows that bytes flow both ways again.
    client.socket->Disconnect();
    EXPECT_EQ(AwaitConnect(world, *client.socket), OK);
    EXPECT_EQ(AwaitWrite(world, *client.socket, "Hello"), 5);
    EXPECT_EQ(AwaitRead(world, *client.socket), "Hello");
}

TEST(SSLClientSocket, SaysNothingBeforeTheVerdict) {
    TLSWorld world;
    TLSTestServer server(world.Options());
    // Long enough to keep the verdict open while the test tries to write and read.
    world.verifier.delay = 5s;
    world.verifier.verdicts["good.test"] = ERR_CERT_REVOKED;
    world.client.Prepare(world, server);
    SecureClientSocket& socket = *world.client.socket;
    Outcome connect;
    // The outcome takes what Connect returns at once, here ERR_IO_PENDING, and its callback puts
    // the final result in the same place later.
    connect = socket.Connect(connect.Callback());
    // Once the verifier has been asked, the server's certificate is here but the verdict isn't.
    // This is the moment at which data could slip out too early.
    ASSERT_TRUE(world.runUntil([&] { return !world.verifier.questions.empty(); }));
    EXPECT_EQ(AwaitWrite(world, socket, "secret"), ERR_SOCKET_NOT_CONNECTED);
    // AwaitRead gives either the data or the name of the error, hence the text.
    EXPECT_EQ(AwaitRead(world, socket), "ERR_SOCKET_NOT_CONNECTED");
    EXPECT_FALSE(socket.IsConnected());
    // Six seconds take the clock past the verifier's five.
    world.run(6s);
    // The verdict itself is the result of Connect, and the refused write wasn't kept back to be
    // sent after it.
    EXPECT_EQ(connect.result, ERR_CERT_REVOKED);
    EXPECT_EQ(server.heard(), "");
}

// The server's order decides: the client names HTTP/1.1 first, yet the server, which puts h2
// first, gets h2. When one side has no list, nothing is agreed, the connection stands all the same
// and no sample is recorded.
TEST(SSLClientSocket, AgreesOnAProtocol) {
    const struct {
        std::vector<std::string> server;
        std::vector<NextProtocol> client;
        NextProtocol agreed;
        int histogram_samples;
    } cases[] = {
        {{"h2", "http/1.1"}, {kProtocolHTTP11, kProtocolHTTP2}, kProtocolHTTP2, 1},
        {{"http/1.1"}, {kProtocolHTTP11, kProtocolHTTP2}, kProtocolHTTP11, 1},
        {{}, {kProtocolHTTP11, kProtocolHTTP2}, kProtocolUnknown, 0},
        {{"h2"}, {}, kProtocolUnknown, 0},
    };
    for (const auto& [protocols, offer, agreed, samples] : cases) {
        // A new world for each case keeps the cases apart; the first two both expect exactly one
        // sample, not one and then two.
        TLSWorld world;
        auto options = world.Options();
        options.protocols = protocols;
        options.greeting = "Welcome";
        TLSTestServer server(options);
        world.client.settings.next_protocols = offer;
        ASSERT_EQ(world.client.Connect(world, server), OK);
        EXPECT_EQ(world.client.socket->GetNegotiatedProtocol(), agreed);
        EXPECT_EQ(world.client.socket->WasProtocolNegotiated(), agreed != kProtocolUnknown);
        EXPECT_EQ(RecordedSamples("Net.SSLProtocolNegotiation").size(), size_t(samples));
        EXPECT_EQ(AwaitRead(world, *world.client.socket), "Welcome");
        SSLInfo info;
        EXPECT_TRUE(world.client.socket->GetSSLInfo(info));
        // Holds in all cases, also where HTTP/2 wasn't agreed. The suite is taken from the low 16
        // bits of the connection status.
        EXPECT_TRUE(IsCipherSuiteAllowedForHTTP2(CipherSuiteOfConnectionStatus(info.connection_status)));
    }
}

// A full TLS 1.2 handshake takes four one-way trips: hello, the server's answer, the client's
// finish, the server's finish. The client may send data after the second, without waiting for the
// server's finish, if the cipher is strong and a protocol was agreed. Otherwise somebody in
// between might have weakened the choice unnoticed, so Connect has to wait for all four.
TEST(SSLClientSocket, SpeaksBeforeTheServerHasFinishedOnlyWhenNobodyCanHaveMeddled) {
    const struct {
        const char* what;
        const char* ciphers;
        std::vector<NextProtocol> offer;
        int one_way_trips;
    } cases[] = {
        {"strong, with a protocol", "ALL", {kProtocolHTTP11}, 2},
        {"no protocol agreed", "ALL", {}, 4},
        {"an old cipher", "ECDHE-ECDSA-AES128-SHA", {kProtocolHTTP11}, 4},
    };
    for (const auto& [what, ciphers, offer, trips] : cases) {
        TLSWorld world;
        // The verdict must cost no time, or the count of trips below would be off.
        world.verifier.is_synchronous = true;
        auto options = world.Options();
        options.ciphers = ciphers;
        options.protocols = {"http/1.1"};
        TLSTestServer server(options);
        world.client.settings.next_protocols = offer;
        world.client.Prepare(world, server);
        // Taken after Prepare, so that the TCP connection, which is made there, isn't counted.
        const auto start = world.engine.now();
        ASSERT_EQ(AwaitConnect(world, *world.client.socket), OK);
        // Nothing but the network takes time here, so the elapsed time divided by the latency of
        // one direction is the number of trips.
        EXPECT_EQ((world.engine.now() - start) / world.network->latency, trips) << what;
    }
}

TEST(SSLClientSocket, ResumesOnlySessionsThatWereVerified) {
    TLSWorld world;
    auto options = world.Options();
    options.protocols = {"http/1.1"};
    TLSTestServer server(options);
    // Makes a new socket, sends one byte there and back, and tells whether the handshake was full
    // or resumed. A certificate error may be expected too, since such a socket is connected and
    // carries data.
    const auto handshake = [&](int expected = OK) {
        EXPECT_EQ(world.client.Connect(world, server), expected);
        EXPECT_EQ(AwaitWrite(world, *world.client.socket, "x"), 1);
        // The echo can't come before the server has finished. When Connect returns early, as in
        // the round with a protocol, this makes sure that the handshake is complete before the
        // next connection looks for its session.
        EXPECT_EQ(AwaitRead(world, *world.client.socket), "x");
        SSLInfo info;
        EXPECT_TRUE(world.client.socket->GetSSLInfo(info));
        return info.handshake_type;
    };
    // The first round offers no protocol and waits for the server's finish; the second offers one
    // and may go ahead of it. In both, the session must become resumable only by a good verdict.
    for (const bool with_false_start : {false, true}) {
        SCOPED_TRACE(with_false_start);
        if (with_false_start) world.client.settings.next_protocols = {kProtocolHTTP11};
        // Each round has a shard of its own, or the second would resume the session of the first
        // and its full handshakes would not happen.
        world.client.context.ssl_session_cache_shard = with_false_start ? "fast" : "";
        world.verifier.verdicts["good.test"] = ERR_CERT_DATE_INVALID;
        EXPECT_EQ(handshake(ERR_CERT_DATE_INVALID), SSLInfo::HANDSHAKE_FULL);
        world.verifier.verdicts.clear();
        // Full although the server and the shard are the same: the session before it ended in a
        // certificate error, and resuming it would pass over the verdict. The next call resumes
        // the session made here.
        EXPECT_EQ(handshake(), SSLInfo::HANDSHAKE_FULL);
        EXPECT_EQ(handshake(), SSLInfo::HANDSHAKE_RESUME);
    }
    // Sessions from the earlier rounds must not show up under a new shard, so the first handshake
    // is full and the second resumes it.
    world.client.context.ssl_session_cache_shard = "other";
    EXPECT_EQ(handshake(), SSLInfo::HANDSHAKE_FULL);
    EXPECT_EQ(handshake(), SSLInfo::HANDSHAKE_RESUME);
    CertificateDatabase::Get().NotifyObservers(&CertificateDatabase::Observer::OnCACertChanged);
    // Gives the notification time to arrive. After it, sessions verified under the old set of
    // authorities must be gone.
    world.run(1ms);
    EXPECT_EQ(handshake(), SSLInfo::HANDSHAKE_FULL);
}

TEST(SSLClientSocket, KnowsAllCertificatesOfAResumedSession) {
    TLSWorld world;
    const TestCertificate intermediate = MakeTestAuthority("An intermediate");
    TLSTestServer server({.chain = {MakeTestCertificate({.common_name = "A server"}, &intermediate), intermediate}});
    // The first pass fills the session cache and the second resumes from it. A TLS 1.2 server
    // sends no certificates when it resumes, so the intermediate must come from what was kept with
    // the session.
    for (const auto handshake : {SSLInfo::HANDSHAKE_FULL, SSLInfo::HANDSHAKE_RESUME}) {
        ASSERT_EQ(world.client.Connect(world, server), OK);
        EXPECT_EQ(AwaitWrite(world, *world.client.socket, "x"), 1);
        EXPECT_EQ(AwaitRead(world, *world.client.socket), "x");
        SSLInfo info;
        ASSERT_TRUE(world.client.socket->GetSSLInfo(info));
        EXPECT_EQ(info.handshake_type, handshake);
        EXPECT_EQ(info.cert->intermediate_ca_certs().size(), 1u) << "it will be verified again";
    }
}

TEST(SSLClientSocket, TellsTheFactsOfTheConnection) {
    TLSWorld world;
    auto options = world.Options();
    options.ciphers = "ECDHE-ECDSA-AES128-GCM-SHA256";
    TLSTestServer server(options);
    ASSERT_EQ(world.client.Connect(world, server), OK);
    SSLInfo info;
    ASSERT_TRUE(world.client.socket->GetSSLInfo(info));
    // 0xC02B is the registered number of the one suite that the server was given above.
    EXPECT_EQ(CipherSuiteOfConnectionStatus(info.connection_status), 0xC02B);
    EXPECT_EQ(VersionOfConnectionStatus(info.connection_status), kTLS12);
    EXPECT_EQ(info.security_bits, 128);
    EXPECT_EQ(*info.cert->cert_handle(), world.certificate.DER());

    std::string material, other_material;
    EXPECT_EQ(world.client.socket->ExportKeyingMaterial("EXPORTER-test", std::nullopt, material, 20), OK);
    // Label and length are the same as before and just the context differs, which has to be enough
    // to give other bytes.
    EXPECT_EQ(world.client.socket->ExportKeyingMaterial("EXPORTER-test", "context", other_material, 20), OK);
    EXPECT_EQ(material.size(), 20u);
    EXPECT_NE(material, other_material);
    EXPECT_EQ(world.client.socket->GetChannelBinding(material), ERR_NOT_IMPLEMENTED);
}

TEST(SSLClientSocket, HeedsItsSettings) {
    // Refuses every host, so the result shows whether the socket asked for the pins at all.
    struct Pins : PublicKeyPins {
        bool VerifyPublicKeyPins(const std::string&, bool, const HashValueVector&, std::string& log) override {
            log = "another key";
            return false;
        }
    } pins;
    TLSWorld world;
    auto options = world.Options();
    TLSTestServer server(options);
    // Changed after the first server was made, so only old_server is held to TLS 1.0.
    options.max_version = 0x0301;
    TLSTestServer old_server(options);

    using Change = std::function<void(Client&)>;
    const Change pin_another_key = [&](Client& client) { client.context.transport_security_state = &pins; };
    const Change accept_it = [&](Client& client) {
        client.settings.allowed_bad_certs = {{world.certificate.DER(), CERT_STATUS_AUTHORITY_INVALID}};
    };
    // Acts like a second try at a lower version. A server that can do more refuses it. The old
    // server agrees to TLS 1.0, and then the client itself finds that too low for a fallback.
    const Change fall_back = [](Client& client) {
        client.settings.version_fallback = true;
        client.settings.max_version = kTLS10;
    };
    // A minimum of 0x0400 lies above the highest version, kTLS12, which leaves an empty range.
    const Change know_no_version = [](Client& client) { client.settings.min_version = 0x0400; };
    const struct {
        const char* what;
        Change change;
        // The verdict is what the verifier says, the result what Connect makes of it. Pins are
        // asked when the verdict is OK or when merely the revocation is unknown; a wrong date goes
        // first. An accepted certificate connects with OK but keeps its error in the status.
        int verdict, result;
        CertStatus status = 0;
        bool is_old_server = false;
    } cases[] = {
        {"another key is pinned", pin_another_key, OK, ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN},
        {"pins count when revocation is unknown", pin_another_key, ERR_CERT_UNABLE_TO_CHECK_REVOCATION,
         ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN, CERT_STATUS_UNABLE_TO_CHECK_REVOCATION},
        {"a worse error comes first", pin_another_key, ERR_CERT_DATE_INVALID, ERR_CERT_DATE_INVALID, CERT_STATUS_DATE_INVALID},
        {"the user has accepted it", accept_it, ERR_CERT_AUTHORITY_INVALID, OK, CERT_STATUS_AUTHORITY_INVALID},
        {"the server could do better", fall_back, OK, ERR_SSL_INAPPROPRIATE_FALLBACK},
        {"it can't, but that is too low", fall_back, OK, ERR_SSL_FALLBACK_BEYOND_MINIMUM_VERSION, 0, true},
        {"no version", know_no_version, OK, ERR_NO_SSL_VERSIONS_ENABLED},
    };
    for (const auto& [what, change, verdict, result, status, is_old_server] : cases) {
        SCOPED_TRACE(what);
        world.verifier.verdicts["good.test"] = verdict;
        // A new client for each case, so that no change reaches the next one. The verifier is
        // shared, and its verdict is set anew above.
        Client client = {.context = {.cert_verifier = &world.verifier}};
        change(client);
        EXPECT_EQ(NetErrorShortName(client.Connect(world, is_old_server ? old_server : server)), NetErrorShortName(result));
        SSLInfo info;
        // The return value isn't checked, because some cases end without a certificate to tell of;
        // their status is expected to be 0, as it starts.
        client.socket->GetSSLInfo(info);
        EXPECT_EQ(info.cert_status, status);
    }
}

TEST(SSLClientSocket, TakesExtendedValidationFromCertificatesThatNoLogKnows) {
    struct Logs : CTVerifier {
        CTVerifyResult answer;
        int Verify(const X509Certificate&, const std::string&, const std::string&, CTVerifyResult* result, const BoundNetLog&) override {
            *result = answer;
            return OK;
        }
    } logs;
    CertPolicyEnforcer enforcer;
    TLSWorld world;
    TLSTestServer server(world.Options());
    world.client.context.cert_transparency_verifier = &logs;
    world.client.context.cert_policy_enforcer = &enforcer;
    world.verifier.results["good.test"] = {.verified_cert = MakeTestChain({world.certificate}), .cert_status = CERT_STATUS_IS_EV};
    const auto embedded = std::make_shared<SignedCertificateTimestamp>();
    // With two valid timestamps the certificate keeps its extended validation. With one it loses
    // that status, though the connection still succeeds.
    for (const size_t timestamps : {2u, 1u}) {
        // The timestamp from an unknown log comes in both rounds and doesn't count: in the second
        // round one valid and one unknown make two, yet that isn't enough.
        logs.answer = {.valid = {timestamps, embedded}, .from_unknown_logs = {embedded}};
        ASSERT_EQ(world.client.Connect(world, server), OK);
        SSLInfo info;
        ASSERT_TRUE(world.client.socket->GetSSLInfo(info));
        EXPECT_EQ(info.cert_status, timestamps == 2 ? CertStatus(CERT_STATUS_IS_EV) : 0);
        // All are reported, the valid ones first and the unknown one last: three entries in the
        // first round, two in the second.
        ASSERT_EQ(info.signed_certificate_timestamps.size(), timestamps + 1);
        EXPECT_EQ(info.signed_certificate_timestamps.front().status, SCT_STATUS_OK);
        EXPECT_EQ(info.signed_certificate_timestamps.back().status, SCT_STATUS_LOG_UNKNOWN);
    }
}

TEST(SSLClientSocket, GivesTheLastBytesBeforeTheEnd) {
    TLSWorld world;
    TLSTestServer server(world.Options());
    ASSERT_EQ(world.client.Connect(world, server), OK);
    server.Say("The last words");
    server.HangUp();
    // Lets both the data and the end arrive before anybody reads. The end must not push aside the
    // 14 bytes that came before it.
    world.run(1s);
    EXPECT_FALSE(world.client.socket->IsConnectedAndIdle());
    EXPECT_EQ(AwaitRead(world, *world.client.socket, 8), "The last");
    EXPECT_EQ(AwaitRead(world, *world.client.socket, 4096), " words");
    // The empty read is the end of the stream, and it comes after the last byte was handed out.
    EXPECT_EQ(AwaitRead(world, *world.client.socket), "");
    EXPECT_FALSE(world.client.socket->IsConnected());
}

/// A connection that is idle serves the next request, which would take the rest for its answer.
TEST(SSLClientSocket, IsNotIdleWhileAnythingIsUnread) {
    TLSWorld world;
    TLSTestServer server(world.Options());
    ASSERT_EQ(world.client.Connect(world, server), OK);
    server.Say("The answer, and more");
    // Takes 10 of 20 bytes. The rest came in the same message and may already lie decrypted inside
    // the TLS layer, so looking at the TCP socket alone would not find it.
    EXPECT_EQ(AwaitRead(world, *world.client.socket, 10), "The answer");
    EXPECT_FALSE(world.client.socket->IsConnectedAndIdle());
    EXPECT_EQ(AwaitRead(world, *world.client.socket), ", and more");
    EXPECT_TRUE(world.client.socket->IsConnectedAndIdle());
    server.Say("While nobody reads");
    // This time the bytes arrive with no read under way, and the socket must notice them all the
    // same.
    world.run(1s);
    EXPECT_FALSE(world.client.socket->IsConnectedAndIdle());
}

TEST(SSLClientSocket, RefusesToTalkOnWithSomebodyElse) {
    TLSWorld world;
    const TestCertificate other = MakeTestAuthority("Another server");
    for (const bool is_same : {true, false}) {
        TLSTestServer server(world.Options());
        // Must be set before Connect makes the socket; the server starts a second handshake on the
        // open connection.
        world.client.settings.renegotiation_allowed_by_default = true;
        ASSERT_EQ(world.client.Connect(world, server), OK);
        server.Renegotiate(is_same ? world.certificate : other);
        Outcome read;
        const auto buffer = std::make_shared<IOBuffer>(100);
        // The new handshake is dealt with while this read waits. With the same certificate the
        // read goes on to the 7 bytes of "It's me"; with another it ends in an error and the data
        // isn't delivered.
        read = world.client.socket->Read(buffer, 100, read.Callback());
        world.run(1s);
        server.Say("It's me");
        world.run(1s);
        EXPECT_EQ(read.result, is_same ? 7 : int(ERR_SSL_SERVER_CERT_CHANGED));
    }
}

/// Sends and hears at the same time, in pieces of any size; the server says the same back.
class Exchange {
public:
    // Starts both directions at once; from then on each keeps itself going through its callbacks.
    // The socket and this object have to stay while callbacks may still come.
    Exchange(SecureClientSocket& socket, size_t size) : socket_(socket), size_(size) {
        Write();
        Read();
    }
    // An error ends the exchange too, so a caller has to ask IsRight as well.
    bool IsDone() const { return heard_.size() == size_ || error_ != OK; }
    bool IsRight() const { return heard_ == said_; }

private:
    // Picks the bound first: half of the lengths lie between 1 and 100, the others between 1 and
    // 40000, so that tiny pieces are common.
    int AnyLength() const { return int(1 + dulm::randomBelow(dulm::randomBelow(2) ? 100 : 40000)); }
    void Write() {
        while (said_.size() < size_) {
            // New bytes are drawn only when the last piece is used up. If 200 of 500 bytes were
            // taken, the next write offers the remaining 300, as a stream needs it.
            if (piece_.empty()) piece_ = dulm::randomBytes(std::min(size_t(AnyLength()), size_ - said_.size()));
            const auto buffer = std::make_shared<StringIOBuffer>(piece_);
            const int count = socket_.Write(buffer, int(piece_.size()), [this](int later) {
                if (Said(later)) Write();
            });
            // A pending write is counted later by its callback, any other right here, so no count
            // is used twice. The loop also spares a recursion for each write that completes at
            // once.
            if (count == ERR_IO_PENDING || !Said(count)) return;
        }
    }
    bool Said(int count) {
        // Keeps the error and returns false, which stops the loop or callback that asked.
        if (count <= 0) return error_ = count, false;
        said_ += piece_.substr(0, size_t(count));
        piece_.erase(0, size_t(count));
        return true;
    }
    void Read() {
        for (;;) {
            const int length = AnyLength();
            const auto buffer = std::make_shared<IOBuffer>(size_t(length));
            // The callback holds the buffer as well, because it reads the bytes from it after this
            // function has returned.
            const int count = socket_.Read(buffer, length, [this, buffer](int later) {
                if (Heard(*buffer, later)) Read();
            });
            if (count == ERR_IO_PENDING || !Heard(*buffer, count)) return;
        }
    }
    bool Heard(const IOBuffer& buffer, int count) {
        if (count <= 0) return error_ = count, false;
        heard_.append(buffer.data(), size_t(count));
        return true;
    }

    SecureClientSocket& socket_;
    const size_t size_;
    std::string piece_, said_, heard_;
    int error_ = OK;
};

/// With NSS on the network's thread, and on one of its own.
TEST(SSLClientSocket, LosesNothingHoweverTheBytesTravelAndWheneverItEnds) {
    for (int seed = 0; seed < dulm::seeds(60) && !HasFailure(); ++seed) {
        TLSWorld world(seed);
        Thread nss_thread("NSS");
        // Odd seeds run NSS on a thread of its own, even ones on the network's.
        const bool has_own_thread = seed % 2;
        if (has_own_thread) nss_thread.Start();
        world.network->jitter = 5ms;
        // Every third seed sends single bytes, which cuts every TLS record into pieces.
        world.network->segmentSize = seed % 3 == 0 ? 1 : 1 + dulm::randomBelow(20000);
        world.network->window = 1 + dulm::randomBelow(30000);
        TLSTestServer server(world.Options());
        auto tcp = std::make_unique<TCPClientSocket>(AddressList::FromTexts({"127.0.0.1"}, server.port()), nullptr, NetLogSource());
        ASSERT_EQ(AwaitConnect(world, *tcp), OK);
        auto handle = std::make_unique<ClientSocketHandle>();
        handle->SetSocket(std::move(tcp));
        const std::shared_ptr<TaskRunner> runner = has_own_thread ? nss_thread.task_runner() : GetCurrentThreadTaskRunner();
        // Built without the factory, since the test has to choose the task runner that NSS works
        // on.
        auto socket = std::make_unique<SSLClientSocketNSS>(runner, std::move(handle), HostPortPair{"good.test", 443}, SSLSettings(),
                                                           world.client.context);
        Outcome connect;
        connect = socket->Connect(connect.Callback());
        // Seeds 4, 9, 14 and so on. They are even and odd in turn, so both ways of threading are
        // cut short.
        const bool ends_early = seed % 5 == 4;
        if (ends_early) {
            // Stops at a random moment, which may lie within the handshake or after it.
            world.run(dulm::randomBelow(300) * 1ms);
            if (connect.result == OK) {
                Exchange exchange(*socket, 100000);
                world.run(dulm::randomBelow(300) * 1ms);
                // The socket goes while the exchange still exists, and the world runs on before
                // the block ends. A callback that came late would thus meet a living object.
                socket.reset();
                world.run(1s);
            }
            // Does nothing if the socket is already gone; otherwise this destroys it in the middle
            // of connecting. The second after it lets tasks left on either thread run without
            // their socket.
            socket.reset();
            world.run(1s);
            continue;
        }
        ASSERT_TRUE(world.runUntil([&] { return connect.result != ERR_IO_PENDING; }, 100s)) << seed;
        ASSERT_EQ(connect.result, OK);
        // With very small segments, 3000 bytes already make thousands of them; 200000 would take
        // far too long.
        Exchange exchange(*socket, world.network->segmentSize < 100 ? 3000 : 200000);
        EXPECT_TRUE(world.runUntil([&] { return exchange.IsDone(); }, 1000s)) << seed;
        EXPECT_TRUE(exchange.IsRight()) << seed;
    }
}

}  // namespace
}  // namespace net
