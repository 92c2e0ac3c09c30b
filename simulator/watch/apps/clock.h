#pragma once
#include "platform/base/format.h"
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// The watch's time, which it gets from the phone. "stop" loses an hour. Reports how many seconds it is "late", and the "zone".
class Clock : public App {
public:
    explicit Clock(const std::shared_ptr<DataStore>& store) : App(store, "clock") {}

    bool act(const std::string& deed, const Value&) override {
        if (deed == "stop") late_ += 3600;
        return deed == "stop";
    }
    void called(const std::string& action, const Data& payload) override {
        if (action != path) return;
        const Bundle told(payload);
        const double now = Date::now().since1970();
        if (told["settings.COMMAND"]->valueInt() == WhatTimeIsIt) {
            say("the phone asks for the watch's time");
            return store().call(
                path,
                Bundle().add("settings.COMMAND", ThisIsTheWatchsTime).add("settings.HOME_TIME", int64_t((now - late_) * 1000)).payload());
        }
        if (told["settings.COMMAND"]->valueInt() != ThisIsThePhonesTime) return;
        late_ = now - double(told["settings.COMPANION_TIME"]->valueLong()) / 1000;
        zone_ = told["settings.TIME_ZONE"]->valueString();
        say("the phone says what time it is");
    }
    Value report() const override { return Dictionary{{"late", late_}, {"zone", zone_}}; }

private:
    enum Command : int32_t { WhatTimeIsIt = 0, ThisIsTheWatchsTime = 1, ThisIsThePhonesTime = 2 };
    static constexpr const char* path = "/settings/rpc";

    double late_ = 0;
    std::string zone_;
};

}  // namespace dulm::watch
