/*
 * Puts views, buttons and labels through moves, layouts and state changes and checks what comes
 * out. Every test makes a SimulatedWorld ahead of its views, and layout that waits for the run
 * loop happens when the test calls `run`. Tests about hooks let several recorders write to one
 * list, so the order across views shows. The button tests put in a fixed typesetter, so the sizes
 * they expect can be worked out by hand.
 */
#include "platform/ui/view.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/button.h"
#include "platform/ui/window.h"

namespace dulm {

// Writes each hook call down under the view's name. The list is held by reference, so it must
// still exist whenever a hook runs. Null arguments are noted as leaving; the "did" hooks take none
// and read alike both ways.
struct Recorder : UIView {
    Recorder(std::string name, std::vector<std::string>& calls) : name(std::move(name)), calls(calls) {}
    void note(const std::string& call) { calls.push_back(name + " " + call); }
    void willMoveToSuperview(UIView* view) override { note(view ? "willMoveToSuperview" : "willLeaveSuperview"); }
    void didMoveToSuperview() override { note("didMoveToSuperview"); }
    void willMoveToWindow(UIWindow* window) override { note(window ? "willMoveToWindow" : "willLeaveWindow"); }
    void didMoveToWindow() override { note("didMoveToWindow"); }
    void didAddSubview(UIView&) override { note("didAddSubview"); }
    void willRemoveSubview(UIView&) override { note("willRemoveSubview"); }
    void layoutSubviews() override { note("layoutSubviews"); }
    std::string name;
    std::vector<std::string>& calls;
};
using Calls = std::vector<std::string>;

TEST(Views, AreToldWhereTheyMove) {
    SimulatedWorld world;
    auto window = make<UIWindow>();
    Calls calls;
    auto outer = make<Recorder>("outer", calls), inner = make<Recorder>("inner", calls);
    outer->addSubview(inner);
    EXPECT_EQ(calls, (Calls{"inner willMoveToSuperview", "inner didMoveToSuperview", "outer didAddSubview"}));
    calls.clear();
    window->addSubview(outer);
    // The window hooks go through the whole subtree, outer before inner, between outer's two
    // superview hooks. The plain window records nothing of its own.
    EXPECT_EQ(calls, (Calls{"outer willMoveToSuperview", "outer willMoveToWindow", "inner willMoveToWindow", "outer didMoveToWindow",
                            "inner didMoveToWindow", "outer didMoveToSuperview"}));
    calls.clear();
    window->addSubview(inner);  // straight from one superview to the other
    EXPECT_EQ(calls, (Calls{"inner willMoveToSuperview", "outer willRemoveSubview", "inner didMoveToSuperview"}));
    calls.clear();
    inner->removeFromSuperview();
    EXPECT_EQ(calls, (Calls{"inner willLeaveSuperview", "inner willLeaveWindow", "inner didMoveToWindow", "inner didMoveToSuperview"}));
}

TEST(Views, StandInTheOrderInWhichTheyWerePut) {
    SimulatedWorld world;
    auto all = make<UIView>();
    std::vector<std::shared_ptr<UIView>> views;
    for (int i = 0; i < 4; ++i) views.push_back(make<UIView>());
    // Gives the views as indices into `views`, back to front, and checks that the sublayers stand
    // in the same order.
    auto order = [&] {
        std::string text;
        for (auto& view : all->subviews()) text += std::to_string(std::find(views.begin(), views.end(), view) - views.begin());
        for (size_t i = 0; i < all->subviews().size(); ++i) EXPECT_EQ(all->subviews()[i]->layer(), all->layer()->sublayers()[i]);
        return text;
    };
    for (auto& view : views) all->addSubview(view);
    EXPECT_EQ(order(), "0123");
    all->addSubview(views[1]);
    EXPECT_EQ(order(), "0231");
    all->insertSubview(views[3], 0);
    EXPECT_EQ(order(), "3021");
    // The view is taken out first and then placed by its neighbour: 3021 without 1 is 302, and 1
    // just before 0 makes 3102.
    all->insertSubviewBelow(views[1], views[0].get());
    EXPECT_EQ(order(), "3102");
    all->insertSubviewAbove(views[3], views[0].get());
    EXPECT_EQ(order(), "1032");
    EXPECT_THROW(views[0]->addSubview(all), NSException);
}

TEST(Views, ConvertPlacesThroughMovedAndTurnedOnes) {
    SimulatedWorld world;
    auto window = make<UIWindow>(CGRect(0, 0, 300, 300));
    auto outer = make<UIView>(CGRect(100, 50, 100, 100)), inner = make<UIView>(CGRect(10, 20, 30, 30));
    window->addSubview(outer);
    outer->addSubview(inner);
    outer->setBounds({5, 0, 100, 100});  // scrolled
    // The scrolled origin is taken off on the way up: x is 1 + 10 - 5 + 100 = 106, y is 1 + 20 +
    // 50 = 71.
    EXPECT_EQ(inner->convertPointToView({1, 1}, nullptr), (CGPoint{106, 71}));
    outer->setTransform(CGAffineTransform::rotation(M_PI));
    const CGPoint turned = inner->convertPointToView({1, 1}, nullptr);
    // The half turn goes about outer's centre, (150, 100) in the window. The point is (11, 21) in
    // outer, 44 left of and 29 above the bounds' centre (55, 50), so it lands as far right and
    // below.
    EXPECT_NEAR(turned.x, 194, 1e-9);
    EXPECT_NEAR(turned.y, 129, 1e-9);
    const CGPoint back = inner->convertPointFromView(turned, window.get());
    EXPECT_NEAR(back.x, 1, 1e-9);
    EXPECT_NEAR(back.y, 1, 1e-9);
}

TEST(Views, SetTheirFrameAlsoWhileMovedByATransform) {
    SimulatedWorld world;
    auto view = make<UIView>(CGRect(0, 0, 10, 10));
    view->setTransform(CGAffineTransform::translation(0, -40));
    // The transform stays, and the position is chosen so that the shifted box lands on the given
    // frame. Without the shift of -40 the view then stands at y = 45.
    view->setFrame({5, 5, 20, 20});
    EXPECT_EQ(view->frame(), CGRect(5, 5, 20, 20));
    view->setTransform({});
    EXPECT_EQ(view->frame(), CGRect(5, 45, 20, 20));
}

TEST(Views, GiveWayWhenTheirSuperviewGrows) {
    SimulatedWorld world;
    struct Case {
        unsigned mask;
        CGRect after;
    };
    // outer grows by 100 across and 50 down. Two flexible margins share the growth by their old
    // sizes: left 10 and right 40 get 20 and 80, so x becomes 30.
    for (auto [mask, after] : {Case{UIViewAutoresizingNone, {10, 10, 50, 50}},
                               Case{UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight, {10, 10, 150, 100}},
                               Case{UIViewAutoresizingFlexibleLeftMargin, {110, 10, 50, 50}},
                               Case{UIViewAutoresizingFlexibleRightMargin | UIViewAutoresizingFlexibleTopMargin, {10, 60, 50, 50}},
                               Case{UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin, {30, 10, 50, 50}}}) {
        auto outer = make<UIView>(CGRect(0, 0, 100, 100)), inner = make<UIView>(CGRect(10, 10, 50, 50));
        inner->autoresizingMask = mask;
        outer->addSubview(inner);
        outer->setFrame({0, 0, 200, 150});
        EXPECT_EQ(inner->frame(), after) << mask;
    }
}

TEST(Views, AreLaidOutOnceATurn) {
    SimulatedWorld world;
    auto window = make<UIWindow>();
    window->makeKeyAndVisible();
    Calls calls;
    auto outer = make<Recorder>("outer", calls), inner = make<Recorder>("inner", calls);
    outer->addSubview(inner);
    window->addSubview(outer);
    world.run(1ms);
    calls.clear();
    inner->setNeedsLayout();
    inner->setNeedsLayout();
    inner->setFrame({0, 0, 20, 20});
    // Requests and a new size just mark the view; together they end in one layout when the loop
    // runs.
    EXPECT_EQ(calls, Calls());
    world.run(1ms);
    EXPECT_EQ(calls, Calls{"inner layoutSubviews"});
    world.run(1ms);
    EXPECT_EQ(calls.size(), 1);
    outer->setNeedsLayout();
    inner->setNeedsLayout();
    inner->layoutIfNeeded();  // what lies around it first
    // The first entry is left over from the earlier turn. outer comes before inner because its
    // layout may still change inner.
    EXPECT_EQ(calls, (Calls{"inner layoutSubviews", "outer layoutSubviews", "inner layoutSubviews"}));
}

TEST(Views, AreFoundFromFrontToBack) {
    SimulatedWorld world;
    auto all = make<UIView>(CGRect(0, 0, 100, 100)), back = make<UIView>(CGRect(0, 0, 50, 50)), front = make<UIView>(CGRect(0, 0, 50, 50));
    all->addSubview(back);
    all->addSubview(front);
    EXPECT_EQ(all->hitTest({10, 10}, nullptr), front);
    front->setAlpha(0);
    EXPECT_EQ(all->hitTest({10, 10}, nullptr), back);
    back->setUserInteractionEnabled(false);
    EXPECT_EQ(all->hitTest({10, 10}, nullptr), all);
    // The right edge lies outside: from 0, a width of 100 ends before x = 100.
    EXPECT_EQ(all->hitTest({100, 10}, nullptr), nullptr);
}

TEST(Views, InheritTheTintColour) {
    struct Tinted : UIView {
        void tintColorDidChange() override { ++changes; }
        int changes = 0;
    };
    SimulatedWorld world;
    auto outer = make<UIView>();
    auto inner = make<Tinted>();
    outer->addSubview(inner);
    const UIColor red = UIColor::colorWithRed(1, 0, 0), green = UIColor::colorWithRed(0, 1, 0);
    outer->setTintColor(red);
    EXPECT_EQ(inner->tintColor(), red);
    inner->setTintColor(green);
    outer->setTintColor(std::nullopt);
    EXPECT_EQ(inner->tintColor(), green);
    // Red from outer and green of its own make two. With its own tint set, neither clearing
    // outer's nor a new superview counts.
    EXPECT_EQ(inner->changes, 2);
    make<UIView>()->addSubview(inner);
    EXPECT_EQ(inner->changes, 2);
}

struct Buttons : testing::Test {
    Buttons() { Typesetter::use(make<FixedTypesetter>()); }
    SimulatedWorld world;
    std::shared_ptr<UIButton> button = make<UIButton>(CGRect(0, 0, 200, 40));
};

TEST_F(Buttons, ShowWhatTheirStateHas) {
    button->setTitle("Connect", UIControlStateNormal);
    button->setTitle("Connecting", UIControlStateDisabled);
    button->setTitle("", UIControlStateSelected);
    EXPECT_EQ(button->titleLabel()->text(), "Connect");
    button->setHighlighted(true);  // has none of its own
    EXPECT_EQ(button->titleLabel()->text(), "Connect");
    button->setHighlighted(false);
    button->setEnabled(false);
    EXPECT_EQ(button->titleLabel()->text(), "Connecting");
    // Null removes the title, so the state falls back to the normal one; an empty string would
    // stay a title.
    button->setTitle(std::nullopt, UIControlStateDisabled);
    EXPECT_EQ(button->titleLabel()->text(), "Connect");
    button->setEnabled(true);
    button->setSelected(true);  // an empty title is one
    EXPECT_EQ(button->titleLabel()->text(), "");
}

TEST_F(Buttons, PutPictureAndTitleInTheMiddle) {
    button->titleLabel()->setFont(UIFont::systemFontOfSize(10));
    button->setTitle("abcde", UIControlStateNormal);  // 30 × 12
    button->setImage(make<UIImage>(std::make_shared<Bitmap>(20, 20)), UIControlStateNormal);
    button->layoutIfNeeded();
    // Together they are 20 + 30 = 50 wide, so they start at (200 - 50) / 2 = 75. Each is centred
    // in height by itself, hence 10 and 14.
    EXPECT_EQ(button->imageView()->frame(), CGRect(75, 10, 20, 20));
    EXPECT_EQ(button->titleLabel()->frame(), CGRect(95, 14, 30, 12));
    EXPECT_EQ(button->sizeThatFits({}), (CGSize{50, 20}));

    button->setTitleEdgeInsets({0, 10, 0, 0});  // centred, it moves by half
    button->setContentEdgeInsets({0, 20, 0, 0});
    button->layoutIfNeeded();
    // Past the content inset 180 is left, so the picture starts at 20 + (180 - 50) / 2 = 85. The
    // title follows at 105 plus half its inset of 10. Aligned left it gets the whole inset: 20 +
    // 20 + 10 = 50.
    EXPECT_EQ(button->imageView()->frame().x, 85);
    EXPECT_EQ(button->titleLabel()->frame().x, 110);
    button->setContentHorizontalAlignment(UIControlContentHorizontalAlignmentLeft);
    button->layoutIfNeeded();
    EXPECT_EQ(button->titleLabel()->frame().x, 50);
}

TEST_F(Buttons, LabelsMeasureAndShrink) {
    auto label = make<UILabel>();
    label->setFont(UIFont::systemFontOfSize(10));
    label->setText("abcde abcde");  // 63 wide on one line
    EXPECT_EQ(label->sizeThatFits({40, 0}), (CGSize{63, 12}));
    label->setNumberOfLines(0);
    EXPECT_EQ(label->sizeThatFits({40, 0}), (CGSize{30, 24}));
    label->setNumberOfLines(1);
    label->setAdjustsFontSizeToFitWidth(true);
    label->setMinimumScaleFactor(0.5);
    // Fitting 63 into 42 takes a scale of 2/3, which the minimum of 0.5 allows, and the height of
    // 12 becomes 8.
    EXPECT_EQ(label->textRectForBounds({0, 0, 42, 20}, 1).size(), (CGSize{42, 8}));
}

}  // namespace dulm
