/*
 * Asks for two pictures from a serial queue, which has no loop of its own for the fetcher's
 * answers to come through. Both handlers must be called, with a picture for the scripted address
 * and a failure for the text that is no address.
 */
#include "app/bundle_images.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

TEST(BundleImages, AnswerWhoeverAsksFromAQueue) {
    SimulatedWorld world;
    const std::string png = UIImage(std::make_shared<Bitmap>(4, 2)).pngRepresentation()->string();
    ScriptedServer::install().on("https://pictures.test/a", [png](auto&) { return ServerAnswer{.body = png}; });
    const auto images = make<BundleImages>();
    std::map<std::string, bool> came;
    Queue::serial("cards")->async([&] {
        for (const std::string url : {"https://pictures.test/a", "no address"})
            images->fetchImageURL(url, [&came, url](auto& image) { came[url] = bool(image); });
    });
    world.run(10s);
    EXPECT_EQ(came, (std::map<std::string, bool>{{"https://pictures.test/a", true}, {"no address", false}}));
}

}  // namespace
}  // namespace dulm
