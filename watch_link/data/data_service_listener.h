#pragma once
#include "watch_link/data/data_service.h"

namespace dulm {

/// Hands what the watch writes to those parts of the link that it is meant for.
class BXRDataServiceListener : public NSObject, public BXRDataItemListener {
public:
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;
};

}  // namespace dulm
