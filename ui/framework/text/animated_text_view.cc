/*
 * Animates from one text to another by moving pictures of single words. setText lays the pictures
 * over the text view and hides it; animateToNewText fades out the words without a match, swaps the
 * hidden text, lets the rest glide to their new places and then fades the real text in. A change
 * counter ties the steps together, so a newer change stops an older animation.
 */
#include "ui/framework/text/animated_text_view.h"

#include "platform/text/character_set.h"
#include "platform/text/unicode.h"
#include "ui/framework/additions/screenshot.h"
#include "ui/framework/layout/constraints.h"
#include "ui/framework/text/word_matching.h"

namespace dulm {

constexpr double wordsFadeOutSeconds = 0.15, wordsGlideSeconds = 0.3, textFadeInSeconds = 0.3;

static std::vector<std::string> wordsOfText(const std::string& text) { return split(text, NSCharacterSet::whitespaceCharacterSet()); }

JEUAnimatedTextView::JEUAnimatedTextView(const UIFont& font) {
    textView->setFont(font);
    textView->setContentMode(UIViewContentModeRedraw);
    addConstrainedSubviews(*this, {textView});
    addEquations(*this, {"textView.frame = super.frame"}, {{"textView", textView}});
}

// Empty if splitting at whitespace and the layout disagree on the number of words; setText then
// shows the text view itself, without pictures.
std::vector<CGRect> JEUAnimatedTextView::rectsOfWords() const {
    const auto words = wordsOfText(text());
    const auto origins = textView->wordOrigins();
    if (words.size() != origins.size()) return {};
    std::vector<CGRect> rects;
    for (size_t i = 0; i < words.size(); ++i) {
        const CGSize size = sizeOfText(words[i], font());
        // Going through float drops a tiny excess: a width of 20.0000000001 gives 20, not 21.
        rects.emplace_back(std::floor(origins[i].x), origins[i].y, std::ceil(float(size.width)), std::ceil(font().lineHeight()));
    }
    return rects;
}

void JEUAnimatedTextView::setText(const std::string& text) {
    ++changes_;
    for (auto& view : std::exchange(animatingViews_, {})) view->removeFromSuperview();
    layoutIfNeeded();
    textView->layer()->removeAllAnimations();
    textView->setText(text);
    textView->setAlpha(1);
    textOfAnimatingViews_ = text;
    for (auto& rect : rectsOfWords()) animatingViews_.push_back(screenshotViewWithBounds(*textView, rect));
    for (auto& view : animatingViews_) addSubview(view);
    if (!animatingViews_.empty()) textView->setAlpha(0);
}

void JEUAnimatedTextView::animateToNewText(const std::string& newText, Job completion) {
    if (text() != textOfAnimatingViews_) setText(std::string(text()));  // the pictures are left over from the last animation
    const auto isSameWord = [](auto& a, auto& b) { return compare(a, b, kCFCompareCaseInsensitive) == 0; };
    // Entry i is the new place of old word i, or empty. From "buy milk" to "Milk tea" that would
    // be empty, then 0.
    const auto newIndices = matchWords(wordsOfText(text()), wordsOfText(newText), isSameWord);

    const auto finish = [completion](bool) {
        if (completion) completion();
    };
    // Takes its number once, for both steps. If that is 5 and setText makes it 6, the next step is
    // skipped, but the completion still runs.
    const auto unlessOvertaken = [this, finish, change = ++changes_](Job step) {
        return weakly(this, [=, this](bool) { return change == changes_ ? step() : finish(false); });
    };
    const auto fadeIn = unlessOvertaken([=, this] {
        animateWithDuration(
            textFadeInSeconds, [this] { textView->setAlpha(1); }, finish);
    });
    const auto glide = unlessOvertaken([=, this] {
        textView->setAlpha(0);
        textView->setText(newText);
        animateWithDuration(
            wordsGlideSeconds, [&] { moveMatchedWords(newIndices); }, fadeIn);
    });
    const auto hideUnusedWords = [&] {
        for (size_t i = 0; i < animatingViews_.size(); ++i)
            if (!newIndices[i]) animatingViews_[i]->setAlpha(0);
    };
    animateWithDuration(wordsFadeOutSeconds, hideUnusedWords, glide);
}

// If the new words can't be located, rects is empty and the bounds check makes the pictures fade
// instead of move.
void JEUAnimatedTextView::moveMatchedWords(const std::vector<std::optional<size_t>>& newIndices) {
    const auto rects = rectsOfWords();
    for (size_t i = 0; i < animatingViews_.size(); ++i) {
        if (newIndices[i] && *newIndices[i] < rects.size())
            animatingViews_[i]->setCenter(rects[*newIndices[i]].center());
        else
            animatingViews_[i]->setAlpha(0);
    }
}

// Measures in the live text view and puts the shown text back. It bypasses setText, so the
// pictures and the change counter stay as they are.
double JEUAnimatedTextView::heightWithText(const std::string& text, size_t maximumLineCount) {
    layoutIfNeeded();
    const std::string shown = textView->text();
    textView->setText(text);
    const double height = textView->heightWithMaximumLineCount(maximumLineCount);
    textView->setText(shown);
    return height;
}

}  // namespace dulm
