#pragma once
#include "foundation/config/service_locator.h"
#include "location_reporting/manager/manager_protocol.h"

namespace dulm {

/// A location-reporting library whose server is a script: it answers after two seconds what stands here, and carries out what it is told.
struct ScriptedReporting : ServiceModule, ULRManagerProtocol {
    int64_t reportingState = 30, historyState = 30;
    NSError error;    // comes with every answer
    int changes = 0;  // that it was told

    static std::shared_ptr<ScriptedReporting> with(int64_t historyState, int64_t reportingState) {
        auto library = make<ScriptedReporting>();
        library->historyState = historyState;
        library->reportingState = reportingState;
        return library;
    }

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
    void requestRemoteDeviceInfoForSSOIdentity(const Identity&, RemoteDevicesCompletion done) override {
        mainQueue()->async([done] { done({}, {}); });  // it knows them by heart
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
