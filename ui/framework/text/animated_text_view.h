#pragma once
#include "ui/framework/text/core_text_view.h"

namespace dulm {

/// A text that turns into another word by word: those that stay glide to their new places, the others fade. It needs its size before it
/// gets a text. Main thread.
class JEUAnimatedTextView : public UIView {
public:
    explicit JEUAnimatedTextView(const UIFont& font);
    const std::shared_ptr<JEUCoreTextView> textView = make<JEUCoreTextView>();

    const UIFont& font() const { return *textView->font(); }
    void setFont(const UIFont& font) { textView->setFont(font); }
    const std::optional<UIColor>& fontColor() const { return textView->fontColor; }
    void setFontColor(std::optional<UIColor> color) { textView->fontColor = std::move(color); }
    const std::string& text() const { return textView->text(); }
    void setText(const std::string& text);  // an animation that runs ends here, and completes

    void animateToNewText(const std::string& newText, Job completion = {});
    double heightWithText(const std::string& text, size_t maximumLineCount);

    /// Pictures of the words, which stand in for the text; none where its words can't be told apart.
    const std::vector<std::shared_ptr<UIView>>& animatingViews() const { return animatingViews_; }

private:
    std::vector<CGRect> rectsOfWords() const;
    void moveMatchedWords(const std::vector<std::optional<size_t>>& newIndices);

    std::vector<std::shared_ptr<UIView>> animatingViews_;
    std::string textOfAnimatingViews_;
    uint64_t changes_ = 0;
};

}  // namespace dulm
