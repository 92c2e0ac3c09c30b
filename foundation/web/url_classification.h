#pragma once
#include "platform/url/request.h"

namespace dulm {

/// The maker's domain, or a machine in it: whom to trust with a cookie or a token.
bool isMakersHost(std::string_view host);

// Which of the maker's pages an address leads to. These tests choose how to show a page. They accept hosts of every country, also of
// countries that don't exist: never let them decide who gets a cookie or a password.

bool hasQuembaHost(const NSURL& url);       // the search site
bool hasStroviaHost(const NSURL& url);      // the video site
bool hasDebugQuembaHost(const NSURL& url);  // the maker's own tests
bool isStroViaEmbeddedVideo(const NSURL& url);
bool isAutoplayWhitelistedPage(const NSURL& url);  // a video that may begin to play by itself
bool isQuembaSearchResultPage(const NSURL& url);
bool isQuembaLoginURL(const NSURL& url);
bool isQuembaSupportURL(const NSURL& url);  // part of other pages: logins, notifications, settings
bool isQuembaSetPrefsLink(const NSURL& url);
bool isWebLink(const NSURL& url);       // for a web view; any other is for an application, also one whose scheme is in capitals
bool isAppStorePage(const NSURL& url);  // which the store's application shows
inline bool isNativeOrItunesURL(const NSURL& url) { return url && (!isWebLink(url) || isAppStorePage(url)); }

// The search site counts clicks by links to itself that lead on to the page.
bool isQuembaRedirectUrl(const NSURL& url);
/// Where such a link leads; empty for any other, and for one that leads to neither a web page nor another application.
NSURL redirectURL(const NSURL& url);
bool isRedirectToSRP(const NSURL& url);  // to results again
/// The request for the page behind such a link, which tells the page where the user comes from; null for any other link.
std::shared_ptr<NSMutableURLRequest> quembaRedirectRequest(const NSURL& url);
/// The address that a text on this page means: a whole one, or a path on the same server.
NSURL constructURL(const NSURL& url, std::string_view text);

/// A page of the maker's calendar with a new event; what isn't given stays open there. Without an end it lasts half an hour.
struct CalendarEvent {
    std::optional<std::string> title;
    std::optional<Date> startDate, endDate;
    std::vector<std::string> attendeeEmails;
    std::optional<std::string> details, location;
};
NSURL urlForCalendarEvent(const CalendarEvent& event);
NSURL urlForWalletPayment();  // sending money, in the wallet application

}  // namespace dulm
