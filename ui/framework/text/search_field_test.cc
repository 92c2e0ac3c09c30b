/*
 * Drives a field with simulated taps and keys, and checks what its delegate hears, where its text
 * lies and how it grows. Owner adds a word to one string for each event it hears, so a single
 * comparison covers both the calls and their order. The fixture has to hold the owner, because the
 * field keeps its delegate weakly. The expected numbers rest on the phone margin of 16.
 */
#include "ui/framework/text/search_field.h"

#include <gtest/gtest.h>

#include "platform/system/notification_center.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

struct Owner : JEUSearchFieldDelegate {
    std::string heard;
    // Left empty, the field decides by its text.
    std::optional<bool> showsClearButton;
    void corpusIconTapped() override { heard += "corpus "; }
    bool searchFieldShouldBecomeFirstResponder(JEUSearchField&) override { return true; }
    std::optional<bool> searchFieldShouldShowClearButton(JEUSearchField&) override { return showsClearButton; }
    void searchFieldDidClear(JEUSearchField&) override { heard += "clear "; }
    void searchFieldDidDeleteWhenEmpty(JEUSearchField&) override { heard += "empty "; }
    void searchFieldTextDidChange(JEUSearchField&) override { heard += "typed "; }
    bool textFieldShouldReturn(UITextField&) override {
        heard += "return ";
        return true;
    }
};

struct SearchField : testing::Test {
    FrameworkWorld world;
    const std::shared_ptr<UIImage> icon = imageOfColor(UIColor::blackColor(), {24, 24});
    // The icon is 24 wide, which makes the clear button 24 + 2 * 16 = 56 wide.
    const std::shared_ptr<JEUSearchField> field =
        world.add<JEUSearchField>(CGRect(0, 100, 300, 45), JEUSearchField::Images{{kJEUSearchFieldClearButtonKey, icon}});
    const std::shared_ptr<Owner> owner = std::make_shared<Owner>();
    SearchField() { field->setSearchFieldDelegate(owner); }
    CGRect editingRect() { return field->editingRectForBounds(field->bounds()); }
};

TEST_F(SearchField, LeavesEveryDecisionToItsDelegate) {
    NSNotificationCenter::defaultCenter().addObserver(kJEUSearchFieldDidClear, field, nullptr, [&](auto&) { owner->heard += "posted "; });
    world.user.tap(*field);
    // The first return is ignored as the field is empty, the backspace reports "empty", then the
    // letter and the second return are heard.
    world.user.type("\n\ba\n");
    // Typing alone doesn't bring up the button; setText does.
    EXPECT_FALSE(world.user.tap("Clear"));
    field->setText("a");
    EXPECT_TRUE(world.user.tap("Clear"));
    EXPECT_EQ(field->text(), "a");
    // The delegate's answer outweighs the missing text, so the button can be tapped and reports
    // "empty" instead of "clear".
    owner->showsClearButton = true;
    field->setText("");
    EXPECT_TRUE(world.user.tap("Clear"));
    EXPECT_EQ(owner->heard, "empty typed return posted clear empty ");

    field->resignFirstResponder();
    field->setSearchFieldDelegate({});
    EXPECT_FALSE(field->becomeFirstResponder());
}

TEST_F(SearchField, TheTextLiesBetweenCorpusAndClearButton) {
    EXPECT_EQ(editingRect(), CGRect(16, 0, 275, 45));
    field->setText("a");
    field->setCorpusIcon(icon);
    field->setShowingCorpus(true);
    EXPECT_EQ(editingRect(), CGRect(56, 0, 184, 45));
    world.user.tap(*field->corpusButton);
    EXPECT_EQ(owner->heard, "corpus ");

    // Hidden without an animation, the icon is kept; taken away with nullptr, it slides out first,
    // so the world must run before the check.
    field->setShowingCorpus(false);
    EXPECT_EQ(field->corpusIcon(), icon);
    field->setShowingCorpus(true);
    field->setCorpusIcon(nullptr);
    world.run(1s);
    EXPECT_FALSE(field->showingCorpus() || field->corpusIcon());
    EXPECT_EQ(field->searchFieldFrameFromContainerBounds({0, 10, 320, 56}, true, 80), CGRect(0, 15.5, 256, 45));
}

TEST_F(SearchField, GrowsWithWhatIsTypedUpToThreeLines) {
    const UIColor color = field->textColor();
    field->setMultiline(true);
    const double oneLine = field->multilineDesiredHeightForWidth(300);
    world.user.tap(*field);
    // The tap lands on the text view, and the field gets the focus only in a later turn of the
    // main queue.
    world.run(1s);
    EXPECT_TRUE(field->isFirstResponder());
    for (int i = 0; i < 40; ++i) world.user.type("word ");
    // Forty words need more than three lines, so the height stops at the first line plus two.
    EXPECT_NEAR(field->multilineDesiredHeightForWidth(300), oneLine + 2 * field->font().lineHeight(), 1);
    EXPECT_EQ(field->textColor().alpha(), 0);
    field->setMultiline(false);
    EXPECT_EQ(field->textColor(), color);
}

}  // namespace
}  // namespace dulm
