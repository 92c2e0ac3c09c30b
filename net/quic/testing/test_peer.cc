/*
 * Plays one end of a connection in tests: it stands in for the handshake with greetings of a fixed
 * size on the crypto stream, then sends streams whose bytes can be computed from stream id and
 * offset. Connect starts the client. When the greeting is in, OnGreeting changes keys and applies
 * the config, and from then on data streams may be written. Send only raises what a stream owes;
 * Write offers it to the connection, and OnCanWrite goes on with what is left. Arriving frames are
 * checked byte by byte and merged into ranges, which HasReceived judges.
 */
#include "net/quic/testing/test_peer.h"

namespace net {
namespace {

constexpr uint64_t kGreetingSize = 700;

// The higher bytes of the offset are mixed in so that data displaced by 256 shows: on stream 5,
// offset 0 gives 5 and offset 256 gives 4.
char ByteAt(QuicStreamId stream_id, uint64_t offset) { return char(offset ^ offset >> 8 ^ offset >> 16 ^ stream_id); }

IPAndPort AddressOf(Perspective perspective) { return {{10, 0, 0, uint8_t(perspective == Perspective::kClient ? 1 : 2)}, 443}; }
Perspective Other(Perspective perspective) { return perspective == Perspective::kClient ? Perspective::kServer : Perspective::kClient; }

}  // namespace

// The connection is declared before options_ and built first, so it must take its versions from
// the parameter.
TestPeer::TestPeer(const QuicConnectionHelper& helper, Perspective perspective, const QuicPacketWriterFactory& writer,
                   const Options& options)
    : connection(77, AddressOf(Other(perspective)), &helper, writer, perspective, true, options.versions), options_(options) {
    connection.set_visitor(this);
    config_.connection_options.SetSendValue(options.connection_options);
    config_.SetIdleConnectionStateLifetime(std::chrono::seconds(30), std::chrono::seconds(30));
    connection.SetFromConfig(config_);
}

void TestPeer::Receive(const SealedPacket& packet) {
    const Perspective perspective = connection.perspective();
    connection.ProcessUdpPacket(AddressOf(perspective), AddressOf(Other(perspective)), packet);
}

void TestPeer::UseKeys(EncryptionLevel level) {
    auto encrypter = QuicEncrypter::Create("CC12"_tag);
    // The key follows from the level alone, so both ends have the same one without exchanging
    // anything. DecrypterFor must match this.
    encrypter->SetKey(std::string(32, char('a' + level)));
    connection.InstallEncrypter(level, std::move(encrypter));
}

static std::unique_ptr<QuicDecrypter> DecrypterFor(EncryptionLevel level) {
    auto decrypter = QuicDecrypter::Create("CC12"_tag);
    decrypter->SetKey(std::string(32, char('a' + level)));
    return decrypter;
}

void TestPeer::ApplyConfig() {
    CryptoHandshakeMessage hello;  // the other end wants the same
    config_.ToHandshakeMessage(&hello);
    std::string details;
    // Its own hello, read back as the server's, serves as the answer, so nothing of the config has
    // to travel.
    config_.ProcessPeerHello(hello, HelloType::kServer, &details);
    connection.SetFromConfig(config_);
}

void TestPeer::Connect() {
    Send(kCryptoStreamId, kGreetingSize);
    // The server seals its greeting at this level, so the client must be able to open it before it
    // arrives.
    connection.InstallAlternativeDecrypter(ENCRYPTION_INITIAL, DecrypterFor(ENCRYPTION_INITIAL), true);
}

void TestPeer::OnGreeting() {
    // Set first: it lets data streams through in Write and keeps later crypto frames from calling
    // this again.
    is_ready_ = true;
    if (connection.perspective() == Perspective::kServer) {
        UseKeys(ENCRYPTION_INITIAL);
        connection.SetDefaultEncryptionLevel(ENCRYPTION_INITIAL);
        Send(kCryptoStreamId, kGreetingSize);
    }
    UseKeys(ENCRYPTION_FORWARD_SECURE);
    connection.InstallAlternativeDecrypter(ENCRYPTION_FORWARD_SECURE, DecrypterFor(ENCRYPTION_FORWARD_SECURE), false);
    // The server installed its decrypter for this level while answering, so the client may use it
    // at once. The client gets its own only now, so the server's default stays at the initial
    // level here.
    if (connection.perspective() == Perspective::kClient) connection.SetDefaultEncryptionLevel(ENCRYPTION_FORWARD_SECURE);
    ApplyConfig();
    connection.OnHandshakeConfirmed();
}

void TestPeer::Send(QuicStreamId stream_id, size_t size) {
    Outgoing& stream = outgoing_[stream_id];
    stream.size += size;
    Write(stream_id, &stream);
}

void TestPeer::Write(QuicStreamId stream_id, Outgoing* stream) {
    const bool is_crypto = stream_id == kCryptoStreamId;
    if ((!is_crypto && !is_ready_) || stream->is_done) return;
    // At most 20000 bytes a call: 50000 go out as 20000, 20000 and 10000 if the connection takes
    // all, and fin is offered only with the last piece.
    std::string data(std::min<uint64_t>(stream->size - stream->offset, 20000), '\0');
    for (size_t i = 0; i < data.size(); ++i) data[i] = ByteAt(stream_id, stream->offset + i);
    const bool fin = !is_crypto && stream->offset + data.size() == stream->size;
    const QuicConsumeResult result = connection.SendStreamData(stream_id, data, stream->offset, fin, options_.fec_protection);
    stream->offset += result.bytes_consumed;
    // The bytes may be taken without the fin. The stream then isn't done, and the next call offers
    // an empty piece with the fin alone.
    stream->is_done = is_crypto ? stream->offset == stream->size : result.fin_consumed;
}

void TestPeer::OnCanWrite() {
    for (auto& [stream_id, stream] : outgoing_) Write(stream_id, &stream);
}

bool TestPeer::HasDataToWrite() const {
    // Before the greetings are through this is false even with streams waiting; IsHandshakePending
    // tells of the crypto stream.
    return std::any_of(outgoing_.begin(), outgoing_.end(), [this](const auto& entry) { return is_ready_ && !entry.second.is_done; });
}

bool TestPeer::IsHandshakePending() const {
    const auto stream = outgoing_.find(kCryptoStreamId);
    return stream != outgoing_.end() && !stream->second.is_done;
}

void TestPeer::OnStreamFrames(const std::vector<StreamFrameRecord>& frames) {
    for (const StreamFrameRecord& frame : frames) {
        Incoming& stream = incoming_[frame.stream_id];
        for (size_t i = 0; i < frame.data.size(); ++i) wrong_bytes += frame.data[i] != ByteAt(frame.stream_id, frame.offset + i);
        uint64_t start = frame.offset, end = frame.offset + frame.data.size();
        if (frame.fin) stream.final_size = end;
        auto range = stream.ranges.upper_bound(start);
        // A range that ends just where the frame starts is merged too. With 0-100 and 200-300
        // there, a frame for 100-200 leaves the single range 0-300.
        if (range != stream.ranges.begin() && std::prev(range)->second >= start) --range;
        while (range != stream.ranges.end() && range->first <= end) {
            start = std::min(start, range->first);
            end = std::max(end, range->second);
            range = stream.ranges.erase(range);
        }
        stream.ranges[start] = end;
        if (frame.stream_id == kCryptoStreamId && !is_ready_ && stream.ranges.begin()->second == kGreetingSize) OnGreeting();
    }
}

bool TestPeer::HasReceived(QuicStreamId stream_id, size_t size) const {
    const auto stream = incoming_.find(stream_id);
    // Without a fin there is no final size, which compares unequal to any number.
    if (stream == incoming_.end() || stream->second.final_size != size) return false;
    const auto& ranges = stream->second.ranges;
    return ranges.size() == 1 && ranges.begin()->first == 0 && ranges.begin()->second == size;
}

void TestPeer::OnWindowUpdateFrames(const std::vector<WindowUpdateFrameRecord>& frames) {
    for (const auto& frame : frames)
        events.push_back("window " + std::to_string(frame.stream_id) + " " + std::to_string(frame.byte_offset));
}
void TestPeer::OnBlockedFrames(const std::vector<BlockedFrameRecord>& frames) {
    for (const auto& frame : frames) events.push_back("blocked " + std::to_string(frame.stream_id));
}
void TestPeer::OnRstStream(const RstStreamFrameRecord& frame) { events.push_back("rst " + std::to_string(frame.stream_id)); }
void TestPeer::OnGoAway(const GoAwayFrameRecord& frame) { events.push_back("goaway " + frame.reason_phrase); }

void TestPeer::OnConnectionClosed(QuicErrorCode error, bool from_peer) {
    ++close_count;
    close_error = error;
    closed_by_peer = from_peer;
}

}  // namespace net
