// Calendars and contacts that the phone's user has put there: what can't be read would be missing without a word.

#include <set>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/calendar/event_store.h"
#include "platform/storage/file_manager.h"
#include "platform/system/address_book.h"
#include "platform/system/notification_center.h"
#include "platform/text/foreign_text.h"
#include "simulator/command/program.h"

namespace dulm {

static std::string faultOfContacts(const Data& file) {
    const std::string text = lowercaseAscii(withoutByteOrderMark(file.view()));
    size_t begun = 0;
    for (size_t at = 0; (at = text.find("begin:vcard", at)) != std::string::npos; ++at) {
        const size_t before = at > 0 ? text.find_last_not_of(" \t\r\n", at - 1) : std::string::npos;
        if (before == std::string::npos || text[before] != ':') ++begun;  // "AGENT:" and a card inside another
    }
    if (begun == 0) return "holds no vCard";
    const size_t people = peopleOfVCards(file.view()).size();
    return people < begun ? format("%tu of its %tu vCards can't be read", begun - people, begun) : "";
}

namespace {
struct OwnFiles : NSObject {
    const std::shared_ptr<ABAddressBook> contacts = make<ABAddressBook>();
    const QueueRef queue = Queue::serial("own files", Process::current().background);  // large ones take seconds
    std::set<std::string> said;

    void look(const std::string& folder, const char* kind, std::string (*faultOf)(const Data&)) {
        const auto read = readFilesOfKind(folder, kind, [&](const std::string& name, const Result<Data>& bytes) {
            const std::string path = pathAppending(folder, name), fault = bytes ? faultOf(*bytes) : bytes.error().localizedDescription();
            std::erase_if(said, [&](const std::string& line) { return fault.empty() && line.starts_with(path + ": "); });
            if (!fault.empty() && said.insert(path + ": " + fault).second) say(path + ": " + fault);
        });
        if (!read) say(read.error().localizedDescription());
    }
    void lookAtCalendars() {
        queue->async([this] { look(EKEventStore::folder(), "ics", faultOfCalendarFile); });
    }
    void lookAtContacts() {
        queue->async([this] { look(ABAddressBook::folder(), "vcf", faultOfContacts); });
    }
};
}  // namespace

void reportOnOwnFiles() {
    auto& own = shared<OwnFiles>();
    own.lookAtCalendars();
    own.lookAtContacts();
    NSNotificationCenter::defaultCenter().addObserver(&own, EKEventStoreChangedNotification, nullptr,
                                                      [&own](auto&) { own.lookAtCalendars(); });
    own.contacts->registerExternalChangeCallback([&own] { own.lookAtContacts(); });
}

}  // namespace dulm
