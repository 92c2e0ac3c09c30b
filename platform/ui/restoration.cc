/*
 * Saves the tree of view controllers, with the states of their views, to a file when the
 * application enters the background, and builds it up again at launch. Saving walks down from the
 * window's root controller and turns those with a restoration identifier into nested records.
 * Restoring first obtains the controllers record by record and notes who presented whom; only when
 * the root is in the window does `finish` present them and let controllers and views decode their
 * states. The file is deleted at the start of a save and as soon as it has been read, so a saved
 * state is tried once at most.
 */
#include "platform/ui/restoration.h"

#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"
#include "platform/ui/navigation/navigation_controller.h"

// The file is an archive with the application's own keys and, under "UIRootController", a tree of records:
//     {identifier, class, state, views: {identifier: state}, children: [record], presented: record}
// Each state is an archive of its own.

namespace dulm {

using RestoredController = std::shared_ptr<UIViewController>;
constexpr const char* savedRootKey = "UIRootController";

static std::string folderOfSavedState() { return NSFileManager::defaultManager().libraryFolder() + "/Saved Application State"; }
static std::string fileOfSavedState() { return folderOfSavedState() + "/screens.archive"; }

/// By their identifiers; without those of other controllers.
static void findRestorableViews(const std::shared_ptr<UIView>& view, std::map<std::string, std::shared_ptr<UIView>>& found) {
    // With duplicate identifiers the first one found counts: a view comes before its subviews, and
    // an earlier subview with all below it before a later one.
    if (!view->restorationIdentifier.empty()) found.emplace(view->restorationIdentifier, view);
    // A subview whose next responder is not its superview is left out together with everything
    // below it.
    for (auto& subview : view->subviews())
        if (subview->nextResponder() == view) findRestorableViews(subview, found);
}

static std::map<std::string, std::shared_ptr<UIView>> restorableViewsOf(UIViewController& controller) {
    std::map<std::string, std::shared_ptr<UIView>> found;
    // Asking for the view loads it, which is why `savedRecordOf` checks `isViewLoaded` first:
    // saving shall not load screens that were never shown.
    findRestorableViews(controller.view(), found);
    return found;
}

// Saving

template <class T>
static Value savedStateOf(T& object, NSError& error) {
    // A failure yields a null state and goes into `error`, while the walk through the tree
    // continues; `save` looks at `error` once at the end.
    NSKeyedArchiver coder;
    object.encodeRestorableStateWithCoder(coder);
    const auto state = coder.finishEncoding();
    if (!state) error = state.error();
    return state ? Value(*state) : Value();
}

static Value savedRecordOf(const RestoredController& controller, NSError& error) {
    if (!controller || controller->restorationIdentifier.empty()) return {};
    Dictionary views;
    if (controller->isViewLoaded())
        for (auto& [identifier, view] : restorableViewsOf(*controller)) views[identifier] = savedStateOf(*view, error);
    const auto* navigation = dynamic_cast<UINavigationController*>(controller.get());
    Array children;
    for (auto& child : navigation ? navigation->viewControllers() : controller->childViewControllers()) {
        const Value record = savedRecordOf(child, error);
        // If the second of three controllers on a stack has no identifier, only the first is
        // saved. Other containers just skip such a child and keep the rest.
        if (record.isNull() && navigation) break;  // a stack has no gaps
        if (!record.isNull()) children.push_back(record);
    }
    Dictionary record{{"identifier", controller->restorationIdentifier},
                      {"class", controller->restorationClass},
                      {"state", savedStateOf(*controller, error)},
                      {"views", views},
                      {"children", children}};
    // Only a controller without a parent writes this key, so the records of children never hold a
    // presentation.
    if (!controller->parentViewController()) record["presented"] = savedRecordOf(controller->presentedViewController(), error);
    return record;
}

// `restore` doesn't check these values itself; the delegate gets the coder before anything is
// rebuilt and can refuse a state because of them.
void encodeStateRestorationValues(NSKeyedArchiver& coder) {
    coder.encodeObject(NSBundle::mainBundle().bundleVersion, UIApplicationStateRestorationBundleVersionKey);
    coder.encodeObject(UIDevice::current().systemVersion, UIApplicationStateRestorationSystemVersionKey);
    coder.encodeObject(Date::now(), UIApplicationStateRestorationTimestampKey);
    coder.encodeObject(int(UIDevice::current().idiom), UIApplicationStateRestorationUserInterfaceIdiomKey);
}

Result<> UIStateRestoration::save() {
    auto& files = NSFileManager::defaultManager();
    const auto delegate = delegate_.lock();
    const auto window = window_.lock();
    NSKeyedArchiver coder;
    (void)files.remove(fileOfSavedState());  // whatever comes of this one, the older state is no longer true
    // The delegate writes its own keys into the same coder that takes the tree afterwards. A
    // refusal counts as success, and no saved state remains.
    if (!delegate || !window || !delegate->applicationShouldSaveApplicationState(coder)) return {};

    encodeStateRestorationValues(coder);
    NSError error;
    coder.encodeObject(savedRecordOf(window->rootViewController(), error), savedRootKey);
    // One state that couldn't be encoded gives up the whole save, before anything is written.
    if (error) return error;
    const auto archive = coder.finishEncoding();
    if (!archive) return archive.error();
    if (const auto made = files.makeFolder(folderOfSavedState()); !made) return made;
    return files.write(*archive, fileOfSavedState());
}

// Restoring

template <class T>
static T savedPart(const Value& value) {
    // A missing part or one of another type reads as an empty value, so a record without children
    // simply has none.
    return value.getIf<T>() ? *value.getIf<T>() : T();
}

/// First all controllers are made and put in their places; then each reads its state.
class UIStateRestoration::Rebuilding {
public:
    Rebuilding(const UIStateRestoration& restoration, UIStateRestorationDelegate& delegate)
        : restoration_(restoration), delegate_(delegate) {}

    // The path is taken by value: each call adds its own identifier, and siblings don't see each
    // other's. Null means that the controller doesn't come back, and nothing below it or presented
    // by it does either.
    RestoredController rebuild(const Value& record, UIRestorationPath path, const std::vector<RestoredController>& existing) {
        if (record["identifier"].string().empty()) return nullptr;
        path.push_back(record["identifier"].string());
        const RestoredController controller = obtain(record, path, existing);
        if (!controller) return nullptr;
        // Noted before the children, so that `finish` decodes a parent ahead of its children.
        made_.emplace_back(controller, record);
        const bool hasChildren = !savedPart<Array>(record["children"]).empty();
        if (hasChildren) controller->view();  // it may add them while it loads; the others load once they are in their places
        rebuildChildren(*controller, record, path);
        // The recursion notes inner presentations first. If A presents B and B presents C, the
        // list is (B, C), (A, B), and `finish` reads it backwards to present B before C. Nothing
        // existing is offered here, so a presented controller has to come from its class or from
        // the delegate.
        if (const auto presented = rebuild(record["presented"], path, {})) presentations_.emplace_back(controller, presented);
        return controller;
    }

    RestoredController childOf(const UIViewController& parent, const std::string& identifier) const {
        for (auto& [itsParent, child] : children_)
            if (itsParent == &parent && child->restorationIdentifier == identifier) return child;
        return nullptr;
    }

    void finish() {
        for (auto one = presentations_.rbegin(); one != presentations_.rend(); ++one) one->first->presentViewController(one->second, false);
        for (auto& [controller, record] : made_) {
            // The view must be loaded before the controller decodes. Its restorable views are
            // collected only afterwards, so those that it adds while decoding get their states
            // too.
            controller->view();
            decode(*controller, record["state"]);
            for (auto& [identifier, view] : restorableViewsOf(*controller)) decode(*view, record["views"][identifier]);
        }
    }

private:
    RestoredController obtain(const Value& record, const UIRestorationPath& path, const std::vector<RestoredController>& existing) {
        // Whoever makes the controller may already look into its state. If that can't be read, the
        // controller isn't restored at all.
        NSKeyedUnarchiver coder(savedPart<Data>(record["state"]));
        if (coder.error()) return nullptr;
        // A class name decides alone: when it isn't registered or its function answers null,
        // neither the delegate nor the existing controllers are asked.
        if (const std::string name = record["class"].string(); !name.empty()) {
            const RestorationClass make = restoration_.classNamed(name);
            return make ? make(path, coder) : nullptr;
        }
        if (auto given = delegate_.applicationViewControllerWithRestorationIdentifierPath(path, coder)) return given;
        for (auto& controller : existing)
            if (controller && controller->restorationIdentifier == path.back()) return controller;
        return nullptr;
    }

    void rebuildChildren(UIViewController& parent, const Value& record, const UIRestorationPath& path) {
        auto* navigation = dynamic_cast<UINavigationController*>(&parent);
        // What the parent created by itself while loading can be taken over by a record with the
        // same identifier.
        std::vector<RestoredController> existing = parent.childViewControllers(), children;
        for (const Value& childRecord : savedPart<Array>(record["children"])) {
            const RestoredController child = rebuild(childRecord, path, existing);
            if (!child && navigation) break;
            // A controller that is taken is no longer on offer, so two records with the same
            // identifier can't both get it.
            std::erase(existing, child);
            children.push_back(child);
            // Containers other than navigation controllers aren't given their children here; they
            // fetch them through `restoredChild` while they decode.
            if (child) children_.emplace_back(&parent, child);
        }
        // When no child could be rebuilt, the stack stays as the navigation controller made it.
        if (navigation && !children.empty()) navigation->setViewControllers(children);
    }

    template <class T>
    static void decode(T& object, const Value& state) {
        NSKeyedUnarchiver coder(savedPart<Data>(state));
        if (!coder.error()) object.decodeRestorableStateWithCoder(coder);
    }

    const UIStateRestoration& restoration_;
    UIStateRestorationDelegate& delegate_;
    std::vector<std::pair<RestoredController, Value>> made_;
    // The plain parent pointers stay valid because `made_` holds the same controllers for as long.
    std::vector<std::pair<const UIViewController*, RestoredController>> children_;
    std::vector<std::pair<RestoredController, RestoredController>> presentations_;  // the topmost first
};

std::shared_ptr<UIViewController> UIStateRestoration::restoredChild(const UIViewController& parent, const std::string& identifier) const {
    // The pointer is weak and `restore` holds the only lasting reference, so outside of a
    // restoration the answer is null.
    const auto rebuilding = rebuilding_.lock();
    return rebuilding ? rebuilding->childOf(parent, identifier) : nullptr;
}

UIStateRestoration::RestorationClass UIStateRestoration::classNamed(const std::string& name) const {
    const auto found = classes_.find(name);
    return found == classes_.end() ? nullptr : found->second;
}

bool UIStateRestoration::restore(UIStateRestorationDelegate& delegate, UIWindow& window) {
    auto& files = NSFileManager::defaultManager();
    const auto archive = files.read(fileOfSavedState());
    if (!archive) return false;
    (void)files.remove(fileOfSavedState());  // a state that makes the application crash must not do so at every launch
    NSKeyedUnarchiver coder(*archive);
    const Value record = coder.decodeObject(savedRootKey);
    if (coder.error() || !delegate.applicationShouldRestoreApplicationState(coder)) return false;

    const auto rebuilding = std::make_shared<Rebuilding>(*this, delegate);
    rebuilding_ = rebuilding;
    const RestoredController root = rebuilding->rebuild(record, {}, {window.rootViewController()});
    if (!root) return false;
    // The root has to be in the window before `finish` presents anything on it. If there was no
    // root, the window has kept its own.
    window.setRootViewController(root);
    window.setHidden(false);
    rebuilding->finish();
    return true;
}

bool UIStateRestoration::start(std::weak_ptr<UIStateRestorationDelegate> delegate, const std::shared_ptr<UIWindow>& window) {
    livesOn(mainQueue());
    delegate_ = std::move(delegate);
    window_ = window;
    auto& center = NSNotificationCenter::defaultCenter();
    // Removing the old observer first, as with `former` below, lets `start` be called again
    // without saving twice.
    center.removeObserver(this);
    center.addObserver(this, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) {
        if (const auto saved = save(); !saved) complain("the state of the screens isn't saved: " + saved.error().localizedDescription());
    });
    auto& former = PhoneUser::current().former;
    former.unwatch(this);
    former.watch(this, [](auto&, auto&) { (void)NSFileManager::defaultManager().remove(fileOfSavedState()); });
    const auto asked = delegate_.lock();
    return asked && restore(*asked, *window);
}

}  // namespace dulm
