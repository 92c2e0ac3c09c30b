#pragma once
#include "platform/location/location_manager.h"

namespace dulm {

// For a host application that wants to leave the use of location in the background to this library. A restricted manager refuses to start
// its updates in the background, and its delegate hears of that later; what was started in the foreground pauses while the user is away.
// For any thread; updates resume on the thread that started them, while that turns its loop.

/// One manager that is restricted.
class ULRRestrictedLocationManager : public CLLocationManager {
public:
    void startUpdatingLocation() override;
    void stopUpdatingLocation() override;
};

void ulr_restrictAllLocationManagers();                                  // also those that exist already; there is no way back
void ulr_startUpdatingLocationUnrestricted(CLLocationManager& manager);  // exempt until the next stop
void ulr_setPausedLocationManagersCallStackLogging(bool logs);           // the log then tells who had started what is paused

}  // namespace dulm
