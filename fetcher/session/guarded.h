#pragma once
#include "platform/dispatch/lock.h"

namespace dulm {

/// For classes with many settings that any thread may read and change: one lock guards all of an object's fields.
class Guarded {
protected:
    template <class T>
    T read(const T& field) const {
        std::lock_guard guard(lock_);
        return field;
    }
    /// What was there before dies outside the lock.
    template <class T>
    void write(T& field, std::type_identity_t<T> value) {
        std::lock_guard guard(lock_);
        std::swap(field, value);
    }
    mutable Lock lock_;
};

}  // namespace dulm
