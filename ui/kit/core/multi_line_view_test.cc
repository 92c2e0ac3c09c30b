#include "ui/kit/core/multi_line_view.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/button.h"

namespace dulm {
namespace {

using Metric = FUEMultiLineViewMetric;
using Line = FUEMultiLineView::Line;

struct Box : UIView {
    explicit Box(double width, double height = 10) : wanted{width, height} {}
    CGSize sizeThatFits(CGSize) const override { return wanted; }
    const CGSize wanted;
};

struct MultiLineView : testing::Test {
    SimulatedWorld world;
    const std::shared_ptr<FUEMultiLineView> view = make<FUEMultiLineView>(CGRect(0, 0, 300, 300));  // 260 between the insets
    const Metric flexible = Metric::metricWithFlexibleSpace(), edge = Metric::metricWithFlexibleEdges();
    const Metric space = Metric::metricWithSpace(16), hundred = Metric::metricWithMinimumDimension(100);

    void layOut(FUEMultiLineView::Lines lines) {
        view->setLines(std::move(lines));
        view->layoutIfNeeded();
    }
};

TEST_F(MultiLineView, SharesOutTheWidthOfALine) {
    const auto box = make<Box>(53), wide = make<Box>(200);
    const struct {
        Line line;
        double x, width;
    } cases[] = {
        {{space, flexible, box, space}, 211, 53},
        {{edge, box, edge}, 20, 260},
        {{flexible, box, flexible}, 124, 53},  // the odd point goes to the first
        {{wide, edge, box}, 220, 60},
        {{hundred, box}, 20, 100},
        {{wide, hundred, box}, 180, 100},  // kept for it before the other is measured
        {{wide, space, box}, 236, 44},
    };
    for (auto& one : cases) {
        layOut({one.line});
        EXPECT_EQ(std::pair(box->frame().x, box->frame().width), std::pair(one.x, one.width)) << "case " << &one - cases;
    }
}

TEST_F(MultiLineView, MeasuresWithoutMoving) {
    const auto box = make<Box>(40);
    view->setLines({Metric::metricWithMinimumDimension(60), Line{flexible, box}, space, make<Box>(70, 20.2)});
    EXPECT_EQ(view->sizeThatFits({300, 0}), (CGSize{300, 20 + 60 + 16 + 21 + 20}));
    view->ignoreFlexibilityInSizeThatFits = true;
    EXPECT_EQ(view->sizeThatFits({300, 0}).width, 110);
    EXPECT_TRUE(box->frame().isEmpty());
}

TEST_F(MultiLineView, HidesWhatGetsNoRoomButButtons) {
    const auto box = make<Box>(40);
    const auto button = make<UIButton>();
    layOut({Line{make<Box>(400), box, button}});
    EXPECT_TRUE(box->isHidden());
    EXPECT_FALSE(button->isHidden());
    layOut({box});
    EXPECT_FALSE(box->isHidden());
}

TEST_F(MultiLineView, PutsPicturesOnTheBaselineAndReadsAllInOneGo) {
    const auto label = make<UILabel>();
    label->setText("Steps");
    const auto picture = make<UIImageView>(make<UIImage>(std::make_shared<Bitmap>(30, 30)));
    picture->setAccessibilityLabel("Shoe");
    const auto box = make<Box>(10);
    layOut({Line{label, picture, box}});
    EXPECT_EQ(picture->frame().maxY(), std::floor(label->frame().maxY() + label->font().descender()));
    EXPECT_EQ(box->frame().y, 20);
    view->setFlattenAccessibilityLabels(true);
    EXPECT_EQ(view->accessibilityLabel(), "Steps, Shoe");
}

}  // namespace
}  // namespace dulm
