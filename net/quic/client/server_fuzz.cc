// A server that says anything, in its handshake and afterwards. Whatever comes, requests end with their sessions, and none goes to a server
// whose certificate isn't accepted.
#include <cstdlib>

#include "net/quic/client/testing/quic_http_world.h"

using namespace net;

namespace {

// Hands out the fuzzer's bytes from the front. Past the end Next gives 0 and Text a shorter or
// empty string, so callers needn't check how much is left.
struct Input {
    std::string_view bytes;
    uint8_t Next() {
        const uint8_t next = bytes.empty() ? 0 : uint8_t(bytes.front());
        bytes.remove_prefix(!bytes.empty());
        return next;
    }
    std::string Text(size_t size) {
        const std::string_view text = bytes.substr(0, size);
        bytes.remove_prefix(text.size());
        return std::string(text);
    }
};

void Spoil(Input& input, CryptoHandshakeMessage& message) {
    constexpr QuicTag kTags[] = {"SHLO"_tag, "REJ"_tag, "SREJ"_tag, "SCUP"_tag};
    const uint8_t how = input.Next();
    if (how >= 128) return;  // not at all
    // Of the values below 128, those that leave 7 modulo 8 change the tag as well: 15 gives
    // kTags[1], a REJ.
    if (how % 8 == 7) message.set_tag(kTags[how / 8 % 4]);
    if (message.tag_value_map().empty()) return;
    const auto entry = std::next(message.tag_value_map().begin(), how % message.tag_value_map().size());
    std::string value = entry->second;
    // A place within the value changes the one byte there. Any other replaces the whole value with
    // up to 15 bytes: place 20 in a value of 4 bytes takes 20 % 16 = 4 from the input.
    if (const uint8_t place = input.Next(); place < value.size())
        value[place] = char(input.Next());
    else
        value = input.Text(place % 16);
    message.SetStringPiece(entry->first, value);
}

void Act(Input& input, QuicTestServer& server) {
    const uint8_t what = input.Next();
    const QuicStreamId stream = input.Next() % 16;
    // With bit 64 set the offset lies within 255 of the largest 64-bit number, where adding a
    // length to it can overflow.
    const uint64_t offset = what & 64 ? ~uint64_t(0) - input.Next() : input.Next();
    const std::string text = input.Text(input.Next() % 64);
    const bool fin = what & 128;
    server.OnConnections([&](QuicConnection& connection) {
        switch (what % 8) {
            case 0:
                return connection.SendRstStream(stream, QuicRstStreamErrorCode(offset % 10), offset);
            case 1:
                return connection.SendWindowUpdate(stream, offset);
            case 2:
                return connection.SendGoAway(QUIC_PEER_GOING_AWAY, stream, text);
            case 3:
                return connection.SendBlocked(stream);
            default:
                // Values 4 to 7 come here, so half of the choices are stream data. A frame with
                // neither bytes nor a fin is left out.
                if (fin || !text.empty()) connection.SendStreamData(stream, text, offset, fin, MAY_FEC_PROTECT);
        }
    });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    Input input{{reinterpret_cast<const char*>(bytes), size}};
    QuicHttpWorld world;
    const uint8_t mood = input.Next();
    const bool is_trusted = mood & 1;
    if (!is_trusted) world.cert_verifier.verdicts["b.test"] = ERR_CERT_AUTHORITY_INVALID;
    world.cert_verifier.is_synchronous = mood & 2;
    world.server.is_silent = mood & 4;
    world.server.answers_at_headers = mood & 8;
    // Spoil and Act draw on the same input, so the number of handshake messages decides which
    // bytes later actions get.
    world.server.spoils = [&](CryptoHandshakeMessage& message) { Spoil(input, message); };
    {
        QuicFetch first(world), second(world);
        for (QuicFetch* fetch : {&first, &second}) fetch->Begin();
        // Act takes at least one byte from an input that has any, so this ends.
        while (!input.bytes.empty()) {
            world.run(std::chrono::milliseconds(10));
            Act(input, world.server);
        }
        world.run(std::chrono::minutes(1));
        world.factory().CloseAllSessions(ERR_NETWORK_CHANGED);  // a server may be silent for as long as it likes
        world.run(std::chrono::seconds(1));
        if (!first.is_done || !second.is_done) std::abort();
    }
    // Both fetches ask for b.test, whose verdict was set above, so any request seen here went out
    // in spite of a refused certificate.
    if (!is_trusted && !world.server.requests.empty()) std::abort();
    return 0;
}
