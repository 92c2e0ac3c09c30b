#pragma once
#include <string_view>

#include "net/url/url_canon.h"

// Whole URLs: any text made canonical, a reference resolved against a base, components replaced. Each writes readable text
// even for what isn't valid, and answers whether it is. Base texts must be canonical.

namespace net {

/// What to change in a URL. What isn't set stays. The texts must outlive the replacements.
class URLReplacements {
public:
    URLReplacements& Set(URLPart part, std::string_view text) { return parts_[part] = {true, text}, *this; }
    URLReplacements& Clear(URLPart part) { return parts_[part] = {true, {}}, *this; }

    bool Changes(URLPart part) const { return parts_[part].changes; }
    const ComponentSource& operator[](URLPart part) const { return parts_[part].text; }

private:
    struct Part {
        bool changes = false;
        ComponentSource text;
    };
    std::array<Part, kURLPartCount> parts_;
};

bool CanonicalizeURL(std::string_view text, CanonicalizerOutput& output, Parsed& parsed);
bool ResolveRelativeURL(std::string_view base, const Parsed& base_parsed, std::string_view reference, CanonicalizerOutput& output,
                        Parsed& parsed);
bool ReplaceURLComponents(std::string_view text, const Parsed& text_parsed, const URLReplacements& replacements,
                          CanonicalizerOutput& output, Parsed& parsed);

/// False when the reference can't be used against this base. `relative` is what remains to be resolved.
bool IsRelativeReference(std::string_view base, const Parsed& base_parsed, std::string_view reference, bool is_base_hierarchical,
                         bool& is_relative, std::string_view& relative);

}  // namespace net
