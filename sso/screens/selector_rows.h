#pragma once
#include "sso/screens/identity_row.h"
#include "ui/kit/controls/switch.h"
#include "ui/kit/core/button.h"

namespace dulm {

class SSOAccountSelectorIdentityContentView;
class SSOAccountSelectorIdentityContentViewObject;

class SSOAccountSelectorIdentityContentViewDelegate {
public:
    using Row = SSOAccountSelectorIdentityContentViewObject;
    virtual ~SSOAccountSelectorIdentityContentViewDelegate() = default;
    virtual void accountSelectorIdentityContentViewDidTapRemove(Row& row) = 0;
    virtual void accountSelectorIdentityContentViewDidToggle(Row& row, bool didToggleSwitch) = 0;
};

/// An identity in the account selector: with a check mark when it is selected, a switch where several may be, or a button that removes it.
/// Main thread.
class SSOAccountSelectorIdentityContentViewObject : public SSOIdentityContentViewObject {
public:
    using Delegate = SSOAccountSelectorIdentityContentViewDelegate;
    SSOAccountSelectorIdentityContentViewObject(SSOIdentity::Ref identity, ProfileSource profileSource,
                                                std::weak_ptr<Delegate> accountDelegate);
    ContentViewClass contentViewClass() const override;

    bool isEditing() const { return editing_; }
    void setEditing(bool editing);  // the view follows at once
    bool selected = false;
    bool usesSwitchForSelection = false;
    const std::weak_ptr<Delegate> accountDelegate;
    std::shared_ptr<SSOAccountSelectorIdentityContentView> contentView() const {
        return contentView_.lock();
    }  // null while no view shows it

private:
    friend class SSOAccountSelectorIdentityContentView;
    bool editing_ = false;
    std::weak_ptr<SSOAccountSelectorIdentityContentView> contentView_;
};

class SSOAccountSelectorIdentityContentView : public SSOIdentityContentView {
public:
    using SSOIdentityContentView::SSOIdentityContentView;
    using Row = SSOAccountSelectorIdentityContentViewObject;

    std::shared_ptr<Row> accountSelectorIdentityObject() const { return objectAs<Row>(); }
    const std::shared_ptr<UIButton>& checkedView() const { return checkedView_; }
    const std::shared_ptr<BWLButton>& removeButton() const { return removeButton_; }
    const std::shared_ptr<BWLSwitch>& selectedSwitch() const { return selectedSwitch_; }
    const std::shared_ptr<UILabel>& subDetailTextLabel() const { return subDetailTextLabel_; }

    virtual std::string subDetailTextFromObject(const NSObject& object) const;  // why the application won't have the identity
    CGRect frameForAccessoryView(const UIView& accessory) const;
    CGRect boundsForText() const override;
    void updateTextLabelVisibility(const SSOIdentityContentViewObject& object) override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;
    std::optional<std::string> accessibilityLabel() const override;
    std::optional<std::string> accessibilityHint() const override;

protected:
    void didMake() override;

private:
    void letGoOfObject();
    std::shared_ptr<UIView> shownAccessory() const;  // the one that the row calls for, or null
    void updateAccessoryViewVisibility();
    void placeTextsWithAnnotation();
    void removeDidTap();
    void switchDidChange();

    const std::shared_ptr<UIButton> checkedView_ = make<UIButton>();
    const std::shared_ptr<BWLButton> removeButton_ = BWLButton::flatButton(BWLColorGroup::quembaRedColors());
    const std::shared_ptr<BWLSwitch> selectedSwitch_ = BWLSwitch::switchControl();
    const std::shared_ptr<UILabel> subDetailTextLabel_ = make<UILabel>();
};

/// A row that does something: an icon and a text, in line with the rows of the identities.
class SSOActionContentViewObject : public FUETextContentViewObject {
public:
    SSOActionContentViewObject(std::shared_ptr<UIImage> icon, std::string text)
        : FUETextContentViewObject(std::move(text), "", std::move(icon)) {}
    ContentViewClass contentViewClass() const override;

    // The same in every list of accounts
    static std::shared_ptr<SSOActionContentViewObject> addAccountRow(bool isFirst);  // "Sign in", where there is none yet
    static std::shared_ptr<SSOActionContentViewObject> manageAccountsRow();
};

class SSOActionContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    UIEdgeInsets textInsetsFromObject(const NSObject& object) const override;
    void layoutSubviews() override;
};

// The row by which the user leaves the application without an account, in a list and in a bottom sheet.

class SSOSingleAppSignOutContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override;
};

class SSOSingleAppSignOutContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    double minimumTextFontSize() const override { return 10; }
    void layoutSubviews() override;
};

class SSOSingleAppSignOutBottomSheetContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override;
};

class SSOSingleAppSignOutBottomSheetContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    UIEdgeInsets padding() const override { return {.top = 24, .left = 24, .bottom = 20, .right = 24}; }
};

/// The text above a list of accounts.
class SSOAccountHeaderLabelView : public UIView {
public:
    explicit SSOAccountHeaderLabelView(const CGRect& frame = {}, const std::string& title = "");
    const std::shared_ptr<UILabel>& label() const { return label_; }
    static UIEdgeInsets contentInset();
    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    const std::shared_ptr<UILabel> label_ = make<UILabel>();
};

}  // namespace dulm
