/*
 * Tests the animated text view and the word collection by starting a change, running the world's
 * time on and looking at the views at chosen moments. Positions follow from the 10 point font, in
 * which the expectations take a letter as 6 wide, a blank as 3 and a line as 12 high. The fixtures
 * hold the world and the view and give short ways to start a change or to read what is shown.
 */
#include <gtest/gtest.h>

#include "ui/framework/testing/framework_world.h"
#include "ui/framework/text/animated_text_view.h"
#include "ui/framework/text/word_collection.h"

namespace dulm {
namespace {

struct AnimatedText : testing::Test {
    FrameworkWorld world;
    const std::shared_ptr<JEUAnimatedTextView> view = world.add<JEUAnimatedTextView>(UIFont::systemFontOfSize(10));
    int completions = 0;
    AnimatedText() { view->setFrame({0, 0, 300, 50}); }
    void animate(const std::string& text) {
        view->animateToNewText(text, [this] { ++completions; });
    }
};

TEST_F(AnimatedText, WordsThatStayGlideAndTheOthersFade) {
    view->setText("a b a");
    animate("xx A a");
    world.run(700ms);
    const auto words = view->animatingViews();
    ASSERT_EQ(words.size(), 3u);
    // The first a goes to A and the second to the last word: xx ends at 12, so these begin at 12 +
    // 3 = 15 and 15 + 6 + 3 = 24.
    EXPECT_EQ(words[0]->frame().x, 15);
    EXPECT_EQ(words[1]->alpha(), 0);
    EXPECT_EQ(words[2]->frame().x, 24);
    EXPECT_EQ(completions, 0);
    world.run(100ms);
    EXPECT_EQ(completions, 1);

    animate("xx");
    world.run(1s);
    EXPECT_EQ(view->animatingViews().at(0)->frame().width, 12);  // of the new text, not left over
    EXPECT_EQ(view->animatingViews().at(0)->alpha(), 1);
}

TEST_F(AnimatedText, ATextWithoutClearWordsIsOnlySwapped) {
    view->setText("a  b");
    EXPECT_TRUE(view->animatingViews().empty());
    // Three lines held to two give 2 * 12.
    EXPECT_EQ(view->heightWithText("a\nb\nc", 2), 24);
    animate("b");
    world.run(1s);
    EXPECT_EQ(view->text(), "b");
    EXPECT_EQ(view->textView->alpha(), 1);
}

TEST_F(AnimatedText, ATextThatIsSetMeanwhileStays) {
    view->setText("a");
    animate("b");
    view->setText("c d e");
    world.run(1s);
    EXPECT_EQ(view->text(), "c d e");
    // The interrupted animation still completes, and just once.
    EXPECT_EQ(completions, 1);
}

struct WordCollection : testing::Test {
    FrameworkWorld world;
    std::shared_ptr<JEUWordCollectionViewController> words =
        make<JEUWordCollectionViewController>(TextAttributes{.font = UIFont::systemFontOfSize(10)});
    WordCollection() { world.screen().addSubview(words->view()); }

    std::shared_ptr<JEUWordCollectionCell> cell(size_t index) {
        return std::static_pointer_cast<JEUWordCollectionCell>(
            words->collectionView()->cellForItemAtIndexPath(NSIndexPath::forRow(index, 0)));
    }
    std::string shown() {
        std::string text;
        // Ends at the first index without a cell, so the words must all be in sight.
        for (size_t i = 0; cell(i); ++i) text += cell(i)->wordLabel->text() + "|";
        return text;
    }
};

TEST_F(WordCollection, NewWordsComeWhenTheOldOnesHaveMoved) {
    words->setWords(JEUWord::wordsSeparatedBySpace("a b c"), false);
    world.run(1s);
    const auto c = cell(2);
    words->setWords(JEUWord::wordsSeparatedBySpace("a c, d"), true);
    EXPECT_EQ(cell(1), c);
    // The wait of 0.25 seconds is not over, so c is still at 18; at 449 ms it has all but reached
    // 9, and d, which starts at 450, is still unseen.
    world.run(200ms);
    EXPECT_EQ(c->layer()->presentationLayer()->frame().x, 18);
    world.run(249ms);
    EXPECT_NEAR(c->layer()->presentationLayer()->frame().x, 9, 0.1);
    EXPECT_EQ(cell(2)->layer()->presentationLayer()->opacity(), 0);
    world.run(1s);
    EXPECT_EQ(shown(), "a|c|d|");
    EXPECT_EQ(words->heightWithMaximumLineCount(5), 12);
}

TEST_F(WordCollection, ChangesAreShownInTurnAndLeaveAnimationsOn) {
    const std::vector<std::string> sentences{"", "", "Apple", "apple Apple", "the the", "the", "“Hello,” it's", ""};
    std::vector<std::string> seen;
    // No time is run between the calls, so each change is asked for at once; those at 0, 3 and 6
    // are animated.
    for (size_t i = 0; i < sentences.size(); ++i) {
        words->setWords(sentences[i].empty() ? JEUWords() : JEUWord::wordsSeparatedBySpace(sentences[i]), i % 3 == 0,
                        [&] { seen.push_back(shown()); });
        EXPECT_TRUE(UIView::areAnimationsEnabled());
    }
    world.run(10s);
    EXPECT_EQ(seen, (std::vector<std::string>{"", "", "Apple|", "apple|Apple|", "the|the|", "the|", "Hello|it's|", ""}));
}

}  // namespace
}  // namespace dulm
