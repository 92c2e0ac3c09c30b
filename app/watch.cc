/*
 * Runs a simulated watch as a program whose radio can be switched from outside with SIGUSR1. The
 * signal handler only flips a flag; a timer on the main queue looks at it every 200 ms and does
 * the switching.
 */
#include <csignal>

#include "app/program.h"
#include "platform/bluetooth/socket_radio.h"
#include "watch_simulator/watch.h"

namespace dulm {

static std::atomic<bool> radioIsWanted = true;

int runWatch(const Options& options) {
    std::signal(SIGUSR1, [](int) { radioIsWanted = !radioIsWanted; });
    return runProgram("watch", options, [&] {
        const auto watch = make<watch::Watch>("simulated");
        Process::current().hold(watch);
        watch->onEvent = say;
        watch->onIntroduced = [once = options.once](auto&) {
            if (once) mainQueue()->after(1s, [] { endProgram(0); });
        };
        watch->start();
        mainQueue()->after(
            200ms,
            [on = true]() mutable {
                // Two signals between two looks cancel out, and the radio isn't touched.
                if (on == radioIsWanted) return;
                on = radioIsWanted;
                say(on ? "radio on" : "radio off");
                std::static_pointer_cast<SocketRadio>(BluetoothRadio::current())->setPoweredOn(on);
            },
            200ms);
    });
}

}  // namespace dulm
