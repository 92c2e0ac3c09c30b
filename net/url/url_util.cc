/*
 * Makes URLs canonical, replaces their components and resolves references against a base. The
 * scheme picks a parser and a canonicalizer; text goes to a CanonicalizerOutput, and Parsed
 * receives the positions of the components in it. Replacing the scheme takes a full
 * canonicalization, and then a second pass for the other components. Resolving first sorts the
 * reference into relative or absolute, then builds on the base up to its path or canonicalizes the
 * reference alone. An output must be empty at the start of resolving, since positions from the
 * base are reused unchanged.
 */
#include "net/url/url_util.h"

#include <algorithm>
#include <climits>

#include "net/runtime/strings.h"

namespace net {

/// How the URLs of a scheme are read and written.
struct URLKind {
    Parsed (*parse)(std::string_view);
    bool (*canonicalize)(const URLComponentSources&, CanonicalizerOutput&, Parsed&);
};

// file and filesystem are tested before the standard schemes, so they get their own pair even if
// IsStandardScheme accepts them too.
static URLKind KindOfScheme(std::string_view scheme) {
    if (EqualsLowercaseLiteral(scheme, "file")) return {ParseFileSchemeURL, CanonFileURL};
    if (EqualsLowercaseLiteral(scheme, "filesystem")) return {ParseFilesystemSchemeURL, CanonFilesystemURL};
    if (IsStandardScheme(scheme)) return {ParseStandardSchemeURL, CanonStandardURL};
    if (EqualsLowercaseLiteral(scheme, "mailto")) return {ParseMailtoSchemeURL, CanonMailtoURL};
    return {ParseOpaqueURL, CanonOpaqueURL};
}

static bool IsTooLong(std::string_view text) { return text.size() > INT_MAX; }

bool CanonicalizeURL(std::string_view text, CanonicalizerOutput& output, Parsed& parsed) {
    parsed = {};
    if (IsTooLong(text)) return false;
    std::string buffer;
    text = StripTabsAndNewlines(text, buffer);
    Component scheme;
    if (!FindScheme(text, scheme)) return false;
    const URLKind kind = KindOfScheme(scheme.In(text));
    return kind.canonicalize({text, kind.parse(text)}, output, parsed) && !output.Overflowed();
}

// ---- Replacing ----

static URLComponentSources SourcesWith(std::string_view text, const Parsed& parsed, const URLReplacements& replacements) {
    URLComponentSources sources(text, parsed);
    // A cleared part counts as changed and puts an absent source over the one from the text, so
    // the component vanishes. A part set to empty text stays present.
    for (int part = 0; part < kURLPartCount; ++part)
        if (replacements.Changes(URLPart(part))) sources[URLPart(part)] = replacements[URLPart(part)];
    return sources;
}

/// The scheme decides how all the rest is read: so the text gets the new one first, and is read again.
static bool ReplaceWithScheme(std::string_view text, const Parsed& text_parsed, const URLReplacements& replacements,
                              CanonicalizerOutput& output, Parsed& parsed) {
    std::string changed, canonical;
    CanonicalizerOutput changed_output(changed), canonical_output(canonical);
    Component ignored;
    CanonScheme(replacements[kScheme], changed_output, ignored);
    changed += text.substr(std::min<size_t>(text.size(), text_parsed.scheme.IsPresent() ? text_parsed.scheme.End() + 1 : 1));
    Parsed canonical_parsed;
    CanonicalizeURL(changed, canonical_output, canonical_parsed);

    URLReplacements others;
    // The scheme is left out, since it is already in the text. With it, ReplaceURLComponents would
    // come back here without end.
    for (int part = kScheme + 1; part < kURLPartCount; ++part) {
        if (!replacements.Changes(URLPart(part))) continue;
        if (const ComponentSource& source = replacements[URLPart(part)])
            others.Set(URLPart(part), *source);
        else
            others.Clear(URLPart(part));
    }
    return ReplaceURLComponents(canonical, canonical_parsed, others, output, parsed);
}

bool ReplaceURLComponents(std::string_view text, const Parsed& text_parsed, const URLReplacements& replacements,
                          CanonicalizerOutput& output, Parsed& parsed) {
    if (replacements.Changes(kScheme)) return ReplaceWithScheme(text, text_parsed, replacements, output, parsed);
    const URLKind kind = KindOfScheme(text_parsed.scheme.In(text));
    return kind.canonicalize(SourcesWith(text, text_parsed, replacements), output, parsed) && !output.Overflowed();
}

// ---- Resolving ----

bool IsRelativeReference(std::string_view base, const Parsed& base_parsed, std::string_view reference, bool is_base_hierarchical,
                         bool& is_relative, std::string_view& relative) {
    reference = TrimURL(reference);
    is_relative = true;
    relative = reference;
    if (reference.empty()) return true;

    Component component;
    // Without a scheme the reference needs a hierarchical base, except for one that starts with
    // '#'. On false, is_relative is still true, so callers must look at the answer first.
    if (!FindScheme(reference, component) || !component.IsNonEmpty()) return reference[0] == '#' || is_base_hierarchical;
    const std::string_view scheme = component.In(reference);
    if (!std::all_of(scheme.begin(), scheme.end(), IsSchemeCharacter)) return reference[0] == '#' || is_base_hierarchical;

    // "http:page" is relative to another page of http, for the sake of old pages.
    const std::string_view after_scheme = reference.substr(component.End() + 1);
    if (EqualsLowercaseLiteral(scheme, base_parsed.scheme.In(base)) && is_base_hierarchical &&
        !EqualsLowercaseLiteral(scheme, "filesystem") && CountLeadingSlashes(after_scheme, 0) <= 1) {
        relative = after_scheme;
    } else {
        is_relative = false;
    }
    return true;
}

/// A reference that starts with a host keeps only the scheme of the base.
static bool ResolveNetworkPath(std::string_view base, const Parsed& base_parsed, std::string_view reference, CanonicalizerOutput& output,
                               Parsed& parsed) {
    if (base_parsed.inner) return false;  // a filesystem URL has no host of its own to replace
    Parsed reference_parsed;
    ParseAuthorityAndPath(reference, 0, reference_parsed);
    URLComponentSources sources(reference, reference_parsed);
    sources[kScheme] = base_parsed.scheme.In(base);
    return CanonStandardURL(sources, output, parsed);
}

// Copies the bytes as they are, because the base is canonical already, and gives them new
// positions. With '?' and "q=1" at length 10, the component runs from 11 to 14. An absent source
// writes no separator either.
static void CopyComponent(ComponentSource source, char separator, CanonicalizerOutput& output, Component& component) {
    component = {};
    if (!source) return;
    if (separator) output.Append(separator);
    const int32_t begin = output.Length();
    output.Append(*source);
    component = Component::Range(begin, output.Length());
}

static bool ResolveRelativeInner(std::string_view base, const Parsed& base_parsed, bool is_file, std::string_view reference,
                                 CanonicalizerOutput& output, Parsed& parsed) {
    parsed = base_parsed;
    if (!base_parsed.path.IsNonEmpty()) {
        output.Append(base.substr(0, base_parsed.SpecLength()));
        return false;
    }
    if (reference.empty()) {
        parsed.ref = {};
        output.Append(base.substr(0, parsed.SpecLength()));
        return true;
    }
    const int32_t slashes = CountLeadingSlashes(reference, 0);
    // For file, "//h/x" may name a host and "/" has nothing but slashes, so both are read as whole
    // file URLs. "/x" goes on below.
    if (is_file && (slashes >= 2 || slashes == int32_t(reference.size())))
        return CanonFileURL({reference, ParseFileSchemeURL(reference)}, output, parsed);
    if (slashes >= 2) return ResolveNetworkPath(base, base_parsed, reference, output, parsed);

    Parsed parts;
    SplitPathQueryRef(reference, Component::Range(0, reference.size()), parts);
    const URLComponentSources from_reference(reference, parts), from_base(base, base_parsed);
    output.Append(base.substr(0, base_parsed.path.begin));
    // With "/a?x=1#r" in the base, "#s" gives "/a?x=1#s" and "?y" gives "/a?y". The base's ref is
    // not carried over.
    if (!parts.path.IsNonEmpty()) {
        CopyComponent(from_base[kPath], '\0', output, parsed.path);
        if (from_reference[kQuery])
            CanonQuery(from_reference[kQuery], output, parsed.query);
        else
            CopyComponent(from_base[kQuery], '?', output, parsed.query);
        CanonRef(from_reference[kRef], output, parsed.ref);
        return true;
    }

    const int32_t path_begin = output.Length();
    bool valid;
    if (slashes) {
        valid = CanonPath(from_reference[kPath], output, parsed.path);
    } else {
        // Keeps the folder: for "/a/b" rfind gives 2, and "/a/" is copied. Without a slash, npos +
        // 1 wraps to 0 and nothing is. path_begin tells CanonPartialPath where the path starts.
        output.Append(from_base[kPath]->substr(0, from_base[kPath]->rfind('/') + 1));
        valid = CanonPartialPath(*from_reference[kPath], path_begin, output);
    }
    if (is_file && !base_parsed.host.IsNonEmpty()) CollapseLeadingSlashes(path_begin, output);
    // The range is taken after collapsing, which may shorten the output.
    parsed.path = Component::Range(path_begin, output.Length());
    CanonQuery(from_reference[kQuery], output, parsed.query);
    CanonRef(from_reference[kRef], output, parsed.ref);
    return valid;
}

bool ResolveRelativeURL(std::string_view base, const Parsed& base_parsed, std::string_view reference, CanonicalizerOutput& output,
                        Parsed& parsed) {
    parsed = {};
    if (IsTooLong(reference)) return false;
    std::string buffer;
    reference = StripTabsAndNewlines(reference, buffer);

    const std::string_view scheme = base_parsed.scheme.In(base);
    const int32_t slashes = scheme.empty() ? 0 : CountLeadingSlashes(base, base_parsed.scheme.End() + 1);
    const bool is_standard = IsStandardScheme(scheme);
    bool is_relative;
    std::string_view relative;
    if (!IsRelativeReference(base, base_parsed, reference, slashes > 0 || is_standard, is_relative, relative)) return false;

    if (is_relative && !is_standard) {
        // Nobody knows the scheme, but what has a host resolves as if it were known: "app://host/a". What the result then is
        // shows when it is read again.
        const bool has_authority = slashes >= 2;
        const Parsed base_read = has_authority ? ParseStandardSchemeURL(base) : base_parsed;
        if (!has_authority || base_read.host.IsNonEmpty()) {
            std::string resolved;
            CanonicalizerOutput resolved_output(resolved);
            const bool valid = ResolveRelativeInner(base, base_read, false, relative, resolved_output, parsed);
            // CanonicalizeURL stands first in the condition, so that output and parsed are filled
            // even when valid is false. It also replaces the positions in parsed, which belonged
            // to resolved.
            return CanonicalizeURL(resolved, output, parsed) && valid && !resolved_output.Overflowed();
        }
        is_relative = false;
    }
    if (!is_relative) return CanonicalizeURL(reference, output, parsed);
    return ResolveRelativeInner(base, base_parsed, scheme == "file", relative, output, parsed) && !output.Overflowed();
}

}  // namespace net
