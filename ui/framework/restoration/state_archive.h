#pragma once
#include "platform/ui/restoration.h"

namespace dulm {

// A tree of controllers, with the restorable views in them, as bytes that the caller keeps. Main thread.
//
// The archive holds an archive for each controller under its path (restorable_tree.h), and that one an archive for each of its views.
// Where one of these objects is written by another, a proxy with its path stands in, and comes back as the rebuilt object.

inline constexpr const char* kControllerIdentifierPathsKey = "kControllerIdentifierPathsKey";
inline constexpr const char* kControllerRestorationClassNameKey = "kControllerRestorationClassNameKey";
inline constexpr const char* kViewIdentifierPathsKey = "kViewIdentifierPathsKey";

class JEUArchivedObjectProxy : public NSObject, public NSCoding {
public:
    explicit JEUArchivedObjectProxy(std::string path) : identifierPath(std::move(path)) {}
    explicit JEUArchivedObjectProxy(NSKeyedUnarchiver& coder) : identifierPath(coder.decodeObject("identifierPath").string()) {}
    void encodeWithCoder(NSKeyedArchiver& coder) const override { coder.encodeObject(identifierPath, "identifierPath"); }
    const std::string identifierPath;
};

class JEUArchiverDelegate : public NSKeyedArchiverDelegate {
public:
    std::map<std::shared_ptr<NSObject>, std::string> archivedObjectPaths;
    std::shared_ptr<NSObject> archiverWillEncodeObject(NSKeyedArchiver&, const std::shared_ptr<NSObject>& object) override;
};

/// Those that are there of what `encodeStateRestorationValues` writes: versions, time and kind of device.
Dictionary decodeStateRestorationValues(NSKeyedUnarchiver& coder);

struct JEUViewControllerArchiver {
    /// Fails for a root without a restoration identifier, and for state that can't be archived.
    static Result<Data> archivedDataWithViewController(UIViewController& root);
    static Result<Data> archivedDataWithDelegate(NSKeyedArchiverDelegate* delegate,
                                                 const std::function<void(NSKeyedArchiver&)>& encoderBlock);
};

/// What a controller or a view reads its state from. It also answers the four values of the whole archive.
class JEUViewControllerUnarchiver : public NSKeyedUnarchiver {
public:
    using RestoredObjects = std::map<std::string, std::shared_ptr<NSObject>>;  // by their paths
    explicit JEUViewControllerUnarchiver(const Data& data, const RestoredObjects* restoredObjectsMap = nullptr,
                                         Dictionary stateRestorationValues = {});

    /// Controllers are made by their parents, by the restoration classes that `UIStateRestoration` knows, or by the application's delegate;
    /// those that nobody makes are left out. All are there before any reads its state. Null for a damaged archive.
    static std::shared_ptr<UIViewController> unarchiveViewControllerWithData(const Data& data);
    /// To read the root's own keys without rebuilding anything; null when there is no root.
    static std::unique_ptr<JEUViewControllerUnarchiver> rootControllerUnarchiverWithData(const Data& data);
    static std::shared_ptr<UIViewController> viewControllerWithRestorationClassName(const std::string& name,
                                                                                    const UIRestorationPath& identifierComponents,
                                                                                    NSKeyedUnarchiver& coder);

    using NSKeyedUnarchiver::decodeObject;
    Value decodeObject(const std::string& key) override;

private:
    Value withoutProxies(Value value) const;
    const RestoredObjects* const restoredObjectsMap_;  // outlives it
    const Dictionary stateRestorationValues_;
};

}  // namespace dulm
