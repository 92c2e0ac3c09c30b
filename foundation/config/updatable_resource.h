#pragma once
#include "foundation/config/updatable_resource_descriptor.h"
#include "platform/base/value.h"

namespace dulm {

/// A configuration file as it counts now: the copy that came with the application, and over it whatever newer copies have
/// been installed, also later while the program runs. They can change and add entries, never remove one. Loaded when it is
/// made; updates arrive on the main thread.
class XNUpdatableResource : public NSObject {
public:
    explicit XNUpdatableResource(std::shared_ptr<XNUpdatableResourceDescriptor> descriptor) : descriptor_(std::move(descriptor)) {}
    explicit XNUpdatableResource(const std::string& resourceIdentifier)
        : XNUpdatableResource(make<XNUpdatableResourceDescriptor>(resourceIdentifier)) {}

    const std::shared_ptr<XNUpdatableResourceDescriptor>& descriptor() const { return descriptor_; }
    const Dictionary& resourceData() const { return resourceData_; }

    void loadDefaults();
    /// What the file at the path holds: a property list or JSON, as its name says.
    static Value parseFileAt(const std::string& path);
    /// The target with the source's entries over it; where both have a dictionary, the same happens inside.
    static Dictionary deepMergeDictionary(const Dictionary& source, Dictionary target);

protected:
    void didMake() override;
    virtual void mergeUpdate();

private:
    void resourceDidUpdate(const std::shared_ptr<XNUpdatableResourceDescriptor>& descriptor);
    std::shared_ptr<XNUpdatableResourceDescriptor> descriptor_;
    Dictionary resourceData_;
};

/// A configuration file whose owner is told its content: once while it is made, and again after every update.
class BXRUpdatableResource : public XNUpdatableResource {
public:
    using OnUpdate = std::function<void(const Dictionary& data)>;
    static std::shared_ptr<BXRUpdatableResource> updatableResourceFromFile(const std::string& name, OnUpdate onUpdate) {
        return make<BXRUpdatableResource>(name, std::move(onUpdate));
    }
    BXRUpdatableResource(const std::string& name, OnUpdate onUpdate) : XNUpdatableResource(name), onUpdate_(std::move(onUpdate)) {}

protected:
    void mergeUpdate() override;

private:
    const OnUpdate onUpdate_;
};

}  // namespace dulm
