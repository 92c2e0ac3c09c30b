#pragma once
#include <speex/speex.h>

#include <optional>
#include <vector>

#include "platform/base/data.h"

namespace dulm::services {

/// Unpacks wideband speech: 20 ms to a frame, each behind a byte that holds its length.
class SpeexDecoder {
public:
    static constexpr int samplesASecond = 16'000;
    SpeexDecoder() { speex_bits_init(&bits_); }
    ~SpeexDecoder();
    SpeexDecoder(const SpeexDecoder&) = delete;
    std::optional<std::vector<int16_t>> decode(const Data& frames);  // none: that is no such speech

private:
    SpeexBits bits_;
    void* const decoder_ = speex_decoder_init(speex_lib_get_mode(SPEEX_MODEID_WB));
};

}  // namespace dulm::services
