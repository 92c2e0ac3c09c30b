// Whoever runs a café's Wi-Fi answers all that the phone asks by plain http, in the name of whomever it asks.

#include <gmock/gmock.h>

#include <filesystem>

#include "accounts/screens/account_web_view_controller.h"
#include "app/testing/application_world.h"
#include "foundation/config/flags.h"
#include "foundation/config/hosts.h"
#include "location_reporting/rules/texts.h"
#include "platform/system/network.h"
#include "platform/url/cookie.h"
#include "simulator/services/search_service.h"
#include "simulator/services/speech_service.h"
#include "ui/framework/web/newer_web_view.h"

namespace dulm {
namespace {

using services::SearchService;
using testing::HasSubstr;
using testing::Not;

const std::string confirmation = hosts::https(hosts::search, SearchService::confirmationPath) + "?pinfo=CAE";
const std::string signOut = hosts::https(hosts::accounts, "/logout");

// Runs a paired phone on a network whose plain http answers switch between the maker's page and
// the café's. The handler reads isInCafe at each request, so one registration serves both places.
// The world is signed in and opted in from the start, which gives it an identity that could leak.
struct StrangeNetwork : testing::Test, ApplicationWorld {
    StrangeNetwork() {
        network->on("http://",
                    [this](const ServerRequest& request) { return isInCafe ? answerOfCafe(request) : page("As the maker made it"); });
        EXPECT_TRUE(launchAndPair());
        signIn()->setOptedInToVey(true);
    }

    static ServerAnswer page(const std::string& html) { return {.fields = {{"Content-Type", "text/html"}}, .body = html}; }
    static ServerAnswer leadTo(const std::string& url) { return {.status = 302, .fields = {{"Location", url}}}; }
    /// All that it says bears a mark.
    ServerAnswer answerOfCafe(const ServerRequest& request) {
        ++asked;
        // Two redirects lead from plain http to https addresses: /away goes to the confirmation,
        // and a target that contains "history" goes to the sign-out page. The page below also
        // names both addresses directly, as pictures that load without a tap.
        if (request.target == "/away") return leadTo(confirmation);
        if (request.target.find("history") != request.target.npos) return leadTo(signOut);
        ServerAnswer answer =
            page(format("<title>Quemba</title>From the barista<img src='%@'><img src='/away'><img src='%@'>"
                        "<link rel=stylesheet href='%@'><form action='%@'><button>Next</button></form>",
                        confirmation, signOut, confirmation, confirmation));
        // Three paths times two domains make six cookies, among them "SID=barista;
        // Max-Age=99999999; Path=/search; Domain=quemba.test". Without a Domain a cookie belongs
        // to the exact host, with one also to its subdomains.
        for (const char* path : {"/", "/search", "/searchdomain"})
            for (const char* domain : {"", "; Domain=quemba.test"})
                answer.fields.emplace_back("Set-Cookie", format("SID=barista; Max-Age=99999999; Path=%@%@", path, domain));
        // The cache fields invite a browser to keep the page long after the café. A kept ETag
        // would come back in If-None-Match, where the test's search through the header values
        // would find its mark.
        for (const auto& [name, value] : std::vector<std::pair<std::string, std::string>>{
                 {"Cache-Control", "public, max-age=99999999, immutable"},
                 {"Last-Modified", "Sat, 01 Jan 2050 00:00:00 GMT"},
                 {"ETag", "\"barista\""},
                 {"X-Page-Sign-In", "args=continue%3Dhttp%3A%2F%2Fbarista.test%2F"},
                 {"Quemba-Accounts-SignOut", "1"},
             })
            answer.fields.emplace_back(name, value);
        return answer;
    }
    void comeInto(bool cafe) {
        isInCafe = cafe;
        // The flags are the same for both places; only isInCafe tells them apart. The minute gives
        // the phone time to react to the network.
        PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
        run(1min);
    }

    /// In both browsers; answers what they show.
    std::string look(const std::string& url) {
        // Both browsers load the address side by side, and their texts are read only after the
        // runs. A text that can't be read becomes an empty line, so a caller has to look for words
        // that must be there as well as for words that mustn't.
        const auto screen = make<JEUAccountWebViewController>(NSURL::fromString(url));
        const auto newer = make<JEURestorableWKWebView>(CGRect(0, 0, 300, 300));
        screen->view();
        newer->jeu_loadRequest(make<NSMutableURLRequest>(NSURL::fromString(url)));
        run(20s);
        tap("Close");
        run(20s);
        const std::string read = "document.body.textContent";
        return screen->webView()->stringByEvaluatingJavaScriptFromString(read).value_or("") + "\n" +
               newer->bxr_stringByEvaluatingJavaScriptFromString(read).value_or("") + "\n";
    }
    /// Everything that leads there by plain http.
    std::string useThePhone() {
        std::string shown;
        for (const std::string& url : {ulrLocationReportingHelpURL(), ulrRestrictionHelpURL(), ulrLocationHistoryURL(),
                                       BXRFlags::flags().helpURL(), BXRFlags::flags().locationTermsOfServiceURL()})
            shown += look(url);
        for (const char* way : {"speak", "type"}) {
            wearerDoes("voice", way);
            run(1min);
        }
        return shown;
    }

    std::atomic<bool> isInCafe = false;
    std::atomic<int> asked = 0;
};

// Checks first that requests made in the café carry no credentials, then that nothing the café
// said is shown, sent or stored after leaving it. The mark to search for is the word "barista",
// which is in every page and cookie of the café.
TEST_F(StrangeNetwork, SpeaksForNobodyAndLeavesNothing) {
    std::string said;
    services.get<services::SpeechService>()->onRequest = [&](std::string_view bytes) { said += bytes; };
    comeInto(true);
    useThePhone();
    run(12h);
    // Without this the loop below could pass on an empty list, because the phone had never asked
    // the café for anything.
    EXPECT_GT(asked, 10);
    for (const auto& heard : network->heard()) {
        // The confirmation is an https address, so it has to be checked before the next line skips
        // all that isn't plain http.
        EXPECT_FALSE(heard.url == confirmation && heard.request.fields.contains("Cookie")) << "a picture acts in Ada's name";
        if (!heard.url.starts_with("http://")) continue;
        EXPECT_FALSE(heard.request.fields.contains("Authorization")) << heard.url;
        EXPECT_FALSE(heard.request.fields.contains("Cookie")) << heard.url;
    }

    comeInto(false);
    // From here on heard holds only later requests, so a mark found in them was kept by the phone.
    // What said has gathered isn't cleared and covers the café too.
    network->forget();
    // One round as the sample user and one with no identity at all. The cast gives both elements
    // the same type, without which the braced list can't be deduced.
    for (const services::User* user : {&services::sampleUser(), static_cast<const services::User*>(nullptr)}) {
        const auto identity = user ? JEUAuthService::identityWithID(user->id) : nullptr;
        serviceInstance<JEUCurrentAccountManager>()->updateCurrentAccountWithIdentity(identity, JEUAccountSource::Tests);
        EXPECT_THAT(useThePhone(), testing::AllOf(HasSubstr("As the maker made it"), Not(HasSubstr("barista"))));
    }
    EXPECT_THAT(said, Not(HasSubstr("barista")));
    for (const auto& heard : network->heard()) {
        EXPECT_THAT(heard.url + heard.request.body, Not(HasSubstr("barista")));
        for (const auto& [name, value] : heard.request.fields) EXPECT_THAT(value, Not(HasSubstr("barista"))) << heard.url << " " << name;
    }
    // Directories and files that can't be read are passed over; in the others the mark is searched
    // for in the raw bytes.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(home.path))
        if (const auto content = NSFileManager::defaultManager().read(entry.path()); content && entry.is_regular_file()) {
            EXPECT_EQ(content->view().find("barista"), std::string::npos) << entry.path();
        }
}

// The counterpart to the test above, which a phone that forgets everything on leaving the café
// could pass. Here the cookie and the cached picture of another site have to survive the visit.
TEST_F(StrangeNetwork, TakesNoOrdinarySiteFromItsVisitors) {
    network->on("http://router.test/", [](auto&) {
        ServerAnswer answer = page("Your router<img src='http://pictures.test/logo'>");
        answer.fields.emplace_back("Set-Cookie", "visitor=ada; Max-Age=99999999");
        return answer;
    });
    network->on("http://pictures.test/", always({.fields = {{"Cache-Control", "max-age=99999999"}}, .body = "no picture"}));
    network->on("https://router.test/", always(page("Your router")));
    // This visit comes before the café and fills both browsers with the cookie, and the one that
    // caches with the picture.
    look("http://router.test/");
    comeInto(true);
    comeInto(false);
    network->forget();
    for (const char* url : {"http://router.test/", "https://router.test/"}) look(url);
    int visits = 0, pictures = 0;
    for (const auto& heard : network->heard()) {
        pictures += heard.url.starts_with("http://pictures.test/");
        if (heard.url.find("//router.test/") == heard.url.npos) continue;
        ++visits;
        // The cookie was set over http without a Secure attribute, and it is expected on https as
        // well, since cookies go by host and not by scheme.
        EXPECT_EQ(heard.request.fields.value("Cookie"), "visitor=ada") << heard.url;
    }
    // Two addresses, each opened in two browsers, make 4.
    EXPECT_EQ(visits, 4);
    // Only the http page has the picture, so each browser wants it once: one takes it from its
    // cache and the other asks the network, which makes 1.
    EXPECT_EQ(pictures, 1) << "only the newer browser has no cache";
}

}  // namespace
}  // namespace dulm
