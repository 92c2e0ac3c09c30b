/*
 * Builds small GIFs in memory and plays them in simulated time. Each frame carries its number in
 * its blue channel, and Player appends that number to a string when a frame is displayed. Most
 * checks then compare the string with the expected sequence.
 */
#include "platform_utils/views/animated_gif_image_view.h"

#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/ui/window.h"

namespace dulm {
namespace {

/// One pixel, whose blue is the number of the frame. Delays are hundredths of a second; a negative one is left out.
Data gif(const std::vector<int>& delays, int loops) {
    std::string hex = lowercaseHex("GIF89a") + "01000100000000";
    hex += "21ff0b" + lowercaseHex("NETSCAPE2.0") + format("0301%02x0000", loops);
    for (size_t frame = 0; frame < delays.size(); ++frame) {
        // Two hex digits hold the delay, so it must stay within 255.
        if (delays[frame] >= 0) hex += format("21f90400%02x000000", delays[frame]);
        hex += format(
            "2c000000000100010080"
            "0000%02x000000"
            "0202440100",
            frame);
    }
    return Data(*bytesFromHex(hex + "3b"));
}

struct Player : VRNAnimatedGIFImageView {
    std::string shown;
    int frame() const { return int(layer()->contents()->bitmap()->at(0, 0) & 0xff); }
    // The first frame is shown without this hook, so a film's digits begin with 1. A '?' stands
    // for a frame that gave no image.
    void didDisplayFrame(const std::shared_ptr<UIImage>& image) override { shown += image ? char('0' + frame()) : '?'; }
};

struct AnimatedImages : testing::Test {
    // Declared first, so the world is destroyed after the window and the player.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<Player> player = make<Player>();

    void play(const Data& data) {
        window->addSubview(player);
        player->setImage(VRNAnimatedImage::imageWithData(data));
    }
};

TEST_F(AnimatedImages, KnowTheirDelaysAndScale) {
    NSKeyedUnarchiver::setClass("VRNAnimatedImage", VRNAnimatedImage::imageWithCoder);
    const std::string path = NSFileManager::defaultManager().temporaryFolder() + "/wait@2x~ipad.gif";
    ASSERT_TRUE(NSFileManager::defaultManager().write(gif({0, 1, 2, -1}, 3), path));
    const auto archive = NSKeyedArchiver::archivedData(VRNAnimatedImage::imageWithContentsOfFile(path));
    const auto image = NSKeyedUnarchiver::unarchivedObject(*archive)->object<VRNAnimatedImage>();
    EXPECT_EQ(std::tuple(image->frameCount(), image->loopCount(), image->scale()), std::tuple(4u, 3u, 2.0));
    // Delays of 0 and 1 and an absent delay all come out as 0.1 seconds; 2 hundredths stay 0.02.
    for (size_t frame = 0; frame < 4; ++frame) EXPECT_DOUBLE_EQ(image->durationForFrameAtIndex(frame), frame == 2 ? 0.02 : 0.1);
    EXPECT_FALSE(VRNAnimatedImage::imageWithContentsOfFile(path + "x"));
}

TEST_F(AnimatedImages, PlayTheirLoopsAndLeaveTheLastFrame) {
    play(gif({10, 0, -1}, 2));
    player->setImage(player->image());
    world.run(5s);
    EXPECT_EQ(player->shown, "12012");
    EXPECT_FALSE(player->isAnimating());
    EXPECT_EQ(player->frame(), 2);
    player->stopAnimating();
    EXPECT_EQ(player->frame(), 0);

    play(gif({10}, 0));
    EXPECT_FALSE(player->isAnimatedImage() || player->isAnimating());
}

TEST_F(AnimatedImages, SkipWhatTheyMissedButStillEndInTime) {
    for (const int loops : {0, 2}) {
        play(gif({100, 100, 100}, loops));
        // Removal pauses the link but does not move the due times. After 7.5 seconds the walk goes
        // 1, 2, 0, 1, 2, 0, 1: endless play lands on 1, while two loops end at the second 2.
        player->removeFromSuperview();
        player->shown.clear();
        world.run(7500ms);
        window->addSubview(player);
        world.run(100ms);
        EXPECT_EQ(player->shown, loops ? "2" : "1");
        EXPECT_EQ(player->isAnimating(), loops == 0);
    }
}

TEST_F(AnimatedImages, GoOnWhereTheyStoodAfterTheBackground) {
    play(gif({100, 100, 100}, 0));
    world.run(1500ms);
    UIApplication::sharedApplication().enterBackground();
    world.run(10s);
    // Frame 1 had half a second left when the pause began. So 400 ms after the return nothing has
    // changed, and 200 ms later frame 2 appears.
    UIApplication::sharedApplication().enterForeground();
    world.run(400ms);
    EXPECT_EQ(player->shown, "1");
    world.run(200ms);
    EXPECT_EQ(player->shown, "12");

    player->removeFromSuperview();
    // The temporary with the last strong reference dies in this statement, so neither the link nor
    // the observers may own the player.
    const std::weak_ptr gone = std::exchange(player, nullptr);
    EXPECT_TRUE(gone.expired());
}

TEST_F(AnimatedImages, ThatAreDamagedAnywhereNeitherCrashNorHang) {
    RecordedLog::install();
    const std::string whole = gif({2, 2, 2}, 0).string();
    for (size_t at = 10; at < whole.size(); ++at) {
        // Each position is tried twice: with the data cut off there, and with that byte replaced.
        for (const std::string& bytes : {whole.substr(0, at), whole.substr(0, at) + '\x07' + whole.substr(at + 1)}) {
            play(Data(bytes));
            world.run(100ms);
        }
    }
    EXPECT_NE(player->shown.find('?'), std::string::npos);
}

}  // namespace
}  // namespace dulm
