/*
 * Tests a connection from its packets inwards and from its alarms outwards. In a Played world the
 * test writes the peer's packets itself and reads the connection's answers as text, one frame a
 * line; in a QuicPair two real ends talk over links whose losses the test picks. In both, timers
 * fire as a test runs the world, so deadlines are checked by running to just before and just after
 * them. A Played test usually goes in rounds: Receive, then Sent, which also empties the log for
 * the next round.
 */
#include "net/quic/connection/quic_connection.h"

#include <gmock/gmock.h>

#include "net/quic/testing/codec_log.h"
#include "net/quic/testing/test_peer.h"
#include "net/runtime/strings.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr QuicConnectionId kId = 77;
const IPAndPort kServerAddress{{10, 0, 0, 2}, 443}, kClientAddress{{10, 0, 0, 1}, 5000};

/// A connection whose peer is played by the test: it writes packets frame by frame, and reads what the connection sends.
struct Played : QuicWorld {
    // The codec speaks for the other side, so it gets the opposite perspective of the connection
    // under test. What the connection writes comes back through the line into that codec, and from
    // there into the log.
    explicit Played(Perspective perspective = Perspective::kClient)
        : line(this, {0ms}),
          peer(helper, perspective, line.Writer(), {}),
          connection(peer.connection),
          is_client(perspective == Perspective::kClient),
          codec(SupportedQuicVersions(), clock.PreciseTime(), is_client ? Perspective::kServer : Perspective::kClient) {
        codec.set_visitor(&log);
        line.set_receiver([this](const SealedPacket& packet) { codec.ParsePacket(packet); });
    }

    void Receive(QuicSequenceNumber number, const std::vector<QuicFrame>& frames, const IPAndPort& from, const IPAndPort& to,
                 EncryptionLevel level = ENCRYPTION_NONE) {
        PacketHeaderRecord header;
        header.public_header.connection_id = kId;
        // The test plays the client when the connection is a server, and a client's packets carry
        // the version.
        header.public_header.version_flag = !is_client;
        header.packet_sequence_number = number;
        char plaintext[kMaxPacketSize], sealed[kMaxPacketSize];
        const auto packet = codec.SerializeDataPacket(header, frames, plaintext, 1300);
        // The connection wants its own address first and the sender's second, the reverse of the
        // order in which Receive takes them.
        connection.ProcessUdpPacket(to, from, *codec.SealPacket(level, number, *packet, sealed, sizeof sealed));
    }
    /// The redundancy of a group that holds only the packet before.
    void ReceiveFec(QuicSequenceNumber number, std::string_view redundancy) {
        // With one packet in the group the redundancy is that packet's own payload, so the caller
        // decides what the connection rebuilds. With number 2 the group is 1 and holds packet 1
        // alone. The addresses are fixed, so the connection under test must be a client.
        PacketHeaderRecord header;
        header.public_header.connection_id = kId;
        header.packet_sequence_number = number;
        header.fec_flag = header.is_in_fec_group = true;
        header.fec_group = number - 1;
        char plaintext[kMaxPacketSize], sealed[kMaxPacketSize];
        const auto packet = codec.SerializeFecPacket(header, redundancy, plaintext, sizeof plaintext);
        connection.ProcessUdpPacket(kClientAddress, kServerAddress,
                                    *codec.SealPacket(ENCRYPTION_NONE, number, *packet, sealed, sizeof sealed));
    }
    void Receive(QuicSequenceNumber number, const std::vector<QuicFrame>& frames, EncryptionLevel level = ENCRYPTION_NONE) {
        Receive(number, frames, is_client ? kServerAddress : kClientAddress, is_client ? kClientAddress : kServerAddress, level);
    }
    /// What the connection has sent until now, without headers.
    std::string Sent(QuicTimeDelta within = 1ms) {
        // Even a link without delay delivers only while the world runs, so there is no reading the
        // log without letting some time pass.
        run(std::chrono::microseconds(within.InMicroseconds()));
        // Taking empties the log: a test that doesn't care for the earlier packets calls Sent once
        // and ignores the answer.
        const std::string found = log.Take();
        std::string frames;
        for (const auto line : SplitTextAtAnyDelimiter(found, "\n", SplitWhitespace::kKeep, SplitResult::kNonEmpty))
            if (!line.starts_with("packet ") && line != "end") frames += std::string(line) + "\n";
        return frames;
    }
    std::pair<QuicErrorCode, bool> Close() const { return {peer.close_error, peer.closed_by_peer}; }

    // The order of these members matters, as they are initialised in it: peer takes its writer
    // from line, connection refers into peer, and codec needs is_client.
    SimulatedLink line;
    TestPeer peer;
    QuicConnection& connection;
    const bool is_client;
    CodecLog log;
    QuicPacketCodec codec;
};

TEST(QuicConnection, AcknowledgesEverySecondPacketAndWhatFillsAGap) {
    Played world;
    world.Receive(1, {PingFrameRecord()});
    // A single packet waits for the ack alarm, which must ring between 24 and 26 ms.
    EXPECT_EQ(world.Sent(24ms), "");
    EXPECT_EQ(world.Sent(2ms), "ack 1\nstop waiting 1\n");
    world.Receive(2, {PingFrameRecord()});
    // The second packet without an ack brings one at once, so the default of 1 ms is enough here
    // and for the gap below.
    world.Receive(3, {PingFrameRecord()});
    EXPECT_EQ(world.Sent(), "ack 3\nstop waiting 1\n");
    world.Receive(5, {PingFrameRecord()});
    EXPECT_EQ(world.Sent(), "ack 5 missing 4\nstop waiting 1\n");
    // Packet 4 fills the gap, and the peer should hear soon that it needn't repeat it; hence no
    // wait for a second packet.
    world.Receive(4, {PingFrameRecord()});
    EXPECT_EQ(world.Sent(), "ack 5\nstop waiting 1\n");
    // An ack alone calls for none, until many have come.
    for (QuicSequenceNumber number = 6; number < 25; ++number) world.Receive(number, {StopWaitingFrameRecord{0, number}});
    EXPECT_EQ(world.Sent(100ms), "");
    // Packets 6 to 24 are 19 that call for no ack, and even 100 ms bring none. This one is the
    // 20th.
    world.Receive(25, {StopWaitingFrameRecord{0, 25}});
    EXPECT_EQ(world.Sent(100ms), "ack 25\nstop waiting 1\n");
}

TEST(QuicConnection, RefusesWhatNoPeerMaySay) {
    AckFrameRecord ahead, wrong_entropy, inconsistent;
    // Connect sends packet 1 and no more, so an ack that has seen packet 2 speaks of something
    // never sent.
    ahead.largest_observed = 2;
    wrong_entropy.largest_observed = inconsistent.largest_observed = 1;
    // Packet 1 adds either 0 or 2 to the hash, so 0x80 can't be right whichever it was.
    wrong_entropy.entropy_hash = 0x80;
    // A revived packet must also be listed as missing, and packet 1 isn't; packet 2 is missing
    // though it lies beyond the largest observed.
    inconsistent.revived_packets = {1};
    inconsistent.missing_packets = {2};
    // The last two cases mark the border: as the first packet to come, number 5000 is still taken
    // and 5001 is too far ahead.
    const struct {
        QuicSequenceNumber number;
        QuicFrame frame;
        QuicErrorCode error;
    } cases[] = {
        {1, ahead, QUIC_INVALID_ACK_DATA},
        {1, wrong_entropy, QUIC_INVALID_ACK_DATA},
        {1, inconsistent, QUIC_INVALID_ACK_DATA},
        {5, StopWaitingFrameRecord{0, 1}, QUIC_INVALID_STOP_WAITING_DATA},  // 2 was said before
        {1, StreamFrameRecord{5, false, 0, "unencrypted"}, QUIC_UNENCRYPTED_STREAM_DATA},
        {5001, PingFrameRecord(), QUIC_INVALID_PACKET_HEADER},
        {5000, PingFrameRecord(), QUIC_NO_ERROR},
    };
    for (const auto& c : cases) {
        Played world;
        world.peer.Connect();
        // Lets the first packet leave, so that it may be acknowledged at all, and clears it from
        // the log.
        world.Sent();
        // Says that 2 is the least packet still awaited, so that the 1 in packet 5 is a step back.
        if (c.number == 5) world.Receive(4, {StopWaitingFrameRecord{0, 2}});
        world.Receive(c.number, {c.frame});
        EXPECT_EQ(world.Close(), std::pair(c.error, false)) << TextOfFrame(c.frame);
        const std::string close = std::string("close ") + ErrorCodeName(c.error);
        // Checks both directions: a refusal must be told to the peer, and the accepted packet must
        // bring no close.
        EXPECT_EQ(world.Sent().find(close) != std::string::npos, c.error != QUIC_NO_ERROR);
    }
}

TEST(QuicConnection, RefusesAcksOfWhatStillWaits) {
    // Packet 1 has the hash 0 or 2, by chance. Trying both makes sure that one of the acks is
    // refused for the waiting packet alone, and not for its hash.
    for (const int entropy_hash : {0, 2}) {  // one of them is right
        Played world;
        // Packet 1 gets its number but stays in the queue, so the peer can't have seen it.
        world.line.conditions.blocking = 1;
        world.peer.Connect();
        AckFrameRecord ack;
        ack.largest_observed = 1;
        ack.entropy_hash = uint8_t(entropy_hash);
        world.Receive(1, {ack});
        EXPECT_EQ(world.Close().first, QUIC_INVALID_ACK_DATA);
    }
}

TEST(QuicConnection, EndsWhenThePeerNeverAcknowledges) {
    Played world;
    QuicSequenceNumber number = 1;
    for (; number < 20000 && world.connection.connected(); ++number) {
        // The ping calls for acks, and the peer never acknowledges those. The stop waiting frame
        // moves along with the number, so nothing piles up on the receiving side.
        world.Receive(number, {PingFrameRecord(), StopWaitingFrameRecord{0, number}});
    }
    EXPECT_EQ(world.Close(), std::pair(QUIC_TOO_MANY_OUTSTANDING_SENT_PACKETS, false));
    // One ack for two packets means that more than 10000 received leave about 5000 sent and
    // unacknowledged. The bound of 20000 in the loop only keeps a connection that doesn't end from
    // running on.
    EXPECT_GT(number, 10000u);  // each second one is acknowledged
}

TEST(QuicConnection, HandsOnWhatAPacketHoldsBeforeItCloses) {
    Played world;
    world.Receive(1, {RstStreamFrameRecord{5, QUIC_STREAM_CANCELLED, 0, {}}, BlockedFrameRecord{7}, WindowUpdateFrameRecord{9, 10},
                      GoAwayFrameRecord{QUIC_PEER_GOING_AWAY, 5, "bye"}, ConnectionCloseFrameRecord{QUIC_PEER_GOING_AWAY, ""}});
    // The frames are handed on by kind and not in the order of the packet, where the reset came
    // first and the window update third. The version comes before them, as the first packet
    // settles it.
    EXPECT_THAT(world.peer.events, ElementsAre("version 25", "window 9 10", "blocked 7", "goaway bye", "rst 5"));
    EXPECT_EQ(world.Close(), std::pair(QUIC_PEER_GOING_AWAY, true));
    // A second close must change nothing: the visitor hears of the end once, and the error stays
    // that of the peer.
    world.connection.CloseConnection(QUIC_INTERNAL_ERROR, false);
    EXPECT_EQ(world.peer.close_count, 1);
    world.Receive(2, {BlockedFrameRecord{7}});
    EXPECT_EQ(world.peer.events.size(), 5u);
    // The log wasn't read before, so this covers the whole life of the connection: no ack, no
    // answer to the close, and no timeout afterwards.
    EXPECT_EQ(world.Sent(10s), "");
}

TEST(QuicConnection, FollowsOnlyThePeersPort) {
    const IPAndPort other_port{kServerAddress.address, 444}, other_host{{10, 0, 0, 3}, 443}, other_self{kClientAddress.address, 5001};
    const struct {
        IPAndPort from, to;
        QuicErrorCode error;
    } cases[] = {
        {other_port, kClientAddress, QUIC_NO_ERROR},
        {other_host, kClientAddress, QUIC_ERROR_MIGRATING_ADDRESS},
        {kServerAddress, other_self, QUIC_ERROR_MIGRATING_ADDRESS},
    };
    for (const auto& c : cases) {
        Played world;
        // Fixes the addresses that the second packet is compared with.
        world.Receive(1, {PingFrameRecord()});
        world.Receive(2, {PingFrameRecord()}, c.from, c.to);
        EXPECT_EQ(world.Close().first, c.error) << c.from.Text();
        // A refused packet must not move the peer's address, while a new port at the same host is
        // taken over.
        EXPECT_EQ(world.connection.peer_address(), c.error == QUIC_NO_ERROR ? c.from : kServerAddress);
    }
}

TEST(QuicConnection, AgreesOnAVersion) {
    const auto offer = [](Played& world, const QuicVersionList& versions) {
        world.connection.ProcessUdpPacket(kClientAddress, kServerAddress, QuicPacketCodec::SerializeVersionNegotiation(kId, versions));
    };
    {
        // The connection begins with version 25. An offer without it makes the client change to 24
        // and send its first packet again, as the server couldn't read the one before.
        Played world;
        world.peer.Connect();
        offer(world, {QUIC_VERSION_24});
        EXPECT_EQ(world.connection.version(), QUIC_VERSION_24);
        EXPECT_EQ(world.connection.GetCounters().packets_retransmitted, 1u);
        offer(world, {QUIC_VERSION_25});  // too late
        EXPECT_EQ(world.connection.version(), QUIC_VERSION_24);
        EXPECT_TRUE(world.connection.connected());
    }
    {
        Played world;
        offer(world, {QUIC_VERSION_25, QUIC_VERSION_24});  // then why didn't it take ours?
        EXPECT_EQ(world.Close().first, QUIC_INVALID_VERSION_NEGOTIATION_PACKET);
    }
    Played world;
    // The offer holds only a version that the client doesn't know. The suffix sv keeps the zeros
    // within the packet; as a plain C string it would end at the first of them.
    world.connection.ProcessUdpPacket(kClientAddress, kServerAddress, SealedPacket("\x0d\x4d\0\0\0\0\0\0\0Q099"sv));
    EXPECT_EQ(world.Close().first, QUIC_INVALID_VERSION);
}

TEST(QuicConnection, EndsWhenNobodySpeaks) {
    Played world;
    // Before the handshake is done the idle limit lies between 3.9 and 4.1 seconds. Nothing was
    // sent in that time, so the text below has the close and what is bundled with it.
    world.run(3900ms);
    EXPECT_TRUE(world.connection.connected());
    EXPECT_EQ(world.Sent(200ms), "ack 0\nstop waiting 1\nclose QUIC_CONNECTION_TIMED_OUT: \n");
}

TEST(QuicConnection, EndsWhenTheHandshakeDoesnt) {
    Played world;
    // A packet each second keeps the idle limit away, so only the limit for the handshake as a
    // whole can end this. After 9 seconds the connection must live, after 10.1 it must be gone.
    for (QuicSequenceNumber number = 1; number < 10; ++number) {
        world.run(1s);
        world.Receive(number, {PingFrameRecord()});
    }
    EXPECT_TRUE(world.connection.connected());
    world.run(1100ms);
    EXPECT_EQ(world.Close(), std::pair(QUIC_CONNECTION_OVERALL_TIMED_OUT, false));
}

TEST(QuicConnection, EndsInSilenceWhenBothEndsAgreed) {
    QuicPair world;
    ASSERT_TRUE(world.Connect());
    world.run(25s);
    // After the handshake the idle limit is longer, between 25 and 35 seconds, and both ends know
    // it. So the client sends no close: the count of its packets stays the same across the end.
    const size_t packets = world.up.packets_sent;
    EXPECT_TRUE(world.client.connection.connected());
    world.run(10s);
    EXPECT_EQ(world.client.close_error, QUIC_CONNECTION_TIMED_OUT);
    EXPECT_EQ(world.server.close_error, QUIC_CONNECTION_TIMED_OUT);
    EXPECT_EQ(world.up.packets_sent, packets);
}

TEST(QuicConnection, SendingMoreAndMoreKeepsNoDeadLineAlive) {
    QuicPair world;
    ASSERT_TRUE(world.Connect());
    world.up.drops = world.down.drops = [](std::string_view) { return true; };
    // The client must still live before each send, at 0, 10, 20 and 30 seconds, and be closed at
    // 40. If every send moved the deadline, it would live on without hearing a word.
    for (const QuicStreamId stream_id : {5, 7, 9, 11}) {
        EXPECT_TRUE(world.client.connection.connected());
        world.client.Send(stream_id, 100);
        world.run(10s);
    }
    EXPECT_EQ(world.client.close_error, QUIC_CONNECTION_TIMED_OUT);
}

TEST(QuicConnection, WhatIsSentJustBeforeTheEndHasItsTime) {
    QuicTimeDelta life;
    // The first round measures how long the client lives when left alone, and the second needs
    // that number, so the order can't be turned round.
    for (const bool sends : {false, true}) {
        QuicPair world;
        ASSERT_TRUE(world.Connect());
        world.server.Send(7, 100);
        world.run(1s);  // the last packet is an ack, which nobody answers
        if (sends) {
            // Stops 50 ms before the end that the first round found. The packet sent then must
            // still get its answer, and 5 seconds later, long after the old end, the connection
            // must be there.
            world.run(std::chrono::microseconds((life - 50ms).InMicroseconds()));
            world.client.Send(5, 100);
            world.run(5s);
            EXPECT_TRUE(world.server.HasReceived(5, 100) && world.client.connection.connected());
        }
        const QuicTime start = world.clock.PreciseTime();
        ASSERT_TRUE(world.runUntil([&] { return !world.client.connection.connected(); }, 60s));
        life = world.clock.PreciseTime() - start;
    }
}

TEST(QuicConnection, StaysAliveWhileStreamsAreOpen) {
    QuicPair world;
    // Set before the handshake, so the client has open streams for the whole 200 seconds, many
    // times the idle limit.
    world.client.has_open_streams = true;
    ASSERT_TRUE(world.Connect());
    world.run(200s);
    EXPECT_TRUE(world.client.connection.connected() && world.server.connection.connected());
    // Staying alive must cost little: fewer than 40 packets in 200 seconds are one in 5 seconds or
    // less.
    EXPECT_LT(world.up.packets_sent, 40u);
    world.client.has_open_streams = false;
    world.run(50s);
    EXPECT_FALSE(world.client.connection.connected());
}

// Keeps one entry for each notification, so a test sees both how often it was called and how many
// packets had to be repeated.
struct AckCounter : AckNotifierDelegate {
    void OnAckNotification(int retransmitted_packets, int, QuicTimeDelta) override { calls.push_back(retransmitted_packets); }
    std::vector<int> calls;
};

TEST(QuicConnection, TellsWhenDataHasArrived) {
    QuicPair world;
    ASSERT_TRUE(world.Connect());
    int packets = 0;
    // Counts from here on, after the handshake. The 3000 bytes fill three packets, and the middle
    // one is lost.
    world.up.drops = [&](std::string_view) { return ++packets == 2; };
    const auto counter = std::make_shared<AckCounter>();
    const std::string data(3000, 'x');
    EXPECT_EQ(world.client.connection.SendStreamData(5, data, 0, false, MAY_FEC_PROTECT, counter).bytes_consumed, 3000u);
    EXPECT_EQ(packets, 3);
    world.run(2s);
    // One call for the whole data, after the repeated packet has arrived too, and it reports that
    // one repetition.
    EXPECT_THAT(counter->calls, ElementsAre(1));
}

TEST(QuicConnection, RebuildsALostPacketInsteadOfAskingForIt) {
    TestPeer::Options options;
    options.fec_protection = MUST_FEC_PROTECT;
    QuicPair world(0, {}, options, options);
    ASSERT_TRUE(world.Connect());
    // Lets the rest of the handshake pass, so that the count of packets below begins with the
    // data.
    world.run(1s);
    int packets = 0;
    world.up.drops = [&](std::string_view) { return ++packets == 8; };  // the last one before the redundancy
    world.client.Send(5, 10000);
    world.run(1s);
    EXPECT_TRUE(world.server.HasReceived(5, 10000));
    EXPECT_EQ(world.server.wrong_bytes, 0u);
    EXPECT_EQ(world.server.connection.GetCounters().packets_revived, 1u);
    // No repetition, for the server reports the packet as revived and the client has no reason to
    // send it again.
    EXPECT_EQ(world.client.connection.GetCounters().packets_retransmitted, 0u);
}

TEST(QuicAlarm, RingsOnceAtItsLastDeadline) {
    QuicWorld world;
    const QuicTime start = world.clock.PreciseTime();
    std::vector<QuicTimeDelta> rings;
    // Declared before it is made, because the callback refers to it and sets it again.
    std::unique_ptr<QuicAlarm> alarm;
    alarm = world.helper.CreateAlarm([&] {
        rings.push_back(world.clock.PreciseTime() - start);
        // Setting the alarm from within its own ring must work, and gives the third ring, at 50
        // ms.
        if (rings.size() == 2) alarm->Set(start + 50ms);
    });
    alarm->Set(start + 10ms);
    // Half a millisecond off is within the tolerance of 1 ms, so the deadline stays at 10 ms. The
    // later update from 40 to 30 ms is beyond it and takes effect.
    alarm->Update(start + 10500us, 1ms);  // nearly the same
    EXPECT_EQ(alarm->deadline(), start + 10ms);
    world.run(11ms);
    alarm->Set(start + 40ms);
    alarm->Update(start + 30ms, 1ms);
    world.run(100ms);
    EXPECT_THAT(rings, ElementsAre(QuicTimeDelta(10ms), QuicTimeDelta(30ms), QuicTimeDelta(50ms)));
    alarm->Set(start + 200ms);
    // An empty deadline cancels the alarm.
    alarm->Update({}, 1ms);
    EXPECT_FALSE(alarm->IsSet());
    world.run(1s);
    EXPECT_EQ(rings.size(), 3u);
}

TEST(QuicConnection, BundlesWhatIsSentTogether) {
    Played world;
    size_t size = 0;  // of the last packet
    // Drops nothing: the comma notes the size and then yields false.
    world.line.drops = [&](std::string_view packet) { return size = packet.size(), false; };
    {
        PacketBundlingScope scope(&world.connection, PacketBundlingScope::kNoAck);
        for (const QuicStreamId stream_id : {5, 7, 9}) world.connection.SendBlocked(stream_id);
        EXPECT_EQ(world.line.packets_sent, 0u);
        // The handshake keeps to itself, in packets of full size.
        world.connection.SendStreamData(kCryptoStreamId, "hello", 0, false, MAY_FEC_PROTECT);
        // The three blocked frames share a packet, which has to leave before the handshake gets
        // its own.
        EXPECT_EQ(world.line.packets_sent, 2u);
        EXPECT_EQ(size, 1350u);
        // Waits in an open packet until the scope ends at the brace below, which makes the third.
        world.connection.SendWindowUpdate(5, 1);
    }
    EXPECT_EQ(world.line.packets_sent, 3u);
    EXPECT_EQ(world.Sent(), "blocked 5\nblocked 7\nblocked 9\nstream 1 @0: hello\nwindow 5 1\n");

    world.line.conditions.blocking = 1;
    // Without a scope each frame gets a packet of its own.
    for (const QuicStreamId stream_id : {1, 5, 7, 9}) world.connection.SendBlocked(stream_id);
    world.line.conditions.blocking = 0;
    EXPECT_EQ(world.Sent(10ms), "blocked 1\nblocked 9\nblocked 7\nblocked 5\n");  // what had to wait leaves from its end
}

TEST(QuicConnection, AStreamThatIsResetLeavesTheQueue) {
    Played world;
    world.line.conditions.blocking = 1;
    world.connection.SendStreamData(kCryptoStreamId, "a", 0, false, MAY_FEC_PROTECT);
    world.connection.SendStreamData(kCryptoStreamId, "b", 1, false, MAY_FEC_PROTECT);
    EXPECT_EQ(world.line.packets_sent, 0u);
    // Both data packets still wait, and the reset takes them out of the queue, so the peer sees
    // the reset alone. Its offset 2 counts the bytes of "a" and "b".
    world.connection.SendRstStream(kCryptoStreamId, QUIC_STREAM_CANCELLED, 2);
    world.line.conditions.blocking = 0;
    EXPECT_EQ(world.Sent(10ms), "rst 1 @2 QUIC_STREAM_CANCELLED\n");
}

template <class Crypter>
std::unique_ptr<Crypter> WithKey() {
    // The key is the same at each call, so what one side seals with it the other can open.
    auto crypter = Crypter::Create("CC12"_tag);
    crypter->SetKey(std::string(32, 'k'));
    return crypter;
}

TEST(QuicConnection, KeepsPacketsWhoseKeyIsStillToCome) {
    Played world;
    world.codec.InstallEncrypter(ENCRYPTION_INITIAL, WithKey<QuicEncrypter>());
    // These 18 packets come before their key. The blocked frame carries the packet's number as its
    // stream, which shows later which were kept.
    for (QuicSequenceNumber number = 2; number < 20; ++number)
        world.Receive(number, {BlockedFrameRecord{QuicStreamId(number)}}, ENCRYPTION_INITIAL);
    world.connection.InstallAlternativeDecrypter(ENCRYPTION_INITIAL, WithKey<QuicDecrypter>(), true);
    world.connection.InstallEncrypter(ENCRYPTION_INITIAL, WithKey<QuicEncrypter>());
    world.connection.SetDefaultEncryptionLevel(ENCRYPTION_INITIAL);
    EXPECT_THAT(world.peer.events, IsEmpty());
    // The new key alone opens nothing, as the empty list above shows; the kept packets get their
    // turn once another packet has been processed.
    world.Receive(1, {PingFrameRecord()});
    EXPECT_EQ(world.peer.events.size(), 11u);  // the version, and ten packets: no more are kept
    // The ten kept are the first to come, 2 to 11, and the later ones were dropped.
    EXPECT_EQ(world.peer.events.back(), "blocked 11");
}

TEST(QuicConnection, EndsWhenARebuiltPacketIsDamaged) {
    Played world;
    world.codec.InstallEncrypter(ENCRYPTION_INITIAL, WithKey<QuicEncrypter>());
    world.connection.InstallEncrypter(ENCRYPTION_INITIAL, WithKey<QuicEncrypter>());
    world.connection.SetDefaultEncryptionLevel(ENCRYPTION_INITIAL);
    world.Receive(3, {PingFrameRecord()}, ENCRYPTION_INITIAL);  // its key never comes, and it is tried again and again
    // Packet 1 never came, so it is rebuilt from this redundancy. Its damage shows when the frames
    // are read, and the connection must close while packet 3 is still kept.
    world.ReceiveFec(2, "\xa0\1\2\0ab\x08"sv);                  // a whole frame, and what is none
    EXPECT_EQ(world.Close(), std::pair(QUIC_INVALID_FRAME_DATA, false));
}

TEST(QuicConnection, DropsWhatThePeerCantReadWhileItGoesOutAgain) {
    for (const bool is_odd : {false, true}) {  // either the repeated packet or the ack before it is the first with the new key
        Played world;
        world.connection.SendStreamData(kCryptoStreamId, "hello", 0, false, MAY_FEC_PROTECT);
        // One more packet shifts the numbers of all that follow, and so which of them is the first
        // with the new key.
        if (is_odd) world.connection.SendStreamData(kCryptoStreamId, "again", 5, false, MAY_FEC_PROTECT);
        world.connection.InstallEncrypter(ENCRYPTION_FORWARD_SECURE, WithKey<QuicEncrypter>());
        // The connection changes to the new key by itself after some packets. The bound of 200
        // rounds ends the test if it doesn't.
        for (int i = 0; i < 200 && world.connection.encryption_level() == ENCRYPTION_NONE; ++i) {
            PacketBundlingScope scope(&world.connection, PacketBundlingScope::kSendAck);
            world.connection.RetransmitUnacked(ALL_UNACKED_RETRANSMISSION);
            world.run(2ms);
        }
        EXPECT_EQ(world.connection.encryption_level(), ENCRYPTION_FORWARD_SECURE);
        EXPECT_TRUE(world.connection.connected());
    }
}

TEST(QuicConnection, SendsLargerPacketsOnceOneHasArrived) {
    for (const size_t largest : {1500, 1400}) {
        TestPeer::Options options;
        options.connection_options = {"MTUH"_tag};
        QuicPair world(0, {}, options, options);
        ASSERT_TRUE(world.Connect());
        // A link that takes 1500 bytes lets the larger packets through, and the client goes up to
        // 1450. With 1400 they are lost, it stays at 1350, and the data must arrive all the same.
        world.up.drops = [&](std::string_view packet) { return packet.size() > largest; };
        world.client.Send(5, 2000000);
        EXPECT_TRUE(world.runUntil([&] { return world.server.HasReceived(5, 2000000); }, 30s));
        EXPECT_EQ(world.client.connection.MaxPacketLength(), largest == 1500 ? 1450u : 1350u);
    }
}

}  // namespace
}  // namespace net
