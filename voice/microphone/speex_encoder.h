#pragma once
#include <speex/speex.h>
#include <speex/speex_preprocess.h>

#include "platform/base/value.h"
#include "voice/microphone/data_packetizer.h"

namespace dulm {

/// Takes the noise out of speech, and packs it for the speech service: 20 ms to a frame, each behind a byte that holds its length. What
/// doesn't fill a frame waits for the next call. One thread at a time.
///
///     16,000 Hz      wideband      320 samples → 1 + 42 bytes
///     else           narrowband    160 samples → 1 + 38 bytes
class PNTSpeexEncoder : public NSObject {
public:
    explicit PNTSpeexEncoder(int64_t sampleRate);
    ~PNTSpeexEncoder() override;

    bool automaticPreprocessing = true;  // whether encoding takes the noise out, too
    bool isWideband() const { return sampleRate_ == 16'000; }
    size_t inputFrameSize() const { return inputFrameSize_; }  // samples

    Data preprocessAudio(const Data& audio);        // samples of 16 bits, in and out
    void updatePreprocessor(const Data& oneFrame);  // with what is noise
    Data encodeAudio(const Data& audio);
    void reset();

private:
    using Frame = std::vector<spx_int16_t>;
    Frame frameOf(std::string_view bytes) const;
    void encodePCM16Frame(Frame frame, std::string& intoData);

    const int64_t sampleRate_;
    void* const encoderState_;
    const size_t inputFrameSize_;
    SpeexPreprocessState* const preprocessState_;
    SpeexBits speexBits_;
    PNTDataPacketizer encodePacketizer_, preprocessPacketizer_;
};

}  // namespace dulm
