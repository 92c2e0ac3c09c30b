#pragma once
#include "platform/ui/text/text_view.h"
#include "platform/ui/text_field.h"
#include "platform_utils/images/resource_loader.h"
#include "ui/kit/core/button.h"

namespace dulm {

inline constexpr const char* kJEUSearchFieldDidClear = "kJEUSearchFieldDidClear";  // from the field, before its delegate hears of it

// Its pictures; any may be missing.
inline constexpr const char* kJEUSearchFieldSearchBoxKey = "kJEUSearchFieldSearchBoxKey";
inline constexpr const char* kJEUSearchFieldClearButtonKey = "kJEUSearchFieldClearButtonKey";
inline constexpr const char* kJEUSearchFieldClearButtonPressedKey = "kJEUSearchFieldClearButtonPressedKey";

class JEUSearchField;

class JEUSearchFieldDelegate : public UITextFieldDelegate {
public:
    virtual void corpusIconTapped() = 0;
    virtual bool searchFieldShouldBecomeFirstResponder(JEUSearchField& field) = 0;
    virtual std::optional<bool> searchFieldShouldShowClearButton(JEUSearchField&) { return std::nullopt; }  // none: when there is a text
    virtual void searchFieldDidClear(JEUSearchField&) {}  // the button was tapped; the text is still there
    virtual void searchFieldDidDeleteWhenEmpty(JEUSearchField&) {}
    virtual void searchFieldTextDidChange(JEUSearchField&) {}  // by typing
};

/// A search box with a clear button and, on its left, an icon for what is searched (the corpus). Its delegate decides everything: without
/// one it never takes the focus, and it neither clears itself nor shows the button while the user types. Main thread.
class JEUSearchField : public UITextField, public UITextViewDelegate {
public:
    using Images = std::map<std::string, std::shared_ptr<UIImage>>;
    explicit JEUSearchField(const CGRect& frame = {}, Images images = {});
    JEUSearchField(const CGRect& frame, VRNResourceLoader& loader, const std::map<std::string, std::string>& imageFilenames);

    std::shared_ptr<JEUSearchFieldDelegate> searchFieldDelegate() const { return searchFieldDelegate_.lock(); }
    void setSearchFieldDelegate(const std::weak_ptr<JEUSearchFieldDelegate>& searchFieldDelegate);

    static std::string defaultPlaceholder();
    void setPlaceholder(const std::string& placeholder) override;
    bool isEmpty() const { return !hasText(); }
    void setText(const std::string& text) override;
    void setTextColor(const UIColor& color) override;
    void deleteBackward() override;
    bool becomeFirstResponder() override;

    const std::shared_ptr<BWLButton> customClearButton = BWLButton::flatButton();
    void updateClearButton();
    void setDisplayClearButton(bool display);

    const std::shared_ptr<BWLButton> corpusButton = BWLButton::flatButton();
    std::shared_ptr<UIImage> corpusIcon() const { return corpusButton->imageForState(UIControlStateNormal); }
    void setCorpusIcon(std::shared_ptr<UIImage> icon);  // none slides it away
    bool showingCorpus() const { return showingCorpus_; }
    void setShowingCorpus(bool showing, double animationDuration = 0) { setFrame(frame(), showing, animationDuration); }
    using UITextField::setFrame;
    void setFrame(const CGRect& frame, bool showingCorpus, double animationDuration);  // hidden with an animation, the icon is dropped

    /// Up to three lines. A text view shows them, and the field itself still takes what is typed.
    bool multiline() const { return multilineView_ != nullptr; }
    void setMultiline(bool multiline);
    CGSize multilineSizeForWidth(double width) const;
    double multilineDesiredHeightForWidth(double width) const { return multilineSizeForWidth(width).height; }
    bool textViewShouldBeginEditing(UITextView&) override;

    CGRect searchFieldFrameFromContainerBounds(const CGRect& bounds, bool withCancelButtonDisplayed, double cancelButtonWidth) const;
    virtual UIEdgeInsets editAreaPadding() const;
    virtual UIEdgeInsets corpusButtonContentInsets() const;
    virtual double corpusContainerWidth() const;
    double corpusButtonWidth() const;
    CGRect corpusButtonFrame() const;
    CGRect textRectForBounds(const CGRect& bounds) const override { return editingRectForBounds(bounds); }
    CGRect editingRectForBounds(const CGRect& bounds) const override;
    CGRect leftViewRectForBounds(const CGRect& bounds) const override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    void setUpTyping();
    void setUpClearButton(Images& images);
    void setUpCorpus();
    void positionCorpusContainer(bool showing);
    void layoutMultilineView();
    void clearButtonDidPress();
    void corpusButtonAction();
    void textDidChange();

    std::weak_ptr<JEUSearchFieldDelegate> searchFieldDelegate_;
    const std::shared_ptr<UIView> corpusContainer_ = make<UIView>();
    std::shared_ptr<UITextView> multilineView_;
    bool showingCorpus_ = false;
};

}  // namespace dulm
