#include "platform/system/address_book.h"

#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/system/security.h"

namespace dulm {

namespace {

/// "item1.TEL;TYPE=cell:+1 555" is TEL and "+1 555".
struct VCardLine {
    std::string name, value;

    explicit VCardLine(std::string_view line) {
        bool isQuoted = false;
        size_t colon = 0;
        for (; colon < line.size() && (isQuoted || line[colon] != ':'); ++colon)
            if (line[colon] == '"') isQuoted = !isQuoted;
        if (colon == line.size()) return;
        const std::string_view withGroup = line.substr(0, line.find_first_of(";:"));
        name = lowercaseAscii(withGroup.substr(withGroup.rfind('.') + 1));
        value = line.substr(colon + 1);
    }

    /// What stands between semicolons, unescaped; at least two.
    std::vector<std::string> parts() const {
        std::vector<std::string> all(1);
        for (size_t i = 0; i < value.size(); ++i) {
            if (value[i] == ';')
                all.emplace_back();
            else if (value[i] != '\\' || ++i == value.size())
                all.back() += value[std::min(i, value.size() - 1)];
            else
                all.back() += value[i] == 'n' || value[i] == 'N' ? '\n' : value[i];
        }
        all.resize(std::max<size_t>(all.size(), 2));
        return all;
    }
};

std::vector<std::string> unfoldedVCardLines(std::string_view text) {
    constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    std::vector<std::string> lines;
    for (std::string& line : split(text, "\n")) {
        if (line.ends_with('\r')) line.pop_back();
        if (!lines.empty() && (line.starts_with(' ') || line.starts_with('\t')))
            lines.back() += line.substr(1);
        else
            lines.push_back(std::move(line));
    }
    return lines;
}

int32_t recordIDOfVCard(std::string_view identity) {
    uint32_t number = 0;
    for (const char byte : sha1(identity).substr(0, 4)) number = number << 8 | uint8_t(byte);
    return int32_t(number % INT32_MAX + 1);
}

ABPerson personOfVCard(const std::vector<std::string>& lines) {
    ABPerson person;
    std::string identity = join(lines, "\n"), formattedName;
    for (const std::string& text : lines) {
        const VCardLine line(text);
        const auto parts = line.parts();
        if (parts[0].empty() && parts[1].empty()) continue;
        if (line.name == "uid") identity = line.value;
        if (line.name == "fn") formattedName = parts[0];
        if (line.name == "n") std::tie(person.lastName, person.firstName) = std::pair(parts[0], parts[1]);
        if (line.name == "tel") person.phoneNumbers.push_back(parts[0].starts_with("tel:") ? parts[0].substr(4) : parts[0]);
        if (line.name == "email") person.emailAddresses.push_back(parts[0]);
    }
    if (person.firstName.empty() && person.lastName.empty()) person.firstName = formattedName;
    person.recordID = recordIDOfVCard(identity);
    return person;
}

}  // namespace

// Not by a library: the small ones give up on a whole file at one quoted parameter, and the sound ones bring a desktop along.
std::vector<ABPerson> peopleOfVCards(std::string_view text) {
    std::vector<ABPerson> people;
    std::optional<std::vector<std::string>> card;
    for (std::string& line : unfoldedVCardLines(text)) {
        const std::string lowercase = lowercaseAscii(line);
        if (lowercase == "begin:vcard")
            card.emplace();
        else if (card && lowercase == "end:vcard")
            people.push_back(personOfVCard(*std::exchange(card, std::nullopt)));
        else if (card)
            card->push_back(std::move(line));
    }
    return people;
}

std::string ABAddressBook::folder() { return pathAppending(NSFileManager::defaultManager().homeFolder(), "Contacts"); }

Result<std::vector<ABPerson>> ABAddressBook::allPeople() const {
    std::vector<ABPerson> people;
    if (authorizationStatus() != Permissions::Authorized) return people;
    const auto files = readFilesOfKind(folder(), "vcf");
    if (!files) return files.error();
    for (const auto& [name, bytes] : *files)
        for (ABPerson& person : peopleOfVCards(bytes.view())) people.push_back(std::move(person));
    return people;
}

void ABAddressBook::registerExternalChangeCallback(Job changed) {
    auto& center = NSNotificationCenter::defaultCenter();
    center.removeObserver(this);
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [changed](auto&) { changed(); });
}

}  // namespace dulm
