/*
 * Checks the look-up of pictures before and after the set-up, with recorded loaders in place of
 * real ones.
 */
#include "foundation/config/search_bundle.h"

#include <gtest/gtest.h>

#include "foundation/config/testing/recorded_resource_loaders.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(SearchBundle, FindsPicturesOnceItIsSetUp) {
    SimulatedWorld world;
    EXPECT_EQ(searchImageNamed("logo.png"), nullptr);
    RecordedResourceLoaders loaders;
    setupSearchBundleLoader(loaders);
    // One entry means that one loader was made; its text shows the cache size, the bundle and both
    // prefixes in the order of the arguments.
    EXPECT_EQ(loaders.made, std::vector<std::string>{"60 Search.bundle wuk-iphone- wuk-ipad-"});
    EXPECT_EQ(loaders.sharedLoaders["Search.bundle"], searchBundleLoader());
    loaders.pictures["logo.png"] = make<Boxed<int>>(5);
    EXPECT_EQ(searchImageNamed("logo.png"), loaders.pictures["logo.png"]);
    EXPECT_EQ(searchImageNamed("other.png"), nullptr);
}

}  // namespace
}  // namespace dulm
