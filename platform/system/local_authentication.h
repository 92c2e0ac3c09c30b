#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What the phone has for recognising its owner; a test or a user may say otherwise. May be used on any thread.
struct Biometrics : NSObject {
    static Biometrics& current() { return shared<Biometrics>(); }
    std::atomic<bool> systemOffersContexts = true;
    std::atomic<bool> hasFingerprint = false;
};

enum LAPolicy { LAPolicyDeviceOwnerAuthenticationWithBiometrics = 1 };

/// Asks whether the phone's owner could be recognised.
class LAContext : public NSObject {
public:
    static bool isAvailable() { return Biometrics::current().systemOffersContexts; }
    bool canEvaluatePolicy(LAPolicy) const { return Biometrics::current().hasFingerprint; }
};

}  // namespace dulm
