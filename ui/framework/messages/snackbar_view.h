#pragma once
#include "platform/ui/constraints/layout_constraint.h"
#include "ui/kit/core/button.h"

namespace dulm {

/// The strip of a snackbar: a message of up to two lines, a button, and perhaps an arrow that points down at another view. Main thread.
class JEUSnackbarView : public UIView {
public:
    JEUSnackbarView(std::string message, const std::string& dismissText);
    const std::string message;
    const std::shared_ptr<UIImageView> arrowView = make<UIImageView>();

    // What it should have in its superview
    double width() const;
    double height() const;

    const std::shared_ptr<UILabel>& messageLabel() const { return messageLabel_; }
    void setMessageLabel(std::shared_ptr<UILabel> label);
    const std::shared_ptr<BWLButton>& dismissButton() const { return dismissButton_; }
    void setDismissButton(std::shared_ptr<BWLButton> button);

    std::shared_ptr<UIView> referenceView() const { return referenceView_.lock(); }
    void setReferenceView(std::weak_ptr<UIView> view);
    void updateArrowLocation();  // it shows only where it can stand right above that view's middle

    void didMoveToSuperview() override;
    void updateConstraints() override;

private:
    void replace(UIView* old, const std::shared_ptr<UIView>& with);
    std::optional<double> arrowPosition() const;

    std::shared_ptr<UILabel> messageLabel_;
    std::shared_ptr<BWLButton> dismissButton_;
    std::shared_ptr<NSLayoutConstraint> arrowPositionConstraint_;
    std::weak_ptr<UIView> referenceView_;
};

}  // namespace dulm
