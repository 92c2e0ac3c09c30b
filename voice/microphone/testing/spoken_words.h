#pragma once
#include <numbers>

#include "platform/audio/microphone.h"

namespace dulm {

/// Something like speech: syllables, four a second, after a moment of quiet and with silence behind them.
inline Microphone::Sound spokenWords(double secondsOfSpeech, double secondsBefore = 0.3, double loudness = 8000,
                                     double sampleRate = 16000) {
    constexpr double pitch = 300, syllablesASecond = 4;
    Microphone::Sound sound{sampleRate, std::vector<int16_t>(size_t((secondsBefore + secondsOfSpeech) * sampleRate))};
    for (auto i = size_t(secondsBefore * sampleRate); i < sound.samples.size(); ++i) {
        const double time = double(i) / sampleRate - secondsBefore;
        const double swell = std::sin(std::numbers::pi * syllablesASecond * time);
        sound.samples[i] = int16_t(loudness * swell * swell * std::sin(2 * std::numbers::pi * pitch * time));
    }
    return sound;
}

inline Data dataOfSamples(const std::vector<int16_t>& samples) { return {samples.data(), samples.size() * sizeof samples[0]}; }

}  // namespace dulm
