#pragma once
#include "platform/url/request.h"

namespace dulm {

// What the search attaches to its requests, so that whoever loads them finds it again. Copies of a request keep it; no server sees it.

std::shared_ptr<NSObject> jeu_searchRequestFetcher(const NSURLRequest& request);
std::string jeu_requestSource(const NSURLRequest& request);  // "Landing Page" unless somebody says otherwise
std::shared_ptr<NSObject> jeu_searchQuery(const NSURLRequest& request);
std::shared_ptr<NSObject> jeu_searchResultsPageData(const NSURLRequest& request);
bool jeu_skipSearchProtocolHandler(const NSURLRequest& request);

void jeu_setSearchRequestFetcher(NSMutableURLRequest& request, std::shared_ptr<NSObject> fetcher);
void jeu_setRequestSource(NSMutableURLRequest& request, const std::string& source);
void jeu_setSearchQuery(NSMutableURLRequest& request, std::shared_ptr<NSObject> query);
void jeu_setSearchResultsPageData(NSMutableURLRequest& request, std::shared_ptr<NSObject> data);
void jeu_setSkipSearchProtocolHandler(NSMutableURLRequest& request, bool skip);

/// Adds to what the header has already. Values that aren't texts are left out.
void addHeaders(NSMutableURLRequest& request, const Dictionary& headers);

/// The response that begins with these lines: "HTTP/1.1 200 OK", then "Name: value".
std::shared_ptr<NSHTTPURLResponse> responseWithHeaderString(const NSURL& url, std::string_view headers);

}  // namespace dulm
