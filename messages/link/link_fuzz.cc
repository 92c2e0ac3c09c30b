// Any bytes are a message or raise; what a message was read as, it is written as, again and again.
#include "message_runtime/text_form.h"
#include "messages/link/message.proto.h"
#include "platform/base/fail.h"

namespace dulm {
std::span<const PBFile* const> messages_link_files();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    static const auto classes = [] {
        std::vector<const PBDescriptor*> all;
        for (auto* file : messages_link_files()) all.insert(all.end(), file->messages.begin(), file->messages.end());
        return all;
    }();
    if (size == 0) return 0;
    auto parsed = [&](const Data& data) {
        auto message = PBGeneratedMessage::newMessage(*classes[bytes[0] % classes.size()]);
        message->mergeFromData(data);
        return message;
    };
    PBGeneratedMessage::Shared message;
    try {
        message = parsed(Data(bytes + 1, size - 1));
    } catch (const NSException& exception) {
        if (exception.name() != NSException::parseError && exception.name() != NSException::invalidArgument) throw;
        return 0;
    }
    const Data data = message->data();
    if (data.size() != message->serializedSize()) fail("a message isn't as long as it says");
    if (parsed(data)->data() != data) fail("a message changes when it travels twice");
    if (message->copy()->data() != data) fail("a copy differs");
    if (messageTextForm(*message).empty() && !data.empty()) fail("a message has content and no text");
    auto merged = message->copy();
    merged->mergeFrom(*message);
    return 0;
}
