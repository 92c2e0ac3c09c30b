/*
 * Checks the button as users and callers meet it: how it rises and shows ink under a finger, how
 * its titles look and are read out, which colours it takes, its sizes, and what survives an
 * archive. The fixture sets up a simulated world and a key window. The touch test puts its buttons
 * into that window and moves time and fingers by hand, while the other tests question a button
 * that is in no window.
 */
#include "ui/kit/core/button.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/touch_screen.h"
#include "ui/kit/core/registration.h"

namespace dulm {
namespace {

struct KitButton : testing::Test {
    KitButton() {
        registerKitClasses();
        window->makeKeyAndVisible();
    }
    // Members are built in the order they stand here, so the world exists before the window and
    // outlives it. The constructor's body runs after both.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const BWLColorGroupRef blue = BWLColorGroup::quembaBlueColors();
    const UIColor white = UIColor::whiteColor(), black = UIColor::blackColor();

    void show(BWLButton& button) {
        // The button covers x 100 to 180 and y 100 to 140, so a finger at (110, 110) hits it and
        // one at (300, 300) misses it.
        button.setFrame({100, 100, 80, 40});
        window->addSubview(strong(&button));
        world.run(10ms);
    }
};

TEST_F(KitButton, RisesUnderAFinger) {
    struct Case {
        std::shared_ptr<BWLButton> button;
        double resting, touched;
    };
    const auto lifted = make<BWLButton>();
    lifted->setElevation(3, UIControlStateNormal);
    // An elevation set for the normal state rises by 6 under a finger, here 3 to 9, and the raised
    // button's 2 to 8 fits that step. With none set, the button goes from 0 to 8, and a flat one
    // stays at 0.
    for (auto& one : {Case{BWLButton::raisedButton(blue), 2, 8}, Case{make<BWLButton>(), 0, 8}, Case{BWLButton::flatButton(), 0, 0},
                      Case{lifted, 3, 9}}) {
        show(*one.button);
        EXPECT_EQ(one.button->shadowLayer().elevation(), one.resting);
        EXPECT_EQ(one.button->backgroundColor().has_value(), one.resting > 0);
        auto& screen = UITouchScreen::current();
        const auto finger = screen.down({110, 110});
        EXPECT_EQ(one.button->shadowLayer().elevation(), one.touched);
        EXPECT_EQ(one.button->inkView()->inkLayer().ripples().size(), 1U);
        world.run(100ms);
        // The model has its final radius at once, while the presentation layer is still on its way
        // there after 100 ms. A flat button has no change to animate, hence the condition.
        const double full = one.button->shadowLayer().topShadow()->shadowRadius();
        if (one.touched > 0) { EXPECT_LT(one.button->shadowLayer().topShadow()->presentationLayer()->shadowRadius(), full); }
        screen.move(finger, {300, 300});
        EXPECT_EQ(one.button->shadowLayer().elevation(), one.resting);
        EXPECT_TRUE(one.button->inkView()->inkLayer().ripples().empty());
        // The same finger coming back raises the button again without a new touch down.
        screen.move(finger, {110, 110});
        EXPECT_EQ(one.button->shadowLayer().elevation(), one.touched);
        screen.up(finger);
        EXPECT_EQ(one.button->shadowLayer().elevation(), one.resting);
        EXPECT_TRUE(one.button->inkView()->inkLayer().ripples().empty());
        // The cases share one frame, so this button has to leave before the next one is shown.
        one.button->removeFromSuperview();
    }
}

TEST_F(KitButton, ShoutsButReadsQuietly) {
    const auto button = make<BWLButton>();
    button->setTitle("Straße", UIControlStateNormal);
    // The capital form of ß is SS, so the shown title is longer than the one that was set.
    EXPECT_EQ(button->currentTitle(), "STRASSE");
    EXPECT_EQ(button->accessibilityLabel(), "Straße");
    button->setAccessibilityLabel("Way");
    EXPECT_EQ(button->accessibilityLabel(), "Way");
    // A label of its own would hide the one taken from the title, which is checked again below.
    button->setAccessibilityLabel(std::nullopt);

    NSAttributedString title("aß b");
    // Ranges count UTF-8 bytes: ß takes bytes 1 and 2, the space 3 and b 4. SS takes two bytes as
    // well, so the underline has to be at 4 after the change to capitals too.
    title.setAttributes({.underline = true}, {4, 1});
    button->setAttributedTitle(title, UIControlStateNormal);
    const auto shown = *button->currentAttributedTitle();
    EXPECT_EQ(shown.string(), "ASS B");
    EXPECT_TRUE(shown.attributesAtIndex(4).underline);
    EXPECT_FALSE(shown.attributesAtIndex(3).underline);
    EXPECT_EQ(button->accessibilityLabel(), "aß b");

    button->uppercaseTitle = false;
    button->setTitle("Done", UIControlStateNormal);
    EXPECT_EQ(button->currentTitle(), "Done");
}

TEST_F(KitButton, TitlesCanBeRead) {
    const auto button = BWLButton::raisedButton(BWLColorGroup::colorGroupWithID(BWLColorGroup::Indigo));
    EXPECT_EQ(button->titleColorForState(UIControlStateNormal)->getWhite()->white, 1);
    EXPECT_EQ(button->titleColorForState(UIControlStateDisabled), white);

    // What the disabled button looks like follows from the enabled one, however often it is asked.
    button->setEnabled(false);
    EXPECT_NEAR(button->alpha(), 0.1, 1e-9);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(button->backgroundColor(), UIColor::colorWithWhite(0.8));
        // Setting the same value again makes the button work out its disabled look once more,
        // which must not build on the grey it already shows.
        button->setDisabledAlpha(0.1);
    }
    button->setEnabled(true);
    EXPECT_EQ(button->backgroundColor(), button->colorGroup()->regularColor());
    EXPECT_EQ(button->alpha(), 1);

    const auto flat = BWLButton::flatButton(blue);
    const auto before = flat->titleColorForState(UIControlStateNormal);
    flat->setColorGroup(BWLColorGroup::quembaRedColors());
    EXPECT_EQ(flat->titleColorForState(UIControlStateNormal), before);  // nobody knows what lies behind it
    flat->setUnderlyingColor(black);
    EXPECT_EQ(flat->titleColorForState(UIControlStateNormal)->getWhite()->white, 1);
    EXPECT_EQ(flat->titleColorForState(UIControlStateDisabled), white);
    // A custom colour wins over the one chosen by contrast with the underlying black.
    flat->setCustomTitleColor(blue->regularColor());
    EXPECT_EQ(flat->titleColorForState(UIControlStateNormal), blue->regularColor());
}

TEST_F(KitButton, Shapes) {
    const auto round = BWLButton::floatingButton(blue), mini = BWLButton::floatingButton(blue, true);
    EXPECT_EQ(round->sizeThatFits({9, 9}), (CGSize{56, 56}));
    EXPECT_EQ(mini->intrinsicContentSize(), (CGSize{40, 40}));
    round->sizeToFit();
    round->layoutIfNeeded();
    // Half of 56, which makes the square a circle. The insets of 16 leave 24 for the content.
    EXPECT_EQ(round->layer()->cornerRadius(), 28);
    EXPECT_EQ(round->contentEdgeInsets(), (UIEdgeInsets{16, 16, 16, 16}));
    EXPECT_FALSE(round->pointInside({-5, 5}, nullptr));
    // Negative insets widen the area that takes touches: 10 more on the left takes in x = -5.
    round->hitAreaInsets = {-10, -10, -10, -10};
    EXPECT_TRUE(round->pointInside({-5, 5}, nullptr));
}

TEST_F(KitButton, ComesBackFromAnArchive) {
    const auto button = BWLButton::floatingButton(blue, true);
    button->setUnderlyingColor(UIColor::colorWithRed(0.1, 0.2, 0.3, 0.4));
    button->setElevation(5, UIControlStateNormal);
    button->uppercaseTitle = false;
    const auto restored = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(button))->object<BWLButton>();
    ASSERT_TRUE(restored);
    EXPECT_EQ(restored->shape(), BWLButtonShapeMiniCircle);
    EXPECT_TRUE(equal(restored->colorGroup(), blue));
    // Nothing was set for the selected state, so its elevation follows from the normal one, 5 + 6.
    EXPECT_EQ(restored->elevationForState(UIControlStateSelected), 11);
    EXPECT_EQ(restored->shadowLayer().elevation(), 5);
    EXPECT_FALSE(restored->uppercaseTitle);
    EXPECT_EQ(restored->backgroundColor(), blue->regularColor());
}

// Stands in for an archive in the older format: it is stored under the button's class name, so the
// unarchiver builds a BWLButton from it. The heights are its sole content, so decoding has to
// manage without the other keys.
struct OldButton : NSObject, NSCoding {
    void encodeWithCoder(NSKeyedArchiver& coder) const override {
        coder.encodeObject(Dictionary{{"0", 1}, {"4", 3}}, "kBWLButtonUserZIndicesKey");
    }
    std::string classNameForCoder() const override { return "BWLButton"; }
};

TEST_F(KitButton, OlderArchivesHaveHeightsInPowersOfTwo) {
    const auto restored = NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(make<OldButton>()))->object<BWLButton>();
    ASSERT_TRUE(restored);
    // The stored numbers are exponents and the keys are control states: 1 becomes 2 for state 0,
    // and 3 becomes 8 for state 4.
    EXPECT_EQ(restored->elevationForState(0), 2);
    EXPECT_EQ(restored->elevationForState(4), 8);
}

}  // namespace
}  // namespace dulm
