#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/ui/testing/user.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {

/// A phone with web pages, for tests of what shows them:
///
///     WebWorld web;
///     web.page("https://quemba.test/in", "<form action=/go><input name=who placeholder=Name><button>Next</button></form>");
///     web.show(view);
///     view->loadRequest(…);
///     web.settle();
///     web.fill("Name", "Ada");
///     web.user.tap("Next");
struct WebWorld {
    SimulatedWorld world;
    ScriptedServer& servers = ScriptedServer::install();
    User user;

    void page(const std::string& url, const std::string& html, ServerAnswer answer = {});
    void show(const std::shared_ptr<UIView>& view);  // all over the screen
    void show(const std::shared_ptr<UIViewController>& controller);
    void settle() { world.run(2s); }
    /// Taps the field of that name and types in place of what is there. False when there is none.
    bool fill(const std::string& field, const std::string& text);
    std::string lastBodySentTo(const std::string& url);  // of the last request whose address begins like that

    std::shared_ptr<UIWindow> window;
};

}  // namespace dulm
