#pragma once
#include "platform/ui/text_field.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// A title, and beside it one line that the user can edit. Main thread.
class FUETextFieldContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override;

    std::string text;  // follows what is typed
    std::string placeholder;
    bool textFieldEnabled = true;
    UIKeyboardType keyboardType = UIKeyboardTypeDefault;
    int64_t elementID = 0;  // the field's tag, by which its delegate knows the row
    std::weak_ptr<UITextFieldDelegate> textFieldDelegate;
};

class FUETextFieldContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    const std::shared_ptr<UITextField>& textField() const { return textField_; }

    double textHeightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    bool isAccessibilityElement() const override { return false; }  // its field is, under the title's name

protected:
    void didMake() override;

private:
    void keepText();
    const std::shared_ptr<UITextField> textField_ = make<UITextField>();
};

}  // namespace dulm
