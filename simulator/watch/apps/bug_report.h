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
        std::map<std::string, Data> assets{{"0", Data(format("picture %d of the watch's screen", ++written_))}};
        if (deed == "send") {
            const std::string name = details["name"].isNull() ? format("bugreport-%d", written_) : details["name"].string();
            fields.add("bugreport_name", name).addAssetIndex("watch_bugreport_asset", 1);
            assets["1"] = Data(stateOfStore());
        }
        store().write(format("bugreport/%@/%d", deed == "send" ? "bugreport" : "screenshot", written_), fields.payload(), assets);
        say(deed == "send" ? "hands the phone a bug report" : "hands the phone a picture of its screen");
        return true;
    }
    void itemChanged(const std::string& address, const Item& item) override {
        if (item.deleted && address.starts_with(store().address("bugreport/"))) ++taken_;
    }
    Value report() const override { return Dictionary{{"written", written_}, {"taken", taken_}}; }

private:
    std::string stateOfStore() const {
        std::string text = "What the watch has from the phone:\n";
        for (const auto& [address, item] : store().phonesItems()) text += format("%@, %d bytes\n", address, item.payload.size());
        return text;
    }

    int written_ = 0, taken_ = 0;
};

}  // namespace dulm::watch
