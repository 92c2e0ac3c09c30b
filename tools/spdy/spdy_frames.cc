// Shows the frames of one direction of a connection as text, or makes frames from such a text.
#include <cstring>
#include <iostream>
#include <iterator>

#include "net/spdy/frame_text.h"

static int Usage() {
    std::cerr << "usage: spdy-frames read|write h2|spdy3|spdy2 [--plain]\n"
                 "read takes bytes and gives text, write takes text and gives bytes, from standard input to standard output.\n"
                 "--plain: SPDY header blocks aren't compressed. For example:\n\n"
                 "    echo 'PING id=7' | spdy-frames write h2 | spdy-frames read h2\n";
    return 2;
}

int main(int count, char** arguments) {
    const std::string_view task = count > 1 ? arguments[1] : "", protocol = count > 2 ? arguments[2] : "";
    const bool plain = count == 4 && std::string_view(arguments[3]) == "--plain";
    if ((task != "read" && task != "write") || (protocol != "h2" && protocol != "spdy3" && protocol != "spdy2") || count != 3 + plain) {
        return Usage();
    }
    net::SpdyFramer framer(protocol == "h2" ? net::HTTP2 : protocol == "spdy3" ? net::SPDY3 : net::SPDY2);
    framer.set_enable_compression(!plain);
    std::string input(std::istreambuf_iterator<char>(std::cin), {});

    if (task == "write") {
        std::string frames, bad_line;
        const bool good = net::FramesFromText(input, &framer, &frames, &bad_line);
        std::cout << frames;
        if (!good) std::cerr << "spdy-frames: can't make a frame of: " << bad_line << "\n";
        return !good;
    }
    static constexpr std::string_view preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";
    if (protocol == "h2" && input.starts_with(preface)) input.erase(0, preface.size());
    net::FrameTextVisitor visitor(&framer);
    framer.ProcessInput(input);
    std::cout << visitor.Take();
    return framer.state() == net::SpdyFramerState::FRAMER_ERROR;
}
