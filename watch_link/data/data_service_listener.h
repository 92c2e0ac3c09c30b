#pragma once
#include "watch_link/data/data_service.h"

namespace dulm {

/// Told how a system update of the watch gets on. Who serves the watch's downloads binds it in the service locator.
class BXRSystemUpdateListener {
public:
    virtual ~BXRSystemUpdateListener() = default;
    virtual void handleSystemUpdateStatusChange(const BFZDataBundle& status) = 0;
};

/// Hands what the watch writes to those parts of the link that it is meant for.
class BXRDataServiceListener : public NSObject, public BXRDataItemListener {
public:
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;
};

}  // namespace dulm
