#pragma once
#include <optional>

#include "foundation/config/service_locator.h"

namespace dulm {

/// What the search asks of the application around it, which binds a subclass in the service locator. This one answers for a phone without
/// a network stack of its own. Asked on the main thread.
class JEUSearchNeighbours : public NSObject {
public:
    static std::shared_ptr<JEUSearchNeighbours> current() {
        const auto bound = serviceInstance<JEUSearchNeighbours>();
        return bound ? bound : make<JEUSearchNeighbours>();
    }

    virtual std::optional<std::string> userAgent() { return std::nullopt; }  // the network stack's
    virtual void closeAllSpdySessions() {}
};

}  // namespace dulm
