#include "platform/text/region.h"
#include "simulator/week/testing/life.h"

namespace dulm {

static std::shared_ptr<MemoryRadio> phonesRadio(Life& life) { return life.air->radio("phone"); }

const std::vector<Life::Trouble>& Life::troubles() {
    static const std::vector<Trouble> table{
        // clang-format off
        {"the watch is out of reach", 1h,
            [](Life& life) { life.air->setReachable("watch", false); },
            [](Life& life) { life.air->setReachable("watch", true); }},
        {"Bluetooth is off", 30min,
            [](Life& life) { phonesRadio(life)->setPoweredOn(false); },
            [](Life& life) { phonesRadio(life)->setPoweredOn(true); }},
        {"the radio loses packets", 2h,
            [](Life& life) { life.setLosesPackets(true); },
            [](Life& life) { life.setLosesPackets(false); }},
        {"there is no network", 1h,
            [](Life& life) { life.setOnline(false); },
            [](Life& life) { life.setOnline(true); }},
        {"the services misbehave", 2h,
            [](Life& life) { life.services.setFaultsInHundred(30); },
            [](Life& life) { life.services.setFaultsInHundred(0); }},
        {"all tokens expire", 0s, [](Life& life) { life.accountsService()->expireAccessTokens(); }, {}},
        {"the disk is full", 30min,
            [](Life& life) { life.setDiskIsFull(true); },
            [](Life& life) { life.setDiskIsFull(false); }},
        {"the phone is about to die", 0s, [](Life& life) { life.killAtWrite(int(1 + randomBelow(100))); }, {}},
        {"the phone sleeps", 0s, [](Life& life) { life.engine.deviceSleeps(1h * (1 + randomBelow(10))); }, {}},
        {"the user travels", 0s, [](Life&) { currentRegion() = Region{.timeZone = randomBelow(2) ? "Asia/Tokyo" : "America/New_York"}; }, {}},
        {"memory is short", 0s, [](Life&) { UIApplication::sharedApplication().receiveMemoryWarning(); }, {}},
        // clang-format on
    };
    return table;
}

}  // namespace dulm
