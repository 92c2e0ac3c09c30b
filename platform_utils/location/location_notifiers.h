/*
 * Defines how the events of a location manager leave it. The manager talks to one notifier; one
 * implementation turns each event into a notification, the other calls listeners, whose interface
 * leaves out the old location. Ownership runs from the manager to the notifier and on to the
 * listeners, while the way back to the manager is weak, so that these classes form no ring of
 * owners.
 */
#pragma once
#include "platform/location/location_manager.h"

namespace dulm {

// Declared and not included, since location_manager.h itself includes this header.
class VRNLocationManager;

/// Gets every event of a `VRNLocationManager`, on the main thread, and passes it on to whoever cares.
class VRNLocationManagerNotifier {
public:
    virtual ~VRNLocationManagerNotifier() = default;
    // An implementation must cope with a null fromLocation: the first fix has none before it.
    virtual void vrnLocationManagerDidUpdateToLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& location,
                                                       const std::shared_ptr<CLLocation>& fromLocation) = 0;
    virtual void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError&) = 0;
    virtual void vrnLocationManagerDidStopUpdating(VRNLocationManager&) = 0;
    virtual void vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus) = 0;
    // For a notifier that has to ask the manager something. The pointer is weak because the
    // manager owns its notifier; a notifier that doesn't need it can leave this alone.
    virtual void setOwningLocationManager(std::weak_ptr<VRNLocationManager>) {}
};

// The sender is the manager; only of the last one it is a `Boxed<Number>` with the status.
inline constexpr const char* kVRNLocationManagerDidUpdateNotification = "kVRNLocationManagerDidUpdateNotification";
// Leads to the new CLLocation; the old one, under the next key, is there only together with this
// one.
inline constexpr const char* kVRNLocationManagerUpdateNewLocationKey = "kVRNLocationManagerUpdateNewLocationKey";
inline constexpr const char* kVRNLocationManagerUpdateOldLocationKey = "kVRNLocationManagerUpdateOldLocationKey";
inline constexpr const char* kVRNLocationManagerDidFailNotification = "kVRNLocationManagerDidFailNotification";
inline constexpr const char* kVRNLocationManagerFailedErrorKey = "kVRNLocationManagerFailedErrorKey";
inline constexpr const char* kVRNLocationManagerDidStopNotification = "kVRNLocationManagerDidStopNotification";
inline constexpr const char* kVRNLocationManagerDidChangeAuthorizationStatus = "kVRNLocationManagerDidChangeAuthorizationStatus";

/// Posts the notifications above.
class VRNLocationManagerNotificationCenterNotifier : public NSObject, public VRNLocationManagerNotifier {
public:
    void vrnLocationManagerDidUpdateToLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& location,
                                               const std::shared_ptr<CLLocation>& fromLocation) override;
    void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError&) override;
    void vrnLocationManagerDidStopUpdating(VRNLocationManager&) override;
    void vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus) override;
};

// The update and failure calls must be written, the other two may be left out. Since the notifier
// owns its listeners, one that owns the notifier in turn keeps both alive until it is removed.
class VRNLocationManagerListener {
public:
    virtual ~VRNLocationManagerListener() = default;
    virtual void vrnLocationManagerDidUpdateLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>&) = 0;
    virtual void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError&) = 0;
    virtual void vrnLocationManagerDidStopUpdating(VRNLocationManager&) {}
    virtual void vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus) {}
};

// Marks the errors made here. Those of the system keep their own domain, so look at the domain
// before the code: 1 is also kCLErrorDenied in kCLErrorDomain.
inline constexpr const char* kVRNLocationManagerErrorDomain = "com.quemba.VRNLocationManager";
inline constexpr int64_t kVRNLocationManagerErrorServicesOff = 1;

/// Calls listeners, and holds them until they are removed. They may come and go inside a call.
class VRNLocationManagerListenerNotifier : public NSObject, public VRNLocationManagerNotifier {
public:
    /// A new listener gets the present location at once, or an error when location services are off.
    void addListener(const std::shared_ptr<VRNLocationManagerListener>& listener);
    // Takes a plain pointer, so that a listener can pass itself. One that isn't in the list
    // changes nothing.
    void removeListener(const VRNLocationManagerListener* listener);

    void vrnLocationManagerDidUpdateToLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& location,
                                               const std::shared_ptr<CLLocation>& fromLocation) override;
    void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError&) override;
    void vrnLocationManagerDidStopUpdating(VRNLocationManager&) override;
    void vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus) override;
    void setOwningLocationManager(std::weak_ptr<VRNLocationManager> manager) override { owner_ = std::move(manager); }

private:
    bool has(const std::shared_ptr<VRNLocationManagerListener>& listener) const;
    void tellAll(const std::function<void(VRNLocationManagerListener&)>& call);

    // Read by addListener, which does without a first call when the manager is gone or was never
    // set.
    std::weak_ptr<VRNLocationManager> owner_;
    // In the order in which they were added, which is also the order of the calls; none is in it
    // twice.
    std::vector<std::shared_ptr<VRNLocationManagerListener>> listeners_;
};

}  // namespace dulm
