#pragma once
#include "foundation/async/typed_promise.h"
#include "messages/link/app_key.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

/// A picture, a package or another large thing that belongs to a data item. The item knows it by its digest; its bytes
/// travel and are stored apart.
class BXRAsset : public NSObject, public NSCoding {
public:
    BXRAsset(std::optional<Data> bytes, std::string digest) : bytes_(std::move(bytes)), digest_(std::move(digest)) {}
    explicit BXRAsset(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::optional<Data>& bytes() const { return bytes_; }  // none when they are not in memory
    void setBytes(std::optional<Data> bytes) { bytes_ = std::move(bytes); }
    /// The bytes, wherever they are: in memory, stored, or with the watch. None when no live data item has the asset.
    Promise<std::optional<Data>> data();
    /// Ways to find bytes that aren't stored; all are tried at once, and the first to find some wins. The first is to ask the
    /// watch; others may be put before it.
    using RetrievalStrategy =
        std::function<Promise<std::optional<Data>>(const std::shared_ptr<BFZAppKeyProto>& appKey, const std::string& digest)>;
    static std::vector<RetrievalStrategy>& assetDataRetrievalStrategies();

    const std::string& digest() const { return digest_; }
    void setDigest(std::string digest) { digest_ = std::move(digest); }

    bool isEqualToAsset(const BXRAsset& other) const { return bytes_ == other.bytes_ && digest_ == other.digest_; }
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;

private:
    std::optional<Data> bytes_;
    std::string digest_;
};

}  // namespace dulm
