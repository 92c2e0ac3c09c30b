/*
 * Runs the phone's link against a simulated watch and checks what arrives at either end.
 * `TalkingWorld` gives both sides an inbox and numbers what each sends from 0, so comparing an
 * inbox with `upTo(n)` shows whether anything was lost, doubled or swapped. Trouble comes from the
 * air, which can lose, double or alter packets or put the watch out of reach; some tests go around
 * it and hand frames straight to the wire processor. `open()` has to come before any sending,
 * because it makes the watch.
 */
#include <gtest/gtest.h>

#include "foundation/config/user_preferences.h"
#include "messages/link/rpc_request.proto.h"
#include "simulator/watch/testing/offering_watch.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"
#include "watch_link/transport/message_pieces.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wire_processor.h"

namespace dulm {
namespace {

/// A call with a number and so many bytes, which its receiver can check.
std::shared_ptr<BFZMessage> numbered(int number, size_t size) {
    auto message = make<BFZMessage>();
    message->rpcRequest()->setAction(std::to_string(number));
    // The filling is the number itself, cut to a `char`, so bytes that stray in from a message
    // with another number show.
    message->rpcRequest()->setData_p(Data(std::string(size, char(number))));
    return message;
}

/// The numbers that arrived; each message has to be whole, unless somebody has tampered with it on its way.
struct Inbox : NSObject, BXRMessageTransport {
    std::vector<int> numbers;
    bool comesWhole = true;
    void take(const BFZMessage& message) {
        const int number = int(integerFromText(message.rpcRequest()->action()));
        const std::string bytes = message.rpcRequest()->data_p().string();
        // The filling is checked against the message's own number; the size is taken as it came.
        if (comesWhole) { EXPECT_EQ(bytes, std::string(bytes.size(), char(number))); }
        numbers.push_back(number);
    }
    void messageTransportDidReceiveMessage(const std::shared_ptr<BFZMessage>& message, const std::string& source) override {
        EXPECT_EQ(source, "watch");
        take(*message);
    }
};

struct TalkingWorld : LinkWorld {
    std::shared_ptr<Inbox> phoneInbox = make<Inbox>(), watchInbox = make<Inbox>();
    int sentByPhone = 0, sentByWatch = 0;

    explicit TalkingWorld(uint64_t seed = 1, bool phoneIsCentral = false) : LinkWorld(seed) {
        // `open()` calls this before it brings the link up, so the link finds the mode, the name
        // and the maker of its services in place.
        onPhone = [this, phoneIsCentral](auto& service) {
            service.makeServices = [this](auto&) { return BXRLinkServices{.rpcTransport = phoneInbox}; };
            auto& preferences = BXRUserPreferences::defaultUserPreferences();
            preferences.setValue(!phoneIsCentral, kJEUPrefDeviceIsPeripheral);
            // Only the beginning of the watch's name, which is enough for a phone that searches as
            // central.
            preferences.setValue("wat", kJEUPrefTessalineScanningName);
        };
        // A phone that is central needs a watch that offers something to connect to; the plain one
        // doesn't.
        if (phoneIsCentral) makeWatch = [] { return make<watch::OfferingWatch>("watch"); };
        onWatch = [this](auto& watch) { watch.onMessage = [this](auto& message) { watchInbox->take(*message); }; };
    }
    void phoneSends(size_t size) {
        BXRWearableService::sharedInstance().queueWriter()->writeMessage(numbered(sentByPhone++, size), 4, BXRMessageTypeRpc);
    }
    void watchSends(size_t size) { watch->send(numbered(sentByWatch++, size)); }
};

std::vector<int> upTo(int count) {
    std::vector<int> all;
    for (int i = 0; i < count; ++i) all.push_back(i);
    return all;
}

TEST(Link, AsCentralOutlastsASearchForWatchesBesideIt) {
    for (const bool searchBeginsFirst : {false, true}) {
        TalkingWorld world(1, true);
        std::shared_ptr<BXRPairingManager> search;
        world.open();
        // In one round the link has five seconds to open before the search begins; in the other
        // the search begins before any simulated time has passed.
        if (!searchBeginsFirst) world.run(5s);
        search = make<BXRPairingManager>();
        world.run(5s);
        world.watchSends(10);
        world.run(5s);
        search->stopScan();
        // The first message travelled while the search was on, the second travels after its end;
        // the link has to carry both.
        search = nullptr;
        world.watchSends(10);
        world.run(5s);
        EXPECT_EQ(world.phoneInbox->numbers, upTo(2));
    }
}

TEST(Link, OpensAndCarriesMessagesBothWays) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    ASSERT_TRUE(world.isConnected());
    // From an empty message up to 8700 bytes, so that messages of a single piece and of several
    // are carried.
    for (size_t i = 0; i < 30; ++i) {
        world.phoneSends(i * 300);
        world.watchSends(i * 300);
    }
    world.run(60s);
    EXPECT_EQ(world.watchInbox->numbers, upTo(30));
    EXPECT_EQ(world.phoneInbox->numbers, upTo(30));
    // This air loses nothing, so a line about data loss would be a false alarm.
    for (auto& line : world.log->lines()) EXPECT_EQ(line.find("data loss"), std::string::npos) << line;
}

/// What comes behind it is dropped, too, until it has come again; the log has better use for its room.
TEST(Link, ALostPacketTakesNoMoreThanOneLineOfTheLog) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    int packets = 0, lost = 0, lines = 0;
    // 49 packets arrive, the 50th is lost, and so on; `lost` counts them for the comparison with
    // the log.
    world.air->fate = [&](const Data&) { return ++packets % 50 ? MemoryAir::Arrives : (++lost, MemoryAir::IsLost); };
    world.watchSends(100'000);
    EXPECT_TRUE(world.runUntil([&] { return world.phoneInbox->numbers == upTo(1); }, 600s));
    for (auto& line : world.log->lines()) lines += line.find("data loss") != std::string::npos;
    // Without this, a log that never mentions a loss would pass the limit below.
    EXPECT_GT(lines, 0);
    EXPECT_LE(lines, lost);
}

TEST(Link, ThePhoneAsCentralWantsAWatchOfTheRightName) {
    // Nothing, a longer name and the mere end of the name must not match; the whole name must.
    for (const std::string wanted : {"", "watches", "atch", "watch"}) {
        TalkingWorld world(1, true);
        // The old `onPhone` is copied before it is replaced, because it still has to set the mode
        // and the services. It sets a name, too, so the wanted one is written after it.
        world.onPhone = [&, before = world.onPhone](auto& service) {
            before(service);
            BXRUserPreferences::defaultUserPreferences().setValue(wanted, kJEUPrefTessalineScanningName);
        };
        world.open();
        world.run(20s);
        EXPECT_EQ(world.isConnected(), wanted == "watch") << wanted;
    }
}

/// In either mode: packets get lost and come twice, the radio is slow, and the watch goes out of reach again and again. Whatever arrives is
/// whole, in order and no second time; without a cut everything arrives; and in the end the two always find together again.
TEST(Link, AThousandSeeds) {
    int cutWorlds = 0;
    for (int seed = 1; seed <= seeds(1000); ++seed) {
        // In every fourth world the phone is central.
        TalkingWorld world(seed, seed % 4 == 0);
        // These choices are drawn from the world's own engine, so they follow from the seed that a
        // failure prints.
        auto chance = [&](uint64_t percent) { return world.engine.random() % 100 < percent; };
        // Between 0 and 14 percent of the packets are lost, and between 0 and 4 percent of the
        // remaining ones come twice.
        const uint64_t loss = world.engine.random() % 15, doubles = world.engine.random() % 5;
        const bool cuts = chance(50);
        world.air->room = 1 + world.engine.random() % 25;
        world.air->fate = [&, loss, doubles](const Data&) {
            return chance(loss) ? MemoryAir::IsLost : chance(doubles) ? MemoryAir::ArrivesTwice : MemoryAir::Arrives;
        };
        world.open();
        ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }, 200s)) << "seed " << seed;
        for (int i = 0; i < 15; ++i) {
            world.phoneSends(world.engine.random() % 3000);
            world.watchSends(world.engine.random() % 3000);
            if (cuts && chance(10)) {
                world.air->setReachable("watch-radio", false);
                world.run(Duration(world.engine.random() % 30000) * 1000000);
                world.air->setReachable("watch-radio", true);
            }
            world.run(Duration(world.engine.random() % 500) * 1000000);
        }
        cutWorlds += cuts;
        // Looks at the last number on each side only, since a cut may have swallowed earlier ones.
        // The counters hold the next number to be sent, hence the `- 1`.
        auto settled = [&] {
            return world.isConnected() && !world.phoneInbox->numbers.empty() && !world.watchInbox->numbers.empty() &&
                   world.phoneInbox->numbers.back() == world.sentByWatch - 1 && world.watchInbox->numbers.back() == world.sentByPhone - 1;
        };
        for (int tries = 0; tries < 20 && !settled(); ++tries) {  // what a cut swallowed is for the transports above to repeat
            // A cut may have swallowed the last message itself, and then no waiting would settle
            // the world; so each try sends a new pair. Without cuts nothing may be added, because
            // exactly 15 are expected below.
            if (cuts && world.isConnected()) {
                world.phoneSends(10);
                world.watchSends(10);
            }
            world.run(60s);
        }
        ASSERT_TRUE(settled()) << "seed " << seed << (cuts ? " with cuts" : "");
        for (auto& inbox : {world.phoneInbox, world.watchInbox}) {
            // With `less_equal`, a number that equals the one before it counts as out of order: 3,
            // 5 passes, but 3, 3 fails. So this finds doubles as well.
            ASSERT_TRUE(std::is_sorted(inbox->numbers.begin(), inbox->numbers.end(), std::less_equal<>())) << "seed " << seed;
            if (!cuts) { ASSERT_EQ(inbox->numbers.size(), 15u) << "seed " << seed; }
        }
    }
    // About half of the worlds should have cuts; this makes sure that the harder case was really
    // tried.
    EXPECT_GT(cutWorlds, seeds(300));
}

TEST(Link, ASilentWatchEndsItAfterTenTimeoutsAndIsAskedToComeBack) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    bool silent = true;
    world.air->fate = [&](const Data&) { return silent ? MemoryAir::IsLost : MemoryAir::Arrives; };
    world.phoneSends(10);
    // Still connected after 19 seconds and disconnected after 21: the ten timeouts take about two
    // seconds each.
    world.run(19s);
    EXPECT_EQ(BXRWearableService::sharedInstance().connectionState(), BXRConnectionStateConnected);
    world.run(2s);
    EXPECT_EQ(BXRWearableService::sharedInstance().connectionState(), BXRConnectionStateDisconnected);
    silent = false;  // and yet with nothing to say, so that it doesn't notice
    EXPECT_TRUE(world.runUntil([&] { return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected; }, 15s));
    world.phoneSends(10);
    // Number 0 went down with the old link and isn't repeated, so 1 stands alone.
    EXPECT_TRUE(world.runUntil([&] { return world.watchInbox->numbers == std::vector<int>{1}; }));
}

TEST(Link, AWatchThatHasGoneIsNotConnectedByItsLastWords) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    auto& service = BXRWearableService::sharedInstance();
    auto hello = make<BFZMessage>();
    // A version that the handshake accepts, so the introduction can't be refused on that ground.
    hello->connect()->setWireVersion(1);
    // As the air carries nothing more, the link can't recover by itself during the minute below;
    // only the late introduction could connect it.
    world.air->fate = [](const Data&) { return MemoryAir::IsLost; };
    // Waits for the Bluetooth queue, so that the link is down before the introduction is handed
    // in.
    BXRWearableService::dispatchSyncToBluetoothQueue([&] { service.setDisconnected(); });
    // Handed in behind the radio, like a frame that was still on its way when the link ended.
    service.wireProcessor()->didReceiveFullPayload(segmentedMessagePiecesWithSize(*hello, 1000, 1)[0]->data());
    world.run(60s);
    EXPECT_EQ(service.connectionState(), BXRConnectionStateDisconnected);
}

TEST(Link, AMessageThatIsTooLargeIsDroppedAlone) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    std::vector<std::vector<std::shared_ptr<BFZMessagePiece>>> messages;
    // The messages get the numbers 0 to 3 in this order; number 1 is the one that is too large.
    for (const size_t size : {6'000'000, 10'000'000, 6'000'000, 100'000})
        messages.push_back(segmentedMessagePiecesWithSize(*numbered(int(messages.size()), size), 60'000, 4));
    const auto wireProcessor = BXRWearableService::sharedInstance().wireProcessor();
    // The second message has the most pieces, so its count covers the others, which drop out of
    // the turns as they end.
    for (size_t i = 0; i < messages[1].size(); ++i)  // they take turns
        for (auto& pieces : messages)
            if (i < pieces.size()) wireProcessor->didReceiveFullPayload(pieces[i]->data());
    // In the order in which they end: 3 needs few pieces, while 0 and 2 are equally long and end
    // in the same round, 0 first. Number 1 is missing, though its pieces lay between those of the
    // others.
    EXPECT_EQ(world.phoneInbox->numbers, (std::vector<int>{3, 0, 2}));
    EXPECT_TRUE(wireProcessor->connectOfPeer()) << "the link goes on";
}

TEST(Link, AWatchThatEndsNoMessageIsAskedToBeginAnew) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    const auto wireProcessor = BXRWearableService::sharedInstance().wireProcessor();
    const auto piece = make<BFZMessagePiece>();
    piece->setPayload(Data(std::string(60'000, 'x')));
    piece->setTotalPieces(2);
    // Each round begins another message, since the digest is new, and the second piece never
    // follows. The loop ends once the phone has forgotten its peer; the limit of 1000, or 60
    // million bytes, keeps the test from going on forever if it doesn't.
    for (int i = 0; wireProcessor->connectOfPeer() && i < 1000; ++i) {
        piece->setDigest(std::to_string(i));
        wireProcessor->didReceiveFullPayload(piece->data());
    }
    EXPECT_FALSE(wireProcessor->connectOfPeer());
    EXPECT_TRUE(world.runUntil([&] { return wireProcessor->connectOfPeer() != nullptr; }));
}

TEST(Link, ComesBackWhenItIsBroughtUpAgain) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    // The first round repeats the mode that the link already has; the others switch away from it
    // and back.
    for (bool peripheral : {true, false, true}) {
        BXRWearableService::sharedInstance().initializeInPeripheralMode(peripheral);
        world.run(60s);
        EXPECT_EQ(world.isConnected(), peripheral);  // this watch offers nothing that the phone could connect to
    }
}

TEST(Link, MayBeAskedBeforeItIsBroughtUp) {
    // A bare world without air or watch, in which nobody has brought the link up.
    SimulatedWorld world;
    auto& service = BXRWearableService::sharedInstance();
    service.advertiseTessalineService({});
    service.stopAdvertising();
    EXPECT_EQ(service.dumpState(), "");
    service.clearStorage();
    service.shutdown();
    EXPECT_TRUE(BXRSettingsManager::sharedInstance().reloadWatchInfo());
    // Not `Disconnected`: none of the calls above may count as bringing the link up.
    EXPECT_EQ(service.connectionState(), BXRConnectionStateNone);
}

TEST(Link, UrgentPiecesOvertakeALargeMessage) {
    TalkingWorld world;
    world.open();
    world.run(5s);
    auto& writer = *BXRWearableService::sharedInstance().queueWriter();
    writer.writeMessage(numbered(0, 60000), 2, BXRMessageTypeAsset);
    // Lets the large message set out first, so that the small one has to pass between its pieces.
    world.run(200ms);
    writer.writeMessage(numbered(1, 10), 3, BXRMessageTypeSignal);
    world.run(60s);
    // The large one comes last but still whole, which the inbox has checked.
    EXPECT_EQ(world.watchInbox->numbers, (std::vector<int>{1, 0}));
}

/// Whatever the watch writes, on every characteristic: the phone doesn't crash or hang, and once the watch has come to its
/// senses its messages arrive again.
TEST(Link, SurvivesGarbage) {
    for (int seed = 1; seed <= seeds(200); ++seed) {
        TalkingWorld world(seed);
        std::atomic<bool> dirty = true;
        // A spoiled message may still be readable, so its filling proves nothing here.
        world.phoneInbox->comesWhole = false;
        world.air->tamper = [&](const std::string& value) -> std::string {
            // One value in ten is spoiled. Half of those become 0 to 39 random bytes; the others
            // keep their first three bytes and get a random rest, so they still begin like real
            // packets.
            if (!dirty || randomBelow(10)) return value;
            return randomBelow(2) ? randomBytes(randomBelow(40)) : value.substr(0, 3) + randomBytes(randomBelow(40));
        };
        world.open();
        for (int i = 0; i < 20; ++i) {
            world.run(2s);
            world.watchSends(500);
        }
        dirty = false;
        // The number of the next message, here 20. A greater one has to arrive, so the first
        // message after the garbage may still be lost.
        const int before = world.sentByWatch;
        const bool heard = world.runUntil(
            [&] {
                // The condition itself sends and lets time pass, so each time it is asked is a new
                // attempt.
                world.watchSends(3000);
                world.run(5s);
                return !world.phoneInbox->numbers.empty() && world.phoneInbox->numbers.back() > before;
            },
            600s);
        ASSERT_TRUE(heard) << "seed " << seed;
    }
}

}  // namespace
}  // namespace dulm
