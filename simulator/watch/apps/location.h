#pragma once
#include "platform/base/format.h"
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// "ask" finds out whether the phone can tell where it is, and then requests that until "stop": again at each connection, since a phone
/// forgets it when it is paired anew. Reports the "fixes" that have come, each with "latitude", "longitude", "accuracy" and "milliseconds".
class Location : public App {
public:
    explicit Location(const std::shared_ptr<DataStore>& store) : App(store, "location") {}

    bool act(const std::string& deed, const Value&) override {
        if (deed == "ask") {
            say("asks for the phone's place, which a phone tells only once its user has opted in to the assistant");
            findOut();
        } else if (deed == "stop") {
            request({});
        } else {
            return false;
        }
        isAsking_ = deed == "ask";
        return true;
    }
    void connected() override {
        if (isAsking_) findOut();
    }
    void called(const std::string& action, const Data& payload) override {
        if (action == path("CAPABILITY") && Bundle(payload)["CAPABILITY_LOCATION"]->valueBoolean())
            request({Bundle().add("INTERVAL_MS", int64_t(20'000))});
        if (action == path("LOCATIONS"))
            for (const Bundle& fix : Bundle(payload).list("LOCATION_LIST")) take(fix);
    }
    Value report() const override { return Dictionary{{"fixes", fixes_}}; }

private:
    static std::string path(const char* name) { return std::string("com/quemba/brisken/location/fused/wearable/") + name; }
    void findOut() { store().call(path("CAPABILITY_QUERY"), {}); }
    void request(const std::vector<Bundle>& all) { store().call(path("LOCATION_REQUESTS"), Bundle().add("REQUEST_LIST", all).payload()); }
    void take(const Bundle& fix) {
        const double latitude = fix["LATITUDE"]->valueDouble();
        const double longitude = fix["LONGITUDE"]->valueDouble();
        fixes_.push_back(Dictionary{{"latitude", latitude},
                                    {"longitude", longitude},
                                    {"accuracy", fix["ACCURACY"]->valueFloat()},
                                    {"milliseconds", fix["TIME_NS"]->valueLong()}});
        say(format("the phone is at %.5f, %.5f", latitude, longitude));
    }

    bool isAsking_ = false;
    Array fixes_;
};

}  // namespace dulm::watch
