#pragma once
#include "message_runtime/text_form.h"
#include "platform/base/fail.h"

namespace dulm {

/// For fuzzers: any bytes are a message of that class or raise; what a message was read as, it is written as, again and again.
inline void checkRoundTrip(const PBDescriptor& descriptor, const Data& bytes, const PBExtensionRegistry* registry = nullptr) {
    auto parsed = [&](const Data& data) {
        auto message = PBGeneratedMessage::newMessage(descriptor);
        message->mergeFromData(data, registry);
        return message;
    };
    PBGeneratedMessage::Shared message;
    try {
        message = parsed(bytes);
    } catch (const NSException& exception) {
        if (exception.name() != NSException::parseError && exception.name() != NSException::invalidArgument) throw;
        return;
    }
    const Data data = message->data();
    if (data.size() != message->serializedSize()) fail("a message isn't as long as it says");
    if (parsed(data)->data() != data) fail("a message changes when it travels twice");
    if (message->copy()->data() != data) fail("a copy differs");
    mergeTextForm(*PBGeneratedMessage::newMessage(descriptor), messageTextForm(*message), registry);
    auto merged = message->copy();
    merged->mergeFrom(*message);
}

}  // namespace dulm
