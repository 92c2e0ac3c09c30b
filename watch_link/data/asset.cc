/*
 * Archives an asset's digest and bytes under two keys, reads them back, and gives assets equality,
 * a hash and a printable form.
 */
#include "watch_link/data/asset.h"

#include "platform/base/format.h"

namespace dulm {

constexpr const char *bytesKey = "_bytes", *digestKey = "_digest";

BXRAsset::BXRAsset(NSKeyedUnarchiver& coder) : digest_(coder.decodeObject(digestKey).string()) {
    const Value bytes = coder.decodeObject(bytesKey);
    // Anything but Data here leaves bytes_ unset, and the asset knows only its digest.
    if (auto* data = bytes.getIf<Data>()) bytes_ = *data;
}

void BXRAsset::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(bytes_, bytesKey);
    coder.encodeObject(digest_, digestKey);
}

bool BXRAsset::isEqual(const NSObject& other) const { return isa() == other.isa() && isEqualToAsset(static_cast<const BXRAsset&>(other)); }

size_t BXRAsset::hash() const { return std::hash<std::optional<Data>>()(bytes_) * 31 + std::hash<std::string>()(digest_); }

// Bytes that aren't in memory print as size=0, just like empty ones.
std::string BXRAsset::description() const { return format("[%@,size=%tu]", digest_, bytes_ ? bytes_->size() : 0); }

}  // namespace dulm
