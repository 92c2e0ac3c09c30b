#pragma once
#include "platform/base/format.h"
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// The switches that phone and watch both have: "tiltToWake", "alwaysOnScreen" and "cardPreviews". "flip" turns the one of that "name",
/// once the phone has told of it. Reports of each whether it is on.
class Settings : public App {
public:
    explicit Settings(const std::shared_ptr<DataStore>& store) : App(store, "settings") {}

    /// The phone's items end in the name of the watch for which they are.
    void itemChanged(const std::string& address, const Item& item) override {
        for (const Switch& one : switches)
            if (!item.deleted && address.ends_with(pathOf(one) + "/" + store().node())) addresses_[one.name] = address;
    }
    bool act(const std::string& deed, const Value& details) override {
        if (deed != "flip") return false;
        for (const Switch& one : switches) {
            if (details["name"] != one.name || !addresses_.contains(one.name)) continue;
            const bool isOn = !isSwitchedOn(one);
            const Bundle item = itemOf(one);
            const auto value = item[one.field];
            value->hasValueInt() ? value->setValueInt(isOn == one.onIs) : value->setValueBoolean(isOn == one.onIs);
            store().amend(addresses_.at(one.name), item.payload());
            say(format("has %@ switched %@", one.name, isOn ? "on" : "off"));
        }
        return true;
    }
    Value report() const override {
        Dictionary all;
        for (const Switch& one : switches)
            if (addresses_.contains(one.name)) all[one.name] = isSwitchedOn(one);
        return all;
    }

private:
    struct Switch {
        const char *name, *item, *field;
        bool onIs;  // the field's value
    };
    static constexpr Switch switches[] = {{"tiltToWake", "TILT_TO_WAKE", "settings.TILT_TO_WAKE", true},
                                          {"alwaysOnScreen", "SETTINGS_SCREEN_ALWAYS_ON", "settings.DISABLE_DOZE", false},
                                          {"cardPreviews", "SETTINGS", "settings.PEEK_PRIVACY_MODE", false}};

    /// The phone makes the other two.
    void didMake() override {
        const Switch& alwaysOn = switches[1];
        store().write(pathOf(alwaysOn), Bundle().addBoolean(alwaysOn.field, alwaysOn.onIs).payload());
        addresses_[alwaysOn.name] = store().address(pathOf(alwaysOn));
    }

    static std::string pathOf(const Switch& one) { return format("settings/com.quemba.brisken.tessaline.settings.%@", one.item); }
    Bundle itemOf(const Switch& one) const {
        const std::string& address = addresses_.at(one.name);
        const auto& items = store().ownItems().contains(address) ? store().ownItems() : store().phonesItems();
        return Bundle(items.at(address).payload);
    }
    bool isSwitchedOn(const Switch& one) const {
        const auto value = itemOf(one)[one.field];
        return (value->valueBoolean() || value->valueInt()) == one.onIs;
    }

    std::map<std::string, std::string> addresses_;  // by the switch's name
};

}  // namespace dulm::watch
