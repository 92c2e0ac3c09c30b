/*
 * Tests the certificate cache on the back end of a fixture whose pending work advances only when
 * the test runs it. A second cache object over the same back end starts with empty memory, so what
 * it finds must come from the entries. The last test goes through HttpCache instead and looks at
 * the histograms for chains.
 */
#include "net/http/cache/disk_based_cert_cache.h"

#include <gmock/gmock.h>

#include "net/cert/testing/test_certificates.h"
#include "net/http/cache/testing/cache_fixture.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/testing/recorded_samples.h"

namespace net {
namespace {

using namespace std::literals;

struct CertCacheTest : testing::Test {
    CertCacheTest() {
        // The certificate cache takes a reference to the back end, which must therefore exist
        // first.
        Await(world, [&](CompletionCallback callback) { return world.cache->ObtainBackend(callback); });
        cache = std::make_unique<DiskBasedCertCache>(*world.cache->CurrentBackend());
    }
    // Runs the world so that a pending write can end; the result is the key the callback was
    // given.
    std::string Set(const CertificateHandle& certificate) {
        std::string key;
        cache->Set(certificate, [&](const std::string& written) { key = written; });
        world.run(1s);
        return key;
    }
    // Doesn't run the world, so a test can tell an answer given at once from a later one.
    void Get(const std::string& key) {
        cache->Get(key, [&](const CertificateHandle& certificate) { found.push_back(certificate ? *certificate : "none"); });
    }
    CacheFixture world;
    std::unique_ptr<DiskBasedCertCache> cache;
    const CertificateHandle certificate = CreateCertificateHandle(MakeTestAuthority("a").DER());
    std::vector<std::string> found;
};

TEST_F(CertCacheTest, FindsWhatItHasWritten) {
    const std::string key = Set(certificate);
    EXPECT_EQ(key, DiskBasedCertCache::KeyOf(certificate));
    EXPECT_EQ(Set(certificate), key);
    Get(key);  // at once, from memory
    EXPECT_EQ(found, std::vector{*certificate});

    cache = std::make_unique<DiskBasedCertCache>(*world.cache->CurrentBackend());
    found.clear();
    Get(key);
    Get(key);
    // The new object remembers nothing, so both requests wait for the same read.
    EXPECT_TRUE(found.empty());
    world.run(1s);
    Get(key);
    Get("cert:none");
    world.run(1s);
    EXPECT_EQ(found, (std::vector{*certificate, *certificate, *certificate, "none"s}));
    EXPECT_EQ(cache->memory_hits(), 1);
    // The two requests that shared a read and the unknown key make three misses; the request after
    // the read is the one hit.
    EXPECT_EQ(cache->memory_misses(), 3);
}

TEST_F(CertCacheTest, TrustsNoEntryWithAnother) {
    const CertificateHandle another = CreateCertificateHandle(MakeTestAuthority("b").DER());
    // In turn the entry holds a valid certificate that belongs to another key, bytes that are no
    // certificate, and nothing.
    for (const std::string& content : {*another, "no certificate"s, ""s}) {
        const std::string key = Set(certificate);
        // Set has left the certificate in memory, which would answer Get without looking at the
        // altered entry.
        cache = std::make_unique<DiskBasedCertCache>(*world.cache->CurrentBackend());
        world.cache->CurrentBackend()->OpenEntry(key, [&](CacheEntryResult opened) {
            opened.entry->WriteData(
                0, 0, std::make_shared<StringIOBuffer>(content), int(content.size()), [](int) {}, true);
        });
        world.run(1s);
        found.clear();
        Get(key);
        world.run(1s);
        EXPECT_EQ(found, std::vector{"none"s});
    }
}

TEST_F(CertCacheTest, TellsEverybodyWhenItEnds) {
    std::string written = "(nothing)";
    cache->Set(certificate, [&](const std::string& key) { written = key; });
    Get("cert:x");
    // Both operations are still under way here, and their callbacks must run all the same, with an
    // empty key and no certificate.
    cache = nullptr;
    world.run(1s);
    EXPECT_EQ(written, "");
    EXPECT_EQ(found, std::vector{"none"s});
}

TEST(HttpCache, MeasuresTheCostOfChainsInAnExperiment) {
    CacheFixture world;
    FieldTrialRegistry trials;
    trials.AddTrial("CertCacheTrial", "ExperimentGroup");
    const TestCertificate authority = MakeTestAuthority("c");
    world.server.ssl_info.cert = MakeTestChain({MakeTestServerCertificate("a", authority), authority});
    for (int i = 0; i < 2; ++i) EXPECT_EQ(CachedFetch(world).Outcome(), "200 0123456789");
    world.run(1s);
    // The first fetch is to write the chain and the second to read it. The authority is at
    // distance 0 and the server certificate at 1, so each distance has one write.
    EXPECT_EQ(RecordedSamples("DiskBasedCertCache.CertIoWriteSuccess"), (CountsByBucket{{0, 1}, {1, 1}}));
    EXPECT_EQ(RecordedSamples("DiskBasedCertCache.CertIoReadSuccessLeaf"), (CountsByBucket{{1, 1}}));
}

}  // namespace
}  // namespace net
