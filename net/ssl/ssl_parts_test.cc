/*
 * Checks the smaller pieces around the TLS socket without a server: the memory buffers that stand
 * between NSS and the network, the order of cipher suites, the translation of errors, the settings
 * and the cache of client certificates. The Memio tests play both sides, calling NSPR's read and
 * write as NSS would and moving bytes through MemioState as the network would. Most of the others
 * compare plain functions with fixed values.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <prerror.h>
#include <prio.h>

#include "net/base/load_flags.h"
#include "net/runtime/values.h"
#include "net/socket/testing/socket_world.h"
#include "net/ssl/cipher_suites.h"
#include "net/ssl/client_cert_cache.h"
#include "net/ssl/nss/memio.h"
#include "net/ssl/nss/ssl_errors.h"
#include "net/ssl/nss/ssl_library.h"
#include "net/ssl/ssl_client_socket.h"
#include "net/ssl/ssl_settings_service.h"

namespace net {
namespace {

using namespace std::literals;

TEST(Memio, KeepsOneByteFreeAndGoesRound) {
    // One place stays empty, so that a full ring can be told from an empty one: 10 places hold 9
    // bytes.
    MemioRing ring(10);
    char taken[20];
    EXPECT_EQ(ring.Put("0123456789", 10), 9);
    EXPECT_TRUE(ring.FreeRun().empty());
    EXPECT_EQ(ring.Take(taken, 6), 6);
    // After six were taken, "678" is left and six places are free, so six of the eight letters
    // fit. The "a" goes into the last place and "bcdef" starts again at the front, which gives the
    // two runs below.
    EXPECT_EQ(ring.Put("abcdefgh", 8), 6);
    EXPECT_EQ(ring.FilledRun(), "678a");
    EXPECT_EQ(ring.WrappedRun(), "bcdef");
    EXPECT_EQ(ring.Take(taken, 20), 9);
    EXPECT_EQ(std::string_view(taken, 9), "678abcdef");
}

TEST(Memio, TellsWhatNSSWaitsForAndHowItEnded) {
    const std::unique_ptr<PRFileDesc, PRStatus (*)(PRFileDesc*)> layer(CreateMemioLayer(100, 5), PR_Close);
    MemioState& state = MemioStateOf(layer.get());
    char buffer[10];
    EXPECT_EQ(PR_Read(layer.get(), buffer, 10), -1);
    EXPECT_EQ(PR_GetError(), PR_WOULD_BLOCK_ERROR);
    // The layer remembers how much the failed read asked for, which tells the network side how
    // much to fetch.
    EXPECT_EQ(state.WantedReadLength(), 10);
    std::copy_n("four", 4, state.ReceiveSpace().data());
    state.CommitReceived(4);
    // Zero marks the end of the stream. It takes effect after the four bytes before it have been
    // read.
    state.CommitReceived(0);
    EXPECT_EQ(PR_Read(layer.get(), buffer, 10), 4);
    EXPECT_EQ(PR_Read(layer.get(), buffer, 10), 0);

    // A send ring of 5 holds 4, so half of the text is taken.
    EXPECT_EQ(PR_Write(layer.get(), "too much", 8), 4);
    EXPECT_EQ(state.PendingSend().first, "too ");
    // An error code in place of a count is kept for whoever asks for the pending send.
    state.CommitSent(PR_CONNECT_RESET_ERROR);
    EXPECT_EQ(state.PendingSend().error, PR_CONNECT_RESET_ERROR);
}

TEST(Memio, WhatCameBeforeAWriteFailedIsRead) {
    const std::unique_ptr<PRFileDesc, PRStatus (*)(PRFileDesc*)> layer(CreateMemioLayer(100, 5), PR_Close);
    MemioState& state = MemioStateOf(layer.get());
    state.CommitSent(PR_CONNECT_RESET_ERROR);
    // Once sending has failed, all 12 bytes are accepted, although the ring holds just 4.
    EXPECT_EQ(PR_Write(layer.get(), "what is left", 12), 12) << "else NSS reads nothing more";
    char buffer[10];
    EXPECT_EQ(PR_Read(layer.get(), buffer, 10), -1);
    // The failed write must not turn into an error of the read, which still waits for bytes.
    EXPECT_EQ(PR_GetError(), PR_WOULD_BLOCK_ERROR);
    std::copy_n("four", 4, state.ReceiveSpace().data());
    state.CommitReceived(4);
    EXPECT_EQ(PR_Read(layer.get(), buffer, 10), 4);
}

TEST(SSLLibrary, OffersFirstWhatTheProcessorIsGoodAt) {
    using testing::ElementsAre;
    const auto first = [](bool has_avx, bool has_aesni) {
        std::vector<uint16_t> order = ssl::CipherSuitesByPreference({.has_avx = has_avx, .has_aesni = has_aesni});
        order.resize(5);
        return order;
    };
    constexpr uint16_t kChaCha20[] = {0xCCA9, 0xCCA8}, kAESGCM[] = {0xC02B, 0xC02F, 0x009E};
    EXPECT_THAT(first(true, true), ElementsAre(kAESGCM[0], kAESGCM[1], kAESGCM[2], kChaCha20[0], kChaCha20[1]));
    EXPECT_THAT(first(true, false), ElementsAre(kChaCha20[0], kChaCha20[1], kAESGCM[0], kAESGCM[1], kAESGCM[2]));
    // AES-GCM goes first only with both features. AES-NI without AVX gives the same order as
    // having no AES-NI.
    EXPECT_EQ(first(false, true), first(true, false));
}

TEST(SSLErrors, AreTranslatedBothWays) {
    EXPECT_EQ(ssl::MapNSSErrorToNetError(-12200), ERR_SSL_PROTOCOL_ERROR);
    EXPECT_EQ(ssl::MapNSSErrorToNetError(-8100), ERR_FAILED);
    EXPECT_EQ(ssl::MapNSSErrorToNetError(PR_END_OF_FILE_ERROR), ERR_CONNECTION_CLOSED);
    EXPECT_EQ(ssl::MapNSSClientFailure(-12195), ERR_BAD_SSL_CLIENT_AUTH_CERT);
    // A positive result is a byte count and passes unchanged; errors are translated, and
    // ERR_ABORTED, having no counterpart, becomes the unknown error.
    EXPECT_EQ(ssl::MapErrorToNSS(1500), 1500);
    EXPECT_EQ(ssl::MapErrorToNSS(ERR_CONNECTION_RESET), PR_CONNECT_RESET_ERROR);
    EXPECT_EQ(ssl::MapErrorToNSS(ERR_ABORTED), PR_UNKNOWN_ERROR);
}

TEST(CipherSuites, AreJudged) {
    const struct {
        uint16_t suite;
        // Two separate judgements: 0x009E is strong and still not allowed for HTTP/2.
        bool is_strong, is_allowed_for_http2;
    } cases[] = {{0xC02F, true, true}, {0x009E, true, false}, {0xC013, false, false}, {0xCC13, true, true}, {0x1301, false, false}};
    for (const auto& [suite, is_strong, is_allowed] : cases) {
        EXPECT_EQ(IsStrongCipherSuite(suite), is_strong) << suite;
        EXPECT_EQ(IsCipherSuiteAllowedForHTTP2(suite), is_allowed) << suite;
    }
    EXPECT_EQ(GetCipherProperties(0x003C), (CipherProperties{KeyExchange::kRSA, SuiteCipher::kAES128CBC, SuiteMAC::kSHA256}));
}

TEST(SSLSettings, SayWhatTheVerifierShallDoAndWhatTheUserHasAccepted) {
    SSLSettings settings;
    EXPECT_EQ(settings.max_version, kTLS12);
    EXPECT_EQ(CertVerifyFlagsFromSSLSettings(settings), 4);
    settings.revocation_checking = settings.verify_ev_cert = true;
    // The two switches add 3 to the 4 that is there by default.
    EXPECT_EQ(CertVerifyFlagsFromSSLSettings(settings), 7);
    settings.allowed_bad_certs = {{"certificate", 4}, {"certificate", 2}};
    // Of two entries for the same certificate the first counts. Below, a name that is one letter
    // short finds nothing: the whole must match.
    EXPECT_EQ(*settings.FindAllowedBadCert("certificate"), 4u);
    EXPECT_EQ(settings.FindAllowedBadCert("certificat"), nullptr);
}

TEST(SSLClientSocket, OffersHTTP2OnlyWhereItIsAllowed) {
    const std::vector<NextProtocol> protocols{kProtocolHTTP11, kProtocolHTTP2, kProtocolSPDY31};
    // SPDY lies outside the range that is left out, so it stays, and the order is kept.
    EXPECT_EQ(EncodeProtocolList(protocols, false), "\x08http/1.1\x08spdy/3.1");
    EXPECT_EQ(EncodeProtocolList(protocols, true), "\x08http/1.1\x02h2\x08spdy/3.1");
}

TEST(SSLClientSocket, OnlyErrorsOfCertificatesCanBeIgnored) {
    EXPECT_FALSE(IgnoreCertError(ERR_CERT_DATE_INVALID, LOAD_NORMAL));
    EXPECT_TRUE(IgnoreCertError(ERR_CERT_DATE_INVALID, LOAD_IGNORE_ALL_CERT_ERRORS));
    EXPECT_FALSE(IgnoreCertError(ERR_SSL_PROTOCOL_ERROR, LOAD_IGNORE_ALL_CERT_ERRORS));
}

TEST(ClientCertCache, ForgetsItsChoicesWhenThereAreNewCertificates) {
    SocketWorld world;
    ClientCertCache cache;
    X509CertificateRef certificate;
    EXPECT_FALSE(cache.Lookup({"a.test", 443}, certificate));
    // Null is a choice too, namely to send no certificate. Lookup must return true for it, unlike
    // for a host that was never asked about.
    cache.Add({"a.test", 443}, nullptr);
    EXPECT_TRUE(cache.Lookup({"a.test", 443}, certificate));
    CertificateDatabase::Get().NotifyObservers(&CertificateDatabase::Observer::OnCertAdded);
    // The notification needs a turn of the loop before the cache hears of it.
    world.run(1ms);
    EXPECT_FALSE(cache.Lookup({"a.test", 443}, certificate));
}

}  // namespace
}  // namespace net
