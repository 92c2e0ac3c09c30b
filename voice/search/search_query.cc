/*
 * Builds queries from text or addresses, and copies, compares and archives them. What the search
 * reads sits in the parameters dictionary, with q for the text; the switches, places and messages
 * beside it are plain fields. The factories start from a default query and then set what differs.
 * Archives go through tables that pair a key with a field, and encoding and decoding walk the same
 * tables, so a new field needs an entry there or lines in both methods.
 */
#include "voice/search/search_query.h"

#include "analytics/gateway/analytics.h"
#include "foundation/web/url_manipulation.h"

namespace dulm {

constexpr const char* parametersThatCarryOver[] = {"q", "tbm", "filter", "lr", "nfpr", "expnd", "stick"};

JEUSearchQuery::Ref JEUSearchQuery::searchQueryWithQueryString(const Text& text) {
    auto query = make<JEUSearchQuery>();
    query->setQuery(text);
    return query;
}

JEUSearchQuery::Ref JEUSearchQuery::searchQueryFromURL(const NSURL& url) {
    auto query = make<JEUSearchQuery>();
    query->populateFromURL(url);
    return query;
}

JEUSearchQuery::Ref JEUSearchQuery::voiceSearchQueryWithQueryString(const Text& text) {
    auto query = searchQueryWithQueryString(text);
    query->isVoiceSearchQuery = true;
    return query;
}

JEUSearchQuery::Ref JEUSearchQuery::reminderActionQueryWithQueryString(const Text& text) {
    auto query = searchQueryWithQueryString(text);
    query->isReminderAction = true;
    return query;
}

// Built on the spoken kind, so both switches are set and the query also counts as spoken in logs
// and flags.
JEUSearchQuery::Ref JEUSearchQuery::remoteVoiceQueryWithQueryString(const Text& text) {
    auto query = voiceSearchQueryWithQueryString(text);
    query->isRemoteQuery = true;
    return query;
}

JEUSearchQuery::Ref JEUSearchQuery::copy() const {
    auto query = make<JEUSearchQuery>();
    query->parameters = parameters;
    // Copies the details as a whole, so a field added to that struct comes along by itself. Places
    // and messages are shared with the original, not cloned; the fields for one loading keep their
    // defaults.
    static_cast<JEUSearchQueryDetails&>(*query) = *this;
    return query;
}

JEUSearchQuery::Ref JEUSearchQuery::imageSearchQuery() const {
    auto query = copy();
    query->setTbm("isch");
    return query;
}

// Parameters

JEUSearchQuery::Text JEUSearchQuery::valueForParameter(const std::string& name) const {
    const auto found = parameters.find(name);
    return found == parameters.end() ? std::nullopt : Text(found->second.string());
}

void JEUSearchQuery::setValue(const Text& value, const std::string& forParameter) {
    if (value)
        parameters[forParameter] = *value;
    else
        parameters.erase(forParameter);
}

std::optional<int64_t> JEUSearchQuery::sequenceNumber() const {
    const Text number = valueForParameter("ech");
    return number ? std::optional(integerFromText(*number)) : std::nullopt;
}

void JEUSearchQuery::setSequenceNumber(std::optional<int64_t> number) { setValue(number ? Text(std::to_string(*number)) : Text(), "ech"); }

void JEUSearchQuery::populateFromURL(const NSURL& url) {
    // Replaces the whole dictionary, the default empty q included, so nothing set earlier
    // survives.
    parameters = bxr_queryParameters(url);
    fragment = url.fragment().empty() ? Text() : Text(url.fragment());
}

JEUSearchQuery& JEUSearchQuery::fillFromQuery(const JEUSearchQuery& other) {
    if (!locationFromLastQueryHeader) locationFromLastQueryHeader = other.locationFromLastQueryHeader;
    // A parameter that is there but empty counts as set. A default query has q="" and keeps it,
    // while one made from no text lacks q and takes the other's.
    for (const char* name : parametersThatCarryOver)
        if (!parameters.contains(name)) setValue(other.valueForParameter(name), name);
    return *this;
}

void JEUSearchQuery::logToAnalytics() const {
    if (isVoiceSearchQuery) return JEUAnalytics::voiceQuerySubmitted();
    JEUAnalytics::textQuerySubmitted();
}

bool JEUSearchQuery::isEqual(const NSObject& other) const {
    const auto* query = dynamic_cast<const JEUSearchQuery*>(&other);
    // The switches and places don't count, so a spoken and a typed query for the same text are
    // equal. hash() takes the parameters alone, which fits: equal queries have equal parameters.
    return query && parameters == query->parameters && fragment == query->fragment;
}

std::string JEUSearchQuery::description() const { return format("%@ %@", NSObject::description(), Value(parameters)); }

// Archives

namespace {

using Details = JEUSearchQueryDetails;

// The keys are what stored archives contain; renaming one makes the field unreadable in them.
constexpr std::pair<const char*, bool Details::*> archivedSwitches[] = {
    {"isVoiceSearchQuery", &Details::isVoiceSearchQuery}, {"isReminderAction", &Details::isReminderAction},
    {"isRemoteQuery", &Details::isRemoteQuery},           {"isPrefetch", &Details::isPrefetch},
    {"playTextToSpeech", &Details::playTextToSpeech},
};
constexpr std::pair<const char*, std::optional<std::string> Details::*> archivedTexts[] = {
    {"_fragment", &Details::fragment},
    {"assistedQueryStats", &Details::assistedQueryStats},
    {"userTypedQuery", &Details::userTypedQuery},
    {"originalQuery", &Details::originalQuery},
};
constexpr std::pair<const char*, std::shared_ptr<CLLocation> Details::*> archivedLocations[] = {
    {"locationFromLastQueryHeader", &Details::locationFromLastQueryHeader},
    {"explicitLocation", &Details::explicitLocation},
};

template <class T>
std::optional<T> decodedFieldOfQuery(NSKeyedUnarchiver& coder, const char* key) {
    // A missing key and a value of another type both come out as none, so one odd field doesn't
    // stop the rest from being read.
    const Value value = coder.decodeObject(key);
    const T* found = value.getIf<T>();
    return found ? std::optional(*found) : std::nullopt;
}

}  // namespace

// Call this before unarchiving a query; it names the classes and messages that an archived query
// may hold.
void JEUSearchQuery::allowInArchives() {
    NSKeyedUnarchiver::setClass<JEUSearchQuery>({"JEUSearchQuery"});
    NSKeyedUnarchiver::setClass<CLLocation>({"CLLocation"});
    dulm::allowInArchives(KRTSornubySearchRestrictParams::descriptorOfClass());
    dulm::allowInArchives(XNGEOMCamera::descriptorOfClass());
}

void JEUSearchQuery::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(parameters, "_queryParameters");
    for (const auto& [key, field] : archivedSwitches) coder.encodeObject(this->*field, key);
    for (const auto& [key, field] : archivedTexts) coder.encodeObject(this->*field, key);
    for (const auto& [key, field] : archivedLocations) coder.encodeObject(this->*field, key);
    coder.encodeObject(submissionDate, "submissionDate");
    coder.encodeObject(cachePolicy, "cachePolicy");
    coder.encodeObject(localFilter ? localFilter->copy() : nullptr, "localFilter");
    coder.encodeObject(camera ? camera->copy() : nullptr, "camera");
}

// Without stored parameters the dictionary is empty and not the default with q="", since this
// initializer takes the default's place.
JEUSearchQuery::JEUSearchQuery(NSKeyedUnarchiver& coder)
    : parameters(decodedFieldOfQuery<Dictionary>(coder, "_queryParameters").value_or(Dictionary())) {
    for (const auto& [key, field] : archivedSwitches) this->*field = coder.decodeObject(key).boolean();
    for (const auto& [key, field] : archivedTexts) this->*field = decodedFieldOfQuery<std::string>(coder, key);
    for (const auto& [key, field] : archivedLocations) this->*field = coder.decodeObject<CLLocation>(key);
    submissionDate = decodedFieldOfQuery<Date>(coder, "submissionDate");
    cachePolicy = uint64_t(coder.decodeObject("cachePolicy").int64());
    localFilter = coder.decodeObject<KRTSornubySearchRestrictParams>("localFilter");
    camera = coder.decodeObject<XNGEOMCamera>("camera");
}

}  // namespace dulm
