/*
 * Feeds arbitrary links to the launcher and to the application controller, and fails when
 * something other than a map opens without a question or an application is given a foreign scheme.
 * The simulated phone records what was opened, and that record is checked and emptied after each
 * beginning.
 */
#include "foundation/config/preference_keys.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/user_defaults.h"
#include "platform_utils/open_in_app/open_in_app_controller.h"
#include "ui/framework/links/external_url_launcher.h"
#include "ui/framework/links/external_url_prompter.h"

using namespace dulm;

/// A stranger's link goes nowhere without a question, unless to a map, and an application gets only addresses of its own schemes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static SimulatedWorld world;
    static const auto controller = VRNOpenInAppController::controllerWithResources();
    // The beginnings lead the input straight to the map, mail, call and application branches; the
    // empty one leaves the whole link to the input.
    static const std::vector<std::string> beginnings{
        "",         "http://maps.quemba.test/",     "https://www.quemba.test/maps", "mailto:", "tel:",
        "strovia:", "https://circles.quemba.test/", "http://strovia.test/watch?"};
    // With the flag set the prompter returns at once, so whatever reaches openedURLs was opened
    // without a question.
    JEUExternalURLPrompter::sharedPrompter().isPromptOnScreen = true;  // every question is dropped
    auto& phone = UIApplication::sharedApplication();
    for (const auto& beginning : beginnings) {
        const NSURL url = NSURL::fromString(beginning + std::string(reinterpret_cast<const char*>(bytes), size));
        for (const bool prefersMakersMaps : {false, true}) {
            NSUserDefaults::standardUserDefaults().setObject(prefersMakersMaps, kJEUPrefQuembaMapsEnabled);
            JEUExternalURLLauncher::launcher()->launchURLExternally(url);
        }
        for (const auto& opened : std::exchange(phone.openedURLs, {}))
            if (!VRNNativeURL::mapsURL(NSURL::fromString(opened))) fail("left unasked: " + opened);
        for (const auto& app : controller->filteredApps([](auto&) { return true; }))
            for (const NSURL& made : {app->appURLforURL(url), app->appXCallbackURLforURL(url)})
                if (made && made.scheme() != url.scheme() && !std::string(made.scheme()).starts_with("quemba") &&
                    !std::string(made.scheme()).starts_with("comquembamaps") && made.scheme() != "strovia")
                    fail(app->name() + " got " + made.absoluteString());
    }
    return 0;
}
