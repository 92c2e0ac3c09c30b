#pragma once
#include "tag_manager/data_layer/data_layer.h"

namespace dulm::TAGAutoEventTracking {

// Pushes an event whenever a view controller comes on screen or leaves it, once the mask asks for that. Set on any thread; the events
// are pushed on the main thread.

enum Mask : unsigned { ScreenAppeared = 1, ScreenDisappeared = 2 };

void setTAGAutoEventMask(unsigned mask);
unsigned TAGautoEventMask();
void setTAGDataLayer(std::shared_ptr<TAGDataLayer> dataLayer);  // the tag manager sets its own
std::shared_ptr<TAGDataLayer> TAGdataLayer();

}  // namespace dulm::TAGAutoEventTracking
