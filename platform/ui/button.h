/*
 * A control that keeps titles, title colors and pictures for each control state and shows those of
 * the state it is in. What is drawn and measured is read through the current getters, and for
 * pictures these go through virtual lookups, so a subclass that overrides imageForState changes
 * drawing, size and layout together. The virtual rect methods lead from bounds to content, and
 * from content to the places of title and picture.
 */
#pragma once
#include <map>

#include "platform/ui/control.h"
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"

namespace dulm {

/// A title, a picture or both, that can be tapped. Each may differ from state to state; a state that has none of its own has
/// the normal state's, and setting none clears it.
class UIButton : public UIControl {
public:
    explicit UIButton(const CGRect& frame = {}, std::shared_ptr<CALayer> layer = make<CALayer>());

    virtual void setTitle(std::optional<std::string> title, unsigned state);
    virtual void setAttributedTitle(std::optional<NSAttributedString> title, unsigned state);
    virtual void setTitleColor(std::optional<UIColor> color, unsigned state);
    virtual void setImage(std::shared_ptr<UIImage> image, unsigned state);
    virtual void setBackgroundImage(std::shared_ptr<UIImage> image, unsigned state);
    std::optional<std::string> titleForState(unsigned state) const { return titles_.forState(state); }
    std::optional<NSAttributedString> attributedTitleForState(unsigned state) const { return attributedTitles_.forState(state); }
    std::optional<UIColor> titleColorForState(unsigned state) const { return titleColors_.forState(state); }
    // Null when neither this state nor the normal one has a picture.
    virtual std::shared_ptr<UIImage> imageForState(unsigned state) const { return images_.forState(state).value_or(nullptr); }
    virtual std::shared_ptr<UIImage> backgroundImageForState(unsigned state) const {
        return backgroundImages_.forState(state).value_or(nullptr);
    }
    std::optional<std::string> currentTitle() const { return titleForState(state()); }
    std::optional<NSAttributedString> currentAttributedTitle() const { return attributedTitleForState(state()); }
    // White when neither the current state nor the normal one has a color.
    UIColor currentTitleColor() const { return titleColorForState(state()).value_or(UIColor::whiteColor()); }
    std::shared_ptr<UIImage> currentImage() const { return imageForState(state()); }
    std::shared_ptr<UIImage> currentBackgroundImage() const { return backgroundImageForState(state()); }

    const std::shared_ptr<UILabel>& titleLabel() const { return titleLabel_; }
    const std::shared_ptr<UIImageView>& imageView() const { return imageView_; }
    const UIEdgeInsets& contentEdgeInsets() const { return contentInsets_; }
    virtual void setContentEdgeInsets(const UIEdgeInsets& insets);
    /// The title and the picture move by half of what one side has more than the other when they are centred.
    const UIEdgeInsets& titleEdgeInsets() const { return titleInsets_; }
    virtual void setTitleEdgeInsets(const UIEdgeInsets& insets);
    const UIEdgeInsets& imageEdgeInsets() const { return imageInsets_; }
    virtual void setImageEdgeInsets(const UIEdgeInsets& insets);
    // Plain fields that stateDidChange reads: setting one changes nothing on the screen until that
    // runs again.
    bool adjustsImageWhenHighlighted = true, adjustsImageWhenDisabled = true;  // a picture without one for that state turns pale
    bool showsTouchWhenHighlighted = false;                                    // a wish: there is no glow here

    // The background fills the bounds, content insets included; only title and picture keep inside
    // them.
    virtual CGRect backgroundRectForBounds(const CGRect& bounds) const { return bounds; }
    virtual CGRect contentRectForBounds(const CGRect& bounds) const { return bounds.insetBy(contentInsets_); }
    virtual CGRect titleRectForContentRect(const CGRect& contentRect) const;
    virtual CGRect imageRectForContentRect(const CGRect& contentRect) const;

    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    // An empty size will do because sizeThatFits ignores its argument. An override that uses the
    // argument has to cope with zero here.
    CGSize intrinsicContentSize() const override { return sizeThatFits({}); }
    double baselineOffsetFromBottom() const override;
    std::optional<std::string> accessibilityLabel() const override;
    // Joined with |, so that the traits the control reports are kept.
    uint64_t accessibilityTraits() const override { return UIControl::accessibilityTraits() | UIAccessibilityTraitButton; }

protected:
    void stateDidChange() override;
    void tintColorDidChange() override { stateDidChange(); }

private:
    template <class T>
    struct PerState {
        // The key is the whole state, not its single bits. With entries for normal and highlighted
        // only, a button that is highlighted and selected at once has no entry for that
        // combination and gets the normal one.
        std::map<unsigned, T> values;
        void set(std::optional<T> value, unsigned state) {
            if (value)
                values.insert_or_assign(state, std::move(*value));
            else
                values.erase(state);
        }
        std::optional<T> forState(unsigned state) const {
            auto found = values.find(state);
            // The fallback is a single step, and the normal state itself simply looks twice when
            // it has no entry.
            if (found == values.end()) found = values.find(UIControlStateNormal);
            return found == values.end() ? std::nullopt : std::optional(found->second);
        }
    };
    // The last two are widths, not positions: the picture passes the title's width as what comes
    // after it, the title passes the picture's as what comes before.
    CGRect place(CGSize size, const CGRect& within, const UIEdgeInsets& insets, double before, double after) const;
    CGSize titleSize(double width) const;

    PerState<std::string> titles_;
    PerState<NSAttributedString> attributedTitles_;
    PerState<UIColor> titleColors_;
    PerState<std::shared_ptr<UIImage>> images_, backgroundImages_;
    UIEdgeInsets contentInsets_, titleInsets_, imageInsets_;
    std::shared_ptr<UIImageView> backgroundView_, imageView_;
    std::shared_ptr<UILabel> titleLabel_;
};

}  // namespace dulm
