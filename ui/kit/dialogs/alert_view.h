#pragma once
#include "ui/kit/dialogs/modal_view.h"
#include "ui/kit/table_model/table_view_actions.h"

namespace dulm {

class FUEAlertView;

/// Hears both, in this order, before the alert fades.
class FUEAlertViewDelegate {
public:
    virtual ~FUEAlertViewDelegate() = default;
    virtual void alertViewDidDisappear(FUEAlertView&) {}
    virtual void alertViewDidDisappear(FUEAlertView&, bool /*cancelAction*/) {}
};

/// A question or a notice in the middle of the screen. It springs up, and fades when it is answered. Main thread.
///
///     const auto alert = FUEAlertView::confirmationDialogWithAction(weakly(this, [this] { unpair(); }), "Unpair");
///     alert->setTitle("Unpair this watch?");
///     alert->show();
class FUEAlertView : public FUEModalView, public UITableViewDelegate {
public:
    FUEAlertView();

    // The common dialogs; the caller gives them their texts and shows them
    using Ref = std::shared_ptr<FUEAlertView>;
    static Ref dialog() { return make<FUEAlertView>(); }
    static Ref infoDialog(bool withDefaultAcknowledgeAction = true);
    static Ref errorDialog(bool withDefaultAcknowledgeAction = true);  // its title is red
    static Ref confirmationDialog() { return dialog(); }
    static Ref confirmationDialogWithAction(Job action, const std::string& actionTitle, const std::string& automationIdentifier = "",
                                            bool showsCancelButton = true);
    static Ref dialogWithRetryAction(Job retry, Job abortAction);
    void addCancelButtonWithAction(Job action = {});

    // What it shows; the card has more
    std::string title() const { return titleLabel()->text(); }
    void setTitle(const std::string& title) { titleLabel()->setText(title); }
    const std::shared_ptr<UILabel>& titleLabel() const { return dialogView()->titleLabel(); }
    std::string subtitle() const { return subtitleLabel()->text(); }
    void setSubtitle(const std::string& subtitle) { subtitleLabel()->setText(subtitle); }
    const std::shared_ptr<UILabel>& subtitleLabel() const { return dialogView()->subtitleLabel(); }
    const std::shared_ptr<UIImage>& icon() const { return dialogView()->imageView()->image(); }
    void setIcon(std::shared_ptr<UIImage> icon) { dialogView()->imageView()->setImage(std::move(icon)); }
    std::optional<UIColor> headerBackgroundColor() const { return dialogView()->headerBackgroundView()->backgroundColor(); }
    void setHeaderBackgroundColor(const std::optional<UIColor>& color) { dialogView()->headerBackgroundView()->setBackgroundColor(color); }
    const std::shared_ptr<UIImage>& titleBackgroundImage() const { return dialogView()->titleBackgroundImageView()->image(); }
    void setTitleBackgroundImage(std::shared_ptr<UIImage> image) { dialogView()->titleBackgroundImageView()->setImage(std::move(image)); }
    const UIEdgeInsets& titleBackgroundImageInsets() const { return dialogView()->titleBackgroundImageViewInsets; }
    void setTitleBackgroundImageInsets(const UIEdgeInsets& insets) { dialogView()->titleBackgroundImageViewInsets = insets; }

    const NSAttributedString& attributedText() const { return dialogView()->attributedTextLabel()->attributedText(); }
    void setAttributedText(const NSAttributedString& text) { dialogView()->attributedTextLabel()->setAttributedText(text); }
    NSTextAlignment attributedTextAlignment() const { return dialogView()->attributedTextLabel()->textAlignment(); }
    void setAttributedTextAlignment(NSTextAlignment alignment) { dialogView()->attributedTextLabel()->setTextAlignment(alignment); }
    void applyLink(const std::string& url, NSRange toAttributedTextInRange) { dialogView()->applyLink(url, toAttributedTextInRange); }
    void setAttributedTextLinkDidTapBlock(std::function<void(const std::string& url)> block);

    std::string checkboxText() const { return dialogView()->checkboxButton()->titleForState(UIControlStateNormal).value_or(""); }
    void setCheckboxText(const std::string& text) { dialogView()->checkboxButton()->setTitle(text, UIControlStateNormal); }
    bool checked() const { return dialogView()->checkboxButton()->isSelected(); }
    void setChecked(bool checked) { dialogView()->checkboxButton()->setSelected(checked); }

    std::shared_ptr<UIView> customContentView() const;
    void setCustomContentView(const std::shared_ptr<UIView>& view);
    const UIEdgeInsets& customContentViewInsets() const { return dialogView()->extraContentViewInsets(); }
    void setCustomContentViewInsets(const UIEdgeInsets& insets) { dialogView()->setExtraContentViewInsets(insets); }

    /// A list of choices to put into an alert; it doesn't scroll. Model and actions (may be null) are the caller's to keep.
    static std::shared_ptr<UITableView> tableViewWithModel(const std::shared_ptr<TableViewModel>& model,
                                                           const std::shared_ptr<TableViewActions>& actions,
                                                           const std::shared_ptr<UITableViewDelegate>& delegate);
    std::shared_ptr<UITableView> tableViewWithModel(const std::shared_ptr<TableViewModel>& model,
                                                    const std::shared_ptr<TableViewActions>& actions);
    std::optional<double> tableViewHeightForRow(UITableView& table, const NSIndexPath& path) override;

    std::weak_ptr<FUEAlertViewDelegate> delegate;
    double minimumVerticalMargin = 20;
    bool allowsTextInput = false;         // it stays above a keyboard that comes while it shows
    bool shouldPreserveKeyboard = false;  // an open keyboard stays open

    void show() override;
    void dismissWithCancelAction(bool cancel) override;
    void reposition() override;
    void revealDialog() override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;
    bool canBecomeFirstResponder() const override { return !shouldPreserveKeyboard; }
    virtual CGRect boundsForContainer() const;
    virtual CGRect frameForDialog() const;

protected:
    void didMake() override;

private:
    void keyboardUpdated(const Dictionary& userInfo);
    double keyboardHeight_ = 0;
};

/// Lets the folders below the screens show their errors in alerts (foundation/logging/error_dialog.h). Called once, at launch.
void showErrorsInAlertViews();

}  // namespace dulm
