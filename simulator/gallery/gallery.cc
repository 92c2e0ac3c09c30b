/*
 * Holds the table of pages and turns it into a program to browse or a folder of pictures.
 * showGallery() opens a window with a contents page whose buttons push the others. saveGallery()
 * goes through the table and calls savePicture() for each scene of a page and once for the page
 * alone; that starts a new simulation, opens the gallery in it, plays the scene and has
 * saveScreen() write the file. tapping() and scrolling() build the scenes that the pages offer.
 */
#include "simulator/gallery/gallery.h"

#include "accounts/accounts_module.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/framework/base/window.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/core/testing/right_to_left.h"

namespace dulm::gallery {

// The functions are called when a page or its scenes are needed, so the table itself makes no
// views. Pages without scenes leave the last one null, which saveGallery() checks.
struct Entry {
    const char* title;
    Page (*make)();
    Scenes (*scenes)() = nullptr;
};

// The order here is that of the contents page and of the saved pictures. Titles are used as button
// texts, as page titles, in file names and to pick pages by name, so each should be there once.
constexpr Entry entries[] = {
    // clang-format off
    {"Looks", looksPage},
    {"Controls", controlsPage},
    {"Screens", screensPage, screensScenes},
    {"Navigation", navigationPage, navigationScenes},
    {"States", statesPage, statesScenes},
    {"Header", headerPage, headerScenes},
    {"Dialogs", dialogsPage, dialogsScenes},
    {"Sheets", sheetsPage, sheetsScenes},
    {"Side panel", sidePanelPage, sidePanelScenes},
    {"Table", tablePage},
    {"Collection", collectionPage},
    {"Rows", rowsPage, rowsScenes},
    {"Cards", cardsPage, cardsScenes},
    {"Form", formPage},
    {"Accounts", accountsPage, accountsScenes},
    {"Signed in", signedInPage, signedInScenes},
    {"Feedback", feedbackPage, feedbackScenes},
    {"Settings", settingsPage, settingsScenes},
    {"Widgets", widgetsPage, widgetsScenes},
    {"Notices", noticesPage, noticesScenes},
    {"Utilities", utilitiesPage},
    {"Voice", voicePage, voiceScenes},
    {"Web", webPage, webScenes},
    // clang-format on
};

static Page pageOf(const Entry& entry) {
    const Page page = entry.make();
    page->setTitle(entry.title);
    return page;
}

static Page contentsPage() {
    const auto sheet = make<Sheet>();
    sheet->setTitle("Gallery");
    for (const Entry& entry : entries) {
        // The entry can be held by reference because the table lasts as long as the program. The
        // sheet is held by a plain pointer, as its own button keeps this action and a shared one
        // would be a cycle.
        sheet->addButton(entry.title,
                         [&entry, from = sheet.get()] { from->navigationController()->pushViewController(pageOf(entry), true); });
        sheet->endRow();
    }
    return sheet;
}

Scene tapping(const std::vector<std::string>& names, Duration pictureAfter) {
    const auto play = [names](UIViewController&) {
        for (const std::string& name : names) {
            // Compares addresses, not texts, so there is a second's wait before every tap but the
            // first, even if a name comes twice. It gives the screen opened by one tap time to
            // arrive before the next name is looked for.
            if (&name != &names.front()) Process::current().run(1s);
            if (!User().tap(name)) complain("the gallery has no \"" + name + "\" to tap");
        }
    };
    return {join(names, " "), play, pictureAfter};
}

Scene scrolling(const std::string& name, double points, Duration pictureAfter) {
    const auto play = [=](UIViewController& page) {
        tapping({name}).play(page);
        Process::current().run(1s);
        const CGPoint from = UIScreen::mainScreen().bounds().center();
        // The finger goes up from the middle of the screen, so a positive number of points brings
        // up what is further down.
        User().drag(from, {from.x, from.y - points}, 500ms, 200ms);
    };
    return {name + " scrolled", play, pictureAfter};
}

static Result<> savePicture(const Entry& entry, const Scene& scene, const std::string& folder, GalleryDevice on) {
    Simulation engine(1);              // so that everything that moves is always caught at the same moment
    engine.setWallClock(Date::now());  // for the date of the file
    Process process(engine, "gallery");
    // The device and the reading direction are set before any view is made, since views take their
    // size from the screen as they are built.
    if (on.isTablet) {
        UIDevice& device = UIDevice::current();
        device.idiom = UIDevice::Pad;
        device.screenWidth = 768;
        device.screenHeight = 1024;
        device.screenScale = 1;
    }
    if (on.readsFromRight) readFromRightToLeft();
    registerKitClasses();

    const auto navigation = std::static_pointer_cast<UINavigationController>(showGallery()->rootViewController());
    const Page page = pageOf(entry);
    // The page lies on top of the contents page, as if it had been opened from there, so it has
    // something to go back to.
    navigation->setViewControllers({navigation->viewControllers().front(), page});
    // Lets the page settle before the scene starts. With no scene, this is the moment of the
    // picture, and pictureAfter isn't used.
    process.run(650ms);
    if (scene.play) {
        scene.play(*page);
        process.run(scene.pictureAfter);
    }
    // Page, scene and device make up the name: "Cards" with the scene "Text cell" on a tablet
    // gives cards-text-cell-tablet.png. Two scenes of one page need different names, or the later
    // picture replaces the earlier one.
    std::string name = lowercaseAscii(entry.title + (scene.play ? " " + scene.name : "") + (on.isTablet ? " tablet" : "") +
                                      (on.readsFromRight ? " mirrored" : ""));
    std::replace_if(
        name.begin(), name.end(), [](unsigned char letter) { return !std::isalnum(letter); }, '-');
    return saveScreen(pathAppending(folder, name + ".png"));
}

}  // namespace dulm::gallery

namespace dulm {

std::shared_ptr<UIWindow> showGallery() {
    BXRServiceLocator::sharedInstance().configureWithModules({make<JEUAccountsModule>()});  // for screens with a way to sign in
    const auto window = make<JEUWindow>();
    // savePicture() casts this root to a navigation controller without a check, so the two have to
    // change together.
    window->setRootViewController(make<UINavigationController>(gallery::contentsPage()));
    window->makeKeyAndVisible();
    return window;
}

Result<> saveGallery(const std::string& folder, GalleryDevice device, const std::vector<std::string>& titles) {
    for (const gallery::Entry& entry : gallery::entries) {
        // Upper and lower case don't matter in the titles, and an empty list stands for all pages.
        const auto isThis = [&](const std::string& title) { return lowercaseAscii(title) == lowercaseAscii(entry.title); };
        if (!titles.empty() && std::none_of(titles.begin(), titles.end(), isThis)) continue;
        gallery::Scenes scenes = entry.scenes ? entry.scenes() : gallery::Scenes();
        // An empty scene has no play, which savePicture() takes as the page alone. The first
        // picture that fails ends the whole run with its error, and those already written stay.
        scenes.emplace_back();  // the page as it is
        for (const gallery::Scene& scene : scenes)
            if (const auto saved = gallery::savePicture(entry, scene, folder, device); !saved) return saved;
    }
    return {};
}

Result<> saveScreen(const std::string& file) {
    auto& files = NSFileManager::defaultManager();
    const auto picture = UIScreen::mainScreen().picture()->pngRepresentation();
    if (!picture) return picture.error();
    // Makes the folder just before writing, so the caller needn't have one ready. A picture that
    // can't be encoded returns its error before anything on the disk is touched.
    if (const auto made = files.makeFolder(parentOfPath(file)); !made) return made;
    return files.write(*picture, file);
}

}  // namespace dulm
