/*
 * Tests the transport, SOCKS and WebSocket socket pools on a scripted network and clock, and at
 * the end on real sockets of this machine. PoolWorld joins a pool to its clients for short
 * scenarios, where the order of requests and the milliseconds that pass decide the outcome. Crowd
 * does random things to three pools at once, and the tests that use it compare the pools' own
 * reports with their limits after each step. Its clients let go at the end, and those tests then
 * look for sockets left open.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "net/runtime/testing/recorded_samples.h"
#include "net/socket/socks/socks_client_socket_pool.h"
#include "net/socket/testing/socket_world.h"
#include "net/socket/websocket/websocket_transport_client_socket_pool.h"
#include "net/ssl/default_client_socket_factory.h"

namespace net {
namespace {

using namespace std::literals;

TransportSocketParams To(const std::string& host, bool ignore_limits = false) {
    TransportSocketParams params({host, 80});
    params.ignore_limits = ignore_limits;
    return params;
}
const TransportSocketParams kSomewhere = To("10.0.0.1");

// The entry has to exist, since the result of Find is used unchecked.
int Count(const DictValue& info, const char* name) {
    int32_t count = 0;
    EXPECT_TRUE(info.Find(name)->GetAsInteger(count));
    return count;
}

struct PoolWorld : SocketWorld {
    PoolWorld(int max_sockets, int per_group) : pool(max_sockets, per_group, Scripted()) {
        resolver.hosts["both.test"] = {"2001:db8::a", "10.0.0.11", "2001:db8::c", "10.0.0.13"};
    }
    // Runs the world for 1ms after asking, so a request that nothing holds up has its answer on
    // return. Times in the tests count from the request and include this millisecond.
    PoolClient& Ask(const std::string& group, PriorityLevel priority = LOW, const TransportSocketParams& params = kSomewhere) {
        clients.emplace_back().Ask(pool, group, params, priority);
        run(1ms);
        return clients.back();
    }
    TransportClientSocketPool pool;
    // A deque, because Ask returns references that must outlive later calls. Declared after the
    // pool, so the handles are destroyed while the pool still exists.
    std::deque<PoolClient> clients;
};

TEST(SocketPool, PrefersTheNewestUsedSocketAndSkipsSpoiltOnes) {
    PoolWorld world(9, 9);
    for (int i = 0; i < 5; ++i) world.Ask("a");
    // Writing is what makes a socket count as used: 1, 2 and 3 are, 0 and 4 stay fresh.
    for (const int used : {1, 2, 3}) AwaitWrite(world, *world.clients[used].handle.socket(), "x");
    std::vector<ByteStreamSocket*> sockets;
    for (PoolClient& client : world.clients) {
        sockets.push_back(client.handle.socket());
        client.handle.Reset();
    }
    // Unread bytes spoil socket 3, which has been used, but not the fresh socket 4, where they may
    // be a greeting.
    world.sockets[3].Sends("left over");
    world.sockets[4].Sends("a greeting");
    // Used sockets go first, the newest before the older (2, then 1), and fresh ones follow, the
    // oldest first (0, then 4). The earlier handles keep what they got, so each request has to
    // take another socket.
    for (const int expected : {2, 1, 0, 4}) {
        const ClientSocketHandle& handle = world.Ask("a").handle;
        EXPECT_EQ(handle.socket(), sockets[expected]);
        EXPECT_EQ(handle.reuse_type(), expected == 1 || expected == 2 ? handle.REUSED_IDLE : handle.UNUSED_IDLE);
    }
    EXPECT_FALSE(world.sockets[3].HasSocket());
}

TEST(SocketPool, KeepsIdleSocketsForTenSecondsOrFiveMinutes) {
    PoolWorld world(9, 9);
    world.Ask("a");
    AwaitWrite(world, *world.Ask("a").handle.socket(), "x");
    world.clients.clear();
    // Checks at 9s, 11s, 299s and 301s after the release: the fresh socket goes between the first
    // two, the used one between the last two.
    for (const auto& [time, idle] : {std::pair(9s, 2), {2s, 1}, {288s, 1}, {2s, 0}}) {
        world.run(time);
        EXPECT_EQ(world.pool.IdleSocketCount(), idle);
    }
    // A group without sockets, jobs or requests is removed from the pool, and the report then has
    // no groups at all.
    EXPECT_FALSE(world.pool.GetInfoAsValue("", "", false).Find("groups"));
}

TEST(SocketPool, WakesByPriorityThenByNameThenByArrival) {
    PoolWorld world(1, 1);
    world.Ask("z");
    PoolClient& same_group = world.Ask("z", IDLE);
    // Filled by expected turn, not by arrival: the requests are made in another order on purpose.
    std::vector<PoolClient*> order(5);
    order[2] = &world.Ask("c", MEDIUM);
    order[3] = &world.Ask("a", LOW);
    order[4] = &world.Ask("a", LOW);
    order[1] = &world.Ask("b", MEDIUM);
    order[0] = &world.Ask("a", HIGHEST);
    order.push_back(&same_group);
    // Group z has its one slot taken, so its own limit holds this request up. Group a has a free
    // slot and waits for the pool's limit instead.
    EXPECT_EQ(same_group.handle.GetLoadState(), LoadState::WAITING_FOR_AVAILABLE_SOCKET);
    EXPECT_EQ(order[0]->handle.GetLoadState(), LoadState::WAITING_FOR_STALLED_SOCKET_POOL);

    // With ignore_limits it connects although the pool is full. Disconnecting before the reset
    // keeps its socket from being reused, and the first holder still fills the pool, so nobody in
    // the line moves up.
    PoolClient& privileged = world.Ask("a", HIGHEST, To("10.0.0.1", true));
    EXPECT_EQ(privileged.result(), OK);
    privileged.handle.socket()->Disconnect();
    privileged.handle.Reset();

    PoolClient* holder = &world.clients[0];
    // Each holder gives up a dead socket, which frees the place without leaving an idle socket,
    // and exactly the next in line must get it.
    for (PoolClient* next : order) {
        EXPECT_TRUE(next->IsPending());
        holder->handle.socket()->Disconnect();
        holder->handle.Reset();
        world.run(1ms);
        ASSERT_EQ(next->result(), OK);
        holder = next;
    }
}

TEST(SocketPool, RequestsThatFailAtOnceStrandNobodyBehindThem) {
    PoolWorld world(1, 1);
    // Makes the lookups fail inside the call that starts the job, so the pool has to go on to the
    // next request by itself.
    world.resolver.is_synchronous = true;
    world.Ask("a");
    for (int i = 0; i < 3; ++i) world.Ask("b", LOW, To("nobody.test"));
    PoolClient& last = world.Ask("c");
    // One release has to carry the pool through three failures in group b and on to c. If it
    // stopped after a failure, no later event would wake the rest.
    world.clients[0].handle.Reset();
    world.run(1ms);
    EXPECT_EQ(world.clients[3].result(), ERR_NAME_NOT_RESOLVED);
    // A failed lookup is recorded as an attempt without an address.
    EXPECT_EQ(world.clients[3].handle.connection_attempts(), (ConnectionAttempts{{{}, ERR_NAME_NOT_RESOLVED}}));
    EXPECT_EQ(last.result(), OK);
}

TEST(SocketPool, TakesBackASocketWhoseRequestIsCancelledBeforeItIsTold) {
    PoolWorld world(1, 1);
    world.Ask("a");
    PoolClient& second = world.Ask("a");
    // The socket now belongs to the second request, but its callback is still a posted task, so it
    // reports CONNECTING.
    world.clients[0].handle.Reset();
    EXPECT_EQ(second.handle.GetLoadState(), LoadState::CONNECTING);
    // Cancelling in this gap must return the socket to the pool and drop the callback: the client
    // stays pending for good and the socket becomes idle.
    second.handle.Reset();
    world.run(1ms);
    EXPECT_TRUE(second.IsPending());
    EXPECT_EQ(world.pool.IdleSocketCountInGroup("a"), 1);
}

TEST(SocketPool, ANewAddressFailsWhoWaitsAndRetiresEverySocket) {
    PoolWorld world(9, 9);
    world.Ask("held");
    world.Ask("idle").handle.Reset();
    PoolClient& waiting = world.Ask("a", LOW, To("10.0.0.1"));
    world.resolver.silent = {"slow.test"};
    // The same client asks again, now for a name that is never answered, so its request is sure to
    // be waiting when the address changes.
    waiting.Ask(world.pool, "b", To("slow.test"));
    world.notifier.ChangeIPAddress();
    world.run(1ms);
    EXPECT_EQ(waiting.result(), ERR_NETWORK_CHANGED);
    // The job is cancelled together with its request, and with it the lookup.
    EXPECT_EQ(world.resolver.waiting(), 0u);
    // A socket that was handed out before the change is closed on its return instead of being kept
    // as idle.
    world.clients[0].handle.Reset();
    EXPECT_EQ(world.pool.IdleSocketCount(), 0);
}

TEST(SocketPool, ARequestTakesOverAJobThatWasStartedAhead) {
    PoolWorld world(9, 3);
    // Asks for five, but the group's limit of three caps it. The later request is served by one of
    // these jobs, so no fourth socket is made and two are left idle.
    world.pool.RequestSockets("a", std::make_shared<TransportSocketParams>(kSomewhere), 5, {});
    EXPECT_EQ(world.Ask("a").result(), OK);
    EXPECT_EQ(world.sockets.made(), 3u);
    EXPECT_EQ(world.pool.IdleSocketCount(), 2);
}

TEST(TransportPool, StartsABackupJobButNotWhileTheNameIsLookedUp) {
    PoolWorld world(9, 9);
    world.resolver.delay = 300ms;
    // The first socket never finishes connecting; the backup's socket has no such script and
    // succeeds.
    world.sockets.Next().connect_result = ERR_IO_PENDING;
    PoolClient& client = world.Ask("a");
    // The lookup ends at 300ms. At 498ms there is still one question, at 502ms a second one, which
    // belongs to the backup job. That one needs its own 300ms, so the client is served by 802ms.
    world.run(497ms);
    EXPECT_EQ(world.resolver.questions.size(), 1u);
    world.run(4ms);
    EXPECT_EQ(world.resolver.questions.size(), 2u);
    world.run(300ms);
    EXPECT_EQ(client.result(), OK);

    // The first job goes on after the client has been served by the other. It still has its socket
    // at about 239.8s and has lost it at 240.8s, so its time limit of 240 seconds ran from its own
    // start.
    world.run(239s);
    EXPECT_TRUE(world.sockets[0].HasSocket());
    world.run(1s);
    EXPECT_FALSE(world.sockets[0].HasSocket());
    EXPECT_EQ(world.Logged(NetLogEventType::SOCKET_POOL_CONNECT_JOB_TIMED_OUT).size(), 1u);
}

// IPv4 starts 300ms after IPv6 and takes 100ms, so it finishes at 400ms, while IPv6 finishes at
// 350ms or not within the test. Whichever finishes first decides, even by failing: in the last
// case IPv6 fails at 350ms and the IPv4 attempt, which would have succeeded, is dropped. Cases
// without a histogram leave it null.
TEST(TransportPool, RacesIPv4AndTheFirstToFinishDecides) {
    const struct {
        Duration ipv6_delay;
        int ipv6_result, ipv4_result, expected;
        const char* histogram;
    } cases[] = {{9s, OK, OK, OK, "Net.TCP_Connection_Latency_IPv4_Wins_Race"},
                 {350ms, OK, OK, OK, "Net.TCP_Connection_Latency_IPv6_Raceable"},
                 {9s, OK, ERR_CONNECTION_REFUSED, ERR_CONNECTION_REFUSED},
                 {350ms, ERR_ADDRESS_UNREACHABLE, OK, ERR_ADDRESS_UNREACHABLE}};
    for (const auto& one : cases) {
        PoolWorld world(1, 1);
        // Scripts are used in the order in which sockets are made, and the IPv6 one is made first.
        SocketScript &ipv6 = world.sockets.Next(), &ipv4 = world.sockets.Next();
        ipv6.connect_delay = one.ipv6_delay;
        ipv6.connect_result = one.ipv6_result;
        ipv4.connect_delay = 100ms;
        ipv4.connect_result = one.ipv4_result;
        PoolClient& client = world.Ask("a", LOW, To("both.test"));
        world.run(297ms);
        EXPECT_FALSE(ipv4.HasSocket());
        world.run(4ms);
        // The resolver's list is rotated until an IPv4 address leads: the leading IPv6 address
        // moves to the end and the rest keep their order.
        EXPECT_EQ(ipv4.addresses, AddressList::FromTexts({"10.0.0.11", "2001:db8::c", "10.0.0.13", "2001:db8::a"}, 80));
        world.run(100ms);
        EXPECT_EQ(client.result(), one.expected);
        // The loser's socket is closed: one remains after a success, none after a failure.
        EXPECT_EQ(ipv6.HasSocket() + ipv4.HasSocket(), one.expected == OK);
        if (one.histogram) { EXPECT_EQ(RecordedSamples(one.histogram).size(), 1u); }
    }
}

// The three requests for one endpoint fill the pool, although two of them are merely queued for
// it, so the request for another endpoint stalls. Cancelling a queued one must free its place and
// also take it out of the endpoint's queue, or the endpoint would pass to a request that is gone.
TEST(WebSocketPool, LetsOneAtATimeHaveAnEndpoint) {
    SocketWorld world;
    WebSocketTransportClientSocketPool pool(3, world.Scripted());
    PoolClient first, second, cancelled, stalled;
    for (PoolClient* client : {&first, &cancelled, &second}) client->Ask(pool, "a", kSomewhere);
    stalled.Ask(pool, "b", To("10.0.0.2"));
    world.run(1s);
    EXPECT_EQ(first.result(), OK);
    EXPECT_EQ(second.handle.GetLoadState(), LoadState::WAITING_FOR_AVAILABLE_SOCKET);
    EXPECT_TRUE(pool.IsStalled());
    cancelled.handle.Reset();
    first.handle.Reset();
    // The endpoint passes on with a delay after its release: the second request is still waiting
    // after 9ms and has its socket after 11ms.
    world.run(9ms);
    EXPECT_EQ(stalled.result(), OK);
    EXPECT_TRUE(second.IsPending());
    world.run(2ms);
    EXPECT_EQ(second.result(), OK);
    // One each for first, stalled and second; the cancelled request never got as far as a socket.
    EXPECT_EQ(world.sockets.made(), 3u);
}

TEST(WebSocketPool, TriesIPv4AfterAWhileOrWhenIPv6HasFailed) {
    // Either IPv6 hangs and IPv4 begins after 300ms, or IPv6 is refused after 5ms and IPv4 begins
    // at once. The checks fall 1ms before and 1ms after that moment.
    for (const auto& [ipv6_result, wait] : {std::pair<int, dulm::Duration>(ERR_IO_PENDING, 300ms), {ERR_CONNECTION_REFUSED, 5ms}}) {
        SocketWorld world;
        world.resolver.hosts["both.test"] = {"10.0.0.1", "2001:db8::a", "10.0.0.2"};
        world.sockets.Next().connect_result = ipv6_result;
        world.sockets[0].connect_delay = 5ms;
        // The first IPv4 address is refused, so the third socket must go to the second one. Each
        // socket gets a single address here.
        world.sockets.Next().connect_result = ERR_CONNECTION_REFUSED;
        WebSocketTransportClientSocketPool pool(3, world.Scripted());
        PoolClient client, next;
        client.Ask(pool, "a", To("both.test"));
        world.run(wait - 1ms);
        EXPECT_EQ(world.sockets.made(), 1u);
        world.run(2ms);
        EXPECT_EQ(client.result(), OK);
        EXPECT_EQ(world.sockets[2].addresses, AddressList::FromTexts({"10.0.0.2"}, 80));
        // Asks for the IPv6 address that lost. It must have been given free when the client was
        // served; 11ms covers the delay before an endpoint passes on.
        next.Ask(pool, "a", To("2001:db8::a"));
        world.run(11ms);
        EXPECT_EQ(next.result(), OK);
    }
}

TEST(WebSocketPool, TellsANewRequestNothingOfTheOneBefore) {
    SocketWorld world;
    WebSocketTransportClientSocketPool pool(1, world.Scripted());
    PoolClient client;
    client.Ask(pool, "a", kSomewhere);
    // The loop doesn't run before the last line, so the first answer is still undelivered when the
    // same handle asks again. The second request must hear its own error, not ERR_ABORTED.
    pool.FlushWithError(ERR_ABORTED);
    client.Ask(pool, "a", kSomewhere);
    pool.FlushWithError(ERR_NETWORK_CHANGED);
    world.run(1ms);
    EXPECT_EQ(client.result(), ERR_NETWORK_CHANGED);
}

/// Clients who do anything, also from inside their callbacks, with TCP sockets to a server that some of the hosts lead to.
class Crowd {
public:
    static constexpr int kMaxSockets = 5, kPerGroup = 2;

    Crowd(ScriptedHostResolver& resolver, std::vector<std::string> hosts, ScriptedNetworkChangeNotifier& notifier)
        : resolver_(resolver), hosts_(std::move(hosts)), notifier_(notifier) {}

    // Draws one of 100: 45 in 100 ask, 25 reset, 8 disconnect and 8 write, the last two doing
    // nothing if the client has no socket. Another 8 start jobs ahead of need, one each goes to
    // the four disturbances, and 98 and 99 do nothing.
    void DoSomething() {
        Client& client = clients_[dulm::randomBelow(clients_.size())];
        const uint32_t choice = dulm::randomBelow(100);
        resolver_.is_synchronous = dulm::randomBelow(2);
        if (choice < 45) return Ask(client);
        if (choice < 70) return Reset(client);
        if (choice < 78 && client.handle.is_initialized()) return client.handle.socket()->Disconnect();
        if (choice < 86 && client.handle.is_initialized())
            return void(client.handle.socket()->Write(std::make_shared<StringIOBuffer>("x"), 1, [](int) {}));
        if (choice >= 86 && choice < 94) {
            const std::string host = AnyHost();
            return transport_.RequestSockets(host, ServerAt(host), 3, {});
        }
        if (choice == 94) return notifier_.ChangeIPAddress();
        if (choice == 95) return transport_.FlushWithError(ERR_ABORTED);
        if (choice == 96) return socks_.FlushWithError(ERR_ABORTED);
        if (choice == 97) return break_connections();
    }

    // An ASSERT leaves just this function, so the loops that call it look at HasFailure
    // themselves.
    void CheckLimitsAndThatNoPlaceIsWasted() {
        for (const ClientSocketPool* pool : std::initializer_list<const ClientSocketPool*>{&transport_, &socks_}) {
            const DictValue info = pool->GetInfoAsValue("", "", false);
            const int idle = Count(info, "idle_socket_count");
            const int busy = Count(info, "handed_out_socket_count") + Count(info, "connecting_socket_count");
            ASSERT_LE(idle + busy, kMaxSockets);
            // The groups' slots must add up to the pool's own counters, which shows that neither
            // has lost track of a socket.
            int in_groups = 0;
            if (const Value* groups = info.Find("groups"))
                for (const auto& [name, group] : *groups->GetIfDictionary()) in_groups += CheckGroup(*group.GetIfDictionary(), busy);
            ASSERT_EQ(in_groups, idle + busy);
        }
        const DictValue info = web_.GetInfoAsValue("", "", false);
        const int busy = Count(info, "handed_out_socket_count") + Count(info, "connecting_socket_count");
        ASSERT_LE(busy, 2);
        // A WebSocket request may stall only while both places are taken.
        ASSERT_TRUE(busy == 2 || !web_.IsStalled());
    }

    /// Never once the posted tasks have run.
    bool KeepsAnIdleConnectionThatIsNeededBelow() const { return transport_.IsStalled() && socks_.IdleSocketCount() > 0; }

    /// Whoever has a socket gives it back, and so does everybody else as soon as they are answered.
    void Disperse() {
        is_dispersing_ = true;
        for (Client& client : clients_)
            if (!client.is_waiting) Reset(client);
    }
    bool IsAnybodyWaiting() const {
        return std::any_of(clients_.begin(), clients_.end(), [](const Client& client) { return client.is_waiting; });
    }
    bool HasGroups() const { return transport_.GetInfoAsValue("", "", false).Find("groups") != nullptr; }
    void CloseIdleSockets() {
        socks_.CloseIdleSockets();
        transport_.CloseIdleSockets();
    }
    void ServerHangsUp() { accepted_.clear(); }

    std::function<void()> break_connections = [this] { ServerHangsUp(); };
    int served_later = 0;

private:
    struct Client {
        ClientSocketHandle handle;
        // The test's own record that a callback is due. Reset clears it, so a callback that comes
        // after a cancellation, or twice, fails the check in Ask.
        bool is_waiting = false;
    };

    std::string AnyHost() const { return hosts_[dulm::randomBelow(hosts_.size())]; }
    std::shared_ptr<TransportSocketParams> ServerAt(const std::string& host) const {
        return std::make_shared<TransportSocketParams>(HostPortPair{host, listener_->port});
    }

    static int CheckGroup(const DictValue& group, int busy_in_pool) {
        const int idle = int(group.Find("idle_sockets")->GetIfList()->size()), jobs = int(group.Find("connect_jobs")->GetIfList()->size());
        const int slots = idle + jobs + Count(group, "active_socket_count"), waiting = Count(group, "pending_request_count");
        EXPECT_LE(slots, kPerGroup);
        EXPECT_GT(slots + waiting, 0);
        // A request may lack a job only if busy sockets alone fill its group or the pool. Idle
        // ones don't excuse it, as they could be reused or closed: one handed out, one idle, one
        // waiting and no job is a failure unless five are busy in the pool.
        EXPECT_TRUE(waiting <= jobs || slots - idle == kPerGroup || busy_in_pool == kMaxSockets) << "a request starves";
        return slots;
    }

    void Ask(Client& client) {
        const auto told = [this, &client](int result) {
            EXPECT_TRUE(std::exchange(client.is_waiting, false));
            EXPECT_EQ(client.handle.is_initialized(), result == OK);
            // Counts successes that came through the callback; those that Init returned directly
            // are not in it.
            served_later += result == OK;
            if (is_dispersing_) return Reset(client);
            // Acts from inside the callback one time in three, possibly on this same client, so
            // pools are re-entered while they deliver an answer.
            if (dulm::randomBelow(3) == 0) DoSomething();
        };
        const std::string host = AnyHost();
        const auto params = ServerAt(host);
        const auto priority = PriorityLevel(dulm::randomBelow(kPriorityLevelCount));
        // Lets go of the former socket or request, since the handle is used again.
        Reset(client);
        // One in five goes through the SOCKS pool, one to the WebSocket pool and three to the
        // transport pool.
        const uint32_t pool = dulm::randomBelow(5);
        // The scripted server plays the proxy; the address at the end is merely named in the
        // request to it.
        const auto through_proxy = std::make_shared<SOCKSSocketParams>(params, false, HostPortPair{"10.9.9.9", 1});
        const int result = pool == 0 ? client.handle.Init("socks/" + host, through_proxy, priority, told, &socks_, {})
                                     : client.handle.Init(host, params, priority, told, pool == 1 ? &web_ : &transport_, {});
        // Set after Init has returned, so a callback that ran inside Init would find it false and
        // fail the check above.
        client.is_waiting = result == ERR_IO_PENDING;
    }

    static void Reset(Client& client) {
        client.is_waiting = false;
        client.handle.Reset();
    }

    /// Answers the first thing that it hears as a SOCKS 4 proxy would.
    void Accept(const std::shared_ptr<dulm::NetworkConnection>& connection) {
        accepted_.push_back(connection);
        // A SOCKS 4 request without a user name has 9 bytes: version, command, two of port, four
        // of address and a closing zero. The answer has 8, with 0x5A for granted. The s suffix
        // keeps its leading zero byte. The raw pointer keeps the handler from owning its own
        // connection, which accepted_ owns.
        connection->whenReadable([peer = connection.get()] {
            if (peer->read(100).valueOr({}).size() == 9) (void)peer->write("\x00\x5A......"s);
        });
    }

    ScriptedHostResolver& resolver_;
    const std::vector<std::string> hosts_;
    ScriptedNetworkChangeNotifier& notifier_;
    std::vector<std::shared_ptr<dulm::NetworkConnection>> accepted_;
    const std::shared_ptr<dulm::NetworkListener> listener_ =
        *dulm::Network::current()->listen(0, dulm::mainQueue(), [this](auto one) { Accept(one); });
    const TransportServices services_{&resolver_, &DefaultSocketFactoryInstance(), nullptr};
    // The SOCKS pool draws its connections from the transport pool, so that one is declared first
    // and destroyed later. The clients come after all pools, so their handles let go while the
    // pools exist.
    TransportClientSocketPool transport_{kMaxSockets, kPerGroup, services_};
    SOCKSClientSocketPool socks_{kMaxSockets, kPerGroup, &resolver_, &transport_, nullptr};
    WebSocketTransportClientSocketPool web_{2, services_};
    std::array<Client, 14> clients_;
    bool is_dispersing_ = false;
};

TEST(SocketPool, KeepsItsLimitsStarvesNobodyAndLeavesNothingOpen) {
    for (int seed = 0; seed < dulm::seeds(100) && !HasFailure(); ++seed) {
        SocketWorld world(seed);
        world.network->jitter = 200ms;
        world.network->unreachable = {"2001:db8::1", "10.0.0.4"};
        world.network->refusing = {{"10.0.0.3", ECONNREFUSED}};
        world.resolver.hosts["race.test"] = {"2001:db8::1", "10.0.0.5"};
        // The first address stands twice to be drawn twice as often, which brings more reuse and
        // more waiting within one group.
        Crowd crowd(world.resolver, {"10.0.0.1", "10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.4", "race.test", "nobody.test"},
                    world.notifier);
        crowd.break_connections = [&] { world.network->resetConnections(); };
        for (int step = 0; step < 300 && !HasFailure(); ++step) {
            crowd.DoSomething();
            crowd.CheckLimitsAndThatNoPlaceIsWasted();
            if (dulm::randomBelow(2)) continue;
            // Mostly less than 400ms, but one time in twenty up to a minute, enough for idle
            // sockets to expire. The microsecond lets time move even if zero is drawn.
            world.run(1us + std::chrono::milliseconds(dulm::randomBelow(dulm::randomBelow(20) ? 400 : 60'000)));
            crowd.CheckLimitsAndThatNoPlaceIsWasted();
            EXPECT_FALSE(crowd.KeepsAnIdleConnectionThatIsNeededBelow());
        }
        crowd.Disperse();
        // Far longer than the 240 seconds of a connect job and the five minutes of an idle socket,
        // so the pools must empty themselves without being told to.
        world.run(4000s);
        EXPECT_FALSE(crowd.IsAnybodyWaiting());
        crowd.ServerHangsUp();
        EXPECT_EQ(world.network->openSockets(), 0u);
        EXPECT_FALSE(crowd.HasGroups());
        EXPECT_GT(crowd.served_later, 0);
    }
}

// The count includes the descriptor that reads the directory, but it does so both times, so the
// comparison holds.
auto OpenDescriptors() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

TEST(SocketPool, LeavesNoDescriptorOfThisMachineOpen) {
    dulm::RealWorld world;
    MessageLoop loop;
    loop.Attach();
    ScriptedNetworkChangeNotifier notifier;
    ScriptedHostResolver resolver;
    resolver.hosts["third.test"] = {"::1", "127.0.0.2", "127.0.0.1"};  // the server hears only the last
    resolver.hosts["other.test"] = {"127.0.0.1"};
    Crowd crowd(resolver, {"127.0.0.1", "127.0.0.2", "third.test", "other.test", "nobody.test"}, notifier);
    world.run(1ms);
    // Counted once the loop, the listener and the pools exist, so what differs later comes from
    // the crowd's connections.
    const auto descriptors_before = OpenDescriptors();

    for (int step = 0; step < 10 * dulm::seeds(300) && !HasFailure(); ++step) {
        crowd.DoSomething();
        crowd.CheckLimitsAndThatNoPlaceIsWasted();
        if (dulm::randomBelow(4) == 0) world.run(1ms);
    }
    crowd.Disperse();
    EXPECT_TRUE(world.runUntil([&] { return !crowd.IsAnybodyWaiting(); }));
    // Repeated until it holds, because real connections close over several turns of the loop and
    // new idle sockets may appear meanwhile.
    EXPECT_TRUE(world.runUntil([&] {
        crowd.CloseIdleSockets();
        crowd.ServerHangsUp();
        return !crowd.HasGroups() && OpenDescriptors() == descriptors_before;
    }));
    EXPECT_GT(crowd.served_later, 0);
}

}  // namespace
}  // namespace net
