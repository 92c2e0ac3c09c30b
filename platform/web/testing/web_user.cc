#include "platform/web/testing/web_user.h"

#include "platform/ui/text_field.h"
#include "platform/ui/view_controller.h"

namespace dulm {

void WebWorld::page(const std::string& url, const std::string& html, ServerAnswer answer) {
    answer.body = html;
    answer.fields.insert(answer.fields.begin(), {"Content-Type", "text/html; charset=utf-8"});
    servers.on(url, [answer](auto&) { return answer; });
}

void WebWorld::show(const std::shared_ptr<UIViewController>& controller) {
    if (!window) window = make<UIWindow>(UIScreen::mainScreen().bounds());
    window->setRootViewController(controller);
    window->makeKeyAndVisible();
    UIScreen::mainScreen().layoutIfNeeded();
}

void WebWorld::show(const std::shared_ptr<UIView>& view) {
    const auto controller = make<UIViewController>();
    controller->setView(view);
    show(controller);
}

bool WebWorld::fill(const std::string& field, const std::string& text) {
    if (!user.tap(field)) return false;
    const auto input = std::dynamic_pointer_cast<UITextField>(UIResponder::firstResponder());
    if (input) input->selectAll(nullptr);
    return user.type(text);
}

std::string WebWorld::lastBodySentTo(const std::string& url) {
    std::string body;
    for (const auto& heard : servers.heard())
        if (heard.url.starts_with(url)) body = heard.request.body;
    return body;
}

}  // namespace dulm
