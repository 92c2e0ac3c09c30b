/*
 * Turns fuzzer input into a talk between a speech session and a scripted peer. The first byte
 * picks the transports and how the connections close. The rest is cut into pieces that the peer
 * says while simulated time passes, and at the end the endings and open sockets are counted.
 */
#include "platform/dispatch/testing/world.h"
#include "voice/speech/testing/raw_peer.h"

// Whatever the service says, by either way and in whatever pieces, and however it goes away: the session ends once, and leaves no socket.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    if (size < 1) return 0;
    const uint8_t choices = bytes[0];
    SimulatedWorld world(choices);
    RawPeer peer;
    const auto witness = make<SessionWitness>();
    witness->config->tcp = choices & 1;
    witness->config->pair = choices & 2;
    witness->start();
    world.run(1s);
    if (!witness->config->tcp && choices & 4)
        for (const auto& line : peer.lines) line->say("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");

    // A piece is a byte of flags, a length and that many bytes. With length 200 and 5 bytes left,
    // substr gives 5, and every round takes at least two bytes, so the loop ends.
    for (std::string_view rest(reinterpret_cast<const char*>(bytes) + 1, size - 1); rest.size() >= 2;) {
        const uint8_t how = uint8_t(rest[0]);
        std::string piece(rest.substr(2, uint8_t(rest[1])));
        rest.remove_prefix(2 + piece.size());
        if (how & 1) piece = RawPeer::frame(piece);
        // With both bits set the frame lies inside the chunk: 3 bytes become a frame of 7, sent as
        // a chunk of size 7.
        if (how & 2) piece = format("%tx\r\n", piece.size()) + piece + "\r\n";
        peer.lines[(how >> 2 & 1) % peer.lines.size()]->say(piece);
        if (how & 8) world.run(30ms);
        if (how & 16 && witness->session) witness->session->sendRequest(make<messages::W6Request>());
        if (how >= 0xf0 && witness->session) witness->session->stopSession();
    }
    world.run(1s);
    if (choices & 8) peer.network->resetConnections();
    for (const auto& line : peer.lines) line->hangUp();
    world.run(1s);
    if (witness->ends != 1) fail(format("the session has ended %d times", witness->ends));
    if (peer.network->openSockets() > 0) fail("a socket is left open");
    return 0;
}
