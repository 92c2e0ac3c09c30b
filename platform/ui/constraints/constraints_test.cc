/*
 * Tests the linear solver by itself and then constraints on real views. The solver is checked
 * against a fresh one after random changes. The view tests build a tree under `root`, which is 300
 * by 200, add constraints through `lay` and read frames through `frameOf`, which lays out first.
 * `views` links the two: names given to `add` are the ones that formats can use. A typesetter with
 * fixed letter widths makes the expected sizes plain sums.
 */
#include <gtest/gtest.h>

#include <random>

#include "platform/base/result.h"
#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/text/region.h"
#include "platform/ui/constraints/layout_constraint.h"
#include "platform/ui/constraints/solver.h"
#include "platform/ui/label.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/text/text_view.h"

namespace dulm {
namespace {

using Rule = LinearSolver::Rule;

// How far a rule is from holding, 0 if it holds. The relation serves as the sign: x - 20 with
// AtLeast gives -15 at x = 5, a miss of 15, and nothing from 20 on.
double missOf(const Rule& rule, const std::function<double(LinearSolver::Variable)>& value) {
    double sum = rule.constant;
    for (auto& term : rule.terms) sum += term.factor * value(term.variable);
    return rule.relation == LinearSolver::Equal ? std::abs(sum) : std::max(-sum * int(rule.relation), 0.0);
}

TEST(LinearSolver, AfterAnyChangesIsAsGoodAsOneThatStartsAfresh) {
    for (int seed = 0; seed < seeds(200); ++seed) {
        std::mt19937 random(static_cast<unsigned>(seed));
        const auto below = [&](size_t limit) { return int(random() % limit); };
        LinearSolver solver;
        std::vector<LinearSolver::Variable> variables(5);
        for (auto& variable : variables) variable = solver.newVariable();
        std::map<LinearSolver::RuleId, Rule> rules;
        for (int step = 0; step < 40; ++step) {
            const auto some = rules.empty() ? rules.end() : std::next(rules.begin(), below(rules.size()));
            // Three in five deeds add a rule, one removes one and one changes a constant; with no
            // rules left there is only adding.
            const int deed = some == rules.end() ? 0 : below(5);
            if (deed < 3) {
                Rule rule{
                    {}, 10.0 * (below(7) - 3), LinearSolver::Relation(below(3) - 1), std::array{1000., 1000., 750., 250.}[random() % 4]};
                // One or two terms, which may name the same variable.
                for (int i = below(2); i < 2; ++i) rule.terms.push_back({variables[random() % 5], std::array{1., -1., 0.5}[random() % 3]});
                // A rule that is refused has no id and must leave no trace, so it isn't recorded.
                if (const auto id = solver.add(rule)) rules[*id] = rule;
            } else if (deed == 3) {
                solver.remove(some->first);
                rules.erase(some);
            } else {
                some->second.constant = 10.0 * (below(7) - 3);
                // A rule whose new constant is refused counts as gone from the solver.
                if (!solver.setConstant(some->first, some->second.constant)) rules.erase(some);
            }

            LinearSolver fresh;
            for (size_t i = 0; i < variables.size(); ++i) fresh.newVariable();
            // Added in reverse, so the outcome can't depend on the order. Each must be accepted,
            // because the required rules kept so far hold together. Both solvers have to number
            // their variables alike, as the rules are shared.
            for (auto rule = rules.rbegin(); rule != rules.rend(); ++rule) ASSERT_TRUE(fresh.add(rule->second)) << seed;
            std::map<double, double> misses, freshMisses;
            for (auto& [id, rule] : rules) {
                // Misses are summed by priority instead of comparing values, since different
                // values can be equally good.
                misses[rule.priority] += missOf(rule, [&](auto variable) { return solver.value(variable); });
                freshMisses[rule.priority] += missOf(rule, [&](auto variable) { return fresh.value(variable); });
            }
            ASSERT_NEAR(misses[1000], 0, 1e-6) << seed;
            for (double priority : {750, 250}) ASSERT_NEAR(misses[priority], freshMisses[priority], 1e-6) << seed;
        }
    }
}

TEST(LinearSolver, OneHigherWishBeatsManyLowerOnes) {
    LinearSolver solver;
    const auto x = solver.newVariable();
    for (int i = 0; i < 10; ++i) solver.add({{{x, 1}}, -5, LinearSolver::Equal, 749});
    const auto high = solver.add({{{x, 1}}, -20, LinearSolver::AtLeast, 750});
    // At 20 the ten wishes for 5 miss by 150 in all, yet the single one of higher priority wins.
    EXPECT_EQ(solver.value(x), 20);
    solver.remove(*high);
    EXPECT_EQ(solver.value(x), 5);
}

struct Constraints : testing::Test {
    Constraints() { Typesetter::use(make<FixedTypesetter>()); }

    // Goes into `root` unless another view is given. The view's own frame is kept out of the
    // constraints, which alone place it.
    template <class T = UIView>
    std::shared_ptr<T> add(const std::string& name, UIView* into = nullptr) {
        auto view = make<T>();
        view->setTranslatesAutoresizingMaskIntoConstraints(false);
        (into ? into : root.get())->addSubview(view);
        views[name] = view;
        return view;
    }
    std::shared_ptr<UILabel> addLabel(const std::string& name, const std::string& text) {  // 6 points a letter, 12 a line
        auto label = add<UILabel>(name);
        label->setFont(UIFont::systemFontOfSize(10));
        label->setText(text);
        return label;
    }
    NSLayoutConstraints lay(const std::string& format, unsigned options = 0) {
        const auto constraints = NSLayoutConstraint::constraintsWithVisualFormat(format, options, {{"margin", 10}}, views);
        NSLayoutConstraint::activateConstraints(constraints);
        return constraints;
    }
    CGRect frameOf(const std::string& name) {
        // Brings the frames up to date with changes since the last layout.
        root->layoutIfNeeded();
        return views.at(name)->frame();
    }

    SimulatedWorld world;
    std::shared_ptr<UIView> root = make<UIView>(CGRect(0, 0, 300, 200));
    std::map<std::string, std::shared_ptr<UIView>> views;
};

TEST_F(Constraints, FollowTheSuperviewAndTheirConstants) {
    add("a");
    add("b");
    const auto across = lay("H:|-(==margin)-[a]-[b(a)]-|", NSLayoutFormatAlignAllTop | NSLayoutFormatAlignAllBottom);
    lay("V:|-5-[a(>=30,<=40,100@250)]");
    // The gaps are 10, 8 between the views and 20 at the edge, which leaves 262 for two equal
    // widths of 131. The height wants 100 but stops at the required 40.
    EXPECT_EQ(frameOf("a"), CGRect(10, 5, 131, 40));
    EXPECT_EQ(frameOf("b"), CGRect(149, 5, 131, 40));
    root->setFrame({0, 0, 200, 200});
    across.front()->setConstant(30);
    // Now (200 - 30 - 8 - 20) / 2 = 71, and b starts at 30 + 71 + 8.
    EXPECT_EQ(frameOf("b"), CGRect(109, 5, 71, 40));
}

TEST_F(Constraints, FormatsThatCannotBeReadRaise) {
    add("a");
    // Only the view `a` and the metric `margin` are known, so other names are errors, as are
    // broken brackets, a view used as a distance and a size that isn't finite.
    for (const char* format : {"", "[b]", "[a", "[a(x)]", "[a(inf)]", "|-5[a]", "[a]|[a]", "[a]-(a)-|", "H:|"})
        EXPECT_THROW(lay(format), NSException) << format;
}

TEST_F(Constraints, TheLaterOfTwoThatConflictWaitsUntilItCanHold) {
    add("a");
    world.expectComplaint("UIView.width >= 80");
    const auto first = lay("[a(50)]");
    lay("[a(>=80)]");
    // A weak pull towards 0, so that the width ends at exactly 80 once only the lower limit is
    // left.
    lay("[a(0@1)]");
    EXPECT_EQ(frameOf("a").width, 50);
    lay("V:[a(7)]");
    EXPECT_EQ(frameOf("a").height, 7);
    // Later layouts don't repeat the complaint about the waiting constraint.
    EXPECT_EQ(world.complaints().size(), 1u);
    NSLayoutConstraint::deactivateConstraints(first);
    EXPECT_EQ(frameOf("a").width, 80);
}

TEST_F(Constraints, ContentSizesGiveWayByPriority) {
    const auto name = addLabel("name", "aaaaa"), value = addLabel("value", "bb");
    value->setContentHuggingPriority(750, UILayoutConstraintAxisHorizontal);
    value->setContentCompressionResistancePriority(1000, UILayoutConstraintAxisHorizontal);
    lay("H:|[name][value]|", NSLayoutFormatAlignAllBaseline);
    lay("V:|[name]");
    // Two letters take 12 points. The value hugs its text more strongly, so the name takes the
    // other 288.
    EXPECT_EQ(frameOf("value"), CGRect(288, 0, 12, 12));
    name->setText(std::string(60, 'a'));
    value->setText("bbbb");
    value->setFont(UIFont::systemFontOfSize(20));
    // Four letters at twice the size take 48 points, and the name, which needs 360, is cut short.
    // On a common baseline the larger text starts 10 points higher.
    EXPECT_EQ(frameOf("value"), CGRect(252, -10, 48, 24));
}

TEST_F(Constraints, ALabelWrapsAtTheWidthItGetsAndSizesItsContainer) {
    addLabel("text", "aaaaa bbbbb ccccc")->setNumberOfLines(0);
    lay("H:|-margin-[text]-margin-|");
    lay("V:|-margin-[text]-(>=margin)-|");
    // On one line the text takes 15 letters of 6 and two spaces of 3, 96 in all, plus margins of
    // 10 on each side.
    EXPECT_EQ(root->systemLayoutSizeFittingSize(UILayoutFittingCompressedSize), (CGSize{116, 32}));
    // A width of 60 leaves 40 for the text, so each word of 30 gets its own line: 3 * 12 + 20 =
    // 56.
    EXPECT_EQ(root->systemLayoutSizeFittingSize({60, 0}, 1000, 50), (CGSize{60, 56}));
    EXPECT_EQ(frameOf("text"), CGRect(10, 10, 280, 12));
    root->setFrame({0, 0, 90, 200});
    // 70 points hold two words, 63 wide, so there are two lines.
    EXPECT_EQ(frameOf("text"), CGRect(10, 10, 70, 24));
}

TEST_F(Constraints, SizeAScrollViewsContent) {
    const auto scroll = add<UIScrollView>("scroll");
    add("page", scroll.get());
    for (const char* format : {"H:|[scroll]|", "V:|[scroll]|", "H:|[page(scroll)]|", "V:|[page(900)]-margin-|"}) lay(format);
    EXPECT_EQ(frameOf("scroll"), CGRect(0, 0, 300, 200));
    // Constraints to the scroll view's edges from inside set its content size: 900 and the margin
    // of 10.
    EXPECT_EQ(scroll->contentSize(), (CGSize{300, 910}));
}

TEST_F(Constraints, ReachThroughViewsWithGivenFramesAndGoWithTheirItems) {
    const auto box = make<UIView>(CGRect(40, 0, 100, 100));
    root->addSubview(box);
    const auto inner = add("inner", box.get());
    const auto centred =
        make<NSLayoutConstraint>(inner.get(), NSLayoutAttributeCenterX, NSLayoutRelationEqual, root.get(), NSLayoutAttributeCenterX);
    // `root` isn't inside `box`, so `box` can't hold this constraint; `setActive` finds a view
    // that can.
    EXPECT_THROW(box->addConstraint(centred), NSException);
    centred->setActive(true);
    lay("[inner(20)]");
    // The centre is at 150 in `root`: 150 - 10 - 40 = 100 within the box.
    EXPECT_EQ(frameOf("inner").x, 100);
    box->setFrame({60, 0, 100, 100});
    EXPECT_EQ(frameOf("inner").x, 80);
    box->removeFromSuperview();
    EXPECT_FALSE(centred->isActive());
    // The width concerns `inner` alone and stays with it, while the constraint that reached `root`
    // has lost its common superview.
    EXPECT_EQ(inner->constraints().size(), 1u);
}

TEST_F(Constraints, AreUpdatedOnceAndSeeTheAlignmentRectangle) {
    struct Shadowed : UIView {
        UIEdgeInsets alignmentRectInsets() const override { return {0, 4, 6, 4}; }
    };
    struct Card : UIView {
        Card() {
            shadow->setTranslatesAutoresizingMaskIntoConstraints(false);
            addSubview(shadow);
        }
        void updateConstraints() override {
            ++updates;
            // Without this, each update would add the same constraints again.
            removeConstraints(constraints());
            for (const char* format : {"H:|[shadow]|", "V:|[shadow]|"})
                addConstraints(NSLayoutConstraint::constraintsWithVisualFormat(format, 0, {}, {{"shadow", shadow}}));
        }
        std::shared_ptr<UIView> shadow = make<Shadowed>();
        int updates = 0;
    };
    const auto card = make<Card>();
    card->setFrame({0, 0, 100, 50});
    root->addSubview(card);
    views["shadow"] = card->shadow;
    // The constraints place the rectangle without the shadow at 100 by 50; the frame adds 4 on the
    // left and right and 6 below.
    EXPECT_EQ(frameOf("shadow"), CGRect(-4, 0, 108, 56));
    card->setFrame({0, 0, 80, 50});
    EXPECT_EQ(frameOf("shadow").width, 88);
    // A new size needs a new layout but no new constraints.
    EXPECT_EQ(card->updates, 1);
    card->setNeedsUpdateConstraints();
    root->layoutIfNeeded();
    EXPECT_EQ(card->updates, 2);
}

TEST_F(Constraints, NoViewGetsLessThanNoRoom) {
    const auto scroll = make<UIScrollView>(root->bounds());
    root->addSubview(scroll);
    add("unsized", scroll.get());
    add("page", scroll.get());
    lay("V:|[unsized]-24-[page(900)]|");
    // Nothing gives the first view a height, so it has none, and the page starts right after the
    // gap of 24.
    EXPECT_EQ(frameOf("page").y, 24);
    EXPECT_EQ(scroll->contentSize().height, 924);

    addLabel("weak", "aaaaa");
    addLabel("strong", std::string(60, 'b'))->setContentCompressionResistancePriority(751, UILayoutConstraintAxisHorizontal);
    lay("H:|[weak][strong]|");
    // The strong label wants 360 of 300 points. The weak one shrinks to nothing but not below, so
    // the strong one can't grow past the edges.
    EXPECT_EQ(frameOf("strong").x, 0);
    EXPECT_EQ(frameOf("strong").width, 300);
}

TEST_F(Constraints, MirrorLeadingAndTrailingForLanguagesFromTheRight) {
    currentRegion() = Region{.languages = {"he"}};
    const auto centred = add("centred");
    add("first");
    lay("H:|-margin-[first(20)]");
    lay("[centred(20)]");
    make<NSLayoutConstraint>(centred.get(), NSLayoutAttributeLeading, NSLayoutRelationEqual, root.get(), NSLayoutAttributeCenterX, 1, 5)
        ->setActive(true);
    // Leading is on the right: 300 - 10 - 20 = 270.
    EXPECT_EQ(frameOf("first").x, 270);
    // The constant is mirrored too: the right edge is at 150 - 5 = 145, and the width is 20.
    EXPECT_EQ(frameOf("centred").x, 125);
}

TEST_F(Constraints, FollowAlignmentInsetsAtTheNextLayout) {
    struct Spaced : UIView {
        UIEdgeInsets alignmentRectInsets() const override { return {0, -margin, 0, 0}; }
        double margin = 0;
    };
    const auto spaced = add<Spaced>("spaced");
    lay("H:|[spaced]|");
    EXPECT_EQ(frameOf("spaced").x, 0);
    spaced->margin = 7;
    spaced->setNeedsLayout();
    // A negative inset puts the aligned edge 7 points outside the frame, so the frame moves in by
    // 7. `setNeedsLayout` is enough for the insets to be read again.
    EXPECT_EQ(frameOf("spaced").x, 7);
}

TEST_F(Constraints, ATextViewThatDoesNotScrollIsAsHighAsItsLines) {
    const auto text = add<UITextView>("text");
    text->scrollEnabled = false;
    text->setFont(UIFont::systemFontOfSize(10));
    text->setText("aaaaa bbbbb ccccc");
    lay("|[text(60)]");
    // Two words take 63 points, more than the 60 given, so there are three lines of 12 between
    // insets of 8.
    EXPECT_EQ(frameOf("text").height, 8 + 36 + 8);
}

}  // namespace
}  // namespace dulm
