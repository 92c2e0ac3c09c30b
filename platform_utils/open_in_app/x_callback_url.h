#pragma once
#include "foundation/categories/url_arguments.h"
#include "platform/url/url.h"

namespace dulm {

// "maps://x-callback-url/search?x-source=Dulm&x-success=dulmapp%3A%2F%2F&q=cafe" asks another application for an action, and tells it
// where to go when that is done. In a dictionary of parameters, one without a value ("&new-tab") is null.

struct XCallbackURL {
    std::string scheme, action;
    std::string source;  // the calling application's name; what is empty is left out
    NSURL sourceIconURL, successURL, errorURL, cancelURL;
    Dictionary parameters;         // of the action
    bool encodeParameters = true;  // else they must be encoded already
};
NSURL URLWithXCallback(const XCallbackURL& parts);  // empty without a scheme

inline bool isXCallbackURL(const NSURL& url) { return url.host() == "x-callback-url"; }
Dictionary xCallbackURL_queryParameters(const NSURL& url);  // decoded
Dictionary parseQuery(std::string_view query);              // as they are written; of two with one name the last counts

inline std::string urlEncode(std::string_view text) { return bvk_stringByEscapingForURLArgument(text); }

}  // namespace dulm
