/*
 * Follows one guide through creation, reuse and changes of length, reading each effect from the
 * height of a view that ends above it. The orientation metric sits in the same equation, so its
 * changes must reach the layout too.
 */
#include "ui/framework/layout/layout_guide.h"

#include <gtest/gtest.h>

#include "ui/framework/layout/constraints.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(LayoutGuide, AllOfANameChangeTogether) {
    FrameworkWorld world;
    const auto panel = world.add<UIView>(CGRect(0, 0, 200, 200)), content = make<UIView>();
    const auto footer = layoutGuideWithIdentifier(*panel, "footer", JEULayoutGuide::Bottom, 20);
    EXPECT_EQ(layoutGuideWithIdentifier(*panel, "footer", JEULayoutGuide::Top, 99), footer);
    // Nobody owns this view, so its guide dies at once; setLength must pass over the dead entry.
    layoutGuideWithIdentifier(*make<UIView>(), "footer", JEULayoutGuide::Bottom, 20);  // and is gone
    const auto gap = JEUOrientationLayoutConstant::constantWithPortraitValue(10, 4);
    addConstrainedSubviews(*panel, {content});
    addEquations(*panel, {"content.top = super.top", "content.bottom = footer.top - gap"}, {{"content", content}, {"footer", footer}},
                 {{"gap", gap}});
    const auto height = [&] {
        panel->layoutIfNeeded();
        return content->frame().height;
    };
    // 200 less the guide's 20; the gap is still 0.
    EXPECT_EQ(height(), 180);
    JEULayoutGuide::setLength(50, "footer");
    gap->updateValueForOrientation(UIInterfaceOrientationLandscapeLeft);
    // 200 less 50 and the landscape gap of 4.
    EXPECT_EQ(height(), 146);
    JEULayoutGuide::setLength(-5, "footer");
    // The length of -5 is raised to 0, which leaves 200 less 4.
    EXPECT_EQ(height(), 196);
}

}  // namespace
}  // namespace dulm
