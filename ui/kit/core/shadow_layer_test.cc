/*
 * Checks how a layer's shadows follow its elevation and its shape. The metrics are compared with
 * fixed numbers, while the fixture's tests drive a whole layer in a simulated world, where run()
 * lets a chosen time pass and an animation can be read half way. Layout is asked for by hand,
 * because the shadow paths come from it.
 */
#include "ui/kit/core/shadow_layer.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(ShadowMetrics, GrowWithTheElevation) {
    const double expected[][4] = {
        {1, 0.8858, 0.6653, 1.1918}, {2, 1.7754, 1.3322, 2.4230}, {8, 7.1127, 5.3337, 9.8101}, {24, 21.3454, 16.0044, 29.5090}};
    for (auto& [elevation, top, bottom, offset] : expected) {
        const auto metrics = NRVShadowMetrics::metricsWithElevation(elevation);
        EXPECT_NEAR(metrics.topShadowRadius, top, 5e-5);
        EXPECT_NEAR(metrics.bottomShadowRadius, bottom, 5e-5);
        EXPECT_NEAR(metrics.bottomShadowOffset.height, offset, 5e-5);
    }
    // The difference is 1.19185, which agrees with the offset in the table for elevation 1.
    EXPECT_EQ(NRVShadowMetrics::keyShadowYOff(1), 1.23117995262146 - 0.039329998195171356);
    EXPECT_EQ(NRVShadowMetrics::metricsWithElevation(-3), NRVShadowMetrics());
}

struct ShadowLayer : testing::Test {
    SimulatedWorld world;
    const std::shared_ptr<NRVShadowLayer> layer = make<NRVShadowLayer>();
    double shownRadius() const { return layer->topShadow()->presentationLayer()->shadowRadius(); }
};

TEST_F(ShadowLayer, RisesFromWhatShows) {
    // This short change and the second after it leave the shadow settled at elevation 0, so that
    // the rise below starts from nothing.
    layer->setElevation(0, 0.001);
    world.run(1s);
    layer->setElevation(24, 1);
    // The layer itself holds the goal at once; its presentation layer is still on the way there.
    const double full = layer->topShadow()->shadowRadius();
    EXPECT_NEAR(full, 21.3454, 1e-4);
    world.run(500ms);
    EXPECT_NEAR(shownRadius(), full / 2, 1e-6);
    layer->setElevation(0, 1);  // turned back half way
    EXPECT_NEAR(shownRadius(), full / 2, 1e-6);
    // The way down began at 21.3454 / 2, about 10.67, so half of its second leaves about 5.34, a
    // quarter of the full radius.
    world.run(500ms);
    EXPECT_NEAR(shownRadius(), full / 4, 1e-6);
}

TEST_F(ShadowLayer, FollowsTheShape) {
    auto heightOf = [](const std::optional<UIBezierPath>& path) { return path ? path->steps().at(2).to.y : 0; };
    layer->setBounds({0, 0, 40, 20});
    layer->layoutIfNeeded();
    EXPECT_EQ(heightOf(layer->bottomShadow()->shadowPath()), 20);
    layer->setBounds({5, 5, 40, 20});  // only scrolled
    EXPECT_TRUE(layer->bottomShadow()->shadowPath());
    // A new size drops the path until the next layout, while the new origin above left it in
    // place.
    layer->setBounds({0, 0, 40, 30});
    EXPECT_FALSE(layer->bottomShadow()->shadowPath());
    layer->layoutIfNeeded();
    EXPECT_EQ(heightOf(layer->bottomShadow()->shadowPath()), 30);

    // The spread is the larger radius plus the offset: 21.345 + 0 sideways and 21.345 + 29.509 =
    // 50.854 downwards.
    const CGSize spread = layer->shadowSpreadForElevation(24);
    EXPECT_NEAR(spread.width, 21.345, 1e-3);
    EXPECT_NEAR(spread.height, 50.854, 1e-3);
    EXPECT_NEAR(layer->topShadow()->mask()->bounds().width, 40 + 4 * spread.width, 1e-9);

    layer->setShadowMaskEnabled(false);
    EXPECT_TRUE(layer->topShadow()->mask());
    layer->setApplyShadowMask(false);
    EXPECT_FALSE(layer->topShadow()->mask());
    layer->setApplyShadowMask(true);
    EXPECT_TRUE(layer->topShadow()->mask());
}

TEST_F(ShadowLayer, DoesNotShowThroughATranslucentSurface) {
    layer->setBounds({0, 0, 40, 40});
    layer->setElevation(8);
    layer->layoutIfNeeded();
    world.run(1s);
    CGContext context({60, 60});
    layer->renderInContext(context);
    const auto picture = context.image()->bitmap();
    // The first point is inside the 40 x 40 layer, which was given no colour that could hide a
    // shadow; the second is 3 below its lower edge.
    EXPECT_EQ(picture->at(20, 30), 0U);
    EXPECT_NE(picture->at(20, 43), 0U);
}

struct OwnShadow : BWLShadow {
    NRVShadowMetrics shadowMetricsWithElevation(double elevation) const override {
        return {.bottomShadowRadius = elevation, .bottomShadowOffset = {elevation, 0}, .bottomShadowOpacity = 1};
    }
};

TEST_F(ShadowLayer, MayHaveAnotherDesign) {
    const auto own = make<OwnShadow>();
    own->setElevation(3);
    EXPECT_EQ(own->bottomShadow()->shadowOffset(), (CGSize{3, 0}));
    // The same sum with these metrics: 24 + 24 sideways, 24 + 0 downwards.
    EXPECT_EQ(own->shadowSpreadForElevation(24), (CGSize{48, 24}));
}

}  // namespace
}  // namespace dulm
