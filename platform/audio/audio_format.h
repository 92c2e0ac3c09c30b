#pragma once
#include <cstdint>

namespace dulm {

using OSStatus = int32_t;  // 0: it worked
inline constexpr OSStatus noErr = 0;
inline constexpr OSStatus kAudio_ParamError = -50;

constexpr uint32_t fourCharacterCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8 | uint8_t(text[3]);
}

inline constexpr uint32_t kAudioFormatLinearPCM = fourCharacterCode("lpcm");
inline constexpr uint32_t kAudioFormatFlagIsSignedInteger = 4, kAudioFormatFlagIsPacked = 8;

/// How sound lies in bytes. Where packets differ in size, or in how many frames they hold, that field is 0.
struct AudioStreamBasicDescription {
    double sampleRate = 0;
    uint32_t formatID = 0, formatFlags = 0;
    uint32_t bytesPerPacket = 0, framesPerPacket = 0, bytesPerFrame = 0, channelsPerFrame = 0, bitsPerChannel = 0;
    friend bool operator==(const AudioStreamBasicDescription&, const AudioStreamBasicDescription&) = default;

    /// Samples of 16 bits, one behind the other.
    static AudioStreamBasicDescription linear16(double sampleRate, uint32_t channels = 1) {
        const uint32_t frame = 2 * channels;
        return {sampleRate, kAudioFormatLinearPCM, kAudioFormatFlagIsSignedInteger | kAudioFormatFlagIsPacked, frame, 1, frame, channels,
                16};
    }
};

}  // namespace dulm
