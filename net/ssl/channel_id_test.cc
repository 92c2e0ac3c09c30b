/*
 * Checks the service with real keys and worker threads, and the store with a backend that the test
 * finishes by hand. The service tests run the world until a worker's answer arrives; the store
 * test needs no such wait, since calling finish delivers the records within the call. Asker
 * bundles a request with the places its answer goes to.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/socket/testing/socket_world.h"
#include "net/ssl/channel_id_service.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;

/// Has its records ready when the test says so.
struct SlowBackend : LocalChannelIDStore::ChannelIDPersistentBackend {
    // Only kept: the store stays unloaded, and its operations queued, until the test calls finish.
    void Load(std::function<void(std::vector<ChannelIDRecord>)> loaded) override { finish = std::move(loaded); }
    void AddChannelID(const ChannelIDRecord& record) override { changes.push_back("+" + record.server_identifier); }
    void DeleteChannelID(const ChannelIDRecord& record) override { changes.push_back("-" + record.server_identifier); }
    void SetForceKeepState() override {}
    std::function<void(std::vector<ChannelIDRecord>)> finish;
    std::vector<std::string> changes;
};

struct Asker {
    std::unique_ptr<ECPrivateKey> key;
    ChannelIDService::Request request;
    Outcome outcome;
    int Ask(ChannelIDService& service, const std::string& host) {
        // outcome.result is ERR_IO_PENDING while the request waits; the callback later puts the
        // real result in its place.
        outcome = service.GetOrCreateKey(host, &key, outcome.Callback(), request);
        return outcome.result;
    }
    // No key reads as "", so two missing keys would compare equal; a test has to rule that out
    // first.
    std::string PublicKey() const { return key ? key->WritePublicKeyInfo().value_or("") : ""; }
};

struct ChannelIDWorld : SocketWorld {
    const std::shared_ptr<SlowBackend> backend = std::make_shared<SlowBackend>();
    // The store must be loaded already, because the callback writes to this call's local vector
    // and has to run before Domains returns.
    std::vector<std::string> Domains(ChannelIDStore& store) {
        std::vector<std::string> domains;
        store.GetAllChannelIDs([&](const auto& records) {
            for (const ChannelIDRecord& record : records) domains.push_back(record.server_identifier);
        });
        return domains;
    }
};

TEST(ChannelID, HostsOfADomainShareOneKey) {
    ChannelIDWorld world;
    ChannelIDService service(std::make_unique<LocalChannelIDStore>(), WorkerPoolTaskRunnerFor(true));
    Asker first, second, cancelled, later;
    EXPECT_EQ(first.Ask(service, ""), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(first.Ask(service, "a.example.com"), ERR_IO_PENDING);
    EXPECT_EQ(second.Ask(service, "b.example.com"), ERR_IO_PENDING);
    EXPECT_EQ(cancelled.Ask(service, "example.com"), ERR_IO_PENDING);
    cancelled.request.Cancel();
    // Waiting for the second is enough, because requests are answered in the order they asked.
    world.runUntil([&] { return second.outcome.result != ERR_IO_PENDING; });
    EXPECT_EQ(first.outcome.result, OK);
    EXPECT_EQ(cancelled.outcome.result, ERR_IO_PENDING);
    EXPECT_EQ(later.Ask(service, "example.com"), OK);
    EXPECT_NE(first.PublicKey(), "");
    EXPECT_EQ(first.PublicKey(), second.PublicKey());
    EXPECT_EQ(first.PublicKey(), later.PublicKey());
    EXPECT_EQ(service.workers_created(), 1u);
    EXPECT_EQ(service.inflight_joins(), 2u);
    // Bucket 0 is `later`, answered at once from the store; 1 holds `first` and `second`; 2 is the
    // cancelled one; 7 is the empty host.
    EXPECT_EQ(RecordedSamples("DomainBoundCerts.GetDomainBoundCertResult"), (CountsByBucket{{0, 1}, {1, 2}, {2, 1}, {7, 1}}));
}

TEST(ChannelID, AnAnswerMayCancelTheNextQuestionAndEndTheService) {
    ChannelIDWorld world;
    auto service = std::make_unique<ChannelIDService>(std::make_unique<LocalChannelIDStore>(), WorkerPoolTaskRunnerFor(true));
    std::unique_ptr<ECPrivateKey> key;
    ChannelIDService::Request request;
    auto next = std::make_unique<Asker>();
    Asker last;
    const auto callback = [&](int) {
        // Being first in line, this callback destroys the request behind it and then the service,
        // while HandleResult is still in its loop. `last` must get its answer all the same.
        next.reset();
        service.reset();
    };
    ASSERT_EQ(service->GetOrCreateKey("127.0.0.1", &key, callback, request), ERR_IO_PENDING);
    ASSERT_EQ(next->Ask(*service, "127.0.0.1"), ERR_IO_PENDING);
    ASSERT_EQ(last.Ask(*service, "127.0.0.1"), ERR_IO_PENDING);
    EXPECT_TRUE(world.runUntil([&] { return last.outcome.result == OK; }));
}

TEST(ChannelID, TheStoreDoesEverythingInItsOrderOnceItIsLoaded) {
    ChannelIDWorld world;
    LocalChannelIDStore store(world.backend);
    const std::shared_ptr<const ECPrivateKey> key = ECPrivateKey::Generate();
    const Time noon = Time::Now();
    std::shared_ptr<const ECPrivateKey> found;
    std::vector<int> answers;
    const auto answer = [&](int error, const std::string&, const auto&) { answers.push_back(error); };
    EXPECT_EQ(store.GetChannelID("old.test", found, answer), ERR_IO_PENDING);
    store.SetChannelID({"new.test", noon + 1h, key});
    store.DeleteChannelID("old.test", nullptr);
    EXPECT_EQ(store.GetChannelID("old.test", found, answer), ERR_IO_PENDING);
    EXPECT_EQ(store.GetChannelIDCount(), 0);
    world.backend->finish({{"old.test", noon - 1h, key}, {"kept.test", noon, key}});
    // The first lookup was queued ahead of the deletion and finds old.test; the second, queued
    // behind it, doesn't.
    EXPECT_THAT(answers, ElementsAre(OK, ERR_FILE_NOT_FOUND));
    EXPECT_THAT(world.Domains(store), ElementsAre("kept.test", "new.test"));

    // new.test was made exactly at begin, which is included.
    store.DeleteAllCreatedBetween(noon + 1h, {}, nullptr);
    EXPECT_THAT(world.Domains(store), ElementsAre("kept.test"));
    // kept.test was made exactly at end, which isn't included, so it stays.
    store.DeleteAllCreatedBetween({}, noon, nullptr);
    EXPECT_EQ(store.GetChannelIDCount(), 1);
    store.DeleteAll(nullptr);
    EXPECT_THAT(world.backend->changes, ElementsAre("+new.test", "-old.test", "-new.test", "-kept.test"));
}

}  // namespace
}  // namespace net
