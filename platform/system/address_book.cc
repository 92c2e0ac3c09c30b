#include "platform/system/address_book.h"

#include <sys/stat.h>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/system/security.h"
#include "platform/text/foreign_text.h"

namespace dulm {

namespace {

std::string bytesFromQuotedPrintable(std::string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto byte = text[i] == '=' && i + 2 < text.size() ? bytesFromHex(text.substr(i + 1, 2)) : std::nullopt;
        bytes += byte ? byte->front() : text[i];
        if (byte) i += 2;
    }
    return bytes;
}

/// Name and parameters: all before the first colon that isn't quoted.
std::string_view headOfVCardLine(std::string_view line) {
    bool isQuoted = false;
    size_t colon = 0;
    for (; colon < line.size() && (isQuoted || line[colon] != ':'); ++colon)
        if (line[colon] == '"') isQuoted = !isQuoted;
    return line.substr(0, colon);
}

/// So version 2.1, which phones still export, writes all that isn't ASCII.
bool isQuotedPrintable(std::string_view line) {
    constexpr size_t longestHead = 1000;  // this is asked again for each part of a folded line
    return lowercaseAscii(headOfVCardLine(line.substr(0, longestHead))).find("quoted-printable") != line.npos;
}

/// What CHARSET names, if it isn't UTF-8: who names that, or nothing, may still write something else.
std::string foreignLetterSet(std::string_view head) {
    for (const std::string& parameter : split(lowercaseAscii(head), ";"))
        if (parameter.starts_with("charset=") && parameter != "charset=utf-8") return parameter.substr(strlen("charset="));
    return "";
}

/// "item1.TEL;TYPE=cell:+1 555" is TEL and "+1 555".
struct VCardLine {
    std::string name, value;

    explicit VCardLine(std::string_view line) {
        const std::string_view head = headOfVCardLine(line);
        if (head.size() == line.size()) return;
        const std::string_view withGroup = head.substr(0, head.find(';')), written = line.substr(head.size() + 1);
        name = lowercaseAscii(withGroup.substr(withGroup.rfind('.') + 1));
        const std::string bytes = isQuotedPrintable(line) ? bytesFromQuotedPrintable(written) : std::string(written);
        const std::string letterSet = foreignLetterSet(head);
        value = letterSet.empty() ? textFromUtf8OrLatin1(bytes) : textFromWeb(bytes, letterSet);
    }

    /// The first two of what stands between semicolons, unescaped.
    std::array<std::string, 2> parts() const {
        std::array<std::string, 2> first;
        size_t part = 0;
        for (size_t i = 0; i < value.size() && part < first.size(); ++i) {
            if (value[i] == ';')
                ++part;
            else if (value[i] != '\\' || ++i == value.size())
                first[part] += value[std::min(i, value.size() - 1)];
            else
                first[part] += value[i] == 'n' || value[i] == 'N' ? '\n' : value[i];
        }
        return first;
    }
};

std::vector<std::string> unfoldedVCardLines(std::string_view file) {
    std::vector<std::string> lines(1);
    for (std::string& line : split(withoutByteOrderMark(file), "\n")) {
        if (line.ends_with('\r')) line.pop_back();
        std::string& last = lines.back();
        if (last.ends_with('=') && isQuotedPrintable(last))
            last.replace(last.size() - 1, 1, line);
        else if (line.starts_with(' ') || line.starts_with('\t'))
            last += line.substr(1);
        else
            lines.push_back(std::move(line));
    }
    return lines;
}

/// Numbers that follow from who it is. Among thousands of people two would now and then get the same: the later one takes the next.
class VCardRecordIDs {
public:
    int32_t of(std::string_view identity) {
        const std::string digest = sha1(identity);
        uint32_t number = 0;
        for (const char byte : digest.substr(0, 4)) number = number << 8 | uint8_t(byte);
        for (;; ++number) {
            const auto id = int32_t(number % INT32_MAX + 1);
            if (owners_.try_emplace(id, digest).first->second == digest) return id;
        }
    }

private:
    std::map<int32_t, std::string> owners_;
};

ABPerson personOfVCard(const std::vector<std::string>& lines, VCardRecordIDs& ids) {
    ABPerson person;
    std::string identity = join(lines, "\n"), formattedName, organization;
    for (const std::string& text : lines) {
        const VCardLine line(text);
        const auto parts = line.parts();
        if (parts[0].empty() && parts[1].empty()) continue;
        if (line.name == "uid") identity = line.value;
        if (line.name == "fn") formattedName = parts[0];
        if (line.name == "org") organization = parts[0];
        if (line.name == "n") std::tie(person.lastName, person.firstName) = std::pair(parts[0], parts[1]);
        if (line.name == "tel") person.phoneNumbers.push_back(parts[0].starts_with("tel:") ? parts[0].substr(4) : parts[0]);
        if (line.name == "email") person.emailAddresses.push_back(parts[0]);
    }
    if (person.firstName.empty() && person.lastName.empty()) person.firstName = formattedName.empty() ? organization : formattedName;
    person.recordID = ids.of(identity);
    return person;
}

/// Version 2.1 writes the card of somebody's assistant right into theirs: "AGENT:", and then that card, on the same line or the next.
bool beginsCardOfAgent(const std::string& line, const std::vector<std::string>& linesBefore) {
    const VCardLine own(line);
    if (own.name != "begin") return own.name == "agent";
    const VCardLine before(linesBefore.empty() ? "" : linesBefore.back());
    return before.name == "agent" && trim(before.value).empty();
}

// Not by a library: the small ones give up on a whole file at one quoted parameter, and the sound ones bring a desktop along.
void addPeopleOfVCards(std::string_view text, VCardRecordIDs& ids, std::vector<ABPerson>& people) {
    std::vector<std::vector<std::string>> cards;  // the one that is open, and those around it
    for (std::string& line : unfoldedVCardLines(text)) {
        const std::string lowercase = lowercaseAscii(trim(line));
        const bool isAgents = !cards.empty() && lowercase.ends_with("begin:vcard") && beginsCardOfAgent(line, cards.back());
        if (isAgents || lowercase == "begin:vcard") {
            if (!isAgents) cards.clear();
            cards.emplace_back();
        } else if (!cards.empty() && lowercase == "end:vcard") {
            if (cards.size() == 1) people.push_back(personOfVCard(cards.back(), ids));
            cards.pop_back();
        } else if (!cards.empty()) {
            cards.back().push_back(std::move(line));
        }
    }
}

}  // namespace

std::vector<ABPerson> peopleOfVCards(std::string_view text) {
    std::vector<ABPerson> people;
    VCardRecordIDs ids;
    addPeopleOfVCards(text, ids, people);
    return people;
}

std::string ABAddressBook::folder() { return pathAppending(NSFileManager::defaultManager().homeFolder(), "Contacts"); }

Result<std::vector<ABPerson>> ABAddressBook::allPeople() const {
    std::vector<ABPerson> people;
    if (authorizationStatus() != Permissions::Authorized) return people;
    VCardRecordIDs ids;
    const auto read = readFilesOfKind(folder(), "vcf", [&](auto&, const Result<Data>& bytes) {
        if (bytes) addPeopleOfVCards(bytes->view(), ids, people);
    });
    if (!read) return read.error();
    return people;
}

/// The same as long as reading would give the same people.
static std::string stateOfBook() {
    std::string state = std::to_string(ABAddressBook::authorizationStatus());
    for (const std::string& name : NSFileManager::defaultManager().list(ABAddressBook::folder()).valueOr({})) {
        struct stat file = {};
        (void)::stat(pathAppending(ABAddressBook::folder(), name).c_str(), &file);
        state += format("/%@ %lld %lld %lld", name, file.st_size, file.st_ctim.tv_sec, file.st_ctim.tv_nsec);
    }
    return state;
}

/// The folder's watch doesn't hear of what is written behind a link, and no system watches any number of folders.
void ABAddressBook::registerExternalChangeCallback(Job changed) {
    const auto tell = [this, changed] {
        state_ = stateOfBook();
        changed();
    };
    state_ = stateOfBook();
    auto& center = NSNotificationCenter::defaultCenter();
    center.removeObserver(this);
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this, tell](auto&) {
        if (state_ != stateOfBook()) tell();
    });
    watch_ = make<FolderWatch>(folder(), tell);
}

}  // namespace dulm
