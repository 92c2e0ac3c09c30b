#pragma once
#include "accounts/testing/accounts_world.h"

namespace dulm {

/// Stands in for the features and screens above the accounts, and writes down what it is asked.
class RecordedNeighbours : public NSObject,
                           public JEUAccountAssistant,
                           public JEUVeyAccountPreferencesProtocol,
                           public JEUReminderManagerProtocol,
                           public JEUAccountSearch,
                           public JEUAccountWebViews,
                           public JEUAccountDialogs {
public:
    using CheckCompletion = ResultCallback<std::shared_ptr<JEUSearchDomainCheckResponse>>;

    std::shared_ptr<ServiceModule> module() { return make<Module>(strong(this)); }
    std::vector<std::string> take() { return std::exchange(asked_, {}); }

    std::vector<CheckCompletion> checks;  // for the test to answer
    Confirmation shown;

    std::shared_ptr<JEUVeyAccountPreferencesProtocol> makeVeyPreferences(const std::shared_ptr<JEUAccount>&) override {
        return strong(this);
    }
    std::shared_ptr<JEUReminderManagerProtocol> makeReminderManager() override { return strong(this); }
    std::shared_ptr<NSObject> makeGeofenceManager() override { return make<NSObject>(); }
    std::shared_ptr<NSObject> makeNotificationManager(const std::shared_ptr<NSObject>&) override { return make<NSObject>(); }
    std::shared_ptr<NSObject> parsePlaceSuggestion(const Data& data) override { return data.empty() ? nullptr : make<Boxed<Data>>(data); }
    void fetchSettings() override { asked_.push_back("fetch settings"); }
    void saveAccountConfigurationIfNeeded() override { asked_.push_back("save settings"); }
    void setAutoRefreshEnabled(bool) override { asked_.push_back("refresh reminders"); }
    void setEnabled(bool enabled) override { asked_.push_back(enabled ? "reminders on" : "reminders off"); }

    std::shared_ptr<NSObject> makeActionsManager() override { return make<NSObject>(); }
    std::string quembaSearchBaseURLString() override { return hosts::https(hosts::search, "/"); }
    std::string quembaSearchHost() override { return hosts::search; }
    void fetchSearchDomainCheckWithHost(const std::string&, CheckCompletion completion) override {
        checks.push_back(std::move(completion));
    }

    void signInToIdentity(const SSOIdentity::Ref& identity) override { asked_.push_back(identity ? "web sign-in" : "no web sign-in"); }
    void deleteLocalStorage() override { asked_.push_back("delete local storage"); }
    void show(Confirmation confirmation) override { shown = std::move(confirmation); }

private:
    struct Module : ServiceModule {
        explicit Module(std::shared_ptr<RecordedNeighbours> neighbours) : neighbours(std::move(neighbours)) {}
        void configure() override {
            bindObject<JEUAccountAssistant>(neighbours);
            bindObject<JEUAccountSearch>(neighbours);
            bindObject<JEUAccountWebViews>(neighbours);
            bindObject<JEUAccountDialogs>(neighbours);
        }
        const std::shared_ptr<RecordedNeighbours> neighbours;
    };

    std::vector<std::string> asked_;
};

struct WorldWithNeighbours : AccountsWorld {
    explicit WorldWithNeighbours(const std::shared_ptr<RecordedNeighbours>& recorded = make<RecordedNeighbours>())
        : AccountsWorld(Simulation::usualSeed, {recorded->module()}), neighbours(recorded) {}
    ~WorldWithNeighbours() { neighbours->checks.clear(); }  // they hold what belongs to the phone
    const std::shared_ptr<RecordedNeighbours> neighbours;
};

}  // namespace dulm
