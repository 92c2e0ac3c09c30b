/*
 * Offers a one-line text input that is also a control, with a placeholder and views at its sides.
 * A delegate is asked before editing begins, ends or changes the text, and told when editing has
 * begun or ended. The setters for the side views store a view with its mode and ask for a layout,
 * which then decides what shows. Subclasses can move the parts by overriding the methods that
 * return their rectangles.
 */
#pragma once
#include "platform/ui/button.h"
#include "platform/ui/text/text_input.h"

namespace dulm {

class UITextField;

/// From the field, when the user has changed its text; never for `setText`.
inline constexpr const char* UITextFieldTextDidChangeNotification = "UITextFieldTextDidChangeNotification";

// At any moment just one of the two middle modes applies, depending on whether the field is being
// edited.
enum UITextFieldViewMode {
    UITextFieldViewModeNever,
    UITextFieldViewModeWhileEditing,
    UITextFieldViewModeUnlessEditing,
    UITextFieldViewModeAlways
};

// The defaults object to nothing, so a delegate overrides only what it cares about. The Should
// methods run beforehand and can refuse; the Did methods run when the change is complete.
class UITextFieldDelegate {
public:
    virtual ~UITextFieldDelegate() = default;
    virtual bool textFieldShouldBeginEditing(UITextField&) { return true; }
    virtual void textFieldDidBeginEditing(UITextField&) {}
    // Not asked when the end of editing is forced.
    virtual bool textFieldShouldEndEditing(UITextField&) { return true; }
    virtual void textFieldDidEndEditing(UITextField&) {}
    /// Bytes of the text, and what is to take their place.
    virtual bool textFieldShouldChangeCharacters(UITextField&, NSRange /*range*/, const std::string& /*replacement*/) { return true; }
    virtual bool textFieldShouldClear(UITextField&) { return true; }
    // True alone doesn't end editing: a target must also listen for
    // UIControlEventEditingDidEndOnExit.
    virtual bool textFieldShouldReturn(UITextField&) { return true; }
};

/// One line of text that the user can change; a longer one slides, so that the caret stays in sight. A tap makes it the first responder.
class UITextField : public UITextInput<UIControl> {
public:
    explicit UITextField(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    // Held weakly, so whoever sets it has to keep it alive.
    std::weak_ptr<UITextFieldDelegate> delegate;
    const std::string& placeholder() const { return placeholder_.string(); }
    virtual void setPlaceholder(const std::string& placeholder) { setAttributedPlaceholder(NSAttributedString(placeholder)); }
    void setAttributedPlaceholder(const NSAttributedString& placeholder);
    bool isSecureTextEntry() const { return editor().isSecure(); }
    void setSecureTextEntry(bool secure) { editor().setSecure(secure); }
    void setBackground(std::shared_ptr<UIImage> image) { layer()->setContents(std::move(image)); }
    // Already true when the delegate hears that editing began, and already false when it hears of
    // the end.
    bool isEditing() const { return isFirstResponder(); }

    // Beside the text; none shows until it has a mode. The clear button shows only with a text, and not beside a right view.
    const std::shared_ptr<UIView>& leftView() const { return left_.view; }
    // Keeps the mode, as the setter of the mode keeps the view, so the two can be called in either
    // order.
    void setLeftView(std::shared_ptr<UIView> view) { setSide(left_, {std::move(view), left_.mode}); }
    void setLeftViewMode(UITextFieldViewMode mode) { setSide(left_, {left_.view, mode}); }
    const std::shared_ptr<UIView>& rightView() const { return right_.view; }
    void setRightView(std::shared_ptr<UIView> view) { setSide(right_, {std::move(view), right_.mode}); }
    void setRightViewMode(UITextFieldViewMode mode) { setSide(right_, {right_.view, mode}); }
    const std::shared_ptr<UIButton>& clearButton() const { return clearButton_; }
    // Until this is first called, the clear button's side has no view and nothing shows there.
    void setClearButtonMode(UITextFieldViewMode mode) { setSide(clear_, {clearButton_, mode}); }

    virtual CGRect textRectForBounds(const CGRect& bounds) const;
    // Calls this class's own version by name, so a subclass that overrides only textRectForBounds
    // gets its rectangle while not editing but the standard one while editing. To move both,
    // override both.
    virtual CGRect editingRectForBounds(const CGRect& bounds) const { return UITextField::textRectForBounds(bounds); }
    virtual CGRect leftViewRectForBounds(const CGRect& bounds) const;
    virtual CGRect rightViewRectForBounds(const CGRect& bounds) const;
    virtual CGRect clearButtonRectForBounds(const CGRect& bounds) const;

    void insertText(const std::string& text) override;
    bool canBecomeFirstResponder() const override { return isEnabled(); }
    bool becomeFirstResponder() override;
    bool resignFirstResponder() override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    // The size passed on doesn't matter, because the field always measures a single line.
    CGSize intrinsicContentSize() const override { return sizeThatFits({}); }
    std::optional<std::string> accessibilityValue() const override;

protected:
    void didMake() override;

private:
    // Without a view nothing shows, whatever the mode.
    struct Side {
        std::shared_ptr<UIView> view;
        UITextFieldViewMode mode = UITextFieldViewModeNever;
    };
    // The returned pointer keeps the delegate alive until the call made through it is over.
    std::shared_ptr<UITextFieldDelegate> answers() const { return orStandardAnswers<UITextFieldDelegate>(delegate.lock()); }
    void setSide(Side& place, Side side);
    bool shows(const Side& side) const;
    void layOutSide(const Side& side, const CGRect& frame);
    void layOutText();
    NSAttributedString shownPlaceholder() const;
    void userDidChangeText();
    void clear();

    NSAttributedString placeholder_;
    const std::shared_ptr<UILabel> placeholderLabel_ = make<UILabel>();
    const std::shared_ptr<UIButton> clearButton_ = make<UIButton>();
    Side left_, right_, clear_;
};

}  // namespace dulm
