/*
 * Pushes an event into the data layer when a view controller appears or disappears. One shared
 * adapter holds the mask and the layer, and the free functions below set or read them there.
 * Nothing is pushed until a layer is set and the event's bit is on.
 */
#include "tag_manager/data_layer/auto_event_tracking.h"

#include "platform/base/property.h"
#include "platform/system/notification_center.h"
#include "platform/system/screen_notifications.h"

namespace dulm::TAGAutoEventTracking {

namespace {
struct TAGAutoEventDataLayerAdapter : NSObject {
    // Bits of Mask: 3 asks for both events, and the initial 0 for none. Atomic because it may be
    // set on one thread while a notification reads it on another.
    std::atomic<unsigned> mask = 0;
    Property<std::shared_ptr<TAGDataLayer>> dataLayer;

    void didMake() override {
        follow(UIViewControllerDidAppearNotification, ScreenAppeared, "bvk.activity_started");
        follow(UIViewControllerDidDisappearNotification, ScreenDisappeared, "bvk.activity_ended");
    }

    void follow(const char* name, Mask bit, const char* event) {
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this, bit, event](const NSNotification& notification) {
            // The local pointer keeps the layer alive through the push even if another is set
            // meanwhile. Layer and mask are looked up at each notification, so changes need no new
            // registration.
            const auto layer = dataLayer.get();
            if (!layer || !(mask & bit)) return;
            const Dictionary screen{{"activity_screen_name", notification.userInfo.at(UIViewControllerTitleKey)},
                                    {"activity_class_name", notification.object->isa().name()}};
            layer->pushAndGoOn({{"event", event}, {"bvk", screen}});
        });
    }
};
}  // namespace

void setTAGAutoEventMask(unsigned mask) { shared<TAGAutoEventDataLayerAdapter>().mask = mask; }
unsigned TAGautoEventMask() { return shared<TAGAutoEventDataLayerAdapter>().mask; }
void setTAGDataLayer(std::shared_ptr<TAGDataLayer> dataLayer) { shared<TAGAutoEventDataLayerAdapter>().dataLayer = std::move(dataLayer); }
std::shared_ptr<TAGDataLayer> TAGdataLayer() { return shared<TAGAutoEventDataLayerAdapter>().dataLayer; }

}  // namespace dulm::TAGAutoEventTracking
