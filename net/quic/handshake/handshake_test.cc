/*
 * Exercises the parts a QUIC handshake is built from: shared secrets, key derivation, compressed
 * certificate chains, cached server configs, proof verification, channel ids and the stored form
 * of server info. Tests that need a message loop, randomness or statistics first make a
 * HandshakeWorld, and ProofWorld adds a scripted certificate verifier to it. Several inputs are
 * put together byte by byte, so those tests also pin down the formats on the wire and in storage.
 * Good input is often followed by input that is only just wrong, such as one byte or one entry
 * beyond a limit, which has to be refused.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include "net/cert/testing/scripted_cert_verifier.h"
#include "net/cert/testing/test_certificates.h"
#include "net/quic/crypto/crypto_framer.h"
#include "net/quic/crypto/fnv_hash.h"
#include "net/quic/handshake/crypto_client_config.h"
#include "net/quic/handshake/testing/test_signature.h"
#include "net/quic/wire/quic_data_writer.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::literals;

// The result is dereferenced unchecked, so pass only well-formed hex.
std::string Bytes(std::string_view hex) { return *dulm::bytesFromHex(hex); }

// Make it before anything that uses the loop or records statistics; the constructor attaches the
// loop to the simulated world and then starts the recorder.
struct HandshakeWorld : dulm::SimulatedWorld {
    HandshakeWorld() {
        loop.Attach();
        StatisticsRecorder::Initialize();
    }
    MessageLoop loop;
    RandomSource* const random = &DefaultRandomSource::Get();
};

// ---- Keys

TEST(QuicKeyExchange, MultipliesPointsOfCurve25519) {
    // The secrets are raw: 0xa5, the first byte of the first one, has low bits set that X25519
    // clears. The second point ends in 0x93, whose top bit has to be ignored. The products come
    // out right only if the multiplication masks these bits itself.
    const struct {
        const char *secret, *point, *product;
    } cases[] = {
        {"a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4",
         "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c",
         "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552"},
        {"4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d",
         "e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493",
         "95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957"},
    };
    for (const auto& [secret, point, product] : cases) EXPECT_EQ(Curve25519ScalarMult(Bytes(secret), Bytes(point)), Bytes(product));
}

TEST(QuicKeyExchange, BothEndsComputeTheSameSecret) {
    HandshakeWorld world;
    // The sizes are those of the public values: a bare 32-byte coordinate for C255, and for P256 a
    // leading 4 followed by two coordinates of 32 bytes, 65 in all.
    for (const auto& [tag, size] : {std::pair("C255"_tag, 32u), std::pair("P256"_tag, 65u)}) {
        const auto ours = QuicKeyExchange::Create(tag, world.random), theirs = ours->NewKeyPair(world.random);
        EXPECT_EQ(ours->Tag(), tag);
        EXPECT_EQ(ours->PublicValue().size(), size);
        EXPECT_NE(ours->PublicValue(), theirs->PublicValue());
        std::string secret, same_secret;
        ASSERT_TRUE(ours->ComputeSharedKey(theirs->PublicValue(), &secret) && theirs->ComputeSharedKey(ours->PublicValue(), &same_secret));
        EXPECT_EQ(secret, same_secret);
        EXPECT_EQ(secret.size(), 32u);

        // Values by which a stranger would know the secret, or learn something of ours.
        std::string off_the_curve(theirs->PublicValue());
        // Changing the last bit of y keeps the length and the leading 4, so the cheap checks pass
        // and only the derivation itself can notice that the point isn't on the curve.
        off_the_curve.back() = char(off_the_curve.back() ^ 1);
        // For C255, zero and one are points of small order that lead to an all-zero product. The
        // others fail by form: empty, one byte short, or, for P256, 65 bytes that begin with 2
        // instead of 4.
        for (const std::string& value : {std::string(), std::string(32, '\0'), "\1"s + std::string(31, '\0'), std::string(size - 1, '\4'),
                                         size == 65 ? off_the_curve : ""s, "\2"s + std::string(64, 'x')}) {
            // A refusal has to leave the caller's string alone, so that a failed exchange can't be
            // taken for a secret.
            std::string untouched = "as before";
            EXPECT_FALSE(ours->ComputeSharedKey(value, &untouched)) << dulm::uppercaseHex(value);
            EXPECT_EQ(untouched, "as before");
        }
    }
    EXPECT_FALSE(QuicKeyExchange::Create("ABCD"_tag, world.random));
    // The first two texts are too short for the two-byte length. The third announces 2 bytes and
    // has just those, which leaves nothing for the public half. The last splits into "a" and "b"
    // and fails only when the key is imported.
    for (const std::string& text : {""s, "\1"s, "\2\0ab"s, "\1\0ab"s}) EXPECT_FALSE(P256EcdhExchange::Create(text));
}

TEST(QuicKeyDerivation, CutsKeysAsTheStandardSays) {
    const std::string key = Bytes("0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b"), salt = Bytes("000102030405060708090a0b0c"),
                      info = Bytes("f0f1f2f3f4f5f6f7f8f9");
    // These 42 bytes are cut in two ways below: 21 + 21, then 8 + 8 + 5 + 5 + 16. Joined in the
    // order in which they are cut, the pieces must give the same stream both times.
    const std::string expected = Bytes("3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    const QuicHkdf one(key, salt, info, 21, 0, 0);
    EXPECT_EQ(one.client_write_key + one.server_write_key, expected);
    const QuicHkdf other(key, salt, info, 8, 5, 16);
    EXPECT_EQ(other.client_write_key + other.server_write_key + other.client_write_iv + other.server_write_iv + other.subkey_secret,
              expected);
}

TEST(QuicKeyDerivation, WhatOneEndSealsTheOtherOpens) {
    for (const QuicTag aead : {"AESG"_tag, "CC12"_tag}) {
        CrypterPair client, server;
        std::string subkey;
        // The client asks for no subkey secret and the server does. Their keys must still agree,
        // which holds because the subkey is cut from the end of the stream, after all the keys and
        // prefixes.
        ASSERT_TRUE(CryptoUtils::DeriveKeys("secret", aead, "nonce", "", "info", Perspective::kClient, &client, nullptr));
        ASSERT_TRUE(CryptoUtils::DeriveKeys("secret", aead, "nonce", "", "info", Perspective::kServer, &server, &subkey));
        // The subkey secret is as long as the premaster secret, and "secret" has 6 letters.
        EXPECT_EQ(subkey.size(), 6u);
        char sealed[100], opened[100];
        size_t sealed_size, size;
        ASSERT_TRUE(client.encrypter->EncryptPacket(1, "header", "hello", sealed, &sealed_size, sizeof sealed));
        ASSERT_TRUE(server.decrypter->DecryptPacket(1, "header", {sealed, sealed_size}, opened, &size, sizeof opened));
        EXPECT_EQ(std::string_view(opened, size), "hello");
        // The client's decrypter holds the server's write key, so it can't open what the client
        // itself has sealed. This would fail if both directions shared a key.
        EXPECT_FALSE(client.decrypter->DecryptPacket(1, "header", {sealed, sealed_size}, opened, &size, sizeof opened));
    }
}

TEST(QuicKeyDerivation, NamesWithADotAreSentAndAddressesArent) {
    for (const char* host : {"www.example.org", "a.b"}) EXPECT_TRUE(CryptoUtils::IsValidSNI(host)) << host;
    // "localhost" has no dot. "0x7f.1" has one, but canonicalization turns it into an IPv4
    // address. "a..b" and "a b.c" have dots and are no addresses, yet aren't proper host names.
    for (const char* host : {"localhost", "10.0.0.1", "::1", "[::1]", "0x7f.1", "a..b", "a b.c"})
        EXPECT_FALSE(CryptoUtils::IsValidSNI(host)) << host;
}

// ---- Certificates

std::string Deflated(const std::string& plain, const std::string& dictionary = "") {
    z_stream stream{};
    deflateInit(&stream, 9);
    // zlib takes a dictionary only between deflateInit and the first deflate. The stream then
    // carries the dictionary's checksum, by which the reader can tell whether it has the same one.
    if (!dictionary.empty()) deflateSetDictionary(&stream, reinterpret_cast<const Bytef*>(dictionary.data()), uInt(dictionary.size()));
    // Short or random input can grow when deflated, hence the spare 1000 bytes; a single deflate
    // call with Z_FINISH has to find room for everything.
    std::string output(plain.size() + 1000, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(plain.data()));
    stream.avail_in = uInt(plain.size());
    stream.next_out = reinterpret_cast<Bytef*>(output.data());
    stream.avail_out = uInt(output.size());
    deflate(&stream, Z_FINISH);
    output.resize(stream.total_out);
    deflateEnd(&stream);
    return output;
}

TEST(CertCompressor, SendsOnlyWhatTheClientDoesntHave) {
    const CommonCertSets common(0xABCD, {"root b", "root a"}, "issued by");
    uint64_t set;
    uint32_t index;
    // The client's list may name sets we don't know: the first 8 bytes match nothing and the
    // search goes on. "root b" was given first but is found at index 1, so the set has an order of
    // its own.
    EXPECT_TRUE(common.MatchCert("root b", "12345678" + common.GetCommonHashes(), &set, &index));
    EXPECT_EQ(index, 1u);
    // One stray byte after the hashes spoils the whole list, even though the right hash stands at
    // its start.
    EXPECT_FALSE(common.MatchCert("root b", common.GetCommonHashes() + "1", &set, &index));
    EXPECT_FALSE(common.MatchCert("root c", common.GetCommonHashes(), &set, &index));

    const std::vector<std::string> cached = {"known", "middle", std::string(20000, 'x')};
    // Each certificate in the compressed block is preceded by its length in 4 little-endian bytes.
    const std::string leaf = "leaf issued by middle", block = LittleEndianBytes(leaf.size(), 4) + leaf;
    // One entry for each certificate, leaf first: 1 is sent compressed, 2 is cached and named by
    // its 8-byte hash, 3 is a common one named by set and index. A zero ends the list.
    const std::string entries =
        "\1\2"s + LittleEndianBytes(Fnv1a64("middle"), 8) + "\3" + LittleEndianBytes(set, 8) + LittleEndianBytes(1, 4) + "\0"s;
    const std::string size = LittleEndianBytes(block.size(), 4);
    // The dictionary holds the certificates that aren't sent, last of the chain first, and then
    // the common set's own text. Both ends must build it in just this order, or the block can't be
    // inflated.
    const std::string compressed = Deflated(block, "root bmiddleissued by");
    std::vector<std::string> chain;
    ASSERT_TRUE(CertCompressor::DecompressChain(entries + size + compressed, cached, &common, &chain));
    EXPECT_EQ(chain, (std::vector<std::string>{leaf, "middle", "root b"}));
    // With nothing compressed, the message ends at the zero, without a size or a block. No common
    // sets are needed either.
    ASSERT_TRUE(CertCompressor::DecompressChain("\2"s + LittleEndianBytes(Fnv1a64("known"), 8) + "\0"s, cached, nullptr, &chain));
    EXPECT_EQ(chain, std::vector<std::string>{"known"});

    // Names the same cached certificate over and over, so that a message of 9 bytes an entry asks
    // for a long chain.
    const auto known_times = [](const std::string& certificate, int times) {
        std::string bytes;
        for (int i = 0; i < times; ++i) bytes += "\2" + LittleEndianBytes(Fnv1a64(certificate), 8);
        return bytes + "\0"s;
    };
    // Two limits are approached from below. Six times 20000 bytes is 120000 and passes, while the
    // seventh, making 140000, is refused further down. A hundred entries pass and 101 don't,
    // though 101 times "known" is only 505 bytes.
    EXPECT_TRUE(CertCompressor::DecompressChain(known_times(cached.back(), 6), cached, nullptr, &chain));
    EXPECT_TRUE(CertCompressor::DecompressChain(known_times("known", 100), cached, nullptr, &chain));
    // Four bytes less than the limit, because the length before the certificate counts too: the
    // block is then exactly kMaxUncompressedSize and must still be accepted.
    const std::string plain_one = "\1\0"s + size + Deflated(block), huge(CertCompressor::kMaxUncompressedSize - 4, 'x');
    const std::string largest = LittleEndianBytes(huge.size(), 4) + huge;
    EXPECT_TRUE(CertCompressor::DecompressChain("\1\0"s + LittleEndianBytes(largest.size(), 4) + Deflated(largest), {}, nullptr, &chain));
    // The first ones break the entry list: no end, an unknown type, an unknown hash, an index
    // beyond the two certificates, an unknown set, a size that is missing or cut off. The later
    // ones have sound entries, but a block or a total that doesn't fit them.
    const std::string refused[] = {
        "",
        "\1",
        "\4\0"s,
        "\2"s + LittleEndianBytes(Fnv1a64("other"), 8) + "\0"s,
        "\3"s + LittleEndianBytes(set, 8) + LittleEndianBytes(2, 4) + "\0"s,
        "\3"s + LittleEndianBytes(1, 8) + LittleEndianBytes(1, 4) + "\0"s,
        "\1\0"s,
        "\1\0\1\0"s,
        plain_one + "x",
        plain_one.substr(0, plain_one.size() - 1),
        "\0"s + plain_one.substr(2),                                                   // more than the entries say
        "\1\1\0"s + plain_one.substr(2),                                               // less
        "\1\0"s + LittleEndianBytes(block.size() + 1, 4) + Deflated(block),            // shorter than announced
        "\1\0"s + LittleEndianBytes(block.size() - 1, 4) + Deflated(block),            // longer
        "\1\0"s + LittleEndianBytes(largest.size() + 1, 4) + Deflated(largest + "x"),  // too large
        "\1\0"s + size + Deflated(LittleEndianBytes(leaf.size() + 1, 4) + leaf),       // beyond the block
        entries + size + Deflated(block, "another dictionary"),
        known_times(cached.back(), 7),  // much out of a few bytes
        known_times("known", 101),
    };
    // The number printed on failure is the position in the list above, since many of these strings
    // aren't readable.
    for (const std::string& bytes : refused)
        EXPECT_FALSE(CertCompressor::DecompressChain(bytes, cached, &common, &chain)) << &bytes - refused;
}

// ---- What is known of a server

std::string Config(uint64_t expiry, const std::string& id = "id") {
    // An expiry of 0 leaves EXPY out altogether, which is how the tests get a config without one.
    CryptoHandshakeMessage config("SCFG"_tag);
    config.SetStringPiece("SCID"_tag, id);
    if (expiry) config.SetStringPiece("EXPY"_tag, LittleEndianBytes(expiry, 8));
    return *config.GetSerialized();
}

TEST(CachedState, IsGoodOnlyWithItsProofAndUntilItExpires) {
    HandshakeWorld world;
    using State = CachedState::ServerConfigState;
    CachedState state;
    std::string error;
    EXPECT_FALSE(state.IsComplete(0));
    EXPECT_EQ(state.SetServerConfig(Config(0), 99, &error), State::kInvalidExpiry);
    EXPECT_EQ(error, "SCFG missing EXPY");
    EXPECT_EQ(state.SetServerConfig("nonsense", 99, &error), State::kInvalid);
    // A config is already expired in the very second of its expiry: 99 at 99 is refused, 100 at 99
    // is taken.
    EXPECT_EQ(state.SetServerConfig(Config(99), 99, &error), State::kExpired);
    // None of the three refused configs has been stored.
    EXPECT_TRUE(state.IsEmpty());
    EXPECT_EQ(state.SetServerConfig(Config(100), 99, &error), State::kValid);
    EXPECT_FALSE(state.IsComplete(99));
    state.SetProof({"leaf"}, "signature");
    state.SetProofValid();
    EXPECT_TRUE(state.IsComplete(99));
    EXPECT_FALSE(state.IsComplete(100));
    // One sample for each IsComplete that said no: with no config, without a valid proof, and at
    // the expiry. The call that said yes adds none.
    EXPECT_EQ(RecordedSamples("Net.QuicInchoateClientHelloReason"), (CountsByBucket{{0, 1}, {1, 1}, {3, 1}}));

    // The same again changes nothing; anything else has to be proved.
    const auto changes = {std::function([&] { state.SetServerConfig(Config(100), 99, &error); }),
                          std::function([&] { state.SetProof({"leaf"}, "signature"); }),
                          std::function([&] { state.SetServerConfig(Config(100, "other"), 99, &error); }), std::function([&] {
                              state.SetProof({"leaf", "root"}, "signature");
                          }),
                          std::function([&] { state.ClearProof(); })};
    int number = 0;
    for (const auto& change : changes) {
        // A change may have dropped the validity in the round before, so it is restored first, and
        // the counter is read only afterwards.
        state.SetProofValid();
        const uint64_t generation = state.generation_counter();
        change();
        // The first two changes set what is already there and must keep the proof valid. The other
        // three, a new config, a longer chain and a cleared proof, each drop it and raise the
        // counter by exactly one, which tells holders of an older state that it has changed.
        EXPECT_EQ(state.proof_valid(), number < 2) << number;
        EXPECT_EQ(state.generation_counter(), generation + (number < 2 ? 0 : 1)) << number;
        ++number;
    }
}

TEST(QuicCryptoClientConfig, HostsOfOneFamilyShareWhatOneHasProved) {
    HandshakeWorld world;
    QuicCryptoClientConfig config;
    config.AddCanonicalSuffix(".cdn.test");
    const auto state_of = [&](const char* host) -> CachedState& { return config.LookupOrCreate({{host, 443}, true}); };
    std::string error;
    // The config of the first host isn't proved yet, so the second host, looked up next, must not
    // inherit it.
    state_of("a.cdn.test").SetServerConfig(Config(100), 1, &error);
    EXPECT_TRUE(state_of("b.cdn.test").IsEmpty());
    state_of("a.cdn.test").SetProofValid();
    // Each host is looked up for the first time here, as sharing happens when a state is created.
    // Host names are compared without regard to case.
    EXPECT_TRUE(state_of("C.CDN.test").IsComplete(1));
    EXPECT_TRUE(state_of("d.cdn.test").IsComplete(1));
    // The suffix begins with a dot, so the bare domain isn't part of the family. Neither is a
    // private connection, whose state stays apart from the others.
    EXPECT_TRUE(state_of("cdn.test").IsEmpty());
    EXPECT_TRUE(config.LookupOrCreate({{"e.cdn.test", 443}, true, PrivacyMode::kEnabled}).IsEmpty());
}

// ---- Is it the server?

struct ProofWorld : HandshakeWorld {
    // Gives "ok" or the error's text, whether the verifier answers at once or later. The callback
    // writes to locals of this call, so a pending answer has to be waited for before returning.
    std::string Verify(const std::vector<std::string>& certs, const std::string& signature, const std::string& host = "b.test") {
        std::string error;
        std::unique_ptr<ProofVerificationDetails> details;
        const ProofVerifyContext context;
        bool has_answer = false;
        QuicAsyncStatus status =
            verifier.VerifyProof(host, "config", certs, signature, &context, &error, &details,
                                 [&](bool ok, const std::string& text, std::unique_ptr<ProofVerificationDetails> found) {
                                     has_answer = true;
                                     status = ok ? QUIC_SUCCESS : QUIC_FAILURE;
                                     error = text;
                                     details = std::move(found);
                                 });
        if (status == QUIC_PENDING) run(1s);
        // Details are expected with every answer, refusals included.
        EXPECT_TRUE(details);
        return status == QUIC_SUCCESS ? "ok" : error;
    }
    // Declared before the verifier, which keeps a pointer to it, so it is built first and
    // destroyed last.
    ScriptedCertVerifier certs;
    ProofVerifierVastelor verifier{&certs, nullptr};
};

TEST(ProofVerifier, WantsTheConfigSignedByTheLeafsKeyAndTheChainGoodForTheHost) {
    ProofWorld world;
    // What is signed isn't the bare config but a label, its zero byte and then the config. The s
    // suffix keeps that zero from ending the string.
    const std::string text = "QUIC server config signature\0config"s;
    const TestCertificate ec = MakeTestCertificate({.common_name = "b.test"}),
                          rsa = MakeTestCertificate({.common_name = "b.test", .key = MakeTestRSAKey(2048)});
    const std::string ec_signature = SignServerConfigForTest(text, ec.key.get()),
                      rsa_signature = SignServerConfigForTest(text, rsa.key.get());
    const std::string unsigned_config = "Failed to verify signature of server config";
    world.certs.verdicts["bad.test"] = ERR_CERT_COMMON_NAME_INVALID;
    // The same verdicts must come out on both paths, directly and through the callback.
    for (const bool is_synchronous : {false, true}) {
        world.certs.is_synchronous = is_synchronous;
        EXPECT_EQ(world.Verify({ec.DER()}, ec_signature), "ok");
        // Only the first certificate's key counts for the signature; the one behind it belongs to
        // another key.
        EXPECT_EQ(world.Verify({rsa.DER(), ec.DER()}, rsa_signature), "ok");
        EXPECT_EQ(world.Verify({ec.DER()}, ec_signature, "bad.test"),
                  "Failed to verify certificate chain: net::ERR_CERT_COMMON_NAME_INVALID");
    }
    EXPECT_EQ(world.Verify({ec.DER()}, rsa_signature), unsigned_config);
    // Signed by the right key but without the label, so a signature made over the config alone is
    // of no use.
    EXPECT_EQ(world.Verify({ec.DER()}, SignServerConfigForTest("config", ec.key.get())), unsigned_config);
    EXPECT_EQ(world.Verify({rsa.DER()}, SignServerConfigForTest(text, rsa.key.get(), false)), unsigned_config);
    EXPECT_EQ(world.Verify({ec.DER()}, ""), unsigned_config);
    // An empty chain and an unreadable certificate have different texts, and both are reported
    // even though the signature is given.
    EXPECT_EQ(world.Verify({}, ec_signature), "Failed to create certificate chain. Certs are empty.");
    EXPECT_EQ(world.Verify({"no certificate"}, ec_signature), "Failed to create certificate chain");
}

TEST(ChannelID, SignsWithItsPurpose) {
    HandshakeWorld world;
    const EcChannelIDKey key(ECPrivateKey::Generate());
    // The public point without its leading format byte: two coordinates of 32 bytes. The signature
    // below likewise is two plain numbers of 32 bytes, not DER, whose length would vary.
    EXPECT_EQ(key.SerializeKey().size(), 64u);
    const auto signature = key.Sign("abc");
    ASSERT_TRUE(signature);
    EXPECT_EQ(signature->size(), 64u);
}

// ---- What is kept

struct ServerInfo : QuicServerInfo {
    // Opens the protected reading and writing to the test and replaces the storage with stubs that
    // are always ready, so only the byte format is at work.
    ServerInfo() : QuicServerInfo({{"b.test", 443}, true, PrivacyMode::kEnabled}) {}
    using QuicServerInfo::Parse;
    using QuicServerInfo::SerializeAndClear;
    void Start() override {}
    int WaitForDataReady(CompletionCallback) override { return OK; }
    void ResetWaitForDataReadyCallback() override {}
    void CancelWaitForDataReadyCallback() override {}
    bool IsDataReady() const override { return true; }
    bool IsReadyToPersist() override { return true; }
    void Persist() override {}
    void OnExternalCacheHit() override {}
};

TEST(QuicServerInfo, IsReadAsItWasWritten) {
    ServerInfo info;
    EXPECT_EQ(info.server().ToText(), "https://b.test:443/private");
    const QuicServerInfoState state{"config", "token", "proof", {"leaf", "roots"}};
    *info.mutable_state() = state;
    const std::string bytes = info.SerializeAndClear();
    // Writing empties the state, so whatever is found after Parse must have come from the bytes.
    EXPECT_EQ(info.state(), QuicServerInfoState());
    // The first number, 0x40, counts the 64 bytes after itself: the version 1, three strings, the
    // number of certificates, and the certificates. Strings follow their length and are padded to
    // 4 bytes, so "config" takes 4 + 6 + 2.
    EXPECT_EQ(bytes, "\x40\0\0\0\1\0\0\0\6\0\0\0config\0\0\5\0\0\0token\0\0\0\5\0\0\0proof\0\0\0\2\0\0\0\4\0\0\0leaf\5\0\0\0roots\0\0\0"s);
    EXPECT_TRUE(info.Parse(bytes));
    EXPECT_EQ(info.state(), state);
    std::string other_version = bytes, many_certs = bytes;
    other_version[4] = 2;
    // The count of certificates stands at offset 44; this makes it 0xFFFFFF, far more than the
    // bytes could hold.
    many_certs[44] = many_certs[45] = many_certs[46] = '\xff';
    for (const std::string& damaged : {""s, other_version, many_certs, bytes.substr(0, bytes.size() - 8)}) {
        EXPECT_FALSE(info.Parse(damaged));
        // The object held a good state before the first of these, so a failed Parse has to clear
        // it rather than keep the old or half of the new.
        EXPECT_EQ(info.state(), QuicServerInfoState());
    }
}

}  // namespace
}  // namespace net
