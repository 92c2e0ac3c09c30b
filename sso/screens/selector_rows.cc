/*
 * Builds the rows and the header of the account selector. An identity row holds the state, such as
 * selected and editing, and its view reads that state to pick one accessory at most, which in turn
 * narrows the text. Row and view are tied by a weak link made in updateViewWithObject and cut on
 * reuse; through it a change of editing reaches the screen at once. Taps travel the other way,
 * from the view to the row and on to the row's weakly held delegate. The action rows share one
 * factory for icon, title and accessibility, and the header measures and lays out its label with
 * the same insets.
 */
#include "sso/screens/selector_rows.h"

#include "platform/base/format.h"
#include "sso/identity_private.h"
#include "sso/resources.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

// In points. The overhang shifts the check mark towards the edge, and the extra room moves the
// text of action rows away from their icon.
constexpr double checkMarkSide = 24, checkMarkOverhang = 2, extraRoomAfterIcon = 8;

static UIColor iconGrey() { return BWLColorGroup::greyColors()->darkerColor(); }

// ---- An identity

SSOAccountSelectorIdentityContentViewObject::SSOAccountSelectorIdentityContentViewObject(SSOIdentity::Ref identity,
                                                                                         ProfileSource profileSource,
                                                                                         std::weak_ptr<Delegate> accountDelegate)
    : SSOIdentityContentViewObject(std::move(identity), std::move(profileSource)), accountDelegate(std::move(accountDelegate)) {
    profileImageCircular = true;
}

ContentViewClass SSOAccountSelectorIdentityContentViewObject::contentViewClass() const {
    return ContentViewClass::of<SSOAccountSelectorIdentityContentView>();
}

void SSOAccountSelectorIdentityContentViewObject::setEditing(bool editing) {
    // Setting the same value again causes no refresh. A row without a view just keeps the value,
    // and the next view to show it reads it then.
    if (std::exchange(editing_, editing) == editing) return;
    if (const auto view = contentView()) view->updateViewWithObject(strong(this));
}

// Sets up what stays the same for the life of the view. The accessories get their sizes here but
// no superview; updateAccessoryViewVisibility adds the one that the row calls for.
void SSOAccountSelectorIdentityContentView::didMake() {
    SSOIdentityContentView::didMake();
    checkedView_->setFrame({0, 0, checkMarkSide, checkMarkSide});
    checkedView_->setImage(BWLIcon::imageWithType(BWLIconCheck, iconGrey()), UIControlStateNormal);
    // The check mark is a disabled button, which would be drawn dimmed without this.
    checkedView_->adjustsImageWhenDisabled = checkedView_->adjustsImageWhenHighlighted = false;
    checkedView_->setEnabled(false);
    // Touches on the check mark pass through to the row, so tapping there selects like tapping
    // anywhere else.
    checkedView_->setUserInteractionEnabled(false);

    removeButton_->setFlatButtonHasOpaqueBackground(true);
    removeButton_->setTitle(ssoText(SSOStringID::RemoveAccount), UIControlStateNormal);
    removeButton_->setAccessibilityLabel(ssoText(SSOStringID::RemoveAccount));
    removeButton_->setIsAccessibilityElement(true);
    removeButton_->addTarget({this, &SSOAccountSelectorIdentityContentView::removeDidTap}, UIControlEventTouchUpInside);
    // frameForAccessoryView and boundsForText rely on the size set here, so a change of title
    // needs another sizeToFit.
    removeButton_->sizeToFit();

    selectedSwitch_->setFrame({{}, BWLSwitch::size});
    // VoiceOver reads the row as a whole; accessibilityHint passes on the switch's hint.
    selectedSwitch_->setIsAccessibilityElement(false);
    selectedSwitch_->addTarget({this, &SSOAccountSelectorIdentityContentView::switchDidChange}, UIControlEventValueChanged);

    subDetailTextLabel_->setFont(detailTextFont());
    addSubview(subDetailTextLabel_);
}

// Cuts the link from the row to this view, but only while it still points here. If a row has moved
// from view 1 to view 2 and view 1 is reused afterwards, the row keeps pointing at view 2.
void SSOAccountSelectorIdentityContentView::letGoOfObject() {
    const auto row = accountSelectorIdentityObject();
    if (row && row->contentView().get() == this) row->contentView_.reset();  // another view may show it by now
}

void SSOAccountSelectorIdentityContentView::prepareForReuse() {
    // Has to come before the base class resets the view, because it finds the row through the
    // object still shown.
    letGoOfObject();
    SSOIdentityContentView::prepareForReuse();
}

// Gives the annotation that the filter left on the identity. It is empty while editing, and
// placeTextsWithAnnotation then leaves the two upper labels where the base class put them.
std::string SSOAccountSelectorIdentityContentView::subDetailTextFromObject(const NSObject& object) const {
    const auto* row = dynamic_cast<const Row*>(&object);
    const auto identity = row && !row->isEditing() ? SSOIdentityPrivate::of(row->identity) : nullptr;
    return identity ? identity->filterAnnotation() : "";
}

void SSOAccountSelectorIdentityContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    // The old row is released while it is still the shown object; the new one is linked only after
    // the base class has taken it over.
    letGoOfObject();
    SSOIdentityContentView::updateViewWithObject(object);
    const auto row = accountSelectorIdentityObject();
    if (row) row->contentView_ = weak(this);
    // The annotation copies the look of the detail text, so this must follow the base update,
    // which may change it.
    subDetailTextLabel_->setLineBreakMode(detailTextLabel()->lineBreakMode());
    subDetailTextLabel_->setTextColor(detailTextLabel()->textColor());
    subDetailTextLabel_->setText(subDetailTextFromObject(shownObject()));
    updateAccessoryViewVisibility();
    if (row) updateTextLabelVisibility(*row);
}

void SSOAccountSelectorIdentityContentView::updateTextLabelVisibility(const SSOIdentityContentViewObject& object) {
    // The base class picks its colour first; while editing, the dark one then replaces it.
    SSOIdentityContentView::updateTextLabelVisibility(object);
    const auto* row = dynamic_cast<const Row*>(&object);
    if (row && row->isEditing()) textLabel()->setTextColor(FUEResources::sharedInstance().darkTextColor());
}

// Editing wins over the switch, and the switch over the check mark. A row that is selected and
// being edited shows the remove button; one that is neither selected, edited nor using a switch
// shows nothing. Visibility, layout and text width all ask here, so they agree.
std::shared_ptr<UIView> SSOAccountSelectorIdentityContentView::shownAccessory() const {
    const auto row = accountSelectorIdentityObject();
    if (!row) return nullptr;
    if (row->isEditing()) return removeButton_;
    if (row->usesSwitchForSelection) return selectedSwitch_;
    return row->selected ? checkedView_ : nullptr;
}

void SSOAccountSelectorIdentityContentView::updateAccessoryViewVisibility() {
    const auto shown = shownAccessory();
    for (const std::shared_ptr<UIView>& accessory :
         std::initializer_list<std::shared_ptr<UIView>>{removeButton_, selectedSwitch_, checkedView_}) {
        // A reused view may still carry the accessory of its previous row, so the ones not wanted
        // are taken out each time.
        if (accessory != shown) accessory->removeFromSuperview();
    }
    if (shown && shown->superviewOrNull() != this) addSubview(shown);

    const auto row = accountSelectorIdentityObject();
    if (!row) return;
    // An identity that can't be selected shows its switch off and disabled, even if the row says
    // selected.
    const bool canSelect = row->identity && row->identity->canSelect();
    // The button's label is the same in each row, so the address tells which account it would
    // remove.
    removeButton_->setAccessibilityValue(row->identity ? row->identity->userEmail() : "");
    selectedSwitch_->setOn(row->selected && canSelect);
    selectedSwitch_->setEnabled(canSelect);
    // Set or cleared on each update, since a reused view would otherwise keep the trait of the row
    // before.
    setAccessibilityTrait(*this, UIAccessibilityTraitSelected, !row->isEditing() && row->selected);
}

// Where everything lies

CGRect SSOAccountSelectorIdentityContentView::frameForAccessoryView(const UIView& accessory) const {
    UIEdgeInsets around = padding();
    // A smaller right inset moves the check mark outwards. In a row 320 wide with a right padding
    // of 16, its right edge lies at 306 instead of 304, and its left at 282.
    if (&accessory == checkedView_.get()) around.right -= checkMarkOverhang;
    const CGRect room = bounds().insetBy(around);
    const CGSize size = accessory.bounds().size();
    // Rounding down keeps the accessory on whole points: 24 high in a room of 47 gives 11, not
    // 11.5.
    return {{room.maxX() - size.width, room.y + std::floor((room.height - size.height) / 2)}, size};
}

CGRect SSOAccountSelectorIdentityContentView::boundsForText() const {
    const CGRect area = SSOIdentityContentView::boundsForText();
    const auto accessory = shownAccessory();
    // The text gives up the accessory's width and one more padding as a gap. A check mark of 24
    // with a right padding of 16 takes 40 away.
    return accessory ? area.insetBy({.right = accessory->bounds().width + padding().right}) : area;
}

void SSOAccountSelectorIdentityContentView::layoutSubviews() {
    // The base class goes first, because placeTextsWithAnnotation reuses the label heights it has
    // worked out.
    SSOIdentityContentView::layoutSubviews();
    if (const auto accessory = shownAccessory()) accessory->setFrame(frameForAccessoryView(*accessory));
    placeTextsWithAnnotation();
    // All frames above are reckoned from left to right, so mirroring has to come after the last of
    // them.
    mirrorIfExactly<SSOAccountSelectorIdentityContentView>();
    // Copied at the very end, so the annotation follows whatever alignment the detail text ended
    // up with.
    subDetailTextLabel_->setTextAlignment(detailTextLabel()->textAlignment());
}

void SSOAccountSelectorIdentityContentView::placeTextsWithAnnotation() {
    if (subDetailTextLabel_->text().empty()) return subDetailTextLabel_->setFrame({});
    const CGRect area = boundsForText();
    const double title = textLabel()->frame().height, detail = detailTextLabel()->frame().height;
    const double distance = verticalDistanceBetweenLabelsFromObject(shownObject());
    // The detail height counts twice, once for the annotation, which uses the same font. A title
    // of 20, a detail of 16 and a distance of 2 make 20 + 32 + 4 = 56.
    const double block = title + (detail > 0 ? 2 * detail + 2 * distance : 0);
    // Centres the three lines as one block: 56 in an area of 72 starts 8 below its top.
    const double top = area.y + std::floor((area.height - block) / 2);
    textLabel()->setFrame({area.x, top, area.width, title});
    detailTextLabel()->setFrame({area.x, top + title + distance, area.width, detail});
    // The frame starts right under the detail text and is taller by the distance above and below.
    // A label centres its text, so with the numbers above the frame runs from 46 to 66 and the
    // text from 48 to 64, where the block ends.
    subDetailTextLabel_->setFrame({area.x, detailTextLabel()->frame().maxY(), area.width, detail + 2 * distance});
}

// The user

void SSOAccountSelectorIdentityContentView::removeDidTap() {
    const auto row = accountSelectorIdentityObject();
    // Without a row or a living delegate the tap does nothing. The local pointers keep both alive
    // during the call, even if the delegate drops the row from its list.
    const auto delegate = row ? row->accountDelegate.lock() : nullptr;
    if (delegate) delegate->accountSelectorIdentityContentViewDidTapRemove(*row);
}

void SSOAccountSelectorIdentityContentView::switchDidChange() {
    const auto row = accountSelectorIdentityObject();
    if (!row) return;
    const bool on = selectedSwitch_->isOn();
    // The row is brought up to date before the delegate hears of it, so both tell the same. A row
    // that doesn't use the switch keeps its own state and only reports.
    if (row->usesSwitchForSelection) row->selected = on;
    if (const auto delegate = row->accountDelegate.lock()) delegate->accountSelectorIdentityContentViewDidToggle(*row, on);
}

std::optional<std::string> SSOAccountSelectorIdentityContentView::accessibilityLabel() const {
    const auto label = SSOIdentityContentView::accessibilityLabel();
    const auto row = accountSelectorIdentityObject();
    // While editing, the label is worked into the removal text, with an empty string where the
    // base class has none.
    return row && row->isEditing() ? format(ssoText(SSOStringID::RemoveAccountLabelFormat), label.value_or("")) : label;
}

std::optional<std::string> SSOAccountSelectorIdentityContentView::accessibilityHint() const {
    const auto row = accountSelectorIdentityObject();
    // Rows without a switch keep the usual hint, also while editing. Rows with one take the
    // switch's hint, and have none while editing, when the switch is hidden.
    if (!row || !row->usesSwitchForSelection) return SSOIdentityContentView::accessibilityHint();
    return row->isEditing() ? std::nullopt : selectedSwitch_->accessibilityHint();
}

// ---- An action

ContentViewClass SSOActionContentViewObject::contentViewClass() const { return ContentViewClass::of<SSOActionContentView>(); }

static std::shared_ptr<SSOActionContentViewObject> actionRow(BWLIconType icon, SSOStringID title, const char* identifier) {
    const auto row =
        make<SSOActionContentViewObject>(SSOResources::iconInSquareFromIcon(*BWLIcon::imageWithType(icon, iconGrey())), ssoText(title));
    row->setAccessibilityIdentifier(identifier);
    // Adds the button trait to those the row has already instead of replacing them.
    row->setAccessibilityTraits(row->accessibilityTraits() | UIAccessibilityTraitButton);
    return row;
}

std::shared_ptr<SSOActionContentViewObject> SSOActionContentViewObject::addAccountRow(bool isFirst) {
    // Only the title depends on whether there are accounts yet; icon and identifier stay the same,
    // so the row can be found either way.
    const auto title = isFirst ? SSOStringID::ButtonSignIn : SSOStringID::ButtonAddAnotherAccount;
    return actionRow(BWLIconAdd, title, kSSOAccessibilityIdentifierSignInAddAccountButton);
}

std::shared_ptr<SSOActionContentViewObject> SSOActionContentViewObject::manageAccountsRow() {
    const auto row = actionRow(BWLIconSettings, SSOStringID::ButtonManageAccounts, kSSOAccessibilityIdentifierSignInManageButton);
    // VoiceOver reads this text in place of the title on screen.
    row->setAccessibilityLabel(ssoText(SSOStringID::ButtonManage));
    return row;
}

UIEdgeInsets SSOActionContentView::textInsetsFromObject(const NSObject& object) const {
    UIEdgeInsets insets = FUETextContentView::textInsetsFromObject(object);
    // Widens whatever inset the base class reckons for the icon, so the text starts 8 points
    // further in.
    insets.left += extraRoomAfterIcon;
    return insets;
}

void SSOActionContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    // After the base layout, as mirroring works on finished frames.
    mirrorIfExactly<SSOActionContentView>();
}

ContentViewClass SSOSingleAppSignOutContentViewObject::contentViewClass() const {
    return ContentViewClass::of<SSOSingleAppSignOutContentView>();
}

void SSOSingleAppSignOutContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    mirrorIfExactly<SSOSingleAppSignOutContentView>();
}

ContentViewClass SSOSingleAppSignOutBottomSheetContentViewObject::contentViewClass() const {
    return ContentViewClass::of<SSOSingleAppSignOutBottomSheetContentView>();
}

// ---- The header

SSOAccountHeaderLabelView::SSOAccountHeaderLabelView(const CGRect& frame, const std::string& title) : UIView(frame) {
    label_->setText(title);
    // Zero means no limit on lines, which the unlimited height in sizeThatFits counts on.
    label_->setNumberOfLines(0);
    label_->setLineBreakMode(NSLineBreakByWordWrapping);
    label_->setFont(FUEResources::sharedInstance().mediumTextFontWithSize(16));
    label_->setTextColor(FUEResources::sharedInstance().mediumTextColor());
    if (FUEIsRTLLayout()) label_->setTextAlignment(NSTextAlignmentRight);
    addSubview(label_);
}

UIEdgeInsets SSOAccountHeaderLabelView::contentInset() {
    // Left and right are alike, so the header needs no mirroring in right-to-left layouts; only
    // the text alignment is changed for them. Any device other than a phone gets the wider insets.
    return UIDevice::current().idiom == UIDevice::Phone ? UIEdgeInsets{15, 20, 5, 20} : UIEdgeInsets{20, 35, 10, 35};
}

CGSize SSOAccountHeaderLabelView::sizeThatFits(CGSize size) const {
    const UIEdgeInsets inset = contentInset();
    // The label is measured at the width it will really get. On a phone, 320 leaves 280 for the
    // text; if that takes 40 in height, the header asks for 15 + 40 + 5 = 60.
    const CGSize room{size.width - inset.left - inset.right, std::numeric_limits<double>::max()};
    return {size.width, inset.top + label_->sizeThatFits(room).height + inset.bottom};
}

void SSOAccountHeaderLabelView::layoutSubviews() {
    UIView::layoutSubviews();
    // The same insets as in sizeThatFits, or the text would be cut off in a frame of the measured
    // height.
    label_->setFrame(bounds().insetBy(contentInset()));
}

}  // namespace dulm
