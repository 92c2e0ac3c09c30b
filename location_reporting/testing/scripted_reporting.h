#pragma once
#include "foundation/config/service_locator.h"
#include "location_reporting/manager/manager_protocol.h"
#include "platform/system/notification_center.h"

namespace dulm {

/// A location-reporting library whose server is a script: it answers after two seconds what stands here, and carries out what it is told.
struct ScriptedReporting : ServiceModule, ULRManagerProtocol {
    int64_t reportingState = 30, historyState = 30;
    NSError error;                   // comes with every answer
    int changes = 0, questions = 0;  // that it was told, and asked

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
    void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity& identity, bool, ErrorCallback done) override {
        change(historyState, 50, identity, nullptr);
        change(reportingState, 50, identity, done);
    }
    void enableLocationHistoryForSSOIdentity(const Identity& identity, bool, ErrorCallback done) override {
        change(historyState, 50, identity, done);
    }
    void disableLocationHistoryForSSOIdentity(const Identity& identity, ErrorCallback done) override {
        change(historyState, 30, identity, done);
    }
    void enableLocationReportingForSSOIdentity(const Identity& identity, bool, ErrorCallback done) override {
        change(reportingState, 50, identity, done);
    }
    void disableLocationReportingForSSOIdentity(const Identity& identity, ErrorCallback done) override {
        change(reportingState, 30, identity, done);
    }
    Result<int32_t> currentDeviceIDForSSOIdentity(const Identity&) override { return 1; }
    void requestReportingStateForSSOIdentity(const Identity& identity, StateCompletion done) override {
        ++questions;
        later([this, identity, done] {
            announce(identity);
            done(reportingState, historyState, error);
        });
    }
    void requestRemoteDeviceInfoForSSOIdentity(const Identity&, RemoteDevicesCompletion done) override {
        mainQueue()->async([done] { done({}, {}); });  // it knows them by heart
    }

private:
    void change(int64_t& state, int64_t to, const Identity& identity, const ErrorCallback& done) {
        ++changes;
        later([this, &state, to, identity, done] {
            if (!error) state = to;
            announce(identity);
            if (done) done(error);
        });
    }
    void announce(const Identity& identity) {
        if (error || reportingState == 0 || historyState == 0) return;
        const Dictionary settings{{ULRManagerUserIDKey, identity->userID()},
                                  {ULRManagerReportingKey, reportingState >= 40},
                                  {ULRManagerHistoryKey, historyState >= 40}};
        NSNotificationCenter::defaultCenter().post(ULRManagerServerSettingsDidChangeNotification, strong(this), settings);
    }
    void later(Job job) { mainQueue()->after(2s, weakly(this, std::move(job))); }
};

}  // namespace dulm
