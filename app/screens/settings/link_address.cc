/*
 * Builds the address behind a link entry and appends the facts about this phone that the entry
 * asks for. The entry names them by keys such as "AcceptHL", which wantedArguments turns into
 * query arguments.
 */
#include "app/screens/settings/link_address.h"

#include "foundation/categories/collections.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/config/flags.h"
#include "foundation/logging/app_version.h"
#include "foundation/web/url_manipulation.h"
#include "platform/text/strings_table.h"
#include "voice/search/domain_manager.h"

namespace dulm {

static Dictionary wantedArguments(const Dictionary& entry) {
    const std::pair<const char*, std::pair<const char*, std::string>> arguments[] = {
        {"AcceptHL", {"hl", preferredLocalizations().front()}},
        {"AcceptGL", {"gl", bxr_countryCode(NSLocale::currentLocale())}},
        {"AcceptVersion", {"v", BXRAppVersion::appVersionString()}},
        {"AcceptClient", {"client", BXRFlags::flags().clientName()}},
        {"AcceptEmPref", {"em_pref", "1"}},
    };
    Dictionary wanted;
    // An argument goes along if the entry has its key, the key is true and there is a value to
    // send. With AcceptHL true and AcceptGL false, the query gets "hl" and no "gl".
    for (const auto& [key, argument] : arguments)
        if (const auto accepts = entry.find(key); accepts != entry.end() && accepts->second.boolean() && !argument.second.empty())
            wanted[argument.first] = argument.second;
    return wanted;
}

NSURL bxe_urlForQuembaPreference(const Dictionary& entry) {
    const std::string path = stringForKey(entry, "URLPath").value_or("");
    // URLPath wins over URL. It is joined to the base without a separator, so the slash has to
    // come from one of the two.
    const std::string address =
        path.empty() ? stringForKey(entry, "URL").value_or("") : make<JEUSearchDomainManager>()->quembaSearchBaseURLString() + path;
    return bxr_URLByAppendingToQuery(NSURL::fromString(address), bvk_httpArgumentsString(wantedArguments(entry)));
}

}  // namespace dulm
