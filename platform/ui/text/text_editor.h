#pragma once
#include "platform/ui/text/text_geometry.h"
#include "platform/ui/view.h"

namespace dulm {

/// The editing inside text fields, text views and search bars: it keeps text and selection, makes the user's changes, and draws the
/// part of the text that lies in its bounds, with the caret. Its own coordinates are those of the text; its owner scrolls it by the
/// origin of the bounds. Ranges count bytes. Takes no touches.
class UITextEditor : public UIView {
public:
    explicit UITextEditor(bool hasOneLine);

    // For what the user does only
    std::function<bool(NSRange range, const std::string& replacement)> shouldChange;
    std::function<void()> didChange;

    const NSAttributedString& text() const { return text_; }
    void setText(const NSAttributedString& text);                         // the caret goes to its end
    const TextAttributes& look() const { return look_; }                  // of plain text, and where a text leaves something open
    void changeLook(const std::function<void(TextAttributes&)>& change);  // of all the text too
    void setSecure(bool secure);
    bool isSecure() const { return secure_; }
    void setDetectsLinks(bool detects);
    void setMaximumNumberOfLines(size_t lines);                 // that show; 0: all
    std::string shownText() const { return shown().string(); }  // a secret as dots

    NSRange selection() const { return selection_; }
    void setSelection(NSRange range);  // is cut to the text, and widened to whole characters
    void placeCaretNear(CGPoint point);
    void selectWordNear(CGPoint point);
    void setEditing(bool editing);

    bool replace(NSRange range, std::string with);  // false when it isn't allowed
    void deleteCharacter(bool afterCaret);          // or what is selected
    void press(UIEditKey key);
    bool canPerform(UIEditAction action, bool isEditable) const;
    void perform(UIEditAction action);

    const TextGeometry& geometry() const;
    CGSize sizeThatFits(CGSize size) const override;
    CGRect caretRect() const;
    CGRect selectionRect() const;

    bool drawsItself() const override { return true; }
    void drawRect(CGContext& context, const CGRect& rect) override;
    void tintColorDidChange() override { textDidChange(); }

private:
    void boundsDidChange(const CGRect& old) override;
    NSAttributedString shown() const;
    std::vector<size_t> characterStarts() const;
    size_t shownIndex(size_t index) const;
    size_t besideCaret(bool after) const;  // one character further
    void textDidChange();

    const bool hasOneLine_;
    NSAttributedString text_;
    TextAttributes look_{
        .font = UIFont::systemFontOfSize(17), .foregroundColor = UIColor::blackColor(), .paragraphStyle = NSParagraphStyle()};
    NSRange selection_{0, 0};
    size_t maximumNumberOfLines_ = 0;
    bool secure_ = false, editing_ = false, detectsLinks_ = false;
    mutable std::optional<TextGeometry> geometry_;
};

}  // namespace dulm
