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
    void Prepare(auto& world, const TLSTestServer& server, const std::string& host = "good.test") {
        auto tcp = std::make_unique<TCPClientSocket>(AddressList::FromTexts({"127.0.0.1"}, server.port()), nullptr, NetLogSource());
        ASSERT_EQ(AwaitConnect(world, *tcp), OK);
        auto handle = std::make_unique<ClientSocketHandle>();
        handle->SetSocket(std::move(tcp));
        socket = DefaultSocketFactoryInstance().CreateSSLClientSocket(std::move(handle), {host, 443}, settings, context);
    }
};

struct VerifyingClient : Client {
    VerifyingClient() { context.cert_verifier = verifier.get(); }
    const std::unique_ptr<CertVerifier> verifier = CreateDefaultCertVerifier();
};

/// Whoever it speaks for is named by the case.
struct ServerCase {
    const char* what;
    TLSTestServer::Options options;
    int result;
};

std::vector<ServerCase> ServerCases(const TestCertificate& root) {
    const TestCertificate intermediate = MakeTestAuthority("An intermediate", &root);
    const auto alt_name = [](const char* name) { return std::vector<std::pair<int, std::string>>{{NID_subject_alt_name, name}}; };
    const auto leaf = [&](TestCertificateOrder order, const TestCertificate& issuer) {
        order.common_name = "A server";
        if (order.extensions.empty()) order.extensions = {{NID_subject_alt_name, "DNS:good.test"}};
        return MakeTestCertificate(order, &issuer);
    };
    const TestCertificate good = leaf({}, root);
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

void AcceptsOnlyWhatIsGood(auto& world) {
    const TestCertificate root = MakeTestCertificate(
        {.common_name = "The root", .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}}, .key = MakeTestRSAKey(2048)});
    dulm::NetworkSettings::current().trustAuthority(root.PEM());
    for (const auto& [what, options, result] : ServerCases(root)) {
        SCOPED_TRACE(what);
        TLSTestServer server(options);
        VerifyingClient client;
        client.settings.min_version = kTLS12;
        EXPECT_EQ(NetErrorShortName(client.Connect(world, server)), NetErrorShortName(result));
        SSLInfo info;
        EXPECT_EQ(client.socket->GetSSLInfo(info), result == OK || IsCertificateError(result));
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

TEST(SSLClientSocket, AcceptsOnlyWhatIsGoodOnThisMachine) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    AcceptsOnlyWhatIsGood(world);
}

}  // namespace
}  // namespace net
