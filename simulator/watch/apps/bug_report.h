#pragma once
#include "platform/base/format.h"
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// "send" hands the phone a bug report, of that "name" if it has one, with a screenshot, "screenshot" only the picture: the watch can't
/// send them anywhere itself. Reports how many it has "written", and how many the phone has "taken", which it shows by removing them.
class BugReport : public App {
public:
    explicit BugReport(const std::shared_ptr<DataStore>& store) : App(store, "bugreport") {}

    bool act(const std::string& deed, const Value& details) override {
        if (deed != "send" && deed != "screenshot") return false;
        Bundle fields;
        fields.addAssetIndex("watch_screenshot_asset", 0);
        const size_t number = count(false) + 1;
        std::map<std::string, Data> assets{{"0", Data(format("picture %tu of the watch's screen", number))}};
        if (deed == "send") {
            const std::string name = details["name"].isNull() ? format("bugreport-%tu", number) : details["name"].string();
            fields.add("bugreport_name", name).addAssetIndex("watch_bugreport_asset", 1);
            assets["1"] = Data(stateOfStore());
        }
        store().write(format("bugreport/%@/%tu", deed == "send" ? "bugreport" : "screenshot", number), fields.payload(), assets);
        say(deed == "send" ? "hands the phone a bug report" : "hands the phone a picture of its screen");
        return true;
    }
    Value report() const override { return Dictionary{{"written", count(false)}, {"taken", count(true)}}; }

private:
    std::string stateOfStore() const {
        std::string text = "What the watch has from the phone:\n";
        for (const auto& [address, item] : store().phonesItems()) text += format("%@, %d bytes\n", address, item.payload.size());
        return text;
    }

    size_t count(bool onlyTaken) const {
        return size_t(std::ranges::count_if(store().ownItems(), [&](const auto& one) {
            return one.first.starts_with(store().address("bugreport/")) && (one.second.deleted || !onlyTaken);
        }));
    }
};

}  // namespace dulm::watch
