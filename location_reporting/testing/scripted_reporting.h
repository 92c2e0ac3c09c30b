#pragma once
#include "location_reporting/manager/manager_protocol.h"
#include "foundation/config/service_locator.h"

namespace dulm {

/// A location-reporting library whose server is a script: it answers after two seconds what stands here, and carries out what it is told.
struct ScriptedReporting : ServiceModule, ULRManagerProtocol {
    int64_t reportingState = 30, historyState = 30;
    NSError error;    // comes with every answer
    int changes = 0;  // that it was told

    void configure() override {
        bindProvider<ULRManagerProtocol>([this] { return strong(this); });
    }
    Result<> setReportableSSOIdentities(const std::vector<Identity>&) override { return {}; }
    void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity&, bool, ErrorCallback) override {}
    void enableLocationHistoryForSSOIdentity(const Identity&, bool, ErrorCallback done) override { change(historyState, 50, done); }
    void disableLocationHistoryForSSOIdentity(const Identity&, ErrorCallback done) override { change(historyState, 30, done); }
    void enableLocationReportingForSSOIdentity(const Identity&, bool, ErrorCallback done) override { change(reportingState, 50, done); }
    void disableLocationReportingForSSOIdentity(const Identity&, ErrorCallback done) override { change(reportingState, 30, done); }
    void requestReportingStateForSSOIdentity(const Identity&, StateCompletion done) override {
        later([this, done] { done(reportingState, historyState, error); });
    }

private:
    void change(int64_t& state, int64_t to, const ErrorCallback& done) {
        ++changes;
        later([this, &state, to, done] {
            if (!error) state = to;
            done(error);
        });
    }
    void later(Job job) { mainQueue()->after(2s, weakly(this, std::move(job))); }
};

}  // namespace dulm
