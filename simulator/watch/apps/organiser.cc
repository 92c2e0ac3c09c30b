#include "simulator/watch/apps/organiser.h"

#include "foundation/config/hosts.h"
#include "messages/contacts/contact2.proto.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

static std::string nameInContactRecord(const Data& record) {
    const auto contact = parseFromData<CONContact>(record);
    for (auto&& row : contact->dataRowsArray())
        if (row->type() == CONDataRow_Type::Name) return row->name()->displayName();
    return "";
}

void Organiser::itemChanged(const std::string& address, const Item& item) {
    if (item.deleted) {
        if (events_.contains(address)) say("no longer on the agenda: " + events_[address]);
        if (people_.contains(address)) say("no longer among the contacts: " + people_[address]);
        events_.erase(address);
        people_.erase(address);
    } else if (address.find("/calendar/") != std::string::npos) {
        const Bundle event(item.payload);
        if (Date::since1970(event["end"]->valueLong() / 1000.0) <= Date::now()) return;  // it is remembered from yesterday
        events_[address] = event["title"]->valueString();
        say("on the agenda: " + events_[address]);
    } else if (address.find("/contacts2/contact/") != std::string::npos) {
        people_[address] = nameInContactRecord(item.payload);
        say("among the contacts: " + people_[address]);
    }
}

bool Organiser::act(const std::string& deed, const Value&) {
    if (deed != "open") return false;
    say("asks the phone to open the calendar on the web");
    store().call("/remote_intent/rpc", Bundle().add("uri_data", hosts::https(hosts::calendar, "/today")).payload());
    return true;
}

Value Organiser::report() const {
    const auto sorted = [](const std::map<std::string, std::string>& all) {
        std::multiset<std::string> texts;
        for (const auto& [address, text] : all) texts.insert(text);
        return Array(texts.begin(), texts.end());
    };
    return Dictionary{{"events", sorted(events_)}, {"people", sorted(people_)}};
}

}  // namespace dulm::watch
