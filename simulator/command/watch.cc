// The simulated watch as a program. Its wearer is played by keys, and by the tour, which asks over HTTP: "/browser" for an app's report,
// "/browser/fetch" for a deed before it.

#include "platform/base/text.h"
#include "platform/bluetooth/socket_radio.h"
#include "platform/sockets/machine_network.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/storage/user_defaults.h"
#include "platform/url/server/http_server.h"
#include "simulator/command/program.h"
#include "simulator/watch/apps/apps.h"
#include "simulator/watch/pairing.h"

namespace dulm {

constexpr size_t radiosBytesPerSecond = 60'000;

/// The same as last time: a phone that is choosing would list it twice.
static std::string idOfThisWatch() {
    NSUserDefaults& memory = NSUserDefaults::standardUserDefaults();
    if (const Value kept = memory.objectForKey("id"); kept.getIf<Data>()) return kept.getIf<Data>()->string();
    const std::string id = randomBytes(2);
    memory.setObject(Data(id), "id");
    memory.synchronize();
    return id;
}

struct RunningWatch : NSObject {
    const std::shared_ptr<watch::Watch> watch = make<watch::Watch>("simulated");
    const std::shared_ptr<watch::DataStore> store =
        make<watch::DataStore>(watch, NSFileManager::defaultManager().applicationSupportFolder());
    const std::shared_ptr<watch::Pairing> pairing = make<watch::Pairing>(watch, idOfThisWatch());
    std::shared_ptr<watch::Apps> apps;
    std::optional<HTTPServer> wrist;
    bool radioIsOn = true;

    void playWearerOverHTTP() {
        const auto ask = [this](const ServerRequest& request) {
            ServerAnswer answered;
            watch->queue->sync([&] { answered = answer(request); });
            return answered;
        };
        wrist.emplace(ask, HTTPServer::Options{.port = wearersPort, .network = make<OwnNetwork>()});
    }

    ServerAnswer answer(const ServerRequest& request) const {
        const auto words = split(request.target, "/");
        watch::App* const app = words.size() > 1 ? apps->named(words[1]) : nullptr;
        if (!app) return {.status = 404};
        if (words.size() > 2 && !app->act(words[2], valueFromJsonData(Data(request.body)).valueOr(Value()))) return {.status = 404};
        return {.body = jsonFromValue(app->report()).valueOr("")};
    }

    void press(char key) {
        if (key == 'r') return switchRadio();
        for (const auto& known : watch::wearersKeys())
            if (known.key == key) watch->queue->async([this, known] { act(known); });
    }

    void act(const watch::WearersKey& known) const {
        if (!watch->isIntroduced()) say("has no phone at the moment");
        apps->named(known.app)->act(known.deed, Value());
    }

    void switchRadio() {
        radioIsOn = !radioIsOn;
        say(radioIsOn ? "radio on" : "radio off");
        std::static_pointer_cast<SocketRadio>(BluetoothRadio::current())->setPoweredOn(radioIsOn);
        if (radioIsOn) watch->queue->async([this] { pairing->show(); });
    }
};

int runWatch(const Options& options) {
    return runProgram("watch", options, [&options] {
        if (!occupyHome()) return endProgram(1);
        auto& running = shared<RunningWatch>();
        running.watch->bytesPerSecond = radiosBytesPerSecond;
        running.watch->onEvent = running.store->onEvent = say;
        running.store->onTraffic = [](const std::string& what) { note("the watch: " + what); };
        running.pairing->onPaired = [] { say("the phone has confirmed the pairing"); };
        say(watchIsListedAs + running.pairing->name());
        running.apps = make<watch::Apps>(running.watch, running.store);  // they tell what the watch remembers
        if (options.once) running.playWearerOverHTTP();
        whenKeyIsPressed([&running](char key) { running.press(key); });
        running.watch->start();
    });
}

}  // namespace dulm
