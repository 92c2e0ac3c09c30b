/*
 * Defines the row objects from which the settings screen fills its model, most of them made by
 * static factories. Each row class names the view that draws it through contentViewClass. The
 * screen tells its switches and links apart by dynamic cast, so the type of a row decides what a
 * flip or a tap does. Link rows just carry their text or URL, and the screen does the opening.
 * Switches and the history button report to a delegate held by weak pointer.
 */
#pragma once
#include "location_reporting/server/remote_device.h"
#include "ui/kit/controls/switch_row.h"
#include "ui/kit/core/button.h"
#include "ui/kit/rows/error_row.h"
#include "ui/kit/rows/section_header_row.h"

// The rows of the library's own settings screen: the kit's, with the library's texts. Main thread.

namespace dulm {

/// What the user agrees to.
class ULRSettingsConsentContentViewObject : public FUEWrappedTextContentViewObject {
public:
    // Shown while location history is off; the short text takes its place once history is on.
    static std::shared_ptr<ULRSettingsConsentContentViewObject> longConsentObject();
    static std::shared_ptr<ULRSettingsConsentContentViewObject> shortConsentObject();
    explicit ULRSettingsConsentContentViewObject(const std::string& text);
    ContentViewClass contentViewClass() const override;
};

/// Why it doesn't work, and a button where trying again may help.
struct ULRSettingsErrorContentViewObject {
    using Row = std::shared_ptr<FUEErrorContentViewObject>;
    using Delegate = FUEErrorContentViewObject::Delegate;
    static Row unknownErrorObject(Delegate delegate);
    static Row serverUnreachableObject(Delegate delegate);
    // This and the two below take no delegate, so they have nobody to report a retry to.
    static Row restrictedUserObject();
    static Row locationServicesUnavailableObject();
    static Row backgroundAppRefreshDeniedObject();
};

/// A link to a text, which a dialog shows.
class ULRSettingsTextLinkContentViewObject : public FUETextContentViewObject {
public:
    static std::shared_ptr<ULRSettingsTextLinkContentViewObject> create(const std::string& title, const std::string& alertDisclosureText);
    static std::shared_ptr<ULRSettingsTextLinkContentViewObject> consentLearnMoreObject();
    ContentViewClass contentViewClass() const override;

    // Fixed at creation. The screen reads it when the row is tapped and shows it as the dialog's
    // subtitle.
    const std::string alertDisclosureText;

private:
    // The constructor is private and make is let in, so that an instance is held by a shared
    // pointer from the start.
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRSettingsTextLinkContentViewObject(const std::string& title, const std::string& text);
};

/// A link to a page.
class ULRSettingsExternalLinkContentViewObject : public FUETextContentViewObject {
public:
    static std::shared_ptr<ULRSettingsExternalLinkContentViewObject> create(const std::string& title, const std::string& externalURL);
    static std::shared_ptr<ULRSettingsExternalLinkContentViewObject> learnMoreObject();
    static std::shared_ptr<ULRSettingsExternalLinkContentViewObject> allReportingDevicesObject();
    ContentViewClass contentViewClass() const override;

    // Opened as it stands, without the signed-in address that the screen requests for the history
    // button.
    const std::string externalURL;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRSettingsExternalLinkContentViewObject(const std::string& title, const std::string& url);
};

// Adds no data to the kit's switch. Its type is what counts: the screen's switch handler casts to
// it to tell a change of history from a change of reporting.
class ULRSettingsLocationHistorySwitchContentViewObject : public FUESwitchContentViewObject {
public:
    using Delegate = std::weak_ptr<FUESwitchContentViewDelegate>;
    explicit ULRSettingsLocationHistorySwitchContentViewObject(Delegate delegate);
    ContentViewClass contentViewClass() const override;
};

/// Whether a device reports the account's locations.
class ULRSettingsReportingDeviceSwitchContentViewObject : public FUESwitchContentViewObject {
public:
    using Delegate = std::weak_ptr<FUESwitchContentViewDelegate>;
    // The caller sets the switch to the reported state afterwards, with setOn.
    static std::shared_ptr<ULRSettingsReportingDeviceSwitchContentViewObject> currentDeviceSwitchObject(Delegate delegate);
    static std::shared_ptr<ULRSettingsReportingDeviceSwitchContentViewObject> remoteDeviceSwitchObject(
        std::shared_ptr<ULRRemoteDevice> device, Delegate delegate);
    static const char* currentDeviceIconName();
    // Leaving out the last argument makes a row for this device, because remoteDevice is then
    // null.
    ULRSettingsReportingDeviceSwitchContentViewObject(const std::string& text, const std::string& detailText, bool on, Delegate delegate,
                                                      std::shared_ptr<ULRRemoteDevice> remoteDevice = nullptr);
    ContentViewClass contentViewClass() const override;

    const std::shared_ptr<ULRRemoteDevice> remoteDevice;  // null: this device
};

/// The title over this device's row.
class ULRSettingsSectionHeaderContentViewObject : public FUESectionHeaderContentViewObject {
public:
    using FUESectionHeaderContentViewObject::FUESectionHeaderContentViewObject;
    static std::shared_ptr<ULRSettingsSectionHeaderContentViewObject> locationReportingObject();
    ContentViewClass contentViewClass() const override;
};

// Declared ahead because the delegate's method names the row class, while the row class names the
// delegate.
class ULRSettingsManageLocationHistoryContentViewObject;

// Told when the button of the history row is pressed; the settings screen implements it.
class ULRSettingsManageLocationHistoryContentViewDelegate {
public:
    virtual ~ULRSettingsManageLocationHistoryContentViewDelegate() = default;
    // Hands over the row itself, so that the receiver can read manageLocationHistoryURL from it.
    virtual void manageLocationHistoryButtonPressed(ULRSettingsManageLocationHistoryContentViewObject& object) = 0;
};

/// A large button that leads to the page of the account's location history.
class ULRSettingsManageLocationHistoryContentViewObject : public NSObject, public FUEContentViewObject {
public:
    using Delegate = std::weak_ptr<ULRSettingsManageLocationHistoryContentViewDelegate>;
    explicit ULRSettingsManageLocationHistoryContentViewObject(Delegate delegate);
    ContentViewClass contentViewClass() const override;

    // The URL is the plain one. The screen asks for a signed-in form of it at the press and falls
    // back to this.
    std::string buttonText, manageLocationHistoryURL;
    // Weak because the screen is the delegate and its model holds this row; a strong pointer would
    // close a cycle.
    Delegate delegate;
};

// Draws the row above. A view can serve one object after another, so whatever belongs to an object
// has to be set again in updateViewWithObject and must not linger after prepareForReuse.
class ULRSettingsManageLocationHistoryContentView : public FUEBaseContentView {
public:
    using FUEBaseContentView::FUEBaseContentView;
    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    // Static, so the height can rest on the given object and width but not on what a particular
    // view happens to show.
    static double heightForButtonText(const NSObject& object, double width);
    void buttonPressed();
    // Made with the view and const, so the same button stays through every reuse: change its
    // title, don't replace it.
    const std::shared_ptr<BWLButton> manageLocationHistoryButton_ = BWLButton::raisedButton(BWLColorGroup::quembaBlueColors());
};

}  // namespace dulm
