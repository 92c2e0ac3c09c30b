/*
 * Spreads a location manager's events in two ways: as notifications for whoever observes the
 * center, or as direct calls to a list of listeners. The listener side goes through a copy of its
 * list, because a listener may add or remove others, or let go of the notifier, while it is being
 * called. It also knows its manager, weakly, to serve a listener that joins late.
 */
#include "platform_utils/location/location_notifiers.h"

#include "platform/system/notification_center.h"
#include "platform_utils/location/location_manager.h"

namespace dulm {

// By notification

using CenterNotifier = VRNLocationManagerNotificationCenterNotifier;

void CenterNotifier::vrnLocationManagerDidUpdateToLocation(VRNLocationManager& manager, const std::shared_ptr<CLLocation>& location,
                                                           const std::shared_ptr<CLLocation>& fromLocation) {
    // Without a location the notification still goes out, but with no keys; the old location is in
    // it only beside a new one.
    Dictionary userInfo;
    if (location) userInfo.emplace(kVRNLocationManagerUpdateNewLocationKey, location);
    if (location && fromLocation) userInfo.emplace(kVRNLocationManagerUpdateOldLocationKey, fromLocation);
    NSNotificationCenter::defaultCenter().post(kVRNLocationManagerDidUpdateNotification, strong(&manager), userInfo);
}

void CenterNotifier::vrnLocationManagerDidFailWithError(VRNLocationManager& manager, const NSError& error) {
    NSNotificationCenter::defaultCenter().post(kVRNLocationManagerDidFailNotification, strong(&manager),
                                               {{kVRNLocationManagerFailedErrorKey, error}});
}

void CenterNotifier::vrnLocationManagerDidStopUpdating(VRNLocationManager& manager) {
    NSNotificationCenter::defaultCenter().post(kVRNLocationManagerDidStopNotification, strong(&manager));
}

void CenterNotifier::vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus status) {
    // The status takes the sender's place, so an observer that registers for the manager as sender
    // doesn't get this one.
    NSNotificationCenter::defaultCenter().post(kVRNLocationManagerDidChangeAuthorizationStatus, make<Boxed<Number>>(int32_t(status)));
}

// To listeners

using ListenerNotifier = VRNLocationManagerListenerNotifier;

bool ListenerNotifier::has(const std::shared_ptr<VRNLocationManagerListener>& listener) const {
    return std::find(listeners_.begin(), listeners_.end(), listener) != listeners_.end();
}

void ListenerNotifier::addListener(const std::shared_ptr<VRNLocationManagerListener>& listener) {
    // A second add does nothing; it doesn't serve the listener again either.
    if (has(listener)) return;
    // It is in the list before its first call, so that it can already remove itself there.
    listeners_.push_back(listener);
    const auto manager = owner_.lock();
    if (!manager) return;
    // With no location and services not off, the listener hears nothing until the next event.
    if (const auto location = manager->currentLocation())
        listener->vrnLocationManagerDidUpdateLocation(*manager, location);
    else if (manager->state() == VRNLocationManager::ServicesOff)
        listener->vrnLocationManagerDidFailWithError(*manager,
                                                     NSError(kVRNLocationManagerErrorDomain, kVRNLocationManagerErrorServicesOff));
}

void ListenerNotifier::removeListener(const VRNLocationManagerListener* listener) {
    const auto before = listeners_;  // so that the listener dies when the list is whole again
    std::erase_if(listeners_, [&](auto& one) { return one.get() == listener; });
}

void ListenerNotifier::tellAll(const std::function<void(VRNLocationManagerListener&)>& call) {
    // A listener may drop the last owner of this notifier, say by giving the manager another one.
    const auto alive = strong(this);
    // Asks the real list before each call. With A, B and C in it, an A that removes B and adds D
    // leaves only C to be called in this round.
    for (auto& listener : decltype(listeners_)(listeners_))
        if (has(listener)) call(*listener);
}

void ListenerNotifier::vrnLocationManagerDidUpdateToLocation(VRNLocationManager& manager, const std::shared_ptr<CLLocation>& location,
                                                             const std::shared_ptr<CLLocation>&) {
    tellAll([&](auto& listener) { listener.vrnLocationManagerDidUpdateLocation(manager, location); });
}

void ListenerNotifier::vrnLocationManagerDidFailWithError(VRNLocationManager& manager, const NSError& error) {
    tellAll([&](auto& listener) { listener.vrnLocationManagerDidFailWithError(manager, error); });
}

void ListenerNotifier::vrnLocationManagerDidStopUpdating(VRNLocationManager& manager) {
    tellAll([&](auto& listener) { listener.vrnLocationManagerDidStopUpdating(manager); });
}

void ListenerNotifier::vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager& manager, CLAuthorizationStatus status) {
    tellAll([&](auto& listener) { listener.vrnLocationManagerDidChangeAuthorizationStatus(manager, status); });
}

}  // namespace dulm
