#include <csignal>

#include "platform/bluetooth/socket_radio.h"
#include "simulator/command/page_server.h"
#include "simulator/command/program.h"
#include "simulator/watch/internet.h"
#include "simulator/watch/pairing.h"

namespace dulm {

static std::atomic<bool> radioIsWanted = true;

int runWatch(const Options& options) {
    std::signal(SIGUSR1, [](int) { radioIsWanted = !radioIsWanted; });
    return runProgram("watch", options, [&] {
        const auto watch = make<watch::Watch>("simulated");
        const auto store = make<watch::DataStore>(watch);
        const auto internet = make<watch::Internet>(store);
        const auto pairing = make<watch::Pairing>(watch, randomBytes(2));
        const auto server = make<PageServer>("Hello, watch!");
        for (auto& one : std::vector<std::shared_ptr<NSObject>>{watch, store, internet, pairing, server}) Process::current().hold(one);
        watch->onEvent = store->onEvent = say;
        pairing->onPaired = [] { say("the phone has confirmed the pairing"); };
        watch->onIntroduced = [before = watch->onIntroduced, internet, port = server->port(), once = options.once](auto& phone) {
            before(phone);
            internet->fetch("localhost", port, "/", [once](const std::string& page) {
                const bool whole = page.ends_with("\r\n\r\nHello, watch!");
                say(whole ? "fetched a page through the phone: " + page.substr(page.rfind('\n') + 1) : "no page came through the phone");
                if (once) endProgram(whole ? 0 : 1);
            });
        };
        watch->start();
        mainQueue()->after(
            200ms,
            [on = true]() mutable {
                if (on == radioIsWanted) return;
                on = radioIsWanted;
                say(on ? "radio on" : "radio off");
                std::static_pointer_cast<SocketRadio>(BluetoothRadio::current())->setPoweredOn(on);
            },
            200ms);
    });
}

}  // namespace dulm
