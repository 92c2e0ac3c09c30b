/*
 * Feeds the WebP client by hand and writes down what the client behind it hears, as one string
 * such as "image/tiff data end". Decoding is posted to the test's own message loop, so a complete
 * picture stays undecoded until world.run, and a test can drop its load before that. All loads of
 * one world come from one factory and so share one limit.
 */
#include "net/loader/clients/webp_network_client.h"

#include <gtest/gtest.h>

#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/webp/testing/lossy_writer.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

struct Listener : YKDForwardingNetworkClient {
    std::string heard;
    void didReceiveResponse(const std::shared_ptr<dulm::NSURLResponse>& response) override { heard += response->MIMEType + " "; }
    void didLoadData(const dulm::Data&) override { heard += "data "; }
    void didFinishLoading() override { heard += "end"; }
    void didFailWithNSErrorCode(int64_t, int net_error) override { heard += NetErrorShortName(net_error); }
};

struct PicturesWorld : dulm::SimulatedWorld {
    PicturesWorld() {
        StatisticsRecorder::Initialize();
        loop.Attach();
        factory = std::make_unique<WebPNetworkClientFactory>(GetCurrentThreadTaskRunner());
    }
    std::shared_ptr<YKDNetworkClientProtocol> Begin(const std::shared_ptr<Listener>& listener) {
        auto client = factory->clientHandlingAnyRequest();
        client->setUnderlyingClient(listener);
        // A plain response, not an HTTP one, and of unknown length, so PictureCame takes its
        // branch without header fields.
        client->didReceiveResponse(dulm::make<dulm::NSURLResponse>(dulm::NSURL::fromString("https://a.test/"), "image/webp", -1));
        return client;
    }
    MessageLoop loop;
    std::unique_ptr<WebPNetworkClientFactory> factory;
    std::mt19937 random{1};
    const dulm::Data picture{webp::WrapLossyInRiff(webp::WriteLossy({.width = 64, .height = 64, .detail = 0}, random), "")};
};

TEST(WebPNetworkClient, DecodesNothingForALoadThatIsOver) {
    PicturesWorld world;
    const auto listener = std::make_shared<Listener>(), leaver = std::make_shared<Listener>();
    const auto client = world.Begin(listener);
    auto left = world.Begin(leaver);
    for (auto& one : {client, left}) {
        one->didLoadData(world.picture);
        one->didFinishLoading();
    }
    // Drops the last owner: the client's file goes with it, and the queued task finds nothing to
    // decode.
    left = nullptr;
    world.run(std::chrono::seconds(1));
    EXPECT_EQ(listener->heard, "image/tiff data end");
    EXPECT_EQ(leaver->heard, "");
    // One sample, though decoding was posted for two pictures.
    EXPECT_EQ(RecordedSamples("WebP.DecodedImageFormat"), (CountsByBucket{{webp_transcode::kTiff, 1}}));
}

TEST(WebPNetworkClient, KeepsOnlySoMuchAtTheCostOfTheLargest) {
    PicturesWorld world;
    const auto small = std::make_shared<Listener>(), endless = std::make_shared<Listener>(), long_one = std::make_shared<Listener>();
    const auto first = world.Begin(small), second = world.Begin(endless), third = world.Begin(long_one);
    const dulm::Data megabyte(std::string(1 << 20, 'x'));
    for (int i = 0; i < 30; ++i) third->didLoadData(megabyte);
    // With the 30 MiB above, the 35th megabyte makes 65 and passes the limit of 64. This load is
    // then the largest and fails, and the 65 pieces that follow are ignored.
    for (int i = 0; i < 100; ++i) second->didLoadData(megabyte);
    EXPECT_EQ(endless->heard, "ERR_CONTENT_DECODING_FAILED");
    second->didFinishLoading();
    first->didLoadData(world.picture);
    first->didFinishLoading();
    world.run(std::chrono::seconds(1));
    EXPECT_EQ(endless->heard, "ERR_CONTENT_DECODING_FAILED");
    EXPECT_EQ(small->heard, "image/tiff data end");
    // Smaller than the one refused, so it is still held back, waiting for its end.
    EXPECT_EQ(long_one->heard, "");
}

}  // namespace
}  // namespace net
