/*
 * Runs the same expectations against the simulated network and the machine's own, so that the
 * simulation can stand in for the real one elsewhere. Typed tests take their world and network
 * from one fixture and move time on with `await` or `runUntil`, because no socket operation waits.
 * The tests after them concern one network alone: descriptors and localhost on the machine;
 * aliases, loss, jitter, refusals and resets in memory. There the clock and the chance are
 * simulated, so exact times and repeatable sequences can be checked.
 */
#include "platform/sockets/network.h"

#include <gtest/gtest.h>
#include <netdb.h>

#include "platform/dispatch/testing/world.h"
#include "platform/sockets/machine_network.h"
#include "platform/sockets/testing/memory_network.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

// Joins a world, which moves time and queues on, with a network of its own. `await` asks for one
// callback and runs the world until it has come; false means that it did not come in time.
template <class W, class N>
struct Connected : W {
    using W::W;
    std::shared_ptr<N> network = make<N>();

    std::shared_ptr<DatagramSocket> datagrams() { return *network->openDatagramSocket(IPVersion::V4, mainQueue()); }
    bool await(NetworkSocket& socket, void (NetworkSocket::*when)(Job) = &NetworkSocket::whenReadable) {
        // Shared with the job: a wait that runs out leaves the job registered, and it may still be
        // called after this function has returned.
        const auto told = std::make_shared<bool>(false);
        (socket.*when)([told] { *told = true; });
        return this->runUntil([&] { return *told; });
    }
};
using InMemory = Connected<SimulatedWorld, MemoryNetwork>;

// What holds in the simulation is worth something only if it holds on the machine, too.
template <class W>
struct BothNetworks : testing::Test {
    W world;
};
using Networks = testing::Types<InMemory, Connected<RealWorld, MachineNetwork>>;
TYPED_TEST_SUITE(BothNetworks, Networks);

TYPED_TEST(BothNetworks, AConnectionTellsIdleFromUnreadFromEnded) {
    auto& world = this->world;
    std::shared_ptr<NetworkConnection> server;
    // Port 0 lets the network choose, so the test does not depend on a certain port being free;
    // `listener->port` tells which it became.
    const auto listener = *world.network->listen(0, mainQueue(), [&](auto taken) { server = taken; });
    EXPECT_EQ(world.network->listen(listener->port, mainQueue(), {}).error().code(), EADDRINUSE);
    const auto client = *world.network->connect("127.0.0.1", listener->port, mainQueue());
    ASSERT_TRUE(world.await(*client, &NetworkSocket::whenWritable));
    ASSERT_TRUE(world.runUntil([&] { return server != nullptr; }));
    // Writing nothing sends nothing, but answers whether the connection stands.
    EXPECT_TRUE(client->write({}));
    EXPECT_TRUE(client->setOption(NetworkSocket::Option::NoDelay, 1));
    EXPECT_EQ(*server->localAddress(), (SocketAddress{"127.0.0.1", listener->port}));
    EXPECT_FALSE(*client->peek());

    EXPECT_EQ(*server->write("abc"), 3u);
    // Asked for before the close, so a `close` that forgot to drop waiting jobs would show up in
    // one of the later runs.
    server->whenReadable([] { ADD_FAILURE() << "called after it was closed"; });
    server->close();
    ASSERT_TRUE(world.await(*client));
    EXPECT_TRUE(*client->peek());
    // Three bytes read two at a time give "ab" and then "c": a read neither waits to be filled nor
    // loses the rest.
    EXPECT_EQ(client->read(2)->view(), "ab");
    EXPECT_EQ(client->read(2)->view(), "c");
    // The end wakes a reader just as bytes do, but only after the last byte has been taken.
    ASSERT_TRUE(world.await(*client));
    EXPECT_EQ(client->peek().error().code(), Network::ClosedByOther);
    // The first write after the other side has gone may still succeed, because the machine learns
    // of it only from the reply. So it is repeated until EPIPE.
    EXPECT_TRUE(world.runUntil([&] { return client->write("x").error().code() == EPIPE; }));
}

TYPED_TEST(BothNetworks, TheLastWordsOfWhoeverHangsUpAreReadEvenAfterAWriteHasFailed) {
    auto& world = this->world;
    // Nobody keeps `server`, so it is released, and thereby closed, as soon as this function
    // returns.
    const auto listener = *world.network->listen(0, mainQueue(), [](auto server) { EXPECT_TRUE(server->write("too large")); });
    const auto client = *world.network->connect("127.0.0.1", listener->port, mainQueue());
    ASSERT_TRUE(world.await(*client));
    EXPECT_TRUE(client->read(0)) << "asking for nothing is no end";
    // Provokes the failed write while "too large" still lies unread. The failure must not throw
    // those bytes away.
    ASSERT_TRUE(world.runUntil([&] { return !client->write("more"); }));
    EXPECT_EQ(client->read(100).valueOr({}).view(), "too large");
    EXPECT_FALSE(client->read(100));
}

TEST(MachineNetwork, AListenerRestsWhileThereAreNoDescriptors) {
    Connected<RealWorld, MachineNetwork> world;
    bool accepted = false;
    const auto listener = *world.network->listen(0, mainQueue(), [&](auto) { accepted = true; });
    // Connects while descriptors can still be had. The connection then waits to be accepted, which
    // keeps the listener readable the whole time.
    const auto client = *world.network->connect("127.0.0.1", listener->port, mainQueue());
    std::optional<NoDescriptors> none(std::in_place);
    int turns = 0;
    // A listener that tried again at once would turn the loop over without pause and reach 100
    // turns long before the 300 ms are over. Stopping at 100 keeps that failure short.
    world.phone.run(300ms, [&] { return ++turns == 100; });
    none.reset();
    EXPECT_LT(turns, 100);
    EXPECT_TRUE(world.runUntil([&] { return accepted; }));
}

TYPED_TEST(BothNetworks, DatagramsKeepTheirBordersAndTellTheirSender) {
    auto& world = this->world;
    const auto server = world.datagrams(), client = world.datagrams(), stranger = world.datagrams();
    ASSERT_TRUE(server->bind({"127.0.0.1", 0}));
    const SocketAddress there = *server->localAddress();
    EXPECT_EQ(stranger->bind(there).error().code(), EADDRINUSE);
    EXPECT_EQ(client->send("where to?").error().code(), EDESTADDRREQ);
    ASSERT_TRUE(client->connect(there));
    // A UDP datagram over IPv4 carries at most 65507 bytes, so 70000 can never be sent.
    EXPECT_EQ(client->send(std::string(70000, 'x')).error().code(), EMSGSIZE);
    EXPECT_FALSE(*server->receive(100));

    // "too long" arrives as "too", and its rest is gone: the next receive gives the empty
    // datagram, not " lo". An empty datagram counts as one that has arrived, unlike the `nullopt`
    // for none.
    for (const std::string_view text : {"too long", ""}) {
        EXPECT_TRUE(*client->send(text));
        ASSERT_TRUE(world.await(*server));
        const Datagram got = server->receive(3)->value();
        EXPECT_EQ(got.bytes.view(), text.substr(0, 3));
        EXPECT_EQ(got.from, *client->localAddress());
    }
    // The client is connected to the server and must not hear the stranger. As this is sent before
    // the answer, it would be received first if it got through.
    EXPECT_TRUE(*stranger->send("unheard", *client->localAddress()));
    EXPECT_TRUE(*server->send("answer", *client->localAddress()));
    ASSERT_TRUE(world.await(*client));
    EXPECT_EQ(client->receive(100)->value().bytes.view(), "answer");

    server->close();
    // Sending succeeds although nobody is there; the refusal comes back later and is told by the
    // next `receive`.
    EXPECT_TRUE(*client->send("anybody?"));
    ASSERT_TRUE(world.await(*client));
    EXPECT_EQ(client->receive(100).error().code(), ECONNREFUSED);
}

TYPED_TEST(BothNetworks, ALookUpKeepsToTheVersionThatWasAskedFor) {
    Network& network = *this->world.network;
    EXPECT_EQ(network.lookUp({"::1", IPVersion::V6})->addresses, std::vector<std::string>{"::1"});
    // An address of the wrong version is an error of the look-up, not an empty answer.
    EXPECT_EQ(network.lookUp({"::1", IPVersion::V4}).error().domain(), Network::lookUpErrorDomain);
}

TEST(MachineNetwork, LocalhostIsThisMachineWhateverTheResolverSays) {
    MachineNetwork network;
    // Case, a closing dot and names below localhost make no difference.
    for (const char* name : {"localhost", "LocalHost.", "no-resolver-knows-this.localhost"})
        EXPECT_EQ(network.lookUp({name, IPVersion::V4})->addresses, std::vector<std::string>{"127.0.0.1"}) << name;
    EXPECT_EQ(network.lookUp({"localhost", IPVersion::V6})->addresses, std::vector<std::string>{"::1"});
}

TEST(MemoryNetwork, NamesHaveAliasesAndMayBeSlowOrFail) {
    InMemory world;
    MemoryNetwork& network = *world.network;
    network.hosts = {{"a.test", {"::1", "10.0.0.1"}}};
    network.aliases = {{"b.test", "a.test"}};
    network.slowHosts = network.failingHosts = {"c.test"};
    const HostAnswer answer = *network.lookUp({"b.test", IPVersion::V4, true});
    EXPECT_EQ(answer.addresses, std::vector<std::string>{"10.0.0.1"});
    EXPECT_EQ(answer.canonicalName, "a.test");
    EXPECT_EQ(network.lookUp({"none.test"}).error().code(), EAI_NONAME);
    EXPECT_EQ(network.lookUp({"c.test"}).error().code(), EAI_AGAIN);
    // The simulated clock moves only as far as the look-ups wait, so their sum can be checked
    // exactly: three of them, one for a slow host, take two latencies and 5 s.
    EXPECT_EQ(world.engine.now(), 2 * network.latency + 5s);
}

// Sends 100 numbered datagrams over a bad network and judges loss, doubling and order from the
// numbers that arrive.
TEST(MemoryNetwork, ABadOneLosesDoublesAndMixesDatagramsAsTheSeedSays) {
    const auto arrivals = [](int seed) {
        InMemory world(seed);
        world.network->loss = world.network->duplication = 0.2;
        world.network->jitter = 10ms;
        const auto server = world.datagrams(), client = world.datagrams();
        EXPECT_TRUE(server->bind({"0.0.0.0", 443}));
        // Each datagram is a single byte holding its number, so the string of what arrives records
        // the order as well.
        for (char number = 0; number < 100; ++number) EXPECT_TRUE(client->send({&number, 1}, SocketAddress{"10.0.0.1", 443}));
        // Nothing may be there after 19 ms; 11 ms later, with up to 10 ms of jitter, what is going
        // to arrive has been collected.
        world.run(19ms);
        EXPECT_FALSE(*server->receive(1));
        world.run(11ms);
        std::string got;
        while (const auto datagram = *server->receive(1)) got += datagram->bytes.view();
        return got;
    };
    const std::string got = arrivals(1);
    const std::set<char> different(got.begin(), got.end());
    // A loss of 0.2 leaves about 80 of 100 numbers; 65 to 95 are accepted, as chance decides. More
    // arrivals than different numbers means that some came twice.
    EXPECT_NEAR(double(different.size()), 80, 15);
    EXPECT_GT(got.size(), different.size());
    EXPECT_FALSE(std::is_sorted(got.begin(), got.end()));
    // The same seed must repeat the very same sequence, or a failure found with one could not be
    // reproduced.
    EXPECT_EQ(arrivals(1), got);
    EXPECT_NE(arrivals(2), got);
}

TEST(MemoryNetwork, AThreadGetsEveryByteFromAnotherProcessHoweverBadTheWay) {
    std::string sent;
    // The numbers 0 to 1999 make 6890 bytes. A window of 1000 forces the writer to wait several
    // times, and a lost or swapped segment would change the text.
    for (int i = 0; i < 2000; ++i) sent += std::to_string(i);
    for (int seed = 0; seed < seeds(50); ++seed) {
        InMemory world(seed);
        MemoryNetwork& network = *world.network;
        network.loss = 0.1;
        network.jitter = 50ms;
        network.window = 1000;
        network.segmentSize = 300;

        std::shared_ptr<NetworkConnection> serving;
        std::string_view rest = sent;
        // Writes what the window takes, cuts that from `rest`, and asks to be called again, as
        // `whenWritable` calls only once. Closes when `rest` is empty. It refers to itself and to
        // the locals around it, which outlive the run.
        const Job serve = [&] {
            rest.remove_prefix(*serving->write(rest));
            if (rest.empty()) return serving->close();
            serving->whenWritable(serve);
        };
        const auto server = Process::launch(world.engine, "server", [&] {
            // Held by the process, because a listener stops taking connections once it is
            // released.
            Process::current().hold(*network.listen(80, mainQueue(), [&](auto taken) {
                serving = taken;
                serve();
            }));
        });
        // Gives the server time to listen before the client connects.
        world.run(1ms);

        std::string got;
        NSError end;
        Thread::launch("network", [&] {
            RunLoop& loop = RunLoop::current();
            const auto client = *network.connect("2001:db8::1", 80, loop.queue());
            // Reads at most 700 bytes a turn and asks again after each success. The error at the
            // end stops the loop, which lets the thread finish and release its client.
            const Job read = [&] {
                EXPECT_EQ(&RunLoop::current(), &loop);
                const auto bytes = client->read(700);
                end = bytes.error();
                if (!bytes) return loop.stop();
                got += bytes->view();
                client->whenReadable(read);
            };
            client->whenReadable(read);
            loop.run();
        });
        world.run(10min);
        EXPECT_EQ(got, sent);
        EXPECT_EQ(end.code(), Network::ClosedByOther);
        // `serving` is still held here, so it is its own `close` that counts.
        EXPECT_EQ(network.openSockets(), 0u);
    }
}

TEST(MemoryNetwork, ConnectingIsRefusedOrNeverAnsweredAndConnectionsAreReset) {
    InMemory world;
    world.network->refusing = {{"10.0.0.1", ENETUNREACH}};
    world.network->unreachable = {"10.0.0.2"};
    std::shared_ptr<NetworkConnection> server;
    const auto listener = *world.network->listen(80, mainQueue(), [&](auto taken) { server = taken; });
    const auto outcome = [&](const char* address, uint16_t port) -> int64_t {
        // `connect` succeeds even where nobody will answer; the reason comes out with the empty
        // write. ETIMEDOUT is the test's own sign that the wait ran out.
        const auto client = *world.network->connect(address, port, mainQueue());
        return world.await(*client, &NetworkSocket::whenWritable) ? client->write({}).error().code() : ETIMEDOUT;
    };
    EXPECT_EQ(outcome("10.0.0.1", 80), ENETUNREACH);
    EXPECT_EQ(outcome("10.0.0.2", 80), ETIMEDOUT);
    EXPECT_EQ(outcome("10.0.0.3", 81), ECONNREFUSED);

    const auto client = *world.network->connect("10.0.0.3", 80, mainQueue());
    // Resets while the client already waits to read, so the reset has to wake it. Both ends then
    // see ECONNRESET.
    mainQueue()->after(1s, [&] { world.network->resetConnections(); });
    ASSERT_TRUE(world.await(*client));
    EXPECT_EQ(client->read(1).error().code(), ECONNRESET);
    EXPECT_EQ(server->write("x").error().code(), ECONNRESET);
}

}  // namespace
}  // namespace dulm
