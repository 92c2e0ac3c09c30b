#include "platform/system/address_book.h"

#include <sys/stat.h>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/folder_watch.h"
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

/// "item1.TEL;TYPE=cell:+1 555" is "tel" and "+1 555".
struct VCardLine {
    std::string name;
    std::string_view head, written;

    explicit VCardLine(std::string_view line) : head(headOfVCardLine(line)) {
        if (head.size() == line.size()) return;
        const std::string_view withGroup = head.substr(0, head.find(';'));
        name = lowercaseAscii(trim(withGroup.substr(withGroup.rfind('.') + 1)));
        written = line.substr(head.size() + 1);
    }

    bool is(std::string_view itsName, std::string_view value) const {
        return name == itsName && equalIgnoringAsciiCase(trim(written), value);
    }

    std::string value() const {
        const std::string bytes = isQuotedPrintable(head) ? bytesFromQuotedPrintable(written) : std::string(written);
        const std::string letterSet = foreignLetterSet(head);
        return letterSet.empty() ? textFromUtf8OrLatin1(bytes) : textFromWeb(bytes, letterSet);
    }
};

/// The first two of what stands between semicolons, unescaped.
std::array<std::string, 2> partsOfVCardValue(std::string_view value) {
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

bool appendVCardLine(ForeignLines& file, std::string& line) {
    if (!file.append(line)) return false;
    for (bool goesOn = true; goesOn;) {
        const bool isCut = line.ends_with('=') && isQuotedPrintable(line);
        if (isCut) line.pop_back();
        goesOn = isCut ? file.append(line) : file.appendFolded(line);
    }
    return true;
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

struct VCard {
    ABPerson person;
    std::string identity, lines, formattedName, organization;

    void add(const std::string& text, const VCardLine& line) {
        if (lines.size() < ForeignLines::longest) lines += text + '\n';
        static const std::set<std::string> known{"uid", "fn", "org", "n", "tel", "email"};  // not the photo, which is longer than all else
        if (!known.contains(line.name)) return;
        const std::string value = line.value();
        const auto parts = partsOfVCardValue(value);
        if (parts[0].empty() && parts[1].empty()) return;
        if (line.name == "uid") identity = value;
        if (line.name == "fn") formattedName = parts[0];
        if (line.name == "org") organization = parts[0];
        if (line.name == "n") std::tie(person.lastName, person.firstName) = std::pair(parts[0], parts[1]);
        if (line.name == "tel") person.phoneNumbers.push_back(parts[0].starts_with("tel:") ? parts[0].substr(4) : parts[0]);
        if (line.name == "email") person.emailAddresses.push_back(parts[0]);
    }

    ABPerson finish(VCardRecordIDs& ids) {
        if (person.firstName.empty() && person.lastName.empty()) person.firstName = formattedName.empty() ? organization : formattedName;
        person.recordID = ids.of(identity.empty() ? std::string_view(lines).substr(0, lines.size() - 1) : identity);
        return std::move(person);
    }
};

/// Says why not all can be read. Not by a library: the small ones give up on a whole file at one quoted parameter, and the sound ones bring
/// a desktop along.
std::string addPeopleOfVCards(ForeignLines& file, VCardRecordIDs& ids, std::vector<ABPerson>& people) {
    VCard card;
    const size_t before = people.size();
    size_t begun = 0;
    // Version 2.1 writes the card of somebody's assistant right into theirs: "AGENT:", and then that card, on the same line or the next.
    int depth = 0;
    bool isAgentNext = false;
    for (std::string text; appendVCardLine(file, text); text.clear()) {
        const VCardLine line(text);
        const bool begins = line.is("begin", "vcard");
        if (depth > 0 && ((begins && isAgentNext) || line.is("agent", "begin:vcard"))) {
            ++depth;
        } else if (begins) {
            card = {};
            depth = 1;
            ++begun;
        } else if (depth > 0 && line.is("end", "vcard")) {
            if (--depth == 0) people.push_back(card.finish(ids));
        } else if (depth == 1) {
            card.add(text, line);
        }
        isAgentNext = line.is("agent", "");
    }
    const size_t unread = begun - (people.size() - before);
    if (begun == 0) return "holds no vCard";
    return unread > 0 ? format("%tu of its %tu vCards can't be read", unread, begun) : "";
}

}  // namespace

std::vector<ABPerson> peopleOfVCards(std::string_view text) {
    std::vector<ABPerson> people;
    VCardRecordIDs ids;
    ForeignLines lines(text);
    addPeopleOfVCards(lines, ids, people);
    return people;
}

std::string ABAddressBook::folder() { return pathAppending(NSFileManager::defaultManager().homeFolder(), "Contacts"); }

/// The same as long as reading would give the same people.
static size_t stateOfBook() {
    std::string state = std::to_string(ABAddressBook::authorizationStatus());
    for (const std::string& name : NSFileManager::defaultManager().list(ABAddressBook::folder()).valueOr({})) {
        struct stat file = {};
        (void)::stat(pathAppending(ABAddressBook::folder(), name).c_str(), &file);
        state += format("/%@ %lld %lld %lld", name, file.st_size, file.st_ctim.tv_sec, file.st_ctim.tv_nsec);
    }
    return std::hash<std::string>()(state);
}

namespace {
constexpr const char* filesHaveChanged = "ABAddressBookFilesHaveChanged";

struct ContactsFolder : NSObject {
    const std::shared_ptr<FolderWatch> watch =
        make<FolderWatch>(ABAddressBook::folder(), [] { NSNotificationCenter::defaultCenter().post(filesHaveChanged); });
};
}  // namespace

Result<std::vector<ABPerson>> ABAddressBook::allPeople() const {
    const size_t state = stateOfBook();
    shared<ContactsFolder>();  // from now on, its changes are told
    std::vector<ABPerson> people;
    if (authorizationStatus() == Permissions::Authorized) {
        VCardRecordIDs ids;
        constexpr int64_t largest = 1 << 30;  // people keep pictures in their contacts
        const auto read =
            readFilesOfKind(folder(), "vcf", largest, [&](auto&, auto& lines) { return addPeopleOfVCards(lines, ids, people); });
        if (!read) return read.error();
    }
    stateWhenRead_ = state;
    return people;
}

/// The folder's watch doesn't hear of what is written behind a link, and no system watches any number of folders. Behind a link there may
/// also be a disk that sleeps, or a network that is gone: the main thread doesn't wait for them.
void ABAddressBook::registerExternalChangeCallback(const Job& changed) {
    auto& center = NSNotificationCenter::defaultCenter();
    center.removeObserver(this);
    center.addObserver(this, filesHaveChanged, nullptr, [changed](auto&) { changed(); });
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this, changed](auto&) {
        const auto hasChanged = [book = strong(this)] { return book->stateWhenRead_ != stateOfBook(); };
        queueForUsersFiles()->async(withAnswer(hasChanged, [changed](const Result<bool>& answer) {
            if (answer.valueOr(true)) changed();
        }));
    });
}

}  // namespace dulm
