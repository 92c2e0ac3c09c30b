#pragma once
#include "location_reporting/manager/manager_protocol.h"
#include "location_reporting/manager/states.h"
#include "location_reporting/screens/settings_rows.h"
#include "sso/service.h"
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/header/header_view_controller.h"
#include "ui/kit/navigation/navigation_customization.h"

// The library's own settings, for an application that doesn't build some itself. Main thread.

namespace dulm {

/// For whom the settings are, and who knows them.
struct ULRSettingsSubject {
    std::shared_ptr<SSOService> ssoService;
    SSOIdentity::Ref identity;
    std::shared_ptr<ULRManagerProtocol> manager;

    /// False, and the system's log says why, without a service, a signed-in identity or a manager.
    bool isComplete(const char* requiringClass) const;
};

/// Hands out the screen: `if (const auto settings = ULRSettings::create(subject)) settings->pushSettingsOnNavigationController(navigation,
/// true);`
class ULRSettings : public NSObject {
public:
    static std::shared_ptr<ULRSettings> create(const ULRSettingsSubject& subject);
    static std::vector<std::string> requiredQuembaKitIconNames();  // among the application's resources

    // Made anew each time
    std::shared_ptr<UIViewController> settingsViewController() const;
    std::shared_ptr<FUEHeaderViewController> fueHeaderWrappedSettingsViewController() const;
    void pushSettingsOnNavigationController(const std::shared_ptr<UINavigationController>& navigation, bool animated) const;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRSettings(ULRSettingsSubject subject) : subject_(std::move(subject)) {}
    const ULRSettingsSubject subject_;
};

/// A title, and below it whose settings these are.
class ULRSettingsHeaderView : public UIView {
public:
    static std::shared_ptr<ULRSettingsHeaderView> create(const CGRect& frame, const std::string& title, const SSOIdentity::Ref& identity);
    bool isAccessibilityElement() const override { return true; }
    std::optional<std::string> accessibilityLabel() const override;
    void layoutSubviews() override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRSettingsHeaderView(const CGRect& frame, const std::string& title, SSOIdentity::Ref identity);
    void didMake() override;

    const SSOIdentity::Ref identity_;
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>(), identityLabel_ = make<UILabel>();
};

/// Asks how the account stands whenever it comes on screen, and shows a spinner meanwhile. A subclass shows the answer.
class ULRSettingsViewController : public BWLCollectionViewController,
                                  public FUENavigationCustomization,
                                  public FUESwitchContentViewDelegate {
public:
    explicit ULRSettingsViewController(ULRSettingsSubject subject) : subject(std::move(subject)) {}
    const ULRSettingsSubject subject;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    UIStatusBarStyle preferredStatusBarStyle() const override { return UIStatusBarStyleLightContent; }
    FUENavigationStyleRef navigationStyle() override;

    void updateState();  // one at a time
    void showLoading();

    void scrollViewDidScroll(UIScrollView& view) override;
    void scrollViewDidEndDecelerating(UIScrollView& view) override;
    void scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) override;
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) override;

protected:
    using RemoteDevices = ULRManagerProtocol::RemoteDevices;
    struct AccountState {
        int64_t history = ULRLocationHistoryStateUnknown, reporting = ULRLocationReportingStateUnknown;
        RemoteDevices remoteDevices;
        NSError reportingStateError, remoteDevicesError;
    };
    void didMake() override;
    virtual void stateDidUpdate(const AccountState& state);  // into the empty model

private:
    bool loading_ = false, updatingState_ = false;
};

/// The switches for the account's location history and for this phone's part in it, and what stands in their way.
class ULRSettingsLocationHistoryViewController : public ULRSettingsViewController,
                                                 public ULRSettingsManageLocationHistoryContentViewDelegate,
                                                 public FUEAlertViewDelegate,
                                                 public FUEErrorContentViewObjectDelegate {
public:
    /// Null like `ULRSettings`.
    static std::shared_ptr<ULRSettingsLocationHistoryViewController> create(const ULRSettingsSubject& subject);

    FUENavigationStyle::StatusBarBehavior originalStatusBarBehavior = FUENavigationStyle::StatusBarCovered;  // what comes back on leaving

    void viewDidLoad() override;
    void viewWillDisappear(bool animated) override;

    void switchObjectDidUpdateSwitch(FUESwitchContentViewObject& object, bool on) override;
    void tryAgainButtonWasTappedForObject(FUEErrorContentViewObject&) override { updateState(); }
    void manageLocationHistoryButtonPressed(ULRSettingsManageLocationHistoryContentViewObject& object) override;
    void alertViewDidDisappear(FUEAlertView& alert, bool cancel) override;
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;

    std::optional<BWLCollectionViewCellDividerStyle> collectionViewCellDividerStyleForSection(UICollectionView&, size_t section) override;
    std::optional<UIColor> collectionViewInnerBackgroundColor(UICollectionView&, const NSIndexPath& path) override;
    BWLCollectionViewInkTouchStyle collectionViewInkTouchStyle(UICollectionView&, const NSIndexPath& path) override;

protected:
    void stateDidUpdate(const AccountState& state) override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    using ULRSettingsViewController::ULRSettingsViewController;
    enum Section : size_t { HistorySection, DeviceSection, ConsentSection };

    std::shared_ptr<FUEErrorContentViewObject> warningFor(const AccountState& state);
    void locationHistorySwitch(FUESwitchContentViewObject& object, bool on);
    void confirmDisablingHistory(FUESwitchContentViewObject& object);
    void reportingDeviceSwitch(bool on);
    ErrorCallback whenChanged() {
        return weakly(this, [this](const NSError&) { updateState(); });
    }

    bool isLocationHistoryConsentShown_ = false;
};

}  // namespace dulm
