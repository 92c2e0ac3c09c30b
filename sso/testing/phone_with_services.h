#pragma once
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "simulator/person/signing_in.h"
#include "simulator/services/accounts_service.h"
#include "simulator/services/testing/reach.h"
#include "sso/oauth2/testing/listening.h"

namespace dulm {

/// A phone that reaches the simulated services, and can be ended and launched again while they, its files and the clock go on. Nothing that
/// was made in one launch may be kept for the next.
struct PhoneWithServices : Witness {
    explicit PhoneWithServices(uint64_t seed = Simulation::usualSeed) : Witness(seed), engine(seed) { launchProcess(); }
    virtual ~PhoneWithServices() = default;

    void launchProcess() {
        phone.emplace(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        network = &services::reach(services);
    }
    void run() { run(5s); }
    virtual void run(Duration duration) { phone->run(duration); }
    auto accountsService() { return services.get<services::AccountsService>(); }
    int64_t count(const char* what) { return accountsService()->report()[what].int64(); }

    /// All the way through the page. Null when that has failed.
    SSOIdentity::Ref signIn(SSOService& service, const services::User& user) {
        const Heard<SSOIdentity::Ref> signedIn;
        service.signInWithUIDelegate(make<PersonSigningIn>(user.email), signedIn);
        phone->run(1h, [&] { return signedIn.calls() > 0; });
        return signedIn.code() == 0 ? signedIn.value() : nullptr;
    }

    std::vector<ServerRequest> requestsFor(const std::string& partOfURL) {
        std::vector<ServerRequest> found;
        for (auto& one : network->heard())
            if (one.url.find(partOfURL) != std::string::npos) found.push_back(one.request);
        return found;
    }

    Simulation engine;
    TemporaryFolder home;
    services::Services services;
    std::optional<Process> phone;
    ScriptedServer* network = nullptr;
};

}  // namespace dulm
