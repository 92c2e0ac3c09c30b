/*
 * Lets a test read what a codec made of a packet. Most callbacks append a line to text, and those
 * for frames go through OnFrame, which also keeps the record. Set accepts_headers and
 * accepts_frames before parsing to choose what OnPacketHeader and the frame callbacks answer, and
 * fetch the lines with Take.
 */
#pragma once
#include "net/quic/testing/frame_text.h"
#include "net/quic/wire/quic_packet_codec.h"

namespace net {

/// Writes down what a codec finds in a packet, a line each.
class CodecLog : public QuicPacketCodecVisitor {
public:
    std::string text;
    std::vector<QuicFrame> frames;  // their stream data is gone
    PacketHeaderRecord header;
    bool accepts_headers = true, accepts_frames = true;

    // Leaves text empty, so the next call gives only later lines; frames and header stay as they
    // are.
    std::string Take() { return std::exchange(text, {}); }

    void OnCodecError(QuicPacketCodec* codec) override {
        text += std::string(ErrorCodeName(codec->error())) + ": " + codec->detailed_error() + "\n";
    }
    void OnPacketStart() override {}
    void OnPublicResetPacket(const PublicResetRecord& packet) override {
        // An empty address shows as "-", so the line has the same number of parts either way.
        text += "reset " + std::to_string(packet.rejected_sequence_number) + " " +
                (packet.client_address.address.empty() ? "-" : packet.client_address.Text()) + "\n";
    }
    void OnVersionNegotiationPacket(const PublicHeaderRecord& packet) override {
        text += "versions";
        for (const QuicVersion version : packet.versions) text += " " + std::to_string(version);
        text += "\n";
    }
    void OnRevivedPacket() override { text += "revived\n"; }
    bool OnProtocolVersionMismatch(QuicVersion version) override {
        text += "other version " + std::to_string(version) + "\n";
        return false;
    }
    // This and the next callback agree without a line; the packet's own line comes from
    // OnPacketHeader.
    bool OnPublicHeaderParsed(const PublicHeaderRecord&) override { return true; }
    bool OnHeaderParsed(const PacketHeaderRecord&) override { return true; }
    void OnPacketDecrypted(EncryptionLevel level) override {
        // A packet at ENCRYPTION_NONE adds no line.
        if (level != ENCRYPTION_NONE) text += "level " + std::to_string(level) + "\n";
    }
    bool OnPacketHeader(const PacketHeaderRecord& parsed) override {
        header = parsed;
        text += "packet " + std::to_string(parsed.packet_sequence_number) + "\n";
        return accepts_headers;
    }

    // Each record turns into a QuicFrame on its way to OnFrame.
    bool OnStreamFrame(const StreamFrameRecord& frame) override { return OnFrame(frame); }
    bool OnAckFrame(const AckFrameRecord& frame) override { return OnFrame(frame); }
    bool OnStopWaitingFrame(const StopWaitingFrameRecord& frame) override { return OnFrame(frame); }
    bool OnPingFrame(const PingFrameRecord& frame) override { return OnFrame(frame); }
    bool OnRstStreamFrame(const RstStreamFrameRecord& frame) override { return OnFrame(frame); }
    bool OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) override { return OnFrame(frame); }
    bool OnGoAwayFrame(const GoAwayFrameRecord& frame) override { return OnFrame(frame); }
    bool OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) override { return OnFrame(frame); }
    bool OnBlockedFrame(const BlockedFrameRecord& frame) override { return OnFrame(frame); }
    // Gives the size and not the bytes: a payload of 20 bytes becomes "protected 20".
    void OnFecProtectedPayload(std::string_view payload) override { text += "protected " + std::to_string(payload.size()) + "\n"; }
    void OnFecData(const FecDataRecord& fec) override {
        text += "fec of " + std::to_string(fec.fec_group) + ": " + std::string(fec.redundancy) + "\n";
    }
    void OnPacketComplete() override { text += "end\n"; }

private:
    bool OnFrame(const QuicFrame& frame) {
        // The text is made at once, while the stream data that the frame points to is still there.
        // A frame is recorded even when the answer is no.
        text += TextOfFrame(frame) + "\n";
        frames.push_back(frame);
        return accepts_frames;
    }
};

}  // namespace net
