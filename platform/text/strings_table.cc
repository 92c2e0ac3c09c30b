/*
 * Finds the program's texts in the user's language. localizedStringForKey picks the best language,
 * turns it into the path of a table and looks the key up there; LoadedStringsTables keeps the
 * tables that have been read, and stringsTableFromText parses them with a StringsReader. Each step
 * has something to fall back on: the program's first language for a missing file, then the given
 * text or the key itself for a missing entry.
 */
#include "platform/text/strings_table.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/text/locale.h"

namespace dulm {

/// Reads the text token by token; `at` is where the next one begins.
class StringsReader {
public:
    explicit StringsReader(std::string_view text) : text_(text) {}

    // Moves past blanks and comments before it answers. take() calls it first, and takeString()
    // begins with take(), so tokens may have blanks and comments before them.
    bool atEnd() {
        skipBlanksAndComments();
        return at_ == text_.size();
    }
    bool take(char sign) {
        if (atEnd() || text_[at_] != sign) return false;
        ++at_;
        return true;
    }
    // Without an opening quote it reads a bare word, for values as well as keys; take() has
    // already passed over the blanks by then. A string whose closing quote is missing gives none.
    std::optional<std::string> takeString() {
        if (!take('"')) return takeWord();
        std::string result;
        while (at_ < text_.size() && text_[at_] != '"') {
            if (text_[at_] == '\\' && at_ + 1 < text_.size())
                takeEscape(result);
            else
                result += text_[at_++];
        }
        if (at_ == text_.size()) return std::nullopt;
        ++at_;
        return result;
    }
    int line() const { return 1 + int(std::count(text_.begin(), text_.begin() + at_, '\n')); }

private:
    void skipBlanksAndComments() {
        // Goes round until neither is left, since blanks and comments may alternate. The line
        // break after a "//" comment is taken as a blank in the next round.
        for (;;) {
            at_ = std::min(text_.find_first_not_of(" \t\r\n", at_), text_.size());
            const std::string_view rest = text_.substr(at_);
            if (rest.starts_with("//"))
                at_ = std::min(text_.find('\n', at_), text_.size());
            else if (rest.starts_with("/*") && rest.find("*/", 2) != std::string_view::npos)
                at_ += rest.find("*/", 2) + 2;
            else
                return;
        }
    }
    std::optional<std::string> takeWord() {  // a key may stand without quotes
        const size_t from = at_;
        // The cast matters: isalnum isn't defined for the negative values that bytes of UTF-8 may
        // have as char.
        while (at_ < text_.size() && (isalnum(uint8_t(text_[at_])) || std::string_view("_-.").find(text_[at_]) != std::string_view::npos))
            ++at_;
        if (at_ == from) return std::nullopt;
        return std::string(text_.substr(from, at_ - from));
    }
    // Expects a character after the backslash, which takeString() has checked. One without a
    // meaning of its own stands for itself, which covers the quote and the backslash.
    void takeEscape(std::string& result) {
        const char sign = text_[at_ + 1];
        at_ += 2;
        if (sign == 'n')
            result += '\n';
        else if (sign == 't')
            result += '\t';
        else if (sign == 'r')
            result += '\r';
        else
            result += sign;
    }

    std::string_view text_;
    size_t at_ = 0;
};

Result<StringsTable> stringsTableFromText(std::string_view text) {
    // The byte order mark is neither a blank nor a quote and would make the first key unreadable.
    if (text.starts_with("\xef\xbb\xbf")) text.remove_prefix(3);
    StringsReader reader(text);
    StringsTable table;
    while (!reader.atEnd()) {
        auto key = reader.takeString();
        // Each step is taken only if the one before succeeded, so the reader stays near the first
        // mistake and the error names its line.
        const bool assigned = key && reader.take('=');
        auto value = assigned ? reader.takeString() : std::nullopt;
        if (!value || !reader.take(';'))
            return NSError("NSCocoaErrorDomain", 3840,
                           {{NSError::localizedDescriptionKey, format("The strings table can't be read at line %d.", reader.line())}});
        table[std::move(*key)] = std::move(*value);
    }
    return table;
}

std::string localizedString(const StringsTable& table, std::string_view key, std::string_view value) {
    // The map's std::less<> lets it search by the view without making a string first.
    const auto found = table.find(key);
    if (found != table.end()) return found->second;
    return std::string(value.empty() ? key : value);
}

std::vector<std::string> preferredLocalizations() {
    const std::vector<std::string>& available = NSBundle::mainBundle().localizations;
    auto preferred = preferredLocalizations(available, NSLocale::preferredLanguages());
    // The program must list at least one localization: at(0) throws on an empty list. The first
    // one serves users whose languages all fail to match.
    if (preferred.empty()) preferred.push_back(available.at(0));
    return preferred;
}

/// The tables that were asked for, by path; each file is read once. One that can't be read now is empty until the next question.
class LoadedStringsTables : public NSObject {
public:
    // The reference stays valid after the lock is released, because a std::map doesn't move its
    // entries and a table once stored is neither replaced nor removed. The lock is held while
    // reading, so two threads asking for the same path don't both load it.
    const StringsTable& at(const std::string& path) {
        std::lock_guard guard(lock_);
        if (const auto known = tables_.find(path); known != tables_.end()) return known->second;
        const Result<Data> file = NSFileManager::defaultManager().read(path);
        auto table = file ? stringsTableFromText(file->view()) : Result<StringsTable>(file.error());
        if (!table) complain(path + ": " + table.error().localizedDescription());
        // Returned without being stored, so the next question tries the file again. A file that
        // can be read but not parsed is stored as an empty table instead, and is complained about
        // once.
        if (!file) return unreadable_;
        return tables_[path] = std::move(table).valueOr({});
    }

private:
    Lock lock_;
    std::map<std::string, StringsTable> tables_;
    const StringsTable unreadable_{};
};

const StringsTable& stringsTableOfFile(const std::string& path) { return shared<LoadedStringsTables>().at(path); }

std::string localizedStringForKey(std::string_view key, std::string_view value, const std::string& table, const std::string& folder) {
    // With the folder "Kit.bundle" and the language "en" this looks in "Kit.bundle/en.lproj";
    // without a folder, in "en.lproj".
    const auto pathIn = [&](const std::string& language) {
        return NSBundle::mainBundle().pathForResource(table, "strings", (folder.empty() ? "" : folder + "/") + language + ".lproj");
    };
    auto path = pathIn(preferredLocalizations().front());
    if (!path) path = pathIn(NSBundle::mainBundle().localizations.at(0));  // not translated yet: better its first language than its keys
    if (!path) return localizedString({}, key, value);
    // The first language stands in for a missing file, not for a missing key: a key that this
    // table lacks gives `value` or the key.
    return localizedString(stringsTableOfFile(*path), key, value);
}

}  // namespace dulm
