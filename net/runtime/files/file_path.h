#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace net {

/// The text of a path, in UTF-8. Nothing here looks at the disk. A "/" at the end doesn't count as a component, and "//" at the
/// beginning is a root of its own.
class FilePath {
public:
    FilePath() = default;
    explicit FilePath(std::string_view text) : text_(text.substr(0, text.find('\0'))) {}  // the system would stop there, too

    const std::string& value() const { return text_; }
    const char* c_str() const { return text_.c_str(); }
    bool empty() const { return text_.empty(); }
    std::u16string LossyDisplayText() const;

    bool IsAbsolutePath() const { return text_.starts_with('/'); }
    bool EndsWithSeparator() const { return text_.ends_with('/'); }
    /// Whether a component is "..", or something that some system takes for it.
    bool ReferencesParentDirectory() const;

    FilePath StripTrailingSeparators() const;
    FilePath GetDirName() const;                         // "." where there is none
    FilePath GetBaseName() const;                        // of the root, the root
    std::string GetPathExtension() const;                // ".txt", but also ".tar.gz" and ".user.js"; or empty
    std::vector<std::string> GetPathComponents() const;  // "/", "a", "b"

    FilePath AppendPathComponent(std::string_view component) const;
    FilePath AppendPathComponent(const FilePath& relative) const { return AppendPathComponent(relative.text_); }
    /// Whether the child lies below this path. If so, the way from here to there is appended to `path`, unless that is null.
    bool AppendRelativePath(const FilePath& child, FilePath* path) const;

    friend auto operator<=>(const FilePath&, const FilePath&) = default;

private:
    std::string text_;
};

}  // namespace net
