/*
 * Plays the search site: a home page, a check of the search domain, and the confirmation of
 * actions. serves() and answer() list the paths separately and must be kept in step. Who is asking
 * comes from the session cookie, which the accounts service resolves; without a user the home page
 * greets a stranger, while a confirmation is refused. Confirmed actions stay in a list from which
 * the report is made.
 */
#include "simulator/services/search_service.h"

#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "messages/actions/modular_action.proto.h"
#include "platform/base/encoding.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/services.h"

namespace dulm::services {

static const User* userOfCookie(Services& all, const Request& request) {
    return all.get<AccountsService>()->userOfSessionCookie(request.cookie("SID").value_or(""));
}

SearchService::SearchService(Services& all) : Service(all, "search"), searchAuthority(hosts::https(hosts::search)) {}

bool SearchService::serves(const Request& request) const {
    const auto& path = request.path;
    return request.host == hosts::search &&
           (path == "/" || path == "/searchdomain" || path == confirmationPath || path == "/blank.html" || path == "/report");
}

ServerAnswer SearchService::answer(const Request& request) {
    if (request.path == "/") return homePage(request);
    if (request.path == "/searchdomain") return checkDomain(request);
    if (request.path == confirmationPath) return confirm(request);
    // "/blank.html" and "/report" end here, as would a path that was added to serves() alone.
    return textAnswer(200, "");
}

/// A stranger's application is asked to sign them in.
ServerAnswer SearchService::homePage(const Request& request) {
    const User* user = userOfCookie(all(), request);
    const std::string signOut = format("<p><a href=\"%@\">Sign out</a></p>", hosts::https(hosts::accounts, "/logout"));
    ServerAnswer page = textAnswer(200,
                                   format("<!DOCTYPE html><title>Quemba</title><h1>Quemba</h1><p>Hello, %@</p>%@",
                                          user ? user->fullName() : "stranger", user ? signOut : ""),
                                   "text/html; charset=utf-8");
    if (!user) {
        // Escaped once as the value of "continue", and below again as the value of "args", so the
        // receiver has to unescape twice.
        const std::string args = "continue=" + bvk_stringByEscapingForURLArgument(hosts::https(hosts::search, "/"));
        page.fields.emplace_back("X-Page-Sign-In", "args=" + bvk_stringByEscapingForURLArgument(args));
    }
    return page;
}

ServerAnswer SearchService::checkDomain(const Request& request) {
    if (!request.isSecure || Parameters(request.query)["format"] != "tlmsearchparameters") return textAnswer(400, "In which form?");
    // Counts only checks that asked in the right form.
    ++checks_;
    const User* user = userOfCookie(all(), request);
    // A stranger gets an empty list of IDs, not a missing field.
    return jsonAnswer(200, Dictionary{{"searchAuthority", searchAuthority}, {"userIds", user ? Array{user->id} : Array()}});
}

ServerAnswer SearchService::confirm(const Request& request) {
    const User* user = userOfCookie(all(), request);
    if (!user || !request.isSecure) return textAnswer(403, "Whose action is this?");
    Parameters query = request.query;
    // A missing "pinfo" and one that is no Base64 both end as empty bytes, and so in the same
    // refusal.
    const Data bytes(bytesFromBase64(query["pinfo"], Base64::webSafe).value_or(""));
    if (bytes.empty()) return textAnswer(400, "Which action?");

    // The parser recognises only extensions that are registered. Without these lines a reminder
    // would stay an unknown field, and report() would not find it.
    PBExtensionRegistry kinds;
    kinds.addExtension(OBRAddReminderAction::addReminderAction());
    kinds.addExtension(OBRModularAction::modularAction());
    try {
        // Parsing comes before the entry is added, so bytes that raise an exception leave the list
        // unchanged.
        confirmations.push_back({user->email, parseFromData<OBRActionV2>(bytes, &kinds), query["ctzn"]});
    } catch (const NSException&) { return textAnswer(400, "That is no action."); }
    say(format("%@ has confirmed an action", user->email));
    // The number is the count including this confirmation: the first is "version-1".
    return jsonAnswer(200, Dictionary{{"vInfo", format("version-%tu", confirmations.size())}});
}

Value SearchService::report() const {
    // Other confirmed actions, such as mails, have no reminder extension and are passed over.
    Array reminders;
    for (const auto& confirmed : confirmations)
        if (const auto reminder = confirmed.action->getExistingExtension(OBRAddReminderAction::addReminderAction()))
            reminders.push_back(reminder->label());
    return Dictionary{{"checks", checks_}, {"reminders", reminders}};
}

}  // namespace dulm::services
