/*
 * Measures decoding speed against a plain append of 8 MiB as the baseline. Decode first builds a
 * delta from a fixed random seed, outside the timed loop, and then decodes it whole with a new
 * decoder each time. Both benchmarks report bytes of output text, so their rates can be compared.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "net/vcdiff/chunk.h"
#include "net/vcdiff/delta_stream_decoder.h"
#include "net/vcdiff/testing/delta_writer.h"

namespace net::vcdiff {
namespace {

constexpr size_t kTextSize = 8 << 20;

void PlainCopy(benchmark::State& state) {
    const std::string text(kTextSize, 'x');
    std::string copy;
    for (auto _ : state) {
        copy.clear();
        OutputString(copy).Append(AsBytes(text));
        benchmark::DoNotOptimize(copy.data());
    }
    state.SetBytesProcessed(int64_t(state.iterations() * text.size()));
}
BENCHMARK(PlainCopy);

// A page against its last version: copies of the given length on average, a few new words between them.
void Decode(benchmark::State& state) {
    const size_t copy_size = state.range(0);
    std::mt19937 random(1);
    const std::string dictionary(1 << 20, 'd');
    std::string delta = DeltaFileHeader('S');
    for (size_t done = 0; done < kTextSize;) {
        DeltaWindow window;
        window.source_length = dictionary.size();
        while (window.target_length < 1 << 20) {
            // For an argument of 30 the lengths run from 15 to 44. Offsets stay more than 2 *
            // copy_size before the dictionary's end, so no copy runs past it.
            window.Copy(copy_size / 2 + random() % copy_size, random() % (dictionary.size() - 2 * copy_size), 0).Add("new words");
        }
        done += window.target_length;
        delta += window.Bytes();
    }
    size_t size = 0;
    std::string text;
    OutputString output(text);
    for (auto _ : state) {
        text.clear();
        DeltaStreamDecoder decoder;
        decoder.SetAllowVcdTarget(false);
        decoder.StartDecoding(AsBytes(dictionary));
        if (!decoder.DecodePiece(AsBytes(delta), output) || !decoder.FinishDecoding()) state.SkipWithError("bad delta");
        // Windows can overshoot 1 MiB, so the size is counted here rather than taken from
        // kTextSize.
        size += text.size();
    }
    state.SetBytesProcessed(int64_t(size));
}
BENCHMARK(Decode)->Arg(30)->Arg(300);

}  // namespace
}  // namespace net::vcdiff
