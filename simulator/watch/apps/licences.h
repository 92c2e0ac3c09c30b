#pragma once
#include "simulator/watch/apps/app.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

/// Sends the phone the licences of the watch's own software when it is asked for them.
class Licences : public App {
public:
    explicit Licences(const std::shared_ptr<DataStore>& store) : App(store, "licences") {}

    void called(const std::string& action, const Data&) override {
        if (action != "/license/request/open_source_license") return;
        store().write("license/open_source_licence", Bundle().addAssetIndex("license", 0).payload(),
                      {{"0", Data("<h3>The watch</h3>This watch is simulated. Its software comes with the phone's.")}});
        say("sends the phone its licenses");
    }
};

}  // namespace dulm::watch
