// The server of a whole session, with requests under way: it sends what it likes, frames in any order or just bytes. Each request has to
// end, and only once.
#include <cstdio>
#include <cstdlib>

#include "net/base/element_upload_stream.h"
#include "net/spdy/session/testing/spdy_world.h"

using namespace net;

/// The input, from which everything is decided.
struct Choices {
    // What is still unused of the fuzzer's buffer, which it only points into.
    std::string_view bytes;
    // Gives 0 once the input is used up, so a decision begun on the last byte can still be
    // finished and no caller has to check.
    uint8_t Next() {
        if (bytes.empty()) return 0;
        const uint8_t byte = uint8_t(bytes.front());
        bytes.remove_prefix(1);
        return byte;
    }
    // The list must not be empty. With three texts, a byte of 7 picks the second, since 7 % 3 is
    // 1.
    std::string From(std::initializer_list<const char*> texts) { return texts.begin()[Next() % texts.size()]; }
    // From 0 to 11: few enough that frames often hit a stream that exists, while 0 and ids that
    // nobody opened come up, too.
    std::string StreamId() { return std::to_string(Next() % 12); }
    std::string Number() { return From({"0", "1", "100", "65535", "1000000", "2147483647"}); }
};

// Each group of bits in one byte decides about one part, so that parts go missing independently. A
// byte of 0 gives host, scheme, path and an extra header, but no status; 0x11 gives status, host
// and path, and nothing extra.
static std::string Headers(Choices& choices, bool is_http2) {
    std::string block;
    const uint8_t kinds = choices.Next();
    if (kinds & 3) block += is_http2 ? "    :status: 200\n" : "    :status: 200\n    :version: HTTP/1.1\n";
    if (!(kinds & 4)) block += is_http2 ? "    :authority: a.test\n    :scheme: https\n" : "    :host: a.test\n    :scheme: https\n";
    if (!(kinds & 8)) block += "    :path: /" + choices.From({"pushed", "1", "2"}) + "\n";
    if (!(kinds & 0x70)) block += choices.From({"    A: b\n", "    transfer-encoding: c\n", "    content-length: 5\n"});
    return block;
}

/// Seldom so many that a few frames fill a window: that takes seconds, byte by byte.
static std::string Data(Choices& choices) {
    // 239 means 239 bytes, but 240 means 48000, so three such frames exceed the receive windows of
    // 100000 that the test sets.
    const uint8_t size = choices.Next();
    return " data=" + std::string(size < 240 ? size : size * 200, 'x') + "\n";
}

static std::string Frame(Choices& choices, bool is_http2) {
    const std::string stream = " stream=" + choices.StreamId(), fin = choices.Next() % 3 ? "" : " fin";
    // Headers and data have more than one case each, as they carry requests forward; the other
    // frames have one.
    switch (choices.Next() % 11) {
        case 0:
        case 1:
            return (is_http2 ? "HEADERS" : "SYN_REPLY") + stream + fin + "\n" + Headers(choices, is_http2);
        case 2:
        case 3:
            return "DATA" + stream + fin + Data(choices);
        case 4:
            return (is_http2 ? "PUSH_PROMISE" + stream + " promised=" : "SYN_STREAM" + fin + " associated=1 stream=") + choices.StreamId() +
                   "\n" + Headers(choices, is_http2);
        case 5:
            return "RST_STREAM" + stream + " status=" + choices.From({"REFUSED_STREAM", "CANCEL", "INTERNAL_ERROR", "PROTOCOL_ERROR"}) +
                   "\n";
        case 6:
            // A value of 0 holds back new streams or stalls uploads, and 2147483647 is the largest
            // window there may be, so that any further WINDOW_UPDATE overflows it.
            return "SETTINGS " + choices.From({"MAX_CONCURRENT_STREAMS=", "INITIAL_WINDOW_SIZE="}) + choices.Number() + "\n";
        case 7:
            return "WINDOW_UPDATE" + stream + " delta=" + choices.Number() + "\n";
        case 8:
            return "GOAWAY last=" + choices.StreamId() + " status=" + choices.From({"NO_ERROR", "PROTOCOL_ERROR"}) + "\n";
        case 9:
            // HTTP/2 marks an answer with a flag, for which the choice of fin serves here; in SPDY
            // the parity of the id tells. An answer that nobody asked for has to end the session.
            return "PING id=" + choices.StreamId() + (is_http2 && !fin.empty() ? " ack\n" : "\n");
        default:
            return "HEADERS" + stream + fin + "\n" + Headers(choices, is_http2);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    SetLogListener([](const std::string&) {});
    Choices choices{{reinterpret_cast<const char*>(bytes), size}};
    constexpr NextProtocol kProtocols[] = {kProtocolHTTP2, kProtocolHTTP2, kProtocolSPDY31, kProtocolSPDY3};
    const NextProtocol protocol = kProtocols[choices.Next() % 4];
    const bool is_http2 = protocol == kProtocolHTTP2;
    SpdyWorld world(protocol, choices.Next());
    // Far below the defaults of several megabytes, so that a short input can reach the limits of
    // flow control.
    world.settings.session_max_recv_window_size = world.settings.stream_max_recv_window_size = 100000;
    SocketScript& socket = world.sockets[0];
    socket.pace = SocketScript::kBySeed;
    // From 1 to 25501 bytes; the 1 keeps it from being zero.
    socket.largest_piece = 1 + 100 * choices.Next();

    const auto session = world.Open();
    const size_t length = choices.Next() < 230 ? 1000 : 100000;  // seldom more than a window holds: that takes a second, byte by byte
    // Declared before the fetches and so destroyed after them: the second one holds a bare pointer
    // to it.
    const auto body = ElementUploadStream::FromSingleReader(std::make_unique<OwnedBytesReader>(std::string(length, 'x')), 0);
    // A list, because its elements stay where they are when more are added.
    std::list<SpdyFetch> fetches;
    fetches.emplace_back(session, "/1");
    fetches.emplace_back(session, "/2", HIGHEST, body.get());
    // Ends for any input, as each round takes at least one byte.
    while (!choices.bytes.empty()) {
        const uint8_t what = choices.Next();
        if (what < 200) {
            socket.Sends(world.server.Frames(Frame(choices, is_http2)));
        } else if (what < 210) {
            socket.Sends(std::string(1 + choices.Next() % 20, char(choices.Next())));
        } else if (what < 240) {
            // Up to 255 ms pass, in which the session can read, write and run its tasks.
            world.run(std::chrono::milliseconds(choices.Next()));
        } else if (session && fetches.size() < 10) {
            fetches.emplace_back(session, "/" + choices.From({"pushed", "1", "2"}));
        }
        // 255 also falls into the branch above, so the one given up is the fetch just added, if
        // there was room and a session for it, and otherwise the latest of the earlier ones.
        if (what == 255) fetches.back().stream = nullptr;  // somebody gives up
    }
    world.run(std::chrono::seconds(1));
    socket.Closes();
    // Well beyond the ten seconds after which a draining session is removed even if it couldn't
    // write everything.
    world.run(std::chrono::minutes(2));
    for (const SpdyFetch& fetch : fetches) {
        // No end at all is right only for a fetch without a stream, such as one that was given up.
        if (fetch.ends == 1 || (fetch.ends == 0 && !fetch.stream)) continue;
        std::fprintf(stderr, "%s ended %d times: %s\n", fetch.request.url.SpecOrEmpty().c_str(), fetch.ends, fetch.outcome.c_str());
        std::abort();
    }
    // The pointer turns false when the session is destroyed; if it still holds, the session has
    // outlived its connection.
    if (session) std::abort();
    return 0;
}
