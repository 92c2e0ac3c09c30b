/*
 * Tests the packet codec by letting one end write and seal a packet, letting another open and read
 * it, and comparing the reader's text log with the expected text. Layout tests compare plaintext
 * with literal hex instead, and refusal tests feed in handmade bytes and expect an error. A codec
 * remembers the last packet number, the connection id and its decrypters, so where an end is
 * reused the order of packets matters.
 */
#include "net/quic/wire/quic_packet_codec.h"

#include <gtest/gtest.h>

#include "net/quic/crypto/crypto_handshake_message.h"
#include "net/quic/testing/codec_log.h"
#include "platform/base/encoding.h"

namespace net {
namespace {

using namespace std::literals;

constexpr QuicConnectionId kId = 0x1122334455667788;

struct NoEntropy : ReceivedEntropySource {
    uint8_t EntropyHash(QuicSequenceNumber number) const override { return uint8_t(number); }
};

/// One end's codec, with what it finds.
struct End {
    explicit End(Perspective perspective, QuicVersionList versions = SupportedQuicVersions())
        : codec(std::move(versions), QuicTime::FromMicroseconds(1000), perspective) {
        codec.set_visitor(&log);
        codec.set_entropy_source(&entropy);
    }
    std::string Parse(std::string_view bytes) {
        codec.ParsePacket(SealedPacket(bytes));
        return log.Take();
    }
    std::string ParseHex(const std::string& hex) { return Parse(dulm::bytesFromHex(hex).value()); }
    /// Frames, protected by the hash only, as the peer would send them.
    std::string ParseFrames(const std::string& frames, int private_flags = 0) {
        // The header is 10 bytes: flags 0x0c for an 8-byte id and a 1-byte number, kId with its
        // low byte first, then packet number 1. start.size() marks where the associated data ends
        // and the part to be sealed begins.
        const std::string start = "\x0c\x88\x77\x66\x55\x44\x33\x22\x11\x01"s, plain = start + char(private_flags) + frames;
        QuicPacketCodec sealer({codec.version()}, {}, Perspective::kClient);
        char buffer[kMaxPacketSize];
        return Parse(sealer.SealPacket(ENCRYPTION_NONE, 1, {plain, start.size()}, buffer, sizeof buffer)->bytes());
    }

    // The codec comes last because it holds pointers to the other two: members die in reverse
    // order, so both outlive it.
    CodecLog log;
    NoEntropy entropy;
    QuicPacketCodec codec;
};

// The packet may take up to room bytes of plain, so room must not exceed kMaxPacketSize. One that
// doesn't fit gives a text that no test expects, and the comparison fails.
std::string Write(QuicPacketCodec& codec, const PacketHeaderRecord& header, const std::vector<QuicFrame>& frames, size_t room = 1400,
                  EncryptionLevel level = ENCRYPTION_NONE) {
    char plain[kMaxPacketSize], sealed[kMaxPacketSize];
    const auto packet = codec.SerializeDataPacket(header, frames, plain, room);
    if (!packet) return "(can't be written)";
    return std::string(codec.SealPacket(level, header.packet_sequence_number, *packet, sealed, sizeof sealed)->bytes());
}

PacketHeaderRecord Header(QuicSequenceNumber number) {
    PacketHeaderRecord header;
    header.public_header.connection_id = kId;
    header.packet_sequence_number = number;
    return header;
}

TEST(QuicPacketCodec, ReadsWhatItWrites) {
    AckFrameRecord ack;
    ack.largest_observed = 1000;
    ack.delta_time_largest_observed = 5ms;
    ack.missing_packets = {3, 4, 5, 700};
    // A range's length is one byte and covers at most 256 numbers, so these 300 or so need two
    // ranges.
    InsertMissingPacketsBetween(&ack, 100, 400);  // longer than one range
    ack.revived_packets = {4};
    // Times are sent relative to the codec's creation, so they come back unchanged only because
    // both ends were created at 1000 microseconds.
    ack.received_packet_times = {{990, QuicTime::FromMicroseconds(5000)}, {1000, QuicTime::FromMicroseconds(7000)}};
    const std::vector<QuicFrame> frames = {
        RstStreamFrameRecord{5, QUIC_STREAM_CANCELLED, 1 << 20, {}},
        GoAwayFrameRecord{QUIC_PEER_GOING_AWAY, 7, "bye"},
        WindowUpdateFrameRecord{3, 70000},
        BlockedFrameRecord{3},
        StopWaitingFrameRecord{9, 60000},
        ack,
        PingFrameRecord(),
        StreamFrameRecord{3, false, 0, "some"},
        StreamFrameRecord{300000, true, uint64_t(1) << 40, "more"},
        ConnectionCloseFrameRecord{QUIC_PEER_GOING_AWAY, "the end"},
        MtuDiscoveryFrameRecord(),
        PaddingFrameRecord(),
    };
    std::string expected = "packet 65536\n";
    // MTU discovery is written as an ordinary ping. Padding isn't reported and ends the reading,
    // so it has to stand last in the list.
    for (const QuicFrame& frame : frames)
        if (KindOf(frame) != PADDING_FRAME) expected += KindOf(frame) == MTU_DISCOVERY_FRAME ? "ping\n" : TextOfFrame(frame) + "\n";
    expected += "end\n";

    End client(Perspective::kClient), server(Perspective::kServer);
    EXPECT_EQ(server.Parse(Write(client.codec, Header(65536), frames)), expected);
    const auto& read = std::get<AckFrameRecord>(server.log.frames[5]);
    EXPECT_EQ(read.delta_time_largest_observed, QuicTimeDelta(5ms));
    EXPECT_EQ(read.received_packet_times, ack.received_packet_times);

    // A version with more details.
    End old_client(Perspective::kClient, {QUIC_VERSION_24}), old_server(Perspective::kServer, {QUIC_VERSION_24});
    EXPECT_EQ(old_server.Parse(Write(old_client.codec, Header(1), {RstStreamFrameRecord{5, QUIC_STREAM_CANCELLED, 7, "why"}})),
              "packet 1\nrst 5 @7 QUIC_STREAM_CANCELLED: why\nend\n");
}

TEST(QuicPacketCodec, PutsEveryByteInItsPlace) {
    End client(Perspective::kClient);
    PacketHeaderRecord header = Header(0x0201);
    header.public_header.version_flag = true;
    header.public_header.sequence_number_length = 2;
    header.entropy_flag = true;
    char plain[100];
    const std::vector<QuicFrame> frames = {StreamFrameRecord{1, true, 0, "ab"}, StreamFrameRecord{0x0102, false, 0x030405, "c"}};
    // Numbers stand low byte first. 1d is version flag 01, 8-byte id 0c and 2-byte number 10.
    // Stream type e0 is stream 80, fin 40 and length 20; a zero offset takes no bytes. Type 89 has
    // a 3-byte offset (08) and a 2-byte id (01) but no length, as the last frame's data runs to
    // the packet's end.
    EXPECT_EQ(dulm::lowercaseHex(client.codec.SerializeDataPacket(header, frames, plain, sizeof plain)->bytes),
              "1d"
              "8877665544332211"
              "51303235"
              "0102"
              "01"
              "e001"
              "0200"
              "6162"
              "89"
              "0201"
              "050403"
              "63");
    // The number and the entropy flag carry over from above. The group is sent as its distance
    // below the packet number, 0x0201 - 0x01FF = 2. Inside a group even the last stream frame
    // states its length, so its type is a9, not 89.
    header.is_in_fec_group = true;
    header.fec_group = 0x01FF;
    header.public_header.version_flag = false;
    header.public_header.connection_id_length = 1;
    const auto packet = client.codec.SerializeDataPacket(header, {&frames[1], 1}, plain, sizeof plain);
    EXPECT_EQ(dulm::lowercaseHex(packet->bytes),
              "14"
              "88"
              "0102"
              "03"
              "02"
              "a9"
              "0201"
              "050403"
              "0100"
              "63");
    // The first four bytes are flags, id and number; FEC protection also leaves out the private
    // flags and the group offset.
    EXPECT_EQ(packet->AssociatedData().size(), 4u);
    EXPECT_EQ(packet->FecProtectedData().size(), packet->bytes.size() - 6);
}

TEST(QuicPacketCodec, WritesAcksFromTheHighestNumberDown) {
    End client(Perspective::kClient);
    AckFrameRecord ack;
    ack.entropy_hash = 0x5A;
    ack.largest_observed = 0x1234;
    ack.delta_time_largest_observed = 1ms;
    ack.missing_packets = {0x1000, 0x1230, 0x1231};
    ack.revived_packets = {0x1000};
    ack.received_packet_times = {{0x1233, QuicTime::FromMicroseconds(1016)}, {0x1234, QuicTime::FromMicroseconds(1018)}};
    char plain[100];
    const std::vector<QuicFrame> frames = {ack};
    const auto packet = client.codec.SerializeDataPacket(Header(1), frames, plain, sizeof plain);
    // The private flags byte is skipped. The first timestamp counts from the codec's creation,
    // 1016 - 1000 = 16, in 4 bytes, the next from the one before, 1018 - 1016 = 2, in 2 bytes.
    // Missing ranges run downwards: 0x1234 - 0x1231 = 3 with 1 further number, then, from just
    // below that range, 0x122f - 0x1000 = 0x22f with none. Revived packets follow with their full
    // numbers.
    EXPECT_EQ(dulm::lowercaseHex(packet->Plaintext().substr(1)),
              "65"
              "5a"
              "3412"
              "e803"
              "02"
              "01"
              "10000000"
              "00"
              "0200"
              "02"
              "0300"
              "01"
              "2f02"
              "00"
              "01"
              "0010");
}

TEST(QuicPacketCodec, CompletesShortenedNumbers) {
    // The reader takes the number with these low bytes that lies nearest to what it has seen.
    // After 0x1FF the byte 00 means 0x200, not 0x100; after 0x200 the byte ff means 0x1FF, not
    // 0x2FF.
    const struct {
        QuicSequenceNumber last, next;
        SequenceNumberLength length;
    } cases[] = {{0x1FF, 0x200, 1},    {0x200, 0x1FF, 1}, {0xFFFF, 0x10000, 2}, {0xFFFFFFFF, 0x100000001, 4},
                 {0x10000, 0xFFF0, 2}, {1, 100, 1}};
    for (const auto& c : cases) {
        End client(Perspective::kClient), server(Perspective::kServer);
        server.Parse(Write(client.codec, Header(c.last), {PingFrameRecord()}));
        PacketHeaderRecord header = Header(c.next);
        header.public_header.sequence_number_length = c.length;
        EXPECT_EQ(server.Parse(Write(client.codec, header, {PingFrameRecord()})), "packet " + std::to_string(c.next) + "\nping\nend\n");
    }
}

TEST(QuicPacketCodec, KnowsConnectionsByTheEndOfTheirNumber) {
    End client(Perspective::kClient), server(Perspective::kServer);
    PacketHeaderRecord header = Header(1);
    header.public_header.connection_id_length = 1;
    const std::string packet = Write(server.codec, header, {PingFrameRecord()});
    EXPECT_EQ(client.Parse(packet), "packet 1\nping\nend\n");
    EXPECT_EQ(client.log.header.public_header.connection_id, 0u);  // nothing is known yet
    // Writing a packet with the full id teaches the client its connection, so the same packet,
    // read again, now has its single byte 88 completed to kId.
    Write(client.codec, Header(1), {PingFrameRecord()});
    EXPECT_EQ(client.Parse(packet), "packet 1\nping\nend\n");
    EXPECT_EQ(client.log.header.public_header.connection_id, kId);
    header.public_header.connection_id = kId + 1;
    EXPECT_EQ(client.Parse(Write(server.codec, header, {PingFrameRecord()})),
              "QUIC_INVALID_PACKET_HEADER: Truncated 1 byte ConnectionId does not match previous connection_id.\n");
}

TEST(QuicPacketCodec, RefusesMalformedPackets) {
    // A null to_server means that both ends find the same. With the version flag set, a client
    // reads the rest as a list of versions, while a server reads one version, a packet number and
    // a payload. So in 51303235 51303233 the client finds 25 and an unknown version, shown as 0;
    // the server takes 51 as the number and can't open the last three bytes.
    const struct {
        const char* hex;
        const char* to_client;
        const char* to_server;
    } cases[] = {
        {"", "QUIC_INVALID_PACKET_HEADER: Unable to read public flags.\n", nullptr},
        {"40", "QUIC_INVALID_PACKET_HEADER: Illegal public flags value.\n", nullptr},
        {"03", "QUIC_INVALID_PACKET_HEADER: Got version flag in reset packet\n", nullptr},
        {"0c1122", "QUIC_INVALID_PACKET_HEADER: Unable to read ConnectionId.\n", nullptr},
        {"3000", "QUIC_INVALID_PACKET_HEADER: Unable to read sequence number.\n", nullptr},
        {"0000", "QUIC_INVALID_PACKET_HEADER: Packet sequence numbers cannot be 0.\n", nullptr},
        {"0001", "QUIC_DECRYPTION_FAILURE: Unable to decrypt payload.\n", nullptr},
        {"01"
         "51303235"
         "51303233",
         "versions 25 0\n", "QUIC_DECRYPTION_FAILURE: Unable to decrypt payload.\n"},
        {"41"
         "51303235",
         "versions 25\n", "QUIC_INVALID_PACKET_HEADER: Illegal public flags value.\n"},
        {"01"
         "51303234",
         "versions 24\n", "other version 24\n"},
        {"01", "QUIC_INVALID_VERSION_NEGOTIATION_PACKET: Unable to read supported version in negotiation.\n",
         "QUIC_INVALID_PACKET_HEADER: Unable to read protocol version.\n"},
        {"01"
         "5130323551",
         "QUIC_INVALID_VERSION_NEGOTIATION_PACKET: Unable to read supported version in negotiation.\n",
         "QUIC_DECRYPTION_FAILURE: Unable to decrypt payload.\n"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(End(Perspective::kClient).ParseHex(c.hex), c.to_client) << c.hex;
        EXPECT_EQ(End(Perspective::kServer).ParseHex(c.hex), c.to_server ? c.to_server : c.to_client) << c.hex;
    }
    const SealedPacket versions = QuicPacketCodec::SerializeVersionNegotiation(kId, SupportedQuicVersions());
    EXPECT_EQ(End(Perspective::kClient).Parse(versions.bytes()), "versions 25 24\n");
}

TEST(QuicPacketCodec, RefusesMalformedFrames) {
    // Texts with a zero byte need the s suffix, or they would end at the first zero. The id before
    // "data" is octal because a hex escape would swallow the letters d and a.
    const struct {
        std::string frames;
        const char* found;
    } cases[] = {
        {"", "QUIC_MISSING_PAYLOAD: Packet has no frames.\n"},
        {"\x08", "QUIC_INVALID_FRAME_DATA: Illegal frame type.\n"},
        {"\x07\0\x3f"s, "ping\nend\n"},  // whatever stands behind padding
        {"\x80\5data", "stream 5 @0: data\nend\n"},
        {"\xff\5\0\0\0\1\0\0\0\0\0\0\0\1\0x"s, "stream 5 @1 fin: x\nend\n"},
        {"\xa0\5\5\0data"s, "QUIC_INVALID_STREAM_DATA: Unable to read frame data.\n"},
        {"\x84\5\1", "QUIC_INVALID_STREAM_DATA: Unable to read offset.\n"},
        {"\x01\5\0\0\0\0\0\0\0\0\0\0\0\x08\0\0\0"s, "QUIC_INVALID_RST_STREAM_DATA: Invalid rst stream error code.\n"},
        {"\x02\x4b\0\0\0\0\0"s, "QUIC_INVALID_CONNECTION_CLOSE_DATA: Invalid error code.\n"},
        {"\x02\x4a\0\0\0\0\0"s, "close QUIC_TIMEOUTS_WITH_OPEN_STREAMS: \nend\n"},
        {"\x03\x01\0\0\0\0\0\0\0\5\0"s, "QUIC_INVALID_GOAWAY_DATA: Unable to read goaway reason.\n"},
        {"\x04\x01\0\0\0"s, "QUIC_INVALID_WINDOW_UPDATE_DATA: Unable to read window byte_offset.\n"},
        {"\x05\x01", "QUIC_INVALID_BLOCKED_DATA: Unable to read stream_id.\n"},
        {"\x06\x01", "QUIC_INVALID_STOP_WAITING_DATA: Unable to read least unacked delta.\n"},
        {"\x40\x01\x09\0"s, "QUIC_INVALID_ACK_DATA: Unable to read delta time largest observed.\n"},
        {"\x40\x01\x09\0\0\2\0\0\0\0\0"s, "QUIC_INVALID_ACK_DATA: Unable to read sequence delta in received packets.\n"},
        {"\x70\x01\x09\0\0\2\1\1\1"s, "QUIC_INVALID_ACK_DATA: Unable to read missing sequence number range.\n"},
        {"\x70\x01\x09\0\0\2\1\1\1\0\0"s, "ack 9 truncated missing 5 7 8\nend\n"},
    };
    // The header is reported before the frames are read, so "packet 1" precedes even an error. In
    // the last case the largest observed is 9: 9 - 1 = 8 with one more gives 8 and 7, then 6 - 1
    // gives 5.
    for (const auto& c : cases) {
        EXPECT_EQ(End(Perspective::kClient).ParseFrames(c.frames), std::string("packet 1\n") + c.found) << dulm::lowercaseHex(c.frames);
    }
    EXPECT_EQ(End(Perspective::kClient).ParseFrames("\x07", 8), "QUIC_INVALID_PACKET_HEADER: Illegal private flags value.\n");
    // Flag 2 puts a group offset before the frames, and flag 4 makes the rest redundancy data.
    // Packet 1 allows only offset 0, since 1 - 1 would name group 0.
    EXPECT_EQ(End(Perspective::kClient).ParseFrames("\1\7", 2),
              "QUIC_INVALID_PACKET_HEADER: First fec protected packet offset must be less than the sequence number.\n");
    EXPECT_EQ(End(Perspective::kClient).ParseFrames("\0\7"s, 2), "packet 1\nprotected 1\nping\nend\n");
    EXPECT_EQ(End(Perspective::kClient).ParseFrames("\0xor"s, 6), "packet 1\nfec of 1: xor\nend\n");
}

TEST(QuicPacketCodec, CutsAnAckDownToItsRoom) {
    AckFrameRecord ack;
    ack.largest_observed = 1001;
    ack.delta_time_largest_observed = {};
    // These are 500 ranges of one packet each, while the one-byte count holds 255, so the ack is
    // cut even in 1400 bytes.
    for (QuicSequenceNumber number = 2; number <= 1000; number += 2) ack.missing_packets.insert(number);
    for (QuicSequenceNumber number = 990; number <= 1001; ++number) ack.received_packet_times.emplace_back(number, QuicTime());
    End client(Perspective::kClient), server(Perspective::kServer);
    EXPECT_EQ(client.codec.SerializedFrameLength(ack, 300, true, true, false, 6), 300u);
    EXPECT_EQ(client.codec.SerializedFrameLength(ack, 300, false, true, false, 6), 0u);
    EXPECT_EQ(client.codec.SerializedFrameLength(ack, 9, true, true, false, 6), 0u);
    for (const size_t room : {30, 31, 32, 300, 600, 1030, 1400}) {
        server.log.frames.clear();
        server.Parse(Write(client.codec, Header(1), {ack}, room));
        ASSERT_EQ(server.log.frames.size(), 1u) << room;
        const auto& read = std::get<AckFrameRecord>(server.log.frames[0]);
        EXPECT_TRUE(read.truncated);
        ASSERT_FALSE(read.missing_packets.empty());
        // The cut keeps the lowest ranges and lowers the largest observed to just above them, so
        // that nothing left out looks received. In 30 bytes 2, 4 and 6 stay missing, the largest
        // is 7, and the hash is the one for 7.
        EXPECT_EQ(read.largest_observed, *read.missing_packets.rbegin() + 1);
        EXPECT_EQ(read.entropy_hash, uint8_t(read.largest_observed));
        EXPECT_EQ(*read.missing_packets.begin(), 2u);
        // The header takes 16 bytes, the ack's fixed fields 8, and each range 2, a distance and a
        // length. So 32 bytes hold (32 - 24) / 2 = 4 ranges and 31 hold 3.
        EXPECT_EQ(read.missing_packets.size(), std::min<size_t>((room - 16 - 2 - 6) / 2, 255)) << room;
    }
}

TEST(QuicPacketCodec, AnAckGivesUpItsTimestampsBeforeItFails) {
    AckFrameRecord ack;
    ack.largest_observed = 200;
    ack.missing_packets = {150};
    for (QuicSequenceNumber number = 1; number <= 200; ++number)
        if (number != 150) ack.received_packet_times.emplace_back(number, QuicTime::FromMicroseconds(int64_t(1000 + number)));
    End client(Perspective::kClient), server(Perspective::kServer);
    // The 199 timestamps would need 5 + 198 * 3 = 599 bytes. Without them the ack fits whole, so
    // it isn't marked truncated.
    EXPECT_EQ(server.Parse(Write(client.codec, Header(1), {ack}, 100)), "packet 1\nack 200 missing 150\nend\n");
    EXPECT_TRUE(std::get<AckFrameRecord>(server.log.frames[0]).received_packet_times.empty());
}

TEST(QuicPacketCodec, TakesTheDecrypterThatOpensAPacket) {
    const auto with_key = [](auto crypter, char key) {
        EXPECT_TRUE(crypter->SetKey(std::string(32, key)));
        return crypter;
    };
    for (const bool latch : {true, false}) {
        End client(Perspective::kClient), server(Perspective::kServer);
        client.codec.InstallEncrypter(ENCRYPTION_INITIAL, with_key(QuicEncrypter::Create("CC12"_tag), 'a'));
        const std::string plain = Write(client.codec, Header(1), {PingFrameRecord()});
        const std::string secret = Write(client.codec, Header(2), {PingFrameRecord()}, 1400, ENCRYPTION_INITIAL);
        EXPECT_EQ(server.Parse(secret), "QUIC_DECRYPTION_FAILURE: Unable to decrypt payload.\n");
        server.codec.InstallAlternativeDecrypter(ENCRYPTION_INITIAL, with_key(QuicDecrypter::Create("CC12"_tag), 'a'), latch);
        EXPECT_EQ(server.Parse(plain), "packet 1\nping\nend\n");
        EXPECT_EQ(server.Parse(secret), "level 1\npacket 2\nping\nend\n");
        // Once the alternative has opened a packet, latch drops the old decrypter and leaves the
        // alternative's place empty, so plain can't be opened any more. Without latch both stay in
        // use.
        EXPECT_EQ(server.codec.AlternativeDecrypter() == nullptr, latch);
        EXPECT_EQ(server.Parse(plain), latch ? "QUIC_DECRYPTION_FAILURE: Unable to decrypt payload.\n" : "packet 1\nping\nend\n");
        EXPECT_EQ(client.codec.MaxPlaintextSize(1350), 1338u);
    }
}

TEST(QuicPacketCodec, ReadsPublicResets) {
    CryptoHandshakeMessage message("PRST"_tag);
    message.SetVector("RNON"_tag, std::vector<uint64_t>{1});
    message.SetVector("RSEQ"_tag, std::vector<uint64_t>{9});
    // Address family 2, four address bytes, then port 0x01bb = 443 with its low byte first.
    message.SetStringPiece("CADR"_tag, "\2\0\x7f\0\0\1\xbb\1"sv);
    const std::string start =
        "\x0e"
        "12345678";
    EXPECT_EQ(End(Perspective::kClient).Parse(start + *message.GetSerialized()), "reset 9 127.0.0.1:443\n");
    // One byte too many spoils the address, yet the reset is still reported. MarkDirty must follow
    // a change made after GetSerialized, which keeps its result.
    message.SetStringPiece("CADR"_tag, "\2\0\x7f\0\0\1\xbb\1\0"sv);
    message.MarkDirty();
    EXPECT_EQ(End(Perspective::kClient).Parse(start + *message.GetSerialized()), "reset 9 -\n");
    EXPECT_EQ(End(Perspective::kClient).Parse(start + "x"), "QUIC_INVALID_PUBLIC_RST_PACKET: Unable to read reset message.\n");
}

}  // namespace
}  // namespace net
