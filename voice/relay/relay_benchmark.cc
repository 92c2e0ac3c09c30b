/*
 * Measures how long a piece of the watch's sound takes through the relay to a simulated speech
 * service on a real socket. A session is opened before the timing starts; each round then sends
 * the same sound and waits until the service's total of samples has caught up with what was sent.
 */
#include <benchmark/benchmark.h>

#include "accounts/accounts_module.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/network_settings.h"
#include "simulator/services/speech_server.h"
#include "simulator/services/speech_service.h"
#include "simulator/watch/apps/sound.h"
#include "simulator/watch/bundle.h"
#include "voice/relay/voice_module.h"
#include "watch_link/rpc/rpc_dispatcher.h"

namespace dulm {
namespace {

// From the watch's call with so many frames of sound until the simulated service has counted them: decoding, framing, TLS and a real
// socket, and the service's own work besides. The aim is under 20 ms.
void SoundReachesTheService(benchmark::State& state) {
    RealWorld world;
    BXRServiceLocator::sharedInstance().configureWithModules({make<JEUAccountsModule>(), make<JEUVoiceModule>()});
    services::Services all;
    const CertificateAuthority authority;
    const auto server = make<services::SpeechServer>(all, authority, services::SpeechServer::Ports());
    services::SpeechServer::leadPhoneTo(server->ports());
    // The server's certificate comes from this authority, so the TLS connection depends on it
    // being trusted.
    NetworkSettings::current().trustAuthority(authority.certificate());

    const auto call = [](const Data& payload) {
        BXRRpcDispatcher::sharedInstance().handleMessageWithRequestId(1, appKeyProtoForHomeApp(), "/w6/rpc", payload);
    };
    call(watch::Bundle().add("1", 1).payload());
    // Waiting for the query here keeps the cost of connecting out of the measured times.
    if (!world.runUntil([&] { return !all.get<services::SpeechService>()->queries.empty(); })) return state.SkipWithError("no session");

    const size_t samples = size_t(state.range(0)) * watch::samplesOfAFrame;
    // Encoded once outside the loop, so the watch's side of the work isn't measured.
    const Data sound = watch::Bundle().add("1", 2).add("2", watch::SoundEncoder().encode(watch::tone(440, 0.3, samples))).payload();
    size_t sent = 0;
    std::vector<Duration> times;
    for (auto _ : state) {
        const Duration began = world.engine.now();
        call(sound);
        // The service's count runs on over the whole session, so the target has to grow as well:
        // with 256 samples a round, the third waits for 768.
        sent += samples;
        while (all.get<services::SpeechService>()->queries[0]->samples < sent) world.run(20us);
        times.push_back(world.engine.now() - began);
    }
    std::sort(times.begin(), times.end());
    state.counters["median_ms"] = seconds(times[times.size() / 2]) * 1000;
    // Of 1000 sorted times this is the one at index 990, which ten or fewer exceed.
    state.counters["99_in_100_ms"] = seconds(times[times.size() * 99 / 100]) * 1000;
    state.counters["longest_ms"] = seconds(times.back()) * 1000;
}
// The fixed number of iterations makes the percentiles of the three sizes comparable.
BENCHMARK(SoundReachesTheService)->Arg(1)->Arg(4)->Arg(32)->Iterations(1000)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace dulm
