#pragma once
#include <memory>

#include "net/cert/crl_set.h"
#include "net/cert/ct/cert_policy_enforcer.h"
#include "net/runtime/observer_list.h"
#include "net/ssl/ssl_settings.h"

namespace net {

/// Where new connections get their TLS settings. Lives on the network thread; its holders share it.
class SSLSettingsService {
public:
    /// For whoever keeps connections that were made with the settings.
    class Observer {
    public:
        virtual ~Observer() = default;
        virtual void OnSSLConfigChanged() = 0;
    };

    SSLSettingsService() = default;
    SSLSettingsService(const SSLSettingsService&) = delete;
    virtual ~SSLSettingsService() = default;
    virtual SSLSettings GetSSLSettings() const = 0;

    void AddObserver(Observer* observer) { observers_.AddObserver(observer); }
    void RemoveObserver(Observer* observer) { observers_.RemoveObserver(observer); }

protected:
    void NotifySSLConfigChanged() {
        observers_.ForEach([](Observer& observer) { observer.OnSSLConfigChanged(); });
    }

private:
    ObserverList<Observer> observers_{ObserverList<Observer>::kExistingOnly};
};

/// The same settings for as long as it lives. Those of the application speak nothing older than TLS 1.2: a reset, which anybody on the way
/// can cause, would otherwise be enough to lower the version.
class DefaultSSLSettingsService : public SSLSettingsService {
public:
    explicit DefaultSSLSettingsService(SSLSettings settings = ModernSettings()) : settings_(std::move(settings)) {}
    SSLSettings GetSSLSettings() const override { return settings_; }

private:
    static SSLSettings ModernSettings() {
        SSLSettings settings;
        settings.min_version = kTLS12;
        return settings;
    }
    const SSLSettings settings_;
};

// What every verification in the process looks at, on any thread; null until somebody sets it.
CRLSetRef GetCRLSet();
void SetCRLSet(CRLSetRef set);
EVCertificateWhitelistRef GetEVCertificateWhitelist();
void SetEVCertificateWhitelist(EVCertificateWhitelistRef whitelist);

}  // namespace net
