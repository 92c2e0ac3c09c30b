#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/screens/settings/settings_screen.h"

namespace dulm::gallery {
namespace {

/// The settings of a phone without an account or a watch.
class SettingsPage : public Sheet {
    void viewDidLoad() override {
        heading("Settings");
        addButton("Show", [this] { JEUSettingsViewController::rootInstance()->showSettingsInViewController(strong(this)); });
    }
};

}  // namespace

Page settingsPage() { return make<SettingsPage>(); }

Scenes settingsScenes() {
    return {tapping({"Show"}),
            tapping({"Show", "Blocked applications, No apps blocked"}),
            tapping({"Show", "Calendar cards, Apple calendar event cards"}),
            tapping({"Show", "Rich mail cards, Rich Zirpo cards disabled"}),
            tapping({"Show", "Safe search, Off"}),
            tapping({"Show", "Open source licences"}),
            tapping({"Show", "Open places in Quemba Maps"})};
}

}  // namespace dulm::gallery
