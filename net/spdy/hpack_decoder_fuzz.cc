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
        const SpdyHeaderBlock& fields = decoder.result_block();
        const std::string encoded = encoder.EncodeHeadersUncompressed(fields);
        if (!again.AppendBlockData(encoded)) break;
        const bool good = again.DecodeBlock();
        // A value that is too long after joining is refused, as is a pseudo-header that sorts behind a regular one.
        if (good && again.result_block() != fields) std::abort();
    }
    return 0;
}
