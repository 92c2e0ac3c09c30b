/*
 * Tests the equation parser from text to finished layout. The fixture builds a small tree of views
 * with a few metrics, and `meaning` writes the resulting constraints as a short text, or gives the
 * reason of the exception. Two tables compare such texts for right and wrong equations. The last
 * test lays out real views and changes a live constant, to see that constraints follow it.
 */
#include "platform_utils/views/layout_constraint_parser.h"

#include <gtest/gtest.h>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

// Derives from both types, so that the parser's cast finds its parts and "_b.title" leads to the
// title view.
struct Card : UIView, VRNLayoutViewParts {
    const std::shared_ptr<UIView> title = make<UIView>();
    UIView* viewForKey(std::string_view key) override { return key == "title" ? title.get() : nullptr; }
};

struct LayoutEquations : testing::Test {
    LayoutEquations() {
        parent->addSubview(a);
        parent->addSubview(b);
    }
    NSLayoutConstraints parse(const std::vector<std::string>& equations) {
        // One view is given as a raw pointer and the others as shared ones, which tries both
        // constructors of the parser's `View`. The metric named "7" is 70, so that a test can tell
        // a metric from a number.
        return VRNLayoutConstraintParser::constraintsWithEquations(equations, {{"a", a}, {"_b", b.get()}, {"parent", parent}},
                                                                   {{"gap", 0.1}, {"live", live}, {"7", 70}});
    }
    std::string nameOf(UIView* view) {
        const std::map<UIView*, const char*> names{
            {a.get(), "a"}, {b.get(), "b"}, {parent.get(), "p"}, {b->title.get(), "t"}, {nullptr, "-"}};
        return names.at(view);
    }
    /// The constraints in short, or why there are none.
    std::string meaning(const std::string& equation) {
        std::vector<std::string> all;
        try {
            // Written as first item with attribute, relation, multiplier, second item with
            // attribute, signed constant and priority. "a7 0 1*-0+2.5 @1000" is a's width (7),
            // equal (0), with no second item, a constant of 2.5 and priority 1000. Nine digits
            // show that the metric 0.1 went through a float and became 0.100000001.
            for (auto& one : parse({equation}))
                all.push_back(format("%@%d %d %g*%@%d%+.9g @%g", nameOf(one->firstItem()), one->firstAttribute, one->relation,
                                     one->multiplier, nameOf(one->secondItem()), one->secondAttribute, one->constant(), one->priority()));
        } catch (const NSException& exception) {
            EXPECT_EQ(exception.name(), NSException::internalInconsistency);
            return exception.reason();
        }
        return join(all, ", ");
    }

    // Declared first, so it is set up before the views and outlives them.
    SimulatedWorld world;
    const std::shared_ptr<UIView> parent = make<UIView>(CGRect(0, 0, 200, 100)), a = make<UIView>();
    const std::shared_ptr<Card> b = make<Card>();
    const std::shared_ptr<VRNLayoutConstant> live = VRNLayoutConstant::layoutConstantWithValue(8);
};

TEST_F(LayoutEquations, BecomeConstraints) {
    // Blanks, case and order vary on purpose. In the last case the empty priority is skipped, "7"
    // beats "high", and the metric of that name makes it 70.
    const std::pair<const char*, const char*> cases[] = {
        {"a.top = super.top + gap", "a3 0 1*p3+0.100000001 @1000"},
        {" a.trailing<=SUPER.Trailing-  12 ", "a6 -1 1*p6-12 @1000"},
        {"a.width >= .5 * _b.height 3", "a7 1 0.5*b8+3 @1000"},
        {"a.center = super.center - live", "a9 0 1*p9-8 @1000, a10 0 1*p10-8 @1000"},
        {"a.frame = _b.frame", "a9 0 1*b9+0 @1000, a10 0 1*b10+0 @1000, a7 0 1*b7+0 @1000, a8 0 1*b8+0 @1000"},
        {"a.size = 2.5", "a7 0 1*-0+2.5 @1000, a8 0 1*-0+2.5 @1000"},
        {"a.width = -7", "a7 0 1*-0-70 @1000"},
        {"a.width =", "a7 0 1*-0+0 @1000"},
        {"a.width = 1 *", "a7 0 1*-0+0 @1000"},
        {"_b.title.baseline = a.superview.bottom", "t11 0 1*p4+0 @1000"},
        {"a.left = _b.right; Priority = LOW; colour = red", "a1 0 1*b2+0 @250"},
        {"a.leading = _b.leading; priority=high; priority=7; priority=", "a5 0 1*b5+0 @70"},
    };
    for (auto [equation, expected] : cases) EXPECT_EQ(meaning(equation), expected) << equation;
}

TEST_F(LayoutEquations, ThatAreWrongSayWhy) {
    // The cases reach different stages. "a. width" fails the pattern because of the blank, while
    // "a. = 3" passes it with an empty attribute. "super" fails for the parent, which has no
    // superview. "- Gap" fails because metric names keep their case and no number can be read from
    // it.
    const std::pair<const char*, const char*> cases[] = {
        {"a.width = 3 4", "Unable to parse equation: a.width = 3 4"},
        {"a. width = 3", "Unable to parse equation: a. width = 3"},
        {"a.top = _b.top + -3", "Unable to parse equation: a.top = _b.top + -3"},
        {"nonsense; high", "Invalid modifier:  high"},
        {"A.top = super.top", "Unable to find view with path: A"},
        {".top = super.top", "Unable to find view with path: "},
        {"a.title.top = super.top", "Unable to find view with path: a.title"},
        {"parent.top = super.top", "Unable to find view with path: super"},
        {"a. = 3", "Could not parse empty attribute"},
        {"a.Middle = 3", "Could not find named attribute: middle"},
        {"a.width = - Gap", "Invalid constant: '- Gap'"},
        {"a.size = _b.width", "Must have matching number of attributes, or no attributes at all"},
        {"a.width = 2 *", "Must have a second item if multiplier is present: a.width = 2 *"},
        {"a.width = live * _b.width", "Live metric not supported for multipler: a.width = live * _b.width"},
        {"a.width = 1; priority = live", "Live metric not supported for priority modifier: a.width = 1; priority = live"},
    };
    for (auto [equation, expected] : cases) EXPECT_EQ(meaning(equation), expected) << equation;
}

TEST_F(LayoutEquations, PlaceViewsAndFollowLiveConstants) {
    // Otherwise the view's own frame would be turned into constraints that compete with these.
    a->setTranslatesAutoresizingMaskIntoConstraints(false);
    parent->addConstraints(parse({"a.top = super.top + live", "a.right = super.right - live", "a.size = .5 * super.size"}));
    // The result is dropped at once while `live` stays, so the change to 12 below must not reach
    // that constraint.
    parse({"a.width = live"});  // one that is gone doesn't listen
    parent->layoutIfNeeded();
    // Half of 200 by 100 is 100 by 50. The top is at 8 and the right edge at 200 - 8 = 192, so x
    // is 92.
    EXPECT_EQ(a->frame(), CGRect(92, 8, 100, 50));
    live->value = 12;
    parent->layoutIfNeeded();
    // With 12 the right edge moves to 188 and x to 88; the size doesn't depend on the constant.
    EXPECT_EQ(a->frame(), CGRect(88, 12, 100, 50));
}

}  // namespace
}  // namespace dulm
