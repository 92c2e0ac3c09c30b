// Packets from anybody, and frames from a peer whose packets open. Frames that can be read are read the same after we have written them.
#include <cstdlib>

#include "net/quic/testing/codec_log.h"
#include "net/runtime/logging.h"

using namespace net;

static void ParseAs(Perspective perspective, std::string_view bytes) {
    QuicPacketCodec codec(SupportedQuicVersions(), {}, perspective);
    CodecLog log;
    codec.set_visitor(&log);
    codec.ParsePacket(SealedPacket(bytes));
}

static std::string Seal(QuicPacketCodec& codec, const PlainPacket& packet, char* buffer) {
    return std::string(codec.SealPacket(ENCRYPTION_NONE, 300, packet, buffer, kMaxPacketSize)->bytes());
}

/// No connection would take any other: numbers that wrap around, for instance, can't be written as they were.
static bool IsPlausible(const QuicFrame& frame) {
    if (const auto* stop_waiting = std::get_if<StopWaitingFrameRecord>(&frame)) return stop_waiting->least_unacked <= 300;
    const auto* ack = std::get_if<AckFrameRecord>(&frame);
    if (!ack) return true;
    const auto& missing = ack->missing_packets;
    return !ack->truncated && missing.size() < 255 && std::ranges::includes(missing, ack->revived_packets) &&
           (missing.empty() || (*missing.begin() > 0 && *missing.rbegin() <= ack->largest_observed));
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    const std::string_view input(reinterpret_cast<const char*>(bytes), std::min<size_t>(size, 1400));
    ParseAs(Perspective::kClient, input);
    ParseAs(Perspective::kServer, input);

    // The same bytes as what stands behind the number of a packet that opens.
    const std::string start(
        "\x2c"
        "12345678"
        "\x2c\x01\0\0",
        13),
        plain = start + std::string(input);
    if (plain.size() > kMaxPacketSize - 12) return 0;
    char buffer[kMaxPacketSize];
    QuicPacketCodec reader(SupportedQuicVersions(), {}, Perspective::kServer), writer(SupportedQuicVersions(), {}, Perspective::kClient);
    CodecLog log, again;
    reader.set_visitor(&log);
    const bool is_good = reader.ParsePacket(SealedPacket(Seal(writer, {plain, start.size()}, buffer)));
    if (!is_good || log.frames.empty()) return 0;

    for (QuicFrame& frame : log.frames) {
        if (auto* stream = std::get_if<StreamFrameRecord>(&frame)) stream->data = {};
        if (!IsPlausible(frame)) return 0;
        PacketHeaderRecord header;
        header.packet_sequence_number = 300;
        char plaintext[kMaxPacketSize - 12];
        const auto packet = writer.SerializeDataPacket(header, {&frame, 1}, plaintext, sizeof plaintext);
        if (!packet) std::abort();
        reader.set_visitor(&again);
        again.frames.clear();
        if (!reader.ParsePacket(SealedPacket(Seal(writer, *packet, buffer))) || again.frames.size() != 1) std::abort();
        if (TextOfFrame(again.frames[0]) != TextOfFrame(frame)) std::abort();
    }
    return 0;
}
