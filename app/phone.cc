#include "app/program.h"
#include "foundation/logging/log_component.h"
#include "foundation/logging/logger.h"
#include "platform/system/application.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wearable_service.h"

namespace dulm {

/// Tells in plain words what becomes of the link.
struct LinkReporter : NSObject, BXRConnectionListener {
    bool once;
    explicit LinkReporter(bool once) : once(once) {}
    void onPeerConnecting() override { say("a watch opens the link"); }
    void onPeerConnected() override {
        const auto watch = BXRWearableService::sharedInstance().queueWriter()->peerConnectedInfo();
        say("connected to watch " + (watch ? watch->nodeName() : "?"));
        if (once) mainQueue()->after(1s, [] { endProgram(0); });  // the watch still has to hear of it
    }
    void onPeerDisconnected() override {
        if (!once) say("the watch is gone; waiting for it");
    }
};

int runPhone(const Options& options) {
    return runProgram("phone", options, [&] {
        BVKLogger::setSharedLogger(BVKLogger::BXRLogger());
        BXRLogComponent::loadLogToConsoleChangesFromUserDefaults();
        UIApplication::sharedApplication().finishLaunching();

        auto& service = BXRWearableService::sharedInstance();
        service.initializeIfNecessary();
        const auto reporter = make<LinkReporter>(options.once);
        Process::current().hold(reporter);
        service.addConnectionListenerForMainQueue(reporter);
        say("offering the watch service");
    });
}

}  // namespace dulm
