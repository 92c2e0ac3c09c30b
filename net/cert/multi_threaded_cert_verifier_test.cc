/*
 * Checks the verifier and its result cache in simulated time, with a procedure that needs one
 * second and reports a date error. A test asks through `Ask`, lets time pass with `run`, and reads
 * what the callbacks appended to `answers`. ERR_IO_PENDING means that a job is running; a
 * remembered answer is returned at once. Many expectations hang on the sum of the times run so
 * far, so a changed duration can change what a test proves.
 */
#include "net/cert/multi_threaded_cert_verifier.h"

#include <gmock/gmock.h>

#include "net/base/testing/recording_net_log.h"
#include "net/cert/testing/test_certificates.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::chrono_literals;
using testing::ElementsAre;

/// Takes a second for each question, and counts them.
struct SlowProc : CertVerifyProc {
    SlowProc() : CertVerifyProc({}) {}
    mutable std::atomic<int> questions = 0;

    bool AcceptsExtraTrustAnchors() const override { return true; }
    bool SupportsOCSPStapling() const override { return false; }
    int VerifyInternal(const X509Certificate&, const std::string&, const std::string&, int, const CRLSet*,
                       const std::vector<X509CertificateRef>&, CertificateVerifyResult* result) const override {
        ++questions;
        // Nobody can signal this temporary event, so the wait lasts its full second.
        SignalEvent(SignalEvent::kManual).TimedWait(1s);
        result->cert_status = CERT_STATUS_DATE_INVALID;
        return ERR_CERT_DATE_INVALID;
    }
};

struct VerifierWorld : dulm::SimulatedWorld {
    explicit VerifierWorld(int seed = 0) : dulm::SimulatedWorld(seed) {
        loop.Attach();
        StatisticsRecorder::Initialize();
    }

    struct Client {
        CertificateVerifyResult result;
        // Declared after `result`, so it is destroyed first, while the place for the answer still
        // exists.
        std::unique_ptr<CertVerifier::Request> request;
    };
    int Ask(Client& client, const std::string& name, const std::string& host = "a.test", const std::string& ocsp = "", int flags = 0) {
        return verifier->Verify(
            certificate, host, ocsp, flags, nullptr, &client.result,
            [this, name](int result) { answers.push_back(name + " " + NetErrorShortName(result)); }, &client.request,
            BoundNetLog::Create(&log, NetLogSourceType::SOCKET));
    }

    MessageLoop loop;
    RecordingNetLog log;
    const X509CertificateRef certificate = MakeTestChain({MakeTestCertificate({.common_name = "a.test"})});
    const std::shared_ptr<SlowProc> proc = std::make_shared<SlowProc>();
    std::vector<X509CertificateRef> anchors;
    // Destroyed before the procedure and the anchors that it uses. The function reads `anchors`
    // when it is called, so a test changes the trust by assigning to that member.
    std::unique_ptr<MultiThreadedCertVerifier> verifier = std::make_unique<MultiThreadedCertVerifier>(proc, [this] { return anchors; });
    std::vector<std::string> answers;
};

TEST(CertVerifier, AnswersEqualQuestionsOnce) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        VerifierWorld world(seed);
        VerifierWorld::Client a, b, cancelled, later;
        EXPECT_EQ(world.Ask(a, "a"), ERR_IO_PENDING);
        EXPECT_EQ(world.Ask(cancelled, "cancelled"), ERR_IO_PENDING);
        EXPECT_EQ(world.Ask(b, "b"), ERR_IO_PENDING);
        EXPECT_EQ(world.verifier->inflight_joins(), 2u);
        // Dropping the request withdraws this client alone; the shared job goes on for the other
        // two.
        cancelled.request = nullptr;
        world.run(2s);
        EXPECT_THAT(world.answers, ElementsAre("a ERR_CERT_DATE_INVALID", "b ERR_CERT_DATE_INVALID"));
        EXPECT_EQ(b.result.cert_status, CERT_STATUS_DATE_INVALID);
        EXPECT_EQ(b.result.verified_cert, world.certificate);

        EXPECT_EQ(world.Ask(later, "later"), ERR_CERT_DATE_INVALID);
        EXPECT_EQ(later.result.cert_status, CERT_STATUS_DATE_INVALID);
        EXPECT_EQ(world.verifier->cache_hits(), 1u);
        EXPECT_EQ(world.proc->questions, 1);
        EXPECT_THAT(RecordedSamples("Net.CertVerifier_First_Job_Latency"), testing::SizeIs(1));
    }
}

TEST(CertVerifier, TellsQuestionsApartAndForgets) {
    VerifierWorld world;
    const auto asks_anew = [&](const std::string& host, const std::string& ocsp, int flags) {
        VerifierWorld::Client client;
        const bool is_new = world.Ask(client, "", host, ocsp, flags) == ERR_IO_PENDING;
        // Two seconds let the one-second procedure finish, so the answer is in the cache before
        // the client goes out of scope.
        world.run(2s);
        return is_new;
    };
    EXPECT_TRUE(asks_anew("a.test", "", 0));
    EXPECT_TRUE(asks_anew("b.test", "", 0));
    EXPECT_TRUE(asks_anew("a.test", "stapled", 0));
    EXPECT_TRUE(asks_anew("a.test", "", CERT_VERIFY_EV));
    EXPECT_FALSE(asks_anew("a.test", "", 0));
    world.anchors = {world.certificate};
    EXPECT_TRUE(asks_anew("a.test", "", 0)) << "whom to trust is part of the question";
    world.anchors = {};

    // Six questions of 2 s each have brought the clock to 12 s. The stapled one was asked at 4 s
    // and answered at 5 s, so it is still known at about 29 min 14 s. The extra minute leads to 30
    // min 16 s, beyond its half hour.
    world.run(29min);
    EXPECT_FALSE(asks_anew("a.test", "", CERT_VERIFY_EV));
    EXPECT_FALSE(asks_anew("a.test", "stapled", 0));
    world.run(1min);
    EXPECT_TRUE(asks_anew("a.test", "stapled", 0));
    // The newest answer now bears a time about an hour ahead, and `IsValidAt` refuses an entry
    // verified later than the present.
    world.engine.setWallClock(dulm::Date::now() - 3600);
    EXPECT_TRUE(asks_anew("a.test", "stapled", 0)) << "an answer from the future";

    VerifierWorld::Client client;
    EXPECT_EQ(world.Ask(client, "", ""), ERR_INVALID_ARGUMENT);
    EXPECT_FALSE(client.request);
}

TEST(CertVerifier, KeepsNoAnswerFromBeforeTheTrustChanged) {
    VerifierWorld world;
    VerifierWorld::Client before, after, later;
    world.Ask(before, "before");
    world.run(500ms);
    CertificateDatabase::Get().NotifyObservers(&CertificateDatabase::Observer::OnCACertChanged);
    // It is 0.6 s now, and the job asked under the old trust runs until 1 s. The new generation in
    // the key keeps `after` from joining it.
    world.run(100ms);
    EXPECT_EQ(world.Ask(after, "after"), ERR_IO_PENDING);
    EXPECT_EQ(world.verifier->inflight_joins(), 0u);
    world.run(500ms);
    EXPECT_THAT(world.answers, testing::SizeIs(1));
    // At 1.1 s the first job has answered its own client, but under a key of the old generation.
    // So `later` finds nothing in the cache and joins the job of `after`, due at 1.6 s.
    EXPECT_EQ(world.Ask(later, "later"), ERR_IO_PENDING);
    EXPECT_EQ(world.verifier->inflight_joins(), 1u);
}

TEST(CertVerifier, MayDieWhileItAnswers) {
    for (int seed = 0; seed < dulm::seeds(20); ++seed) {
        VerifierWorld world(seed);
        VerifierWorld::Client first, second, other;
        int answers = 0;
        const auto ask = [&](VerifierWorld::Client& client, const char* host, CompletionCallback callback) {
            world.verifier->Verify(world.certificate, host, "", 0, nullptr, &client.result, std::move(callback), &client.request, {});
        };
        // Both questions share one job, so this callback destroys the verifier and the second
        // request while answers are being handed out. The second callback must then stay silent.
        ask(first, "a.test", [&](int) {
            ++answers;
            world.verifier = nullptr;
            second.request = nullptr;
        });
        ask(second, "a.test", [&](int) { ++answers; });
        world.run(500ms);
        ask(other, "b.test", [&](int) { ++answers; });
        world.run(5s);
        EXPECT_EQ(answers, 1);
    }
}

/// Made before the verifier that it owns, so that it is released after whatever the verifier needed first.
struct OlderService : dulm::NSObject {
    std::unique_ptr<CertVerifier> verifier;
};

TEST(CertVerifier, MayBelongToAnOlderServiceWhenTheProcessEnds) {
    dulm::SimulatedWorld world;
    MessageLoop loop;
    loop.Attach();
    auto& service = dulm::shared<OlderService>();
    service.verifier = CreateDefaultCertVerifier();
}

TEST(CertVerifierResultCache, DropsTheSmallestKeyWhenItIsFull) {
    dulm::SimulatedWorld world;
    CertVerifierResultCache cache;
    const auto key = [](int flags) { return CertVerifierCacheKey{flags, "a.test", {}, 0}; };
    for (int i = 1; i <= 256; ++i) cache.Put(key(i), {});
    cache.Put(key(200), {ERR_CERT_INVALID, {}});
    EXPECT_TRUE(cache.Get(key(1)));
    // Room is made before the new entry goes in: key 1, the smallest so far, leaves, and not key 0
    // that has just come.
    cache.Put(key(0), {});
    EXPECT_FALSE(cache.Get(key(1)));
    EXPECT_TRUE(cache.Get(key(0)));
    EXPECT_EQ(cache.Get(key(200))->error, ERR_CERT_INVALID);
    EXPECT_EQ(cache.size(), 256u);
    world.run(1h);
    cache.Put(key(300), {});
    EXPECT_EQ(cache.size(), 1u);
}

}  // namespace net
