#include "platform/text/region.h"
#include "simulator/week/testing/life.h"

namespace dulm {

using services::Fault;

static std::shared_ptr<MemoryRadio> phonesRadio(Life& life) { return life.air->radio("phone"); }

/// Another one may be worn by now.
static void bringWatchesBack(Life& life) {
    for (const char* watch : {"watch", "other"}) life.air->setReachable(watch, true);
}

const std::vector<Life::Trouble>& Life::troubles() {
    static const std::vector<Trouble> table{
        // clang-format off
        {"the watch is out of reach", 1h,
            [](Life& life) { life.air->setReachable(life.wrist().watch->name, false); },
            [](Life& life) { bringWatchesBack(life); }},
        {"the watch is switched off", 2h,  // when it's on again, it knows only what it had written down
            [](Life& life) { life.air->setReachable(life.wrist().watch->name, false); },
            [](Life& life) {
                life.switchWatchOff(randomBelow(2));
                life.listenTo(life.switchWatchOn());
                bringWatchesBack(life);
            }},
        {"Bluetooth is off", 30min,
            [](Life& life) { phonesRadio(life)->setPoweredOn(false); },
            [](Life& life) { phonesRadio(life)->setPoweredOn(true); }},
        {"the radio loses packets", 2h,
            [](Life& life) { life.setLosesPackets(true); },
            [](Life& life) { life.setLosesPackets(false); }},
        {"there is no network", 1h,
            [](Life& life) { life.setNetworkFault(IsGone, true); },
            [](Life& life) { life.setNetworkFault(IsGone, false); }},
        {"the network leads nowhere", 1h,
            [](Life& life) { life.setNetworkFault(LeadsNowhere, true); },
            [](Life& life) { life.setNetworkFault(LeadsNowhere, false); }},
        {"the network wants its terms accepted", 1h,
            [](Life& life) { life.setNetworkFault(WantsTermsAccepted, true); },
            [](Life& life) { life.setNetworkFault(WantsTermsAccepted, false); }},
        {"the services misbehave", 2h,
            [](Life& life) { life.services.setFaultsInHundred(30); },
            [](Life& life) { life.services.setFaultsInHundred(0); }},
        {"the services are silent", 1h,
            [](Life& life) { life.services.setFaultsInHundred(100, Fault::Ignore); },
            [](Life& life) { life.services.setFaultsInHundred(0, Fault::Ignore); }},
        {"the services talk nonsense", 1h,
            [](Life& life) { life.services.setFaultsInHundred(50, Fault::Mislead); },
            [](Life& life) {
                life.services.setFaultsInHundred(0, Fault::Mislead);
                life.lastNonsense = life.engine.now();
                // Nothing tells the phone that its last answer was a lie: who sees strange appointments opens it once more.
                mainQueue()->async([] {
                    UIApplication::sharedApplication().enterBackground();
                    UIApplication::sharedApplication().enterForeground();
                });
            }},
        {"the clock is days wrong", 2h,
            [](Life& life) { life.setClockWrongBy(86400.0 * (int(randomBelow(60)) - 30)); },
            [](Life& life) { life.setClockWrongBy(0); }},
        {"all tokens expire", 0s, [](Life& life) { life.accountsService()->expireAccessTokens(); }, {}},
        {"the disk is full", 30min,
            [](Life& life) { life.setDiskIsFull(true); },
            [](Life& life) { life.setDiskIsFull(false); }},
        {"the phone is about to die", 0s, [](Life& life) { life.killAtWrite(int(1 + randomBelow(100))); }, {}},
        {"the phone dies at any moment", 0s, [](Life& life) { life.killAtWrite(int(1 + randomBelow(100)), 1 + randomBelow(2000)); }, {}},
        {"the phone sleeps", 0s, [](Life& life) { life.engine.deviceSleeps(1h * (1 + randomBelow(10))); }, {}},
        {"the user travels", 0s,  // there, on, or back home
            [](Life& life) {
                const std::string zones[] = {"Asia/Tokyo", "America/New_York", life.zoneAtHome, life.zoneAtHome};
                currentRegion() = Region{.timeZone = zones[life.oneOf(std::size(zones))]};
            }, {}},
        {"somebody else takes the phone", 0s, [](Life& life) { life.passPhoneOn(); }, {}},
        {"memory is short", 0s, [](Life&) { UIApplication::sharedApplication().receiveMemoryWarning(); }, {}},
        // clang-format on
    };
    return table;
}

}  // namespace dulm
