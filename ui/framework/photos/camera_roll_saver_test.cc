/*
 * Runs the saver against a scripted server and a simulated photo album, and writes down each
 * handler call as text. Comparing that text checks the order of the stages as well as their
 * results, for a good picture, a refused save, an answer that is no picture, and an empty URL.
 */
#include "ui/framework/photos/camera_roll_saver.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/photo_album.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

TEST(CameraRollSaver, ReportsEachStageThoughNobodyHoldsIt) {
    const struct {
        const char* url;
        bool isAllowed;
        const char* stages;
        size_t photos;
    } cases[] = {{"https://pictures.test/good", true, "fetch, 0, save, saved", 1},
                 {"https://pictures.test/good", false, "fetch, 0, save, refused", 0},
                 {"https://pictures.test/text", true, "fetch, -1017", 0},
                 {nullptr, true, "fetch, -1000", 0}};
    // Each case has its own world, so that photos and server answers don't carry over.
    for (auto& one : cases) {
        SimulatedWorld world;
        const std::string picture = make<UIImage>(std::make_shared<Bitmap>(2, 2))->pngRepresentation()->string();
        auto& server = ScriptedServer::install();
        server.on("https://pictures.test/good", [&](auto&) { return ServerAnswer{.body = picture}; });
        server.on("https://pictures.test/text", [](auto&) { return ServerAnswer{.body = "no picture"}; });
        PhotoAlbum::current().isAccessAllowed = one.isAllowed;

        std::string stages;
        // The fetch stage writes 0 for success and the error's code otherwise, so "fetch, -1017"
        // ends there: no save stage follows.
        const JEUCameraRollSaver::Handlers handlers{
            [&] { stages += "fetch"; }, [&](bool succeeded, auto& error) { stages += ", " + std::to_string(succeeded ? 0 : error.code()); },
            [&] { stages += ", save"; }, [&](auto&, auto& error) { stages += error ? ", refused" : ", saved"; }};
        const auto fetcher = make<VRNNetworkImageFetcher>();
        // The saver is a temporary that the test drops after this statement, so its own callbacks
        // must keep it alive. The fetcher is passed by reference and is held here until the run is
        // over.
        JEUCameraRollSaver::cameraRollSaver()->saveImageURL(one.url ? NSURL::fromString(one.url) : NSURL(), *fetcher, handlers);
        world.run(5s);
        EXPECT_EQ(stages, one.stages);
        EXPECT_EQ(PhotoAlbum::current().photos.size(), one.photos);
    }
}

}  // namespace
}  // namespace dulm
