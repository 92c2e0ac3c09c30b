#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/dispatch/process.h"

// Chance comes from the engine: the system's in the real world, the seed's in a simulated one.

namespace net {

inline void RandBytes(void* buffer, size_t length) { dulm::randomBytes(length).copy(static_cast<char*>(buffer), length); }
inline uint64_t Random64Bits() { return dulm::randomBits(); }
/// In [0, 1).
inline double RandDouble() { return double(Random64Bits() & ((uint64_t(1) << 53) - 1)) * 0x1p-53; }

/// Chance as an object, for code whose tests put a source of their own in its place.
class RandomSource {
public:
    virtual ~RandomSource() = default;
    virtual void FillBytes(void* buffer, size_t length) = 0;
    virtual uint64_t NextUint64() = 0;
    virtual void Reseed(const void* entropy, size_t length) = 0;
};

class DefaultRandomSource : public dulm::NSObject, public RandomSource {
public:
    static DefaultRandomSource& Get() { return dulm::shared<DefaultRandomSource>(); }
    void FillBytes(void* buffer, size_t length) override { RandBytes(buffer, length); }
    uint64_t NextUint64() override { return Random64Bits(); }
    void Reseed(const void*, size_t) override {}  // the system gathers its own
};

}  // namespace net
