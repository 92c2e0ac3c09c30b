#pragma once
#include "phone_sources/notifications_controller.h"
#include "simulator/services/testing/speech_nearby.h"
#include "simulator/watch/apps/sound.h"
#include "simulator/watch/bundle.h"
#include "voice/relay/voice_module.h"
#include "voice/search/testing/search_world.h"
#include "watch_link/testing/phone_world.h"

namespace dulm {

/// A phone with accounts that reaches the speech service. The test is its watch: it makes calls, and finds the phone's in the outbox.
struct RelayWorld : AccountsWorld {
    using Bundle = watch::Bundle;

    // The watch's side of voice_protocol.h, in numbers of its own.
    enum Command : int32_t {
        Dictate = 1,
        Sound = 2,
        EndOfSound = 3,
        Cancel = 4,
        Search = 9,
        Disconnect = 12,
        Execute = 15,
        StartTimeline = 16,
        EndTimeline = 17,
        OpenQuery = 18,
        DumpTimeline = 27,
    };
    static constexpr const char *kindField = "1", *soundField = "2", *resultsField = "6", *timelineField = "8", *actionField = "10",
                                *queryField = "13", *nameField = "14", *versionField = "16";

    struct Notifying : ServiceModule {
        void configure() override { bindObject<BXRNotificationsController>(strong(&BXEQuembaNotificationsController::sharedController())); }
    };

    explicit RelayWorld(uint64_t seed = Simulation::usualSeed) : AccountsWorld(seed, {make<JEUVoiceModule>(), make<Notifying>()}) {
        struct Sky : NSObject {
            const std::shared_ptr<MemoryAir> air = make<MemoryAir>();  // outlives all that has a radio
        };
        BluetoothRadio::setCurrent(shared<Sky>().air->radio("phone-radio"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
        calls().rpcTransport()->setMessageWriter(outbox);
    }

    static BXRRpcService& calls() { return *BXRWearableService::sharedInstance().rpcService(); }
    static void call(const std::string& action, const Data& payload) {
        calls().handleMessageWithRequestId(1, appKeyProto("com.example.asker", "ab"), action, payload);
    }
    static void command(int32_t number, Bundle fields = {}) {
        call("/w6/rpc", fields.add(kindField, number).add(nameField, std::string("q")).payload());
    }
    /// A quarter of a second, which the simulated service takes for a word.
    static void hum(double hertz = 440) {
        command(Sound, Bundle().add(soundField, watch::SoundEncoder().encode(watch::tone(hertz, 0.3, 2048))));
    }
    static size_t backgroundTasks() { return UIApplication::sharedApplication().backgroundTasks(); }

    std::vector<Outbox::Sent> take() { return outbox->take(); }

    services::SpeechNearby speech{services};
    const std::shared_ptr<Outbox> outbox = make<Outbox>();
};

}  // namespace dulm
