#pragma once
#include "location_reporting/manager/manager.h"
#include "location_reporting/testing/shared_keychain.h"
#include "platform/location/location_service.h"
#include "platform/system/bundle.h"
#include "simulator/services/location_service.h"
#include "sso/testing/sso_world.h"

namespace dulm {

/// Makes the running process one of the maker's applications, with all that the location library wants of it.
inline void becomeHostOfLocationLibrary(const std::string& scheme) {
    NSBundle::mainBundle().backgroundModes = {"location"};
    NSBundle::mainBundle().declarations = {{"CFBundleURLTypes", Array{Dictionary{{"CFBundleURLSchemes", Array{scheme}}}}},
                                           {"NSLocationAlwaysUsageDescription", "So that you find your way back."}};
    auto& environment = ULREnvironment::environment();
    environment.queryableURLSchemes = environment.requiredURLSchemes;
    ULRKeychainAccess::joinSharedAccessGroup();
    LocationService::current().setAuthorization(kCLAuthorizationStatusAuthorizedAlways);
    UIApplication::sharedApplication().finishLaunching();
}

/// A phone with a running location library, and two accounts that are signed in.
struct ManagerWorld : SSOWorld {
    using Identity = SSOIdentity::Ref;
    explicit ManagerWorld(uint64_t seed = Simulation::usualSeed) : SSOWorld(seed) {
        first = signIn(services::sampleUser());
        second = signIn(services::secondUser());
        launchManager();
    }
    ~ManagerWorld() { manager = nullptr; }

    void launchManager() {
        becomeHostOfLocationLibrary("dulmappulr");
        manager = ULRManager::create("dulmappulr", service);
    }
    auto locations() { return services.get<services::LocationService>(); }
    size_t arrived(const services::User& user = services::sampleUser()) { return locations()->locationsOf(user).size(); }

    /// Far enough to be worth a report.
    void walk(int kilometers = 1) {
        for (int i = 0; i < kilometers; ++i) {
            LocationService::current().moveTo({47.3 + 0.01 * ++kilometersWalked, 8.5});
            run(11min);
        }
    }

    std::shared_ptr<ULRManager> manager;
    Identity first, second;
    int kilometersWalked = 0;
};

}  // namespace dulm
