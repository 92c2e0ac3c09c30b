/*
 * Takes paths apart and joins them as text. Directory name, base name, components and joining all
 * start from the path without its trailing separators, so "/a/b/" and "/a/b" come out alike.
 * GetPathComponents climbs by GetDirName until nothing changes, and AppendRelativePath compares
 * the lists it gives.
 */
#include "net/runtime/files/file_path.h"

#include <algorithm>

#include "net/runtime/strings.h"
#include "net/runtime/unicode.h"
#include "platform/storage/file_manager.h"

namespace net {

constexpr std::string_view kCompressionExtensions[] = {"gz", "z", "bz2", "bz"};
constexpr size_t kLongestCompressedExtension = 4;  // the "tar" of ".tar.gz"

static bool IsOnlySeparators(std::string_view text) { return text.find_first_not_of('/') == std::string_view::npos; }

std::u16string FilePath::LossyDisplayText() const {
    std::u16string text;
    ConvertUTF8ToUTF16String(text_, text);
    return text;
}

bool FilePath::ReferencesParentDirectory() const {
    for (TextTokenizer components(text_, "/"); components.Next();) {
        const std::string_view name = components.Token();
        // A name of nothing but dots and white space is enough if two dots stand together, so "..
        // " and "..." count, while "a..b" is an ordinary name.
        if (name.find_first_not_of(". \n\r\t") == name.npos && name.find("..") != name.npos) return true;
    }
    return false;
}

FilePath FilePath::StripTrailingSeparators() const {
    // Empty, "/" and "//" stay as they are; "///" becomes "/".
    if (IsOnlySeparators(text_)) return text_.size() > 2 ? FilePath("/") : *this;
    return FilePath(TrimPieceCharacters(text_, "/", kTrimTrailing));
}

FilePath FilePath::GetDirName() const {
    const std::string stripped = StripTrailingSeparators().text_;
    // The last "/" of "//a", as of "//" itself, is at index 1, so both give "//" and climbing ends
    // there.
    if (stripped.starts_with("//") && stripped.rfind('/') == 1) return FilePath("//");
    return FilePath(dulm::parentOfPath(stripped)).StripTrailingSeparators();
}

FilePath FilePath::GetBaseName() const {
    const FilePath stripped = StripTrailingSeparators();
    return IsOnlySeparators(stripped.text_) ? stripped : FilePath(dulm::lastPathComponent(stripped.text_));
}

static bool IsDoubleExtension(std::string_view first, std::string_view second) {
    if (EqualsIgnoringAsciiCase(first, "user") && EqualsIgnoringAsciiCase(second, "js")) return true;
    // "tar" before "gz" makes a double extension; "photos" is too long for one.
    if (first.empty() || first.size() > kLongestCompressedExtension) return false;
    return std::any_of(std::begin(kCompressionExtensions), std::end(kCompressionExtensions),
                       [&](std::string_view compression) { return EqualsIgnoringAsciiCase(second, compression); });
}

std::string FilePath::GetPathExtension() const {
    const std::string name = GetBaseName().text_;
    const size_t last_dot = name.rfind('.');
    if (last_dot == name.npos || name == "." || name == "..") return "";
    // With the only dot at 0, last_dot - 1 would wrap around and the search would find the same
    // dot again. So ".profile" is all extension.
    const size_t dot_before = last_dot == 0 ? name.npos : name.rfind('.', last_dot - 1);
    const bool is_double =
        dot_before != name.npos && IsDoubleExtension(name.substr(dot_before + 1, last_dot - dot_before - 1), name.substr(last_dot + 1));
    return name.substr(is_double ? dot_before : last_dot);
}

std::vector<std::string> FilePath::GetPathComponents() const {
    std::vector<std::string> components;
    if (empty()) return components;
    FilePath rest = StripTrailingSeparators();
    // "/a/b" gives "b", "a" and then "/", its own parent, which ends the loop; the list is turned
    // round below. "a/b" ends at ".", which is left out.
    for (; rest != rest.GetDirName(); rest = rest.GetDirName()) components.push_back(rest.GetBaseName().text_);
    if (rest.text_ != ".") components.push_back(rest.text_);
    std::reverse(components.begin(), components.end());
    return components;
}

FilePath FilePath::AppendPathComponent(std::string_view component) const {
    const FilePath appended(component);
    if (text_ == ".") return appended;
    const FilePath stripped = StripTrailingSeparators();
    return appended.empty() ? stripped : FilePath(dulm::pathAppending(stripped.text_, appended.text_));
}

bool FilePath::AppendRelativePath(const FilePath& child, FilePath* path) const {
    const auto mine = GetPathComponents(), childs = child.GetPathComponents();
    // Whole components are compared, so "/a/b" isn't above "/a/bc", and a path isn't below itself.
    if (mine.size() >= childs.size() || !std::equal(mine.begin(), mine.end(), childs.begin())) return false;
    for (size_t i = mine.size(); path && i < childs.size(); ++i) *path = path->AppendPathComponent(childs[i]);
    return true;
}

}  // namespace net
