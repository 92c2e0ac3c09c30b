#pragma once
#include "location_reporting/runtime/logger.h"
#include "platform/base/property.h"

namespace dulm {

/// The base of what stands between the location library and a manager of the system. A surrogate owns that manager, is its delegate, and
/// tells its own delegate in its own name: the library's code never gets hold of the system's manager. May be used on any thread.
template <class Delegate>
class ULRSurrogate : public NSObject {
public:
    std::shared_ptr<Delegate> delegate() const { return delegate_.get().value_or(std::weak_ptr<Delegate>()).lock(); }
    /// Held weakly. With null nobody hears anything any more, not even what is on its way.
    void setDelegate(const std::shared_ptr<Delegate>& delegate) {
        delegate_ = delegate ? std::optional<std::weak_ptr<Delegate>>(delegate) : std::nullopt;
    }

protected:
    void tellDelegate(const std::function<void(Delegate&)>& message) {
        if (const auto listener = delegate()) return message(*listener);
        if (delegate_.get()) ULRLog(ULRLogLevel::Misuse, "%@ missing target for invocation", isa().name() + "SurrogateDelegate");
    }

private:
    Property<std::optional<std::weak_ptr<Delegate>>> delegate_;
};

}  // namespace dulm
