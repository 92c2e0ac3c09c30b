#pragma once
#include "foundation/config/hosts.h"
#include "sso/keychain.h"
#include "sso/testing/phone_with_services.h"

namespace dulm {

/// A phone with the sign-in library alone.
struct SSOWorld : PhoneWithServices {
    explicit SSOWorld(uint64_t seed = Simulation::usualSeed) : PhoneWithServices(seed) { start(); }
    void start() {
        SSOKeychain::joinSharedAccessGroup();
        service = anotherService();
    }
    /// After `phone->end()` or `phone->kill()`.
    void launchAgain() {
        service = nullptr;
        phone.reset();
        launchProcess();
        start();
    }
    void relaunch() {
        service = nullptr;
        phone->end();
        launchAgain();
    }
    static std::shared_ptr<SSOService> anotherService() { return make<SSOService>(make<SSOConfiguration>("12-app.apps.test")); }

    SSOIdentityPrivate::Ref signIn(const services::User& user = services::sampleUser()) {
        return SSOIdentityPrivate::of(PhoneWithServices::signIn(*service, user));
    }
    /// In place of the service that lives at that path.
    void answer(const std::string& path, const std::string& json, int status = 200) {
        network->on(hosts::https(hosts::apis, path), [=](auto&) { return services::textAnswer(status, json, "application/json"); });
    }

    std::shared_ptr<SSOService> service;
};

}  // namespace dulm
