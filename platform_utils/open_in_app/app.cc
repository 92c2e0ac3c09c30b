/*
 * Describes one application that links can be handed to, and turns a link into one which that
 * application understands. A dictionary entry is parsed into names, store data and mapping tables
 * for its versions; then the phone is asked which version it seems to have, and the links, schemes
 * and installed checks go by that version's table. A link's scheme selects a list of mappings,
 * which are tried in order to rewrite it by regular expression, by a new scheme or as an
 * x-callback URL. Patterns are filled with parts of the link before the expression's groups are
 * put in.
 */
#include "platform_utils/open_in_app/app.h"

#include "foundation/config/hosts.h"
#include "platform/base/text.h"
#include "platform/text/strings_table.h"
#include "platform_utils/open_in_app/app_parser.h"
#include "platform_utils/open_in_app/mailto_parser.h"

namespace dulm {

// Written by both link builders and read back by hashedUserIdForURL, so they must share it.
constexpr const char* userIdParameter = "huid";

std::shared_ptr<VRNApp> VRNApp::appWithDictionary(const Dictionary& entry, const std::vector<std::string>& tldList,
                                                  std::weak_ptr<VRNAppDelegate> delegate,
                                                  std::shared_ptr<UIApplication> sharedApplication) {
    const auto parser = VRNAppParser::appParserWithDictionary(entry, tldList);
    const auto name = parser ? parser->parseName() : std::nullopt;
    // An entry that can't be parsed or has no name gives no app; the other fields don't decide
    // this.
    if (!name) return nullptr;
    const auto app = make<VRNApp>();
    app->name_ = *name;
    app->delegate = std::move(delegate);
    app->localizedNames_ = parser->parseLocalizedNames();
    app->priority_ = parser->parsePriority();
    app->systemApp_ = parser->parseSystemApp();
    app->storeId_ = parser->parseStoreId();
    app->bundleIdentifier_ = parser->parseBundleIdentifier();
    app->authUserEnabled_ = parser->parseAuthUserEnabled();
    app->quembaOwnedApp_ = parser->parseQuembaOwnedApp();
    app->appIconURLs_ = parser->parseAppIcons();
    app->tags_ = parser->parseTags();
    app->mappingAllVersions_ = parser->parseMappingVersions();
    // The default must go in last: activeMappingObject takes the back of the list for it.
    app->mappingAllVersions_.push_back({.schemeMapping = parser->parseSchemesMapping(), .isDefaultMapping = true});
    app->additionalData_ = parser->parseAdditionalData();
    // Comes after the rest, since it picks the active version and needs the mappings and the
    // delegate for that.
    app->setSharedApplication(sharedApplication ? sharedApplication : strong(&UIApplication::sharedApplication()));
    return app;
}

void VRNApp::setSharedApplication(const std::shared_ptr<UIApplication>& application) {
    // Held weakly: once the caller lets its application go, phoneCanOpen answers no.
    sharedApplication_ = application;
    // An index, chosen once. If another version is installed later, it doesn't change until this
    // is called again. The list must hold at least the default mapping by now.
    activeVersion_ = size_t(&activeMappingObject() - mappingAllVersions_.data());
}

// What the phone has

bool VRNApp::phoneCanOpen(const NSURL& url) const {
    if (!url) return false;
    // What the delegate refuses doesn't get as far as canOpenURL. Without a delegate the phone is
    // asked right away.
    const auto asked = delegate.lock();
    if (asked && !asked->appCanQueryScheme(*this, std::string(url.scheme()))) return false;
    const auto application = sharedApplication_.lock();
    return application && application->canOpenURL(url.absoluteString());
}

bool VRNApp::canOpenScheme(const std::string& scheme) const { return phoneCanOpen(NSURL::fromString(scheme + ":")); }

static std::string schemeOfPattern(const VRNURLSchemeMapping& mapping) {
    const size_t colon = mapping.destPattern.find(':');
    return colon == std::string::npos ? "" : mapping.destPattern.substr(0, colon);
}

static std::set<std::string> registeredSchemesForMapping(const VRNSchemesMapping& table) {
    std::set<std::string> schemes;
    // Schemes for x-callback aren't counted. A mapping with neither a scheme nor a pattern leaves
    // an empty entry, which is taken out below, so that the phone isn't asked about it.
    for (const auto& [source, mappings] : table)
        for (const auto& mapping : mappings) schemes.insert(mapping.destScheme.empty() ? schemeOfPattern(mapping) : mapping.destScheme);
    schemes.erase("");
    return schemes;
}

bool VRNApp::canOpenMapping(const VRNMappingObject& version) const {
    const auto schemes = registeredSchemesForMapping(version.schemeMapping);
    // One scheme that opens is enough; a version without schemes can't be opened.
    return std::any_of(schemes.begin(), schemes.end(), [this](const std::string& scheme) { return canOpenScheme(scheme); });
}

/// The version that the phone has; when none shows itself, the one in the store if the default couldn't be opened anyway.
const VRNMappingObject& VRNApp::activeMappingObject() const {
    // Say the list is old, store, default. If the old one's sentinel opens, the old one is taken,
    // whatever the default could do. If not, the default stays as long as one of its schemes
    // opens; otherwise the store version is taken.
    const VRNMappingObject *inStore = nullptr, *usual = &mappingAllVersions_.back();
    for (const auto& version : mappingAllVersions_) {
        if (version.isDefaultMapping) continue;
        // Its sentinel isn't asked. With several such versions the last one counts.
        if (version.isInStoreVersion)
            inStore = &version;
        else if (canOpenScheme(version.sentinelScheme))
            return version;
    }
    return inStore && !canOpenMapping(*usual) ? *inStore : *usual;
}

std::optional<std::string> VRNApp::firstSchemeThatOpens() const {
    for (const auto& [source, mappings] : mappingAllVersions_[activeVersion_].schemeMapping)
        for (const auto& mapping : mappings)
            for (const std::string& scheme : {mapping.destScheme, mapping.xCallbackScheme, schemeOfPattern(mapping)}) {
                // Only the first scheme that a mapping has is tried: with destScheme "a" and
                // xCallbackScheme "b", a phone that opens just "b" gets no answer from this
                // mapping.
                if (scheme.empty()) continue;
                if (canOpenScheme(scheme)) return scheme;
                break;
            }
    return std::nullopt;
}

// A system app counts as installed without a question to the phone.
bool VRNApp::isInstalled() const { return systemApp_ || firstSchemeThatOpens(); }

NSURL VRNApp::appLaunchURL() const {
    const auto scheme = firstSchemeThatOpens();
    return scheme ? NSURL::fromString(*scheme + ":") : NSURL();
}

bool VRNApp::canOpenURL(const NSURL& url) const {
    // A system app gets the link as it is; for another app the phone must be able to open the
    // rewritten link, in one form or the other.
    if (systemApp_) return phoneCanOpen(url);
    return phoneCanOpen(appURLforURL(url)) || phoneCanOpen(appXCallbackURLforURL(url));
}

bool VRNApp::canBeOpenedWithXCallback() const {
    // Builds a bare link for each mapping, without parameters, since the question is not about a
    // particular link.
    for (const auto& [source, mappings] : mappingAllVersions_[activeVersion_].schemeMapping)
        for (const auto& mapping : mappings)
            if (phoneCanOpen(URLWithXCallback({.scheme = mapping.xCallbackScheme, .action = mapping.xCallbackAction}))) return true;
    return false;
}

std::set<std::string> VRNApp::registeredSchemes() const {
    return registeredSchemesForMapping(mappingAllVersions_[activeVersion_].schemeMapping);
}

// Adds the schemes that the table can translate to those that the app itself answers to.
std::set<std::string> VRNApp::supportedSchemes() const {
    std::set<std::string> schemes = registeredSchemes();
    for (const auto& [source, mappings] : mappingAllVersions_[activeVersion_].schemeMapping) schemes.insert(source);
    return schemes;
}

// Templates

namespace {
// The texts that replace %scheme%, %host% and so on in a pattern; the parameters are for
// %param_name%.
struct PartsOfLink {
    std::string scheme, host, port, path, query;
    Dictionary parameters;
};
}  // namespace

/// As they are written: unescaped, a "&" in the path would begin a parameter of the other application's.
static PartsOfLink partsOfLink(const NSURL& url) {
    if (equalIgnoringAsciiCase(url.scheme(), "mailto")) {
        // A mailto link has no host or path in the usual places, hence a parser of its own. If
        // that one fails, the parts are all empty.
        const auto mail = VRNMailtoParser::parserWithMailtoURL(url.absoluteString());
        return mail ? PartsOfLink{mail->scheme, mail->host, "", "", mail->query, mail->parameters} : PartsOfLink();
    }
    std::string path(url.pathAsWritten());
    // "/a/" becomes "/a", while "/" alone stays.
    if (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return {std::string(url.scheme()), std::string(url.host()), url.port() ? std::to_string(*url.port()) : "", path,
            std::string(url.query()),  parseQuery(url.query())};
}

static std::string valueOfPlaceholder(const std::string& name, const PartsOfLink& link) {
    const std::pair<const char*, const std::string&> parts[] = {
        {"scheme", link.scheme}, {"host", link.host}, {"port", link.port}, {"path", link.path}, {"query", link.query}};
    for (const auto& [part, value] : parts)
        if (name == part) return value;
    constexpr std::string_view parameter = "param_";
    // "param_id" gives the link's parameter "id". A name that is neither a part nor a parameter
    // becomes an empty text, not an error.
    const size_t at = name.find(parameter);
    return at == std::string::npos ? "" : Value(link.parameters)[name.substr(at + parameter.size())].string();
}

static std::string applyPatternsSubstitutions(const std::string& pattern, const PartsOfLink& link) {
    const auto pieces = split(pattern, "%");
    std::string text;
    for (size_t i = 0; i < pieces.size(); ++i) text += i % 2 == 0 ? pieces[i] : valueOfPlaceholder(pieces[i], link);
    return text;
}

/// The parts come first and the groups second, so what a stranger has written into a part must not pass for a group.
static std::string patternWithPartsOfLink(const std::string& pattern, const NSURL& url) {
    PartsOfLink link = partsOfLink(url);
    // Without this, a "$1" in the link's path would be replaced by the first group; as "\$1" it
    // stays what it is. Backslashes go first, or those put in before "$" would be doubled.
    const auto literally = [](const std::string& text) { return replaceAll(replaceAll(text, "\\", "\\\\"), "$", "\\$"); };
    for (auto* part : {&link.scheme, &link.host, &link.port, &link.path, &link.query}) *part = literally(*part);
    for (auto& [name, value] : link.parameters)
        if (!value.isNull()) value = literally(value.string());
    return applyPatternsSubstitutions(pattern, link);
}

// Links for it

const std::vector<VRNURLSchemeMapping>* VRNApp::mappingsFor(const NSURL& url) const {
    const auto& table = mappingAllVersions_[activeVersion_].schemeMapping;
    // Schemes ignore case, so the search is in lower case and the table's keys have to be as well.
    // The result points into the active version's table.
    const auto found = table.find(lowercaseAscii(url.scheme()));
    return !url || found == table.end() ? nullptr : &found->second;
}

static bool sourcePatternMatchesURL(const VRNURLSchemeMapping& mapping, const NSURL& url) {
    if (mapping.sourcePattern().empty()) return true;
    // A pattern without a usable expression matches nothing. This check is what lets
    // rewrittenByPattern use the expression without asking again.
    return mapping.regexp() && mapping.regexp()->firstMatchInString(url.absoluteString());
}

static std::string rewrittenByPattern(const VRNURLSchemeMapping& mapping, const NSURL& url) {
    // Only what the expression matches is replaced. The rest of the link stays, so a source
    // pattern that should replace the link as a whole must match it as a whole.
    return mapping.regexp()->stringByReplacingMatchesInString(url.absoluteString(), patternWithPartsOfLink(mapping.destPattern, url));
}

static std::string withNewScheme(const VRNURLSchemeMapping& mapping, const NSURL& url) {
    if (mapping.destURLParameter.empty()) return url.withScheme(mapping.destScheme).absoluteString();
    return format("%@://?%@=%@", mapping.destScheme, mapping.destURLParameter, urlEncode(url.absoluteString()));
}

NSURL VRNApp::appURLforURL(const NSURL& url, const std::string& hashedUserId) const {
    // The user's id is added after the rewriting, so the mapping's expression doesn't see it, and
    // only for an app that takes it.
    const auto finished = [&](const std::string& text) {
        return NSURL::fromString(authUserEnabled_ ? URLStringWithHashedUserId(hashedUserId, text) : text);
    };
    const auto* mappings = mappingsFor(url);
    // Without mappings, a link that already has one of the app's own schemes is passed on, and a
    // system app gets the link untouched. For another app the result is an empty URL.
    if (!mappings) {
        if (registeredSchemes().contains(lowercaseAscii(url.scheme()))) return finished(url.absoluteString());
        return systemApp_ ? url : NSURL();
    }
    for (const auto& mapping : *mappings) {
        if (!sourcePatternMatchesURL(mapping, url)) continue;
        // A pattern goes before a new scheme. A mapping that has neither leaves the turn to the
        // next one.
        if (!mapping.sourcePattern().empty() && !mapping.destPattern.empty()) return finished(rewrittenByPattern(mapping, url));
        if (!mapping.destScheme.empty()) return finished(withNewScheme(mapping, url));
    }
    return {};
}

NSURL VRNApp::appXCallbackURLforURL(const NSURL& url, const Callback& callback, const std::string& hashedUserId) const {
    const auto* mappings = mappingsFor(url);
    if (!mappings) return {};
    // Keeps a rewriting for the mappings that follow: if one rewrites the link but then makes no
    // URL, the next is matched against the rewritten link.
    NSURL link = url;
    for (const auto& mapping : *mappings) {
        if (mapping.xCallbackScheme.empty() || !sourcePatternMatchesURL(mapping, link)) continue;
        if (!mapping.sourcePattern().empty() && !mapping.destPattern.empty()) {
            const NSURL rewritten = NSURL::fromString(rewrittenByPattern(mapping, link));
            if (!rewritten) continue;
            link = rewritten;
        }
        Dictionary parameters = callback.actionParameters;
        // Encoded by hand, because the URL is built below with encodeParameters off. What the
        // caller puts into actionParameters is taken as it comes.
        if (!mapping.xCallbackParamName.empty()) parameters[mapping.xCallbackParamName] = urlEncode(link.absoluteString());
        if (authUserEnabled_ && !hashedUserId.empty()) parameters[userIdParameter] = urlEncode(hashedUserId);
        // These come last and so replace parameters of the same name. The parts aren't escaped for
        // "$" as in patternWithPartsOfLink, since no expression runs over this text.
        if (!mapping.xCallbackActionParameters.empty()) {
            const PartsOfLink parts = partsOfLink(link);
            for (const auto& [name, pattern] : mapping.xCallbackActionParameters)
                parameters[name] = applyPatternsSubstitutions(pattern.string(), parts);
        }
        const NSURL made = URLWithXCallback({.scheme = mapping.xCallbackScheme,
                                             .action = mapping.xCallbackAction,
                                             .source = callback.sourceApp,
                                             .sourceIconURL = callback.sourceIconURL,
                                             .successURL = callback.successURL,
                                             .errorURL = callback.errorURL,
                                             .cancelURL = callback.cancelURL,
                                             .parameters = parameters,
                                             .encodeParameters = false});
        if (made) return made;
    }
    return {};
}

bool VRNApp::shouldSecureURL(const NSURL& url, bool forXCallback) const {
    const auto* mappings = mappingsFor(url);
    if (!mappings) return false;
    // The first mapping that fits decides, even if a later one says otherwise. For x-callback,
    // those without a scheme for it are passed over, just as when the link is built.
    for (const auto& mapping : *mappings)
        if ((!forXCallback || !mapping.xCallbackScheme.empty()) && sourcePatternMatchesURL(mapping, url))
            return mapping.shouldSecureURLCall;
    return false;
}

// The user's hashed id

std::string VRNApp::URLStringWithHashedUserId(const std::string& hashedUserId, const std::string& appendedToURLString) {
    if (hashedUserId.empty()) return appendedToURLString;
    const auto pieces = split(appendedToURLString, "#");
    const char* separator = pieces[0].find('?') == std::string::npos ? "?" : "&";
    return pieces[0] + separator + userIdParameter + "=" + urlEncode(hashedUserId) + (pieces.size() > 1 ? "#" + pieces[1] : "");
}

std::optional<std::string> VRNApp::hashedUserIdForURL(const NSURL& url) {
    if (isXCallbackURL(url)) {
        const Value id = Value(xCallbackURL_queryParameters(url))[userIdParameter];
        return id.isNull() ? std::nullopt : std::optional(id.string());
    }
    // The first parameter of that name with a "=" counts. The query is split before anything is
    // decoded, so an encoded "&" inside the id doesn't cut it.
    for (const auto& text : split(url.query(), "&"))
        if (const auto piece = split(text, "="); piece.size() > 1 && piece[0] == userIdParameter) return urlDecode(piece[1]);
    return std::nullopt;
}

// Its page in the store, its names and pictures

std::optional<std::string> VRNApp::appStoreURL() const {
    // Without a store id there is no page, and openInAppStore then answers false without opening
    // anything.
    return storeId_.empty() ? std::nullopt : std::optional(format("itms-apps://%@/app/id%@", hosts::appStore, storeId_));
}

bool VRNApp::openInAppStore() const {
    const auto page = appStoreURL();
    return page && UIApplication::sharedApplication().openURL(*page);
}

std::optional<std::string> VRNApp::appIconURLWithDimension(double points) const {
    // The size is rounded to whole points to form the key: 48.0 looks for "48dp". If that isn't
    // there, no nearby size is tried.
    const auto icon = appIconURLs_.find(format("%.0fdp", points));
    return icon == appIconURLs_.end() ? std::nullopt : std::optional(icon->second);
}

std::string VRNApp::localizedName() const { return localizedNameForLanguage(preferredLocalizations().front()); }

std::string VRNApp::localizedNameForLanguage(const std::string& language) const {
    // The language must match exactly. If it isn't there or its name is empty, the app's general
    // name is used.
    const auto name = localizedNames_.find(language);
    return name == localizedNames_.end() || name->second.empty() ? name_ : name->second;
}

bool VRNApp::hasAnyOfTags(const std::set<std::string>& tags) const {
    // With an empty set the answer is no.
    return std::any_of(tags.begin(), tags.end(), [this](const std::string& tag) { return hasTag(tag); });
}

std::string VRNApp::description() const {
    const auto yesOrNo = [](bool answer) { return answer ? "YES" : "NO"; };
    Dictionary names;
    for (const auto& [language, name] : localizedNames_) names[language] = name;
    std::string text = format("%@\nLocalized Names: %@\nStore ID: %@\nBundle Identifier: %@\nPriority: %ld\n", name_, Value(names),
                              storeId_, bundleIdentifier_, priority_);
    text += format("AuthUserEnabled: %@\nQuembaOwnedApp: %@\n", yesOrNo(authUserEnabled_), yesOrNo(quembaOwnedApp_));
    if (tags_ && !tags_->empty()) {
        text += "Tags: ";
        for (const auto& tag : *tags_) text += tag + " ";
    }
    text += "\n";
    // Lists the mappings of the active version only, so the text depends on what the phone had
    // when that version was chosen.
    for (const auto& [source, mappings] : mappingAllVersions_[activeVersion_].schemeMapping)
        for (const auto& mapping : mappings) text += mapping.description();
    text += "\n";
    return additionalData_.empty() ? text : text + format("Additional Data: \n%@\n", Value(additionalData_));
}

}  // namespace dulm
