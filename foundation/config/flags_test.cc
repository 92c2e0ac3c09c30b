#include "foundation/config/flags.h"

#include <gmock/gmock.h>

#include "foundation/config/testing/config_folder.h"

namespace dulm {
namespace {

using ::testing::ElementsAre;

TEST(Flags, FollowTheirFileWhereItFits) {
    SimulatedWorld world;
    ConfigFolder resources;
    resources.add("Flags.plist", {{"isVebuxoReportingEnabled", true},
                                  {"nobodysFlag", 1},
                                  {"clientName", Array{1}},
                                  {"locationIsFreshAge", 60},
                                  {"wqtOverrides", Dictionary{{"A", "B"}}},
                                  {"analyticsEventsForBVK", Array{"One"}}});
    auto& flags = BXRFlags::flags();
    EXPECT_TRUE(flags.isVebuxoReportingEnabled());
    EXPECT_EQ(flags.clientName(), "radararizureror");
    EXPECT_EQ(flags.locationIsFreshAge(), 60);
    EXPECT_EQ(flags.wqtOverrides(), (Dictionary{{"A", "B"}}));
    EXPECT_THAT(flags.analyticsEventsForBVK(), ElementsAre("One"));
    EXPECT_TRUE(flags.ignoreUnknownTessalineDevices());
}

}  // namespace
}  // namespace dulm
