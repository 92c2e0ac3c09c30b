/*
 * Keeps up to two windows over the application's: a banner for the newest notification and a cover
 * while the application is in the background. One shared object watches the list of presented
 * notifications and the application's changes of state. Both windows are put up by show() and
 * removed by takeAway(), and a tap on either is answered in a later turn of the main queue.
 */
#include "platform/ui/system_views/system_windows.h"

#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/system/user_notifications.h"
#include "platform/ui/control.h"
#include "platform/ui/label.h"

namespace dulm {

namespace {

// The banner lies above the cover, so it can be seen and tapped in the background too.
constexpr double coverLevel = 1e8, bannerLevel = 2e8, bannerMargin = 8, bannerPadding = 12;
constexpr Duration bannerShowsFor = 8s;

std::shared_ptr<UILabel> addSystemLabel(UIView& view, const std::string& text, const UIFont& font, CGPoint at, double width) {
    const auto label = make<UILabel>();
    label->setText(text);
    label->setFont(font);
    label->setTextColor(UIColor::whiteColor());
    label->setNumberOfLines(3);
    // Measured last, since the height depends on the text, the font and the limit of three lines.
    label->setFrame({at.x, at.y, width, label->sizeThatFits({width, 1000}).height});
    view.addSubview(label);
    return label;
}

class SystemWindows : public NSObject {
protected:
    void didMake() override {
        UserNotifications::current().presented.watch(this, [this](auto&...) { followNotifications(); });
        auto& center = NSNotificationCenter::defaultCenter();
        center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { showCover(); });
        center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { takeAway(cover_); });
        // The change to the background came before anyone was watching for it, so the state is
        // looked at once.
        if (UIApplication::sharedApplication().applicationState() == UIApplication::Background) showCover();  // launched there
    }

private:
    static void takeAway(std::shared_ptr<UIWindow>& window) {
        // The member is emptied before the window is hidden, so anything that hiding sets off
        // finds it gone already. Without a window this does nothing.
        if (window) std::exchange(window, nullptr)->setHidden(true);
    }

    std::shared_ptr<UIWindow> show(const std::shared_ptr<UIControl>& face, const CGRect& place, double level, Job tapped) {
        const auto window = make<SystemWindow>(place);
        face->setFrame(window->bounds());
        face->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
        // Put off, because the job may lead to this window being taken away while its control is
        // still handling the touch.
        face->addTarget({this, [tapped] { mainQueue()->async(tapped); }}, UIControlEventTouchUpInside);
        window->addSubview(face);
        window->setWindowLevel(level);
        window->setHidden(false);
        return window;
    }

    void followNotifications() {
        const auto presented = UserNotifications::current().presented.get();
        const auto newest = presented.empty() ? nullptr : presented.back();
        // The list has changed elsewhere, but its newest entry already had the latest banner. That
        // banner stays, or stays away if its time is over.
        if (newest && announced_.contains(newest) && newest == inBanner_.lock()) return;
        takeAway(banner_);
        // When the newest of two is withdrawn, the older one is last again. It has been announced,
        // so the banner goes and no other comes.
        if (newest && !announced_.contains(newest)) showBanner(newest);
        // Replaced rather than added to, so notifications that have left the list are forgotten.
        // If several arrive together, the last gets a banner and all count as announced.
        announced_ = {presented.begin(), presented.end()};
    }

    void showBanner(const UserNotifications::Local& notification) {
        const double width = UIScreen::mainScreen().bounds().width - 2 * bannerMargin, textWidth = width - 2 * bannerPadding;
        const auto face = make<UIControl>();
        face->setBackgroundColor(UIColor::colorWithWhite(0.15, 0.97));
        face->layer()->setCornerRadius(10);
        const auto name =
            addSystemLabel(*face, NSBundle::mainBundle().bundleName, UIFont::boldSystemFontOfSize(13), {bannerPadding, 10}, textWidth);
        const auto body = addSystemLabel(*face, notification->alertBody, UIFont::systemFontOfSize(15),
                                         {bannerPadding, name->frame().maxY() + 2}, textWidth);
        face->setAccessibilityLabel(notification->alertBody);
        face->setAccessibilityIdentifier("banner");
        inBanner_ = notification;
        banner_ = show(face, {bannerMargin, bannerMargin, width, body->frame().maxY() + bannerPadding}, bannerLevel,
                       [notification] { UserNotifications::current().tap(notification); });
        // The timer remembers its own banner, weakly, so one started for an earlier banner doesn't
        // cut short the next.
        mainQueue()->after(bannerShowsFor, weakly(this, [this, shown = std::weak_ptr(banner_)] {
                               if (shown.lock() == banner_) takeAway(banner_);
                           }));
    }

    void showCover() {
        const CGRect screen = UIScreen::mainScreen().bounds();
        const auto face = make<UIControl>(screen);
        face->setBackgroundColor(UIColor::colorWithWhite(0.3, 1));
        face->setAccessibilityIdentifier("cover");
        const std::string text = NSBundle::mainBundle().bundleName + " is in the background.\nTap to bring it back.";
        const auto label = addSystemLabel(*face, text, UIFont::systemFontOfSize(17), {0, screen.height / 2 - 20}, screen.width);
        label->setTextAlignment(NSTextAlignmentCenter);
        label->autoresizingMask =
            UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
        // An earlier cover is hidden before its successor takes the member over.
        takeAway(cover_);
        cover_ = show(face, screen, coverLevel, [] { UIApplication::sharedApplication().enterForeground(); });
    }

    std::shared_ptr<UIWindow> banner_, cover_;
    std::weak_ptr<UILocalNotification> inBanner_;
    std::set<UserNotifications::Local> announced_;
};

}  // namespace

// Asking for the shared object is enough, as its didMake starts the watching.
void showSystemWindows() { shared<SystemWindows>(); }

}  // namespace dulm
