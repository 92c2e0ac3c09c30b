#pragma once
#include "platform/base/format.h"
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// The switches that phone and watch both have, each named by its field. "flip" turns the one of that "name", once the phone has told of
/// it. Reports of each whether it is on.
class Settings : public App {
public:
    explicit Settings(const std::shared_ptr<DataStore>& store) : App(store, "settings") {}

    /// The phone's items end in the name of the watch for which they are.
    void itemChanged(const std::string& address, const Item& item) override {
        for (const Switch& one : switches) {
            if (address.ends_with(pathOf(one) + "/" + store().node())) {
                if (item.deleted)
                    std::erase_if(addresses_, [&](const auto& known) { return known.second == address; });
                else
                    addresses_[one.field] = address;
            }
            if (const auto known = addresses_.find(one.field); known != addresses_.end() && known->second == address)
                tellIfChanged(one, "the phone");
        }
    }
    bool act(const std::string& deed, const Value& details) override {
        if (deed != "flip") return false;
        for (const Switch& one : switches) {
            if (details["name"] != one.field || !addresses_.contains(one.field)) continue;
            const bool isOn = !isSwitchedOn(one);
            const Bundle item = itemOf(one);
            const auto value = item[one.field];
            one.isNumber ? value->setValueInt(isOn == one.onIs) : value->setValueBoolean(isOn == one.onIs);
            store().amend(addresses_.at(one.field), item.payload());
            tellIfChanged(one, "its wearer");
        }
        return true;
    }
    Value report() const override {
        Dictionary all;
        for (const Switch& one : switches)
            if (addresses_.contains(one.field)) all[one.field] = isSwitchedOn(one);
        return all;
    }

private:
    struct Switch {
        const char *title, *item, *field;
        bool onIs;      // the field's value
        bool isNumber;  // 0 or 1
        bool isOwn;     // this watch makes the item; else the phone does
    };
    static constexpr Switch switches[] = {
        {.title = "Tilt to wake screen", .item = "TILT_TO_WAKE", .field = "settings.TILT_TO_WAKE", .onIs = true},
        {.title = "Always-on screen", .item = "SETTINGS_SCREEN_ALWAYS_ON", .field = "settings.DISABLE_DOZE", .onIs = false, .isOwn = true},
        {.title = "Card previews", .item = "SETTINGS", .field = "settings.PEEK_PRIVACY_MODE", .onIs = false, .isNumber = true},
    };

    void didMake() override {
        for (const Switch& one : switches) {
            if (!one.isOwn) continue;
            const std::string& address = addresses_[one.field] = store().address(pathOf(one));
            if (store().ownItems().contains(address)) continue;
            Bundle item;
            one.isNumber ? item.add(one.field, int32_t(one.onIs)) : item.addBoolean(one.field, one.onIs);
            store().write(pathOf(one), item.payload());
        }
    }
    void tellIfChanged(const Switch& one, const char* who) {
        const bool isOn = isSwitchedOn(one), isKnown = shown_.contains(one.field);
        if (std::exchange(shown_[one.field], isOn) != isOn && isKnown)
            say(format("%@ has switched \"%@\" %@", who, one.title, isOn ? "on" : "off"));
    }

    static std::string pathOf(const Switch& one) { return format("settings/com.quemba.brisken.tessaline.settings.%@", one.item); }
    Bundle itemOf(const Switch& one) const {
        const std::string& address = addresses_.at(one.field);
        const auto& items = store().ownItems().contains(address) ? store().ownItems() : store().phonesItems();
        return Bundle(items.at(address).payload);
    }
    bool isSwitchedOn(const Switch& one) const {
        const auto value = itemOf(one)[one.field];
        return (one.isNumber ? value->valueInt() != 0 : value->valueBoolean()) == one.onIs;
    }

    // By the switch's field.
    std::map<std::string, std::string> addresses_;
    std::map<std::string, bool> shown_;
};

}  // namespace dulm::watch
