/*
 * Opens the application's real settings screens from buttons: the root, from which the scenes go
 * on to its rows, and a few that have to be made directly. Most show themselves in this page,
 * which is handed over as a shared pointer, while the consent screen is pushed and so needs a
 * navigation controller around the page.
 */
#include "app/screens/settings/http_logs.h"
#include "app/screens/settings/location/location_settings.h"
#include "app/screens/settings/location/reporting_screens.h"
#include "app/screens/settings/settings_screen.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"

namespace dulm::gallery {
namespace {

/// The settings of a phone without an account or a watch.
class SettingsPage : public Sheet {
    void viewDidLoad() override {
        heading("Settings");
        addButton("Show", [this] { JEUSettingsViewController::rootInstance()->showSettingsInViewController(strong(this)); });

        heading("Screens that no row opens");
        // An empty dictionary is enough to open the screen.
        addButton("HTTP logs", [this] { make<JEUHTTPLogsViewController>(Dictionary())->showSettingsInViewController(strong(this)); });
        addButton("Location on this phone",
                  [this] { make<JEULocationSettingsViewController>()->showSettingsInViewController(strong(this)); });
        addButton("Location in the account",
                  [this] { make<JEUULRLocationSettingsViewController>()->showSettingsInViewController(strong(this)); });
        addButton("Consent", [this] { navigationController()->pushViewController(make<BXEULRLearnMoreViewController>(), true); });
    }
};

}  // namespace

Page settingsPage() { return make<SettingsPage>(); }

Scenes settingsScenes() {
    // The first tap opens the settings and the second picks a row by its full name. Some names
    // include the row's present value, as in "Safe search, Off", so a changed default or wording
    // means that the scene no longer finds its row.
    return {tapping({"Show"}),
            tapping({"Show", "Blocked app notifications, No apps blocked"}),
            tapping({"Show", "Calendar cards, Apple calendar event cards"}),
            tapping({"Show", "Email cards, Rich Zirpo cards disabled"}),
            tapping({"Show", "Safe search, Off"}),
            tapping({"Show", "Open source licenses"}),
            tapping({"Show", "Open places in Quemba Maps"}),
            tapping({"Show", "Voice"}),
            tapping({"Show", "Send feedback"}),
            tapping({"HTTP logs"}),
            tapping({"Location on this phone"}),
            tapping({"Location in the account"}),
            tapping({"Consent"})};
}

}  // namespace dulm::gallery
