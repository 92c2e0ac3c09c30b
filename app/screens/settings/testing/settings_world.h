/*
 * Sets up a phone on which tests can open the settings and use them like a person. Construction
 * and `relaunch` both end in `startScreens`, which puts the radio, the watch service and the
 * drawing of text in place before the window appears. Tests then show a list over `home`, touch it
 * through `tap` and `flip`, and play the watch with `watchWrites`.
 */
#pragma once
#include "app/screens/settings/preferences_handler.h"
#include "app/screens/settings/rows.h"
#include "app/screens/settings/settings_screen.h"
#include "assistant/client/testing/assistant_world.h"
#include "messages/link/app_key.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/testing/user.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/base/window.h"
#include "ui/kit/controls/testing/switches.h"
#include "ui/kit/core/registration.h"
#include "watch_link/wearable_service.h"

namespace dulm {

/// A phone with a home screen over which the settings show. Its user is signed in, and a watch can write about the phone's applications.
struct SettingsWorld : AssistantWorld {
    explicit SettingsWorld(uint64_t seed = Simulation::usualSeed, Modules more = {}) : AssistantWorld(seed, std::move(more)) {
        startScreens();
    }

    void startScreens() {
        air = make<MemoryAir>();
        BluetoothRadio::setCurrent(air->radio("phone"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
        registerKitClasses();
        setupTessalineBundleLoader();
        Typesetter::use(make<FixedTypesetter>());
        handler = make<BXEUserPreferencesQuembaHandler>();
        preferences().setDelegate(handler);
        window = make<JEUWindow>();
        home = make<UIViewController>();
        window->setRootViewController(home);
        window->makeKeyAndVisible();
    }
    // What belongs to the old run is let go before the base relaunches, and then built anew.
    // Pointers a test has kept to the old `home` or `window` no longer mean the current ones.
    void relaunch() {
        window = nullptr;
        home = nullptr;
        handler = nullptr;
        air = nullptr;
        AssistantWorld::relaunch();
        startScreens();
        run();
    }

    // Hides the assistant's `preferences()` of the base, which tests reach as
    // `AssistantWorld::preferences()`.
    static BXRUserPreferences& preferences() { return BXRUserPreferences::defaultUserPreferences(); }
    void show(const std::shared_ptr<JEUAbstractSettingsViewController>& settings) {
        settings->showSettingsInViewController(home);
        run(1s);
    }
    void showAll() { show(JEUSettingsViewController::rootInstance()); }
    /// One group of these entries.
    std::shared_ptr<JEUSettingsViewController> showEntries(const Array& entries) {
        const auto settings = make<JEUSettingsViewController>(Array{Dictionary{{"Name", "Group"}, {"Children", entries}}}, "Settings");
        show(settings);
        return settings;
    }
    // Time passes even when nothing was found.
    bool tap(const std::string& name) {
        const bool tapped = user.tap(name);
        run(1s);
        return tapped;
    }

    // Touches the switch itself, not its title. True means that there was a switch, not that its
    // setting has changed.
    bool flip(const std::string& title) {
        const auto found = switchOf(title);
        if (found) user.tap(*found);
        run(1s);
        return found != nullptr;
    }
    // Climbs from the text to the nearest cell around it; without a text or a cell the answer is
    // false.
    bool isChecked(const char* title) {
        for (auto view = user.find(title); view; view = view->superview())
            if (const auto cell = std::dynamic_pointer_cast<UITableViewCell>(view))
                return cell->accessibilityTraits() & UIAccessibilityTraitSelected;
        return false;
    }

    static BXRDataService& items() { return *BXRWearableService::sharedInstance().dataService(); }
    // An item counts by being there: "mutedapps/test.News" blocks News with an empty payload. With
    // `deleted` the payload is ignored and the item is taken back.
    static void watchWrites(const std::string& path, const Data& payload = {}, bool deleted = false) {
        const auto item = make<BXRDataItemInternal>("dulm://watch/" + path);
        if (!deleted) item->setData(payload);
        (void)items().setDataItemFromTransport(appKeyProtoForHomeApp(), item, "watch", deleted);
    }

    std::shared_ptr<MemoryAir> air;
    std::shared_ptr<BXEUserPreferencesQuembaHandler> handler;
    std::shared_ptr<JEUWindow> window;
    std::shared_ptr<UIViewController> home;
    User user;
};

}  // namespace dulm
