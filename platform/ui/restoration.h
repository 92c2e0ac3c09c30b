#pragma once
#include <map>

#include "platform/storage/keyed_archive.h"
#include "platform/ui/view_controller.h"

namespace dulm {

// What every saved state says of itself.
inline constexpr const char* UIApplicationStateRestorationBundleVersionKey = "UIApplicationStateRestorationBundleVersion";
inline constexpr const char* UIApplicationStateRestorationSystemVersionKey = "UIApplicationStateRestorationSystemVersion";
inline constexpr const char* UIApplicationStateRestorationTimestampKey = "UIApplicationStateRestorationTimestamp";
inline constexpr const char* UIApplicationStateRestorationUserInterfaceIdiomKey = "UIApplicationStateRestorationUserInterfaceIdiom";

void encodeStateRestorationValues(NSKeyedArchiver& coder);

using UIRestorationPath = std::vector<std::string>;  // the restoration identifiers from the root down

/// The application's say in it.
class UIStateRestorationDelegate {
public:
    virtual ~UIStateRestorationDelegate() = default;
    // The application may keep things of its own in the coder.
    virtual bool applicationShouldSaveApplicationState(NSKeyedArchiver&) { return false; }
    virtual bool applicationShouldRestoreApplicationState(NSKeyedUnarchiver&) { return false; }
    /// For a controller without a restoration class. Null: the one that has that path already, if there is one.
    virtual std::shared_ptr<UIViewController> applicationViewControllerWithRestorationIdentifierPath(const UIRestorationPath&,
                                                                                                     NSKeyedUnarchiver&) {
        return nullptr;
    }
};

/// Brings the screens back as the user left them. A controller takes part when it and all around it have a restoration identifier;
/// a view, when it and its controller have one. Stacks of navigation controllers and what was presented are put together again.
/// Main thread.
class UIStateRestoration : public NSObject {
public:
    static UIStateRestoration& current() { return shared<UIStateRestoration>(); }

    /// A restoration class makes a controller anew, or answers null when it shall not come back. Name them when the program starts.
    using RestorationClass = std::function<std::shared_ptr<UIViewController>(const UIRestorationPath&, NSKeyedUnarchiver&)>;
    void setClass(const std::string& name, RestorationClass make) { classes_[name] = std::move(make); }
    RestorationClass classNamed(const std::string& name) const;  // empty when there is none

    /// At launch, once the window has its first screens: restores what was saved, shows the window if it has, and from now on saves
    /// whenever the application enters the background. True when something was restored.
    bool start(std::weak_ptr<UIStateRestorationDelegate> delegate, const std::shared_ptr<UIWindow>& window);
    Result<> save();
    /// For a container while it reads its state: its child of that identifier, which it may have to put into place. Else null.
    std::shared_ptr<UIViewController> restoredChild(const UIViewController& parent, const std::string& identifier) const;

private:
    class Rebuilding;
    bool restore(UIStateRestorationDelegate& delegate, UIWindow& window);
    std::map<std::string, RestorationClass> classes_;
    std::weak_ptr<UIStateRestorationDelegate> delegate_;
    std::weak_ptr<UIWindow> window_;
    std::weak_ptr<Rebuilding> rebuilding_;  // while it restores
};

}  // namespace dulm
