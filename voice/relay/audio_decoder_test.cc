#include "voice/relay/audio_decoder.h"

#include <gtest/gtest.h>

#include <cmath>

#include "simulator/watch/apps/sound.h"

namespace dulm {
namespace {

constexpr size_t delay = 73;

/// How far the sound stands above what the codec has added to it, in decibels.
double fidelityOf(const std::vector<int16_t>& sound) {
    const Data decoded = uncompressData(watch::SoundEncoder().encode(sound));
    double signal = 0, noise = 0;
    for (size_t at = delay; at < sound.size(); ++at) {
        const int heard = int16_t(decoded[2 * at] | decoded[2 * at + 1] << 8);
        signal += std::pow(sound[at - delay], 2);
        noise += std::pow(heard - sound[at - delay], 2);
    }
    return 10 * std::log10(signal / noise);
}

TEST(WatchAudio, GivesBackTonesOfEveryBandFromQuietToFull) {
    for (double hertz = 150; hertz < 4000; hertz += 225)
        for (const double loudness : {0.01, 0.2, 1.0})
            EXPECT_GT(fidelityOf(watch::tone(hertz, loudness, 2048)), 18) << hertz << " " << loudness;
}

// Whoever differs from the watch by one bit of the allocation reads only noise from there on.
TEST(WatchAudio, SharesOutTheBitsAsTheWatchDoes) {
    for (int mixture = 0; mixture < 3 * 3 * 3 * 3 * 3 * 3; ++mixture) {
        std::vector<int16_t> sound(1024);
        for (int band = 0, rest = mixture; band < 8; ++band, rest /= 3) {
            const double loudness = 0.12 / std::pow(1 + mixture % 7, (rest + band * mixture / 5) % 3 * 2);
            const auto part = watch::tone(230 + 500 * band, loudness, sound.size());
            for (size_t at = 0; at < sound.size(); ++at) sound[at] = int16_t(sound[at] + part[at]);
        }
        ASSERT_GT(fidelityOf(sound), 6) << mixture;
    }
}

// With equal scale factors of 15 the bands have 4, 3, 3, 3, 3, 3, 3 and 2 bits, of 0 three each; the middle level of each is silence.
TEST(WatchAudio, ReadsFramesThatWereMadeByHand) {
    const std::pair<char, std::string> cases[] = {{'\xff', "\x76\xdb\x6d"}, {'\x00', "\x6d\xb6\xdb"}};
    for (const auto& [scaleFactors, middleLevels] : cases) {
        std::string frame(4, scaleFactors);
        for (int block = 0; block < 32; ++block) frame += middleLevels;
        EXPECT_EQ(uncompressData(Data(frame)), Data(std::string(512, '\0')));
    }
}

TEST(WatchAudio, TakesWholeFramesAndRemembersNothingOfTheLastMessage) {
    const Data loud(std::string(250, '\xff'));
    EXPECT_TRUE(uncompressData(loud.subdata(0, 99)).empty());
    const Data two = uncompressData(loud);
    EXPECT_EQ(two.size(), 1024U);
    EXPECT_EQ(uncompressData(loud.subdata(0, 100)), two.subdata(0, 512));
    EXPECT_NE(two.subdata(512), two.subdata(0, 512));
}

}  // namespace
}  // namespace dulm
