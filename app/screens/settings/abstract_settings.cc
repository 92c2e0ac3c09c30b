/*
 * Presents a stack of settings screens over the application and gives each screen a table built
 * from its `list()`. The root screen sits in a shared slot from its presentation until it is
 * hidden, and its Done button can be handed on to the screens pushed above it. `reloadList` turns
 * the list into a model, whose titles then decide the header and footer views. The height methods
 * must agree with the view methods, so the two are changed together.
 */
#include "app/screens/settings/abstract_settings.h"

#include "accounts/screens/account_web_view_controller.h"
#include "app/screens/settings/label_view.h"
#include "app/screens/settings/rows.h"
#include "assistant/client/account_preferences.h"
#include "assistant/consent/consent_screen.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/text/locale.h"
#include "platform/ui/application.h"
#include "ui/framework/additions/view_tree.h"
#include "ui/framework/kit_additions/shortcuts.h"

namespace dulm {

// Owns the root, so `displayedRootController` can return it until `hideSettingsAnimated` empties
// the slot.
struct DisplayedSettings : NSObject {
    std::shared_ptr<JEUAbstractSettingsViewController> root;
};

std::shared_ptr<JEUAbstractSettingsViewController> JEUAbstractSettingsViewController::displayedRootController() {
    return shared<DisplayedSettings>().root;
}

void JEUAbstractSettingsViewController::showSettingsInViewController(std::shared_ptr<UIViewController> presenter) {
    if (!presenter) presenter = keyWindow(UIApplication::sharedApplication())->rootViewController();
    // A presenter that already shows something is turned down before anything is built, and the
    // shared slot stays as it was.
    if (presenter->presentedViewController()) return logError("Attempting to show multiple settings controllers!");
    const auto style = FUENavigationStyle::defaultStyle();
    style->headerTitleMinimumScaleFactor = 0.8;  // for a small phone
    const auto navigation = make<FUENavigationController>(strong(this), style);
    navigation->setModalPresentationStyle(DeviceIsTablet() ? UIModalPresentationFormSheet : UIModalPresentationCustom);
    navigation->modalPresentationCapturesStatusBarAppearance = !DeviceIsTablet();
    // The action is bound to this root, so a pushed screen that borrows the button still closes
    // the whole stack and not just itself.
    const auto done = barButtonWithType(FUEBarButtonTypeDone, UIAction(this, &JEUAbstractSettingsViewController::hideSettings));
    done->setAccessibilityIdentifier("kJEUAutomationDoneButton");
    navigationItem()->setRightBarButtonItem(done);
    presenter->presentViewController(navigation, true);
    shared<DisplayedSettings>().root = strong(this);
}

void JEUAbstractSettingsViewController::hideSettingsAnimated(bool animated, Job completion) {
    // Emptying the shared slot below may drop the last reference to this screen; this one lasts
    // until the method returns.
    const auto alive = strong(this);
    // Saving doesn't depend on there being a presenter, and is skipped when the current account
    // has no preferences.
    if (const auto preferences = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount())) preferences->notifyAndSave();
    if (const auto presenter = presentingViewController()) presenter->dismissViewControllerAnimated(animated, std::move(completion));
    shared<DisplayedSettings>().root = nullptr;
}

void JEUAbstractSettingsViewController::pushViewController(const std::shared_ptr<UIViewController>& controller, bool showDoneButton,
                                                           bool animated) {
    const auto navigation = navigationController();
    if (!navigation) return;
    // The button comes from this screen's own item, so a deeper screen gets one only if each push
    // on the way there asked for it.
    if (showDoneButton) controller->navigationItem()->setRightBarButtonItem(navigationItem()->rightBarButtonItem());
    navigation->pushViewController(controller, animated);
    // Set on each push, not just for the consent screen: that one hides the bar, and the next
    // screen pushed through here brings it back.
    navigation->setNavigationBarHidden(std::dynamic_pointer_cast<JEUVeyConsentViewController>(controller) != nullptr);
}

void JEUAbstractSettingsViewController::popViewController() {
    if (const auto navigation = navigationController()) navigation->popViewControllerAnimated(true);
}

void JEUAbstractSettingsViewController::openURLInWebView(const NSURL& url, const std::string& title) {
    const auto page = make<JEUAccountWebViewController>(url);
    page->setTitle(title);
    page->setToolbarStyle(FUEWebViewController::ToolbarStyleWhenNeeded);
    page->webView()->setAccessibilityIdentifier("kJEUAutomationHelpWebView");
    pushViewController(page);
}

// Pops whatever lies above this screen, which stays in the stack. The answer is true even when
// there is no navigation to pop.
bool JEUAbstractSettingsViewController::dismissAuthViewControllers() {
    if (const auto navigation = navigationController()) navigation->popToViewController(strong(this), true);
    return true;
}

JEUAuthController& JEUAbstractSettingsViewController::authController() {
    // Made on the first call and kept. The delegate is weak because this screen owns the
    // controller, and a strong one would keep both alive forever.
    if (!authController_) {
        authController_ = make<JEUAuthController>();
        authController_->setInterfaceDelegate(weak(this));
    }
    return *authController_;
}

// The list

void JEUAbstractSettingsViewController::setCellEnabled(UITableViewCell& cell, bool enabled) {
    cell.setUserInteractionEnabled(enabled);
    cell.contentView()->setAlpha(enabled ? 1 : 0.5);
    // Blocking touches on the cell leaves a switch's own state as it was, so each switch at any
    // depth is set as well.
    traverseViewHierarchyWithBlock(*cell.contentView(), [enabled](UIView& view, size_t) {
        if (auto* control = dynamic_cast<BWLSwitch*>(&view)) control->setEnabled(enabled);
    });
}

void JEUAbstractSettingsViewController::viewDidLoad() {
    FUETableViewController::viewDidLoad();
    reloadList();
}

void JEUAbstractSettingsViewController::reloadList() {
    // A call that comes too early can be dropped, since `viewDidLoad` makes the list anyway.
    if (!isViewLoaded() || !tableView()) return;
    const auto alive = strong(this);
    // A row that goes may store what was typed in it, which changes the list again.
    changed_ = true;
    // A call from within the loop only leaves `changed_` set and returns; the outer loop then
    // makes one more pass. Two such calls during one pass still cost a single extra one. A
    // `list()` that caused a reload each time it ran would keep the loop from ending.
    if (std::exchange(reloading_, true)) return;
    while (std::exchange(changed_, false)) {
        setModel(make<FUETableViewModel>(list()));
        // The tap actions act as the table's delegate and forward to this screen, held weakly
        // because it owns them.
        tableView()->setDelegate(actions_->forwardingTo(weak(this)));
        tableView()->reloadData();
    }
    reloading_ = false;
}

// Headers and footers

static bool isLongTitle(const std::string& title) {
    // Only the first preferred language counts. A title of 16 UTF-16 units is long under "ja-JP"
    // but short under "en", where 26 is the first long length.
    const auto languages = NSLocale::preferredLanguages();
    const bool hasWideLetters = !languages.empty() && (languages[0].starts_with("zh") || languages[0].starts_with("ja"));
    return utf16Length(title) > (hasWideLetters ? 15 : 25);
}

// Without a data source the title is empty, which the callers treat as a section without a header.
static std::string headerTitle(UITableView& table, size_t section) {
    const auto source = table.dataSource();
    return source ? source->tableViewTitleForHeader(table, section) : "";
}

static double headerInset() { return DeviceIsTablet() ? 52 : 26; }
static double shortHeaderHeight(size_t section) { return section == 0 ? 44 : 39; }

// The frame height of this view is what `tableViewHeightForHeader` reports, so both methods must
// build it with the same arguments.
static std::shared_ptr<JEUSettingsLabelView> longHeader(const std::string& title, const UITableView& table) {
    const auto header = make<JEUSettingsLabelView>(title, table.frame().width, headerInset(), 15.0);
    header->textLabel()->setTextColor(UIColor::blackColor());
    return header;
}

std::shared_ptr<UIView> JEUAbstractSettingsViewController::tableViewViewForHeader(UITableView& table, size_t section) {
    const std::string title = headerTitle(table, section);
    if (title.empty()) return nullptr;
    if (isLongTitle(title)) return longHeader(title, table);
    // On a phone the first section gets a label from y = 8 that is 44 - 8 = 36 high, later ones 39
    // - 6 = 33. In a table 320 wide the label takes 320 - 2 * 26 = 268.
    const double inset = headerInset(), y = section == 0 ? 8 : 6, height = shortHeaderHeight(section), width = table.frame().width;
    const auto label = make<UILabel>(CGRect(inset, y, width - 2 * inset, height - y));
    label->autoresizingMask = UIViewAutoresizingFlexibleWidth;
    label->setText(title);
    label->setTextAlignment(FUEIsRTLLayout() ? NSTextAlignmentRight : NSTextAlignmentNatural);  // as the rows are, in any language
    label->setFont(JEUFontProvider::semiBoldSearchFontOfSize(16));
    label->setBackgroundColor(UIColor::clearColor());
    label->setTextColor(UIColor::colorWithWhite(0.35));
    label->setShadowColor(UIColor::colorWithWhite(1, 0.75));
    label->setShadowOffset({0, 1});
    const auto header = make<UIView>(CGRect(0, 0, width, height));
    header->addSubview(label);
    return header;
}

std::optional<double> JEUAbstractSettingsViewController::tableViewHeightForHeader(UITableView& table, size_t section) {
    const std::string title = headerTitle(table, section);
    // A section without a title still gets a gap that sets it apart from the one above.
    if (title.empty()) return DeviceIsTablet() ? 12 : 10;
    return isLongTitle(title) ? longHeader(title, table)->frame().height : shortHeaderHeight(section);
}

// There is no model before the first reload. A subclass that overrides this changes the footer's
// view and its height alike, as both ask here.
std::string JEUAbstractSettingsViewController::titleForFooterInSection(size_t section) {
    return model() ? model()->tableViewTitleForFooter(*tableView(), section) : "";
}

std::shared_ptr<UIView> JEUAbstractSettingsViewController::tableViewViewForFooter(UITableView& table, size_t section) {
    const std::string title = titleForFooterInSection(section);
    if (title.empty()) return nullptr;
    const double rowPadding = FUEResources::sharedInstance().cardContentPadding().left;
    // Adds the inset of the cells to the padding inside them, so that the footer starts where the
    // content of the rows does.
    const double padding = rowPadding + FUETableCellStyle::ofTableView(&table).contentViewInsetsForTableView(table).left;
    return make<JEUSettingsLabelView>(title, table.bounds().width, padding, defaultTopFooterPadding(), footerAlignmentInSection(section));
}

std::optional<double> JEUAbstractSettingsViewController::tableViewHeightForFooter(UITableView& table, size_t section) {
    // Builds the whole footer just to measure it, so this costs as much as showing one.
    const auto footer = tableViewViewForFooter(table, section);
    return footer ? footer->frame().height : emptyFooterHeight();
}

}  // namespace dulm
