/*
 * Asks the server about an account's other devices and switches reporting on them. Both requests
 * first look up the account, then go to the server on the manager's thread, and finish through a
 * call object that wraps the host's completion. The account's settings that come with either
 * answer are stored before the completion hears of the result.
 */
#include "location_reporting/manager/manager.h"

namespace dulm {

void ULRManager::requestRemoteDeviceInfoForSSOIdentity(const Identity& identity, RemoteDevicesCompletion completion) {
    const auto call = begin<RemoteDevices>(std::move(completion));
    const auto found = accountForSSOIdentity(identity, "request state");
    if (!found) return call->fail(found.error());
    const auto answered = [this, account = *found, call](const Settings& settings, const ULRServer::RemoteDevices& infos,
                                                         const NSError& error) {
        // Stored before the error is looked at, because settings can be of use even when the
        // device list is not.
        storeSettingsOnTheSide(account, settings);
        if (error)
            return call->fail(report(ULRErrorRemoteDevices, format("%@ failed to receive remote device info from server.", isa()), error));
        RemoteDevices devices;
        for (auto& info : infos) devices.push_back(ULRRemoteDevice::create(info));
        call->answer(devices, {});
    };
    onManagerThread(
        [this, account = *found, answered] { ulrServer_->requestRemoteDeviceInfoForIdentity(account, weakly(this, answered)); });
}

void ULRManager::enableLocationReporting(bool enabled, const std::shared_ptr<ULRRemoteDevice>& remoteDevice, const Identity& identity,
                                         bool userConsented, ErrorCallback completion) {
    const auto call = begin<>(std::move(completion));
    // Checked ahead of the account lookup, so a missing consent is reported even if the account
    // would not be found either.
    if (!userConsented && ULRKeychain::appMeetsKeychainConstraints())
        return call->fail(
            report(ULRErrorNotAllowed, format("%@ cannot enable Location Reporting on remote device, user has not seen consent.", isa())));
    const auto found = accountForSSOIdentity(identity, "request state");
    if (!found) return call->fail(found.error());
    const Account account = *found;
    // This device is told apart by its device ID alone. It has to be refused here, before anything
    // is sent to the server.
    if (remoteDevice->deviceInfo->deviceID() == account->deviceID())
        return call->fail(report(ULRErrorRemoteDeviceIsThisOne,
                                 format("%@ cannot update Location Reporting for current device using a remote device API.", isa())));
    const auto answered = [this, account, call](const Settings& settings, const ULRServer::RemoteDevices&, const NSError& error) {
        storeSettingsOnTheSide(account, settings);
        // An empty error tells the completion that the change succeeded.
        call->answer(error ? report(ULRErrorRemoteDevices, format("%@ failed to update Location Reporting on remote device.", isa()), error)
                           : NSError());
    };
    onManagerThread([this, enabled, remoteDevice, account, answered] {
        ulrServer_->enableReportsForRemoteDevice(enabled, remoteDevice, account, weakly(this, answered));
    });
}

/// They came with an answer that is good without them.
void ULRManager::storeSettingsOnTheSide(const Account& account, const Settings& settings) {
    // An answer may bring no settings; then what the keychain holds stays as it is.
    if (!settings) return;
    // A failure to store is reported but not passed on, so the caller's completion still gets the
    // server's own result.
    if (const auto stored = updateKeychainForIdentity(account, settings); !stored)
        report(ULRErrorEnablingReporting, format("%@ failed to update identity with refreshed settings.", isa()), stored.error());
}

}  // namespace dulm
