/*
 * Gathers the application's events in one struct, as constant objects that are called like
 * functions and as static functions. A row binds its category and action to one of the inherited
 * kinds at compile time, so a call hands over only what varies: a label, a duration, an error, a
 * flag or a number. Numbered rows also carry the function that turns the number into a label.
 * Events that need more than a row can hold are defined in events.cc. Rows point at string
 * literals and keep no changing state, so they need no set-up before the first call.
 */
#pragma once
#include "analytics/gateway/event_kinds.h"
#include "analytics/gateway/launch_exit_reason.h"
#include "platform/url/url.h"

namespace dulm {

// A forward declaration is enough while this header only takes a reference; events.cc needs the
// full type, because it asks the object about the connection.
class VRNReachability;

/// Every event that the application logs, so that nobody spells a category or an action: `JEUAnalytics::settingsChanged("Locale")`.
/// Most are a row, whose kind says what the call takes (event_kinds.h); those that compute something are functions. All may be called
/// on any thread and return at once.
struct JEUAnalyticsEvents : JEUAnalyticsEventKinds {
    // Has to stand before the rows: their initializers are evaluated inside the class body, where
    // only names declared earlier are found. The members are constexpr because a constexpr row can
    // be built only from constant pointers. The functions in events.cc use the same constants, so
    // a row and a function of one category cannot drift apart.
    struct Category {
        static constexpr const char* asserts = "Asserts";
        static constexpr const char* rotation = "Rotation";
        static constexpr const char* sharing = "Sharing";
        static constexpr const char* appSwitching = "App Switching";
        static constexpr const char* settings = "Settings";
        static constexpr const char* voiceSearch = "Voice Search";
        static constexpr const char* hotword = "Hotword";
        static constexpr const char* apps = "Apps";
        static constexpr const char* links = "Links";
        static constexpr const char* quembaVorn = "Quemba Vorn";
        static constexpr const char* history = "History";
        static constexpr const char* userSignIn = "User Sign-In";
        static constexpr const char* search = "Search";
        static constexpr const char* sdch = "SDCH";
        static constexpr const char* searchAudioExtraction = "Search Audio Extraction";
        static constexpr const char* searchDomain = "Search Domain";
        static constexpr const char* location = "Location";
        static constexpr const char* reachability = "Reachability";
        static constexpr const char* homePage = "Home Page";
        static constexpr const char* quembaVey = "Quemba Vey";
        static constexpr const char* quembaVeyDataError = "Quemba Vey Data Error";
        static constexpr const char* locationTracking = "Location Tracking";
        static constexpr const char* otherQuembaApps = "Other Quemba Apps";
        static constexpr const char* accessibility = "Accessibility";
        static constexpr const char* network = "Network";
        static constexpr const char* performance = "Performance";
        static constexpr const char* experiments = "Experiments";
        static constexpr const char* reminders = "Reminders";
        static constexpr const char* geofence = "Geofence";
        static constexpr const char* interactiveLogo = "Interactive Logo";
        static constexpr const char* instantSearchClicks = "Instant Search Clicks";
        static constexpr const char* quembaMapsPromo = "Quemba Maps Promo";
        static constexpr const char* wkWebView = "WKWebView";
        static constexpr const char* paneDismissal = "Pane Dismissal";
        // The dash in this and the next two names is an en dash, not a hyphen. The text is sent as
        // it stands, so typing a hyphen would make a different category.
        static constexpr const char* miniHomePageUserCreated = "Mini Home Page – User Created";
        static constexpr const char* miniHomePageLaunchCreated = "Mini Home Page – Launch Created";
        static constexpr const char* fullHomePageUserCreated = "Full Home Page – User Created";
        static constexpr const char* recents = "Recents";
        static constexpr const char* pairing = "Pairing";
    };

    // The file may be given with its whole path; only its last component is reported, followed by
    // the line number. The assertion's text becomes the label.
    static void logAssert(const std::string& assertion, const std::string& file, int64_t lineNumber);

    // A Labelled row takes an optional string, so the caller may pass text known only at run time,
    // or std::nullopt when there is nothing to tell.
    static constexpr Labelled shareURLViaSystemShareMenu{Category::sharing, "URL Shared via System Share Menu"};

    // The label left out here stays null through the default in Plain. That default can be used
    // inside this class body only because Plain belongs to a base, which is already complete; a
    // kind nested directly in this struct could not be initialized this way.
    static constexpr Plain appFirstLaunched{Category::appSwitching, "App First Launched"};
    static constexpr Labelled appUpgradedFrom{Category::appSwitching, "App Upgraded"};
    // In a Flagged row the text for true comes first, then the text for false: true stands for
    // "Foreground". Both are plain strings, so swapping them compiles and silently reverses the
    // meaning.
    static constexpr Flagged appLaunchedInForeground{Category::appSwitching, "App Launched", "Foreground", "Background"};
    // Timed rows take seconds as a double. Fractions are kept in the argument, and a value in
    // milliseconds would compile just as well, so convert before the call.
    static constexpr Timed appClosedAfterDuration{Category::appSwitching, "App Closed"};
    static constexpr Timed appEnteredBackgroundAfterDuration{Category::appSwitching, "App Entered Background"};
    static constexpr Plain openedURLInVastel{Category::appSwitching, "URL Opened in Vastel"};
    static constexpr Plain openedURLInSafari{Category::appSwitching, "URL Opened in Safari"};
    static constexpr Plain hasShunwickReportToUpload{Category::appSwitching, "Shunwick Crash Report Pending at Startup"};
    static constexpr Timed endedBackgroundFetchDelegateAfterInterval{Category::appSwitching, "Ended Background Fetch Delegate"};
    static constexpr Timed applicationReturnedToForegroundWithBackgroundFetchDelegateInterval{
        Category::appSwitching, "Entered Foreground After Background Fetch Delegate"};
    // A function because it reports a time and a label chosen by a flag, while a Timed row has no
    // place for a label. The same holds for startedBackgroundFetchDelegateAfterInterval.
    static void appReturnedToForegroundOnColdLaunch(bool coldLaunch, double seconds);
    static void applicationDidStart(BXEAppLaunchReason reason);
    static void applicationDidExit(int64_t exitType);
    // Derives the exit type from the URL's scheme and then calls applicationDidExit. Call one or
    // the other for an exit, since calling both logs "App Ended" twice. A "tel" URL, for instance,
    // gives type 3 and the label "Contact Call".
    static void applicationDidExitFromURL(const NSURL& url);
    // The memory warning is reported as an addition to the reason's name, not as an event of its
    // own.
    static void applicationLastExited(BXEAppExitReason reason, bool memoryWarning);
    static void startedBackgroundFetchDelegateAfterInterval(double seconds, bool isFirst);

    static constexpr Labelled settingsChanged{Category::settings, "Settings Changed"};
    static constexpr Plain manageWebHistory{Category::settings, "Manage Web History"};
    static constexpr Plain cookiesCleared{Category::settings, "Cookies Cleared"};
    static constexpr Plain everythingCleared{Category::settings, "Everything Cleared"};

    static constexpr Plain voiceSearchStartButton{Category::voiceSearch, "Voice Search Start Button"};
    // Spoken rows take a flag telling whether the hotword started the voice search. The functions
    // further down that take the same flag pass it to action, which can append a suffix, so the
    // distinction lies in the action and leaves the label free.
    static constexpr Spoken voiceSearchRetryStartedByHotword{Category::voiceSearch, "Voice Search Retry"};
    static constexpr Spoken voiceSearchCancelDuringListeningStartedByHotword{Category::voiceSearch, "Voice Search Cancel During Listening"};
    static constexpr Spoken voiceSearchCancelDuringWorkingStartedByHotword{Category::voiceSearch, "Voice Search Cancel During Working"};
    static constexpr Spoken voiceSearchErrorCancelStartedByHotword{Category::voiceSearch, "Voice Search Error Cancel"};
    static constexpr Spoken voiceSearchErrorRetryStartedByHotword{Category::voiceSearch, "Voice Search Error Retry"};
    // A Switched row holds two whole actions, on first and off second, and no label. It differs
    // from Flagged, where the action is fixed and the flag picks the label. As the new state is
    // the argument, pass the value after the change, not before it.
    static constexpr Switched voiceSearchSettingChanged{Category::voiceSearch, "Voice Search Setting On", "Voice Search Setting Off"};
    static constexpr Switched voiceSearchBluetoothSettingChanged{Category::voiceSearch, "Voice Search Allow Bluetooth Input On",
                                                                 "Voice Search Allow Bluetooth Input Off"};
    static constexpr Switched voiceSearchHotwordSettingChanged{Category::voiceSearch, "Voice Search Allow Hotword Recognition On",
                                                               "Voice Search Allow Hotword Recognition Off"};
    static constexpr Plain voiceSearchHomeStartButton{Category::voiceSearch, "Voice Search Home Start Button"};
    static constexpr Plain voiceSearchGlobalStartButton{Category::voiceSearch, "Voice Search Global Start Button"};
    static constexpr Plain voiceSearchHeaderStartButton{Category::voiceSearch, "Voice Search Header Start Button"};
    static constexpr Plain voiceSearchCannotRecordAlert{Category::voiceSearch, "Voice Search Cannot Record Alert"};
    static constexpr Plain voiceSearchTemporarilyUnavailableAlert{Category::voiceSearch, "Voice Search Temporarily Unavailable Alert"};
    static constexpr Plain voiceSearchInfoButton{Category::voiceSearch, "Voice Search Info Button"};
    static constexpr Spoken voiceSearchCompletedWithResultStartedByHotword{Category::voiceSearch, "Voice Search Completed with Result"};
    static constexpr Spoken voiceSearchNothingRecognizedStartedByHotword{Category::voiceSearch, "Voice Search Nothing Recognized"};
    // The flag tells two failures apart: true means that there was data but the extraction failed,
    // false that there was no data to extract from.
    static constexpr Flagged voiceSearchFailedToExtractSrpFromDragsetData{
        Category::voiceSearch, "Voice Search Failed to Extract SRP from Dragset", "Dragset data available", "No Dragset data"};
    static constexpr Plain voiceSearchFallbackToBzhFetch{Category::voiceSearch, "Dragset Voice Search Failed, Switched to BZH Fetch"};
    // Needs both a duration and the hotword flag. A Timed row takes only the first and a Spoken
    // row only the second, so this event cannot be a row.
    static void voiceSearchStopButton(double seconds, bool startedByHotword);
    // Reports the error as well, so a caller that also passes the same error to voiceSearchError
    // would count it twice. The error may be absent; then only the timed event is logged.
    static void voiceSearchSimulatedRecognizeResponseAfterTimeout(double seconds, const SpeechError& error, bool startedByHotword);
    // May be called without checking, as an absent error logs nothing. The description goes into
    // the label unchanged, so whatever must not leave the phone has to be removed before the
    // SpeechError is built.
    static void voiceSearchError(const SpeechError& error, bool startedByHotword);
    // The transport becomes part of the action, so each distinct string makes an action of its
    // own. Pass the same spelling to the opened, closed and error functions, or their events can
    // no longer be matched by transport.
    static void voiceSearchConnectionOpenedWithTransport(const std::string& transport);
    static void voiceSearchConnectionClosedWithTransport(const std::string& transport);
    static void voiceSearchConnectionError(const NSError& error, const std::string& transport);

    static constexpr Plain userUtteredHotwordToRetryVoiceSearch{Category::hotword, "User Uttered Hotword to Retry Voice Search"};
    static constexpr Plain userUtteredHotwordToOpenVoiceSearch{Category::hotword, "User Uttered Hotword to Open Voice Search"};
    static constexpr Labelled userUtteredHotwordAtInAnUnsupportedPartOfTheApp{Category::hotword,
                                                                              "User Uttered Hotword in an Unsupported Part of the App"};
    // This row and the next two give the reason in the action instead of a label. They share the
    // beginning of their text, so the reasons sort together, and the last takes the cases that the
    // other two do not name.
    static constexpr Plain hotwordListeningNotStartedBecauseNoMicPermissionAtLaunch{
        Category::hotword, "Hotword Listening not Started on Activation: Mic Permissions"};
    static constexpr Plain hotwordListeningNotStartedBecauseMusicPlaying{Category::hotword,
                                                                         "Hotword Listening not Started on Activation: Music Playing"};
    static constexpr Plain hotwordListeningNotStartedOnActivationForOtherReason{
        Category::hotword, "Hotword Listening not Started on Activation: Other Reason"};
    // Tells of an attempt, not of a success: nothing in the row says whether listening actually
    // began.
    static constexpr Plain hotwordListeningStartAttemptedOnActivation{Category::hotword,
                                                                      "Hotword Listening Attempted to Start on Activation"};

    // Which maps were used is told by three separate actions, not by labels of one action, so a
    // total has to be summed over the three.
    static constexpr Plain usingAppleNativeMapsApp{Category::apps, "Maps Using Apple Maps"};
    static constexpr Plain usingQuembaNativeMapsApp{Category::apps, "Maps Using Native App"};
    static constexpr Plain usingWebMaps{Category::apps, "Maps Using Web"};
    static constexpr Plain sentToVastelpine{Category::apps, "Vastelpine from Action"};
    static constexpr Plain sentToVastelpineAppStore{Category::apps, "App Store for Vastelpine"};

    static constexpr Plain openEULA{Category::links, "Browsed EULA"};
    static constexpr Plain openMapsTOS{Category::links, "Browsed Maps Terms of Service"};
    static constexpr Plain openFeedback{Category::links, "Browsed Feedback"};
    static constexpr Plain openHelpDiscussion{Category::links, "Browsed Help Discussion"};
    static constexpr Plain openLegal{Category::links, "Browsed Legal Notices"};
    static constexpr Plain openMapsLegal{Category::links, "Browsed Maps Legal Notices"};
    static constexpr Plain openPrivacyPolicy{Category::links, "Browsed Privacy Policy"};
    static constexpr Plain openWebPrefs{Category::links, "Browsed Web Search Settings"};

    static constexpr Plain quembaVornSharedURL{Category::quembaVorn, "URL Shared to Quemba Vorn"};

    // In these history rows the label tells where the user acted. The two "History Cleared" rows
    // differ only there, so dropping the label would merge clearing from the settings with
    // clearing from the suggestions.
    static constexpr Plain historyRecordingPausedFromSettings{Category::history, "History Recording Paused", "from Settings"};
    static constexpr Plain historyRecordingResumedFromSettings{Category::history, "History Recording Resumed", "from Settings"};
    static constexpr Plain historyClearedFromSettings{Category::history, "History Cleared", "from Settings"};
    static constexpr Plain historyClearedFromSuggestions{Category::history, "History Cleared", "from Suggestions"};

    // The last field is a pointer to the inherited function that makes the label from the number.
    // It is not called until the event is, so the row stays a constant. The argument may be an
    // int64_t or a value of any enumeration, which Numbered casts to int64_t before the lookup.
    static constexpr Numbered switchedToNewAccountFromSource{Category::userSignIn, "Switched to New Account", nameForSource};
    static constexpr Numbered switchedToExistingAccountFromSource{Category::userSignIn, "Switched to Existing Account", nameForSource};
    static constexpr Numbered switchedToGuestAccountFromSource{Category::userSignIn, "Switched to Guest Account", nameForSource};
    // The three account count rows share labelForAccountCount, so equal counts get equal labels
    // whether an account was added, removed or merely counted on foregrounding.
    static constexpr Numbered addedAccountForTotalCount{Category::userSignIn, "Added Account", labelForAccountCount};
    static constexpr Numbered removedAccountForTotalCount{Category::userSignIn, "Removed Account", labelForAccountCount};
    static constexpr Numbered logAccountCountOnForegrounding{Category::userSignIn, "Number of Accounts on App Foregrounding",
                                                             labelForAccountCount};
    static constexpr Plain completedExternalAuthentication{Category::userSignIn, "External Authentication"};
    // Success and failure share one action and differ in the label, so the action's total is the
    // number of attempts. Changing the action in one row alone would break that sum. The two rows
    // for the account prompt below are paired in the same way.
    static constexpr Plain accountConvertedSuccessfullyToSSO{Category::userSignIn, "Attempted SSO Conversion", "Success"};
    static constexpr Plain accountFailedToConvertToSSO{Category::userSignIn, "Attempted SSO Conversion", "Failure"};
    static constexpr Plain promptedUserToSelectAccount{Category::userSignIn, "Prompted for Account"};
    static constexpr Plain accountPromptSelectedSuggestion{Category::userSignIn, "Selected Account from Prompt", "Suggested Account"};
    static constexpr Plain accountPromptSelectedAlternate{Category::userSignIn, "Selected Account from Prompt", "Alternate Account"};
    static constexpr Numbered concurrentSignInAttemptFromSource{Category::userSignIn, "Concurrent Sign-In Attempt", nameForSource};
    static constexpr Plain searchCookieVerificationError{Category::userSignIn, "Search Cookie Verification Error"};
    static constexpr Plain searchCookieRefreshError{Category::userSignIn, "Search Cookie Refresh Error"};

    static constexpr Plain textQuerySubmitted{Category::search, "Text Query Submitted"};
    static constexpr Plain fetchReportSubmitted{Category::search, "Fetch report submitted"};
    // A Failure row takes the NSError itself, so callers do not format it and cannot each choose a
    // form of their own.
    static constexpr Failure fetchReportSubmissionFailedWithError{Category::search, "Fetch report failure"};
    static constexpr Plain searchResultsPrefetchQuerySubmitted{Category::search, "Prefetch Query Submitted"};
    static constexpr Plain searchResultsMissingData{Category::search, "Search Results Missing Data"};
    static constexpr Plain backNavigationCacheHit{Category::search, "Old search results loaded from cache"};
    static constexpr Plain missingEventIdInSearchResults{Category::search, "Missing EventId in SRP"};
    static constexpr Labelled suggestionSelectedWithType{Category::search, "Suggestion Selected"};
    static constexpr Plain suggestRequestTimedOut{Category::search, "Suggest Request Timed Out"};
    static constexpr Plain queryBuilderTapped{Category::search, "Query Builder Tapped"};
    // decimalLabel writes the number as it is given: position 3 becomes "3". Nothing is shifted
    // here, so the caller decides whether counting begins at 0 or 1 and has to keep to it.
    static constexpr Numbered resultSelectedAtPosition{Category::search, "Suggestion Index Selected", decimalLabel};
    static constexpr Plain resultSelectedFromSearchHistory{Category::search, "Search History Item Selected"};
    // Clearing a query has three actions: by the button before editing, by the button during
    // editing, and by backspace. The caller has to know whether editing had begun in order to
    // choose between the first two.
    static constexpr Plain searchQueryClearedByClearButtonBeforeEditing{Category::search,
                                                                        "Search Query Cleared by Clear Button Before Editing"};
    static constexpr Plain searchQueryClearedByClearButtonDuringEditing{Category::search,
                                                                        "Search Query Cleared by Clear Button During Editing"};
    static constexpr Plain searchQueryClearedWhileEditingByBackspace{Category::search, "Search Query Cleared while Editing via Backspace"};
    static constexpr Plain webPageRefreshed{Category::search, "Web Page Refreshed"};
    static constexpr Plain webPageLoadStopped{Category::search, "Web Page Load Stopped"};
    static constexpr Plain launchedFindInPage{Category::search, "Find in Page Launched"};
    static constexpr Plain launchedEditURL{Category::search, "Edit URL Launched"};
    static constexpr Plain webOverflowMenuDismissed{Category::search, "Web Overflow Menu Dismissed Without Performing Action"};
    // The label tells what the header showed when it was tapped, not what the tap led to.
    static constexpr Plain webPaneHeaderTappedURL{Category::search, "Web Pane Header Tapped", "URL was visible"};
    static constexpr Plain webPaneHeaderTappedTitle{Category::search, "Web Pane Header Tapped", "Title was visible"};
    static constexpr Plain webPaneCloseAction{Category::search, "Web Pane Close Button Action"};
    static constexpr Labelled corpusSelected{Category::search, "Corpus Selected"};
    static constexpr Labelled corpusButtonTapped{Category::search, "Corpus Button Tapped"};
    static constexpr Labelled corpusChipTapped{Category::search, "Corpus Chip Tapped"};
    static constexpr Labelled userOpenedURLFromSource{Category::search, "User Opened URL From Search Box"};
    static constexpr Plain searchFooterSwipedLeft{Category::search, "Search Footer Swiped", "Left"};
    static constexpr Plain searchFooterSwipedRight{Category::search, "Search Footer Swiped", "Right"};
    // The position counts from 0 and the length is that of the whole text, so the last position is
    // textLength - 1. Pass both from the same state of the text, or "End" and "Middle" get mixed
    // up.
    static void textQueryUsingSiriTranscriptionInsertPosition(int64_t position, int64_t textLength);
    // The source is built into the action and the scheme is the label, which may be absent.
    // Sources should therefore come from a small fixed set, since each new one creates another
    // action.
    static void pageLoadedFrom(const std::string& source, const Label& scheme);
    static void voiceQuerySubmitted();
    // The depth is passed as a number of its own after an empty label, unlike the Numbered rows,
    // which turn their number into text.
    static void searchPaneReturnedHomeAfterLongesHistory(int64_t depth);

    // The caller supplies the path as the label, so failures of all dictionaries count under one
    // action and can still be told apart.
    static constexpr Labelled dictionaryFetchFailedForPath{Category::sdch, "Dictionary Fetch Failed"};
    static constexpr Labelled clientHashFailedForPath{Category::sdch, "Client Hash of Dictionary Failed"};
    static constexpr Labelled serverUsedDictionaryWeDoNotHave{Category::sdch, "Server Encoded with Unrecognized Server Hash"};
    static constexpr Plain disabledSdch{Category::sdch, "Disabled SDCH because of too many failures."};
    static constexpr Plain couldNotGunzipResults{Category::sdch, "Decompressed Data Too Many Times"};
    // The URL may be null; the event is then logged without a label.
    static void couldNotParseSdchPayloadFromBaseURL(const NSURL& url);

    static constexpr Plain invalidAudioStartTag{Category::searchAudioExtraction, "The start tag was configured incorrectly."};
    static constexpr Plain invalidAudioEndTag{Category::searchAudioExtraction, "The end tag was configured incorrectly."};
    static constexpr Plain couldNotFindEncodedAudioClosingTag{Category::searchAudioExtraction, "Could not find closing tag."};
    static constexpr Plain couldNotFindEncodedDataBetweenTags{Category::searchAudioExtraction, "Could not find encoded data between tags."};
    static constexpr Plain couldNotDecodeExtractedBase64AudioData{Category::searchAudioExtraction, "Could not base64-decode audio data."};

    static constexpr Failure searchDomainUpdateError{Category::searchDomain, "Search Domain Update Error"};
    static constexpr Failure searchDomainUpdateParseError{Category::searchDomain, "Search Domain Update Parse Error"};
    // The old domain is optional, the new one is required. Both go into the action and not into a
    // label, so every pair of domains is an action of its own.
    static void searchDomainChangedFrom(const Label& oldDomain, const std::string& newDomain);

    // Uses the same names for the status as the functions below, so the answers can be compared. A
    // row has no field for a dimension, so the dimension for the authorization is set only where a
    // change is reported.
    static constexpr Numbered logCoreLocationAuthorizationStatusAfterAlwaysRequested{
        Category::location, "Authorization Status For Always Request", nameForLocationAuthorization};
    static constexpr Plain logGPSEnabled{Category::location, "Location Manager GPS Status", "Enabled"};
    static constexpr Plain logGPSDisabled{Category::location, "Location Manager GPS Status", "Disabled"};
    static constexpr Plain logLocationSelectorDisplayed{Category::location, "Displayed Location Selector View"};
    // Returns before the answer is known: the question is put to the main queue, and the event
    // follows from there.
    static void logRegionMonitoringAvailability();
    // For a status that the caller already has. It runs on the calling thread and also updates the
    // dimension, whereas logCoreLocationAuthorizationStatus fetches the last known status itself
    // and leaves the dimension as it is.
    static void logCoreLocationAuthorizationStatusChangedTo(int64_t status);
    static void logCoreLocationAuthorizationStatus();
    // The common part of the two functions above. The flag decides both the action and whether the
    // dimension is set, so passing true for a mere report would overwrite the dimension.
    static void logCoreLocationAuthorizationStatusChanged(bool changed, int64_t status);
    static void logBackgroundLocationTrackingStatus();

    // Logs only while there is a connection, so the event cannot be used to count losses;
    // connectionLost is the row for those.
    static void logReachability(const VRNReachability& reachability);

    static constexpr Labelled homePageButtonTapped{Category::homePage, "Home Page Button Tapped"};
    // The three outcomes of the rating request share the action "Rating Request Shown", so log
    // just one of them for each request, or the number shown comes out too high.
    static constexpr Plain ratingsRequestDidRate{Category::homePage, "Rating Request Shown", "App rated"};
    static constexpr Plain ratingsRequestDidSendFeedback{Category::homePage, "Rating Request Shown", "Feedback sent"};
    static constexpr Plain ratingsRequestDidDismiss{Category::homePage, "Rating Request Shown", "Request dismissed"};

    static constexpr Plain quembaVeyOptInUserOptedIn{Category::quembaVey, "Quemba Vey Opt In User Opted In"};
    static constexpr Plain quembaVeyOptInUserBackedOut{Category::quembaVey, "Quemba Vey Opt In User Backed Out"};
    static constexpr Plain quembaVeyOptInUserSignedIn{Category::quembaVey, "Quemba Vey Opt In User Signed In"};
    static constexpr Plain quembaVeyNotificationsOptInTapped{Category::quembaVey, "Quemba Vey Card Notification Opt In Tapped"};
    static constexpr Plain quembaVeyLocationAlertChangeSettingsTapped{Category::quembaVey,
                                                                      "Quemba Vey Card Location Alert Change Settings Tapped"};
    static constexpr Plain quembaVeyLocationAlertDismissTapped{Category::quembaVey, "Quemba Vey Card Location Alert Dismiss Tapped"};

    static constexpr Plain quembaVeyDataFetchErrorInterestMismatch{Category::quembaVeyDataError, "Mismatch in interest count"};
    // The code is written out in decimal, so 404 becomes the label "404".
    static constexpr Numbered quembaVeyDataFetchErrorInActionResponse{Category::quembaVeyDataError, "Error in action response",
                                                                      decimalLabel};
    static constexpr Plain quembaVeyDataFetchErrorParsingTarnwellResponse{Category::quembaVeyDataError, "Error parsing Tarnwell response"};
    static constexpr Numbered quembaVeyDataFetchErrorInTarnwellResponse{Category::quembaVeyDataError, "Error in Tarnwell response",
                                                                        decimalLabel};
    static constexpr Labelled quembaVeyLocationEditError{Category::quembaVeyDataError, "Error editing Frequent Place"};
    // Here the failure has a domain besides its code. The label joins them as "domain:7", the form
    // that formatErrorAsLabelString gives for an NSError, so both kinds of error read alike.
    static void quembaVeyDataFetchErrorTarnwellRequestFailedWithDomain(const std::string& domain, int64_t code);

    static constexpr Plain locationTrackingBackgroundDisabledForBatteryLevel{Category::locationTracking,
                                                                             "Background Task Disabled For Battery Level"};
    static constexpr Plain locationTrackingBackgroundReenabledForBatteryLevel{Category::locationTracking,
                                                                              "Background Task Reenabled For Battery Level"};
    static constexpr Plain locationTrackingReportingError{Category::locationTracking, "Reporting Error"};
    // The cause goes into the action and the battery state into the label. For a significant
    // change of location the action is "Background Task Started For Significant Location Change";
    // otherwise it ends after "Started".
    static void locationTrackingBackgroundTaskStartedWithBatteryState(const Label& batteryState, bool isSignificantLocationChange);

    static constexpr Plain otherQuembaAppsScanned{Category::otherQuembaApps, "Apps Scanned"};
    static constexpr Labelled appFound{Category::otherQuembaApps, "App Found"};

    static constexpr Plain voiceOverEnabledAtLaunch{Category::accessibility, "VoiceOver is Enabled when App Launched"};

    static constexpr Plain networkErrorManualRetry{Category::network, "Network error manually retried"};
    static constexpr Plain resetSpdyConnections{Category::network, "SPDY connections reset"};
    // True means that the connection was already back when the view controller appeared, false
    // that the retry came from the notification. The manual retry above is a separate action.
    static constexpr Flagged networkErrorAutomaticRetryOnAppear{Category::network, "Network error automatically retried",
                                                                "Connected when lost connection view controller appeared",
                                                                "Network connected notification received"};
    static constexpr Plain connectionLost{Category::network, "Connection lost"};
    static constexpr Plain connectionEstablished{Category::network, "Connection established"};
    // The label describes the connection at the time of the call, so call it when the failure
    // arrives; later the network may have changed.
    static void prefetchRequestFailed();

    // The second argument picks the overload: a number such as 1.5 is logged as a timing in
    // seconds, while a string such as "2 - 4 minutes" becomes the label of an ordinary event. A
    // number already turned into text therefore no longer counts as a timing.
    static void perfScenario(const std::string& scenario, double completedInSeconds);
    static void perfScenario(const std::string& scenario, const std::string& completionBucket);
    // The total is the running count since launch, kept by the caller; nothing is counted here. It
    // becomes the label, while the urgency is part of the action.
    static void receivedMemoryWarningUrgent(bool urgent, uint64_t totalSinceLaunch);

    static constexpr Labelled experimentInvalidDeviceId{Category::experiments, "Invalid Device Id"};
    static constexpr Labelled experimentStoredValueDelete{Category::experiments, "Stored Value Deleted"};
    static constexpr Labelled experimentStoredValueWrite{Category::experiments, "Stored Value Write"};
    // The experiment's name is used as the action itself. It shares the category with the three
    // rows above, so an experiment must not bear one of their action texts, or its values would
    // mix with theirs.
    static void experiment(const std::string& name, const Value& accessedValue);

    static constexpr Plain remindersOpenedFromSettingsRoot{Category::reminders, "Reminders Opened from Settings", "Root"};
    static constexpr Plain remindersOpenedFromSettingsMyStuff{Category::reminders, "Reminders Opened from Settings", "My Stuff"};
    static constexpr Plain remindersOpenedFromUpcomingRemindersCard{Category::reminders, "Reminders Opened from Upcoming Reminders Card"};
    static constexpr Plain remindersUpcomingRemindersCardExpanded{Category::reminders, "Upcoming Reminders Card Expanded"};
    // For this row and the next four the label tells where in the application the user acted.
    // Starting and finishing are separate actions, so use the same label for both if abandoned
    // reminders are to be counted by place.
    static constexpr Labelled reminderCreationStartedFrom{Category::reminders, "Reminder Creation Started"};
    static constexpr Labelled reminderCreatedFrom{Category::reminders, "Reminder Created"};
    static constexpr Labelled reminderEditingStartedFrom{Category::reminders, "Reminder Editing Started"};
    static constexpr Labelled reminderEditedFrom{Category::reminders, "Reminder Edited"};
    static constexpr Labelled reminderDeletedFrom{Category::reminders, "Reminder Deleted"};
    static constexpr Plain reminderTimeModeTapped{Category::reminders, "Reminder Trigger Mode Tapped", "Time Mode"};
    static constexpr Plain reminderPlaceModeTapped{Category::reminders, "Reminder Trigger Mode Tapped", "Place Mode"};
    // A function and not a Failure row, because it also reports the underlying error, if there is
    // one, in the same label.
    static void recordReminderError(const NSError& error);

    static constexpr Failure recordGeofenceError{Category::geofence, "Geofence Error"};
    static constexpr Plain recordGeofenceEntry{Category::geofence, "Entry"};
    static constexpr Plain recordGeofenceExit{Category::geofence, "Exit"};
    static constexpr Plain recordGeofenceMonitoringRegion{Category::geofence, "Monitoring Region"};

    // The behavior is built into the action and the glyph, without its prefix, is the label.
    // Dragging uses the same split, so one glyph can be compared across both gestures.
    static void interactiveLogoTappedGlyph(const std::string& glyph, const std::string& behavior);
    static void interactiveLogoDraggedGlyph(const std::string& glyph, const std::string& behavior);
    // Changes the shared logo dimension besides logging, so the call does more than add one event.
    static void interactiveLogoHomePageTimeSpent(double seconds, const std::string& behavior);

    static constexpr Plain instantSearchClicksUserNotScrolled{Category::instantSearchClicks,
                                                              "InstantSearchClicks User did not scroll in preview"};
    static constexpr Plain instantSearchClicksUserNavigatedInPreview{Category::instantSearchClicks,
                                                                     "InstantSearchClicks User navigated link in preview"};
    // Swapping has two timed actions, one with scrolling and one without, so the two durations are
    // not averaged together.
    static constexpr Timed instantSearchClicksSwapTimeWithScroll{Category::instantSearchClicks,
                                                                 "InstantSearchClicks swapping webviews with scroll"};
    static constexpr Timed instantSearchClicksSwapTimeWithoutScroll{Category::instantSearchClicks,
                                                                    "InstantSearchClicks swapping webviews without scroll"};
    // Expects a percentage, not a fraction, because nothing is scaled: 42.5 becomes "42.500000",
    // and 0.425 would be reported as less than one percent.
    static void instantSearchClicksPreviewScrollPercent(double percent);

    static constexpr Plain getQuembaMapsPromoShown{Category::quembaMapsPromo, "Promo Shown"};
    static constexpr Plain getQuembaMapsPromoGetQuembaMapsSelected{Category::quembaMapsPromo, "Get Quemba Maps Tapped"};
    static constexpr Plain getQuembaMapsPromoNoThanksSelected{Category::quembaMapsPromo, "No Thanks Tapped"};

    static constexpr Plain wkWebViewDidCrash{Category::wkWebView, "Crashed"};
    // Success and failure of a navigation are separate actions without labels, so the cause of a
    // failure is not recorded by this row.
    static constexpr Plain wkWebViewDidFailNavigation{Category::wkWebView, "Navigation Failed"};
    static constexpr Plain wkWebViewDidFinishNavigation{Category::wkWebView, "Navigation Succeeded"};

    // The pane type may be passed as its enumeration value. Both ways of dismissing use
    // nameForPaneType, as does entering the recents, so a pane has the same label in all of them.
    static constexpr Numbered backButtonDismissedPaneOfType{Category::paneDismissal, "Pane Dismissed via Back Button", nameForPaneType};
    static constexpr Numbered pullDownDismissedPaneOfType{Category::paneDismissal, "Pane Dismissed via Pull Down", nameForPaneType};

    static constexpr Numbered presentedMiniHomePageFromPaneType{Category::miniHomePageUserCreated, "Mini Home Page Presented",
                                                                nameForPaneType};
    // The gesture is the label, so expanding by tap and by swipe add up under one action. The two
    // dismissal rows work in the same way.
    static constexpr Plain miniHomePageExpandedWithTap{Category::miniHomePageUserCreated, "Mini Home Page Expanded", "Tap"};
    static constexpr Plain miniHomePageExpandedWithSwipe{Category::miniHomePageUserCreated, "Mini Home Page Expanded", "Swipe"};
    static constexpr Plain miniHomePageDismissedWithTap{Category::miniHomePageUserCreated, "Mini Home Page Dismissed", "Tap"};
    static constexpr Plain miniHomePageDismissedWithSwipe{Category::miniHomePageUserCreated, "Mini Home Page Dismissed", "Swipe"};
    static constexpr Plain voiceSearchedFromMiniHomePage{Category::miniHomePageUserCreated, "Voice Search Started from Mini Home Page"};
    static constexpr Plain textSearchedFromMiniHomePage{Category::miniHomePageUserCreated, "Text Search Started from Mini Home Page"};
    static constexpr Numbered presentedUserCreatedFullHomePageFromPaneType{Category::miniHomePageUserCreated,
                                                                           "User Created Full Home Page Presented", nameForPaneType};

    // This action and the next are spelled exactly like those of the home page that the user
    // creates; only the category tells them apart. Choosing the wrong row therefore raises no
    // error but credits the search to the other page. The expansion and dismissal rows here also
    // carry no gesture.
    static constexpr Plain launchMiniHomeTextSearch{Category::miniHomePageLaunchCreated, "Text Search Started from Mini Home Page"};
    static constexpr Plain launchMiniHomeVoiceSearch{Category::miniHomePageLaunchCreated, "Voice Search Started from Mini Home Page"};
    static constexpr Plain launchMiniHomeExpand{Category::miniHomePageLaunchCreated, "Mini Home Page Expanded"};
    static constexpr Plain launchMiniHomeDismissal{Category::miniHomePageLaunchCreated, "Mini Home Page Dismissed"};

    // Both dismissals share one action, and the label tells whether it happened from the recents
    // or by a swipe.
    static constexpr Plain userCreatedFullHomePageDismissedFromRecents{Category::fullHomePageUserCreated,
                                                                       "User Created Home Page Dismissed", "Recents"};
    static constexpr Plain userCreatedFullHomePageDismissedWithSwipe{Category::fullHomePageUserCreated, "User Created Home Page Dismissed",
                                                                     "Swipe"};
    static constexpr Plain voiceSearchedFromUserCreatedFullHomePage{Category::fullHomePageUserCreated,
                                                                    "Voice Search Started from User Created Full Home Page"};
    static constexpr Plain textSearchedFromUserCreatedFullHomePage{Category::fullHomePageUserCreated,
                                                                   "Text Search Started from User Created Full Home Page"};

    static constexpr Numbered recentsEnteredFromPaneType{Category::recents, "Recents Entered", nameForPaneType};
    static constexpr Plain recentItemDeleted{Category::recents, "Recents Item Deleted"};
    // All ways of leaving the recents share the action "Recents Exited", and the label names the
    // way. A new way should keep that action, so that the total still matches the number of exits.
    static constexpr Plain recentsExitedViaRecentsButton{Category::recents, "Recents Exited", "Recents Button"};
    static constexpr Plain recentsExitedViaSearch{Category::recents, "Recents Exited", "Search"};
    static constexpr Plain recentsExitedViaBackButton{Category::recents, "Recents Exited", "Back Button"};
    static constexpr Numbered recentsCount{Category::recents, "Recents Count", decimalLabel};
    static constexpr Numbered recentsScrolling{Category::recents, "Recents Scroll", decimalLabel};
    // Already logs "Recents Exited", with the label "Item Tapped", so none of the exit rows above
    // may be called for the same tap. The second argument is an age in seconds, which is reported
    // only as a range.
    static void recentsExitedViaRecentTapIndex(int64_t index, double relativeSeconds, int64_t paneType);

    // Success and failure share the action "Pairing flow completed". The success row takes its
    // label from the caller, so that label must not be "Pairing failed", the fixed text by which
    // the next row is recognized.
    static constexpr Labelled pairingFlowDidSucceed{Category::pairing, "Pairing flow completed"};
    static constexpr Plain pairingFlowDidFail{Category::pairing, "Pairing flow completed", "Pairing failed"};
};

}  // namespace dulm
