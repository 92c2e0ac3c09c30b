/*
 * Turns a run of length-prefixed Speex frames into samples, with a decoder state that lasts from
 * one call to the next.
 */
#include "simulator/services/speex_decoder.h"

namespace dulm::services {

SpeexDecoder::~SpeexDecoder() {
    speex_decoder_destroy(decoder_);
    speex_bits_destroy(&bits_);
}

std::optional<std::vector<int16_t>> SpeexDecoder::decode(const Data& frames) {
    constexpr size_t samplesOfAFrame = samplesASecond / 50;
    std::vector<int16_t> samples;
    for (size_t at = 0; at < frames.size(); at += 1 + frames[at]) {
        // A length of zero, or one that reaches past the end, refuses the whole run.
        if (frames[at] == 0 || at + 1 + frames[at] > frames.size()) return std::nullopt;
        speex_bits_read_from(&bits_, reinterpret_cast<const char*>(frames.bytes()) + at + 1, frames[at]);
        samples.resize(samples.size() + samplesOfAFrame);
        if (speex_decode_int(decoder_, &bits_, &samples[samples.size() - samplesOfAFrame]) != 0) return std::nullopt;
    }
    return samples;
}

}  // namespace dulm::services
