/*
 * Writes a controller tree as nested keyed archives and rebuilds it from them. Writing first gives
 * the controllers and views their paths, so that a reference to one of them can become a proxy
 * whatever the order of encoding. Reading goes in three passes: open the nested archives, obtain
 * the controllers and record what they contain, then let controllers and views decode their
 * states. The map from path to object is shared by the nested unarchivers, which look up proxies
 * in it.
 */
#include "ui/framework/restoration/state_archive.h"

#include <set>

#include "platform/base/text.h"
#include "platform/storage/cocoa_error.h"
#include "platform/system/application_delegate.h"
#include "ui/framework/restoration/restorable_tree.h"

namespace dulm {

constexpr int64_t coderValueNotFound = 4865;  // the system's code

// Writing

std::shared_ptr<NSObject> JEUArchiverDelegate::archiverWillEncodeObject(NSKeyedArchiver&, const std::shared_ptr<NSObject>& object) {
    // Looks the object up by address: an equal but separate object is encoded as itself.
    const auto found = archivedObjectPaths.find(object);
    return found == archivedObjectPaths.end() ? object : make<JEUArchivedObjectProxy>(found->second);
}

Result<Data> JEUViewControllerArchiver::archivedDataWithDelegate(NSKeyedArchiverDelegate* delegate,
                                                                 const std::function<void(NSKeyedArchiver&)>& encoderBlock) {
    NSKeyedArchiver archiver;
    archiver.delegate = delegate;
    encoderBlock(archiver);
    return archiver.finishEncoding();
}

namespace {
// Good for one write, as the paths and the first error stay in it.
class TreeWriting {
public:
    Result<Data> write(UIViewController& root) {
        const auto data = JEUViewControllerArchiver::archivedDataWithDelegate(nullptr, [&](NSKeyedArchiver& tree) {
            encodeStateRestorationValues(tree);
            // Fills the proxy paths before the first state is encoded. Otherwise "root/a" could
            // not refer to "root/b", which comes after it.
            writeContents(root, tree);
            traverseRestorableControllersWithBlock(root, [&](UIViewController& controller, const std::string& path) {
                nest(tree, path, [&](NSKeyedArchiver& coder) { writeController(controller, path, coder); });
            });
        });
        // A nested failure doesn't show in the outer data, which just lacks that key, so it is
        // checked first.
        if (error_) return error_;
        return data;
    }

private:
    void writeContents(UIViewController& root, NSKeyedArchiver& tree) {
        Array paths;
        Dictionary classNames;
        const auto note = [&](NSObject& object, const std::string& path) { proxies_.archivedObjectPaths[strong(&object)] = path; };
        traverseRestorableControllersWithBlock(root, [&](UIViewController& controller, const std::string& path) {
            paths.push_back(path);
            note(controller, path);
            traverseRestorableSubviewsWithControllerPath(controller, path, note);
            if (!controller.restorationClass.empty()) classNames[path] = controller.restorationClass;
        });
        tree.encodeObject(paths, kControllerIdentifierPathsKey);
        tree.encodeObject(classNames, kControllerRestorationClassNameKey);
    }

    void writeController(UIViewController& controller, const std::string& path, NSKeyedArchiver& coder) {
        Array viewPaths;
        traverseRestorableSubviewsWithControllerPath(controller, path, [&](UIView& view, const std::string& viewPath) {
            // Views nest in their controller's archive, next to the controller's own keys, so all
            // of them share one set of key names.
            nest(coder, viewPath, [&](NSKeyedArchiver& viewCoder) { view.encodeRestorableStateWithCoder(viewCoder); });
            viewPaths.push_back(viewPath);
        });
        coder.encodeObject(viewPaths, kViewIdentifierPathsKey);
        controller.encodeRestorableStateWithCoder(coder);
    }

    // Encodes the block into an archive of its own and stores the bytes under the key. After a
    // failure the walk goes on, but only the first error is kept.
    void nest(NSKeyedArchiver& outer, const std::string& key, const std::function<void(NSKeyedArchiver&)>& block) {
        const auto data = JEUViewControllerArchiver::archivedDataWithDelegate(&proxies_, block);
        if (data)
            outer.encodeObject(*data, key);
        else if (!error_)
            error_ = data.error();
    }

    JEUArchiverDelegate proxies_;
    NSError error_;
};
}  // namespace

Result<Data> JEUViewControllerArchiver::archivedDataWithViewController(UIViewController& root) {
    if (root.restorationIdentifier.empty()) return cocoaError(coderValueNotFound, "The root controller has no restoration identifier");
    return TreeWriting().write(root);
}

// Reading

Dictionary decodeStateRestorationValues(NSKeyedUnarchiver& coder) {
    Dictionary values;
    // A missing value gets no entry, so a later request for it falls through to the nested
    // archive.
    for (const char* key : {UIApplicationStateRestorationBundleVersionKey, UIApplicationStateRestorationSystemVersionKey,
                            UIApplicationStateRestorationTimestampKey, UIApplicationStateRestorationUserInterfaceIdiomKey})
        if (Value value = coder.decodeObject(key); !value.isNull()) values[key] = std::move(value);
    return values;
}

JEUViewControllerUnarchiver::JEUViewControllerUnarchiver(const Data& data, const RestoredObjects* restoredObjectsMap,
                                                         Dictionary stateRestorationValues)
    : NSKeyedUnarchiver(data), restoredObjectsMap_(restoredObjectsMap), stateRestorationValues_(std::move(stateRestorationValues)) {
    // Lets the proxies that the archiver put in be decoded by name; withoutProxies depends on
    // getting this type.
    setClass<JEUArchivedObjectProxy>({"JEUArchivedObjectProxy"});
}

Value JEUViewControllerUnarchiver::decodeObject(const std::string& key) {
    // The values of the whole archive win over a key of the same name in this one.
    const auto ofWholeArchive = stateRestorationValues_.find(key);
    return ofWholeArchive != stateRestorationValues_.end() ? ofWholeArchive->second : withoutProxies(NSKeyedUnarchiver::decodeObject(key));
}

// Replaces proxies at the top and inside arrays and dictionaries, however deep. A proxy with an
// unknown path, or without a map to look in, becomes null in its place, so an array of two
// references still has two elements. The map is read at the time of decoding: the answer depends
// on what has been rebuilt by then.
Value JEUViewControllerUnarchiver::withoutProxies(Value value) const {
    if (const auto proxy = value.object<JEUArchivedObjectProxy>()) {
        const bool isThere = restoredObjectsMap_ && restoredObjectsMap_->contains(proxy->identifierPath);
        return isThere ? restoredObjectsMap_->at(proxy->identifierPath) : nullptr;
    }
    if (auto* array = value.getIf<Array>())
        for (Value& one : *array) one = withoutProxies(std::move(one));
    if (auto* dictionary = value.getIf<Dictionary>())
        for (auto& [key, one] : *dictionary) one = withoutProxies(std::move(one));
    return value;
}

// A known class has the last word, even if it makes nothing; the delegate is asked only for names
// that aren't registered. An empty name asks nobody.
std::shared_ptr<UIViewController> JEUViewControllerUnarchiver::viewControllerWithRestorationClassName(
    const std::string& name, const UIRestorationPath& identifierComponents, NSKeyedUnarchiver& coder) {
    if (name.empty()) return nullptr;
    if (const auto make = UIStateRestoration::current().classNamed(name)) return make(identifierComponents, coder);
    const auto delegate = std::dynamic_pointer_cast<UIStateRestorationDelegate>(UIApplication::sharedApplication().delegate());
    return delegate ? delegate->applicationViewControllerWithRestorationIdentifierPath(identifierComponents, coder) : nullptr;
}

static std::vector<std::string> archivedPaths(NSKeyedUnarchiver& coder, const char* key) {
    std::vector<std::string> paths;
    const Value list = coder.decodeObject(key);
    if (const auto* array = list.getIf<Array>())
        for (const Value& path : *array) paths.push_back(path.string());
    return paths;
}

static Data nestedArchive(NSKeyedUnarchiver& coder, const std::string& key) {
    const Value data = coder.decodeObject(key);
    return data.getIf<Data>() ? *data.getIf<Data>() : Data();
}

static bool isRootPath(const std::string& path) { return path.find('/') == std::string::npos; }

namespace {
class TreeRebuilding {
public:
    std::shared_ptr<UIViewController> rebuild(const Data& data) {
        JEUViewControllerUnarchiver tree(data);
        const Value classNames = tree.decodeObject(kControllerRestorationClassNameKey);
        open(tree);
        // Damage found in a nested archive ends it here, before any controller is made.
        if (tree.error() || isDamaged()) return nullptr;

        std::shared_ptr<UIViewController> root;
        // The archiver lists parents before their children, so a child that its parent made is
        // already in objects_ when its turn comes.
        for (Part& part : parts_) {
            if (part.isView) continue;
            part.controller = obtain(part, classNames[part.path].string());
            if (part.controller && isRootPath(part.path)) root = part.controller;
        }
        decodeStates();
        // Decoding may bring up further errors, so the archives are checked again after the states
        // are read.
        return isDamaged() ? nullptr : root;
    }

private:
    struct Part {
        std::string path;
        bool isView;
        // On the heap, so the references that open holds stay valid while parts_ grows.
        std::unique_ptr<JEUViewControllerUnarchiver> coder;
        std::shared_ptr<UIViewController> controller = {};
    };

    void open(NSKeyedUnarchiver& tree) {
        const Dictionary values = decodeStateRestorationValues(tree);
        const auto add = [&](NSKeyedUnarchiver& outer, const std::string& path, bool isView) -> NSKeyedUnarchiver& {
            parts_.push_back({path, isView, std::make_unique<JEUViewControllerUnarchiver>(nestedArchive(outer, path), &objects_, values)});
            return *parts_.back().coder;
        };
        std::set<std::string> controllers, views;  // each is opened once, however often it is listed
        for (auto& path : archivedPaths(tree, kControllerIdentifierPathsKey)) {
            if (!controllers.insert(path).second) continue;
            NSKeyedUnarchiver& coder = add(tree, path, false);
            for (auto& viewPath : archivedPaths(coder, kViewIdentifierPathsKey))
                if (views.insert(viewPath).second) add(coder, viewPath, true);
        }
    }

    bool isDamaged() const {
        return std::any_of(parts_.begin(), parts_.end(), [](const Part& part) { return bool(part.coder->error()); });
    }

    template <class T>
    std::shared_ptr<T> objectAt(const std::string& path) const {
        return objects_.contains(path) ? std::dynamic_pointer_cast<T>(objects_.at(path)) : nullptr;
    }

    // Takes the controller that its parent has made, or else has one made, and records it with
    // what it contains. For "root/a" the components are {"root", "a"}, from which the walk builds
    // the paths below it. A controller made on its own is not added to a parent here.
    std::shared_ptr<UIViewController> obtain(const Part& part, const std::string& className) {
        const UIRestorationPath components = split(part.path, "/");
        auto controller = objectAt<UIViewController>(part.path);
        if (!controller)
            controller = JEUViewControllerUnarchiver::viewControllerWithRestorationClassName(className, components, *part.coder);
        if (!controller) return nullptr;
        controller->view();  // it may add its children while it loads
        const auto note = [&](NSObject& object, const std::string& path) { objects_[path] = strong(&object); };
        traverseRestorableViewControllersWithPath(*controller, components, [&](UIViewController& one, const std::string& path) {
            note(one, path);
            traverseRestorableSubviewsWithControllerPath(one, path, note);
        });
        // The walk skips a controller without an identifier; this records it under its archived
        // path all the same.
        note(*controller, part.path);
        return controller;
    }

    // A controller reads its state before its views do. Views are looked up by path, so one that
    // wasn't rebuilt is passed over.
    void decodeStates() {
        for (Part& part : parts_) {
            if (part.controller) part.controller->decodeRestorableStateWithCoder(*part.coder);
            if (const auto view = part.isView ? objectAt<UIView>(part.path) : nullptr) view->decodeRestorableStateWithCoder(*part.coder);
        }
    }

    // Declared before parts_, whose coders point to it, so that it is destroyed after them.
    JEUViewControllerUnarchiver::RestoredObjects objects_;
    std::vector<Part> parts_;  // each controller is followed by its views
};
}  // namespace

std::shared_ptr<UIViewController> JEUViewControllerUnarchiver::unarchiveViewControllerWithData(const Data& data) {
    return TreeRebuilding().rebuild(data);
}

// The coder it returns has no object map, so references to controllers and views read as null.
std::unique_ptr<JEUViewControllerUnarchiver> JEUViewControllerUnarchiver::rootControllerUnarchiverWithData(const Data& data) {
    JEUViewControllerUnarchiver tree(data);
    const auto paths = archivedPaths(tree, kControllerIdentifierPathsKey);
    const auto path = std::find_if(paths.begin(), paths.end(), isRootPath);
    if (path == paths.end()) return nullptr;
    auto coder = std::make_unique<JEUViewControllerUnarchiver>(nestedArchive(tree, *path));
    return coder->error() ? nullptr : std::move(coder);
}

}  // namespace dulm
