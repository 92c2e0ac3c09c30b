// Shows HTTP/2 header blocks as text, or makes blocks from text. All blocks belong to one direction of one connection.
#include <iostream>

#include "net/spdy/frame_text.h"
#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_decoder.h"
#include "net/spdy/hpack_encoder.h"
#include "platform/base/encoding.h"

static int Usage() {
    std::cerr << "usage: header-blocks decode|encode\n"
                 "decode takes a block a line, in hexadecimal digits, and gives its fields and an empty line.\n"
                 "encode takes such fields and gives such lines. For example:\n\n"
                 "    echo 828684410f7777772e6578616d706c652e636f6d | header-blocks decode\n";
    return 2;
}

static int Fail(const std::string& line) {
    std::cerr << "header-blocks: can't read: " << line << "\n";
    return 1;
}

static int Decode() {
    net::HpackDecoder decoder(net::SharedHpackHuffmanTable());
    for (std::string line; std::getline(std::cin, line);) {
        const auto block = dulm::bytesFromHex(line);
        if (!block || !decoder.AppendBlockData(*block) || !decoder.DecodeBlock()) return Fail(line);
        std::cout << net::TextFromHeaderBlock(decoder.result_block()) << "\n";
    }
    return 0;
}

static int Encode() {
    net::HpackEncoder encoder(net::SharedHpackHuffmanTable());
    net::SpdyHeaderBlock block;
    const auto write = [&] {
        std::cout << dulm::lowercaseHex(encoder.EncodeHeaders(block)) << "\n";
        block.clear();
    };
    for (std::string line; std::getline(std::cin, line);) {
        if (line.empty())
            write();
        else if (!net::ParseHeaderLine(line, &block))
            return Fail(line);
    }
    if (!block.empty()) write();
    return 0;
}

int main(int count, char** arguments) {
    const std::string_view task = count == 2 ? arguments[1] : "";
    if (task == "decode") return Decode();
    if (task == "encode") return Encode();
    return Usage();
}
