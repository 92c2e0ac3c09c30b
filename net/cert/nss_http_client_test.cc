/*
 * Verifies certificate chains against scripted web answers and checks what is asked over the
 * network, what the replies lead to and how long a verification waits. FetchWorldOf joins the
 * parts: it attaches a message loop, hands its fetcher to SetOCSPRequestContext, and its Verify
 * runs the world until a verdict arrives. A test sets `fetcher.answer` first, verifies a chain,
 * then reads `fetcher.questions`, `result` or the recorded samples. SayOCSP and AnswerOCSP play
 * the authority that tells whether a certificate is revoked. One test talks to an HTTP server; the
 * others run in simulated time.
 */
#include "net/cert/nss_http_client.h"

#include <gmock/gmock.h>
#include <openssl/ocsp.h>
#include <openssl/x509v3.h>

#include "net/cert/cert_verify_proc_nss.h"
#include "net/cert/multi_threaded_cert_verifier.h"
#include "net/cert/testing/scripted_certificate_fetcher.h"
#include "net/cert/testing/test_certificates.h"
#include "net/cert/trust_anchors.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/url/percent_escape.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/url/connection.h"
#include "platform/url/server/http_server.h"

namespace net {

using namespace std::chrono_literals;
using Answer = ScriptedCertificateFetcher::Answer;
using Question = ScriptedCertificateFetcher::Question;

/// NSS takes the age of news about revocation by the machine's own clock.
struct PresentWorld : dulm::SimulatedWorld {
    explicit PresentWorld(int seed = 0) : dulm::SimulatedWorld(seed) {
        // The simulated clock has to start at the machine's time, or OCSP answers dated by the one
        // would look too old or too new by the other.
        engine.setWallClock(dulm::Date::since1970(double(std::time(nullptr))));
    }
};

/// A phone whose verifications reach a scripted web server.
template <class World>
struct FetchWorldOf : World {
    // The loop has to be attached before EnsureNSSHttpIOInit, which takes the calling thread's
    // loop for the requests.
    explicit FetchWorldOf(auto... seed) : World(seed...) {
        loop.Attach();
        StatisticsRecorder::Initialize();
        EnsureNSSHttpIOInit();
        SetOCSPRequestContext(&fetcher);
    }
    // This body runs before the members are destroyed, so the fetcher is replaced while it is
    // still alive, as SetOCSPRequestContext demands.
    ~FetchWorldOf() { SetOCSPRequestContext(nullptr); }

    // Turns the asynchronous verification into a plain call. If no verdict comes within 100
    // seconds of the world's time, it returns ERR_IO_PENDING, which no test expects.
    int Verify(const X509CertificateRef& chain, const std::string& host, int flags) {
        // The callback shares ownership of this number, so a verdict that comes after Verify has
        // given up still has somewhere to go.
        const auto outcome = std::make_shared<int>();
        *outcome = verifier.Verify(chain, host, "", flags, nullptr, &result, [outcome](int later) { *outcome = later; }, &request, {});
        this->runUntil([&] { return *outcome != ERR_IO_PENDING; }, 100s);
        return *outcome;
    }

    // Members are destroyed from the bottom up: the request goes before the result that a
    // verification writes to and before the verifier, and the loop goes last.
    MessageLoop loop;
    ScriptedCertificateFetcher fetcher;
    const TestCertificate root = MakeTestAuthority("Fetch root");
    const std::vector<X509CertificateRef> anchors{MakeTestChain({root})};
    // The lambda keeps `this`, so a world has to stay where it was built.
    MultiThreadedCertVerifier verifier{std::make_shared<CertVerifyProcNSS>(), [this] { return anchors; }};
    CertificateVerifyResult result;
    std::unique_ptr<CertVerifier::Request> request;
};
using FetchWorld = FetchWorldOf<PresentWorld>;

/// A leaf whose issuer the server leaves out, but tells where to get it.
struct MissingIntermediate {
    // The order of declaration matters: the leaf is signed by the intermediate, which must
    // therefore be initialized first.
    const TestCertificate intermediate, leaf;
    explicit MissingIntermediate(const FetchWorld& world)
        : intermediate(MakeTestAuthority("Fetched", &world.root)),
          leaf(MakeTestCertificate(
              {.common_name = "a.test",
               .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_info_access, "caIssuers;URI:http://ca.test/i.crt"}}},
              &intermediate)) {}
};

TEST(NSSHttpClient, FetchesAMissingIntermediate) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        FetchWorld world(seed);
        const MissingIntermediate missing(world);
        world.fetcher.answer = [&](const Question&) {
            return Answer{.mime_type = "application/pkix-cert", .body = missing.intermediate.DER(), .delay = 5s};
        };
        const X509CertificateRef chain = MakeTestChain({missing.leaf});
        // The leaf names an address for its issuer, but without CERT_VERIFY_NETWORK_FETCH nobody
        // is asked and the chain stays incomplete.
        EXPECT_EQ(world.Verify(chain, "a.test", 0), ERR_CERT_AUTHORITY_INVALID);
        EXPECT_TRUE(world.fetcher.questions.empty());
        EXPECT_EQ(world.Verify(chain, "a.test", CERT_VERIFY_NETWORK_FETCH), OK);
        ASSERT_EQ(world.fetcher.questions.size(), 1u);
        EXPECT_EQ(world.fetcher.questions[0].url.SpecOrEmpty(), "http://ca.test/i.crt");
        EXPECT_EQ(world.fetcher.questions[0].load_flags, 0x250);
        // The chain given had only the leaf; the two others are the fetched intermediate and the
        // root.
        EXPECT_EQ(world.result.verified_cert->intermediate_ca_certs().size(), 2u);
        EXPECT_THAT(RecordedSamples("Net.CRTRequestTimeMs"), testing::SizeIs(1));
    }
}

TEST(NSSHttpClient, FetchesWhatHasReplacedAnOutdatedIntermediate) {
    FetchWorld world;
    const MissingIntermediate missing(world);
    // This certificate has the name and the key of the good intermediate, so the leaf's signature
    // fits both, but it ran out an hour ago. The name is read back from the certificate because
    // MakeTestAuthority adds a random number to it.
    const TestCertificate outdated = MakeTestCertificate({.common_name = MakeTestChain({missing.intermediate})->subject().common_name,
                                                          .extensions = {{NID_basic_constraints, "critical,CA:TRUE"}},
                                                          .valid_from = -48h,
                                                          .valid_to = -1h,
                                                          .key = missing.intermediate.key},
                                                         &world.root);
    world.fetcher.answer = [&](const Question&) { return Answer{.body = missing.intermediate.DER()}; };
    const X509CertificateRef chain = MakeTestChain({missing.leaf, outdated});
    // Without the network the outdated certificate is the only path to the root, hence the
    // complaint about the date and not about the authority.
    EXPECT_EQ(world.Verify(chain, "a.test", 0), ERR_CERT_DATE_INVALID);
    EXPECT_EQ(world.Verify(chain, "a.test", CERT_VERIFY_NETWORK_FETCH), OK);
}

TEST(NSSHttpClient, GivesUpWhereNothingGoodComes) {
    // `waits` is how long the verification may take in the world's time. Silence would last 60
    // seconds, but the wait ends after 15; the other answers come without delay, so they expect 0.
    const struct {
        const char* what;
        Answer answer;
        Duration waits = {};
    } cases[] = {
        {"not there", {.code = 404, .mime_type = "text/html", .body = "<html>"}},
        {"no connection", {.error = ERR_CONNECTION_REFUSED}},
        {"half of it", {.mime_type = "application/pkix-cert", .body = "0\x82", .error_at_end = ERR_CONNECTION_RESET}},
        {"sends us to a secure page", {.redirect = QURL::FromText("https://ca.test/")}},
        {"silence", {.delay = 60s}, 15s},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FetchWorld world;
        const MissingIntermediate missing(world);
        world.fetcher.answer = [&](const Question&) { return c.answer; };
        const TimeTicks start = TimeTicks::Now();
        EXPECT_EQ(world.Verify(MakeTestChain({missing.leaf}), "a.test", CERT_VERIFY_NETWORK_FETCH), ERR_CERT_AUTHORITY_INVALID);
        EXPECT_EQ((TimeTicks::Now() - start).InSeconds(), c.waits.InSeconds());
        // A failed download isn't tried again within the same verification.
        EXPECT_EQ(world.fetcher.questions.size(), 1u);
        // A request may be taken down just after the verdict, so the world runs on for a moment
        // before the requests still alive are counted.
        world.run(1s);
        EXPECT_EQ(world.fetcher.running, 0);
    }
}

// Each case verifies the same chain twice, and by the second time the server has the intermediate.
// A refused connection or a 503 leaves the question open, so the second verdict is OK. A 404
// counts as an answer and stays in force, so the second verdict is still an error.
TEST(NSSHttpClient, AsksAgainWhoeverWasAwayForAMoment) {
    const struct {
        Answer first;
        int second_verdict;
    } cases[] = {{{.error = ERR_CONNECTION_REFUSED}, OK}, {{.code = 503}, OK}, {{.code = 404}, ERR_CERT_AUTHORITY_INVALID}};
    for (const auto& one : cases) {
        FetchWorld world;
        const MissingIntermediate missing(world);
        const X509CertificateRef chain = MakeTestChain({missing.leaf});
        world.fetcher.answer = [&](const Question&) { return one.first; };
        EXPECT_EQ(world.Verify(chain, "a.test", CERT_VERIFY_NETWORK_FETCH), ERR_CERT_AUTHORITY_INVALID);
        world.fetcher.answer = [&](const Question&) { return Answer{.body = missing.intermediate.DER()}; };
        EXPECT_EQ(world.Verify(chain, "a.test", CERT_VERIFY_NETWORK_FETCH), one.second_verdict);
    }
}

TEST(NSSHttpClient, LetsGoOfThreadsWhoseProcessEnds) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        FetchWorld world(seed);
        const MissingIntermediate missing(world);
        world.fetcher.answer = [](const Question&) { return Answer{.delay = 60s}; };
        // This calls the verifier itself, as the world's Verify would wait for a verdict, and here
        // the process ends before there is one.
        world.verifier.Verify(MakeTestChain({missing.leaf}), "a.test", "", CERT_VERIFY_NETWORK_FETCH, nullptr, &world.result, [](int) {},
                              &world.request, {});
        // A running request shows that a thread is now waiting inside NSS. Killing the phone any
        // earlier could miss that state.
        ASSERT_TRUE(world.runUntil([&] { return world.fetcher.running == 1; }));
        world.phone.kill();
    }
}

/// What an authority says of a certificate.
std::string SayOCSP(OCSP_CERTID* certificate, const TestCertificate& authority, bool is_revoked) {
    // Builds a signed response with a single statement, dated around the present: issued an hour
    // ago and good for another 24 hours.
    const std::shared_ptr<OCSP_BASICRESP> basic(OCSP_BASICRESP_new(), OCSP_BASICRESP_free);
    const auto time = [](Duration from_now) {
        return std::shared_ptr<ASN1_TIME>(ASN1_TIME_set(nullptr, (Time::Now() + from_now).ToUnixSeconds()), ASN1_TIME_free);
    };
    // The reason and the first time, that of the revocation two hours ago, count only for a
    // revoked certificate; OpenSSL ignores them for a good one.
    OCSP_basic_add1_status(basic.get(), certificate, is_revoked ? V_OCSP_CERTSTATUS_REVOKED : V_OCSP_CERTSTATUS_GOOD,
                           OCSP_REVOKED_STATUS_KEYCOMPROMISE, time(-2h).get(), time(-1h).get(), time(24h).get());
    // Without flags, OpenSSL also puts the signer's certificate into the response.
    OCSP_basic_sign(basic.get(), authority.certificate.get(), authority.key.get(), EVP_sha256(), nullptr, 0);
    const std::shared_ptr<OCSP_RESPONSE> response(OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, basic.get()), OCSP_RESPONSE_free);
    uint8_t* out = nullptr;
    // As `out` is null, OpenSSL allocates the buffer. It has to be released with OPENSSL_free once
    // its bytes are copied.
    const int size = i2d_OCSP_RESPONSE(response.get(), &out);
    const std::string text(reinterpret_cast<char*>(out), size_t(size));
    OPENSSL_free(out);
    return text;
}

/// What its responder answers.
std::string AnswerOCSP(const Question& question, const TestCertificate& authority, bool is_revoked) {
    std::string der = question.body;
    if (question.method == "GET") {
        // A GET carries the request in its path, as escaped Base64. For example, "/ab%2Fc%3D"
        // loses its first slash and becomes "ab/c=".
        const std::string path = UnescapeURLComponentWithRules(question.url.Part(kPath).substr(1), kUnescapeUrlSpecialChars);
        // Text that isn't Base64 becomes an empty request, which doesn't parse and so gets the
        // HTML page below.
        der = dulm::bytesFromBase64(path).value_or("");
    }
    const auto* bytes = reinterpret_cast<const uint8_t*>(der.data());
    const std::shared_ptr<OCSP_REQUEST> request(d2i_OCSP_REQUEST(nullptr, &bytes, long(der.size())), OCSP_REQUEST_free);
    if (!request) return "<html>What?</html>";
    // Only the first certificate asked about gets an answer. Its ID belongs to `request`, which
    // lives until the response is built.
    return SayOCSP(OCSP_onereq_get0_id(OCSP_request_onereq_get0(request.get(), 0)), authority, is_revoked);
}

TEST(NSSHttpClient, HeedsWhatTheServerPassesOn) {
    PresentWorld world;
    const TestCertificate root = MakeTestAuthority("Stapling root"), intermediate = MakeTestAuthority("Stapling", &root);
    const TestCertificate stranger = MakeTestAuthority("Stapling stranger");
    // A revocation counts only if the leaf's own issuer signed it: the stranger says "revoked"
    // too, yet the verdict is OK.
    const struct {
        const TestCertificate& signer;
        bool is_revoked;
        int verdict;
    } cases[] = {{intermediate, false, OK}, {stranger, true, OK}, {intermediate, true, ERR_CERT_REVOKED}};
    for (const auto& [signer, is_revoked, verdict] : cases) {
        const TestCertificate leaf = MakeTestServerCertificate("a.test", intermediate);
        // The ID names the leaf and its true issuer in each case, so the stranger's response
        // differs from the issuer's in who signed it, not in whom it is about.
        const std::shared_ptr<OCSP_CERTID> id(OCSP_cert_to_id(EVP_sha1(), leaf.certificate.get(), intermediate.certificate.get()),
                                              OCSP_CERTID_free);
        CertificateVerifyResult result;
        EXPECT_EQ(CertVerifyProcNSS().Verify(MakeTestChain({leaf, intermediate}), "a.test", SayOCSP(id.get(), signer, is_revoked), 0,
                                             nullptr, {MakeTestChain({root})}, &result),
                  verdict);
    }
}

// Goes through four combinations. Where the leaf names no responder, the one registered for its
// issuer must be found by name and key, so the outcome has to be the same either way.
TEST(NSSHttpClient, AsksWhetherACertificateIsRevoked) {
    for (const bool is_revoked : {false, true}) {
        for (const bool names_responder : {false, true}) {
            FetchWorld world;
            ASSERT_TRUE(TrustInNSS(world.root.DER()));  // it signs the answers, too
            // "keyid" copies the root's key identifier into the leaf. Together with the issuer's
            // name it is what the alternate responder is registered under below.
            TestCertificateOrder order{.common_name = "a.test",
                                       .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_authority_key_identifier, "keyid"}}};
            if (names_responder) order.extensions.emplace_back(NID_info_access, "OCSP;URI:http://ocsp.test");
            const TestCertificate leaf = MakeTestCertificate(order, &world.root);
            // The pointer leads into the root certificate and isn't to be freed.
            const ASN1_OCTET_STRING* const key = X509_get0_subject_key_id(world.root.certificate.get());
            SetAlternateOCSPResponders(
                {{world.root.SubjectDER(), {reinterpret_cast<const char*>(key->data), size_t(key->length)}, "http://ocsp.test"}});

            world.fetcher.answer = [&](const Question& question) {
                return Answer{.mime_type = "application/ocsp-response", .body = AnswerOCSP(question, world.root, is_revoked), .delay = 1s};
            };
            EXPECT_EQ(world.Verify(MakeTestChain({leaf}), "a.test", CERT_VERIFY_NETWORK_FETCH | CERT_VERIFY_REVOCATION),
                      is_revoked ? ERR_CERT_REVOKED : OK);
            EXPECT_EQ(world.result.cert_status, CERT_STATUS_REV_CHECKING_ENABLED | (is_revoked * CERT_STATUS_REVOKED));
            // One question is enough, since the first answer can be used.
            EXPECT_EQ(world.fetcher.questions.size(), 1u);
            EXPECT_EQ(RecordedSamples("Net.OCSPRequestSuccess"), (CountsByBucket{{1, 1}}));
        }
    }
}

// Checks the requests against an HTTP server, with both ways of asking: GET, and POST where the
// server refuses GET.
TEST(NSSHttpClient, IsUnderstoodByAWebServer) {
    FetchWorldOf<dulm::RealWorld> world;
    ASSERT_TRUE(TrustInNSS(world.root.DER()));
    bool takes_get = false;
    const auto server = dulm::make<dulm::HTTPServer>([&](const dulm::ServerRequest& request) {
        if (request.method == "GET" && !takes_get) return dulm::ServerAnswer{.status = 405};
        // AnswerOCSP reads the encoded request from the URL's path, so the URL is put together
        // again from host and target.
        const Question question{request.method, QURL::FromText("http://" + request.host + request.target), {}, request.body, 0};
        return dulm::ServerAnswer{.fields = {{"Content-Type", "application/ocsp-response"}},
                                  .body = AnswerOCSP(question, world.root, true)};
    });
    // Passes each question on as an HTTP request and hands back status, type and body as the
    // scripted answer.
    world.fetcher.answer = [](const Question& question) {
        const auto request = dulm::make<dulm::NSMutableURLRequest>(dulm::NSURL::fromString(question.url.SpecOrEmpty()));
        request->HTTPMethod = question.method;
        for (const auto& [name, value] : question.headers) request->setValue(value, name);
        if (!question.body.empty()) request->HTTPBody = dulm::Data(question.body);
        const auto answer = dulm::NSURLConnection::sendSynchronousRequest(request);
        if (!answer) return Answer{.error = ERR_FAILED};
        const auto response = std::dynamic_pointer_cast<const dulm::NSHTTPURLResponse>(answer->response);
        return Answer{.code = int(response->statusCode), .mime_type = response->MIMEType, .body = std::string(answer->data.view())};
    };
    for (const bool get : {false, true}) {
        takes_get = get;
        // Each round has a leaf with a serial of its own, so what was learned about the first
        // can't spare the second its question.
        const TestCertificate leaf =
            MakeTestCertificate({.common_name = "a.test",
                                 .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_info_access, "OCSP;URI:" + server->url("/")}}},
                                &world.root);
        EXPECT_EQ(world.Verify(MakeTestChain({leaf}), "a.test", CERT_VERIFY_NETWORK_FETCH | CERT_VERIFY_REVOCATION), ERR_CERT_REVOKED);
    }
    // The first round takes two questions, a GET answered with 405 and then a POST; the second
    // takes one GET: 2 + 1 = 3.
    EXPECT_EQ(world.fetcher.questions.size(), 3u);
}

TEST(NSSHttpClient, ReadsNoEndlessAnswer) {
    FetchWorld world;
    const TestCertificate leaf = MakeTestCertificate(
        {.common_name = "a.test", .extensions = {{NID_subject_alt_name, "DNS:a.test"}, {NID_info_access, "OCSP;URI:http://ocsp.test"}}},
        &world.root);
    world.fetcher.answer = [](const Question&) {
        return Answer{.mime_type = "application/ocsp-response", .body = std::string(1 << 20, '0')};
    };
    EXPECT_EQ(world.Verify(MakeTestChain({leaf}), "a.test", CERT_VERIFY_NETWORK_FETCH | CERT_VERIFY_REVOCATION), OK)
        << "as long as it isn't known to be revoked";
    // The oversized answer to the first question is of no use, so a second one follows as a POST.
    // The size is asserted because the next lines use index 1.
    ASSERT_EQ(world.fetcher.questions.size(), 2u);
    EXPECT_EQ(world.fetcher.questions[1].method, "POST");
    EXPECT_THAT(world.fetcher.questions[1].headers, testing::Contains(testing::Pair("Content-Type", "application/ocsp-request")));
    // Each of the two answers is 1 MiB, but reading stops after 64 KiB and at most one more block
    // of 4096 bytes: 2 * 65536 + 2 * 4096 = 139264 bytes in total.
    EXPECT_LE(world.fetcher.bytes_read, 2 * (64u << 10) + 2 * 4096);
}

// NSS has locks of its own: whoever waits for the network must hold none.
TEST(NSSHttpClient, ServesManyVerificationsAtATime) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        FetchWorld world(seed);
        ASSERT_TRUE(TrustInNSS(world.root.DER()));
        const TestCertificate intermediate = MakeTestAuthority("Common", &world.root);
        world.fetcher.answer = [&](const Question& question) {
            // The host tells the two kinds of question apart: ca.test hands out the shared issuer,
            // and others get a revocation answer signed by that issuer.
            if (question.url.HostWithoutBrackets() == "ca.test") return Answer{.body = intermediate.DER(), .delay = 3s};
            return Answer{.mime_type = "application/ocsp-response", .body = AnswerOCSP(question, intermediate, false), .delay = 2s};
        };
        // The verifier keeps pointers into these, so they have to stay in place until the verdicts
        // are in.
        struct Client {
            CertificateVerifyResult result;
            std::unique_ptr<CertVerifier::Request> request;
        } clients[6];
        int good = 0;
        for (Client& client : clients) {
            // The position in the array makes the names h0.test to h5.test.
            const std::string host = "h" + std::to_string(&client - clients) + ".test";
            const TestCertificate leaf =
                MakeTestCertificate({.common_name = host,
                                     .extensions = {{NID_subject_alt_name, "DNS:" + host},
                                                    {NID_info_access, "caIssuers;URI:http://ca.test/i.crt,OCSP;URI:http://ocsp.test"}}},
                                    &intermediate);
            world.verifier.Verify(MakeTestChain({leaf}), host, "", CERT_VERIFY_NETWORK_FETCH | CERT_VERIFY_REVOCATION, nullptr,
                                  &client.result, [&](int result) { good += result == OK; }, &client.request, {});
        }
        // Only good verdicts count. Even one after another, six verifications of 3 + 2 seconds
        // take 30 seconds, so reaching 60 points to threads that block each other.
        EXPECT_TRUE(world.runUntil([&] { return good == 6; }, 60s));
    }
}

}  // namespace net
