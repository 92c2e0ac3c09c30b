/*
 * Puts up a sheet of four buttons that open two built-in HTML pages, a browser and an image-saving
 * screen, and lists the scenes that play them. The pages are string constants loaded with a base
 * address. Scenes find buttons and form fields by their wording, so a caption changed on the sheet
 * or in the HTML has to be changed in the scenes as well.
 */
#include "app/screens/browser/browser_screen.h"
#include "app/screens/browser/save_image_view_controller.h"
#include "platform/ui/testing/user.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/navigation/navigation_controller.h"
#include "ui/kit/web/web_view_controller.h"

namespace dulm::gallery {
namespace {

// List items, table cells and rows stay unclosed and some attributes unquoted, which HTML permits,
// so the parser has to supply the missing ends. Which of the last two sentences appears depends on
// whether scripts run.
constexpr const char* helpPage = R"html(<title>Help</title>
<style>
body { font-family: Lato; margin: 16px; color: #212121 }
h1 { font-size: 24px; color: #0b57d0 } .note { background: #fff3cd; border: 1px solid #ffc107; border-radius: 6px; padding: 10px }
table { border-collapse: collapse; width: 100% } td, th { border: 1px solid #cccccc; padding: 6px; text-align: left }
</style>
<h1>Pair your watch</h1>
<p>Keep the watch <b>within reach</b> of the phone, and make sure that <i>Bluetooth</i> is on. See also
<a href="#lights">what its lights mean</a>.</p>
<ol><li>Hold the crown for three seconds.<li>Choose the watch in the list.<li>Compare the numbers on both screens.</ol>
<div class=note>The watch has to be <u>charged</u> for its first start.</div>
<h2 id=lights>Lights</h2>
<table><tr><th>Light<th>Meaning<tr><td>Blue, blinking<td>It waits for the phone<tr><td>Red<td>Less than 10&nbsp;% charge</table>
<ul><li>Still no luck? <a href="mailto:help@quemba.test">Write to us</a>.</ul>
<pre>watch: ready
phone: looking</pre>
<script>document.write('Scripts of pages do not run.')</script><noscript><small>This page needs no scripts.</small></noscript>)html";

// The select has no visible caption, so the scene that opens it goes by its aria-label. The email
// and password captions are tied to their fields by "for", so a tap on the words reaches the
// field.
constexpr const char* signInPage = R"html(<title>Sign in</title>
<style>
body { font-family: Lato; margin: 24px; text-align: center } form { text-align: left; border: 1px solid #dddddd; border-radius: 8px; padding: 20px }
input[type=email], input[type=password], select { width: 100%; height: 40px } .go { background-color: #1a73e8; color: #ffffff; width: 100%; height: 40px }
</style>
<h2>Sign in</h2><p>with your account</p>
<form method=post action="https://accounts.quemba.test/in">
<input type=hidden name=token value=1>
<p><label for=who>Email</label><br><input type=email id=who name=who></p>
<p><label for=secret>Password</label><br><input type=password id=secret name=secret></p>
<p><select name=language aria-label=Language><option>English<option selected>Deutsch<option>Français</select></p>
<p><label><input type=checkbox name=stay checked>Stay signed in</label></p>
<p><label><input type=radio name=kind value=a checked>Private</label> <label><input type=radio name=kind value=b>Work</label></p>
<input type=submit class=go value="Next">
</form><p><a href="/forgot">Forgot your password?</a></p>)html";

/// The kit's web screen with pages of two kinds.
class WebPage : public Sheet {
    void viewDidLoad() override {
        addButton("Help page", [this] { present(helpPage, FUEWebViewController::ToolbarStyleWhenNeeded); });
        addButton("Sign-in form", [this] { present(signInPage, FUEWebViewController::ToolbarStyleStandard); });
        addButton("Browser", [this] { presentBrowser(); });
        addButton("Saving", [] {
            const auto screen = JEUSaveImageViewController::saveImageViewController();
            screen->displayFetchStarted();
            // The block owns the screen for the second between the two states, so it still exists
            // when the end is announced.
            mainQueue()->after(1s, [screen] { screen->displaySaveCompleted(); });
        });
    }

    void presentBrowser() {
        const NSURL url = NSURL::fromString("https://support.quemba.test/page");
        const auto screen = make<JEUBrowserScreen>(NSURL());
        presentViewController(JEUBrowserScreen::inNavigation(screen, url), true);
        // The help page goes in after the screen is presented, with the same address as its base.
        // If the web view is of another class, the cast gives null and nothing is loaded.
        if (const auto page = std::dynamic_pointer_cast<WKWebView>(screen->page()->webView())) page->loadHTMLString(helpPage, url);
    }

    void present(const char* html, int64_t toolbarStyle) {
        const auto screen = make<FUEWebViewController>();
        screen->setTitle("Web page");
        screen->setToolbarStyle(toolbarStyle);
        // Relative links are resolved against this base: "/forgot" replaces "/page" on the same
        // host.
        screen->loadHTMLString(html, NSURL::fromString("https://quemba.test/page"));
        presentViewController(make<FUENavigationController>(screen, FUENavigationStyle::defaultStyle()), true);
    }
};

}  // namespace

Page webPage() { return make<WebPage>(); }

Scenes webScenes() {
    const auto signIn = [](UIViewController& page) {
        // "Work" takes over from "Private", which is checked at first, and "Stay signed in" goes
        // from on to off. "Email" comes last, because typing goes to the field that has the focus.
        tapping({"Sign-in form", "Work", "Stay signed in", "Email"}).play(page);
        User().type("ada.sample@quemba.test");
        tapping({"Password"}).play(page);
        User().type("secret");
    };
    const auto findText = [](const std::string& text) {
        // Keeps its own copy of the text, since it is played after findText has returned.
        return [text](UIViewController& page) {
            tapping({"Browser", "More", "Find in page"}).play(page);
            // Leaves time for the find field to come up before the keys arrive.
            Process::current().run(1s);
            User().type(text + "\n");
        };
    };
    // The help page contains "watch" five times and "clock" not at all, so the first search has
    // matches to step through and the second has none.
    const auto find = findText("watch"), findNothing = findText("clock");
    // Saving is shown twice: at 500 ms, before the one-second block has run, and at 1500 ms, after
    // it. The later one has a name of its own, as both tap the same button.
    return {tapping({"Help page"}),     tapping({"Sign-in form"}),
            {"signing in", signIn},     tapping({"Sign-in form", "Language"}),
            tapping({"Browser"}),       tapping({"Browser", "More"}),
            {"finding", find},          {"finding nothing", findNothing, 400ms},
            tapping({"Saving"}, 500ms), {"saved", tapping({"Saving"}).play, 1500ms}};
}

}  // namespace dulm::gallery
