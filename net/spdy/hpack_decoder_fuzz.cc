// Header blocks from a stranger. What decodes must come back the same from our own encoder.
#include <cstdlib>

#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_decoder.h"
#include "net/spdy/hpack_encoder.h"

using namespace net;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    HpackDecoder decoder(SharedHpackHuffmanTable()), again(SharedHpackHuffmanTable());
    HpackEncoder encoder(SharedHpackHuffmanTable());
    std::string_view input(reinterpret_cast<const char*>(bytes), size);
    while (!input.empty()) {  // a byte with the length of a block, then the block
        const std::string_view block = input.substr(1, uint8_t(input.front()));
        input.remove_prefix(block.size() + 1);
        if (!decoder.AppendBlockData(block) || !decoder.DecodeBlock()) break;
        SpdyHeaderBlock fields = decoder.result_block();
        const std::string encoded = encoder.EncodeHeaders(fields);
        if (encoded.size() > 2000) break;  // a few bytes can stand for more than we take
        if (!again.AppendBlockData(encoded) || !again.DecodeBlock()) std::abort();
        SpdyHeaderBlock same = again.result_block();
        fields.erase("cookie"), same.erase("cookie");  // whose crumbs are sorted
        if (same != fields) std::abort();
    }
    return 0;
}
