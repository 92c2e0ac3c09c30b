/*
 * Archives a message as its serialized bytes under a single key, and registers the class names
 * from which the unarchiver builds it again.
 */
#include "message_runtime/generated_message.h"

namespace dulm {

static constexpr const char* bytesKey = "";  // the only thing that a message writes

void PBGeneratedMessage::encodeWithCoder(NSKeyedArchiver& coder) const { coder.encodeObject(data(), bytesKey); }

PBGeneratedMessage::Shared PBGeneratedMessage::decodeWithCoder(const PBDescriptor& descriptor, NSKeyedUnarchiver& coder) {
    auto message = newMessage(descriptor);
    const auto bytes = coder.decodeObject(bytesKey);
    // Anything but Data under the key leaves the message empty.
    if (auto* data = bytes.getIf<Data>()) message->mergeFromData(*data);
    return message;
}

// The descriptor is kept by reference and must outlive the registration. Its present name is
// registered along with the former ones.
void allowInArchives(const PBDescriptor& descriptor, std::vector<std::string> formerNames) {
    formerNames.push_back(descriptor.name);
    for (auto& name : formerNames)
        NSKeyedUnarchiver::setClass(name, [&descriptor](auto& coder) { return PBGeneratedMessage::decodeWithCoder(descriptor, coder); });
}

}  // namespace dulm
