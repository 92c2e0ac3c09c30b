#pragma once
#include <span>

#include "messages/maps/geom.proto.h"
#include "messages/maps/sornuby_search_restrict_params.proto.h"
#include "platform/location/location.h"
#include "platform/url/request.h"

namespace dulm {

/// What copies and archives of a query keep besides its parameters. Those who set a message hand it over: nobody changes it afterwards.
struct JEUSearchQueryDetails {
    enum CachePolicy : uint64_t { IgnoreCache = 0, PreferCache = 1 };

    std::optional<std::string> fragment;  // escaped already
    std::shared_ptr<CLLocation> explicitLocation, locationFromLastQueryHeader;
    bool isVoiceSearchQuery = false, isReminderAction = false, isRemoteQuery = false, isPrefetch = false;
    bool playTextToSpeech = false;
    std::optional<Date> submissionDate;
    std::optional<std::string> userTypedQuery, assistedQueryStats;  // where the query is a suggestion that the user took
    std::optional<std::string> originalQuery;
    uint64_t cachePolicy = IgnoreCache;
    std::shared_ptr<const KRTSornubySearchRestrictParams> localFilter;
    std::shared_ptr<const XNGEOMCamera> camera;
};

/// One query to the web search, and the address and request that say it: `JEUSearchQuery::searchQueryWithQueryString("tides")->queryURL()`.
/// These add what the search wants to know of phone and user at that moment. Lives on the main thread.
class JEUSearchQuery : public NSObject, public NSCoding, public JEUSearchQueryDetails {
public:
    using Ref = std::shared_ptr<JEUSearchQuery>;
    using Text = std::optional<std::string>;

    static Ref searchQueryWithQueryString(const Text& text);
    static Ref searchQueryFromURL(const NSURL& url);
    static Ref voiceSearchQueryWithQueryString(const Text& text);
    static Ref reminderActionQueryWithQueryString(const Text& text);
    static Ref remoteVoiceQueryWithQueryString(const Text& text);
    JEUSearchQuery() = default;
    Ref copy() const;

    static void allowInArchives();
    explicit JEUSearchQuery(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    // Parameters. No value removes one.
    Dictionary parameters{{"q", ""}};
    Text valueForParameter(const std::string& name) const;
    void setValue(const Text& value, const std::string& forParameter);
    Text query() const { return valueForParameter("q"); }
    void setQuery(const Text& text) { setValue(text, "q"); }
    Text tbm() const { return valueForParameter("tbm"); }  // what kind of thing is looked for
    void setTbm(const Text& kind) { setValue(kind, "tbm"); }
    std::optional<int64_t> sequenceNumber() const;
    void setSequenceNumber(std::optional<int64_t> number);
    void populateFromURL(const NSURL& url);
    JEUSearchQuery& fillFromQuery(const JEUSearchQuery& other);  // with what this one lacks

    bool isEmpty() const { return query().value_or("").empty(); }
    bool isImageSearchQuery() const { return tbm() == "isch"; }
    bool isMapsSearchQuery() const { return tbm() == "map"; }
    Ref imageSearchQuery() const;

    // Of one loading only: neither copied nor archived.
    bool isPartial = false, requestSegmentedResponse = false;
    std::shared_ptr<NSObject> requestFetcher;

    // search_query_request.cc
    NSURL queryURL() const;  // none for an empty query that isn't spoken
    NSURL queryURLWithPath(const std::string& path) const;
    std::shared_ptr<NSMutableURLRequest> request();
    Dictionary quembaSearchQueryParameters() const;
    static void addHeadersToSearchRequest(NSMutableURLRequest& request, bool includeSDCH);  // where the phone is now
    static void addHeadersToSearchRequest(NSMutableURLRequest& request, bool includeSDCH, const std::shared_ptr<CLLocation>& location);
    /// The same for all requests that give the same results.
    static std::shared_ptr<NSMutableURLRequest> canonicalRequestForRequest(const NSURLRequest& request);
    static std::span<const char* const> relevantParams();
    static Dictionary& standardQueryParameters();  // one for the process, empty at first; no query adds them by itself

    void logToAnalytics() const;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return Value(parameters).hash(); }
    std::string description() const override;

private:
    Dictionary suggestParameters() const;
    Dictionary quembaSearchParametersFromFlags() const;
};

}  // namespace dulm
