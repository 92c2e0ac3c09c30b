#include "simulator/gallery/gallery.h"

#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/registration.h"

namespace dulm::gallery {

struct Entry {
    const char* title;
    Page (*make)();
};

constexpr Entry entries[] = {
    // clang-format off
    {"Looks", looksPage},
    {"Controls", controlsPage},
    {"Screens", screensPage},
    {"Table", tablePage},
    {"Collection", collectionPage},
    {"Form", formPage},
    {"Utilities", utilitiesPage},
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
        sheet->addButton(entry.title,
                         [&entry, from = sheet.get()] { from->navigationController()->pushViewController(pageOf(entry), true); });
        sheet->endRow();
    }
    return sheet;
}

}  // namespace dulm::gallery

namespace dulm {

std::shared_ptr<UIWindow> showGallery() {
    const auto window = make<UIWindow>();
    window->setRootViewController(make<UINavigationController>(gallery::contentsPage()));
    window->makeKeyAndVisible();
    return window;
}

Result<> saveGallery(const std::string& file) {
    constexpr size_t columns = 4, rows = (std::size(gallery::entries) + columns - 1) / columns;
    constexpr double between = 8;
    Simulation engine(1);              // so that everything that moves is always caught at the same moment
    engine.setWallClock(Date::now());  // for the date of the file
    Process process(engine, "gallery");
    registerKitClasses();

    UIScreen& screen = UIScreen::mainScreen();
    const CGSize cell{screen.bounds().width + between, screen.bounds().height + between};
    CGContext sheet({cell.width * columns - between, cell.height * rows - between}, screen.scale());
    const auto navigation = std::static_pointer_cast<UINavigationController>(showGallery()->rootViewController());
    for (size_t i = 0; i < std::size(gallery::entries); ++i) {
        navigation->setViewControllers({navigation->viewControllers().front(), gallery::pageOf(gallery::entries[i])});
        process.run(650ms);
        sheet.drawImage(*screen.picture(), CGPoint{cell.width * double(i % columns), cell.height * double(i / columns)});
    }
    const auto picture = sheet.image()->pngRepresentation();
    if (!picture) return picture.error();
    return NSFileManager::defaultManager().write(*picture, file);
}

}  // namespace dulm
