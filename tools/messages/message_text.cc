// Shows the bytes of a message as text, and makes bytes of such a text.
//
//     message-text BFZMessage < bytes          message-text --hex BFZMessage <<< "52 02 08 07"
//     message-text --back BFZMessage < text    message-text --back --hex BFZMessage < text
//     message-text                             names every message
#include <iostream>
#include <iterator>

#include "message_runtime/text_form.h"
#include "messages/all_files.h"

namespace {

using namespace dulm;

std::string fromHex(const std::string& text) {
    std::string digits, bytes;
    for (char c : text) {
        if (std::isxdigit(uint8_t(c)))
            digits += c;
        else if (!std::isspace(uint8_t(c)))
            throw std::runtime_error(std::string("not a hexadecimal digit: ") + c);
    }
    if (digits.size() % 2) throw std::runtime_error("half a byte at the end");
    for (size_t i = 0; i < digits.size(); i += 2) bytes += char(std::stoi(digits.substr(i, 2), nullptr, 16));
    return bytes;
}

std::string toHex(const Data& data) {
    std::string text;
    for (uint8_t byte : data) text += format("%02x ", byte);
    return text + "\n";
}

}  // namespace

int main(int count, char** arguments) try {
    bool back = false, hex = false;
    std::string name;
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--back")
            back = true;
        else if (argument == "--hex")
            hex = true;
        else
            name = argument;
    }
    PBExtensionRegistry registry;
    const PBDescriptor* known = nullptr;
    for (auto* file : allMessageFiles()) {
        for (auto* extension : file->extensions) registry.addExtension(*extension);
        for (auto* descriptor : file->messages) {
            if (name == descriptor->name) known = descriptor;
            if (name.empty()) std::cout << descriptor->name << "\n";
        }
    }
    if (name.empty()) return 0;
    if (!known) throw std::runtime_error("there is no message \"" + name + "\"");

    const std::string input{std::istreambuf_iterator<char>(std::cin), {}};
    auto message = PBGeneratedMessage::newMessage(*known);
    if (back) {
        mergeTextForm(*message, input, &registry);
        std::cout << (hex ? toHex(message->data()) : message->data().string());
    } else {
        message->mergeFromData(Data(hex ? fromHex(input) : input), &registry);
        std::cout << messageTextForm(*message);
    }
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
