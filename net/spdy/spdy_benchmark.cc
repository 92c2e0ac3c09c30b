/*
 * Times header coding, frame writing and frame reading against a bare memory copy. One fixed
 * response of eight headers feeds the copy, the HPACK and the frame-writing figures, while the
 * Huffman and download figures make their own input. Each function prepares its input, coders and
 * framers before the timed loop, so that the loop body alone is measured, and then reports bytes
 * per second. The header figures count uncompressed bytes, which puts them on one scale with the
 * copy.
 */
#include <benchmark/benchmark.h>

#include <cstring>

#include "net/spdy/hpack_constants.h"
#include "net/spdy/hpack_decoder.h"
#include "net/spdy/hpack_encoder.h"
#include "net/spdy/testing/call_log.h"

namespace net {
namespace {

// Built once, on the first call, and handed out by reference, so later calls make no new block.
const SpdyHeaderBlock& Response() {
    static const SpdyHeaderBlock block{{":status", "200"},
                                       {"cache-control", "private, max-age=0"},
                                       {"content-length", "48213"},
                                       {"content-type", "application/json; charset=utf-8"},
                                       {"date", "Mon, 21 Oct 2013 20:13:21 GMT"},
                                       {"etag", "\"5f3c-4e9b1d2c7a680\""},
                                       {"server", "example/1.2.3"},
                                       {"set-cookie", "session=ASDJKHQKBZXOQWEOPIUAXQWEOIU; max-age=3600; path=/; secure"}};
    return block;
}

class Nothing : public FrameTextVisitor {
public:
    using FrameTextVisitor::FrameTextVisitor;
    void OnDataFrameStart(SpdyStreamId, size_t, bool) override {}
    void OnDataPayload(SpdyStreamId, std::string_view data, bool) override { benchmark::DoNotOptimize(data.data()); }
    bool OnHeaderBlockData(SpdyStreamId, std::string_view data) override {
        benchmark::DoNotOptimize(data.data());
        // False would make the framer stop with CONTROL_PAYLOAD_TOO_LARGE.
        return true;
    }
    void OnHeadersFrame(SpdyStreamId, bool, uint8_t, SpdyStreamId, bool, bool, bool) override {}
};

/// What every other figure is compared with.
void PlainCopy(benchmark::State& state) {
    const std::string from = SpdyFramer::SerializeHeaderBlockWithoutCompression(SPDY3, Response());
    std::string to(from.size(), 0);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size());
        benchmark::DoNotOptimize(to.data());
        // Makes the compiler treat the copied bytes as read, so that no round of the copy is
        // dropped as useless.
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(int64_t(state.iterations() * from.size()));
}
BENCHMARK(PlainCopy);

/// Each block comes with new values, as after a change of everything, or is a row of table indices. Bytes are those of
/// the decoded fields.
void HpackDecode(benchmark::State& state) {
    HpackEncoder encoder(SharedHpackHuffmanTable());
    HpackDecoder decoder(SharedHpackHuffmanTable());
    // The encoder keeps its table between the calls, so the second block can name by index what
    // the first one spelled out.
    const std::string first = encoder.EncodeHeaders(Response()), repeated = encoder.EncodeHeaders(Response());
    const std::string& block = state.range(0) ? repeated : first;
    // The indices in the repeated block point at table entries that the first block creates, so
    // the decoder has to see that one before the loop.
    decoder.AppendBlockData(first);
    decoder.DecodeBlock();
    for (auto _ : state) {
        if (!decoder.AppendBlockData(block) || !decoder.DecodeBlock()) state.SkipWithError("bad block");
    }
    state.SetBytesProcessed(int64_t(state.iterations() * SpdyFramer::GetSerializedLength(SPDY3, Response())));
}
BENCHMARK(HpackDecode)->ArgName("indexed")->Arg(0)->Arg(1);

// Leaves out the rest of HPACK: the text is coded once before the loop, and the rate counts
// characters of the text, not coded bytes.
void HuffmanDecode(benchmark::State& state) {
    const std::string text = "session=ASDJKHQKBZXOQWEOPIUAXQWEOIU; max-age=3600; path=/; secure; domain=www.example.com";
    HpackOutputStream output;
    SharedHpackHuffmanTable().Encode(text, &output);
    const std::string coded = output.Take();
    std::string decoded;
    for (auto _ : state) benchmark::DoNotOptimize(SharedHpackHuffmanTable().Decode(coded, text.size(), &decoded));
    state.SetBytesProcessed(int64_t(state.iterations() * text.size()));
}
BENCHMARK(HuffmanDecode);

void WriteHeaders(benchmark::State& state) {
    SpdyFramer framer(SpdyMajorVersion(state.range(0)));
    SpdyHeadersRecord record;
    record.stream_id = 1;
    record.header_block = Response();
    for (auto _ : state) benchmark::DoNotOptimize(framer.SerializeHeaders(record).data());
    // The SPDY/3 size of the headers is used for both versions, so the two rates compare even
    // though the written frames differ.
    state.SetBytesProcessed(int64_t(state.iterations() * SpdyFramer::GetSerializedLength(SPDY3, Response())));
}
BENCHMARK(WriteHeaders)->ArgName("version")->Arg(SPDY3)->Arg(HTTP2);

/// A download in reads of 8 kB, as a session makes them.
void ReadData(benchmark::State& state) {
    SpdyFramer framer(HTTP2);
    Nothing visitor(&framer);
    SpdyDataRecord record;
    record.stream_id = 1;
    record.data = std::string(size_t(state.range(0)), 'x');
    // Whole frames are added up to the first total of at least 1,048,576 bytes. Each round of the
    // loop thus ends on a frame boundary, and the next can start with the same framer.
    std::string frames;
    while (frames.size() < 1 << 20) frames += framer.SerializeData(record).bytes();
    for (auto _ : state) {
        // substr cuts the last read short. A payload of 16384 bytes with its header spans at least
        // three reads, while one read holds dozens of the 100-byte frames.
        for (size_t at = 0; at < frames.size(); at += 8192) framer.ProcessInput(std::string_view(frames).substr(at, 8192));
    }
    state.SetBytesProcessed(int64_t(state.iterations() * frames.size()));
}
BENCHMARK(ReadData)->ArgName("frame")->Arg(100)->Arg(16384);

}  // namespace
}  // namespace net
