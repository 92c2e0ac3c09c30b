/*
 * Declares a search bar that stands in front of its text field: text, placeholder and focus are
 * handed straight to the field. Events come back the other way, from the field through the private
 * UITextFieldDelegate methods and tell to UISearchBarDelegate. The delegate is held weakly, so
 * someone else must keep it alive.
 */
#pragma once
#include "platform/ui/text_field.h"

namespace dulm {

class UISearchBar;

// The methods do nothing by default, so a delegate overrides just the ones it needs.
class UISearchBarDelegate {
public:
    virtual ~UISearchBarDelegate() = default;
    virtual void searchBarTextDidBeginEditing(UISearchBar&) {}
    virtual void searchBarTextDidEndEditing(UISearchBar&) {}
    virtual void searchBarTextDidChange(UISearchBar&, const std::string& /*text*/) {}  // by the user
    virtual void searchBarSearchButtonClicked(UISearchBar&) {}
};

/// A text field with a lens and a clear button. For other looks, change its parts.
class UISearchBar : public UIView, private UITextFieldDelegate {
public:
    explicit UISearchBar(const CGRect& frame = {});

    std::weak_ptr<UISearchBarDelegate> delegate;
    const std::string& text() const { return field_->text(); }
    void setText(const std::string& text) { field_->setText(text); }  // nobody is told
    const std::string& placeholder() const { return field_->placeholder(); }
    void setPlaceholder(const std::string& placeholder) { field_->setPlaceholder(placeholder); }

    const std::shared_ptr<UITextField>& searchField() const { return field_; }
    void setBackgroundImage(std::shared_ptr<UIImage> image) { layer()->setContents(std::move(image)); }
    void setPositionAdjustments(double ofSearchIcon, double ofText);  // to the right

    // Focus belongs to the field, so the bar reports itself as first responder exactly while its
    // field is.
    bool becomeFirstResponder() override { return field_->becomeFirstResponder(); }
    bool resignFirstResponder() override { return field_->resignFirstResponder(); }
    bool isFirstResponder() const override { return field_->isFirstResponder(); }
    void layoutSubviews() override;
    // Takes the width it is offered and insists on its own height: {320, 200} gives {320, 44}.
    CGSize sizeThatFits(CGSize size) const override { return {size.width, intrinsicContentSize().height}; }
    CGSize intrinsicContentSize() const override { return {UIViewNoIntrinsicMetric, 44}; }

protected:
    void didMake() override;

private:
    void tell(void (UISearchBarDelegate::*what)(UISearchBar&));
    void textFieldDidBeginEditing(UITextField&) override { tell(&UISearchBarDelegate::searchBarTextDidBeginEditing); }
    void textFieldDidEndEditing(UITextField&) override { tell(&UISearchBarDelegate::searchBarTextDidEndEditing); }
    bool textFieldShouldReturn(UITextField&) override;

    const std::shared_ptr<UITextField> field_ = make<UITextField>();
};

}  // namespace dulm
