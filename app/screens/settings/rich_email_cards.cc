/*
 * Builds the page for email cards: a switch with its explanation and, while that switch is on, a
 * second section for silencing other mail apps. The preferences hold the state; the list is built
 * from them, and the setters write them before the table or the phone's other apps follow. Signed
 * out, the first switch is disabled and a tap on its row starts the sign-in, which then turns the
 * cards on. The last part lays out the explanation and its pictures.
 */
#include "app/screens/settings/rich_email_cards.h"

#include "accounts/current_account_manager.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "phone_sources/app_preferences.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "ui/framework/base/pictures.h"
#include "ui/kit/dialogs/messages/refused_wish.h"

namespace dulm {

static BXRUserPreferences& preferences() { return BXRUserPreferences::defaultUserPreferences(); }

static std::string accountsEmail() {
    const auto account = JEUAccount::currentAccount();
    return account ? account->username() : localizedStringForKey("RICH_ZIRPO_CARDS_PLACEHOLDER_EMAIL", "Zirpo");
}

BXERichEmailCardsViewController::BXERichEmailCardsViewController(const Dictionary&) {
    setTitle(localizedStringForKey("EMAIL_CARDS_SETTINGS_TITLE", "Email cards"));
}

void BXERichEmailCardsViewController::didMake() {
    JEUAbstractSettingsViewController::didMake();
    // One recognizer serves the page and moves to whichever cell shows the first switch. It has to
    // exist before the first cell is displayed, where it is used without a check.
    signInRecognizer_ = make<UITapGestureRecognizer>();
    signInRecognizer_->addTarget({this, &BXERichEmailCardsViewController::richZirpoCardsToggleTapped});
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { reloadList(); });
}

// The two settings

bool BXERichEmailCardsViewController::richZirpoCardsEnabled() const {
    return preferences().valueForKey(kJEUPrefTessalineZirpoNotifications).boolean();
}

void BXERichEmailCardsViewController::setRichZirpoCardsEnabled(bool enabled) {
    // Only turning on needs an account; turning off goes through without one.
    if (enabled && !JEUAccount::isSignedIn()) return;
    preferences().setValue(enabled, kJEUPrefTessalineZirpoNotifications);
    setBlockOtherAppsSectionVisible(enabled);
}

bool BXERichEmailCardsViewController::blockOtherEmailCardsEnabled() const {
    return preferences().valueForKey(kJEUPrefTessalineBlockOtherEmailCards).boolean();
}

void BXERichEmailCardsViewController::setBlockOtherEmailCardsEnabled(bool enabled) {
    preferences().setValue(enabled, kJEUPrefTessalineBlockOtherEmailCards);
    // Runs for both on and off, after the preference is written, and the preference stays as
    // chosen even if the apps' own settings couldn't follow. The message then says that this comes
    // later.
    if (!BXRAppPreferencesUtil::blockOtherMailAppsBesideMailCards()) tellOfRefusedWish(RefusedWish::ComesLater);
}

std::string BXERichEmailCardsViewController::subtitleText() {
    return richZirpoCardsEnabled() ? localizedStringForKey("RICH_ZIRPO_CARDS_ENABLED", "Rich Zirpo cards enabled")
                                   : localizedStringForKey("RICH_ZIRPO_CARDS_DISABLED", "Rich Zirpo cards disabled");
}

// The list

static std::shared_ptr<JEUSettingsSwitchObject> emailSwitch(const std::string& title, bool on, std::function<void(bool)> flip) {
    const auto row = make<JEUSettingsSwitchObject>(title, "", on, 0, [flip = std::move(flip)](auto&, int64_t, bool isOn) { flip(isOn); });
    row->textFont = FUETypography::fenlixRegularWithSize(16);
    row->textColor = UIColor::blackColor();
    return row;
}

static std::vector<std::shared_ptr<UIImage>> richZirpoCardsIcons() {
    std::vector<std::shared_ptr<UIImage>> icons;
    // A picture that can't be loaded is left out and those after it move up, so the gap is at the
    // end, where the view clears its unused image views.
    for (const char* name : {"img_mail_reply_a.png", "img_mail_reply_b.png", "img_mail_reply_c.png"})
        if (const auto icon = tessalineImageNamed(name)) icons.push_back(icon);
    return icons;
}

TableViewModel::List BXERichEmailCardsViewController::list() {
    const std::string email = accountsEmail();
    const std::string body =
        localizedStringForKey("RICH_ZIRPO_CARDS_BODY", "Receive cards that allow you to archive or reply to emails from your %@ account");
    // The address goes in twice, once into the sentence and once as the part to be made bold,
    // which is searched for in the finished text.
    TableViewModel::List list{
        emailSwitch(localizedStringForKey("RICH_ZIRPO_CARDS", "Rich Zirpo cards"), richZirpoCardsEnabled(),
                    weakly(this, [this](bool on) { setRichZirpoCardsEnabled(on); })),
        make<BXERichEmailCardsContentViewObject>(createAttributedStringFromText(format(body, email), {email}), richZirpoCardsIcons())};
    if (!richZirpoCardsEnabled()) return list;
    // A bare string begins a new section, here without a title. Section 0 is the switch and its
    // explanation, section 1 the rows about other apps; the methods below count on these numbers.
    list.emplace_back("");
    for (auto& row : rowsForBlockingOtherApps()) list.push_back(std::move(row));
    return list;
}

// Both list() and setBlockOtherAppsSectionVisible take their rows from here, so the second section
// is the same whether it was built with the page or slid in later.
TableViewModel::List BXERichEmailCardsViewController::rowsForBlockingOtherApps() {
    const std::string email = accountsEmail(),
                      steps = localizedStringForKey("RICH_ZIRPO_CARDS_INFO_STEPS", "Settings > Blocked app notifications");
    const std::string info = localizedStringForKey("RICH_ZIRPO_CARDS_INFO_FORMAT_STRING",
                                                   "Prevent duplicate cards from other email apps that may be connected to %@\n\n"
                                                   "Manage individual blocked apps in\n%@");
    return {emailSwitch(localizedStringForKey("BLOCK_OTHER_EMAIL_APP_CARDS", "Block other email app cards"), blockOtherEmailCardsEnabled(),
                        weakly(this, [this](bool on) { setBlockOtherEmailCardsEnabled(on); })),
            make<BXEAttributedTextContentViewObject>(createAttributedStringFromText(format(info, email, steps), {email, steps}))};
}

void BXERichEmailCardsViewController::setBlockOtherAppsSectionVisible(bool visible) {
    const auto shown = std::dynamic_pointer_cast<MutableTableViewModel>(model());
    // Leaves the table alone if it already agrees: asked to show with two sections there, it would
    // otherwise add a third. Before the view is loaded there is nothing to animate, and list()
    // reads the preference itself.
    if (!shown || !isViewLoaded() || visible == (tableView()->numberOfSections() > 1)) return;
    // The argument is evaluated first, so the model has lost the section before the table is told.
    // The table compares its count with the model's and would raise an exception on a mismatch.
    if (!visible) return tableView()->deleteSections(shown->removeSectionAtIndex(1), UITableViewRowAnimationFade);
    const NSIndexSet added = shown->addSectionWithTitle("");
    // The new section is filled before the table hears of it, for the same reason. The rows must
    // all be objects: std::get throws on a title.
    for (const auto& row : rowsForBlockingOtherApps()) shown->addObject(std::get<TableViewModel::Object>(row));
    tableView()->insertSections(added, UITableViewRowAnimationFade);
}

// The account

void BXERichEmailCardsViewController::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    JEUAbstractSettingsViewController::tableViewWillDisplayCell(table, cell, path);
    const auto row = std::dynamic_pointer_cast<JEUSettingsSwitchObject>(model()->objectAtIndexPath(path));
    if (!row) return;
    const bool needsAccount = path.section() == 0 && !JEUAccount::isSignedIn();
    if (const auto view = row->switchContentView()) view->setSwitchEnabled(!needsAccount);
    // The second section must not touch the recognizer. needsAccount is false there, so its switch
    // would turn the recognizer off and pull it over to its own cell.
    if (path.section() > 0) return;
    signInRecognizer_->setEnabled(needsAccount);
    // Cells are reused, so the first switch may turn up in another one. Adding the recognizer
    // there takes it off the former cell.
    if (signInRecognizer_->view().get() != &cell) cell.addGestureRecognizer(signInRecognizer_);
}

void BXERichEmailCardsViewController::richZirpoCardsToggleTapped() {
    if (JEUAccount::isSignedIn()) return;
    // The sign-in may end after the page has gone, hence weakly around a lambda that holds a bare
    // this. By the time the setter is called there is an account, without which it would do
    // nothing; the reload then enables the switch.
    authController().performAuthenticatedBlock(weakly(this, [this](const NSError& error) {
        if (error) return logError("Sign-in failed: %@", error);
        setRichZirpoCardsEnabled(true);
        reloadList();
    }));
}

// The explanation

BXERichEmailCardsContentViewObject::BXERichEmailCardsContentViewObject(NSAttributedString title,
                                                                       std::vector<std::shared_ptr<UIImage>> icons)
    : FUETextContentViewObject(title.string()), attributedTitle(std::move(title)), icons(std::move(icons)) {}

ContentViewClass BXERichEmailCardsContentViewObject::contentViewClass() const {
    return ContentViewClass::of<BXERichEmailCardsContentView>();
}

// The height depends on the kind of phone and not on text or width. layoutSubviews takes 70 of it
// for the title and the gaps, which leaves the pictures at most 100, 118 or 130.
std::optional<double> BXERichEmailCardsContentView::heightForObject(const NSObject&, double) const {
    if (PhoneScreenIs480() || PhoneScreenIs568()) return 170;
    return PhoneScreenIs667() ? 188 : 200;
}

void BXERichEmailCardsContentView::didMake() {
    FUEBaseContentView::didMake();
    // The title has a fixed height of 50, so a long address is met by wrapping to three lines and
    // then by shrinking, from size 14 down to 11.2 at the least.
    titleLabel_->setNumberOfLines(3);
    titleLabel_->setTextAlignment(NSTextAlignmentNatural);
    titleLabel_->setAdjustsFontSizeToFitWidth(true);
    titleLabel_->setMinimumScaleFactor(0.8);
    addSubview(titleLabel_);
    for (const auto& icon : iconViews_) addSubview(icon);
}

void BXERichEmailCardsContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    const auto row = objectAs<BXERichEmailCardsContentViewObject>();
    if (!row) return;
    titleLabel_->setAttributedText(row->attributedTitle);
    // The view may have shown another row before, so image views without a picture are emptied.
    // Pictures beyond the third are ignored.
    for (size_t i = 0; i < iconViews_.size(); ++i) iconViews_[i]->setImage(i < row->icons.size() ? row->icons[i] : nullptr);
}

void BXERichEmailCardsContentView::layoutSubviews() {
    FUEBaseContentView::layoutSubviews();
    constexpr double margin = 16, gap = 4, titleHeight = 50, belowTitle = 10;
    const double width = bounds().width - 2 * margin, third = (width - 2 * gap) / 3;
    // At 320 by 170, a third is (288 - 8) / 3 = 93.3, less than the 100 left in height, so the
    // pictures fill their columns. At 768 by 200, a third is 242.7 but only 130 fits, and each
    // picture moves in by 56.3 to stay centred.
    const double side = std::min(third, bounds().height - titleHeight - 2 * belowTitle);  // a tablet's row is low for its width
    titleLabel_->setFrame({margin, 0, width, titleHeight});
    for (size_t i = 0; i < iconViews_.size(); ++i)
        iconViews_[i]->setFrame({margin + double(i) * (third + gap) + (third - side) / 2, titleHeight + belowTitle, side, side});
}

}  // namespace dulm
