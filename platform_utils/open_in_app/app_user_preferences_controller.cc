#include "platform_utils/open_in_app/app_user_preferences_controller.h"

#include "platform/system/notification_center.h"
#include "platform/ui/controls/switch.h"
#include "platform_utils/open_in_app/app_user_preferences.h"
#include "platform_utils/open_in_app/intents_kit_texts.h"

namespace dulm {

constexpr double iconSize = 29, cornerOfIcon = 4, textBesideIcon = 25, fontSize = 14, margin = 20, headerMargin = 40;

static UIFont fontOfPreferences() { return UIFont::fontWithName("HelveticaNeue", fontSize).value_or(UIFont::systemFontOfSize(fontSize)); }

// A row

void VRNAppUserPreferencesCell::setApp(std::shared_ptr<VRNApp> app) {
    app_ = std::move(app);
    textLabel()->setText(app_ ? app_->localizedName() : "");
    setAccessoryView(makeAccessory());
    showIcon();
}

std::shared_ptr<UIView> VRNAppUserPreferencesCell::makeAccessory() {
    if (!app_) return nullptr;
    if (app_->isInstalled()) {
        const auto enabled = make<UISwitch>();
        enabled->setOn(VRNAppUserPreferences::isAppEnabled(*app_));
        enabled->setAccessibilityLabel(app_->localizedName());
        const auto store = [this, control = enabled.get()] { VRNAppUserPreferences::setAppEnabled(*app_, control->isOn()); };
        enabled->addTarget(UIAction(this, store), UIControlEventValueChanged);
        return enabled;
    }
    const auto install = make<UIButton>();
    install->setTitle(intentsKitText("INTENTS_KIT_SETTINGS_INSTALL_BUTTON_TITLE", "Install"), UIControlStateNormal);
    install->setTitleColor(tintColor(), UIControlStateNormal);
    install->sizeToFit();
    const auto choose = [this] {
        if (const auto told = delegate.lock()) told->appUserPreferenceCellDidSelectInstall(*this);
    };
    install->addTarget(UIAction(this, choose), UIControlEventTouchUpInside);
    return install;
}

void VRNAppUserPreferencesCell::showIcon() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.removeObserver(this);
    imageView()->setContentMode(UIViewContentModeScaleAspectFit);
    imageView()->layer()->setCornerRadius(cornerOfIcon);
    imageView()->setClipsToBounds(true);
    const auto address = app_ ? app_->appIconURLWithSize({iconSize, iconSize}) : std::nullopt;
    icon_ = make<VRNCachedNetworkImage>(NSURL::fromString(address.value_or("")), NSURL());
    imageView()->setImage(icon_->fullImage());
    if (icon_->fullImage()) return;
    center.addObserver(this, kVRNNetworkImageFullImageFetchDidSucceed, icon_, [this](auto&) {
        imageView()->setImage(icon_->fullImage());
        setNeedsLayout();
        NSNotificationCenter::defaultCenter().removeObserver(this);
    });
    icon_->fetchFullImage();
}

void VRNAppUserPreferencesCell::layoutSubviews() {
    UITableViewCell::layoutSubviews();
    const double x = imageView()->frame().x;
    imageView()->setFrame({x, (bounds().height - iconSize) / 2, iconSize, iconSize});
    CGRect text = textLabel()->frame();
    text.x = x + iconSize + textBesideIcon;
    textLabel()->setFrame(text);
}

// The screen

void VRNAppUserPreferencesController::viewDidLoad() {
    UITableViewController::viewDidLoad();
    const auto table = tableView();
    table->separatorInset = {0, margin, 0, margin};
    const auto header = make<UILabel>();
    header->setFont(fontOfPreferences());
    header->setTextColor(UIColor::colorWithWhite(0.467));
    header->setTextAlignment(NSTextAlignmentCenter);
    header->setText(intentsKitText("INTENTS_KIT_SETTINGS_HEADER", "Use the app instead of the browser."));
    header->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleBottomMargin;
    header->sizeToFit();
    header->setFrame({0, margin, table->bounds().width - headerMargin, header->bounds().height + headerMargin});
    table->setTableHeaderView(header);
    setTitle(intentsKitText("INTENTS_KIT_SETTINGS_VIEW_TITLE", "Use Quemba Apps"));
    table->reloadData();
    NSNotificationCenter::defaultCenter().addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                                                      [this](auto&) { tableView()->reloadData(); });
}

std::shared_ptr<UITableViewCell> VRNAppUserPreferencesController::tableViewCellForRow(UITableView& table, const NSIndexPath& path) {
    constexpr const char* identifier = "AppsCellIdentifier";
    auto cell = table.dequeueReusableCellWithIdentifier<VRNAppUserPreferencesCell>(identifier);
    if (!cell) cell = make<VRNAppUserPreferencesCell>(identifier);
    cell->delegate = weak(this);
    cell->setSelectionStyle(UITableViewCellSelectionStyleNone);
    cell->textLabel()->setTextColor(UIColor::colorWithWhite(0.2));
    cell->textLabel()->setFont(fontOfPreferences());
    cell->setApp(appsList_[path.row()]);
    return cell;
}

void VRNAppUserPreferencesController::appUserPreferenceCellDidSelectInstall(VRNAppUserPreferencesCell& cell) {
    if (const auto told = delegate.lock()) told->appUserPreferencesControllerDidSelectInstallApp(*this, cell.app());
}

}  // namespace dulm
