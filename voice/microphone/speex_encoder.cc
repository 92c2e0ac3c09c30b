/*
 * Cleans 16-bit samples of noise and encodes them with Speex, one fixed-size frame at a time.
 * Cleaning and encoding each have a packetizer, so what is left over from one never mixes with the
 * other. Both share a single preprocessor state, and with it one estimate of the noise.
 */
#include "voice/microphone/speex_encoder.h"

#include <cstring>

#include "foundation/logging/log.h"

namespace dulm {

constexpr int widebandQuality = 5, narrowbandQuality = 8;
// Each size belongs to the quality above: 42 bytes in 20 ms are 16.8 kbit/s, and 38 are 15.2.
// Change them together.
constexpr int widebandFrameBytes = 42, narrowbandFrameBytes = 38;

static size_t prepareSpeexEncoder(void* encoder, bool isWideband) {
    int quality = isWideband ? widebandQuality : narrowbandQuality, samples = 0;
    speex_encoder_ctl(encoder, SPEEX_SET_QUALITY, &quality);
    speex_encoder_ctl(encoder, SPEEX_GET_FRAME_SIZE, &samples);
    return size_t(samples);
}

// The initialisers build on each other: the rate picks the mode, the encoder tells its frame size,
// and that sizes the preprocessor and packetizers. They run in the order the members are declared,
// so keep that order.
PNTSpeexEncoder::PNTSpeexEncoder(int64_t sampleRate)
    : sampleRate_(sampleRate),
      encoderState_(speex_encoder_init(speex_lib_get_mode(isWideband() ? SPEEX_MODEID_WB : SPEEX_MODEID_NB))),
      inputFrameSize_(prepareSpeexEncoder(encoderState_, isWideband())),
      preprocessState_(speex_preprocess_state_init(int(inputFrameSize_), int(sampleRate))),
      encodePacketizer_(2 * inputFrameSize_),
      preprocessPacketizer_(2 * inputFrameSize_) {
    // Voice activity detection is off, too, unless it is asked for; even to say so makes the library print a warning.
    for (const auto& [request, value] : {std::pair(SPEEX_PREPROCESS_SET_DENOISE, 1), {SPEEX_PREPROCESS_SET_AGC, 0}}) {
        // The library takes a pointer to a writable int, hence the copy.
        int setting = value;
        speex_preprocess_ctl(preprocessState_, request, &setting);
    }
    speex_bits_init(&speexBits_);
}

PNTSpeexEncoder::~PNTSpeexEncoder() {
    speex_bits_destroy(&speexBits_);
    speex_preprocess_state_destroy(preprocessState_);
    speex_encoder_destroy(encoderState_);
}

PNTSpeexEncoder::Frame PNTSpeexEncoder::frameOf(std::string_view bytes) const {
    // Starts as zeros, so short input is filled up with silence; longer input is cut at one frame,
    // 640 bytes for wideband.
    Frame frame(inputFrameSize_);
    std::memcpy(frame.data(), bytes.data(), std::min(bytes.size(), 2 * inputFrameSize_));
    return frame;
}

Data PNTSpeexEncoder::preprocessAudio(const Data& audio) {
    std::string clean;
    preprocessPacketizer_.processData(audio.view(), [&](std::string_view bytes) {
        Frame frame = frameOf(bytes);
        speex_preprocess_run(preprocessState_, frame.data());
        clean.append(reinterpret_cast<const char*>(frame.data()), bytes.size());
        return true;
    });
    return Data(std::move(clean));
}

void PNTSpeexEncoder::updatePreprocessor(const Data& oneFrame) {
    speex_preprocess_estimate_update(preprocessState_, frameOf(oneFrame.view()).data());
}

Data PNTSpeexEncoder::encodeAudio(const Data& audio) {
    std::string encoded;
    encodePacketizer_.processData(audio.view(), [&](std::string_view bytes) {
        encodePCM16Frame(frameOf(bytes), encoded);
        return true;
    });
    return Data(std::move(encoded));
}

void PNTSpeexEncoder::encodePCM16Frame(Frame frame, std::string& intoData) {
    speex_bits_reset(&speexBits_);
    // Works on this method's own copy of the frame. Turn the flag off for sound that went through
    // preprocessAudio, or it is cleaned twice.
    if (automaticPreprocessing) speex_preprocess_run(preprocessState_, frame.data());
    speex_encode_int(encoderState_, frame.data(), &speexBits_);
    char bytes[widebandFrameBytes];
    const int expected = isWideband() ? widebandFrameBytes : narrowbandFrameBytes;
    const int written = speex_bits_write(&speexBits_, bytes, expected);
    if (written != expected) logError("SPEEX encoder wrote only %zd bytes, expected %zd", written, expected);
    // The length goes first, so a wideband frame takes 43 bytes, and 1,280 bytes of samples become
    // 86.
    intoData += char(written);
    intoData.append(bytes, size_t(written));
}

// Drops unfinished frames and the encoder's memory of past sound, but keeps the preprocessor's
// estimate of the noise.
void PNTSpeexEncoder::reset() {
    speex_encoder_ctl(encoderState_, SPEEX_RESET_STATE, nullptr);
    encodePacketizer_.reset();
    preprocessPacketizer_.reset();
}

}  // namespace dulm
