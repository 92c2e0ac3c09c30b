#pragma once
#include "simulator/watch/apps/app.h"

namespace dulm::watch {

/// Shows the events and the people that the phone has sent. Reports the "events" by their titles and the "people" by their names.
/// "open" has the phone open an address.
class Organiser : public App {
public:
    explicit Organiser(std::shared_ptr<DataStore> store) : App(std::move(store), "organiser") {}

    void itemChanged(const std::string& address, const Item& item) override;
    bool act(const std::string& deed, const Value& details) override;
    Value report() const override;

private:
    std::map<std::string, std::string> events_, people_;  // by the item's address
};

}  // namespace dulm::watch
