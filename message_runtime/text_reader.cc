/*
 * Parses the text form into a message by recursive descent. TextReader keeps one cursor, at_,
 * which its methods advance: readMessage finds a field by name or number, readValue or readUnknown
 * reads what follows, and braces lead back to them one level deeper. Blanks and comments are
 * skipped by peek, which the other readers call first. The line of an error is counted up to the
 * cursor, so a method that has consumed a wrong word moves back before it raises. Fields are
 * stored as they are read, and those before an error stay.
 */
#include <charconv>

#include "message_runtime/text_form.h"
#include "message_runtime/wire.h"
#include "platform/base/format.h"

namespace dulm {

namespace {

class TextReader {
public:
    // Keeps a view and not a copy: the text must outlive the reader. The registry may be null.
    TextReader(std::string_view text, const PBExtensionRegistry* registry) : text_(text), registry_(registry) {}

    void readAll(PBGeneratedMessage& message) {
        readMessage(message, 0);
        // readMessage also stops at a closing brace, so the text "}" arrives here with the cursor
        // still at 0.
        if (at_ < text_.size()) raise("an end");
    }

private:
    [[noreturn]] void raise(const std::string& expected) const {
        // A cursor on the second line has one line end before it: 1 + 1 = 2.
        const auto line = 1 + std::count(text_.begin(), text_.begin() + std::min(at_, text_.size()), '\n');
        throw NSException(NSException::parseError, format("line %d: expected %@", line, expected));
    }

    // Words

    char peek() {
        // Moves the cursor, although it returns a character without taking it. A comment on the
        // last line has no line end to find, and min turns that npos into the end of the text.
        while (at_ < text_.size()) {
            if (text_[at_] == '#')
                at_ = std::min(text_.find('\n', at_), text_.size());
            else if (std::string_view(" \t\r\n").find(text_[at_]) != std::string_view::npos)
                ++at_;
            else
                return text_[at_];
        }
        // Stands for the end; a character 0 outside quotes looks the same to callers.
        return '\0';
    }
    bool accept(char c) {
        if (peek() != c) return false;
        ++at_;
        return true;
    }
    // Takes names and numbers alike, such as -1.5e+10. The result may be empty, which callers have
    // to refuse. The cast is needed because isalnum is undefined for negative characters.
    std::string_view word() {
        peek();
        const size_t begin = at_;
        while (at_ < text_.size() &&
               (std::isalnum(uint8_t(text_[at_])) || std::string_view("_.+-").find(text_[at_]) != std::string_view::npos))
            ++at_;
        return text_.substr(begin, at_ - begin);
    }
    std::string quoted() {
        if (!accept('"')) raise("a text in quotes");
        std::string out;
        // Within the quotes the text is taken byte by byte without peek, so blanks, line ends and
        // # are kept.
        for (;;) {
            if (at_ >= text_.size()) raise("closing quotes");
            char c = text_[at_++];
            if (c == '"') return out;
            if (c == '\\' && at_ < text_.size()) {
                c = text_[at_++];
                if (c >= '0' && c <= '7') {
                    // At most three octal digits count: \377 gives (3 * 8 + 7) * 8 + 7 = 255, and
                    // in \0001 the 1 is a character of its own.
                    int value = c - '0';
                    for (int i = 0; i < 2 && at_ < text_.size() && text_[at_] >= '0' && text_[at_] <= '7'; ++i)
                        value = value * 8 + text_[at_++] - '0';
                    c = char(value);
                } else {
                    // Any other escaped character stands for itself, which covers quotes and
                    // backslashes.
                    c = c == 't' ? '\t' : c == 'n' ? '\n' : c == 'r' ? '\r' : c;
                }
            }
            out += c;
        }
    }
    template <class T>
    T number() {
        // peek goes first so that begin lies on the number and not on the blanks before it,
        // perhaps a line earlier.
        const size_t begin = (peek(), at_);
        const auto text = word();
        T value{};
        std::from_chars_result read{};
        if constexpr (std::is_integral_v<T>) {
            // from_chars doesn't take the prefix itself, so two characters are skipped. Only
            // integers have a hexadecimal form here.
            const bool hex = text.starts_with("0x");
            read = std::from_chars(text.data() + 2 * hex, text.data() + text.size(), value, hex ? 16 : 10);
        } else {
            read = std::from_chars(text.data(), text.data() + text.size(), value);
            if (read.ec == std::errc::result_out_of_range) {  // the greatest number is, rounded to the digits that are shown
                using Limits = std::numeric_limits<T>;
                // Real numbers out of range are clamped and don't raise, unlike integers:
                // -1.79769313486232e+308 becomes an infinity in strtod and then the lowest double.
                value = std::clamp(T(std::strtod(std::string(text).c_str(), nullptr)), Limits::lowest(), Limits::max());
                read.ec = {};
            }
        }
        // The second condition refuses a number with something behind it: for "12ab" from_chars
        // succeeds but stops at the a.
        if (read.ec != std::errc() || read.ptr != text.data() + text.size()) at_ = begin, raise("a number that fits");
        return value;
    }

    /// Items of a message set go by any number but 0.
    int32_t fieldNumber(bool ofItem = false) {
        const size_t begin = (peek(), at_);
        const auto text = word();
        int32_t value = 0;
        const auto read = std::from_chars(text.data(), text.data() + text.size(), value);
        // A tag has 29 bits for the number, so ordinary fields end at 536870911. 4294967297 is
        // refused by from_chars and not cut to 1.
        if (read.ec != std::errc() || read.ptr != text.data() + text.size() || value == 0 || (!ofItem && (value < 0 || value >= 1 << 29)))
            at_ = begin, raise("the number of a field");
        return value;
    }

    // Fields

    void readMessage(PBGeneratedMessage& message, int depth) {
        if (depth > int(PBCodedInputStream::deepest)) raise("no more messages within each other");
        // The brace or the end is left for the caller, who knows which of them is right at this
        // level.
        while (peek() != '\0' && peek() != '}') {
            if (std::isdigit(uint8_t(peek())) || peek() == '-') {
                readNumbered(message, depth);
                continue;
            }
            const size_t begin = at_;
            const std::string name(word());
            if (name.empty()) raise("the name of a field");
            auto& fields = message.descriptor().fields;
            auto field = std::find_if(fields.begin(), fields.end(), [&](auto& one) { return name == one.textName; });
            if (field == fields.end()) at_ = begin, raise(format("a field of %@", message.descriptor().name));
            auto value = readValue(*field, depth);
            // A repeated field grows by one value each time it is named. A singular message named
            // twice is set twice, each time as a new one, and not merged as on the wire.
            if (field->isRepeated())
                message.valueForField(*field).object<PBMutableArray>()->addValue(value);
            else
                message.setValueForField(*field, value);
        }
    }

    /// An extension, or a field that nobody knows.
    void readNumbered(PBGeneratedMessage& message, int depth) {
        // Only a message set lets the number be negative or above the range of tags.
        const int32_t number = fieldNumber(message.descriptor().isWireFormat);
        // Without a registry each number counts as unknown, and its value is read by its looks
        // instead of its type.
        auto* extension = registry_ ? registry_->getExtension(message.descriptor(), uint32_t(number)) : nullptr;
        if (extension) {
            auto value = readValue(*extension, depth);
            return extension->isRepeated() ? message.addExtension(*extension, value) : message.setExtension(*extension, value);
        }
        message.mutableUnknownFields().mergeField(readUnknown(number, depth));
    }
    // The notation alone decides the list: quotes, braces, 0x or plain decimal. The colon may be
    // left out.
    PBField readUnknown(int32_t number, int depth) {
        PBField field{number};
        accept(':');
        if (peek() == '"') {
            field.lengthDelimitedList.emplace_back(quoted());
        } else if (accept('{')) {
            if (depth > int(PBCodedInputStream::deepest)) raise("no more groups within each other");
            // If the text ends inside the group, fieldNumber finds an empty word and raises, so
            // the loop ends.
            PBUnknownFieldSet group;
            while (!accept('}')) group.mergeField(readUnknown(fieldNumber(), depth + 1));
            field.groupList.push_back(std::move(group));
        } else if (text_.substr(at_, 2) == "0x") {
            // The count of digits gives the width: 0xFF is 4 characters long and goes to the
            // 32-bit list, while 0x0000000001 with its 12 goes to the 64-bit one.
            const size_t begin = at_;
            // The parameter number hides the method of that name, hence this->.
            const auto value = this->number<uint64_t>();
            if (at_ - begin <= 2 + 8)
                field.fixed32List.push_back(uint32_t(value));
            else
                field.fixed64List.push_back(value);
        } else {
            // Unsigned, so -1 has to be written as 18446744073709551615.
            field.varintList.push_back(this->number<uint64_t>());
        }
        return field;
    }

    Value readValue(const PBValueDescriptor& field, int depth) {
        accept(':');
        if (field.isMessage()) {
            if (!accept('{')) raise("\"{\"");
            // The new message reaches its parent only once the closing brace was found; an error
            // within it leaves the parent without it.
            auto message = PBGeneratedMessage::newMessage(*field.msgClass());
            readMessage(*message, depth + 1);
            if (!accept('}')) raise("\"}\"");
            return message;
        }
        if (field.type == PBTypeString) return quoted();
        if (field.type == PBTypeData) return Data(quoted());
        if (field.type == PBTypeBool) {
            const size_t begin = (peek(), at_);
            const auto text = word();
            if (text != "true" && text != "false") at_ = begin, raise("true or false");
            return text == "true";
        }
        // An enum value given as a number goes on to withWire and is read as int32_t, here without
        // a look at the enum's values.
        if (field.type == PBTypeEnum && !std::isdigit(uint8_t(peek())) && peek() != '-') {
            const size_t begin = at_;
            auto* value = field.enumDescriptor()->enumValueWithTextName(word());
            if (!value) at_ = begin, raise(format("a value of %@", field.enumDescriptor()->name));
            return value->number;
        }
        // withWire compiles this for bool as well, for which from_chars has no overload. That
        // branch only has to compile, since bools have returned above.
        return withWire(field.type, [&](auto wire) {
            using Read = typename decltype(wire)::Value;
            if constexpr (std::is_same_v<Read, bool>)
                return Value();
            else
                return Value(number<Read>());
        });
    }

    std::string_view text_;
    const PBExtensionRegistry* registry_;
    // The offset of the next character to read, never beyond the size of the text.
    size_t at_ = 0;
};

}  // namespace

void mergeTextForm(PBGeneratedMessage& message, std::string_view text, const PBExtensionRegistry* registry) {
    TextReader(text, registry).readAll(message);
}

}  // namespace dulm
