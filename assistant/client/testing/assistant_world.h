/*
 * Sets up a simulated phone for tests of the assistant. The constructor binds JEUAssistant before
 * the accounts are built, then signs in, opts in and runs the simulation until the settings are
 * there.
 */
#pragma once
#include "accounts/testing/accounts_world.h"
#include "assistant/client/account_preferences.h"
#include "assistant/client/assistant.h"
#include "simulator/services/assistant_service.h"

namespace dulm {

/// A phone whose user is signed in and has opted in to the assistant, and whose settings have come.
struct AssistantWorld : AccountsWorld {
    explicit AssistantWorld(uint64_t seed = Simulation::usualSeed, Modules more = {})
        : AccountsWorld(seed, withAssistant(std::move(more))) {
        signIn()->setOptedInToVey(true);
        run();
    }

    static std::shared_ptr<JEUVeyAccountPreferences> preferences() {
        return JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    }
    auto assistantService() { return services.get<services::AssistantService>(); }
    // Looks up the sample user whoever is signed in, so it doesn't follow a switch to another
    // account.
    Value atServer(const char* what) { return assistantService()->report()[services::sampleUser().id][what]; }

private:
    struct Module : ServiceModule {
        void configure() override { bindProtocol<JEUAccountAssistant, JEUAssistant>(); }
    };
    // Static, as it runs for the base class's constructor, before this object's own part exists.
    static Modules withAssistant(Modules modules) {
        modules.push_back(make<Module>());
        return modules;
    }
};

}  // namespace dulm
