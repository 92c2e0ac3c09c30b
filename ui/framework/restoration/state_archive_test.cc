/*
 * Archives a small tree of screens, restores it, and checks paths, references, state and failures.
 * The fixture loads the root's view up front, which creates the children, and registers a class
 * under "Screen" that records the paths it is asked for, so made tells which controllers the class
 * built and which came from their parent. The last two tests put archives together by hand, one
 * with damage and one with repeated paths.
 */
#include "ui/framework/restoration/state_archive.h"

#include <gtest/gtest.h>

#include "platform/system/application_delegate.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

// Stores only its text, but also asks its coder for the system version, which its own archive
// doesn't hold: the answer must come from the whole archive. Counts how often it is read.
struct Note : UIView {
    std::string text, systemVersion;
    int readings = 0;
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override { coder.encodeObject(text, "text"); }
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override {
        ++readings;
        text = coder.decodeObject("text").string();
        systemVersion = coder.decodeObject(UIApplicationStateRestorationSystemVersionKey).string();
    }
};

/// "root" has the children "a", "b" and one without a name; each has a note, deep in its view.
struct Screen : UIViewController {
    explicit Screen(const std::string& name) {
        restorationIdentifier = name;
        restorationClass = "Screen";
    }
    void viewDidLoad() override {
        // This view has no identifier, so it is missing from the note's path.
        const auto between = make<UIView>();
        note->restorationIdentifier = "list";
        between->addSubview(note);
        view()->addSubview(between);
        // Only the root adds children; the screens it adds stop here.
        if (restorationIdentifier != "root") return;
        for (const char* name : {"a", "", "b"}) {
            addChildViewController(make<Screen>(name));
            // Puts the child's view inside the parent's, so the view walk has something to leave
            // out: otherwise the root would list its children's notes as its own "root/list".
            view()->addSubview(childViewControllers().back()->view());
        }
    }
    // Counts the nameless one as well: 0 is "a", 1 has no name, 2 is "b".
    Screen& child(size_t index) { return static_cast<Screen&>(*childViewControllers().at(index)); }
    void encodeRestorableStateWithCoder(NSKeyedArchiver& coder) override { coder.encodeObject(knows, "knows"); }
    void decodeRestorableStateWithCoder(NSKeyedUnarchiver& coder) override { knows = coder.decodeObject("knows"); }

    const std::shared_ptr<Note> note = make<Note>();
    Value knows;
};

struct StateArchive : testing::Test {
    FrameworkWorld world;
    std::vector<UIRestorationPath> made;
    const std::shared_ptr<Screen> root = make<Screen>("root");

    StateArchive() {
        UIStateRestoration::current().setClass("Screen", [this](const UIRestorationPath& path, NSKeyedUnarchiver&) {
            made.push_back(path);
            return make<Screen>(path.back());
        });
        root->view();
    }
    Data archive() { return *JEUViewControllerArchiver::archivedDataWithViewController(*root); }
    static std::shared_ptr<Screen> restore(const Data& data) {
        return std::dynamic_pointer_cast<Screen>(JEUViewControllerUnarchiver::unarchiveViewControllerWithData(data));
    }
};

TEST_F(StateArchive, NamesEverythingByItsPath) {
    NSKeyedUnarchiver tree(archive());
    EXPECT_EQ(tree.decodeObject("kControllerIdentifierPathsKey"), Value(Array{"root", "root/a", "root/b"}));
    EXPECT_EQ(tree.decodeObject("kControllerRestorationClassNameKey")["root/b"], Value("Screen"));
    NSKeyedUnarchiver a(fromValue<Data>(tree.decodeObject("root/a")));
    EXPECT_EQ(a.decodeObject("kViewIdentifierPathsKey"), Value(Array{"root/a/list"}));
    EXPECT_EQ(JEUViewControllerUnarchiver::rootControllerUnarchiverWithData(archive())->decodeObject("kViewIdentifierPathsKey"),
              Value(Array{"root/list"}));
}

TEST_F(StateArchive, ReferencesComeBackAsTheRebuiltObjects) {
    // "a" points at "b" and its note, which are archived after it, so their paths must be known in
    // advance.
    root->child(0).knows = Array{root->childViewControllers()[2], root->child(2).note};
    root->child(2).note->text = "milk";
    const Data data = archive();
    // Changed after archiving, so the "8.4" below can only come from the archive.
    UIDevice::current().systemVersion = "9.0";

    const auto again = restore(data);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->child(0).knows, Value(Array{again->childViewControllers()[2], again->child(2).note}));
    EXPECT_EQ(again->child(2).note->text, "milk");
    EXPECT_EQ(again->child(2).note->systemVersion, "8.4");
    EXPECT_EQ(made, std::vector<UIRestorationPath>{{"root"}});  // it has made its children itself
}

TEST_F(StateArchive, AnUnknownClassIsLeftToTheApplication) {
    struct Delegate : UIApplicationDelegate, UIStateRestorationDelegate {
        std::shared_ptr<UIViewController> applicationViewControllerWithRestorationIdentifierPath(const UIRestorationPath& path,
                                                                                                 NSKeyedUnarchiver&) override {
            return make<Screen>(path.back());
        }
    };
    // Only the root's class is unknown; its children are still made by the root as it loads.
    root->restorationClass = "Stranger";
    EXPECT_FALSE(restore(archive()));
    const auto delegate = std::make_shared<Delegate>();
    UIApplication::sharedApplication().setDelegate(delegate);
    EXPECT_TRUE(restore(archive()));
}

TEST_F(StateArchive, WhatCannotBeWrittenIsAnError) {
    EXPECT_FALSE(JEUViewControllerArchiver::archivedDataWithViewController(root->child(1)));
    // The nameless screen's note has no path, so no proxy replaces it and the view itself would
    // have to be archived.
    root->child(0).knows = root->child(1).note;  // takes no part
    EXPECT_FALSE(JEUViewControllerArchiver::archivedDataWithViewController(*root));
}

TEST_F(StateArchive, ADamagedOneMakesNothing) {
    NSKeyedUnarchiver good(archive());
    NSKeyedArchiver damaged;
    for (const char* key : {"kControllerIdentifierPathsKey", "kControllerRestorationClassNameKey", "root", "root/a"})
        damaged.encodeObject(good.decodeObject(key), key);
    // The outer archive and the other two are intact, and still no controller may be made, not
    // even the root, which comes first.
    damaged.encodeObject(Data("rubbish"), "root/b");
    EXPECT_FALSE(restore(*damaged.finishEncoding()));
    EXPECT_FALSE(restore(Data("rubbish")));
    EXPECT_FALSE(JEUViewControllerUnarchiver::rootControllerUnarchiverWithData({}));
    EXPECT_TRUE(made.empty());
}

// Or else a thousand times a controller with a thousand times a view would open a million archives.
TEST_F(StateArchive, APathThatIsRepeatedIsReadOnce) {
    NSKeyedArchiver view, controller, tree;
    controller.encodeObject(Array(30, "root/list"), "kViewIdentifierPathsKey");
    controller.encodeObject(*view.finishEncoding(), "root/list");
    tree.encodeObject(Array(30, "root"), "kControllerIdentifierPathsKey");
    tree.encodeObject(Dictionary{{"root", "Screen"}}, "kControllerRestorationClassNameKey");
    tree.encodeObject(*controller.finishEncoding(), "root");
    const auto again = restore(*tree.finishEncoding());
    ASSERT_TRUE(again);
    // Without the check for repeats, 30 controllers with 30 views each would give 900 readings.
    EXPECT_EQ(again->note->readings, 1);
}

}  // namespace
}  // namespace dulm
