/*
 * Supplies the rows of the location settings as pairs: an object that holds a row's content, and a
 * view that shows it. Factories fill the objects with texts, state and a delegate; each object
 * names its view through `contentViewClass`, and the view reads the object back with `objectAs`
 * whenever it updates, measures or describes itself to a screen reader. Views keep hardly any
 * state of their own, so a view can be given another object. The button at the end reports its
 * taps to a delegate that is held weakly.
 */
#include "location_reporting/screens/settings_rows.h"

#include "foundation/categories/date_text.h"
#include "location_reporting/rules/texts.h"
#include "platform/system/system_log.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double gridUnit = 8;
// 9 * 8 = 72 points; the text inset below is 7 * 8 = 56 points from the left.
constexpr double switchRowHeight = 9 * gridUnit;
constexpr UIEdgeInsets switchTextInsets{0, 7 * gridUnit, 0, 0};

static UIColor blue() { return BWLColorGroup::quembaBlueColors()->regularColor(); }

// Only writes the line. The factories that call it return null themselves.
static void logMissing(const char* className, const char* what) { NSLog(std::string(className) + " requires a valid " + what + "."); }

// ---- Texts ----

namespace {
// The whole row is one element for a screen reader, spoken as plain text. What is read comes from
// the label at the moment of asking, so it follows the text on screen.
class ULRSettingsConsentContentView : public FUEWrappedTextContentView {
public:
    using FUEWrappedTextContentView::FUEWrappedTextContentView;
    void layoutSubviews() override {
        FUEWrappedTextContentView::layoutSubviews();
        // Has to follow the base class's layout, which sets the frames. The class named here is
        // the one that overrides the method, so a subclass with its own layout names itself, as
        // the views below do.
        mirrorIfExactly<ULRSettingsConsentContentView>();
    }
    bool isAccessibilityElement() const override { return true; }
    std::optional<std::string> accessibilityLabel() const override { return textLabel()->text(); }
    uint64_t accessibilityTraits() const override { return UIAccessibilityTraitStaticText; }
};
}  // namespace

ULRSettingsConsentContentViewObject::ULRSettingsConsentContentViewObject(const std::string& text) : FUEWrappedTextContentViewObject(text) {
    textColor = BWLColorGroup::greyColors()->regularColor();
    textFont = FUETypography::body1Font();
}

std::shared_ptr<ULRSettingsConsentContentViewObject> ULRSettingsConsentContentViewObject::longConsentObject() {
    return make<ULRSettingsConsentContentViewObject>(ULRTexts::locationHistoryLongConsentText());
}

std::shared_ptr<ULRSettingsConsentContentViewObject> ULRSettingsConsentContentViewObject::shortConsentObject() {
    return make<ULRSettingsConsentContentViewObject>(ULRTexts::locationHistoryShortConsentText());
}

// The view class is local to this file, so code elsewhere can't name it and gets it from here.
ContentViewClass ULRSettingsConsentContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsConsentContentView>();
}

// Builds the error rows. The delegate decides whether there is something to press: rows made
// without one get an empty button title.
static ULRSettingsErrorContentViewObject::Row errorRow(const std::string& title, const std::string& detail,
                                                       ULRSettingsErrorContentViewObject::Delegate delegate = {}) {
    auto row = make<FUEErrorContentViewObject>(title, detail, std::move(delegate));
    // Asks the row's delegate because the parameter has just been moved from. A weak pointer that
    // was never set counts as expired too. The choice is made once: if the delegate goes away
    // later, the title stays.
    row->buttonTitle = row->delegate.expired() ? "" : ULRTexts::tryAgainLabel();
    return row;
}

ULRSettingsErrorContentViewObject::Row ULRSettingsErrorContentViewObject::unknownErrorObject(Delegate delegate) {
    return errorRow(ULRTexts::unknownFailureWarningTitle(), ULRTexts::unknownFailureWarningMessage(), std::move(delegate));
}

ULRSettingsErrorContentViewObject::Row ULRSettingsErrorContentViewObject::serverUnreachableObject(Delegate delegate) {
    return errorRow(ULRTexts::networkUnavailableWarningTitle(), ULRTexts::networkUnavailableLocationHistoryWarningMessage(),
                    std::move(delegate));
}

// This row and the two after it pass no delegate, so they only inform and offer no new try.
ULRSettingsErrorContentViewObject::Row ULRSettingsErrorContentViewObject::restrictedUserObject() {
    return errorRow(ULRTexts::restrictedUserWarningTitle(), ULRTexts::restrictedUserWarningMessage());
}

ULRSettingsErrorContentViewObject::Row ULRSettingsErrorContentViewObject::locationServicesUnavailableObject() {
    return errorRow(ULRTexts::locationServicesUnavailableWarningTitle(), ULRTexts::locationServicesUnavailableWarningMessage());
}

ULRSettingsErrorContentViewObject::Row ULRSettingsErrorContentViewObject::backgroundAppRefreshDeniedObject() {
    return errorRow(ULRTexts::backgroundAppRefreshDeniedWarningTitle(), ULRTexts::backgroundAppRefreshDeniedWarningMessage());
}

// ---- Links ----

namespace {
// Serves both kinds of link row. They look the same, and the type of the object decides only how a
// screen reader announces them.
class ULRSettingsLinkContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override {
        FUETextContentView::updateViewWithObject(object);
        // Set after the base class's update, so that blue is the colour that remains whatever the
        // update chose.
        textLabel()->setTextColor(blue());
    }
    void layoutSubviews() override {
        FUETextContentView::layoutSubviews();
        mirrorIfExactly<ULRSettingsLinkContentView>();
    }
    // A row that carries its text with it is announced as a button, one that carries a URL as a
    // link. With no object, or one of another kind, there is no trait.
    uint64_t accessibilityTraits() const override {
        if (objectAs<ULRSettingsTextLinkContentViewObject>()) return UIAccessibilityTraitButton;
        return objectAs<ULRSettingsExternalLinkContentViewObject>() ? UIAccessibilityTraitLink : UIAccessibilityTraitNone;
    }
};
}  // namespace

ULRSettingsTextLinkContentViewObject::ULRSettingsTextLinkContentViewObject(const std::string& title, const std::string& text)
    : FUETextContentViewObject(title), alertDisclosureText(text) {}

// Makes the row only when both texts are there. They are tested separately, so two empty ones give
// two lines in the log and a single null. Callers have to expect that null.
std::shared_ptr<ULRSettingsTextLinkContentViewObject> ULRSettingsTextLinkContentViewObject::create(const std::string& title,
                                                                                                   const std::string& alertDisclosureText) {
    if (title.empty()) logMissing("ULRSettingsTextLinkContentViewObject", "title");
    if (alertDisclosureText.empty()) logMissing("ULRSettingsTextLinkContentViewObject", "text");
    return title.empty() || alertDisclosureText.empty() ? nullptr : make<ULRSettingsTextLinkContentViewObject>(title, alertDisclosureText);
}

// The long consent text is what the link discloses here, not the text of the row. As it goes
// through `create`, this too is null when either text is empty.
std::shared_ptr<ULRSettingsTextLinkContentViewObject> ULRSettingsTextLinkContentViewObject::consentLearnMoreObject() {
    return create(ULRTexts::learnMoreLinkLabel(), ULRTexts::locationHistoryLongConsentText());
}

ContentViewClass ULRSettingsTextLinkContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsLinkContentView>();
}

ULRSettingsExternalLinkContentViewObject::ULRSettingsExternalLinkContentViewObject(const std::string& title, const std::string& url)
    : FUETextContentViewObject(title), externalURL(url) {}

// Follows the same rule as the text link: null, and a line for each missing part. Only emptiness
// is tested; the form of the URL isn't looked at.
std::shared_ptr<ULRSettingsExternalLinkContentViewObject> ULRSettingsExternalLinkContentViewObject::create(const std::string& title,
                                                                                                           const std::string& externalURL) {
    if (title.empty()) logMissing("ULRSettingsExternalLinkContentViewObject", "title");
    if (externalURL.empty()) logMissing("ULRSettingsExternalLinkContentViewObject", "external URL");
    return title.empty() || externalURL.empty() ? nullptr : make<ULRSettingsExternalLinkContentViewObject>(title, externalURL);
}

std::shared_ptr<ULRSettingsExternalLinkContentViewObject> ULRSettingsExternalLinkContentViewObject::learnMoreObject() {
    return create(ULRTexts::learnMoreLinkLabel(), ulrRestrictionHelpURL());
}

// Leads to the same URL as the button at the end of the settings; only the label differs.
std::shared_ptr<ULRSettingsExternalLinkContentViewObject> ULRSettingsExternalLinkContentViewObject::allReportingDevicesObject() {
    return create(ULRTexts::allDevicesForThisAccountLinkLabel(), ulrLocationHistoryURL());
}

ContentViewClass ULRSettingsExternalLinkContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsLinkContentView>();
}

// ---- Switches ----

namespace {

// What both kinds of switch share: font, inset and height.
class LocationSwitchContentView : public FUESwitchContentView {
public:
    using FUESwitchContentView::FUESwitchContentView;
    UIFont textFont() const override { return FUETypography::subheadFont(); }
    UIEdgeInsets textInsetsFromObject(const NSObject&) const override { return switchTextInsets; }
    // Ignores both the object and the width, so a longer text doesn't make the row taller.
    std::optional<double> heightForObject(const NSObject&, double) const override { return switchRowHeight; }
};

// Its words depend on the switch: the visible text says on or off, while a screen reader gets the
// unchanging name of the setting.
class ULRSettingsLocationHistorySwitchContentView : public LocationSwitchContentView {
public:
    using LocationSwitchContentView::LocationSwitchContentView;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override {
        LocationSwitchContentView::updateViewWithObject(object);
        // Position and text both come from the row's `isOn`, so they agree after an update. An
        // object that isn't a switch row leaves the position alone.
        if (const auto row = objectAs<FUESwitchContentViewObject>()) setOn(row->isOn(), true);
        textLabel()->setBackgroundColor(UIColor::clearColor());
    }
    // Looks at the object it is handed, not the one the view holds, so it also answers for a row
    // that isn't shown yet. An object of another kind gets the text for off.
    LabelText textFromObject(const NSObject& object) const override {
        const auto* const row = dynamic_cast<const FUESwitchContentViewObject*>(&object);
        return row && row->isOn() ? ULRTexts::locationHistorySwitchOnLabel() : ULRTexts::locationHistorySwitchOffLabel();
    }
    void layoutSubviews() override {
        LocationSwitchContentView::layoutSubviews();
        mirrorIfExactly<ULRSettingsLocationHistorySwitchContentView>();
    }
    std::optional<std::string> accessibilityLabel() const override { return ULRTexts::locationHistorySettingTitle(); }
};

class ULRSettingsReportingDeviceSwitchContentView : public LocationSwitchContentView {
public:
    using LocationSwitchContentView::LocationSwitchContentView;
    void layoutSubviews() override {
        LocationSwitchContentView::layoutSubviews();
        mirrorIfExactly<ULRSettingsReportingDeviceSwitchContentView>();
    }
    std::optional<std::string> accessibilityLabel() const override {
        const auto row = objectAs<ULRSettingsReportingDeviceSwitchContentViewObject>();
        // A row without a remote device stands for the device in hand and is read with the title
        // for that; otherwise the remote device's name is read.
        return row && row->remoteDevice ? row->remoteDevice->prettyName() : ULRTexts::locationReportingTitleForCurrentDevice();
    }
};

}  // namespace

// Both texts are empty because the view chooses its own from the state. The row starts as off,
// whatever the setting is, since nothing here asks for it.
ULRSettingsLocationHistorySwitchContentViewObject::ULRSettingsLocationHistorySwitchContentViewObject(Delegate delegate)
    : FUESwitchContentViewObject("", "", BWLColorGroup::quembaBlueColors(), false, 0, std::move(delegate)) {}

ContentViewClass ULRSettingsLocationHistorySwitchContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsLocationHistorySwitchContentView>();
}

ULRSettingsReportingDeviceSwitchContentViewObject::ULRSettingsReportingDeviceSwitchContentViewObject(
    const std::string& text, const std::string& detailText, bool on, Delegate delegate, std::shared_ptr<ULRRemoteDevice> remoteDevice)
    : FUESwitchContentViewObject(text, detailText, BWLColorGroup::quembaBlueColors(), on, 0, std::move(delegate)),
      remoteDevice(std::move(remoteDevice)) {}

const char* ULRSettingsReportingDeviceSwitchContentViewObject::currentDeviceIconName() {
    return FUEIsPad() ? "bwl_ic_tablet_mac" : "bwl_ic_phone_iphone";
}

std::shared_ptr<ULRSettingsReportingDeviceSwitchContentViewObject>
ULRSettingsReportingDeviceSwitchContentViewObject::currentDeviceSwitchObject(Delegate delegate) {
    // Starts as off without consulting the setting, and names no remote device, by which the view
    // knows that it is this device.
    auto row = make<ULRSettingsReportingDeviceSwitchContentViewObject>(ULRTexts::currentDeviceName(), "", false, std::move(delegate));
    row->image = BWLIcon::imageWithName(currentDeviceIconName(), UIColor::blackColor());
    return row;
}

// The device must not be null: it is used at once. Its state is read when the row is made, so
// later changes to the device don't move this row's switch.
std::shared_ptr<ULRSettingsReportingDeviceSwitchContentViewObject>
ULRSettingsReportingDeviceSwitchContentViewObject::remoteDeviceSwitchObject(std::shared_ptr<ULRRemoteDevice> device, Delegate delegate) {
    const std::string lastReport = stringWithDateStyle(device->lastReportTimestamp(), NSDateFormatter::MediumStyle);
    // The device is copied into the row, not moved. The other arguments of this call read it too,
    // in no fixed order, and the restriction is read after it.
    auto row = make<ULRSettingsReportingDeviceSwitchContentViewObject>(device->prettyName(), ULRTexts::deviceLastReported(lastReport).text,
                                                                       device->isReportingEnabled(), std::move(delegate), device);
    // A restricted device still shows whether it reports, but its switch can't be used.
    row->enabled = !device->isRestricted();
    return row;
}

ContentViewClass ULRSettingsReportingDeviceSwitchContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsReportingDeviceSwitchContentView>();
}

// ---- The title of a section ----

namespace {
/// A screen reader passes over it: the row below says the same.
class ULRSettingsSectionHeaderContentView : public FUESectionHeaderContentView {
public:
    using FUESectionHeaderContentView::FUESectionHeaderContentView;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override {
        FUESectionHeaderContentView::updateViewWithObject(object);
        // A label is an element for screen readers by default, even inside a view that isn't one.
        // Without this line the title would still be read.
        textLabel()->setIsAccessibilityElement(isAccessibilityElement());
    }
    // The row decides, and without a row of this kind the answer is no.
    bool isAccessibilityElement() const override {
        const auto row = objectAs<ULRSettingsSectionHeaderContentViewObject>();
        return row && row->isAccessibilityElement();
    }
    void layoutSubviews() override {
        FUESectionHeaderContentView::layoutSubviews();
        mirrorIfExactly<ULRSettingsSectionHeaderContentView>();
    }
};
}  // namespace

std::shared_ptr<ULRSettingsSectionHeaderContentViewObject> ULRSettingsSectionHeaderContentViewObject::locationReportingObject() {
    auto row = make<ULRSettingsSectionHeaderContentViewObject>(ULRTexts::currentDeviceLabel());
    // The view picks this up on its next update, for itself and for its label.
    row->setIsAccessibilityElement(false);
    return row;
}

ContentViewClass ULRSettingsSectionHeaderContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsSectionHeaderContentView>();
}

// ---- The button to the history ----

constexpr double buttonMargin = 2 * gridUnit;

ULRSettingsManageLocationHistoryContentViewObject::ULRSettingsManageLocationHistoryContentViewObject(Delegate delegate)
    : buttonText(ULRTexts::manageLocationHistoryButtonLabel()),
      manageLocationHistoryURL(ulrLocationHistoryURL()),
      delegate(std::move(delegate)) {
    // Makes the list treat the row as the footer of its section, not as an ordinary item.
    elementKind = FUEContentViewElementKindSectionFooter;
}

ContentViewClass ULRSettingsManageLocationHistoryContentViewObject::contentViewClass() const {
    return ContentViewClass::of<ULRSettingsManageLocationHistoryContentView>();
}

void ULRSettingsManageLocationHistoryContentView::didMake() {
    FUEBaseContentView::didMake();
    const auto& label = manageLocationHistoryButton_->titleLabel();
    // Zero means as many lines as the text needs. `heightForButtonText` measures by the same rule.
    label->setNumberOfLines(0);
    label->setTextAlignment(NSTextAlignmentCenter);
    // It is a button to the touch but leads to a URL, so it is announced as a link.
    manageLocationHistoryButton_->setAccessibilityTraits(UIAccessibilityTraitLink);
    manageLocationHistoryButton_->addTarget({this, &ULRSettingsManageLocationHistoryContentView::buttonPressed},
                                            UIControlEventTouchUpInside);
    addSubview(manageLocationHistoryButton_);
}

// Used both for the row's height and for the button's frame, so the two go by the same measure.
// The margins of 16 points on each side come off first: at a width of 320 the text wraps at 288.
// An object of another kind measures 0.
double ULRSettingsManageLocationHistoryContentView::heightForButtonText(const NSObject& object, double width) {
    const auto* const row = dynamic_cast<const ULRSettingsManageLocationHistoryContentViewObject*>(&object);
    const UIFont font = FUETypography::buttonFont();
    // The smallest font size equals the normal one, so a long text wraps and isn't shrunk to fit.
    const LabelRules rules{.font = font, .numberOfLines = 0, .minimumFontSize = font.pointSize()};
    return row ? FUETextContentView::heightOfString(row->buttonText, rules, width - 2 * buttonMargin) : 0;
}

std::optional<double> ULRSettingsManageLocationHistoryContentView::heightForObject(const NSObject& object, double width) const {
    // Adds 48 points to the text: 16 above the button, and 32 for its vertical insets and the
    // space below. A text 20 points high gives a row of 68.
    return heightForButtonText(object, width) + 6 * gridUnit;
}

void ULRSettingsManageLocationHistoryContentView::layoutSubviews() {
    FUEBaseContentView::layoutSubviews();
    // Without an object there is no text to measure, and the button keeps the frame it had.
    if (!object()) return;
    const double width = bounds().width;
    const UIEdgeInsets insets = manageLocationHistoryButton_->contentEdgeInsets();
    // The insets are asked of the button, so a change to them moves its lower edge.
    // `heightForObject` doesn't ask for them: its fixed 48 points have to leave room.
    const double height = insets.top + heightForButtonText(*object(), width) + insets.bottom;
    manageLocationHistoryButton_->setFrame({buttonMargin, buttonMargin, width - 2 * buttonMargin, height});
}

void ULRSettingsManageLocationHistoryContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    const auto row = objectAs<ULRSettingsManageLocationHistoryContentViewObject>();
    // An object of another kind empties the title, so the text of an earlier row can't stay.
    manageLocationHistoryButton_->setTitle(row ? row->buttonText : "", UIControlStateNormal);
}

void ULRSettingsManageLocationHistoryContentView::prepareForReuse() {
    FUEBaseContentView::prepareForReuse();
    // Clears the title between two rows, before the next object arrives.
    manageLocationHistoryButton_->setTitle("", UIControlStateNormal);
}

void ULRSettingsManageLocationHistoryContentView::buttonPressed() {
    const auto row = objectAs<ULRSettingsManageLocationHistoryContentViewObject>();
    // The lock keeps the delegate alive during the call, and `row` does the same for the object
    // passed to it. If either is gone, the tap does nothing.
    const auto delegate = row ? row->delegate.lock() : nullptr;
    if (delegate) delegate->manageLocationHistoryButtonPressed(*row);
}

}  // namespace dulm
