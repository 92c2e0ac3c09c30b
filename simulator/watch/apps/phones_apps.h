#pragma once
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// What the watch knows of the phone's applications, whose notifications it shows: it names some to the phone, and shows nothing of those
/// that either of them has blocked. Reports the names of the "blocked" ones.
class PhonesApps : public App {
public:
    explicit PhonesApps(const std::shared_ptr<DataStore>& store) : App(store, "phonesapps") {}

    void connected() override {
        int64_t lastNotified = 1'419'000'000;
        for (const auto& [id, name] : known) {
            store().write("friendlyappnames/" + id, Data(name));
            store().write("NotificationTimeTracker/" + id, Bundle().add("t", std::to_string(lastNotified -= 3600)).payload());
        }
    }
    void itemChanged(const std::string& address, const Item& item) override {
        constexpr std::string_view kind = "/mutedapps/";
        const size_t place = address.find(kind);
        if (place == std::string::npos) return;
        const std::string id = address.substr(place + kind.size());
        const std::string name = known.contains(id) ? known.at(id) : id;
        if (item.deleted ? blocked_.erase(address) : blocked_.emplace(address, name).second)
            say(format(item.deleted ? "shows notifications of %@ again" : "shows no notifications of %@", name));
    }
    Value report() const override {
        std::set<std::string> names;
        for (const auto& [address, name] : blocked_) names.insert(name);
        return Dictionary{{"blocked", Array(names.begin(), names.end())}};
    }

private:
    const std::map<std::string, std::string> known{{"test.bird", "Birdsong"}, {"test.chat", "Chatter"}, {"test.news", "Morning News"}};
    std::map<std::string, std::string> blocked_;  // by the items' addresses
};

}  // namespace dulm::watch
