#pragma once
#include "platform/base/property.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Keeps one object, its target, in step with properties of others. The target owns it, and ends all forwarding by letting go of
/// it. It keeps nobody alive. Sources may change on any thread; the target hears on the main thread, inside the setter if that is
/// called there, and always of the value that holds by then.
class FUEKVOForwarder : public NSObject {
public:
    explicit FUEKVOForwarder(NSObject* target) : target_(weak(target)) {}

    /// The present value at once, and every later one.
    template <class Source, class Owner, class T, class F>
    void forward(Source& source, Property<T> Owner::*property, F set) {
        forwardChanges(source, property, set);
        set((source.*property).get());
    }

    template <class Source, class Owner, class T, class F>
    void forwardChanges(Source& source, Property<T> Owner::*property, F set) {
        const Job deliver = weakly(this, [this, from = weak(&source), property, set] {
            const auto target = target_.lock();
            if (const auto alive = from.lock(); alive && target) set((alive.get()->*property).get());
        });
        (source.*property).watch(this, [deliver](auto&, auto&) {
            if (isMainThread())
                deliver();
            else
                mainQueue()->async(deliver);
        });
    }

private:
    const std::weak_ptr<NSObject> target_;
};

}  // namespace dulm
