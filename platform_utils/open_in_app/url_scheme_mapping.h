#pragma once
#include "platform/base/value.h"
#include "platform/text/regular_expression.h"

namespace dulm {

/// How one kind of link is handed to an application: by changing its scheme, by rewriting it, or as an x-callback URL. What is empty
/// isn't there.
class VRNURLSchemeMapping {
public:
    std::string sourceScheme;  // in lower case
    std::string destScheme;
    std::string destURLParameter;  // carries the whole link behind the new scheme
    std::string destPattern;       // replaces the matches; with "$1" for their groups and "%host%" for parts of the link
    std::string xCallbackScheme;
    std::string xCallbackAction;
    std::string xCallbackParamName;        // carries the whole link
    Dictionary xCallbackActionParameters;  // "%host%" in their values, too
    bool shouldSecureURLCall = false;      // only the application that is meant may learn the link

    const std::string& sourcePattern() const { return sourcePattern_; }
    /// What the link must match, in any case. "$TLD$" stands for any of the domains, which are escaped for an expression. With an
    /// expression that is wrong, no link matches.
    void setSourcePattern(std::string pattern, const std::vector<std::string>& tldList = {});
    const std::optional<NSRegularExpression>& regexp() const { return regexp_; }

    std::string description() const;

private:
    std::string sourcePattern_;
    std::optional<NSRegularExpression> regexp_;
};

/// By source scheme, each in the order of the list.
using VRNSchemesMapping = std::map<std::string, std::vector<VRNURLSchemeMapping>, std::less<>>;

}  // namespace dulm
