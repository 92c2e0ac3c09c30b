/*
 * Checks the drawn screen pixel by pixel, and also which parts of it were drawn again. The Drawing
 * fixture shows a white window in a simulated world, and its at() takes a new picture for each
 * look, so a test can change a view and look again at once. The last test makes random changes to
 * a tree of views and compares the updated screen with a complete new drawing.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/window.h"

namespace dulm {

const UIColor red = UIColor::colorWithRed(1, 0, 0), green = UIColor::colorWithRed(0, 1, 0), blue = UIColor::colorWithRed(0, 0, 1);

struct Drawing : testing::Test {
    Drawing() {
        window->setBackgroundColor(UIColor::whiteColor());
        window->makeKeyAndVisible();
    }
    // Without a parent the view goes straight into the window, so its frame is in screen points.
    std::shared_ptr<UIView> add(const CGRect& frame, const UIColor& color, const std::shared_ptr<UIView>& into = nullptr) {
        auto view = make<UIView>(frame);
        view->setBackgroundColor(color);
        (into ? into : window)->addSubview(view);
        return view;
    }
    /// The middle of the pixels at that point of the screen, without its alpha.
    uint32_t at(double x, double y) {
        // Places are given in points and the bitmap has two pixels for each, hence the doubling.
        const auto image = UIScreen::mainScreen().picture();
        return image->bitmap()->at(int(x * 2), int(y * 2)) & 0xffffff;
    }
    // Declared before the window, so it is set up first and torn down last.
    SimulatedWorld world;
    std::shared_ptr<UIWindow> window = make<UIWindow>();
};

TEST_F(Drawing, FadesAViewAsAWhole) {
    auto outer = add({0, 0, 100, 100}, blue);
    add({50, 50, 100, 100}, red, outer);
    outer->setAlpha(0.5);
    // Half of blue over white: red and green fall to 0x7f, blue stays full.
    EXPECT_EQ(at(20, 20), 0x7f7fffu);
    // The red view reaches from 50 to 150. At 70 it covers the blue, at 120 it lies outside its
    // parent; both look alike only if the two are merged before they fade.
    EXPECT_EQ(at(70, 70), at(120, 120));  // no blue behind the red
    outer->setClipsToBounds(true);
    EXPECT_EQ(at(120, 120), 0xffffffu);
}

TEST_F(Drawing, PutsWhatLiesHigherInFront) {
    auto first = add({0, 0, 50, 50}, red);
    add({0, 0, 50, 50}, green);
    EXPECT_EQ(at(10, 10), 0x00ff00u);
    // A higher z position beats the order in which the siblings were added.
    first->layer()->setZPosition(1);
    EXPECT_EQ(at(10, 10), 0xff0000u);
}

TEST_F(Drawing, ShowsLayersThroughTheirMasks) {
    auto view = add({0, 0, 100, 100}, red);
    auto ring = make<CAShapeLayer>();
    ring->setFrame({0, 0, 100, 100});
    UIBezierPath path = UIBezierPath::bezierPathWithRect({0, 0, 100, 100});
    path.append(UIBezierPath::bezierPathWithRect({25, 25, 50, 50}));
    ring->setPath(path);
    // The inner square from 25 to 75 is enclosed twice, so by this rule it is a hole, and the
    // white window shows at 50.
    ring->setUsesEvenOddFillRule(true);
    view->layer()->setMask(ring);
    EXPECT_EQ(at(10, 10), 0xff0000u);
    EXPECT_EQ(at(50, 50), 0xffffffu);
    // A mask of half alpha lets half the red through; over white that leaves blue at 0x7f. The
    // hole must stay a hole.
    ring->setFillColor(UIColor::colorWithWhite(0, 0.5));  // now it takes more than an outline
    world.run(1s);
    EXPECT_NEAR(at(10, 10) & 0xff, 0x7f, 1);
    EXPECT_EQ(at(50, 50), 0xffffffu);
}

TEST_F(Drawing, ThrowsShadowsOfAPath) {
    auto view = make<UIView>(CGRect(100, 100, 100, 100));
    window->addSubview(view);
    view->layer()->setShadowPath(UIBezierPath::bezierPathWithRect(view->bounds()));
    // The view covers 100 to 200 downwards, so its shadow covers 150 to 250. The view has no
    // colour of its own, which leaves the shadow visible at 200.
    view->layer()->setShadowOffset({0, 50});
    view->layer()->setShadowRadius(5);
    EXPECT_EQ(at(150, 200), 0xffffffu);
    view->layer()->setShadowOpacity(0.5);
    EXPECT_NEAR(at(150, 200) & 0xff, 0x7f, 2);
    EXPECT_EQ(at(150, 120), 0xffffffu);         // only where the shadow falls
    // The blur halves the shadow's 0.5 at its edge: a quarter of black over white is about 0xbf.
    EXPECT_NEAR(at(150, 250) & 0xff, 0xbf, 4);  // half as dark at its edge
}

TEST_F(Drawing, CutsPicturesAsTheyAreAsked) {
    // Red above green, 20 by 40, so that stretching, fitting and cutting each give another colour
    // at the points looked at.
    CGContext sheet({20, 40});
    sheet.fill(CGRect(0, 0, 20, 20), red);
    sheet.fill(CGRect(0, 20, 20, 20), green);
    auto view = make<UIImageView>(CGRect(0, 0, 100, 40));
    view->setImage(sheet.image());
    window->addSubview(view);
    EXPECT_EQ(at(90, 5), 0xff0000u);
    // The sheet is as high as the view and keeps its width of 20, so it fills 40 to 60 across and
    // leaves 30 white.
    view->setContentMode(UIViewContentModeScaleAspectFit);
    EXPECT_EQ(at(30, 5), 0xffffffu);
    EXPECT_EQ(at(50, 35), 0x00ff00u);
    // Only the lower, green half is taken, so green now shows near the top as well.
    view->layer()->setContentsRect({0, 0.5, 1, 0.5});
    EXPECT_EQ(at(50, 5), 0x00ff00u);
    // A template gives only its shape; the colour comes from the tint.
    view->setImage(sheet.image()->imageWithRenderingMode(UIImageRenderingModeAlwaysTemplate));
    view->setTintColor(blue);
    EXPECT_EQ(at(50, 5), 0x0000ffu);
}

TEST_F(Drawing, DrawsOnlyWhatHasChanged) {
    using Parts = std::vector<CGRect>;
    UIScreen& screen = UIScreen::mainScreen();
    auto view = add({10, 10, 20, 20}, red), other = add({200, 200, 20, 20}, green);
    // The first drawing covers the whole screen. The second finds nothing to do, which is the
    // ground for the checks that follow.
    EXPECT_EQ(screen.draw(), Parts{screen.bounds()});
    EXPECT_EQ(screen.draw(), Parts());
    view->setBackgroundColor(blue);
    EXPECT_EQ(screen.draw(), Parts{view->frame()});
    view->setFrame({100, 10, 20, 20});
    // A move spoils two places: the one left behind and the new one.
    EXPECT_EQ(screen.draw(), (Parts{{10, 10, 20, 20}, {100, 10, 20, 20}}));
    other->removeFromSuperview();
    EXPECT_EQ(screen.draw(), (Parts{{200, 200, 20, 20}}));
    UIView::animateWithDuration(1, [&] { view->setAlpha(0.5); });
    for (int frame = 0; frame < 3; ++frame) {
        world.run(100ms);
        EXPECT_EQ(screen.draw(), Parts{view->frame()});
    }
    world.run(1s);
    // This takes in the end of the animation; only after it must the screen be at rest.
    screen.draw();
    EXPECT_EQ(screen.draw(), Parts());
}

// Counts how often its content is really drawn, as opposed to merely shown in another place.
struct Row : UILabel {
    using UILabel::UILabel;
    void drawRect(CGContext& context, const CGRect& rect) override {
        ++drawn;
        UILabel::drawRect(context, rect);
    }
    int drawn = 0;
};

TEST_F(Drawing, DrawsRowsOnceWhileTheyScroll) {
    auto scroll = make<UIScrollView>(CGRect(0, 100, 300, 200));
    window->addSubview(scroll);
    std::vector<std::shared_ptr<Row>> rows;
    for (int i = 0; i < 100; ++i) {
        rows.push_back(make<Row>(CGRect(0, i * 20, 300, 20)));
        rows.back()->setText("Row " + std::to_string(i));
        scroll->addSubview(rows.back());
    }
    // Counts rows drawn exactly once, so a row drawn again would lower the number.
    auto drawn = [&] { return std::count_if(rows.begin(), rows.end(), [](auto& row) { return row->drawn == 1; }); };
    UIScreen::mainScreen().draw();
    // A height of 200 shows ten rows of 20; the other ninety must not be drawn.
    EXPECT_EQ(drawn(), 10);
    scroll->setContentOffset({0, 30});
    EXPECT_EQ(UIScreen::mainScreen().draw(), std::vector{scroll->frame()});
    // The view now shows 30 to 230, which is rows 1 to 11. Only rows 10 and 11 are new; the others
    // are moved without being drawn.
    EXPECT_EQ(drawn(), 12);
    rows[5]->setText("new");
    // Row 5 lies at 100 in the content; less the offset of 30 and plus the scroll view's 100, that
    // is 170 on the screen.
    EXPECT_EQ(UIScreen::mainScreen().draw(), (std::vector<CGRect>{{0, 170, 300, 20}}));
    EXPECT_EQ(rows[5]->drawn, 2);
}

TEST_F(Drawing, ShowsWhatMovesInsideASlidingViewWhileAFingerLeadsTheClock) {
    const auto outer = add({0, 0, 100, 100}, blue), inner = add({0, 0, 100, 100}, red, outer);
    const double began = window->layer()->currentTime();
    window->layer()->setTiming({began, began, 0});
    UIView::animateWithDuration(1, 0, UIViewAnimationOptionCurveLinear, [&] {
        outer->setCenter({70, 50});
        inner->setAlpha(0);
    });
    EXPECT_EQ(at(50, 50), 0xff0000u);
    // Time is moved by the offset, not by running the world. Half way, the inner view has an alpha
    // of 0.5, so half of the blue shows through the red.
    window->layer()->setTimeOffset(began + 0.5);
    EXPECT_NEAR(at(50, 50) & 0xff, 0x7f, 1);
}

TEST_F(Drawing, ThrowsTheRightShadowOnceAViewHasGrown) {
    const auto view = add({100, 100, 10, 10}, red);
    view->layer()->setShadowOpacity(1);
    UIView::animateWithDuration(1, [&] { view->setFrame({100, 100, 200, 200}); });
    // Takes a picture while the view is still small, so that a shadow kept from then would be
    // found out below.
    at(0, 0);
    world.run(2s);
    EXPECT_EQ(at(200, 290), 0xff0000u);
    // Just left of the grown view. The shadow of the first 10 by 10 square would end far above
    // this point and leave it white.
    EXPECT_LT(at(99, 200) & 0xff, 0xc0u);
}

// No two numbers are drawn among the arguments of one call: compilers differ in which they work out first.

/// Of even size, so that it comes to rest on whole pixels: how a mask's edge between two is smoothed depends on the clip.
static CGRect randomPlace() {
    // A braced list is worked out from left to right, so a seed gives the same place everywhere.
    // Sizes are even numbers from 10 to 58.
    const std::array numbers{randomBelow(100), randomBelow(100), 10 + 2 * randomBelow(25), 10 + 2 * randomBelow(25)};
    return CGRect(numbers[0], numbers[1], numbers[2], numbers[3]);
}

static UIColor randomColor() {
    const uint32_t bits = randomBelow(32);
    // Three bits choose the colours. The upper two are both zero in a quarter of the cases, and
    // then the colour is half transparent.
    return UIColor::colorWithRed(bits & 1, bits >> 1 & 1, bits >> 2 & 1, bits >> 3 ? 1 : 0.5);
}

static void changeAtRandom(UIView& view) {
    CALayer& layer = *view.layer();
    switch (randomBelow(12)) {
        case 0:
            return view.setCenter(randomPlace().origin());
        case 1:
            return view.setFrame(randomPlace());
        case 2:
            return view.setBackgroundColor(randomColor());
        case 3:
            return view.setAlpha(randomBelow(3) / 2.0);
        case 4:
            return view.setHidden(!view.isHidden());
        case 5:
            return view.setClipsToBounds(!view.clipsToBounds());
        case 6:
            // Quarter turns only, which keep the edges upright or level.
            return view.setTransform(CGAffineTransform::rotation(randomBelow(4) * M_PI / 2));
        case 7:
            layer.setShadowOffset({0, randomBelow(2) * 20.0});
            return layer.setShadowOpacity(randomBelow(2));
        case 8:
            // The view stays in the test's list, so it may still be changed or given subviews
            // while it is off the screen.
            return view.removeFromSuperview();
        case 9:
            // Moves the origin of the bounds, which shifts the subviews but not the view itself.
            return view.setBounds({{double(randomBelow(20)), 0}, view.bounds().size()});
        case 10:
            return layer.setZPosition(randomBelow(3));
        case 11: {
            auto mask = make<CAShapeLayer>();
            mask->setPath(UIBezierPath::bezierPathWithRect({0, 0, 20, 20}));
            return layer.setMask(randomBelow(2) ? mask : nullptr);
        }
    }
}

static int largestDifference(const UIImage& one, const UIImage& other) {
    const auto a = one.bitmap(), b = other.bitmap();
    int largest = 0;
    // Reads both bitmaps by the same index, so the pictures must be equally large. The result is
    // the greatest difference in a single channel, alpha included.
    for (size_t i = 0; i < a->pixels.size(); ++i)
        for (int shift = 0; shift < 32 && a->pixels[i] != b->pixels[i]; shift += 8)
            largest = std::max(largest, std::abs(int(a->pixels[i] >> shift & 255) - int(b->pixels[i] >> shift & 255)));
    return largest;
}

/// Whatever is done to a tree of views, the screen that was mended looks like one drawn afresh.
TEST(DrawingAtRandom, MendsThePictureAsIfItWereNew) {
    for (int seed = 0; seed < seeds(60); ++seed) {
        // Each round gets a world of its own seed, so one that fails can be repeated alone.
        SimulatedWorld world(seed);
        UIDevice::current().screenWidth = UIDevice::current().screenHeight = 120;
        UIDevice::current().screenScale = 1;
        UIScreen& screen = UIScreen::mainScreen();
        auto window = make<UIWindow>();
        window->setBackgroundColor(UIColor::whiteColor());
        window->makeKeyAndVisible();
        std::vector<std::shared_ptr<UIView>> views{window};
        for (int step = 0; step < 60; ++step) {
            // A copy, not a reference: adding to the list below may move its elements.
            const auto view = views[randomBelow(uint32_t(views.size()))];
            const auto change = [&] {
                // The window itself is only given subviews. Another view is changed in five cases
                // out of six and given a subview in the sixth.
                if (view != window && randomBelow(6)) return changeAtRandom(*view);
                views.push_back(make<UIView>(randomPlace()));
                views.back()->setBackgroundColor(randomColor());
                view->addSubview(views.back());
            };
            // Three changes in four happen at once; the fourth is animated.
            if (randomBelow(4))
                change();
            else
                UIView::animateWithDuration(0.1, change);
            // At most 49 ms against an animation of 100 ms, so later steps often strike while one
            // is still running.
            world.run(randomBelow(50) * 1ms);
            // The first picture is kept up from step to step, the second is drawn from the layers
            // without it. Taking the first each time makes an error show at the step that caused
            // it.
            const auto mended = screen.picture(), afresh = screen.layer()->picture();
            ASSERT_LE(largestDifference(*mended, *afresh), 1) << "step " << step;  // a slanting edge may be rounded otherwise
        }
    }
}

}  // namespace dulm
