// A connection that receives anything: from strangers, and from a peer who has the key. Whatever comes, it answers or ends.
#include <cstdlib>

#include "net/quic/testing/test_peer.h"
#include "net/runtime/logging.h"

using namespace net;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    std::string_view input(reinterpret_cast<const char*>(bytes), size);
    QuicWorld world;
    SimulatedLink line(&world, {});
    const Perspective perspective = size % 2 ? Perspective::kClient : Perspective::kServer;
    TestPeer peer(world.helper, perspective, line.Writer(), {});
    if (perspective == Perspective::kClient) peer.Connect();
    QuicPacketCodec sealer(SupportedQuicVersions(), {}, Perspective::kClient);
    for (char number = 1; !input.empty(); ++number) {  // a byte with the length of a packet, then the packet
        const std::string_view packet = input.substr(1, uint8_t(input.front()) / 2);
        const bool is_sealed = input.front() & 1;
        input.remove_prefix(packet.size() + 1);
        const std::string header = perspective == Perspective::kClient ? std::string("\x0c\x4d\0\0\0\0\0\0\0", 9) + number
                                                                       : std::string("\x0d\x4d\0\0\0\0\0\0\0Q025", 13) + number;
        const std::string plain = header + std::string(packet);
        char buffer[kMaxPacketSize];
        peer.Receive(is_sealed ? *sealer.SealPacket(ENCRYPTION_NONE, 1, {plain, header.size()}, buffer, sizeof buffer)
                               : SealedPacket(packet));
        world.run(std::chrono::milliseconds(10));
    }
    world.run(std::chrono::seconds(60));
    if (peer.close_count > 1 || peer.connection.connected()) std::abort();
    return 0;
}
