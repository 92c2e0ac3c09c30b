/*
 * Tests that a stored response comes back with its facts, that records of other versions are
 * accepted or refused as they should be, and that a digest tells requests apart. The first tests
 * write a record with `Persist`, check its opening number bit by bit and read it into a new
 * object. The test for older writers builds its records field by field instead, since `Persist`
 * writes the current version alone. The last one works on digests without any record.
 */
#include "net/http/http_response_info.h"

#include <gtest/gtest.h>

#include "net/cert/testing/test_certificates.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

// The zero is added as a string of its own, because one inside a literal would end it. Nothing
// closes the last line here; the parser does that.
std::shared_ptr<HttpResponseHeaders> Head(const std::string& headers, const char* status = "HTTP/1.1 200 OK") {
    return std::make_shared<HttpResponseHeaders>(status + std::string(1, '\0') + headers);
}

TEST(HttpResponseInfo, ComesBackAsItWasStored) {
    HttpResponseInfo info;
    info.headers = Head("Set-Cookie: a");
    info.request_time = Time::FromMicroseconds(5);
    info.response_time = Time::FromMicroseconds(7);
    info.through_proxy = info.protocol_negotiated = true;
    info.negotiated_protocol = "h2";
    info.connection_kind = ConnectionKind::kHTTP2;
    info.socket_address = {"::1", 443};
    Pickle pickle;
    // The first true leaves out transient headers, so the cookie must be gone after reading. The
    // second marks the body as truncated, which is kept in the flags and not in the object.
    info.Persist(pickle, true, true);
    int32_t flags = 0;
    PickleReader(pickle).ReadInt(flags);
    // This is version 3, with 0x1000 for truncated, 0x4000 for negotiated, 0x8000 for the proxy,
    // 0x20000 for the protocol's name and 0x40000 for the kind of connection.
    EXPECT_EQ(flags, 0x6D003);

    HttpResponseInfo read;
    bool is_truncated = false;
    ASSERT_TRUE(read.InitFromPickle(pickle, is_truncated));
    EXPECT_TRUE(is_truncated && read.from_cache && read.through_proxy && read.protocol_negotiated);
    EXPECT_FALSE(read.over_spdy || read.sent_http_auth || read.prefetched_unused || read.vary_data.is_valid());
    EXPECT_FALSE(read.headers->HasHeaderNamed("set-cookie"));
    EXPECT_EQ(read.response_time - read.request_time, Duration::Microseconds(2));
    EXPECT_EQ(read.negotiated_protocol, "h2");
    EXPECT_EQ(read.connection_kind, ConnectionKind::kHTTP2);
    EXPECT_EQ(read.socket_address, info.socket_address);

    // Whatever is missing at the end makes it useless.
    const std::string_view bytes = pickle.Payload();
    // Cuts the record every four bytes, stopping short of its full size. Each cut must fail
    // because the record is of version 3 and ends with a field its flags announce; in version 1 a
    // record that stops before the address would pass.
    for (size_t size = 0; size < bytes.size(); size += 4) {
        Pickle cut;
        cut.WriteBytes(bytes.substr(0, size));
        EXPECT_FALSE(HttpResponseInfo().InitFromPickle(cut, is_truncated)) << size;
    }
}

TEST(HttpResponseInfo, KeepsTheFactsOfTheTLSConnection) {
    dulm::SimulatedWorld world;
    SSLInfo facts;
    facts.cert = MakeTestChain({MakeTestAuthority("a")});
    ASSERT_TRUE(facts.is_valid());
    // The highest bit is set, so the status comes back unchanged only if all 32 bits are kept.
    facts.cert_status = 0x80000001;
    SSLInfo more = facts;
    more.security_bits = 128;
    more.connection_status = 7;
    SignedCertificateTimestamp timestamp;
    timestamp.log_id = "log";
    more.signed_certificate_timestamps = {{std::make_shared<const SignedCertificateTimestamp>(timestamp), SCT_STATUS_OK}};

    // 0x503 is version 3 with the certificate (0x100) and its status (0x400). The fuller info adds
    // 0x200 for the security bits, 0x10000 for the connection status and 0x100000 for the
    // timestamps, which makes 0x110703.
    const std::pair<SSLInfo, int32_t> cases[] = {{facts, 0x503}, {more, 0x110703}};
    for (const auto& [ssl_info, expected_flags] : cases) {
        HttpResponseInfo info, read;
        info.headers = Head("");
        info.ssl_info = ssl_info;
        info.socket_address = {"a", 1};
        Pickle pickle;
        info.Persist(pickle, false, false);
        int32_t flags = 0;
        PickleReader(pickle).ReadInt(flags);
        EXPECT_EQ(flags, expected_flags);
        bool is_truncated = false;
        ASSERT_TRUE(read.InitFromPickle(pickle, is_truncated));
        // Reading creates a new certificate, so the contents are compared and not the pointers.
        EXPECT_EQ(*read.ssl_info.cert->cert_handle(), *facts.cert->cert_handle());
        EXPECT_EQ(read.ssl_info.cert_status, ssl_info.cert_status);
        EXPECT_EQ(read.ssl_info.security_bits, ssl_info.security_bits);
        EXPECT_EQ(read.ssl_info.connection_status, ssl_info.connection_status);
        ASSERT_EQ(read.ssl_info.signed_certificate_timestamps.size(), ssl_info.signed_certificate_timestamps.size());
        for (const auto& [sct, status] : read.ssl_info.signed_certificate_timestamps)
            EXPECT_TRUE(*sct == timestamp && status == SCT_STATUS_OK);
        // The address follows the TLS facts in the record, so it comes out right only if these
        // were read to exactly their end.
        EXPECT_EQ(read.socket_address, info.socket_address);
    }
}

TEST(HttpResponseInfo, ReadsWhatOlderAndOddWritersLeft) {
    // Writes the fields in the order `InitFromPickle` expects. The kind is written along with the
    // address even when the flags don't announce it; it then stays unread at the end, which is no
    // error.
    const auto read = [](int32_t flags, bool has_address, int32_t kind, HttpResponseInfo& info) {
        Pickle pickle;
        pickle.WriteInt(flags);
        pickle.WriteInt64(1);
        pickle.WriteInt64(2);
        pickle.WriteString("HTTP/1.1 200 OK");
        if (has_address) {
            pickle.WriteString("a");
            pickle.WriteUInt16(1);
            pickle.WriteInt(kind);
        }
        bool is_truncated;
        return info.InitFromPickle(pickle, is_truncated);
    };
    // Without an address, version 1 passes and version 2 fails. Versions 0 and 4 lie outside the
    // accepted range. 0x40003 is version 3 with a kind: 7 is the last known one, while 8 is read
    // as unknown and leaves the record valid.
    const std::tuple<int32_t, bool, int32_t, bool, int32_t> cases[] = {
        {1, false, 0, true, 0}, {2, false, 0, false, 0},     {0, true, 0, false, 0},      {4, true, 0, false, 0},
        {3, true, 0, true, 0},  {0x40003, true, 7, true, 7}, {0x40003, true, 8, true, 0},
    };
    for (const auto& [flags, has_address, kind, is_valid, expected_kind] : cases) {
        HttpResponseInfo info;
        EXPECT_EQ(read(flags, has_address, kind, info), is_valid) << flags;
        EXPECT_EQ(int32_t(info.connection_kind), expected_kind) << flags << " " << kind;
    }
}

TEST(HttpVaryData, MatchesRequestsThatAreAlike) {
    HttpRequestInfo german, english;
    german.extra_headers.PutHeader("Accept-Language", "de");
    english.extra_headers.PutHeader("Accept-Language", "en");
    // The cookie is in one request alone, so it shows whether a response depends on cookies: it
    // must make a difference for the redirect and for no other row.
    english.extra_headers.PutHeader("Cookie", "a");
    const struct {
        std::shared_ptr<HttpResponseHeaders> response;
        bool has_digest, is_same;
    } cases[] = {
        {Head("Vary: accept-language"), true, false},
        {Head("Vary: Accept, User-Agent"), true, true},
        {Head("Vary: Accept-Language, *"), false, false},
        {Head("Server: a"), false, false},
        {Head("Location: /a", "HTTP/1.1 302 Found"), true, false},  // a redirect depends on cookies, whatever it says
        {Head("Location:", "HTTP/1.1 302 Found"), false, false},
    };
    for (const auto& [response, has_digest, is_same] : cases) {
        HttpVaryData data;
        EXPECT_EQ(data.ComputeDigest(german, *response), has_digest) << response->raw_text();
        // A request matches its own digest just when there is one; without a digest, even the same
        // request gets false.
        EXPECT_EQ(data.DigestMatches(german, *response), has_digest) << response->raw_text();
        EXPECT_EQ(data.DigestMatches(english, *response), is_same) << response->raw_text();
    }
}

}  // namespace
}  // namespace net
