#pragma once
#include "foundation/config/updatable_resource.h"

namespace dulm {

/// Posted when an attempt to fetch the manifest has ended, well or not: the files that it lists may be checked.
inline constexpr const char* sigStoreUpdateAttemptFinished = "SigStoreUpdateAttemptFinished";

/// The manifest's own descriptor: it lies at the top of the server's folder.
class XNResourceSignatureStoreDescriptor : public XNUpdatableResourceDescriptor {
public:
    explicit XNResourceSignatureStoreDescriptor(const std::string& resourceIdentifier,
                                                std::shared_ptr<NSBundle> defaultsBundle = strong(&NSBundle::mainBundle()));
    std::string certificateFileName;  // among the resources, named after the product; its key verifies what is fetched
    void updateCheckDidFinishWithSuccess(bool success) override;
};

/// The manifest: which configuration files there are, with the newest version and the signature of each, by locale. Tells with
/// the same key whether a file is the maker's.
class XNResourceSignatureStore : public XNUpdatableResource {
public:
    explicit XNResourceSignatureStore(std::shared_ptr<XNResourceSignatureStoreDescriptor> descriptor)
        : XNUpdatableResource(descriptor), certificateFileName_(descriptor->certificateFileName) {}

    /// What the manifest says of one file, for the locale, its language, or any; null when it says nothing.
    std::shared_ptr<XNUpdatableResourceDescriptor> descriptorForResource(const std::string& identifier, const std::string& locale) const;
    std::vector<std::shared_ptr<XNUpdatableResourceDescriptor>> resourceDescriptors() const;  // of all files

    /// The signature is text in base 64.
    bool verifySignature(const std::optional<Data>& signature, const Data& data) const;
    /// A fetched manifest without the signature at its end; none when that is wrong.
    std::optional<Data> verifiedPayloadInSignedData(const Data& data) const;

protected:
    void mergeUpdate() override;

private:
    std::optional<std::string> certificatePath() const;
    const std::string certificateFileName_;
};

}  // namespace dulm
